#include "Core/IDSystem.h"

#include "Files/System.h"

#include <limits>

namespace Corvane::Core
{

namespace
{

using Ranges = std::map<int, int>;

bool Contains(const Ranges& ranges, int id)
{
    const auto behind = ranges.upper_bound(id);
    if (behind == ranges.begin()) return false;
    const auto& [first, count] = *std::prev(behind);
    return id - first < count;
}

WString GetFault(int line)
{
    return u"IDSystem: line " + WString(line);
}

}

int IDSystem::Allocate(int count)
{
    if (count < 1) return -1;
    std::lock_guard guard(mutex);
    const int id = Take(count);
    if (id != -1 && count != 1) usedranges[id] = count;
    return id;
}

int IDSystem::Take(int count)
{
    for (auto range = freeranges.begin(); range != freeranges.end(); ++range)
    {
        const auto [first, size] = *range;
        if (size < count) continue;
        freeranges.erase(range);
        if (size > count) freeranges[first + count] = size - count;
        return first;
    }
    const int limit = maximum > 0 ? maximum : std::numeric_limits<int>::max();
    if (count > limit - next) return -1;
    next += count;
    return next - count;
}

void IDSystem::Free(int id)
{
    if (const int line = Release(id)) RuntimeError(GetFault(line));
}

int IDSystem::Release(int id)
{
    constexpr int NEVER_HANDED_OUT = 114, ALREADY_FREE = 115;

    if (id == -1) return 0;
    std::lock_guard guard(mutex);
    if (id < 0 || id >= next) return NEVER_HANDED_OUT;
    if (Contains(freeranges, id)) return ALREADY_FREE;

    int count = 1;
    if (const auto used = usedranges.find(id); used != usedranges.end())
    {
        count = used->second;
        usedranges.erase(used);
    }
    else if (Contains(usedranges, id))
        return NEVER_HANDED_OUT; // in the middle of a range

    auto neighbour = freeranges.lower_bound(id);
    if (neighbour != freeranges.end() && neighbour->first == id + count)
    {
        count += neighbour->second;
        neighbour = freeranges.erase(neighbour);
    }
    if (neighbour != freeranges.begin() && (--neighbour)->first + neighbour->second == id)
    {
        id = neighbour->first;
        count += neighbour->second;
        freeranges.erase(neighbour);
    }
    if (id + count == next)
        next = id;
    else
        freeranges[id] = count;
    return 0;
}

std::shared_ptr<IDHandle> IDSystem::CreateHandle(int count)
{
    const auto self = std::static_pointer_cast<IDSystem>(Self());
    const int id = Allocate(count);
    return id == -1 ? nullptr : std::make_shared<IDHandle>(id, count, self);
}

IDHandle::~IDHandle()
{
    if (const int line = system->Release(id)) Print(u"Error: " + GetFault(line));
}

std::shared_ptr<IDSystem> CreateIDSystem()
{
    return std::make_shared<IDSystem>();
}

}
