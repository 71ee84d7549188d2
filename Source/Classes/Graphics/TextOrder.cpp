#include "Graphics/TextOrder.h"

#include "Platform/DirectionMarks.h"

#include <fribidi.h>
#include <glib.h>

#include <algorithm>
#include <map>

namespace Corvane
{

static constexpr char32_t FIRST_HEBREW = 0x590; // what stands before it runs to the right and is drawn as it is
static constexpr char32_t ZERO_WIDTH_SPACE = 0x200B;

/// A letter and the accent after it are one character where there is such a one, as a font places that well.
static bool TakeAccent(DrawnCharacter& letter, const DrawnCharacter& accent)
{
    constexpr char32_t FIRST_ACCENT = 0x300;
    gunichar whole = 0;
    if (accent.code < FIRST_ACCENT || !g_unichar_compose(letter.code, accent.code, &whole)) return false;
    letter.code = whole;
    letter.length += accent.length;
    return true;
}

static std::vector<DrawnCharacter> ReadCharacters(const WString& line)
{
    const auto is = [&](int index, char16_t half) { return index < line.GetSize() && (line[index] & 0xFC00) == half; };
    std::vector<DrawnCharacter> characters;
    characters.reserve(line.size());
    for (int i = 0; i < line.GetSize();)
    {
        DrawnCharacter character = { line[i], i, 1, false };
        if (is(i, 0xD800) && is(i + 1, 0xDC00))
            character = { 0x10000 + (char32_t(line[i] & 0x3FF) << 10 | (line[i + 1] & 0x3FF)), i, 2, false };
        i += character.length;
        if (characters.empty() || !TakeAccent(characters.back(), character)) characters.push_back(character);
    }
    return characters;
}

/// An Arabic shadda lies below the vowel that its letter has too, whichever was typed first.
static void PutShaddaFirst(std::vector<DrawnCharacter>& characters)
{
    constexpr char32_t SHADDA = 0x651, FIRST_VOWEL = 0x64B;
    for (size_t i = 1; i < characters.size(); ++i)
        if (characters[i].code == SHADDA && characters[i - 1].code >= FIRST_VOWEL && characters[i - 1].code < SHADDA)
            std::swap(characters[i - 1], characters[i]);
}

/// Thai and Lao AM is one character for two signs: a ring, which lies below the letter's tone, and a letter of its own.
static std::vector<DrawnCharacter> SplitAm(const std::vector<DrawnCharacter>& characters)
{
    constexpr char32_t AM = 0xE33, RING = 0xE4D, FIRST_TONE = 0xE48, LAST_TONE = 0xE4B;
    const auto tothai = [](char32_t code) { return code & ~char32_t(0x80); }; // Lao has the same signs 0x80 later
    std::vector<DrawnCharacter> split;
    split.reserve(characters.size());
    for (DrawnCharacter character : characters)
    {
        if (tothai(character.code) == AM)
        {
            auto place = split.end();
            while (place != split.begin() && tothai(place[-1].code) >= FIRST_TONE &&
                   tothai(place[-1].code) <= LAST_TONE)
                --place;
            split.insert(place, { character.code + (RING - AM), character.start, character.length, false });
            character.code--;
        }
        split.push_back(character);
    }
    return split;
}

/// The scripts of India, Tibet, Burma and Cambodia: how a letter looks, and on which side of it a vowel stands, depends
/// on the others of its syllable.
static bool HasSyllables(char32_t code)
{
    return (code >= 0x900 && code < 0xE00) || (code >= 0xF00 && code < 0x10A0) || (code >= 0x1780 && code < 0x1800);
}

static constexpr char32_t FIRST_SYLLABLE = 0x110000;
static std::vector<WString> syllables; // that were met so far, in the order of their codes

WString GetSyllable(char32_t code)
{
    const size_t index = code - FIRST_SYLLABLE;
    return index < syllables.size() ? syllables[index] : WString();
}

static char32_t GetSyllableCode(const WString& syllable)
{
    static std::map<WString, char32_t> codes;
    const auto [entry, isnew] = codes.try_emplace(syllable, FIRST_SYLLABLE + char32_t(syllables.size()));
    if (isnew) syllables.push_back(syllable);
    return entry->second;
}

static std::vector<DrawnCharacter> JoinSyllables(const std::vector<DrawnCharacter>& characters, const WString& line)
{
    constexpr int VIRAMA = 9, LONGEST = 32; // the combining class of what binds two letters; UTF-16 units
    std::vector<DrawnCharacter> joined;
    joined.reserve(characters.size());
    bool isbound = false;
    for (const DrawnCharacter& character : characters)
    {
        const char32_t code = character.code;
        const bool isjoiner = code == 0x200C || code == 0x200D;
        const bool goeson = isjoiner || g_unichar_ismark(code) || (isbound && HasSyllables(code));
        if (goeson && !joined.empty() && HasSyllables(joined.back().code) && joined.back().length < LONGEST)
            joined.back().length += character.length;
        else
            joined.push_back(character);
        if (!isjoiner) isbound = g_unichar_combining_class(code) == VIRAMA;
    }
    for (DrawnCharacter& character : joined)
        if (HasSyllables(character.code)) character.code = GetSyllableCode(line.Mid(character.start, character.length));
    return joined;
}

/// Marks of direction, joiners and what chooses between pictures of one character.
static bool IsSteering(char32_t code)
{
    const FriBidiCharType type = fribidi_get_bidi_type(code);
    const bool ismark = code == 0x200E || code == 0x200F || code == 0x61C;
    return ismark || (code >= 0xFE00 && code < 0xFE10) || FRIBIDI_IS_EXPLICIT_OR_BN(type) || FRIBIDI_IS_ISOLATE(type);
}

std::vector<DrawnCharacter> ArrangeLine(const WString& line)
{
    constexpr char32_t SOFT_HYPHEN = 0xAD; // only shows where a line breaks
    std::vector<DrawnCharacter> characters = ReadCharacters(line);
    std::erase_if(characters, [](const DrawnCharacter& character) { return character.code == SOFT_HYPHEN; });
    const auto isplain = [](const DrawnCharacter& character) { return character.code < FIRST_HEBREW; };
    if (std::ranges::all_of(characters, isplain)) return characters;
    characters = JoinSyllables(SplitAm(characters), line);
    PutShaddaFirst(characters);

    const auto count = static_cast<FriBidiStrIndex>(characters.size());
    std::vector<FriBidiChar> codes(count), drawn(count);
    std::vector<FriBidiStrIndex> origins(count);
    std::vector<FriBidiLevel> levels(count);
    std::ranges::transform(characters, codes.begin(), &DrawnCharacter::code);
    Platform::DirectionMarks marks;
    for (FriBidiChar& code : codes)
        if (!marks.Admits(code)) code = ZERO_WIDTH_SPACE;
    FriBidiParType direction = FRIBIDI_PAR_LTR;
    if (!fribidi_log2vis(codes.data(), count, &direction, drawn.data(), nullptr, origins.data(), levels.data()))
        return characters; // no memory
    std::vector<DrawnCharacter> arranged;
    arranged.reserve(count);
    for (int i = 0; i < count; ++i)
    {
        if (drawn[i] >= FIRST_HEBREW && IsSteering(drawn[i])) continue;
        DrawnCharacter& character = arranged.emplace_back(characters[origins[i]]);
        character.code = drawn[i];
        character.leftward = FRIBIDI_LEVEL_IS_RTL(levels[origins[i]]);
    }
    return arranged;
}

}
