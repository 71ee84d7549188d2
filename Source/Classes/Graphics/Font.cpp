/*
 * Draws characters on demand and keeps their pictures in one atlas for each pixel size, from which
 * text is measured and placed. GetSize has to come first, since it makes the atlas that FindGlyph
 * adds to. FindGlyph takes the font's own face or a system font that has the character, then
 * renders it with FreeType or lets the window system shape a syllable. A Face has one current size
 * and one glyph slot that the next load overwrites, so setting the size, counting parts, rendering
 * and copying must keep that order. Clear drops everything derived from the face.
 */
#include "Graphics/Font.h"

#include "Files/Buffer.h"
#include "Graphics/GlyphAtlas.h"
#include "Graphics/LoadAsset.h"
#include "Graphics/Pixmap.h"
#include "Graphics/TextOrder.h"
#include "Platform/Canvas.h"

#include <ft2build.h>
#include FT_FREETYPE_H
#include FT_TRUETYPE_TABLES_H
#include FT_TRUETYPE_TAGS_H

#include <algorithm>
#include <unordered_map>

namespace Corvane
{

namespace
{

constexpr int LARGEST_SIZE = 1024;
// Counting stops at one more than this, so 1001 stands for "too many".
constexpr uint32_t MOST_OUTLINES = 1000; // of one character
constexpr int64_t MOST_IDLE = 4 << 20;   // pixels of the sizes that are kept although nobody shows them

// Adds half a pixel before dropping the 6 fraction bits: 100, which is 1.56 pixels, becomes 132 >>
// 6 = 2.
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

/// A character that has no place yet.
struct DrawnGlyph
{
    Glyph glyph;
    std::vector<uint8_t> pixels;
};

// Copies the picture out of the slot, whose contents last only until the face loads its next
// glyph.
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
    // Spreads the values over 0 to 255: with 2 bits the highest is 3 and the scale 85, with 4 bits
    // 15 and 17. The division leaves no rest at 1, 2, 4 or 8 bits, so full coverage is exactly
    // 255.
    const unsigned bits = GetBits(bitmap), highest = (1 << bits) - 1, scale = 255 / highest;
    for (unsigned y = 0; y < bitmap.rows; ++y)
    {
        // Rows can be padded, so they are found by pitch and not by width. The signed product
        // keeps a negative pitch negative.
        const uint8_t* const row = bitmap.buffer + ptrdiff_t(y) * bitmap.pitch;
        // x counts bits, and the leftmost pixel lies in a byte's highest ones. At 2 bits, pixel 5
        // has x = 10: byte 1, shifted by 8 - 2 - 2 = 4.
        for (unsigned x = 0; x < bitmap.width * bits; x += bits)
            *pixel++ = static_cast<uint8_t>((row[x / 8] >> (8 - bits - x % 8) & highest) * scale);
    }
    return drawn;
}

/// As the window system shapes it, which cannot be put together from pictures of its letters.
DrawnGlyph DrawSyllable(int code, const WString& text, Platform::Font& font)
{
    const int height = font.GetHeight(), margin = height; // signs may leave the line
    DrawnGlyph drawn;
    drawn.glyph.code = code;
    drawn.glyph.advance = font.MeasureText(text);
    const int width = drawn.glyph.advance + 2 * margin, rows = height + 2 * margin;
    const auto canvas = Platform::Canvas::Offscreen(width, rows);
    canvas->SetClip({ { 0, 0, width, rows } });
    canvas->DrawText(font, text, { margin, margin, width, height }, 0, { 255, 255, 255, 255 });

    const std::vector<uint8_t> pixels = canvas->GetPixels();
    // The text is white, so one colour byte of the four is enough as its coverage.
    const auto get = [&](int x, int y) { return pixels[4 * (size_t(y) * width + x) + 1]; };
    // Starts inside out, so that the first visible pixel sets both corners. `most` lies one past
    // the last pixel, which makes the differences below the width and height.
    iVec2 least(width, rows), most(0, 0);
    for (int y = 0; y < rows; ++y)
        for (int x = 0; x < width; ++x)
            if (get(x, y) > 0)
            {
                least = iVec2(std::min(least.x, x), std::min(least.y, y));
                most = iVec2(std::max(most.x, x + 1), std::max(most.y, y + 1));
            }
    // Nothing visible was drawn: the glyph keeps its advance and has no pixels.
    if (most.x == 0) return drawn;
    drawn.glyph.width = most.x - least.x;
    drawn.glyph.height = most.y - least.y;
    drawn.glyph.bearingx = least.x - margin;
    // Turns the row into a height above the baseline, as FreeType gives it. With margin 20, ascent
    // 16 and the first visible row 22, the top lies 14 above it.
    drawn.glyph.bearingy = margin + font.GetAscent() - least.y;
    for (int y = least.y; y < most.y; ++y)
        for (int x = least.x; x < most.x; ++x) drawn.pixels.push_back(get(x, y));
    return drawn;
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
        // FreeType selects a Unicode table itself when it opens a font that has one. Only without
        // one is the symbol table tried.
        if (face && !face->charmap) symbols = FT_Select_Charmap(face, FT_ENCODING_MS_SYMBOL) == 0;
        FT_ULong length = 0;
        // Without a buffer the call only reports the table's length, so success means that the
        // table exists. Only glyphs of this table are counted by IsEndless.
        hasparts = face && FT_Load_Sfnt_Table(face, TTAG_glyf, 0, nullptr, &length) == 0;
    }

