#pragma once

#include <array>
#include <atomic>
#include <cstdint>

namespace Corvane::Core
{

/// What a program has only so much of.
enum class Resource
{
    MEMORY,  // bytes, also on the graphics card
    VOICES,  // of the sound device
    HANDLES, // of the system: open files, threads
    CALLS,   // in each step or frame of a world
    COUNT,
};

/// What an object takes of a resource for as long as it lives. Its class tells that by a member:
///
///     class Speaker : public Object
///     {
///         Core::Weight voice{ Core::Resource::VOICES, 1 };
///
/// To the garbage collector of scripts every engine object is one small box. From these sums it learns that there may
/// be more to free than it sees: see `LuaMachine::KeepPace`.
class Weight
{
public:
    explicit Weight(Resource resource, uint64_t amount = 0) : resource(resource) { Set(amount); }
    Weight(const Weight& other) : Weight(other.resource, other.amount) {}
    Weight& operator=(const Weight& other)
    {
        Set(other.amount);
        return *this;
    }
    ~Weight() { Set(0); }

    void Set(uint64_t value)
    {
        if (value == amount) return;
        sums[static_cast<int>(resource)].fetch_add(value - amount, std::memory_order_relaxed);
        amount = value;
    }

    /// Of all that live, on whatever thread.
    static uint64_t GetSum(Resource resource)
    {
        return sums[static_cast<int>(resource)].load(std::memory_order_relaxed);
    }

private:
    static inline constinit std::array<std::atomic<uint64_t>, static_cast<int>(Resource::COUNT)> sums{};

    const Resource resource;
    uint64_t amount = 0;
};

/// Frees what scripts have dropped, for who finds nothing left of a resource. False when it was not tried: on another
/// thread, or when that has taken much time lately.
bool Reclaim(Resource resource);
void ReportShortage(Resource resource); ///< the error line for when that did not help

/// Calls a function that takes something of a resource, and once more when there is nothing left at first.
template<class F>
bool Take(Resource resource, F take)
{
    if (take() || (Reclaim(resource) && take())) return true;
    ReportShortage(resource);
    return false;
}

}
