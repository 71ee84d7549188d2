#pragma once

#include "Core/WString.h"
#include "Models/Vertex.h"

#include <memory>
#include <vector>

namespace Corvane
{

class Font;
class Mesh;
class Texture;

struct TextStyle
{
    std::shared_ptr<Font> font;
    int size = 0;          // pixels
    int alignment = 0;     // of `TextAlignment`
    float linespacing = 1; // a factor

    bool operator==(const TextStyle&) const = default;
};

/// Sprites count their lines in heights of a capital letter; tiles take the font's own step, as the GUI does.
enum class TextMetrics
{
    Sprite,
    Tile,
};

/// Four vertices for each character, cut from the font's atlas: a unit is a pixel and y points up. The alignment says
/// where the origin lies. The font must have an atlas of the size.
std::vector<Vertex> LayOutText(const WString& text, const TextStyle& style, TextMetrics metrics);

std::shared_ptr<Mesh> CreateTextMesh(std::vector<Vertex> glyphs);

/// Writes the glyphs over those of a text's mesh and collapses the rest. False, and nothing changed, when they do not
/// fit, or were cut from another texture than the mesh shows.
bool OverwriteText(Mesh& mesh, const std::vector<Vertex>& glyphs, const std::shared_ptr<Texture>& atlas);

}
