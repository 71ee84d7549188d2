#pragma once

namespace Corvane::Platform
{

/// Milliseconds since the first call in the process, finer than a microsecond. Never runs backwards; any thread.
double GetMilliseconds();

}
