// A script may rightly ask for gigabytes. This program plays a machine that has them neither in memory nor on its disk,
// so that such a call has to end in an error.

#include <csignal>
#include <cstdlib>
#include <new>

#include <sys/resource.h>

namespace
{

constexpr std::size_t LARGEST = 256 << 20;

[[gnu::constructor]] void LimitFiles()
{
    const rlimit limit{ LARGEST, LARGEST };
    setrlimit(RLIMIT_FSIZE, &limit);
    std::signal(SIGXFSZ, SIG_IGN);
}

}

extern "C"
{
#if defined(__SANITIZE_ADDRESS__)

    /// Leaks say nothing here: drawn calls make objects hold each other in circles.
    const char* __asan_default_options()
    {
        return "detect_leaks=0:allocator_may_return_null=1:max_allocation_size_mb=256:quarantine_size_mb=128:"
               "handle_abort=1";
    }

#elif defined(__SANITIZE_THREAD__)

    const char* __tsan_default_options()
    {
        return "allocator_may_return_null=1:max_allocation_size_mb=256";
    }

#else

    void* __libc_malloc(std::size_t size);
    void* __libc_calloc(std::size_t count, std::size_t size);
    void* __libc_realloc(void* memory, std::size_t size);

    void* malloc(std::size_t size) noexcept
    {
        return size < LARGEST ? __libc_malloc(size) : nullptr;
    }

    void* calloc(std::size_t count, std::size_t size) noexcept
    {
        return size == 0 || count < LARGEST / size ? __libc_calloc(count, size) : nullptr;
    }

    void* realloc(void* memory, std::size_t size) noexcept
    {
        return size < LARGEST ? __libc_realloc(memory, size) : nullptr;
    }

#endif
}

// A sanitizer's own `new` ends the program where it should throw.

void* operator new(std::size_t size, const std::nothrow_t&) noexcept
{
    return size < LARGEST ? std::malloc(size) : nullptr;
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
