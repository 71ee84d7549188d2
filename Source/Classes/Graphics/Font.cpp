#include "Graphics/Font.h"

#include "Files/Buffer.h"
#include "Graphics/LoadAsset.h"
#include "Graphics/Materials/Texture.h"
#include "Graphics/Pixmap.h"
#include "Platform/Canvas.h"

#include <ft2build.h>
#include FT_FREETYPE_H

#include <cstring>

namespace Corvane
{

namespace
{

constexpr int LARGEST_SIZE = 1024;
constexpr int LARGEST_ATLAS = 4096;

int RoundFixed(FT_Pos value)
{
    return static_cast<int>((value + 32) >> 6); // 26.6 fixed point
}

/// Of one pixel. Pictures within font files can have fewer than the 8 of drawn characters.
unsigned GetBits(const FT_Bitmap& bitmap)
{
    switch (bitmap.pixel_mode)
    {
    case FT_PIXEL_MODE_MONO: return 1;
    case FT_PIXEL_MODE_GRAY2: return 2;
    case FT_PIXEL_MODE_GRAY4: return 4;
    default: return 8;
    }
}

/// A character that was drawn but has no place yet.
struct DrawnGlyph
{
    Glyph glyph;
    std::vector<uint8_t> pixels;
};

DrawnGlyph TakeGlyph(int code, const FT_GlyphSlot slot)
{
    const FT_Bitmap& bitmap = slot->bitmap;
    DrawnGlyph drawn;
    drawn.glyph.code = code;
    drawn.glyph.advance = RoundFixed(slot->metrics.horiAdvance);
    drawn.glyph.bearingx = RoundFixed(slot->metrics.horiBearingX);
    drawn.glyph.bearingy = RoundFixed(slot->metrics.horiBearingY);
    drawn.glyph.width = static_cast<int>(bitmap.width);
    drawn.glyph.height = static_cast<int>(bitmap.rows);
    drawn.pixels.resize(size_t(bitmap.width) * bitmap.rows);
    auto pixel = drawn.pixels.begin();
    const unsigned bits = GetBits(bitmap), highest = (1 << bits) - 1, scale = 255 / highest;
    for (unsigned y = 0; y < bitmap.rows; ++y)
    {
        const uint8_t* const row = bitmap.buffer + ptrdiff_t(y) * bitmap.pitch;
        for (unsigned x = 0; x < bitmap.width * bits; x += bits)
            *pixel++ = static_cast<uint8_t>((row[x / 8] >> (8 - bits - x % 8) & highest) * scale);
    }
    return drawn;
}

/// Places the characters row by row, one empty pixel apart. How many found a place in a square of this width.
size_t PlaceGlyphs(std::vector<DrawnGlyph>& drawn, int width)
{
    int x = 0, y = 0, rowheight = 0;
    for (size_t i = 0; i < drawn.size(); ++i)
    {
        Glyph& glyph = drawn[i].glyph;
        if (x + glyph.width > width)
        {
            x = 0;
            y += rowheight + 1;
            rowheight = 0;
        }
        if (glyph.width > width || y + glyph.height > width) return i;
        glyph.x = x;
        glyph.y = y;
        x += glyph.width + 1;
        rowheight = std::max(rowheight, glyph.height);
    }
    return drawn.size();
}

/// Puts the characters into the smallest picture that holds them, and fills their records. What finds no place in the
/// largest one is left out.
std::shared_ptr<Pixmap> MakeAtlas(std::vector<DrawnGlyph> drawn, std::map<int, Glyph>& records)
{
    int width = 1024;
    size_t placed = PlaceGlyphs(drawn, width);
    while (placed < drawn.size() && width < LARGEST_ATLAS) placed = PlaceGlyphs(drawn, width *= 2);
    drawn.resize(placed);

    auto atlas = CreatePixmap(width, width, TEXTURE_ALPHA);
    for (auto& [glyph, pixels] : drawn)
    {
        glyph.left = float(glyph.x) / width;
        glyph.top = float(glyph.y) / width;
        glyph.right = float(glyph.x + glyph.width) / width;
        glyph.bottom = float(glyph.y + glyph.height) / width;
        for (int y = 0; y < glyph.height; ++y)
            std::memcpy(atlas->pixels->Data() + size_t(glyph.y + y) * width + glyph.x,
                        pixels.data() + size_t(y) * glyph.width, glyph.width);
        records.emplace_hint(records.end(), glyph.code, glyph);
    }
    return atlas;
}

}

/// FreeType's view of the file. The file's bytes stay as long as it does.
struct Font::Face
{
    explicit Face(std::shared_ptr<Buffer> file) : file(std::move(file))
    {
        if (FT_Init_FreeType(&library)) return;
        const auto data = reinterpret_cast<const FT_Byte*>(this->file->Data());
        if (FT_New_Memory_Face(library, data, static_cast<FT_Long>(this->file->GetSize()), 0, &face)) face = nullptr;
        if (face && !face->charmap) symbols = FT_Select_Charmap(face, FT_ENCODING_MS_SYMBOL) == 0;
    }

    ~Face()
    {
        if (face) FT_Done_Face(face);
        if (library) FT_Done_FreeType(library);
    }

    Face(const Face&) = delete;
    Face& operator=(const Face&) = delete;

