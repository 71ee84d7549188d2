#pragma once

#include "Math/Vectors/iVec2.h"

#include <cstdint>
#include <map>
#include <memory>
#include <vector>

namespace Corvane
{

class Pixmap;
class Texture;
struct Glyph;

/// The picture that a font's characters of one size are drawn into, as texts need them.
///
/// It grows. No character moves by that, but texture coordinates change: the records follow, and from then on there is
/// another texture. What was cut from the last one keeps that, whoever has copied it.
class GlyphAtlas
{
public:
    GlyphAtlas(int fontsize, std::map<int, Glyph>& records); ///< the records stay longer than the atlas

    /// Gives the glyph a place and a record. False when there is no room left.
    bool Add(Glyph glyph, const std::vector<uint8_t>& pixels);
    void Update(); ///< shows what was added since the last call

    std::shared_ptr<Texture> GetTexture();                              ///< for the records as they are now
    const std::shared_ptr<Pixmap>& GetPixmap() const { return pixmap; } ///< a new one after it has grown
    bool IsShown() const { return texture.use_count() > 1; }

private:
    bool FindPlace(Glyph& glyph);
    bool Grow();
    bool HasOutgrownTexture() const;

    std::map<int, Glyph>& records;
    const int margin;
    std::shared_ptr<Pixmap> pixmap;
    std::shared_ptr<Texture> texture; // empty until somebody asks for it
    std::vector<int> added;           // codes that it lacks
    int left = 0;                     // of the rows that are being filled. They end at the right edge
    iVec2 pen;
    int rowheight = 0;
};

}