    /// One of the system's fonts.
    Face(const std::string& path, int number)
    {
        // FT_Init_FreeType returns 0 on success, so nothing is opened without a library. `symbols`
        // and `hasparts` stay false, hence IsEndless is false for these faces.
        if (!FT_Init_FreeType(&library) && FT_New_Face(library, path.c_str(), number, &face)) face = nullptr;
    }

    ~Face()
    {
        // The face goes first, because closing the library discards its faces too. The file's
        // bytes are freed after this body, when FreeType no longer reads them.
        if (face) FT_Done_Face(face);
        if (library) FT_Done_FreeType(library);
    }

    Face(const Face&) = delete;
    Face& operator=(const Face&) = delete;

    // Needed before each Draw, as all sizes of the font share the face. A failure leaves 0, so the
    // next call tries again.
    bool SetSize(int pixels)
    {
        if (size != pixels) size = FT_Set_Pixel_Sizes(face, 0, pixels) ? 0 : pixels;
        return size == pixels;
    }

    /// A character's picture within the file may unpack to gigabytes: one that is far too large is left out.
    bool Draw(FT_UInt index) const
    {
        constexpr unsigned largest = 4096;
        const FT_Bitmap& picture = face->glyph->bitmap;
        // Loads the picture's measures without unpacking it. When there is no picture at this
        // size, the limit doesn't apply and the outline is rendered.
        const bool haspicture =
            FT_HAS_FIXED_SIZES(face) && FT_Load_Glyph(face, index, FT_LOAD_BITMAP_METRICS_ONLY) == 0;
        const bool usable = !haspicture || std::max(picture.width, picture.rows) <= largest;
        return usable && FT_Load_Glyph(face, index, FT_LOAD_RENDER) == 0;
    }

    // Loads into the face's slot, so it must run before Draw and not between Draw and the use of
    // its result.
    bool IsEndless(FT_UInt index) { return hasparts && CountOutlines(index) > MOST_OUTLINES; }

    bool HasEndlessLetters()
    {
        for (FT_Long index = 0; hasparts && index < face->num_glyphs; ++index)
            if (IsEndless(index)) return true;
        return false;
    }

    /// 0 when the font has no such character.
    FT_UInt FindGlyph(int character) const
    {
        const FT_UInt index = FT_Get_Char_Index(face, character);
        // In a symbol font 'A', 0x41, is looked up again as 0xF041. Characters above 0xFF have no
        // such twin.
        return index || !symbols || character > 0xFF ? index : FT_Get_Char_Index(face, 0xF000 + character);
    }

    std::shared_ptr<Buffer> file;
    FT_Library library = nullptr;
    FT_Face face = nullptr;
    int size = 0;         // that glyphs are loaded at
    bool symbols = false; // they lie from U+F000 on and are typed as letters

private:
    /// A glyph may be put together from others, and those again: a few bytes can ask for billions of outlines.
    uint32_t CountOutlines(FT_UInt index, int depth = 0)
    {
        constexpr int deepest = 100;
        const auto [entry, isnew] = outlines.try_emplace(index, MOST_OUTLINES + 1); // should it hold itself
        // A glyph that is still being counted gives 1001 here, which ends a circle and marks it as
        // too many. One first reached below the deepest level keeps 1001 as well.
        if (!isnew || depth > deepest) return entry->second;
        // Collected before any part is counted, because counting a part overwrites the slot.
        std::vector<FT_UInt> parts;
        const FT_GlyphSlot slot = face->glyph;
        if (FT_Load_Glyph(face, index, FT_LOAD_NO_RECURSE) == 0 && slot->format == FT_GLYPH_FORMAT_COMPOSITE)
        {
            FT_Int part, x, y;
            FT_UInt flags;
            FT_Matrix matrix;
            for (FT_UInt n = 0; n < slot->num_subglyphs; ++n)
                if (FT_Get_SubGlyph_Info(slot, n, &part, &flags, &x, &y, &matrix) == 0) parts.push_back(part);
        }
        uint32_t count = 1;
        // The glyph counts as one besides its parts: two simple parts make 3. Cutting off at each
        // step keeps the sum from overflowing.
        for (const FT_UInt part : parts) count = std::min(count + CountOutlines(part, depth + 1), MOST_OUTLINES + 1);
        // Looked up anew, since the calls above may have added entries and so invalidated `entry`.
        return outlines[index] = count;
    }

