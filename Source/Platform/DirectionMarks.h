#pragma once

#include <algorithm>
#include <string>

namespace Corvane::Platform
{

/// Follows the marks of a line that turn parts of it round, one within the other.
///
///     DirectionMarks marks;
///     std::erase_if(line, [&](char32_t code) { return !marks.Admits(code); });
///
/// FriBidi, which also Pango asks for the order of letters, crashes where they are nested more than 60 times.
class DirectionMarks
{
public:
    /// False for a mark that goes too deep.
    bool Admits(char32_t code)
    {
        constexpr size_t DEEPEST = 40;
        const bool isolates = code >= 0x2066 && code <= 0x2068, embeds = code >= 0x202A && code <= 0x202E;
        if (code == END_OF_EMBEDDING)
        {
            if (open.ends_with('e')) open.pop_back();
        }
        else if (code == END_OF_ISOLATE)
            open.resize(std::min(open.rfind('i'), open.size())); // with all that it holds
        else if (isolates || embeds)
        {
            if (open.size() == DEEPEST) return false;
            open += isolates ? 'i' : 'e';
        }
        return true;
    }

private:
    static constexpr char32_t END_OF_EMBEDDING = 0x202C, END_OF_ISOLATE = 0x2069;

    std::string open; // a letter for each kind
};

}
