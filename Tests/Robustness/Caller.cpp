/*
 * Draws the arguments of one call at a time and keeps what comes back for later ones. The
 * constructor reads the global lists of the script and shelves the props by class. `Make` draws
 * each argument through `Draw`, which tries the values likely for this call before the general
 * lists and shelves, and hands the results to `Keep`. The choices come from a generator that
 * `Make` seeds anew, so a call depends on its seed and on what the shelves hold by then.
 */
#include "Tests/Robustness/Caller.h"

#include "Tests/Robustness/Journal.h"

namespace Corvane
{

namespace
{

constexpr size_t KEPT_RESULTS = 6; // of each class; older ones are left to the collector

/// Values that are made anew from drawn numbers: by which function, and from how many. Those that calls give are never
/// passed on, for where an agent or a bone has got to depends on the machine's speed.
const std::map<std::string, std::pair<const char*, int>> CONSTRUCTORS = {
    { "Vec2", { "Vec2", 2 } },       { "Vec3", { "Vec3", 3 } },        { "Vec4", { "Vec4", 4 } },
    { "iVec2", { "iVec2", 2 } },     { "iVec3Class", { "iVec3", 3 } }, { "iVec4", { "iVec4", 4 } },
    { "QuatClass", { "Quat", 4 } },  { "PlaneClass", { "Plane", 4 } }, { "AABBClass", { "Aabb", 6 } },
    { "Mat4", { "MakeMatrix", 7 } },
};

/// Calls no engine code but for the small values, which can tell their numbers.
std::string Describe(lua_State* L, int index)
{
    const LuaStack stack(L);
    const LuaBox* box = LuaToBox(L, index);
    // An object, or a box without a pointer, is told by its class alone. Past this line a box can
    // only hold one of the small values.
    if (box && !(box->pointer && CONSTRUCTORS.contains(box->type->name))) return box->type->name;
    if (lua_istable(L, index)) return "table of " + std::to_string(lua_rawlen(L, index));
    if (lua_isfunction(L, index)) return "function";
    if (!box) return std::string(luaL_tolstring(L, index, nullptr)).substr(0, 40);
    lua_getglobal(L, "DescribeValue");
    lua_pushvalue(L, index);
    // Success or not, this leaves one value on top: the description or the error.
    lua_pcall(L, 1, 1, 0);
    return box->type->name + LuaConvert<std::string>::Get(L, -1);
}

}

Caller::Caller(lua_State* L, const Object* spared)
    : L(L), spared(spared), numbers(ReadList("numbers")), oddnumbers(ReadList("oddnumbers")), texts(ReadList("texts")),
      functions(ReadList("functions")), tables(ReadList("tables"))
{
    for (const LuaObject& prop : ReadList("props"))
    {
        const LuaStack stack(L);
        prop.Push(L);
        // An absolute index, because `Keep` pushes values of its own, which would shift a relative
        // one.
        Keep(lua_gettop(L), &Shelf::props);
    }
}

/// A global list, or the one that a global function gives for an argument.
Caller::Values Caller::ReadList(const char* global, const char* argument)
{
    const LuaStack stack(L);
    lua_getglobal(L, global);
    if (argument)
    {
        lua_pushstring(L, argument);
        lua_call(L, 1, 1);
    }
    return LuaConvert<Values>::Get(L, -1);
}

void Caller::Keep(int index, Values Shelf::*place)
{
    const LuaBox* box = LuaToBox(L, index);
    // Lua's own values, nil among them, have no box and are not kept.
    if (!box || CONSTRUCTORS.contains(box->type->name) || LuaToOwner(L, index).get() == spared) return;
    const LuaObject value(L, index);
    // The seventh result of a shelf pushes out its oldest. Props are not counted and stay as long
    // as the caller does.
    const auto put = [&](Shelf& shelf)
    {
        (shelf.*place).push_back(value);
        if (shelf.results.size() > KEPT_RESULTS) shelf.results.erase(shelf.results.begin());
    };

    // A list is kept whole, and one element drawn from it goes on the shelves of its own class.
    // `lua_geti` returns 0 for nil, which ends this.
    if (LuaFits(L, index, { LuaKind::LIST }))
    {
        put(lists);
        const LuaStack stack(L);
        if (const int length = LuaListLength(L, index); length > 0 && lua_geti(L, index, 1 + random() % length))
            Keep(lua_gettop(L), place);
        return;
    }
    if (!box->type->fromobject) return put(shelves[box->type->name]);
    // An object lies on the shelf of each class that it converts to, so one of a derived class
    // also turns up where its base is asked for.
    for (const LuaClassRecord& record : LuaMachine::Of(L).classes)
        if (LuaToPointer(L, index, *record.type)) put(shelves[record.type->name]);
}

LuaObject Caller::DrawLikely(const LuaParameter& parameter)
{
    Values fitting;
    for (const LuaObject& value : likely)
    {
        const LuaStack stack(L);
        value.Push(L);
        if (LuaFits(L, -1, parameter)) fitting.push_back(value);
    }
    // Empty when nothing fits, which sends `Draw` on to its general lists.
    return Pick(fitting);
}

LuaObject Caller::DrawOfClass(const LuaType& type)
{
    if (!type.name) return {};
    if (const auto found = CONSTRUCTORS.find(type.name); found != CONSTRUCTORS.end())
    {
        const auto [function, count] = found->second;
        const LuaStack stack(L);
        lua_getglobal(L, function);
        // Half the oddness, as several numbers make one value: 35 becomes 17 percent for each, so
        // about 43 percent of such `Vec3` have at least one odd number.
        for (int i = 0; i < count; i++) Pick(Chance(oddness / 2) ? oddnumbers : numbers).Push(L);
        lua_call(L, count, 1);
        return LuaObject(L, -1);
    }
    const Shelf& shelf = shelves[type.name];
    // With both at hand, 35 percent are results; with only one kind, that one is taken. When the
    // shelf is empty, `Pick` gives nil.
    return Pick(shelf.props.empty() || (Chance(35) && !shelf.results.empty()) ? shelf.results : shelf.props);
}

LuaObject Caller::DrawAnything()
{
    // None of these kinds reaches the `default` of `Draw`, or the two functions could go on
    // calling each other.
    constexpr LuaKind kinds[] = { LuaKind::NIL,  LuaKind::BOOLEAN,  LuaKind::NUMBER,
                                  LuaKind::TEXT, LuaKind::FUNCTION, LuaKind::LIST };
    if (Chance(70)) return Draw({ kinds[random() % std::size(kinds)] });
    const auto& classes = LuaMachine::Of(L).classes;
    return DrawOfClass(*classes[random() % classes.size()].type);
}

LuaObject Caller::Draw(const LuaParameter& parameter)
{
    const bool number = parameter.kind == LuaKind::NUMBER;
    // At an oddness of 35, 35 percent of numbers are odd, 26 percent come from the likely ones if
    // any fits, and the rest are plain.
    if (number && Chance(oddness)) return Pick(oddnumbers);
    if (Chance(number ? 40 : 70))
        if (const LuaObject value = DrawLikely(parameter)) return value;

    switch (parameter.kind)
    {
    case LuaKind::NIL: return {};
    case LuaKind::BOOLEAN: return LuaWrap(L, Chance(50));
    case LuaKind::NUMBER: return Pick(numbers);
    case LuaKind::TEXT: return Pick(texts);
    case LuaKind::FUNCTION: return Pick(functions);
    case LuaKind::LIST: return Pick(Chance(75) ? tables : lists.results);
    case LuaKind::TABLE: return Pick(tables);
    case LuaKind::VALUE: return DrawOfClass(*parameter.type);
    case LuaKind::OBJECT: return Chance(10) ? LuaObject() : DrawOfClass(*parameter.type);
    case LuaKind::OBJECT_OR_NIL: return Chance(25) ? LuaObject() : DrawOfClass(LuaTypeOf<Object>());
    default: return DrawAnything();
    }
}

Caller::Outcome Caller::Make(const Call& call, uint32_t seed)
{
    random.seed(seed);
    likely = ReadList("Likely", call.name.c_str());
    // 45 percent of the calls draw no odd numbers at all, so that one bad argument does not spoil
    // nearly every call.
    oddness = Chance(45) ? 0 : 35;
    const int misfits = Chance(12) ? 40 : 0; // percent
    const int optional = static_cast<int>(call.parameters.size()) - call.required;
    // Leans towards passing everything: with 2 optional parameters the draw is 0 to 4, and 2, 3
    // and 4 all mean both. With none it is a remainder of 1, which is 0.
    const int count = call.required + std::min(optional, static_cast<int>(random() % (2 * optional + 1)));

    const LuaStack stack(L);
    // The call takes the function and its arguments off the stack, so its results begin where the
    // function was.
    const int first = lua_gettop(L) + 1;
    lua_checkstack(L, count + LUA_MINSTACK);
    call.function.Push(L);
    std::string arguments;
    for (int i = 0; i < count; i++)
    {
        (Chance(misfits) ? DrawAnything() : Draw(call.parameters[i])).Push(L);
        arguments += (i > 0 ? ", " : "") + Describe(L, lua_gettop(L));
    }
    // Noted before the call, so that it is the journal's last line if the program dies in it.
    Journal::Note(call.name + "(" + arguments + ")");

    // The length is 0 for an empty message and also for nil or a number as the error, so these
    // count as silent. The end of the script needs no message.
    if (lua_pcall(L, count, LUA_MULTRET, 0) != LUA_OK)
        return LuaIsScriptEnd(L, -1) || lua_rawlen(L, -1) > 0 ? Outcome::ERROR : Outcome::SILENT_ERROR;
    for (int index = first, last = lua_gettop(L); index <= last; index++) Keep(index, &Shelf::results);
    return Outcome::RESULT;
}

}