    /// Every character in the order of its code, up to more than the largest atlas holds.
    std::vector<DrawnGlyph> DrawGlyphs() const
    {
        constexpr int codes = 65536;
        std::vector<DrawnGlyph> drawn;
        int64_t area = 0;
        FT_UInt index = 0;
        for (FT_ULong code = FT_Get_First_Char(face, &index);
             index && code < codes && area < int64_t(LARGEST_ATLAS) * LARGEST_ATLAS;
             code = FT_Get_Next_Char(face, code, &index))
        {
            if (FT_Load_Glyph(face, index, FT_LOAD_RENDER)) continue;
            const FT_ULong letter = symbols && code >> 8 == 0xF0 ? code & 0xFF : code;
            drawn.push_back(TakeGlyph(static_cast<int>(letter), face->glyph));
            area += int64_t(drawn.back().glyph.width + 1) * (drawn.back().glyph.height + 1);
        }
        return drawn;
    }

    std::shared_ptr<Buffer> file;
    FT_Library library = nullptr;
    FT_Face face = nullptr;
    bool symbols = false; // they lie from U+F000 on and are typed as letters
};

Font::Font() = default;

Font::~Font()
{
    if (!path.empty()) PrintAssetLine("Deleting font", path, AppDir());
}

std::shared_ptr<Font> LoadFont(const WString& path, int flags)
{
    return LoadAsset<Font>(path, flags, { "Loading font", "Error: Failed to load font", AppDir });
}

void Font::Clear()
{
    face.reset();
    sizes.clear();
    glyphs.clear();
    handles.clear();
}

std::shared_ptr<Texture> Font::GetTexture(int size)
{
    const std::shared_ptr<Pixmap> atlas = GetAtlas(size);
    if (!atlas) return nullptr;
    std::shared_ptr<Texture>& texture = atlas->textures[TEXTUREFILTER_LINEAR];
    if (texture) return texture;
    texture = CreateTexture(TEXTURE_2D, atlas->size.x, atlas->size.y, atlas->format, {}, 1,
                            TEXTURE_MIPMAPS | TEXTURE_GENMIPMAPS, TEXTUREFILTER_LINEAR);
    texture->SetPixels(atlas->pixels);
    texture->BuildMipmaps(); // or small letters lose strokes
    texture->SetClampMode(TEXTURECLAMP_UV);
    return texture;
}

bool Font::Reload(int flags)
{
    return ReloadAsset(*this, flags);
}

bool Font::Load(std::shared_ptr<Stream> stream, int)
{
    Clear();
    return LoadGuarded(*this,
                       [&]
                       {
                           const auto file = CreateUnfilledBuffer(stream->GetSize() - stream->GetPosition());
                           stream->Read(file->Data(), file->GetSize());
                           face = std::make_unique<Face>(file);
                           return face->face != nullptr;
                       });
}

const Font::Size& Font::GetSize(int size)
{
    static const Size none;
    if (const auto known = sizes.find(size); known != sizes.end()) return known->second;
    if (!face || size < 1 || size > LARGEST_SIZE || FT_Set_Pixel_Sizes(face->face, 0, size))
    {
        Print("Error: Error setting font size.");
        return none;
    }
    Size result;
    result.atlas = MakeAtlas(face->DrawGlyphs(), glyphs[size]);
    result.linespacing = face->face->size->metrics.height / 96.0f;
    const FT_UInt capital = FT_Get_Char_Index(face->face, 'E');
    const bool hascapital = capital && !FT_Load_Glyph(face->face, capital, FT_LOAD_DEFAULT);
    result.height = hascapital ? face->face->glyph->metrics.height / 64.0f : result.linespacing;
    return sizes[size] = result;
}

const Glyph* Font::FindGlyph(int character, int size)
{
    const std::map<int, Glyph>& records = glyphs[size];
    const auto known = records.find(character);
    return known == records.end() ? nullptr : &known->second;
}

std::shared_ptr<Pixmap> Font::GetAtlas(int size)
{
    return GetSize(size).atlas;
}

float Font::GetHeight(int size)
{
    return GetSize(size).height;
}

float Font::GetLineSpacing(int size)
{
    return GetSize(size).linespacing;
}

int Font::GetTextWidth(const WString& text, int size)
{
    if (!GetAtlas(size)) return 0;
    const Glyph* const space = FindGlyph(' ', size);
    int width = 0;
    for (const char16_t character : text)
    {
        const Glyph* const glyph = FindGlyph(character, size);
        if (character != '\n') width += glyph ? glyph->advance : space ? space->advance : 0;
    }
    return width;
}

std::shared_ptr<Pixmap> Font::GetGlyph(int character, int size)
{
    const std::shared_ptr<Pixmap> atlas = GetAtlas(size);
    const Glyph* const glyph = atlas ? FindGlyph(character, size) : nullptr;
    return glyph ? atlas->Extract(glyph->x, glyph->y, glyph->width, glyph->height) : nullptr;
}

std::shared_ptr<Platform::Font> Font::GetFontHandle(int height)
{
    std::shared_ptr<Platform::Font>& handle = handles[height];
    if (!handle)
    {
        Platform::FontSpec spec;
        spec.pixels = height;
        if (FileType(path, 0) == 1)
            spec.file = CasedPath(path).ToUtf8();
        else if (face && face->face->family_name)
            spec.family = face->face->family_name;
        handle = Platform::OpenFont(spec);
    }
    return handle;
}

}
