// A script may rightly ask for gigabytes. This program plays a machine that does not have them, so that such a call has
// to end in an error.

#include <cstdlib>
#include <new>

extern "C" const char* __asan_default_options()
{
    return "allocator_may_return_null=1:max_allocation_size_mb=256:quarantine_size_mb=128:handle_abort=1";
}

#ifndef __SANITIZE_THREAD__

void* operator new(std::size_t size, const std::nothrow_t&) noexcept
{
    constexpr std::size_t largest = 256 << 20;
    return size < largest ? std::malloc(size) : nullptr;
}

void* operator new(std::size_t size)
{
    if (void* memory = operator new(size, std::nothrow)) return memory;
    throw std::bad_alloc();
}

void operator delete(void* memory) noexcept
{
    std::free(memory);
}

void operator delete(void* memory, std::size_t) noexcept
{
    std::free(memory);
}

#endif
