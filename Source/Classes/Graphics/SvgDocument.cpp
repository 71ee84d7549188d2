/*
 * Reads an SVG text, lists the shapes it draws, and finds and replaces their colours. The
 * constructor parses the text, puts entity texts into the attributes, then collects the style
 * sheets' rules and the shapes; the entities go first, since each shape keeps a copy of its style
 * attribute. Questions about a paint go up from the shape through its parents. A new colour is
 * written into the parsed document, while the source text stays as it was, for copies and for
 * documents without new colours.
 */
#include "Graphics/SvgDocument.h"

#include "Core/String.h"
#include "Platform/Canvas.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstring>
#include <map>
#include <sstream>
#include <stdexcept>

namespace Corvane
{

namespace
{

constexpr std::string_view BLANKS = " \t\r\n\f";

constexpr std::string_view SHAPES[] = { "path", "rect", "circle", "ellipse", "line", "polyline", "polygon", "use" };

/// What stands in these is drawn only where something refers to it.
constexpr std::string_view TEMPLATES[] = { "defs", "symbol", "clipPath", "mask", "pattern", "marker" };

std::string_view Trim(std::string_view text)
{
    const size_t first = text.find_first_not_of(BLANKS);
    return first == std::string_view::npos ? "" : text.substr(first, text.find_last_not_of(BLANKS) + 1 - first);
}

/// Calls the function with each part between separators, blanks at its ends removed.
template<class F>
void ForEachPart(std::string_view text, std::string_view separators, F function)
{
    // Empty parts are passed on too: "a;;b" gives "a", "" and "b". A separator at the very end
    // adds no part.
    while (!text.empty())
    {
        const size_t end = std::min(text.find_first_of(separators), text.size());
        function(Trim(text.substr(0, end)));
        text.remove_prefix(std::min(end + 1, text.size()));
    }
}

/// The value of a declaration such as "fill: red"; the last one counts.
std::string FindDeclaration(std::string_view declarations, std::string_view name)
{
    std::string value;
    ForEachPart(declarations, ";",
                [&](std::string_view declaration)
                {
                    const size_t colon = declaration.find(':');
                    if (colon == std::string_view::npos || Trim(declaration.substr(0, colon)) != name) return;
                    // "fill: red !important" has the colon at 4 and the mark at 10, so the 5
                    // characters between are trimmed to "red". Without a mark the length is huge,
                    // and `substr` stops at the end.
                    value = Trim(declaration.substr(colon + 1, declaration.find('!') - colon - 1));
                });
    return value;
}

std::string RemoveComments(std::string_view sheet)
{
    std::string rest;
    while (!sheet.empty())
    {
        const size_t start = std::min(sheet.find("/*"), sheet.size());
        rest += sheet.substr(0, start);
        // The search starts behind both opening characters, so that their star cannot close the
        // comment. A comment without an end takes the rest of the sheet along.
        const size_t end = sheet.find("*/", start + 2);
        sheet.remove_prefix(end == std::string_view::npos ? sheet.size() : end + 2);
    }
    return rest;
}

std::string_view GetLocalName(pugi::xml_node node)
{
    const std::string_view name = node.name();
    // Without a prefix `find` gives npos, and npos + 1 is 0, so the whole name stays; "svg:path"
    // becomes "path".
    return name.substr(name.find(':') + 1);
}

/// For selectors such as "path", ".line", "#roof" and "path.line".
bool Matches(pugi::xml_node node, std::string_view selector)
{
    // The search skips the first character, so a leading sign is no cut: "path.line" splits at 4
    // into "path" and ".line", and both must match.
    if (const size_t next = selector.find_first_of(".#", 1); next < selector.size())
        return Matches(node, selector.substr(0, next)) && Matches(node, selector.substr(next));
    if (selector.starts_with('#')) return selector.substr(1) == node.attribute("id").value();
    if (!selector.starts_with('.')) return selector == "*" || selector == GetLocalName(node);
    bool found = false;
    ForEachPart(node.attribute("class").value(), BLANKS,
                [&](std::string_view name) { found = found || name == selector.substr(1); });
    return found;
}

/// Calls the function with every element in document order; those below it are left out when it returns false.
template<class F>
void Walk(pugi::xml_node root, F function)
{
    // Stepping from node to node instead of recursing keeps deep nesting off the call stack. The
    // function also gets the root itself and nodes without a name, such as texts.
    pugi::xml_node node = root;
    while (node)
    {
        const bool enter = function(node) && node.first_child();
        if (enter)
        {
            node = node.first_child();
            continue;
        }
        while (node != root && !node.next_sibling()) node = node.parent();
        if (node == root) return;
        node = node.next_sibling();
    }
}

/// Some programs abbreviate texts: <!ENTITY name "text"> in the document type. Their texts may hold others.
class Entities
{
public:
    // The names and texts are views into the given document type, which must outlive their use.
    explicit Entities(std::string_view doctype)
    {
        const auto take = [&doctype](std::string_view end)
        {
            const size_t length = std::min(doctype.find(end), doctype.size());
            const std::string_view taken = doctype.substr(0, length);
            doctype.remove_prefix(std::min(length + end.size(), doctype.size()));
            return taken;
        };
        while (take("<!ENTITY"), !doctype.empty())
        {
            const size_t quote = std::min(doctype.find_first_of("\"'"), doctype.size() - 1);
            const std::string_view mark = doctype.substr(quote, 1);
            const std::string_view name = Trim(take(mark));
            // `emplace` keeps an existing entry, so the first declaration of a name counts, as in
            // XML.
            texts.emplace(name, take(mark));
        }
    }

