#pragma once

namespace Corvane::Platform
{

/// Ends the program at once: what was written is flushed, no destructor runs, no thread is waited for.
[[noreturn]] void Exit(int code);

/// From now on, returning from `main` and `std::exit` end in `Exit` too, with the code that the program chose.
void CatchNormalExit();

}
