#pragma once

#include <cstdint>
#include <cstdlib>
#include <new>

// Counts allocations. It replaces the global operators, so only one file of a program may include it.
namespace Corvane
{

inline thread_local int64_t allocations = 0; // that this thread has made so far

}

[[gnu::noinline]] void* operator new(size_t size)
{
    Corvane::allocations++;
    if (void* memory = std::malloc(size)) return memory;
    throw std::bad_alloc();
}

[[gnu::noinline]] void operator delete(void* memory) noexcept
{
    std::free(memory);
}

[[gnu::noinline]] void operator delete(void* memory, size_t) noexcept
{
    std::free(memory);
}
