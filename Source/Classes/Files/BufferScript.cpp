/*
 * Opens buffers to Lua scripts and turns raw script memory into something that a buffer can lie
 * over. ScriptMemory checks the pointer and the range, then wraps a userdata value as an owner.
 * The static buffer holds that owner, so Lua cannot collect the block while the buffer uses it.
 */
#include "Files/Buffer.h"

#include "Files/ScriptMemory.h"
#include "Files/Stream.h"
#include "Scripting/Binding/LuaBind.h"

namespace Corvane
{

namespace
{

struct ScriptValue : Object
{
    explicit ScriptValue(LuaObject value) : value(std::move(value)) {}
    void ListHoldings(Holdings& holdings) const override { holdings.Add(value); }

    LuaObject value;
};

}

ScriptMemory::ScriptMemory(lua_State* L, int index, int64_t offset, int64_t size)
{
    const int type = lua_type(L, index);
    // Userdata in which LuaToBox finds a box is turned away; only plain blocks and bare pointers
    // count as memory.
    const bool pointer = type == LUA_TLIGHTUSERDATA || (type == LUA_TUSERDATA && !LuaToBox(L, index));
    if (!pointer)
        throw LuaError("sol: no matching function call takes this number of arguments and the specified types");
    data = static_cast<char*>(lua_touserdata(L, index));
    const auto length = static_cast<int64_t>(lua_rawlen(L, index));
    // A light pointer carries no length, so its range cannot be checked. A block of 16 bytes with
    // offset 12 allows size 4 but not 5.
    const bool inside = type == LUA_TLIGHTUSERDATA || (offset >= 0 && offset <= length && size <= length - offset);
    if (!data || size < 0 || !inside) throw LuaError("The memory does not hold that many bytes.");
    data += offset;
    // A light pointer gets no owner: the script has to keep that memory valid itself.
    if (type == LUA_TUSERDATA) owner = std::make_shared<ScriptValue>(LuaObject(L, index));
}

LuaObject Buffer::Debug(lua_State* L) const
{
    return LuaTable(L, Object::Debug(L)).Set("size", size);
}

void Buffer::ListHoldings(Holdings& holdings) const
{
    Object::ListHoldings(holdings);
    holdings.Add(owner);
}

void Buffer::BindClass(lua_State* L)
{
    LuaClass<Buffer, Object>(L, "BufferClass")
        .Overload("Data", [](Buffer& buffer, lua_State* state)
                  { return buffer.Data() ? LuaWrap(state, buffer.PeekString(0)) : LuaObject(); })
        .Overload("GetSize", &Buffer::GetSize)
        .Overload("Resize", &Buffer::Resize)
        .Overload("PokeInt", &Buffer::PokeInt)
        .Overload("PokeByte", &Buffer::PokeByte)
        .Overload("PokeFloat", &Buffer::PokeFloat)
        .Overload("PokeShort", &Buffer::PokeShort)
        .Overload("PokeString", &Buffer::PokeString)
        .Overload("PeekInt", &Buffer::PeekInt)
        .Overload("PeekByte", &Buffer::PeekByte)
        .Overload("PeekFloat", &Buffer::PeekFloat)
        .Overload("PeekString", &Buffer::PeekString)
        .Overload("PeekShort", &Buffer::PeekShort)
        .Overload("Save", &Buffer::Save);
    LuaClass<StreamBuffer, Buffer, Object>(L, "StreamBufferClass");

    LuaGlobalOverload(L, "CreateStreamBuffer", LuaAs<const std::shared_ptr<Stream>&>(&CreateStreamBuffer),
                      LuaAs<const std::shared_ptr<Stream>&, uint64_t, uint64_t>(&CreateStreamBuffer));
    LuaGlobalOverload(L, "CreateBuffer", LuaDefaults(&CreateBuffer, 0));
    LuaGlobalOverload(L, "CreateStaticBuffer",
                      [](const LuaObject&, int64_t size, lua_State* state)
                      {
                          // Reads the first argument from the stack again. It also refuses a
                          // negative size before that could turn into a huge unsigned one.
                          ScriptMemory memory(state, 1, 0, size);
                          return CreateStaticBuffer(memory.data, size, std::move(memory.owner));
                      });
    LuaGlobalOverload(L, "LoadBuffer",
                      LuaDefaults(
                          [](const WString& path, int flags)
                          {
                              // Needs a name: a temporary would end before the file is opened.
                              const ScriptReadScope scope;
                              return LoadBuffer(path, flags);
                          },
                          0));
}

}
