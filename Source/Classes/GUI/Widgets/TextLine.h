#pragma once

#include "Core/WString.h"
#include "Math/Vectors/iVec2.h"

#include <functional>
#include <optional>
#include <vector>

namespace Corvane
{

/// One line of text that knows where its characters stand.
///
///     TextLine line([this](const WString& text) { return GetTextWidth(text); });
///     line.Replace(0, 0, u"hello");
///     line.FindCharacter(line.GetPosition(3)); // 3
///
/// It measures the text in pieces and keeps their widths, so a long line costs no more than a short one. Indexes count
/// UTF-16 units; those between the halves of a character stand where the character does.
class TextLine
{
public:
    using Measure = std::function<int(const WString& text)>;

    /// Where each unit of a line begins and ends; empty when all stand from left to right.
    using Locate = std::function<std::vector<iVec2>(const WString& line)>;

    static constexpr int PIECE_LENGTH = 512; // about

    /// Without `locate` it takes Hebrew and Arabic for text from left to right, as it does in very long lines.
    explicit TextLine(Measure measure, Locate locate = nullptr) : measure(std::move(measure)), locate(std::move(locate))
    {
    }

    const WString& GetText() const { return text; }
    void Replace(int start, int removed, const WString& inserted);

    bool Turns() const { return !GetPlaces().empty(); } ///< some of it runs from right to left
    int GetWidth() const;
    int GetPosition(int index) const; ///< where the character before it ends

    /// What some characters cover, as left and right edges. Parts in different directions may lie apart.
    std::vector<iVec2> GetRanges(int start, int end) const;

    bool IsAccent(int index) const; ///< whether this character stands on the one before it

    /// The border between characters that lies nearest.
    int FindCharacter(int x) const;

    /// The border behind the character at this place. 0 left of the line.
    int FindCharacterEnd(int x) const;

    /// Start and end of the characters that lie between two places, even if only in part.
    iVec2 FindCharacters(int left, int right) const;

private:
    struct Piece
    {
        int length = 0;
        int width = -1; // -1 is not yet known
    };

    const std::vector<iVec2>& GetPlaces() const;
    iVec2 FindPlace(int x) const;
    int FindBorder(int x, bool nearest) const;
    int GetPieceWidth(size_t piece, int start) const;
    int GetPieceEnd(int start, int end) const;

    WString text;
    Measure measure;
    Locate locate;
    mutable std::vector<Piece> pieces;
    mutable std::optional<std::vector<iVec2>> places; // of the units; empty in a line from left to right
};

WString JoinLines(const WString& text); ///< with blanks for the line breaks

// Indexes may lie outside of the text, and inside a character: all that is drawn as one sign, but for its accents.

int GetCharacterStart(const std::u16string& text, int index); ///< the index itself where a character begins
int GetCharacterEnd(const std::u16string& text, int index);   ///< of the character that begins at the index

}
