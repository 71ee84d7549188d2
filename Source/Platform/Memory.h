#pragma once

#include <cstddef>

namespace Corvane::Platform
{

/// A hint for a block that was just allocated and is about to be filled. Without it the first touch of every 4 KB
/// stops the thread, which costs many times what writing them does. Small blocks are left alone.
void PreferLargePages(void* memory, size_t bytes);

}
