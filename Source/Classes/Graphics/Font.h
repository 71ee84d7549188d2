#pragma once

#include "Core/Asset.h"
#include "Math/Vectors/iVec2.h"

#include <map>

namespace Corvane
{

class GlyphAtlas;
class Mesh;
class Pixmap;
class Texture;

namespace Platform
{
class Font;
}

/// One character of a font at one size. Lengths are pixels.
struct Glyph
{
    float left = 0, top = 0, right = 0, bottom = 0; // texture coordinates in the atlas
    int code = 0;
    int advance = 0;
    int bearingx = 0, bearingy = 0; // from the pen to the left edge, from the base line up to the top edge
    int width = 0, height = 0;
    int x = 0, y = 0; // place in the atlas

    /// What is empty on each side of it there. Texts show that too: the strokes of a far one, narrower than a pixel,
    /// would fall between the pixels' centres.
    static constexpr int GetMargin(int fontsize) { return 2 + fontsize / 12; }
};

/// A font file whose characters are drawn into one picture for each size, when a text first needs them. What the file
/// lacks comes from the system's other fonts.
///
///     auto font = LoadFont(u"Fonts/arial.ttf");
///     const int width = font->GetTextWidth(u"Start game", 18);
class Font : public Asset
{
public:
    Font();
    ~Font() override;

    static void BindClass(lua_State* L);

    void Clear() override;
    bool Reload(int flags = LOAD_DEFAULT) override;
    bool Load(std::shared_ptr<Stream> stream, int flags = LOAD_DEFAULT) override;
    std::shared_ptr<Asset> Copy() override { return nullptr; }

    /// Draws what the text needs and the atlas lacks. `GetTextWidth` and `GetGlyph` do it too.
    void Prepare(const WString& text, int size);

    std::shared_ptr<Pixmap> GetAtlas(int size); ///< in `TEXTURE_ALPHA`; empty when the size cannot be had
    float GetHeight(int size);                  ///< of the capital E
    float GetLineSpacing(int size);             ///< two thirds of a line: callers multiply it by 1.5
    int GetTextWidth(const WString& text, int size);

    /// Where each UTF-16 unit of a line begins and ends: in text from right to left, left of there.
    std::vector<iVec2> LocateUnits(const WString& line, int size);

    std::shared_ptr<Pixmap> GetGlyph(int character, int size);

    /// Of the atlas, for texts that are laid out from now on: another one after it has grown. The size stays for as
    /// long as others hold it.
    std::shared_ptr<Texture> GetTexture(int size);

    /// The window system's font of this height, for painting on windows.
    std::shared_ptr<Platform::Font> GetFontHandle(int height);

    std::map<int, std::map<int, Glyph>> glyphs; // by size and character code; those that were drawn

private:
    struct Face;

    /// What is worked out on the first use of a size.
    struct Size
    {
        std::shared_ptr<GlyphAtlas> atlas; // empty when the font cannot have the size
        float height = 0, linespacing = 0;
    };

    const Size& GetSize(int size);
    void MakeRoom();
    Face* FindFace(int character);
    const Glyph* FindGlyph(int character, int size); // null when no font has it; size must be in use
    int GetAdvance(int character, int size);         // a blank stands in for what no font has

    std::unique_ptr<Face> face;
    std::map<std::pair<std::string, int>, std::unique_ptr<Face>> otherfaces; // by file and number in it
    std::map<int, Face*> substitutes; // for the characters that the file lacks; null when no font has them
    std::map<int, Size> sizes;
    std::map<int, std::shared_ptr<Platform::Font>> handles; // by height
};

std::shared_ptr<Font> LoadFont(const WString& path, int flags = LOAD_DEFAULT);

}
