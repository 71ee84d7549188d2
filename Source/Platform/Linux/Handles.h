#pragma once

#include <functional>

namespace Corvane::Platform
{

/// Calls a function that opens something, and again when others have closed what it lacked: see `SetHandleShortage`.
int TakeHandle(const std::function<int()>& open);

}
