#include "Platform/Heap.h"

#include <malloc.h>

namespace Corvane::Platform
{

// The C library raises both limits by itself, up to these values, but only when it sees one block of that size go.
void KeepFreedMemory()
{
    constexpr int LargestHeapBlock = 32 << 20;
    mallopt(M_MMAP_THRESHOLD, LargestHeapBlock);
    mallopt(M_TRIM_THRESHOLD, 2 * LargestHeapBlock);
}

}
