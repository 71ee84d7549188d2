#include "Core/Event.h"
#include "Core/GameEngine.h"
#include "Files/Process.h"
#include "Folder.h"

#include <deque>
#include <thread>

#include <sys/wait.h>

namespace Corvane
{

namespace fs = std::filesystem;
using namespace std::chrono_literals;

/// Waits for something that another process or thread is about to do.
static bool Await(const std::function<bool()>& happened)
{
    for (int i = 0; i < 500; ++i)
    {
        if (happened()) return true;
        std::this_thread::sleep_for(10ms);
    }
    return false;
}

class ProcessTest : public FolderTest
{
protected:
    /// Makes a script that can be run like a program.
    static void PutProgram(const std::string& path, const std::string& code)
    {
        Put(path, "#!/bin/sh\n" + code);
        fs::permissions(path, fs::perms::owner_all);
    }
};

TEST_F(ProcessTest, ArgumentsAreSplitAtBlanks)
{
    const std::pair<const char16_t*, std::vector<WString>> cases[] = {
        { u"", {} },
        { u"  a  b\t", { u"a", u"b" } },
        { u"-g \"a b\":5 \"\"", { u"-g", u"a b:5", u"" } },
        { u"say \\\"hi\\\" C:\\dir\\", { u"say", u"\"hi\"", u"C:\\dir\\" } },
        { u"\"open end", { u"open end" } },
    };
    for (const auto& [text, expected] : cases) EXPECT_EQ(SplitArguments(text), expected) << WString(text).ToUtf8();
}

TEST_F(ProcessTest, ArgumentsReachAProgramUnchanged)
{
    const std::vector<WString> hostile{
        u"$(touch x)", u"`id`", u"a b", u"\"q\" 'q'", u"-rf", u"", u"*", u"caf\u00E9\n;"
    };
    std::vector<WString> call{ u"printf", u"%s|" };
    call.insert(call.end(), hostile.begin(), hostile.end());
    const auto output = CreateBufferStream();
    EXPECT_EQ(RunProgram(call, output), 0);
    WString expected;
    for (const WString& argument : hostile) expected += argument + u"|";
    EXPECT_EQ(WString(ToText(output->data)), expected);
    EXPECT_TRUE(List().empty());
}

TEST_F(ProcessTest, ExitCodesTellTheEnd)
{
    const auto output = CreateBufferStream();
    EXPECT_EQ(Command(u"echo one; echo two >&2; exit 3", output), 3);
    EXPECT_EQ(ToText(output->data), "one\n");
    EXPECT_EQ(Command(u"kill -9 $$"), 128 + 9);
    EXPECT_EQ(RunProgram({ u"no-such-program" }), -1);
    EXPECT_EQ(RunProgram({}), -1);
    EXPECT_EQ(Command(u"sleep 30 & echo started", output), 0) << "what goes on behind is not waited for";
}

TEST_F(ProcessTest, BothSidesMayTalkAtOnce)
{
    const auto process = CreateProcess(u"sh", u"-c \"tee /dev/stderr\"");
    ASSERT_TRUE(process);
    std::string text;
    while (text.size() < 1 << 20) text += "line " + std::to_string(text.size()) + "\n";
    EXPECT_EQ(process->writestream->Write(text.data(), text.size()), text.size());
    EXPECT_EQ(process->GetStatus(), PROCESS_RUNNING);
    process->writestream->Close();
    EXPECT_EQ(process->readstream->ReadLine(), "line 0");
    std::string rest(text.size() - 7, 0);
    process->readstream->Read(rest.data(), rest.size());
    EXPECT_TRUE(rest == text.substr(7));
    EXPECT_TRUE(process->readstream->Eof());
    EXPECT_EQ(process->Wait(), 0);
    EXPECT_EQ(process->GetStatus(), PROCESS_FINISHED);
    EXPECT_EQ(process->errorstream->GetSize(), text.size());
    EXPECT_ERROR(process->readstream->ReadByte(), "End of file reached");
}

TEST_F(ProcessTest, WritingToAnEndedProgramIsHarmless)
{
    const auto process = CreateProcess(u"true");
    process->Wait();
    EXPECT_EQ(process->writestream->Write("text", 4), 0u);
    EXPECT_ERROR(process->readstream->WriteByte(1), "Stream has no write permission.");
    EXPECT_FALSE(CreateProcess(u"no-such-program"));
    EXPECT_TRUE(CreateProcess(u"cat")->writestream->Eof()) << "nothing ever comes out of an input";
    EXPECT_EQ(Process().Close(), 0);
}

TEST_F(ProcessTest, ClosingIsPatientThenFirm)
{
    EXPECT_EQ(CreateProcess(u"cat")->Close(), 0) << "ends by itself when its input ends";
    PutProgram("stubborn", "trap '' TERM\nwhile true; do sleep 0.05; done");
    std::thread deaf([] { EXPECT_EQ(CreateProcess(u"sleep", u"30")->Close(), 128 + SIGTERM); });
    EXPECT_EQ(CreateProcess(u"./stubborn")->Close(), 128 + SIGKILL);
    deaf.join();
}

TEST_F(ProcessTest, DroppedProgramsGoOnAndLeaveNoZombie)
{
    auto process = CreateProcess(u"sh", u"-c \"sleep 0.1; echo done > late\"");
    process = nullptr;
    EXPECT_TRUE(Await([] { return Get("late") == "done\n"; }));
    EXPECT_TRUE(Await([] { return waitpid(-1, nullptr, WNOHANG) < 0; })) << "somebody else has taken its code";
}

TEST_F(ProcessTest, FilesRunOrOpen)
{
    const fs::path log = fs::path(getenv("STAND_IN")) / "xdg-open.log";
    fs::remove(log);
    PutProgram("Tools/tool", "pwd > out; printf '%s|' \"$@\" >> out");
    EXPECT_TRUE(RunFile(u"tools/TOOL", u"a \"b c\""));
    EXPECT_TRUE(Await([&] { return Get("Tools/out") == (folder / "Tools").string() + "\na|b c|"; }))
        << Get("Tools/out");
    EXPECT_TRUE(RunFile(u"touch", std::vector<WString>{ u"from path" }));
    EXPECT_TRUE(Await([] { return fs::exists("from path"); }));

    Put("text.txt", "");
    fs::permissions("text.txt", fs::perms::owner_all); // as on a disk that knows no rights
    EXPECT_TRUE(RunFile(u"text.txt"));
    EXPECT_TRUE(RunFile(u"https://host/a?b=c"));
    EXPECT_TRUE(OpenDir(u"Tools/"));
    EXPECT_TRUE(OpenDir(u"Tools/tool"));
    EXPECT_FALSE(RunFile(u"missing.txt"));
    EXPECT_FALSE(OpenDir(u"missing"));
    const auto opened = [&](const std::string& what) { return Get(log).find(what + "\n") != std::string::npos; };
    for (const std::string& what :
         { (folder / "text.txt").string(), std::string("https://host/a?b=c"), (folder / "Tools").string() })
        EXPECT_TRUE(Await([&] { return opened(what); })) << what;
}

TEST_F(ProcessTest, ArgumentsCountFromTheCurrentFolder)
{
    Put("text", "here");
    PutProgram("Tools/show", "cat \"$1\"");
    for (const char* program : { "cat", "/bin/cat", "Tools/show" })
        EXPECT_EQ(CreateProcess(program, u"text")->readstream->ReadLine(), "here") << program;
}

TEST_F(ProcessTest, OnlyScriptsRunWhatLiesAbout)
{
    const std::string path = getenv("PATH");
    for (const char* program : { "sh", "xdg-open", "tool" }) PutProgram(program, "touch \"$0.ran\"; exit 7");
    PutProgram("bin/helper", "exit 7");
    for (const char* start : { "", ":", ".:", "./:" })
    {
        setenv("PATH", (start + path + ":bin:.:").c_str(), 1);
        EXPECT_EQ(Command(u"true"), 0);
        EXPECT_EQ(RunProgram({ u"tool" }), -1);
        EXPECT_FALSE(StartProgram({ u"tool" }));
        EXPECT_TRUE(RunFile(u"https://host/"));
        for (const char* named : { "tool", "helper", "./tool" }) EXPECT_EQ(CreateProcess(named)->Wait(), 7) << named;
    }
    setenv("PATH", path.c_str(), 1);
    std::this_thread::sleep_for(100ms);
    EXPECT_FALSE(fs::exists("sh.ran") || fs::exists("xdg-open.ran"));
}

class WatcherTest : public FolderTest
{
protected:
    /// The events since the last call, as "create a", each name below the test's folder.
    std::vector<std::string> Collect(size_t count)
    {
        std::vector<std::string> lines;
        Await(
            [&]
            {
                while (PeekEvent())
                {
                    const Event event = WaitEvent();
                    const char* kind = event.id == EVENT_FILECREATE   ? "create "
                                       : event.id == EVENT_FILEDELETE ? "delete "
                                       : event.id == EVENT_FILECHANGE ? "change "
                                                                      : nullptr;
                    if (kind) lines.push_back(kind + RelativePath(event.text, folder.string()).ToUtf8());
                }
                return lines.size() >= count;
            });
        return lines;
    }
};

TEST_F(WatcherTest, EveryKindOfChangeIsTold)
{
    using Lines = std::vector<std::string>;
    Put("old", "1");
    FlushEvents();
    auto watcher = CreateFileSystemWatcher(u".");
    ASSERT_TRUE(watcher);
    Put("new", "1");
    EXPECT_EQ(Collect(2), (Lines{ "create new", "change new" }));
    MakeBuffer("2")->Save(u"old");
    EXPECT_EQ(Collect(1), Lines{ "change old" }) << "a replaced file has changed; nobody sees the temporary one";
    fs::rename("new", "newer");
    EXPECT_EQ(Collect(2), (Lines{ "delete new", "create newer" }));
    fs::rename("newer", "old");
    EXPECT_EQ(Collect(2), (Lines{ "delete newer", "change old" }));
    fs::remove("old");
    EXPECT_EQ(Collect(1), Lines{ "delete old" });

    // What is put into a new folder before it can be watched is told all the same, once.
    Command(u"mkdir -p a/b; for i in 1 2 3 4 5 6 7 8 9; do ln -s x a/b/$i; done");
    Lines lines = Collect(11);
    std::sort(lines.begin(), lines.end());
    EXPECT_EQ(lines, (Lines{ "create a", "create a/b", "create a/b/1", "create a/b/2", "create a/b/3", "create a/b/4",
                             "create a/b/5", "create a/b/6", "create a/b/7", "create a/b/8", "create a/b/9" }));
    fs::rename("a", folder.string() + ".away");
    EXPECT_EQ(Collect(1), Lines{ "delete a" });
    Put(folder.string() + ".away/b/later", "");
    Put("last", "");
    EXPECT_EQ(Collect(2), (Lines{ "create last", "change last" }));
    fs::remove_all(folder.string() + ".away");

    watcher = nullptr;
    Put("unseen", "");
    std::this_thread::sleep_for(50ms);
    EXPECT_EQ(Collect(0), Lines{});
    EXPECT_FALSE(CreateFileSystemWatcher(u"last"));
    EXPECT_FALSE(CreateFileSystemWatcher(u"missing"));
}

TEST_F(WatcherTest, AFolderThatTakesThePlaceOfAnEmptyOneIsFollowed)
{
    fs::create_directory("empty");
    Put("full/one", "");
    FlushEvents();
    const auto watcher = CreateFileSystemWatcher(u".");
    fs::rename("full", "empty");
    EXPECT_EQ(Collect(3), (std::vector<std::string>{ "delete full", "change empty", "create empty/one" }));
    fs::remove("empty/one");
    EXPECT_EQ(Collect(1), std::vector<std::string>{ "delete empty/one" });
}

TEST_F(WatcherTest, AFolderIsFollowedIntoANewOne)
{
    Put("old/sub/one", "");
    FlushEvents();
    const auto watcher = CreateFileSystemWatcher(u".");
    fs::create_directory("new");
    fs::rename("old", "new/old");
    std::vector<std::string> lines = Collect(5);
    std::sort(lines.begin(), lines.end());
    EXPECT_EQ(lines, (std::vector<std::string>{ "create new", "create new/old", "create new/old/sub",
                                                "create new/old/sub/one", "delete old" }));
    fs::remove("new/old/sub/one");
    EXPECT_EQ(Collect(1), std::vector<std::string>{ "delete new/old/sub/one" });
}

TEST_F(WatcherTest, WhatGoesIntoANewFolderIsToldOnce)
{
    constexpr int COUNT = 300; // so that some come while the folder is listed
    std::vector<std::string> expected{ "create new" };
    for (int n = 0; n < COUNT; n++)
    {
        const std::string name = std::to_string(n);
        Put(name, "");
        expected.insert(expected.end(), { "create new/" + name, "delete " + name });
    }
    FlushEvents();
    const auto watcher = CreateFileSystemWatcher(u".");
    fs::create_directory("new");
    for (int n = 0; n < COUNT; n++) fs::rename(std::to_string(n), "new/" + std::to_string(n));
    std::vector<std::string> lines = Collect(expected.size());
    std::sort(lines.begin(), lines.end());
    std::sort(expected.begin(), expected.end());
    EXPECT_EQ(lines, expected);
}

TEST_F(WatcherTest, ListenersRunOnTheMainThread)
{
    FlushEvents();
    const auto watcher = CreateFileSystemWatcher(u".");
    std::thread::id caller;
    ListenEvent(EVENT_FILECREATE, watcher, [&] { caller = std::this_thread::get_id(); });
    Put("new", "1");
    EXPECT_EQ(Collect(2), (std::vector<std::string>{ "create new", "change new" }));
    EXPECT_EQ(caller, std::this_thread::get_id());
}

TEST_F(WatcherTest, SubfoldersCanBeLeftOut)
{
    fs::create_directory("sub");
    FlushEvents();
    const auto watcher = CreateFileSystemWatcher(u".", false);
    Put("sub/a", "");
    Put("b", "");
    EXPECT_EQ(Collect(2), (std::vector<std::string>{ "create b", "change b" }));
}

}
