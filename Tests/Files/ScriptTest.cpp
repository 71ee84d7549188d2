/*
 * Runs Lua code against the engine's functions for streams, buffers, packages, paths, processes
 * and dialogs. Each script goes through `Run`, which turns a failure into text, so a test expects
 * "" for success and anything else for a wanted error. Globals stay in the shared Lua state and
 * keep their objects alive until they are cleared or the virtual machine closes. Several tests
 * then look from C++ at what the scripts left behind: files, printed lines, or the log of the
 * dialog program.
 */
#include "Files/Package.h"
#include "Folder.h"
#include "Scripting/Binding/Lua.h"
#include "Scripting/VirtualMachine.h"

#include "Tests/Support/PrintLog.h"

#include <cstring>

namespace Corvane
{

/// Runs script code. The tests' own checks are `assert` calls in the code.
class FileScriptTest : public FolderTest
{
protected:
    /// Empty when the code runs to its end, else the error.
    static std::string Run(const std::string& code)
    {
        lua_State* L = GetLuaState();
        const int size = lua_gettop(L);
        // The helper shares a line with the start of the code, so line numbers in errors stay
        // those of the script. Level 2 makes an error name the line that called `same`, not the
        // helper.
        const bool failed =
            luaL_dostring(L, ("local function same(a, b) if a ~= b then error(tostring(a) .. ' is not ' .. "
                              "tostring(b), 2) end end " +
                              code)
                                 .c_str());
        // `lua_tostring` gives null for an error value that is neither text nor number, such as a
        // table or the nil of `error()`. The fallback text keeps that from looking like success.
        const char* text = failed ? lua_tostring(L, -1) : "";
        const std::string error = text ? text : "(an error that is no text)";
        // Only now may the value go: the text belongs to Lua and can be collected once it is off
        // the stack, so `error` had to copy it first.
        lua_settop(L, size);
        return error;
    }
};

TEST_F(FileScriptTest, StreamsAndBuffers)
{
    // The size 7 is "abc" with its closing zero byte, 4, plus 3 without one. The float is 0.5
    // because that is exact, while 0.1 would come back changed into Lua's doubles. `Write(buffer,
    // 2, 3)` takes the bytes "234", which later lie right behind the line read. Writing 4 bytes at
    // 9 makes the buffer of 10 grow to 13.
    EXPECT_EQ(Run(R"(
        local stream = WriteFile("a.bin")
        stream:WriteString("abc")
        stream:WriteString("abc", false)
        same(stream:GetSize(), 7)
        stream:WriteByte(200) stream:WriteShort(65535) stream:WriteInt(-7) stream:WriteFloat(0.5) stream:WriteDouble(0.1)
        stream:WriteLine("line")
        local buffer = CreateBuffer(10)
        buffer:PokeString(0, "0123456789")
        same(stream:Write(buffer, 2, 3), 3)
        stream:Close()

        stream = ReadFile("a.bin")
        same(stream:ReadString(), "abc") same(stream:ReadString(3), "abc")
        same(stream:ReadByte(), 200) same(stream:ReadShort(), 65535) same(stream:ReadInt(), -7)
        same(stream:ReadFloat(), 0.5) same(stream:ReadDouble(), 0.1) same(stream:ReadLine(), "line")
        same(CreateStreamBuffer(stream, stream:GetPosition(), 3):PeekString(0), "234")
        same(Stream(stream), stream) same(Stream(buffer), nil) same(stream:GetPackage(), nil)

        same(buffer:Data(), "0123456789")
        buffer:PokeByte(0, 0) same(buffer:Data(), "")
        same(CreateBuffer():GetSize(), 0) same(CreateBuffer():Data(), nil)
        same(buffer.debug.size, 10)
        assert(buffer:Save("b.bin")) same(LoadBuffer("b.bin"):PeekByte(9), 57) same(LoadBuffer("none"), nil)

        local memory = CreateBufferStream(buffer, "name")
        memory:Seek(9) memory:WriteInt(1) same(buffer:GetSize(), 13) same(memory.data, buffer)
        same(CreateBufferStream():GetSize(), 0)
        for _, class in ipairs{ StreamClass, BufferStreamClass, BufferClass, StreamBufferClass } do
            same(class.new():GetSize(), 0)
        end
    )"),
              "");
}

// A full userdata knows its length, so offset and size are checked against it; a light one is a
// bare address, where only null and negative numbers can be refused.
TEST_F(FileScriptTest, PointersAreCheckedWhereTheyCanBe)
{
    lua_State* L = GetLuaState();
    std::memcpy(lua_newuserdatauv(L, 4, 0), "abcd", 4);
    lua_setglobal(L, "full");
    static char bytes[] = "light";
    lua_pushlightuserdata(L, bytes);
    lua_setglobal(L, "light");
    lua_pushlightuserdata(L, nullptr);
    lua_setglobal(L, "null");
    // Offset 1 and size 3 just fit the 4 bytes of `full`, while 1 and 4 would end at 5. At the end
    // the script drops its own reference and collects, so the bytes are there only if the static
    // buffer keeps the userdata alive.
    EXPECT_EQ(Run(R"(
        local stream = CreateBufferStream()
        same(stream:Write(full, 1, 3), 3) same(stream:Write(light, 0, 5), 5)
        stream:Seek(0) same(stream:ReadString(), "bcdlight")
        for _, call in ipairs{
            function() stream:Write(full, 1, 4) end, function() stream:Write(full, -1, 2) end,
            function() stream:Write(full, 0, -1) end, function() stream:Write(null, 0, 1) end,
            function() stream:Write(Vec3(1), 0, 1) end, function() stream:Write("text", 0, 1) end,
            function() CreateStaticBuffer(full, 5) end, function() CreateStaticBuffer(null, 5) end,
            function() CreateStaticBuffer(light, -5) end } do
            assert(not pcall(call))
        end
        local buffer = CreateStaticBuffer(full, 4)
        full = nil
        collectgarbage() collectgarbage()
        same(buffer:PeekString(0), "abcd")
    )"),
              "");
}

TEST_F(FileScriptTest, WhatScriptsLeftOpenIsWrittenAtTheEnd)
{
    EXPECT_EQ(Run(R"(
        file = WriteFile("a.txt")
        file:WriteString("text", false)
        archive = CreatePackage("a.zip")
        archive:AddFile("b.txt", CreateBuffer(4))
    )"),
              "");
    // The stream and the package are globals, so they are still open here. Closing the virtual
    // machine lets go of them, and both must be on disk before the checks read them.
    Core::CloseVirtualMachine();
    EXPECT_EQ(Get("a.txt"), "text");
    EXPECT_EQ(LoadPackage(u"a.zip")->FileSize(u"b.txt"), 4);
}

TEST_F(FileScriptTest, ScriptsCannotReadRestrictedPackages)
{
    {
        const auto package = CreatePackage(u"a.zip");
        package->SetPassword(u"secret");
        // "[1]" is both plain text and a list with one entry, so a refused `LoadTable`, with
        // length 0, differs from a successful one.
        for (const char16_t* name : { u"text", u"list.json" }) package->AddFile(name, MakeBuffer("[1]"));
    }
    // While the package is loaded, its files are also found by plain paths such as "text". After
    // `Restrict` each attempt gives its empty result, nil, "", 0 or false, and setting an empty
    // password does not open it again.
    EXPECT_EQ(Run(R"(
        package = LoadPackage("a.zip")
        package:SetPassword("secret")
        same(package:GetFileName(0), "text") same(package:CountFiles(), 2) same(#package:LoadDir(""), 2)
        same(LoadString("text"), "[1]") same(package:ReadFile("text"):ReadString(), "[1]")
        same(Package(package), package) same(Package(CreateBuffer()), nil)
        package:Restrict()
        package:SetPassword("")
        same(ReadFile("text"), nil) same(LoadBuffer("text"), nil) same(LoadString("text"), "")
        same(#LoadTable("list.json"), 0) same(CopyFile("text", "copy"), false)
        same(package:ReadFile("text"), nil) same(package:ExtractFile("text", "copy"), false)
        same(PackageClass.new():CountFiles(), 0) same(PackageClass.new():AddFile("a", CreateBuffer(1)), -1)
    )"),
              "");
    EXPECT_EQ(LoadString(u"text"), "[1]") << "the engine may";
    EXPECT_EQ(Run("package = nil collectgarbage()"), "");
    // The refused `CopyFile` and `ExtractFile` must not leave even an empty "copy".
    EXPECT_EQ(List(), std::vector<std::string>{ "a.zip" });
}

TEST_F(FileScriptTest, PathsAndFiles)
{
    // `x/y` needs the second argument because `x` does not exist yet, and `x` cannot be deleted
    // later because it holds `y`. A boolean given as a program's argument arrives as "True".
    EXPECT_EQ(Run(R"(
        assert(CreateFile("caf\u{E9}.txt"))
        same(FileType("caf\u{E9}.txt"), 1) same(FileType("none"), 0) same(FileType("."), 2)
        same(RealPath("caf\u{E9}.txt"), CurrentDir() .. "/caf\u{E9}.txt")
        same(RelativePath(RealPath("a")), "a") same(RelativePath(RealPath("a"), ""), "a")
        same(ExtractDir("a\\b/c"), "a/b") same(ExtractExt("a.b"), "b") same(StripAll("x/a.b"), "a")
        same(CreateDir("x/y"), false) same(CreateDir("x/y", true), true)
        same(#LoadDir("."), 2) same(LoadDir(".")[2], "x")
        same(GetPath(1.4), GetPath(PATH_DOCUMENTS))
        same(DeleteDir("x"), false)
        same(FileSize("caf\u{E9}.txt"), 0)
        assert(RunFile("touch", "started")) assert(RunFile("touch", true))
    )"),
              "");
    // `RunFile` does not wait for the program, so each file gets up to 500 times 10 ms, five
    // seconds, to appear.
    for (const char* name : { "started", "True" })
        for (int i = 0; i < 500 && !std::filesystem::exists(name); ++i) Sleep(10);
    EXPECT_TRUE(std::filesystem::exists("True"));
    EXPECT_NE(Run("FileType({})"), "");
}

TEST_F(FileScriptTest, ProgramServices)
{
    PrintLog log;
    // Numbers print with six digits, so 1234567.891 becomes 1.23457e+06. `Command` gives the exit
    // code, 2, and puts the output into the stream, which must be rewound before reading. `cat`
    // ends only when its input ends, so `Wait` would hang if `writestream` were not closed first.
    EXPECT_EQ(Run(R"(
        Print(nil) Print(true) Print("text") Print("text", false) Print(0.1) Print(1234567.891, true) Print(Vec3(1, 2, 3))
        Assert(true, "no") Assert(CreateBuffer(1), "no")
        same(ParseTable('[5, {"a": true}]')[2].a, true) same(#ParseTable("x"), 0)
        assert(SaveTable({ a = { 1, 2 } }, "a.json")) same(LoadTable("a.json").a[2], 2)
        same(LoadTable(ReadFile("a.json")).a[1], 1)
        same(#Uuid(), 36) same(WChr(233), "\u{E9}")
        assert(GetMemoryUsage() > 0 and GetMemoryUsage(1) > 0)
        local start = Millisecs() Sleep(10) assert(CurrentTime() - start >= 9)
        local output = CreateBufferStream()
        same(Command("echo out; exit 2", output), 2)
        output:Seek(0) same(output:ReadLine(), "out")

        local process = CreateProcess("cat")
        process.writestream:WriteLine("hello") process.writestream:Close()
        same(process.readstream:ReadLine(), "hello") same(process:Wait(), 0) same(process:GetStatus(), PROCESS_FINISHED)
        same(ProcessClass.new():GetStatus(), PROCESS_FINISHED) same(ProcessClass.new().readstream, nil)
    )"),
              "");
    EXPECT_EQ(log.GetLines(),
              (std::vector<std::string>{ "nil", "true", "text", "text", "0.1", "1.23457e+06", "1, 2, 3" }));
    log.Clear();
    EXPECT_EQ(Run(R"(
        Print(iVec2(5, 6)) Print(dVec2(0.5, 2)) Print(Quat(0, 0, 0, 1))
        for _, value in ipairs({ CreateBuffer(1), { 1, 2 }, print, LoadDir("."), ParseTable("{}") }) do
            Print(value)
        end
    )"),
              "");
    // Values without a text of their own show a kind and an address that may differ from run to
    // run, so only the beginnings are compared.
    EXPECT_THAT(log.GetLines(),
                testing::ElementsAre("5, 6", "0.5, 2", "0, 0, 0, 1", testing::StartsWith("BufferClass"),
                                     testing::StartsWith("table: 0x"), testing::StartsWith("function"),
                                     testing::StartsWith("list: 0x"), testing::StartsWith("table: 0x")));
    EXPECT_NE(Run("Assert(nil, 'missing thing')"), "");
    EXPECT_THAT(log.GetLines(), testing::Contains("missing thing"));
}

TEST_F(FileScriptTest, DialogsFillInWhatIsLeftOut)
{
    const std::filesystem::path log = std::filesystem::path(getenv("STAND_IN")) / "zenity.log";
    std::filesystem::remove(log);
    // The 2 picks filter B, which is then listed first: scripts count filters from 1, C++ from 0.
    // `Notify` must fail because a number is no boolean.
    EXPECT_EQ(Run(R"(
        same(RequestFile("Open", "", "A:*.a;B:*.b", 2), "")
        same(Confirm("Sure?"), true) same(Proceed("Sure?", "Title", true), 1)
        assert(not pcall(Notify, "text", "title", 1))
    )"),
              "");
    EXPECT_EQ(Get(log), "--file-selection\n--title=Open\n--file-filter=B | *.b\n--file-filter=A | *.a\n\n"
                        "--question\n--title=\n--text=Sure?\n--no-markup\n--ok-label=OK\n--cancel-label=Cancel\n\n"
                        "--question\n--title=Title\n--text=Sure?\n--no-markup\n--ok-label=Yes\n--cancel-label=Cancel\n"
                        "--extra-button=No\n--icon-name=dialog-warning\n\n");
}

}
