/*
 * Picks fonts through Pango and fontconfig, and measures, lays out and draws text with them. A
 * `FontSpec` becomes a Pango description, and that sets up the context of one `PangoFont`; the
 * contexts come from one font map for the whole process. Characters that stand alone take a short
 * way, with width and glyph kept per character, while other text goes through a Pango layout. Both
 * ways must agree on widths, so layouts do without kerning and ligatures and positions are rounded
 * to pixels. Text passes a `Sieve` before Pango gets it, so byte offsets in a layout count what
 * the sieve let through, not what the caller gave.
 */
#include "Platform/DirectionMarks.h"
#include "Platform/Linux/DesktopFont.h"
#include "Platform/Linux/PangoFont.h"
#include "Platform/Linux/Utf.h"

#include <pango/pangocairo.h>
#include <pango/pangofc-fontmap.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <tuple>
#include <utility>

namespace Corvane::Platform
{

namespace
{

/// Takes out of a text, part after part, what fonts or Pango cannot bear: control characters, for which there are only
/// boxes, and what nobody sees in a line, such as the thousandth accent on a letter. Pango's time would grow with the
/// square of that, and its numbers end at two million pixels. Nothing but a line feed breaks lines.
class Sieve
{
public:
    explicit Sieve(bool wraps = false) : wraps(wraps) {}

    // The counts stay between calls, so a line may come in pieces and is judged as if it came
    // whole. `LocateUnits` depends on that.
    std::string Take(Text text)
    {
        std::string shown;
        const std::string whole = ToUtf8(std::u16string(text));
        for (const char *c = whole.data(), *const end = c + whole.size(), *next; c < end; c = next)
        {
            next = g_utf8_next_char(c);
            const gunichar code = g_utf8_get_char(c);
            // Pango would begin a new line or paragraph at these two separators.
            if (code == 0x2028 || code == 0x2029)
                shown += ' ';
            else if (Passes(code))
                shown.append(c, next);
        }
        return shown;
    }

private:
    bool Passes(gunichar code)
    {
        constexpr int MOST_ACCENTS = 30, LONGEST_LINE = 8192; // characters; no screen is wide enough for more
        // A line feed starts all counts afresh and is then counted itself, as the first character
        // of the line it opens.
        if (code == '\n') *this = Sieve(wraps);
        if ((code < 0x20 && code != '\t' && code != '\n') || (code >= 0x7F && code < 0xA0)) return false;
        const bool takesplace = !g_unichar_ismark(code) && g_unichar_type(code) != G_UNICODE_FORMAT;
        accents = takesplace ? 0 : accents + 1;
        // The order matters: an accent beyond the thirtieth reaches neither the direction marks
        // nor the length. Wrapped text is still counted, but has no longest line.
        return accents <= MOST_ACCENTS && marks.Admits(code) && (++length <= LONGEST_LINE || wraps);
    }

