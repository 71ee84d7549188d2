/*
 * Packs the drawn characters of one font size into an alpha picture, row by row, and doubles the
 * picture when no place is left. Add finds a place, copies the pixels and stores the record.
 * GetTexture turns the whole picture into a texture on demand, and Update later sends it the
 * glyphs that were added since. Once the picture has outgrown the texture, Update leaves that one
 * alone and the next GetTexture makes another.
 */
#include "Graphics/GlyphAtlas.h"

#include "Files/Buffer.h"
#include "Graphics/Font.h"
#include "Graphics/Materials/Texture.h"
#include "Graphics/Pixmap.h"

#include <bit>
#include <cstring>

namespace Corvane
{

namespace
{

constexpr int LARGEST_SIDE = 16384; // every driver has it

}

GlyphAtlas::GlyphAtlas(int fontsize, std::map<int, Glyph>& records)
    : records(records), margin(Glyph::GetMargin(fontsize))
{
    // A power of two, at least 128: font size 18 starts with 128 by 128 pixels, size 200 with 256
    // by 256.
    const int side = static_cast<int>(std::bit_ceil(static_cast<unsigned>(std::max(fontsize, 128))));
    pixmap = CreatePixmap(side, side, TEXTURE_ALPHA);
}

bool GlyphAtlas::Add(Glyph glyph, const std::vector<uint8_t>& pixels)
{
    // Such a glyph never fits, and the loop below would double the picture up to its limit before
    // it found out.
    if (std::max(glyph.width, glyph.height) >= LARGEST_SIDE) return false;
    while (!FindPlace(glyph))
        if (!Grow()) return false;
    // Read after the loop, since Grow replaces the picture and its width is the stride of the
    // copy.
    const iVec2 size = pixmap->size;
    for (int y = 0; y < glyph.height; ++y)
        std::memcpy(pixmap->pixels->Data() + size_t(glyph.y + y) * size.x + glyph.x,
                    pixels.data() + size_t(y) * glyph.width, glyph.width);
    pixmap->Invalidate();
    glyph.left = float(glyph.x) / size.x;
    glyph.top = float(glyph.y) / size.y;
    glyph.right = float(glyph.x + glyph.width) / size.x;
    glyph.bottom = float(glyph.y + glyph.height) / size.y;
    records[glyph.code] = glyph;
    // Without a texture there is nothing to catch up on: GetTexture starts from the whole picture.
    if (texture) added.push_back(glyph.code);
    return true;
}

/// In rows.
bool GlyphAtlas::FindPlace(Glyph& glyph)
{
    const iVec2 size = pixmap->size;
    const iVec2 cell(glyph.width + 2 * margin, glyph.height + 2 * margin);
    // With a margin of 3, a glyph of 10 by 12 takes a cell of 16 by 18. Eight of them fill a row
    // of 128, and the ninth starts a row 18 pixels further down.
    const bool wraps = pen.x + cell.x > size.x;
    const iVec2 place = wraps ? iVec2(left, pen.y + rowheight) : pen;
    const iVec2 end = place + cell;
    // Pen and row height are still untouched here, so a failed search leaves no trace.
    if (end.x > size.x || end.y > size.y) return false;
    glyph.x = place.x + margin;
    glyph.y = place.y + margin;
    pen = iVec2(end.x, place.y);
    rowheight = std::max(wraps ? 0 : rowheight, end.y - place.y);
    return true;
}

/// To twice its size, in turns to the right and downwards. The new half has rows of its own.
bool GlyphAtlas::Grow()
{
    const iVec2 old = pixmap->size;
    // 128 by 128 becomes 256 by 128, then 256 by 256. The limit needs a test at squares alone,
    // because a wide picture just catches up with its width.
    const bool wider = old.x == old.y;
    if (wider && old.x >= LARGEST_SIDE) return false;
    const auto grown = CreatePixmap(wider ? 2 * old.x : old.x, wider ? old.y : 2 * old.y, TEXTURE_ALPHA);
    pixmap->CopyRect(0, 0, old.x, old.y, grown, 0, 0);
    pixmap = grown;
    pen = wider ? iVec2(old.x, 0) : iVec2(0, old.y);
    left = pen.x;
    rowheight = 0;
    // Coordinates are fractions of the side that doubled: pixel 64 was 0.5 of 128 and is 0.25 of
    // 256.
    for (auto& [code, glyph] : records)
        for (float* const coordinate : { wider ? &glyph.left : &glyph.top, wider ? &glyph.right : &glyph.bottom })
            *coordinate /= 2;
    return true;
}

std::shared_ptr<Texture> GlyphAtlas::GetTexture()
{
    if (texture && !HasOutgrownTexture()) return texture;
    // Filter and clamp mode pass from the old texture to its successor.
    const int filter = texture ? texture->filter : int(TEXTUREFILTER_LINEAR);
    const int clampmode = texture ? texture->clampmode : int(TEXTURECLAMP_UV);
    texture = CreateTexture(TEXTURE_2D, pixmap->size.x, pixmap->size.y, TEXTURE_ALPHA, {}, 1,
                            TEXTURE_MIPMAPS | TEXTURE_GENMIPMAPS, filter); // or small letters lose strokes
    texture->SetClampMode(clampmode);
    texture->SetPixels(pixmap);
    texture->BuildMipmaps();
    return texture;
}

void GlyphAtlas::Update()
{
    // The list is emptied even when nothing is sent, as a successor texture gets the whole picture
    // anyway.
    const std::vector<int> codes = std::exchange(added, {});
    if (!texture || codes.empty() || HasOutgrownTexture()) return;
    for (const int code : codes)
        if (const Glyph& glyph = records.at(code); glyph.width > 0 && glyph.height > 0)
            texture->SetSubPixels(pixmap, glyph.x, glyph.y, glyph.width, glyph.height, glyph.x, glyph.y);
    texture->BuildMipmaps();
}

bool GlyphAtlas::HasOutgrownTexture() const
{
    return iVec2(texture->size.x, texture->size.y) != pixmap->size;
}

}
