#include "Platform/Memory.h"

#include <cstdint>

#include <malloc.h>
#include <sys/mman.h>
#include <unistd.h>

namespace Corvane::Platform
{

void PreferLargePages(void* memory, size_t bytes)
{
    constexpr size_t SMALLEST = 4 << 20; // holds a whole large page wherever it begins
    if (bytes < SMALLEST) return;
    const size_t offset = reinterpret_cast<uintptr_t>(memory) % sysconf(_SC_PAGESIZE);
    madvise(static_cast<char*>(memory) - offset, offset + bytes, MADV_HUGEPAGE); // a refusal does no harm
}

// The C library raises both limits by itself, up to these values, but only when it sees one block of that size go.
void KeepFreedMemory()
{
    constexpr int LARGEST_HEAP_BLOCK = 32 << 20;
    mallopt(M_MMAP_THRESHOLD, LARGEST_HEAP_BLOCK);
    mallopt(M_TRIM_THRESHOLD, 2 * LARGEST_HEAP_BLOCK);
}

}
