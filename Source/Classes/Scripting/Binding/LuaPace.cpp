#include "Core/GameEngine.h"
#include "Core/Timer.h"
#include "Files/System.h"
#include "Scripting/Binding/LuaMachine.h"
#include "Scripting/VirtualMachine.h"

#include <algorithm>

namespace Corvane
{

using Core::Resource;
using Core::Weight;

namespace
{

struct Allowance
{
    uint64_t amount;     // that may always become garbage, beside half of what is in use
    const char* missing; // when there is nothing left; null where nobody asks
};

constexpr std::array<Allowance, static_cast<int>(Resource::COUNT)> ALLOWANCES{ {
    { 12 << 20, nullptr },
    { 64, "Error: All voices of the sound device are in use." },
    { 64, "Error: Too many files are open." },
    { 500, nullptr },
} };

bool MayCollect(lua_State* L)
{
    const bool isinfinalizer = lua_gc(L, LUA_GCCOUNT) < 0;
    return !isinfinalizer && lua_gc(L, LUA_GCISRUNNING); // else a script has stopped it
}

}

/// A cycle begins when the use of a resource has grown by its allowance since it was lowest, and ends before it has
/// grown by another. In between the work is spread over the objects that are made.
void LuaMachine::KeepPace(lua_State* L)
{
    bool isdue = false;
    for (size_t i = 0; i < paces.size(); ++i)
    {
        const uint64_t use = Weight::GetSum(static_cast<Resource>(i));
        if (use < paces[i].lowest) paces[i] = { use, use + use / 2 + ALLOWANCES[i].amount };
        isdue |= use >= paces[i].limit;
    }
    if (isdue && MayCollect(L)) CollectSome(L);
    GameEngine::Get()->RelieveRenderingBatch(); // which holds what became of them
}

/// For those that tell nothing about themselves. Lua alone would let ever more of them pile up: what it leaves for
/// finalizers, and the room for that in weak tables, count as needed when it plans its next cycle.
void LuaMachine::CountObjects(int change)
{
    constexpr size_t SIZE = 500;
    objects += change;
    objectweight.Set(objects * SIZE);
}

void LuaMachine::CollectSome(lua_State* L)
{
    double growth = 0; // beyond the limit, in allowances
    for (size_t i = 0; i < paces.size(); ++i)
    {
        const auto [lowest, limit] = paces[i];
        const auto use = static_cast<double>(Weight::GetSum(static_cast<Resource>(i)));
        growth = std::max(growth, (use - static_cast<double>(limit)) / static_cast<double>(limit - lowest));
    }
    const double megabytes = lua_gc(L, LUA_GCCOUNT) / 1024.0; // about as many steps as a cycle takes
    bool isdone = false;
    do isdone = lua_gc(L, LUA_GCSTEP, 0);
    while (!isdone && ++steps < growth * megabytes);
    if (!isdone && steps > 10 * megabytes + 10) // a generational collector never says that it has ended
        isdone = lua_gc(L, LUA_GCCOLLECT) == 0;
    if (!isdone) return;
    steps = 0;
    paces.fill({});
}

/// What a dropped object has held of other script values is garbage only then, so one collection may not be enough.
/// One that frees at least half pays for itself, however long it took.
bool Core::Reclaim(Resource resource)
{
    constexpr double SHARE = 20, BURST = 2000; // of the time that is left to others, but for the first milliseconds
    static double busyuntil = 0;
    const double start = PreciseMillisecs();
    if (!IsScriptThread() || busyuntil > start + BURST || !MayCollect(GetLuaState())) return false;
    LuaMachine& machine = LuaMachine::Of(GetLuaState());
    const uint64_t before = Weight::GetSum(resource);
    do
    {
        machine.finalized = false;
        lua_gc(machine.main, LUA_GCCOLLECT);
    } while (machine.finalized && Weight::GetSum(resource) >= before);
    if (Weight::GetSum(resource) > before / 2)
        busyuntil = std::max(busyuntil, start) + SHARE * (PreciseMillisecs() - start);
    return true;
}

void Core::ReportShortage(Resource resource)
{
    constexpr double PAUSE = 1000; // a loop may try again and again
    static std::array<std::atomic<double>, ALLOWANCES.size()> next{};
    const int index = static_cast<int>(resource);
    const double now = PreciseMillisecs();
    if (next[index].exchange(now + PAUSE) <= now) Print(ALLOWANCES[index].missing);
}

}