    bool hasparts = false;
    std::unordered_map<FT_UInt, uint32_t> outlines; // of the glyphs that were asked for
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

// `substitutes` points to faces that `otherfaces` owns, so neither may be cleared without the
// other.
void Font::Clear()
{
    face.reset();
    substitutes.clear();
    otherfaces.clear();
    sizes.clear();
    glyphs.clear();
    handles.clear();
}

// When reading fails the font stays as it was. Otherwise only the face is taken over, and sizes
// and glyphs are drawn again when asked for.
bool Font::Reload(int flags)
{
    const auto fresh = ReadAgain(*this, flags);
    if (!fresh) return false;
    Clear();
    face = std::move(fresh->face);
    return true;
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

// An unusable size gives an entry without an atlas, which callers must test for. It isn't
// remembered, so each such call prints the error. The reference holds only until a later call
// makes room or the font is cleared.
const Font::Size& Font::GetSize(int size)
{
    static const Size none;
    if (const auto known = sizes.find(size); known != sizes.end()) return known->second;
    if (!face || size < 1 || size > LARGEST_SIZE || !face->SetSize(size))
    {
        Print("Error: Error setting font size.");
        return none;
    }
    // Before the new entry is made, which nobody shows yet and which would otherwise be dropped at
    // once.
    MakeRoom();
    Size& result = sizes[size];
    result.atlas = std::make_shared<GlyphAtlas>(size, glyphs[size]);
    // The metric is in 64ths of a pixel, so this is two thirds of it: 1920, which is 30 pixels,
    // gives 20.
    result.linespacing = face->face->size->metrics.height / 96.0f;
    // Only when this face has the letter itself: a substitute would be drawn in its own slot, and
    // the exact height below is read from this one.
    const Glyph* const capital = face->FindGlyph('E') ? FindGlyph('E', size) : nullptr;
    result.height = capital && capital->height > 0 ? face->face->glyph->metrics.height / 64.0f : result.linespacing;
    FindGlyph(' ', size); // it stands in for what the font lacks
    return result;
}

/// The sizes that nobody shows go when they have become many.
void Font::MakeRoom()
{
    int64_t idle = 0;
    for (const auto& [size, known] : sizes)
        if (const iVec2 sides = known.atlas->GetPixmap()->size; !known.atlas->IsShown())
            idle += int64_t(sides.x) * sides.y;
    // Four idle atlases of 1024 x 1024 just fit. With any more, all idle ones go, not merely the
    // surplus.
    if (idle <= MOST_IDLE) return;
    std::erase_if(sizes, [](const auto& entry) { return !entry.second.atlas->IsShown(); });
    // The records hold places within the dropped atlases, so FindGlyph must not find them again.
    std::erase_if(glyphs, [this](const auto& entry) { return !sizes.contains(entry.first); });
}

/// The one that draws the character, null when there is none.
Font::Face* Font::FindFace(int character)
{
    if (face->FindGlyph(character)) return face.get();
    // Starts as null and is kept even if the search fails, so the system is asked once for each
    // character.
    const auto [entry, isnew] = substitutes.try_emplace(character);
    const Platform::FontFile file = isnew ? Platform::FindFontWith(character) : Platform::FontFile();
    if (file.path.empty()) return entry->second;
    // Characters found in the same file and number share one face. One that failed to open is kept
    // too and not opened again.
    std::unique_ptr<Face>& other = otherfaces[{ file.path, file.number }];
    if (!other) other = std::make_unique<Face>(file.path, file.number);
    return entry->second = other->face ? other.get() : nullptr;
}

// Null when no font draws the character at this size; that isn't recorded, so the next call tries
// again. The size must have its atlas already. The pointer stays good until the size's records are
// dropped.
const Glyph* Font::FindGlyph(int character, int size)
{
    std::map<int, Glyph>& records = glyphs[size];
    if (const auto known = records.find(character); known != records.end()) return &known->second;
    const WString syllable = GetSyllable(character);
    // The first letter of a syllable chooses the face and is rendered as a test; the picture
    // itself comes from DrawSyllable.
    const int letter = syllable.empty() ? character : syllable[0];
    Face* const source = FindFace(letter);
    if (!source || !source->SetSize(size)) return nullptr;
    const FT_UInt index = source->FindGlyph(letter);
    if (source->IsEndless(index))
    {
        Print(u"Error: Character " + WString(character) + u" of font " + QuotePath(path) + u" has too many parts.");
        // An empty record makes it a blank without advance, and keeps the message from being
        // repeated.
        return &(records[character] = {});
    }
    if (!source->Draw(index)) return nullptr;
    DrawnGlyph drawn = syllable.empty() ? TakeGlyph(character, source->face->glyph)
                                        : DrawSyllable(character, syllable, *GetFontHandle(size));
    if (sizes[size].atlas->Add(drawn.glyph, drawn.pixels)) return &records[character];
    Print(u"Error: No texture has room for character " + WString(character) + u" at size " + WString(size) + u".");
    drawn.glyph.width = drawn.glyph.height = 0; // a blank, and no second line
    return &(records[character] = drawn.glyph);
}

void Font::Prepare(const WString& text, int size)
{
    GetTextWidth(text, size);
}

std::shared_ptr<Pixmap> Font::GetAtlas(int size)
{
    const auto& atlas = GetSize(size).atlas;
    return atlas ? atlas->GetPixmap() : nullptr;
}

std::shared_ptr<Texture> Font::GetTexture(int size)
{
    const auto& atlas = GetSize(size).atlas;
    return atlas ? atlas->GetTexture() : nullptr;
}

float Font::GetHeight(int size)
{
    return GetSize(size).height;
}

float Font::GetLineSpacing(int size)
{
    return GetSize(size).linespacing;
}

// Measuring also draws the characters that are still missing, which is all that Prepare needs. The
// atlas is updated once, after the whole line.
int Font::GetTextWidth(const WString& text, int size)
{
    const auto atlas = GetSize(size).atlas;
    if (!atlas) return 0;
    int width = 0;
    for (const DrawnCharacter& character : ArrangeLine(text))
        if (character.code != '\n') width += GetAdvance(character.code, size);
    atlas->Update();
    return width;
}

// What can't be drawn is as wide as a space.
int Font::GetAdvance(int character, int size)
{
    const Glyph* glyph = FindGlyph(character, size);
    if (!glyph) glyph = FindGlyph(' ', size);
    return glyph ? glyph->advance : 0;
}

// Gives each unit of the line the edges where its character begins and ends in reading direction.
// With 10 pixels from 30 on, that is (30, 40), or (40, 30) for a leftward one. The result is empty
// when the size can't be used.
std::vector<iVec2> Font::LocateUnits(const WString& line, int size)
{
    if (!GetSize(size).atlas) return {};
    constexpr iVec2 unseen(-1);
    std::vector<iVec2> places(line.size(), unseen);
    int pen = 0;
    iVec2 place;
    for (const DrawnCharacter& character : ArrangeLine(line))
    {
        const int advance = GetAdvance(character.code, size), start = std::exchange(pen, pen + advance);
        if (!character.leftward)
            place = iVec2(start, pen);
        else if (advance > 0) // a point has the place of its letter
            place = iVec2(pen, start);
        std::fill_n(places.begin() + character.start, character.length, place);
    }
    iVec2 last;
    // Units that no character covers get an empty place where the unit before them ends: (40, 40)
    // after (30, 40), and (0, 0) at the line's start.
    for (iVec2& place : places) last = place = place == unseen ? iVec2(last.y) : place;
    return places;
}

// Unlike GetAdvance, it gives null and no space for a character that can't be drawn.
std::shared_ptr<Pixmap> Font::GetGlyph(int character, int size)
{
    const auto atlas = GetSize(size).atlas;
    const Glyph* const glyph = atlas ? FindGlyph(character, size) : nullptr;
    if (!glyph) return nullptr;
    atlas->Update();
    return atlas->GetPixmap()->Extract(glyph->x, glyph->y, glyph->width, glyph->height);
}

std::shared_ptr<Platform::Font> Font::GetFontHandle(int height)
{
    std::shared_ptr<Platform::Font>& handle = handles[height];
    if (!handle)
    {
        Platform::FontSpec spec;
        spec.pixels = height;
        // The system would draw the file's glyphs itself, past the check in FindGlyph. A font with
        // an endless one is therefore asked for by its family name.
        if (FileType(path, 0) == 1 && !(face && face->HasEndlessLetters()))
            spec.file = CasedPath(path).ToUtf8();
        else if (face && face->face->family_name)
            spec.family = face->face->family_name;
        handle = Platform::OpenFont(spec);
    }
    return handle;
}

}