    bool wraps;
    int accents = 0, length = 0; // in this line; joiners and their like are accents too
    DirectionMarks marks;
};

PangoFontMap* GetFontMap()
{
    // Pango's default map would be another one for each thread. This one is made once and kept, so
    // `DescribeFile` knows which map to tell about new files.
    static PangoFontMap* const map = pango_cairo_font_map_new();
    return map;
}

using Description = std::unique_ptr<PangoFontDescription, decltype(&pango_font_description_free)>;

/// Makes a font file known to the system's font search, for this process only. Empty when it is none.
Description DescribeFile(const std::string& file)
{
    // Only successes are kept, so a file is added to the search once, while one that failed is
    // tried again at the next call.
    static std::map<std::string, Description> known;
    auto entry = known.find(file);
    if (entry == known.end())
    {
        const auto path = reinterpret_cast<const FcChar8*>(file.c_str());
        int faces = 0;
        const std::unique_ptr<FcPattern, decltype(&FcPatternDestroy)> pattern(FcFreeTypeQuery(path, 0, nullptr, &faces),
                                                                              FcPatternDestroy);
        if (!pattern || !FcConfigAppFontAddFile(nullptr, path)) return { nullptr, pango_font_description_free };
        // The map remembers earlier searches and would not find the new file without this.
        pango_fc_font_map_config_changed(PANGO_FC_FONT_MAP(GetFontMap()));
        // The size is left out, since `Describe` sets its own.
        Description description(pango_fc_font_description_from_pattern(pattern.get(), false),
                                pango_font_description_free);
        entry = known.emplace(file, std::move(description)).first;
    }
    // A copy, because the caller changes the size and the kept description must stay as it is.
    return { pango_font_description_copy(entry->second.get()), pango_font_description_free };
}

// A file goes before a family and brings its own weight. When it cannot be used, family and weight
// decide as if no file had been named.
Description Describe(const FontSpec& spec)
{
    Description description(nullptr, pango_font_description_free);
    if (!spec.file.empty()) description = DescribeFile(spec.file);
    if (!description)
    {
        description.reset(pango_font_description_new());
        pango_font_description_set_family(description.get(), spec.family.empty() ? "Sans" : spec.family.c_str());
        pango_font_description_set_weight(description.get(), PangoWeight(std::clamp(spec.weight, 100, 1000)));
    }
    const double pixels = spec.pixels >= 1 ? std::min(spec.pixels, 2000.0) : 1; // false for NaN too
    // An absolute size is in pixels and independent of the resolution: 12.5 pixels become 12800
    // units, at 1024 units each.
    pango_font_description_set_absolute_size(description.get(), std::round(pixels * PANGO_SCALE));
    return description;
}

/// Whether the character's width never depends on its neighbours: Latin, Greek and Cyrillic without combining marks.
bool StandsAlone(char16_t character)
{
    // The gaps are the combining marks U+0300 to U+036F and U+0483 to U+0489. A tab's width
    // depends on where it stands. A line feed passes this test, so callers must look for it first.
    return character != '\t' && (character < 0x300 || (character >= 0x370 && character < 0x483) ||
                                 (character >= 0x48A && character < 0x530));
}

int Pixels(int units)
{
    // Rounds to the nearest pixel: 1535 units give 1, 1536 give 2.
    return PANGO_PIXELS(units);
}

}

void PangoFont::Release::operator()(void* object) const
{
    g_object_unref(object);
}

PangoFont::PangoFont(const FontSpec& spec) : context(pango_font_map_create_context(GetFontMap()))
{
    const Description description = Describe(spec);
    pango_context_set_font_description(context.get(), description.get());
    // Together with the automatic direction that `MakeLayout` turns off, this keeps a line running
    // from the left even when it begins with Hebrew or Arabic.
    pango_context_set_base_dir(context.get(), PANGO_DIRECTION_LTR);
    pango_context_set_round_glyph_positions(context.get(), true);
    pango_cairo_context_set_resolution(context.get(), 96);
    const std::unique_ptr<cairo_font_options_t, decltype(&cairo_font_options_destroy)> options(
        cairo_font_options_create(), cairo_font_options_destroy);
    ApplyDesktopRendering(options.get());
    // Comes after the desktop's settings to overrule them: widths must be whole pixels, or the sum
    // of single characters would drift away from the width of a layout.
    cairo_font_options_set_hint_metrics(options.get(), CAIRO_HINT_METRICS_ON);
    pango_cairo_context_set_font_options(context.get(), options.get());

    const std::unique_ptr<::PangoFont, Release> font(pango_context_load_font(context.get(), description.get()));
    const std::unique_ptr<PangoFontMetrics, decltype(&pango_font_metrics_unref)> metrics(
        pango_font_get_metrics(font.get(), nullptr), pango_font_metrics_unref);
    ascent = Pixels(pango_font_metrics_get_ascent(metrics.get()));
    descent = Pixels(pango_font_metrics_get_descent(metrics.get()));
    // Pango gives a height of 0 when the font names none, and the difference would be negative.
    // With ascent 12, descent 3 and height 17, the leading is 2.
    leading = std::max(0, Pixels(pango_font_metrics_get_height(metrics.get())) - ascent - descent);
    // Eight average characters, but at least one pixel, so that tab stops never fall together.
    tabwidth = std::max(1, 8 * Pixels(pango_font_metrics_get_approximate_char_width(metrics.get())));
}

// Gives the width of the widest line. Widths are added up from the character cache; the first
// character that depends on its neighbours discards the sum, and Pango measures the whole text
// instead. With 7 pixels for each character, "ab\ncde" gives 14, then 21, and returns 21.
int PangoFont::MeasureText(Text text)
{
    int widest = 0, width = 0;
    for (const char16_t character : text)
    {
        if (character == '\n')
        {
            widest = std::max(widest, width);
            width = 0;
        }
        else if (StandsAlone(character))
            width += GetCharacter(character).width;
        else
        {
            int complexwidth = 0;
            pango_layout_get_pixel_size(LayOut(text).get(), &complexwidth, nullptr);
            return complexwidth;
        }
    }
    return std::max(widest, width);
}

// Gives one pair of edges for each UTF-16 unit. The line is sieved a second time, unit by unit, to
// learn how many bytes each one takes in the layout; this sieve must decide just as the one in
// `MakeLayout` did.
std::vector<std::pair<int, int>> PangoFont::LocateUnits(Text line)
{
    std::vector<std::pair<int, int>> places;
    const Layout layout = LayOut(line);
    Sieve sieve;
    int byte = 0;
    while (places.size() < line.size())
    {
        const Text rest = line.substr(places.size());
        // Both halves of a surrogate pair make one character of four bytes, so they go through the
        // sieve together and get the same place.
        const bool pair = rest.size() > 1 && (rest[0] & 0xFC00) == 0xD800 && (rest[1] & 0xFC00) == 0xDC00;
        const int bytes = static_cast<int>(sieve.Take(rest.substr(0, pair ? 2 : 1)).size());
        PangoRectangle place;
        pango_layout_index_to_pos(layout.get(), byte, &place);
        // A unit that was sieved out has no byte of its own. The index then points at the next
        // character, so the unit gets that one's start and no width.
        if (bytes == 0) place.width = 0;
        // Pango gives right-to-left characters a negative width, so the first number is the edge
        // where reading begins and may be the larger one.
        places.resize(places.size() + (pair ? 2 : 1), { Pixels(place.x), Pixels(place.x + place.width) });
        byte += bytes;
    }
    return places;
}

const PangoFont::Character& PangoFont::GetCharacter(char16_t character)
{
    Character& known = characters[character];
    // A negative width marks an entry that is not filled yet.
    if (known.width >= 0) return known;
    const Layout layout = MakeLayout({ &character, 1 });
    pango_layout_get_pixel_size(layout.get(), &known.width, nullptr);
    const GSList* const runs = pango_layout_get_line_readonly(layout.get(), 0)->runs;
    // A character that the sieve takes out leaves no run. It counts as single, with no font, and
    // `DrawPlain` passes over it.
    known.single = !runs;
    if (!runs) return known;
    const auto run = static_cast<const PangoGlyphItem*>(runs->data);
    known.single = !runs->next && run->glyphs->num_glyphs == 1;
    known.glyph = run->glyphs->glyphs[0];
    // Pango may have chosen a substitute font. The entry needs its own reference, since the layout
    // goes away at the end of this method.
    if (const auto font = run->item->analysis.font) known.font.reset(g_object_ref(font));
    return known;
}

// Checks all characters before it draws the first, so on false nothing has been drawn and the
// caller can draw the whole text another way.
bool PangoFont::DrawPlain(cairo_t* context, Text text, int x, int baseline)
{
    for (const char16_t character : text)
        if (character == '\n' || !StandsAlone(character) || !GetCharacter(character).single) return false;

    std::vector<PangoGlyphInfo> glyphs;
    for (size_t i = 0; i < text.size();) // the characters of one font after the other
    {
        const auto font = GetCharacter(text[i]).font.get();
        const int left = x;
        glyphs.clear();
        // Pango draws a glyph string with one font. If "ab" has one font and "c" another, each 7
        // pixels wide, the second string starts at x + 14.
        for (; i < text.size() && GetCharacter(text[i]).font.get() == font; ++i)
        {
            glyphs.push_back(GetCharacter(text[i]).glyph);
            x += GetCharacter(text[i]).width;
        }
        if (!font) continue; // control characters
        PangoGlyphString line{ static_cast<int>(glyphs.size()), glyphs.data(), nullptr, 0 };
        cairo_move_to(context, left, baseline);
        pango_cairo_show_glyph_string(context, font, &line);
    }
    return true;
}

PangoFont::Layout PangoFont::LayOut(Text text, int width)
{
    // Short unwrapped texts come from the cache. The caller gets a reference of its own, so the
    // layout outlives its removal there, but it is shared and must not be changed.
    if (width <= 0 && text.size() <= LONGEST_REMEMBERED) return Layout(PANGO_LAYOUT(g_object_ref(Remember(text))));
    Layout layout = MakeLayout(text, width > 0);
    // The limit keeps the product at 2^30 units, within an int.
    if (width > 0) pango_layout_set_width(layout.get(), std::min(width, 1 << 20) * PANGO_SCALE);
    return layout;
}

// Keeps layouts in two generations. When `recent` is full it becomes `older`, and what was in
// `older` is released; a text found in `older` moves back to `recent`. Texts in steady use thus
// survive without a record of when each was used. The pointer is only lent.
PangoLayout* PangoFont::Remember(Text text)
{
    if (const auto found = recent.find(text); found != recent.end()) return found->second.get();
    if (recent.size() >= MOST_REMEMBERED) older = std::exchange(recent, {});
    if (const auto found = older.find(text); found != older.end())
        return recent.insert(older.extract(found)).position->second.get();
    return recent.emplace(text, MakeLayout(text)).first->second.get();
}

PangoFont::Layout PangoFont::MakeLayout(Text text, bool wraps) const
{
    // Covers the whole text. Kerning or ligatures would make a character's width depend on its
    // neighbours, which the sums in `MeasureText` rule out.
    static PangoAttrList* const plain =
        pango_attr_list_from_string("0 -1 font-features \"kern=0,liga=0,clig=0,calt=0\"");
    Layout layout(pango_layout_new(context.get()));
    pango_layout_set_attributes(layout.get(), plain);
    pango_layout_set_auto_dir(layout.get(), false);
    if (text.find(u'\t') != Text::npos)
    {
        // One stop is enough, as Pango repeats the last distance for further tabs. The layout
        // copies the array.
        PangoTabArray* const tabs = pango_tab_array_new_with_positions(1, true, PANGO_TAB_LEFT, tabwidth);
        pango_layout_set_tabs(layout.get(), tabs);
        pango_tab_array_free(tabs);
    }
    const std::string visible = Sieve(wraps).Take(text);
    pango_layout_set_text(layout.get(), visible.data(), static_cast<int>(visible.size()));
    return layout;
}

namespace
{

FontSpec ReadDesktopFont()
{
    const std::string name = GetDesktopSetting("Gtk/FontName"); // such as "Cantarell Bold 11"
    const Description description(pango_font_description_from_string(name.c_str()), pango_font_description_free);
    const char* const family = pango_font_description_get_family(description.get());
    double size = pango_font_description_get_size(description.get()) / double(PANGO_SCALE);
    // Points become pixels at 96 to the inch: 11 points are about 14.7 pixels.
    if (!pango_font_description_get_size_is_absolute(description.get())) size *= 96 / 72.0;
    FontSpec spec;
    if (family) spec.family = family;
    // The default size of `FontSpec` is also the largest allowed, and it stays when the desktop
    // names no size.
    if (size > 0) spec.pixels = std::min(size, spec.pixels); // larger texts would not fit into the interfaces
    spec.weight = pango_font_description_get_weight(description.get());
    return spec;
}

FontSpec& GetChosenMenuFont()
{
    static FontSpec spec;
    return spec;
}

}

FontSpec MenuFont()
{
    const FontSpec& chosen = GetChosenMenuFont();
    // The desktop setting is read at every call until a family or file is chosen. Setting an empty
    // `FontSpec` returns to it.
    return chosen.family.empty() && chosen.file.empty() ? ReadDesktopFont() : chosen;
}

void SetMenuFont(const FontSpec& spec)
{
    GetChosenMenuFont() = spec;
}

bool HasFonts()
{
    using Release = PangoFont::Release;
    const std::unique_ptr<PangoContext, Release> context(pango_font_map_create_context(GetFontMap()));
    // The default description asks for "Sans", for which any installed font may stand in, so null
    // means that there is none to load.
    return std::unique_ptr<::PangoFont, Release>(pango_context_load_font(context.get(), Describe({}).get())) != nullptr;
}

FontFile FindFontWith(char32_t character)
{
    // Sorted once, by closeness to "Sans", and kept for good; the first font in this order that
    // has the character wins.
    static const FcFontSet* const fonts = []
    {
        const std::unique_ptr<FcPattern, decltype(&FcPatternDestroy)> wanted(FcPatternCreate(), FcPatternDestroy);
        FcPatternAddString(wanted.get(), FC_FAMILY, reinterpret_cast<const FcChar8*>("Sans"));
        FcPatternAddBool(wanted.get(), FC_SCALABLE, FcTrue);
        FcConfigSubstitute(nullptr, wanted.get(), FcMatchPattern);
        // Fontconfig wants both substitutions done before it sorts.
        FcDefaultSubstitute(wanted.get());
        FcResult result;
        return FcFontSort(nullptr, wanted.get(), FcFalse, nullptr, &result);
    }();
    for (int i = 0; fonts && i < fonts->nfont; ++i)
    {
        FcPattern* const font = fonts->fonts[i];
        FcCharSet* characters = nullptr;
        FcChar8* path = nullptr;
        FcBool colored = FcFalse; // such pictures have no outlines
        FontFile file;
        FcPatternGetBool(font, FC_COLOR, 0, &colored);
        if (colored || FcPatternGetCharSet(font, FC_CHARSET, 0, &characters) != FcResultMatch ||
            !FcCharSetHasChar(characters, character) || FcPatternGetString(font, FC_FILE, 0, &path) != FcResultMatch)
            continue;
        FcPatternGetInteger(font, FC_INDEX, 0, &file.number);
        file.path = reinterpret_cast<const char*>(path);
        return file;
    }
    return {};
}

std::shared_ptr<Font> OpenFont(const FontSpec& spec)
{
    using Key = std::tuple<std::string, std::string, double, int>;
    // Weak pointers let equal specs share a font while somebody holds it, without keeping it
    // alive. The reference below stays valid because a map does not move its entries.
    static std::map<Key, std::weak_ptr<Font>> fonts;
    std::weak_ptr<Font>& known = fonts[{ spec.family, spec.file, spec.pixels, spec.weight }];
    std::shared_ptr<Font> font = known.lock();
    if (!font)
    {
        font = std::make_shared<PangoFont>(spec);
        known = font;
    }
    return font;
}

}