    bool IsEmpty() const { return texts.empty(); }

    /// Puts the texts in the places of their names: "&name;".
    std::string Replace(std::string_view text, int depth = 0)
    {
        constexpr int deepest = 16;
        // Each text handled, nested ones included, uses up `room`, which is never refilled. The
        // depth limit also stops entities that refer to themselves.
        if (text.size() > room || depth > deepest) throw std::runtime_error("SVG: Its entities are too long.");
        room -= text.size();
        std::string result;
        size_t end;
        for (size_t start; (start = text.find('&')) != text.npos && (end = text.find(';', start)) != text.npos;)
        {
            const auto entity = texts.find(text.substr(start + 1, end - start - 1));
            const bool known = entity != texts.end();
            // An unknown name gives up only its "&", and the search goes on right behind it: in "a
            // & b &x;" the first try is " b &x", the next one finds x.
            result += text.substr(0, known ? start : start + 1);
            if (known) result += Replace(entity->second, depth + 1);
            text.remove_prefix(known ? end + 1 : start + 1);
        }
        return result.append(text);
    }

private:
    std::map<std::string_view, std::string_view> texts;
    size_t room = 1 << 24; // for all texts together: a few that hold each other could fill any memory
};

/// What a colour looks like, in any of the many ways to write one: a dot is drawn with it.
Vec4 ReadColor(const std::string& color, const std::string& opacity)
{
    // The renderer reads the colour, so no notation has to be parsed here. The opacity is left out
    // when empty, and the default, opaque, applies.
    pugi::xml_document dot;
    pugi::xml_node root = dot.append_child("svg");
    root.append_attribute("xmlns") = "http://www.w3.org/2000/svg";
    pugi::xml_node square = root.append_child("rect");
    for (pugi::xml_node node : { root, square })
        for (const char* const side : { "width", "height" }) node.append_attribute(side) = "1";
    square.append_attribute("fill") = color.c_str();
    if (!opacity.empty()) square.append_attribute("fill-opacity") = opacity.c_str();
    std::ostringstream text;
    dot.save(text, "", pugi::format_raw);
    uint8_t pixel[4] = {};
    Platform::DrawSvg(text.str(), 1, 1, pixel);
    return Vec4(pixel[0], pixel[1], pixel[2], pixel[3]) / 255.0f;
}

int ToByte(float value)
{
    // Rounds to the nearest: 0.5 becomes 127.5 + 0.5 = 128. Negative values and NaN give 0, values
    // above 1 give 255.
    return value > 0 ? static_cast<int>(std::min(value, 1.0f) * 255 + 0.5f) : 0;
}

/// Wins over every other declaration of the paint.
std::string DeclarePaint(const char* property, const Vec4& color)
{
    std::array<char, 128> text;
    const int alpha = ToByte(color.w);
    // The leading semicolon closes a style that ends without one. The opacity is made of integers,
    // because %f would follow the locale's decimal sign: alpha 128 gives 128 * 1000 / 255 = 501,
    // so "0.501", and 255 gives "1.000".
    std::snprintf(text.data(), text.size(), ";%s:#%02x%02x%02x!important;%s-opacity:%d.%03d!important", property,
                  ToByte(color.x), ToByte(color.y), ToByte(color.z), property, alpha / 255, alpha % 255 * 1000 / 255);
    return text.data();
}

}

SvgDocument::SvgDocument(std::string text) : source(std::move(text))
{
    const unsigned options = pugi::parse_default | pugi::parse_doctype;
    const pugi::xml_parse_result result = document.load_buffer(source.data(), source.size(), options);
    if (!result) throw std::runtime_error(std::string("SVG: ") + result.description());
    ReplaceEntities();
    ReadRules();
    ReadShapes();
}

// Shapes refer to nodes of their own document, so a copy parses the source again and sets the
// colours anew. The same source gives the same shapes in the same order, so the indices agree.
SvgDocument::SvgDocument(const SvgDocument& other) : SvgDocument(other.source)
{
    for (size_t i = 0; i < shapes.size(); ++i)
        if (const auto& color = other.shapes[i].color) SetColor(static_cast<int>(i), *color);
}

/// The parser leaves references to entities as they are.
void SvgDocument::ReplaceEntities()
{
    const auto isdoctype = [](pugi::xml_node node) { return node.type() == pugi::node_doctype; };
    const pugi::xml_node doctype = document.find_child(isdoctype);
    if (Entities entities(doctype.value()); !entities.IsEmpty())
        Walk(document,
             [&](pugi::xml_node node)
             {
                 for (pugi::xml_attribute attribute : node.attributes())
                     if (std::strchr(attribute.value(), '&')) attribute = entities.Replace(attribute.value()).c_str();
                 return true;
             });
    // Must come after the replacing, because the entities' names and texts point into this node.
    document.remove_child(doctype);
}

void SvgDocument::ReadRules()
{
    std::string sheets;
    Walk(document,
         [&](pugi::xml_node node)
         {
             if (GetLocalName(node) == "style")
                 for (pugi::xml_node text : node.children()) sheets += text.value();
             return true;
         });
    ForEachPart(RemoveComments(sheets), "}",
                [&](std::string_view rule)
                {
                    const size_t brace = rule.find('{');
                    if (brace == std::string_view::npos) return;
                    const std::string declarations(rule.substr(brace + 1));
                    ForEachPart(rule.substr(0, brace), ",",
                                [&](std::string_view selector) {
                                    rules.push_back({ std::string(selector), declarations });
                                });
                });
    const auto strength = [](const Rule& rule)
    {
        const auto count = [&](char sign) { return std::ranges::count(rule.selector, sign); };
        return std::pair(count('#'), count('.'));
    };
    // From weak to strong, by ids and then classes: "path" (0, 0), ".line" (0, 1), "#roof" (1, 0).
    // Being stable, the sort keeps equals in sheet order, so the later one wins when the list is
    // read from its end.
    std::ranges::stable_sort(rules, {}, strength);
}

void SvgDocument::ReadShapes()
{
    Walk(document,
         [&](pugi::xml_node node)
         {
             const std::string_view name = GetLocalName(node);
             // A shape's index is its place in this list. The style is kept in its original form
             // for `SetColor`.
             if (std::ranges::count(SHAPES, name)) shapes.push_back({ node, node.attribute("style").value(), {} });
             return std::ranges::count(TEMPLATES, name) == 0;
         });
}

/// A paint property as the element has it or inherits it; empty when nobody sets it.
std::string SvgDocument::FindProperty(pugi::xml_node node, const char* name) const
{
    for (; node; node = node.parent())
    {
        // Strongest first: the style attribute, the rules from the last one back, the plain
        // attribute, then the same for the parent. A matching rule that does not set the property
        // lets the search go on.
        std::string value = FindDeclaration(node.attribute("style").value(), name);
        for (auto rule = rules.rbegin(); value.empty() && rule != rules.rend(); ++rule)
            if (Matches(node, rule->selector)) value = FindDeclaration(rule->declarations, name);
        if (value.empty()) value = Trim(node.attribute(name).value());
        if (!value.empty() && value != "inherit") return value;
    }
    return {};
}

bool SvgDocument::IsPainted(const Shape& shape, const char* property) const
{
    const std::string paint = FindProperty(shape.node, property);
    return paint.empty() ? std::string_view(property) == "fill" : paint != "none"; // unset: black inside, no line
}

Vec4 SvgDocument::GetColor(int index) const
{
    const Shape& shape = shapes[index];
    // A colour that was set comes back as given, without rounding to bytes. Otherwise the fill
    // goes before the line, and a shape with neither gives `Vec4()`.
    if (shape.color) return *shape.color;
    for (const char* const property : { "fill", "stroke" })
        if (IsPainted(shape, property))
            return ReadColor(FindProperty(shape.node, property),
                             FindProperty(shape.node, (std::string(property) + "-opacity").c_str()));
    return Vec4();
}

void SvgDocument::SetColor(int index, const Vec4& color)
{
    Shape& shape = shapes[index];
    pugi::xml_attribute attribute = shape.node.attribute("style");
    if (!attribute) attribute = shape.node.append_attribute("style");
    // `IsPainted` reads this attribute, so it must hold the original style while the loop runs.
    // The new declarations gather in `style`, which starts from the original too, so repeated
    // calls do not pile up. A paint that is "none" stays so.
    attribute = shape.style.c_str();
    std::string style = shape.style;
    for (const char* const property : { "fill", "stroke" })
    {
        if (!IsPainted(shape, property)) continue;
        style += DeclarePaint(property, color);
        shape.color = color;
    }
    attribute = style.c_str();
}

std::string SvgDocument::GetText() const
{
    const bool colored = std::ranges::any_of(shapes, [](const Shape& shape) { return shape.color.has_value(); });
    // Without a set colour the text comes back exactly as it was read. Otherwise it is written
    // from the parsed document, which no longer has its document type.
    if (!colored) return source;
    std::ostringstream text;
    document.save(text, "", pugi::format_raw);
    return text.str();
}

}
