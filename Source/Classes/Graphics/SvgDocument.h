#pragma once

#include "Math/Vectors/Vec4.h"

#include <pugixml.hpp>

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace Corvane
{

/// An SVG document whose shapes can be asked for their colours and coloured anew.
class SvgDocument
{
public:
    explicit SvgDocument(std::string source); ///< throws std::runtime_error when the text is no XML
    SvgDocument(const SvgDocument& other);

    int CountShapes() const { return static_cast<int>(shapes.size()); }
    Vec4 GetColor(int shape) const;
    void SetColor(int shape, const Vec4& color);
    std::string GetText() const; ///< with the new colours

private:
    /// A rule of a style sheet.
    struct Rule
    {
        std::string selector, declarations;
    };

    struct Shape
    {
        pugi::xml_node node;
        std::string style;         // as it stood in the source
        std::optional<Vec4> color; // that it was given
    };

    void ReplaceEntities();
    void ReadRules();
    void ReadShapes();
    std::string FindProperty(pugi::xml_node node, const char* name) const;
    bool IsPainted(const Shape& shape, const char* property) const;

    std::string source;
    pugi::xml_document document;
    std::vector<Rule> rules; // the strongest last
    std::vector<Shape> shapes;
};

}
