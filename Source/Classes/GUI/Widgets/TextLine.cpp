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

int GetCharacterStart(const std::u16string& text, int index)
{
    const int size = static_cast<int>(text.size());
    index = std::clamp(index, 0, size);
    const bool inside =
        index > 0 && index < size && IsLowSurrogate(text[index]) && (text[index - 1] & 0xFC00) == 0xD800;
    return inside ? index - 1 : index;
}

int GetCharacterEnd(const std::u16string& text, int index)
{
    const int end = GetCharacterStart(text, index + 1);
    return end > index ? end : GetCharacterStart(text, index + 2);
}

void TextLine::Replace(int start, int removed, const WString& inserted)
{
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
    if (end - start <= 2 * PieceLength) return end;
    const int cut = start + PieceLength;
    for (int i = cut; i > cut - 64; --i)
        if (text[i] < 0x300) return i;
    return GetCharacterStart(text, cut);
}

void TextLine::Remeasure()
{
    for (Piece& piece : pieces) piece.width = -1;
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
    int start = 0, x = 0;
    for (size_t i = 0; i < pieces.size() && start < index; start += pieces[i++].length)
        x += start + pieces[i].length <= index ? GetPieceWidth(i, start) : measure(text.Mid(start, index - start));
    return x;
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
    return { GetCharacterStart(text, FindCharacterEnd(left) - 1), FindCharacterEnd(right) };
}

/// The first border at or behind the place. The nearest one lies there already when it is half a character away.
int TextLine::FindBorder(int x, bool nearest) const
{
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
    const int edge = position(low);
    while (!nearest && low < text.GetSize() && position(low + 1) == edge) ++low; // accents belong to their letter
    return GetCharacterStart(text, low);
}

}
