/*
 * Turns a text into quads, four vertices for each glyph, and these into a mesh. LayOutText finds
 * the baselines, then goes through each line in drawing order with a pen that moves on by each
 * glyph's advance, while marks are shifted off the letters and marks they would cover.
 * CreateTextMesh relies on the groups of four for its indices. OverwriteText reuses such a mesh
 * when the new glyphs fit and come from the same atlas.
 */
#include "Entities/Sprites/TextLayout.h"

#include "Files/System.h"
#include "GUI/WidgetBlock.h"
#include "Graphics/Font.h"
#include "Graphics/Materials/Material.h"
#include "Graphics/TextOrder.h"
#include "Models/Mesh.h"

#include <algorithm>
#include <cmath>

namespace Corvane
{

namespace
{

/// Where the lines of a text stand.
struct Baselines
{
    float first;
    float step;
};

/// What a letter and its marks cover so far, up and down from the baseline.
struct Reach
{
    float top = 0;
    float foot = 0;
};

}

// Bottom wins over middle when both flags are set. For a sprite with letters 12 high and a spacing
// of 1.5 the step is 18: two lines stand at -12 and -30 from the top, at 3 and -15 in the middle,
// and at 18 and 0 from the bottom.
static Baselines PlaceLines(const TextStyle& style, TextMetrics metrics, size_t linecount)
{
    const float height = style.font->GetHeight(style.size), spacing = style.linespacing;
    const auto lines = static_cast<float>(linecount);
    const bool bottom = style.alignment & TEXT_BOTTOM, issprite = metrics == TextMetrics::Sprite;
    const float step = (issprite ? height : style.font->GetLineSpacing(style.size)) * spacing;
    // The spacing lies between lines: it moves none that stands alone.
    if (!bottom && style.alignment & TEXT_MIDDLE)
        return { std::round((height + step * (lines - 1)) * 0.5f) - height, step };
    if (issprite) return { std::round(bottom ? step * lines : step - height) - step, step };
    return { std::round(bottom ? height * lines * spacing : 0) - height, step };
}

static float GetLineStart(const WString& line, const TextStyle& style)
{
    const float share = style.alignment & TEXT_RIGHT ? 1 : style.alignment & TEXT_CENTER ? 0.5f : 0;
    return share == 0 ? 0 : std::round(-share * static_cast<float>(style.font->GetTextWidth(line, style.size)));
}

/// A blank stands in for what no font has.
static const Glyph* FindGlyph(const std::map<int, Glyph>& glyphs, int character)
{
    auto found = glyphs.find(character);
    if (found == glyphs.end()) found = glyphs.find(' ');
    if (found != glyphs.end()) return &found->second;
    // With not even a blank to show, the caller skips the character and the pen stays.
    Print(String("Error: Font is missing character ") + String(character) + ".");
    return nullptr;
}

/// Where the pen draws a Hebrew or Arabic point on the letter between these places: in its middle, but for the few that
/// tell by their side what they mean.
static float PlacePoint(const Glyph& glyph, float left, float right)
{
    constexpr std::u32string_view sided = U"\u05B9\u05BA\u05C1\u05C2";
    if (sided.find(static_cast<char32_t>(glyph.code)) != sided.npos) return left;
    // The bearing is taken off because AddGlyph adds it again. Between 10 and 20, a point 4 wide
    // with a bearing of -3 gets 16, and its picture covers 13 to 17.
    return std::round((left + right - static_cast<float>(glyph.width)) / 2) - static_cast<float>(glyph.bearingx);
}

static bool IsArabic(const Glyph& glyph)
{
    const auto lies = [&](int first, int end) { return glyph.code >= first && glyph.code < end; };
    return lies(0x600, 0x700) || lies(0xFB50, 0xFE00) || lies(0xFE70, 0xFF00);
}

/// How far a mark goes up, or down below an Arabic letter: fonts draw it where the letter or another mark may be. On
/// Thai and Lao letters only another mark can be in its way.
static float MoveMark(const Glyph& glyph, Reach& reach)
{
    const bool isarabic = IsArabic(glyph), isthai = glyph.code >= 0xE00 && glyph.code < 0xF00;
    const auto crown = static_cast<float>(glyph.bearingy), height = static_cast<float>(glyph.height);
    const float foot = crown - height, gap = std::ceil(height / 5);
    // A glyph with an advance is a letter and starts the reach anew. Only Arabic ones count with
    // their own extent; after others, marks dodge nothing but earlier marks.
    if (glyph.advance > 0)
    {
        reach = isarabic ? Reach{ crown, foot } : Reach();
        return 0;
    }
    if (!isarabic && !(isthai && foot > 0)) return 0;
    if (foot > 0)
    {
        // Over a letter that reaches 14, a mark from 10 to 14 has a gap of 1 and rises by 5, to
        // lie from 15 to 19. The next mark then has to clear 19.
        const float rise = reach.top > foot ? reach.top - foot + gap : 0;
        reach.top = crown + rise;
        return rise;
    }
    const float fall = reach.foot < crown ? reach.foot - crown - gap : 0;
    reach.foot = foot + fall;
    return fall;
}

// The margin widens the quad on all sides, and the atlas rectangle by the same share, so the
// letter keeps its scale: 10 pixels that span 0.1 of the atlas gain 0.02 on each side for a margin
// of 2.
static void AddGlyph(std::vector<Vertex>& vertices, const Glyph& glyph, float pen, float baseline, int margin)
{
    Vec2 least(pen + static_cast<float>(glyph.bearingx),
               std::round(baseline + static_cast<float>(glyph.bearingy - glyph.height)));
    Vec2 most = least + Vec2(static_cast<float>(glyph.width), static_cast<float>(glyph.height));
    Vec2 topleft(glyph.left, glyph.top), bottomright(glyph.right, glyph.bottom);
    // A blank may have no extent, and the division below would fail on it. It still adds its four
    // vertices.
    if (glyph.width > 0 && glyph.height > 0)
    {
        const Vec2 rim(static_cast<float>(margin));
        const Vec2 texels = (bottomright - topleft) / (most - least) * rim;
        least -= rim, most += rim;
        topleft -= texels, bottomright += texels;
    }
    const Vec3 normal(0, 0, -1);
    vertices.emplace_back(Vec3(least.x, least.y, 0), normal, Vec2(topleft.x, bottomright.y), 1);
    vertices.emplace_back(Vec3(most.x, least.y, 0), normal, bottomright, 1);
    vertices.emplace_back(Vec3(most.x, most.y, 0), normal, Vec2(bottomright.x, topleft.y), 1);
    vertices.emplace_back(Vec3(least.x, most.y, 0), normal, topleft, 1);
}

std::vector<Vertex> LayOutText(const WString& text, const TextStyle& style, TextMetrics metrics)
{
    style.font->Prepare(text, style.size);
    const Baselines baselines = PlaceLines(style, metrics, std::ranges::count(text, u'\n') + 1);
    const std::map<int, Glyph>& glyphs = style.font->glyphs[style.size];
    const int margin = metrics == TextMetrics::Sprite ? Glyph::GetMargin(style.size) : 0; // a tile is never far away
    std::vector<Vertex> vertices;
    vertices.reserve(4 * text.size());
    for (size_t start = 0, row = 0; start < text.size(); row++)
    {
        // A newline at the very end counts as a line for the baselines but draws no row, and an
        // empty line in between still moves the row on.
        const size_t end = std::min(text.find(u'\n', start), text.size());
        const WString line(text.substr(start, end - start));
        float pen = GetLineStart(line, style), letter = pen;
        Reach reach;
        const float baseline = baselines.first - baselines.step * static_cast<float>(row);
        for (const DrawnCharacter& character : ArrangeLine(line))
            if (const Glyph* const glyph = FindGlyph(glyphs, character.code))
            {
                // Points have no advance, so the pen already stands behind their letter while
                // `letter` keeps its start. Since points do not move `letter`, several find the
                // same one. This needs ArrangeLine to give a letter before its points.
                const bool ispoint = character.leftward && glyph->advance == 0;
                const float x = ispoint ? PlacePoint(*glyph, letter, pen) : letter = pen;
                AddGlyph(vertices, *glyph, x, baseline + MoveMark(*glyph, reach), margin);
                pen += static_cast<float>(glyph->advance);
            }
        start = end + 1;
    }
    return vertices;
}

std::shared_ptr<Mesh> CreateTextMesh(std::vector<Vertex> glyphs)
{
    std::vector<uint32_t> indices;
    indices.reserve(glyphs.size() / 4 * 6);
    // The second glyph has the indices 4, 6, 5 and 7, 6, 4.
    for (uint32_t first = 0; first < glyphs.size(); first += 4)
        for (const uint32_t corner : { 0, 2, 1, 3, 2, 0 }) indices.push_back(first + corner);
    const auto mesh = CreateMesh(MESH_TRIANGLES, std::move(glyphs), std::move(indices));
    mesh->UpdateBounds();
    mesh->MarkModified();
    return mesh;
}

bool OverwriteText(Mesh& mesh, const std::vector<Vertex>& glyphs, const std::shared_ptr<Texture>& atlas)
{
    const auto material = mesh.GetMaterial();
    // Checked before Edit, so that a refusal leaves the mesh untouched. A mesh for five letters
    // has 20 vertices: three letters fill 12 and collapse 8, six need 24 and are refused.
    if (glyphs.size() > mesh.vertices.size() || !material || material->GetTexture() != atlas) return false;
    std::vector<Vertex>& vertices = mesh.vertices.Edit();
    // Quads with all corners in one point cover nothing, so the indices can stay and a longer text
    // can use the room later.
    for (auto rest = std::ranges::copy(glyphs, vertices.begin()).out; rest != vertices.end(); ++rest)
        rest->position = Vec3();
    mesh.ClearCollider();
    mesh.UpdateBounds();
    mesh.MarkModified();
    return true;
}

}
