#include "Files/Buffer.h"
#include "Files/Package.h"
#include "Files/Path.h"
#include "Files/ScriptMemory.h"
#include "Files/Stream.h"
#include "Scripting/Binding/LuaBind.h"

namespace Corvane
{

void BufferStream::ListHoldings(Holdings& holdings) const
{
    Stream::ListHoldings(holdings);
    holdings.Add(data);
}

void Stream::BindClass(lua_State* L)
{
    LuaClass<Stream, Object>(L, "StreamClass")
        .Overload("Align", &Stream::Align)
        .Overload("ReadInt", &Stream::ReadInt)
        .Overload("ReadByte", &Stream::ReadByte)
        .Overload("ReadShort", &Stream::ReadShort)
        .Overload("ReadDouble", &Stream::ReadDouble)
        .Overload("ReadString", LuaDefaults(&Stream::ReadString, 0))
        .Overload("ReadFloat", &Stream::ReadFloat)
        .Overload("ReadLine", &Stream::ReadLine)
        .Overload("Write", LuaAs<const std::shared_ptr<Buffer>&, uint64_t, uint64_t>(&Stream::Write),
                  [](Stream& stream, const LuaObject&, int64_t offset, int64_t size, lua_State* state)
                  {
                      const ScriptMemory memory(state, 2, offset, size);
                      return stream.Write(memory.data, size);
                  })
        .Overload("GetPosition", &Stream::GetPosition)
        .Overload("Close", &Stream::Close)
        .Overload("Flush", &Stream::Flush)
        .Overload("GetPackage", &Stream::GetPackage)
        .Overload("Seek", &Stream::Seek)
        .Overload("GetSize", &Stream::GetSize)
        .Overload("Eof", &Stream::Eof)
        .Overload("WriteInt", &Stream::WriteInt)
        .Overload("WriteFloat", &Stream::WriteFloat)
        .Overload("WriteDouble", &Stream::WriteDouble)
        .Overload("WriteShort", &Stream::WriteShort)
        .Overload("WriteByte", &Stream::WriteByte)
        .Overload("WriteString", LuaDefaults(&Stream::WriteString, true))
        .Overload("WriteLine", &Stream::WriteLine);
    LuaClass<BufferStream, Stream, Object>(L, "BufferStreamClass").Field("data", &BufferStream::data);

    LuaGlobal(L, "Stream", [](LuaCast<Stream> object) { return object.object; });
    LuaGlobalOverload(L, "FileSize", [](const WString& path) { return FileSize(path); });
    LuaGlobalOverload(L, "WriteFile", &WriteFile);
    LuaGlobalOverload(L, "OpenFile",
                      [](const WString& path)
                      {
                          const ScriptReadScope scope;
                          return OpenFile(path);
                      });
    LuaGlobalOverload(L, "ReadFile",
                      LuaDefaults(
                          [](const WString& path, bool packages)
                          {
                              const ScriptReadScope scope;
                              return ReadFile(path, packages);
                          },
                          true));
    LuaGlobalOverload(L, "LoadDir",
                      LuaDefaults([](const WString& path, bool packages) { return LoadDir(path, packages); }, true));
    LuaGlobalOverload(L, "CreateBufferStream", LuaDefaults(&CreateBufferStream, ""),
                      [] { return CreateBufferStream(); });
}

}
