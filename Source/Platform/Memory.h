#pragma once

#include <cstddef>

namespace Corvane::Platform
{

/// A hint for a block that was just allocated and is about to be filled. Without it the first touch of every 4 KB
/// stops the thread, which costs many times what writing them does. Small blocks are left alone.
void PreferLargePages(void* memory, size_t bytes);

/// From now on the heap keeps some tens of megabytes of what is freed, and does not hand them back to the system. For
/// a process that frees and takes that much in every frame: each page of it would have to be mapped and zeroed anew.
void KeepFreedMemory();

}
