#pragma once

#include "Core/WString.h"

#include <vector>

namespace Corvane
{

/// A character of a line, where it is drawn.
struct DrawnCharacter
{
    char32_t code;     // of the form that an Arabic letter takes between its neighbours, or a syllable's
    int start, length; // of what it stands for, in UTF-16 units
    bool leftward;     // it belongs to text from right to left
};

/// The characters of a line from left to right, as a reader of their languages expects them. What only steers the text
/// is left out.
std::vector<DrawnCharacter> ArrangeLine(const WString& line);

/// What a code beyond those of all characters stands for: the letters and signs of a syllable that fonts can only draw
/// whole, as in Hindi. Empty for any other code.
WString GetSyllable(char32_t code);

}
