#pragma once

#include <string>

/// What the test has done, for the moment that the program dies, on whichever thread: the journal is then printed, and
/// its last line is the call that was running. A line that gets no successor for minutes is a hang and ends the
/// program.
namespace Corvane::Journal
{

void Begin(const std::string& title);
void Note(const std::string& line);
void End();

}
