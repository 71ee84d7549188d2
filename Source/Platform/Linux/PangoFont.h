#pragma once

#include "Platform/Canvas.h"

#include <pango/pangocairo.h>

#include <unordered_map>

namespace Corvane::Platform
{

/// A font of Pango's, with the texts that it laid out lately.
class PangoFont : public Font
{
public:
    struct Release
    {
        void operator()(void* object) const;
    };
    using Layout = std::unique_ptr<PangoLayout, Release>;

    explicit PangoFont(const FontSpec& spec);

    int GetHeight() const override { return ascent + descent; }
    int GetAscent() const override { return ascent; }
    int GetLeading() const override { return leading; }
    int MeasureText(Text text) override;
    std::vector<std::pair<int, int>> LocateUnits(Text line) override;

    /// Draws a line of characters that stand alone, which needs no layout. False, and nothing drawn, for other texts.
    bool DrawPlain(cairo_t* context, Text text, int x, int baseline);

    /// Lines from the left edge on. A width above 0 breaks them between words.
    Layout LayOut(Text text, int width = 0);

private:
    static constexpr size_t MOST_REMEMBERED = 1024, LONGEST_REMEMBERED = 256; // texts, units of a text

    struct TextHash : std::hash<Text>
    {
        using is_transparent = void;
    };
    using Layouts = std::unordered_map<std::u16string, Layout, TextHash, std::equal_to<>>;

    /// A character whose look never depends on its neighbours.
    struct Character
    {
        std::unique_ptr<::PangoFont, Release> font; // the one that has it
        PangoGlyphInfo glyph = {};
        int width = -1;      // not yet known
        bool single = false; // one glyph, or none at all
    };

    const Character& GetCharacter(char16_t character);
    Layout MakeLayout(Text text, bool wraps = false) const;
    PangoLayout* Remember(Text text);

    std::unique_ptr<PangoContext, Release> context;
    int ascent = 0, descent = 0, leading = 0;
    int tabwidth = 0;
    std::array<Character, 0x530> characters;
    Layouts recent, older; // a full `recent` replaces `older`
};

}
