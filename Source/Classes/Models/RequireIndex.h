#pragma once

#include "Files/System.h"

namespace Corvane
{

/// Raises unless the index lies in a list of that size.
inline void RequireIndex(int64_t index, size_t size, const char16_t* message = u"Index out of range")
{
    if (index < 0 || static_cast<uint64_t>(index) >= size) [[unlikely]]
        RuntimeError(message);
}

}
