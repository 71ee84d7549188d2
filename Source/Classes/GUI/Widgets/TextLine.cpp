#include "GUI/Widgets/TextLine.h"

#include <algorithm>

namespace Corvane
{

WString JoinLines(const WString& text)
{
    WString result = text;
    for (char16_t& character : result)
        if (character == '\n' || character == '\r') character = ' ';
    return result;
}

static bool IsLowSurrogate(char16_t unit)
{
    return (unit & 0xFC00) == 0xDC00;
}

/// Whether the second half of a pair stands there.
static bool IsHalf(const std::u16string& text, int index)
{
    return index > 0 && index < std::ssize(text) && IsLowSurrogate(text[index]) && (text[index - 1] & 0xFC00) == 0xD800;
}

static char32_t GetCode(const std::u16string& text, int index)
{
    return IsHalf(text, index + 1) ? 0x10000 + ((text[index] & 0x3FF) << 10 | (text[index + 1] & 0x3FF)) : text[index];
}

/// A flag, a family or a key is one sign, though it has several codes.
static bool ContinuesSign(const std::u16string& text, int index)
{
    constexpr char32_t JOINER = 0x200D, KEY_CAP = 0x20E3;
    if (index <= 0 || index >= std::ssize(text) || text[index] < JOINER) return false;
    const auto isin = [](char32_t code, char32_t first, char32_t last) { return code >= first && code <= last; };
    const auto isflagletter = [&](char32_t code) { return isin(code, 0x1F1E6, 0x1F1FF); };
    const auto getlast = [&](int end) { return end - (IsHalf(text, end - 1) ? 2 : 1); };
    const char32_t code = GetCode(text, index);
    const bool isvariation = isin(code, 0xFE00, 0xFE0F), isskin = isin(code, 0x1F3FB, 0x1F3FF),
               isregion = isin(code, 0xE0020, 0xE007F);
    if (code == JOINER || code == KEY_CAP || isvariation || isskin || isregion) return true;
    if (text[index - 1] == JOINER) return code >= 0x1F000 || isin(code, 0x2190, 0x2BFF);

    bool paired = false; // two letters make a flag
    for (int last = getlast(index); isflagletter(code) && last >= 0 && isflagletter(GetCode(text, last));
         last = getlast(last))
        paired = !paired;
    return paired;
}

static bool IsInside(const std::u16string& text, int index)
{
    return IsHalf(text, index) || ContinuesSign(text, index);
}

int GetCharacterStart(const std::u16string& text, int index)
{
    index = std::clamp(index, 0, static_cast<int>(text.size()));
    while (IsInside(text, index)) --index;
    return index;
}

int GetCharacterEnd(const std::u16string& text, int index)
{
    int end = std::clamp(index + 1, 0, static_cast<int>(text.size()));
    while (IsInside(text, end)) ++end;
    return end;
}

void TextLine::Replace(int start, int removed, const WString& inserted)
{
    places.reset();
    text.replace(start, removed, inserted);
    size_t first = 0;
    int begin = 0;
    while (first + 1 < pieces.size() && begin + pieces[first].length < start) begin += pieces[first++].length;
    size_t last = first;
    int end = begin;
    while (last < pieces.size() && (last == first || end < start + removed)) end += pieces[last++].length;

    std::vector<Piece> changed;
    for (end += inserted.GetSize() - removed; begin < end; begin += changed.back().length)
        changed.push_back({ GetPieceEnd(begin, end) - begin });
    pieces.erase(pieces.begin() + first, pieces.begin() + last);
    pieces.insert(pieces.begin() + first, changed.begin(), changed.end());
}

/// Cuts before a character that is drawn alone, if one is near.
int TextLine::GetPieceEnd(int start, int end) const
{
    if (end - start <= 2 * PIECE_LENGTH) return end;
    const int cut = start + PIECE_LENGTH;
    for (int i = cut; i > cut - 64; --i)
        if (text[i] < 0x300) return i;
    const int length = GetCharacterStart(text.Mid(start, PIECE_LENGTH + 2), PIECE_LENGTH);
    return length > 0 ? start + length : std::min(GetCharacterEnd(text, start), end); // one sign of many codes
}

/// Hebrew, Arabic and their like, and the marks that turn other text round.
static bool RunsToTheLeft(char16_t unit)
{
    constexpr std::u16string_view others = u"\u200F\u202B\u202E\u2067\xD802\xD803\xD83A\xD83B";
    return (unit >= 0x590 && unit < 0x900) || (unit >= 0xFB1D && unit < 0xFE00) || (unit >= 0xFE70 && unit < 0xFF00) ||
           others.find(unit) != others.npos;
}

const std::vector<iVec2>& TextLine::GetPlaces() const
{
    if (places) return *places;
    const bool turns = locate && text.GetSize() <= 2 * PIECE_LENGTH && std::ranges::any_of(text, RunsToTheLeft);
    return places.emplace(turns ? locate(text) : std::vector<iVec2>());
}

/// The characters that stand at a place, or nearest to it: a letter with its accents.
iVec2 TextLine::FindPlace(int x) const
{
    const auto& places = GetPlaces();
    const auto distance = [x](const iVec2& place)
    {
        const auto [left, right] = std::minmax({ place.x, place.y });
        return std::max({ left - x, x - right + 1, 0 });
    };
    const auto found = std::ranges::min_element(places, {}, distance);
    const auto end = std::find_if(found, places.end(), [&](const iVec2& place) { return place != *found; });
    return iVec2(static_cast<int>(found - places.begin()), static_cast<int>(end - places.begin()));
}

std::vector<iVec2> TextLine::GetRanges(int start, int end) const
{
    const auto& places = GetPlaces();
    if (places.empty()) return { iVec2(GetPosition(start), GetPosition(end)) };
    std::vector<iVec2> parts, ranges;
    for (int i = start; i < end; ++i)
        parts.push_back(iVec2(std::min(places[i].x, places[i].y), std::max(places[i].x, places[i].y)));
    std::ranges::sort(parts, {}, &iVec2::x);
    for (const iVec2& part : parts)
        if (!ranges.empty() && part.x <= ranges.back().y)
            ranges.back().y = std::max(ranges.back().y, part.y);
        else
            ranges.push_back(part);
    return ranges;
}

int TextLine::GetWidth() const
{
    return GetPlaces().empty() ? GetPosition(text.GetSize()) : measure(text);
}

int TextLine::GetPieceWidth(size_t piece, int start) const
{
    Piece& measured = pieces[piece];
    if (measured.width < 0) measured.width = measure(text.Mid(start, measured.length));
    return measured.width;
}

int TextLine::GetPosition(int index) const
{
    index = GetCharacterStart(text, index);
    if (const auto& places = GetPlaces(); !places.empty()) return index == 0 ? places[0].x : places[index - 1].y;
    int start = 0, x = 0;
    for (size_t i = 0; i < pieces.size() && start < index; start += pieces[i++].length)
        x += start + pieces[i].length <= index ? GetPieceWidth(i, start) : measure(text.Mid(start, index - start));
    return x;
}

bool TextLine::IsAccent(int index) const
{
    if (index <= 0 || index >= text.GetSize()) return false;
    const auto& places = GetPlaces();
    if (places.empty())
    {
        const int start = GetCharacterStart(text, index - 8); // that much decides how it looks
        return measure(text.Mid(start, index - start)) ==
               measure(text.Mid(start, GetCharacterEnd(text, index) - start));
    }
    return places[index] == places[index - 1] || places[index].x == places[index].y;
}

int TextLine::FindCharacter(int x) const
{
    return FindBorder(x, true);
}

int TextLine::FindCharacterEnd(int x) const
{
    return FindBorder(x, false);
}

iVec2 TextLine::FindCharacters(int left, int right) const
{
    if (!GetPlaces().empty()) return { 0, text.GetSize() }; // a part would be arranged in another way
    return { GetCharacterStart(text, FindCharacterEnd(left) - 1), FindCharacterEnd(right) };
}

/// The first border at or behind the place. The nearest one lies there already when it is half a character away.
int TextLine::FindBorder(int x, bool nearest) const
{
    if (const auto& places = GetPlaces(); !places.empty())
    {
        if (!nearest && x <= 0) return 0;
        const iVec2 found = FindPlace(x), place = places[found.x];
        return nearest && std::abs(x - place.x) <= std::abs(x - place.y) ? found.x : found.y;
    }
    size_t piece = 0;
    int start = 0, left = 0;
    while (piece < pieces.size() && left + GetPieceWidth(piece, start) < x)
    {
        left += GetPieceWidth(piece, start);
        start += pieces[piece++].length;
    }
    if (piece == pieces.size()) return text.GetSize();

    const auto position = [&](int index)
    { return left + measure(text.Mid(start, GetCharacterStart(text, index) - start)); };
    int low = start, high = start + pieces[piece].length;
    while (low < high)
    {
        const int middle = (low + high) / 2, edge = position(middle);
        const int width = nearest ? position(middle + 1) - edge : 0;
        if (edge + width / 2 >= x)
            high = middle;
        else
            low = middle + 1;
    }
    low = GetCharacterStart(text, low);
    while (IsAccent(low)) low = GetCharacterEnd(text, low); // it belongs to its letter
    return low;
}

}
