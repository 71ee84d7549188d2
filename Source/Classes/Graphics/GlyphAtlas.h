#pragma once

#include "Core/WeakSet.h"
#include "Math/Vectors/iVec2.h"

#include <cstdint>
#include <map>

namespace Corvane
{

class Mesh;
class Pixmap;
class Texture;
struct Glyph;

namespace Render
{
class RenderMesh;
}

/// The picture that a font's characters of one size are drawn into, as texts need them.
///
/// It grows. No character moves by that and the texture stays the same object, but texture coordinates change: those of
/// the records and of the texts' meshes follow.
class GlyphAtlas
{
public:
    GlyphAtlas(int fontsize, std::map<int, Glyph>& records); ///< the records stay longer than the atlas

    /// Gives the glyph a place and a record. False when there is no room left.
    bool Add(Glyph glyph, const std::vector<uint8_t>& pixels);
    void Update(); ///< shows what was added since the last call

    std::shared_ptr<Texture> GetTexture();
    const std::shared_ptr<Pixmap>& GetPixmap() const { return pixmap; } ///< a new one after it has grown
    bool IsShown() const { return texture.use_count() > 1; }

    void AddText(const std::shared_ptr<Mesh>& mesh); ///< its texture coordinates name places in the atlas
    bool HasText(const Mesh& mesh) const { return texts.Contains(&mesh); }

private:
    bool FindPlace(Glyph& glyph);
    bool Grow();
    void Resize();

    std::map<int, Glyph>& records;
    const int margin;
    std::shared_ptr<Pixmap> pixmap;
    std::shared_ptr<Texture> texture; // empty until somebody asks for it
    std::vector<int> added;           // codes that it lacks
    int left = 0;                     // of the rows that are being filled. They end at the right edge
    iVec2 pen;
    int rowheight = 0;
    Core::WeakSet<Mesh> texts;
    Core::WeakSet<Render::RenderMesh> drawntexts; // for some frames one outlives its mesh
};

}
