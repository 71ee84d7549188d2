#pragma once

#include "Tests/Robustness/Call.h"

#include <map>
#include <random>

namespace Corvane
{

/// Makes calls with drawn arguments: the props that Props.lua has made, what earlier calls gave, and odd values.
///
///     Caller caller(L);
///     for (const Call& call : ListCalls(L)) caller.Make(call, seed++);
///
/// Most arguments fit the form, or hardly a call would get past the binding layer.
class Caller
{
public:
    /// `spared` is never passed to anything: events bring it along at times that nobody can tell.
    Caller(lua_State* L, const Object* spared);

    enum class Outcome
    {
        RESULT,
        ERROR,
        SILENT_ERROR, // one without a message
    };

    Outcome Make(const Call& call, uint32_t seed);

private:
    using Values = std::vector<LuaObject>;

    /// The values of one class, with those of the classes derived from it.
    struct Shelf
    {
        Values props, results;
    };

    bool Chance(int percent) { return static_cast<int>(random() % 100) < percent; }
    LuaObject Pick(const Values& values) { return values.empty() ? LuaObject() : values[random() % values.size()]; }

    Values ReadList(const char* global, const char* argument = nullptr);
    void Keep(int index, Values Shelf::*place);
    LuaObject DrawLikely(const LuaParameter& parameter);
    LuaObject DrawOfClass(const LuaType& type);
    LuaObject DrawAnything();
    LuaObject Draw(const LuaParameter& parameter);

    lua_State* L;
    const Object* spared;
    std::mt19937 random; // the same numbers everywhere, which the standard's distributions do not promise
    std::map<std::string, Shelf> shelves;
    Values numbers, oddnumbers, texts, functions, tables;
    Shelf lists;
    Values likely;   // for the call at hand
    int oddness = 0; // of its numbers, in percent
};

}
