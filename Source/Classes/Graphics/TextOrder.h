#pragma once

#include "Core/WString.h"

#include <vector>

namespace Corvane
{

/// A character of a line, where it is drawn.
struct DrawnCharacter
{
    char32_t code;     // of the form that an Arabic letter takes between its neighbours
    int start, length; // of what it stands for, in UTF-16 units
    bool leftward;     // it belongs to text from right to left
};

/// The characters of a line from left to right, as a reader of their languages expects them. What only steers the text
/// is left out.
std::vector<DrawnCharacter> ArrangeLine(const WString& line);

}
