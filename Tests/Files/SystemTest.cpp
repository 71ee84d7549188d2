#include "Core/GameEngine.h"
#include "Core/Timer.h"
#include "Files/Dialogs.h"
#include "Files/Process.h"
#include "Folder.h"
#include "Platform/Desktop.h"

#include "Tests/Support/PrintLog.h"
#include "Tests/Support/Script.h"

#include <csignal>
#include <thread>

#include <sys/wait.h>
#include <unistd.h>

namespace Corvane
{

/// Answers of the desktop's dialogs, given by a stand-in that notes how it was called.
class DialogTest : public FolderTest
{
protected:
    // The log of an earlier test would be taken for this one's. The answer is removed at the end,
    // so that the next test meets the default one.
    DialogTest() { std::filesystem::remove(log); }
    ~DialogTest() override { std::filesystem::remove(answer); }

    const std::filesystem::path standin = getenv("STAND_IN"), log = standin / "zenity.log",
                                answer = standin / "zenity.sh";

    std::string TakeLog()
    {
        const std::string text = Get(log);
        std::filesystem::remove(log);
        return text;
    }
};

TEST_F(DialogTest, BoxesAskAndUnderstand)
{
    // Backslashes, markup, an option-like word, a euro sign, a line break and a shell command must
    // all arrive as plain text in a single argument.
    const WString text = u"C:\\new <b> -x \u20AC\n$(id)";
    const std::string shown = "--text=C:\\new <b> -x \xE2\x82\xAC\n$(id)\n--no-markup\n";

    Notify(text, u"Title");
    EXPECT_EQ(TakeLog(), "--info\n--title=Title\n" + shown + "\n");
    Notify(text, u"Title", true);
    EXPECT_EQ(TakeLog(), "--warning\n--title=Title\n" + shown + "\n");
    // The euro sign takes three bytes in UTF-8, so this is 300,000 bytes, more than the 128 KiB
    // Linux allows for one argument. The cut has to fall between characters.
    Notify(std::u16string(100'000, u'\u20AC'));
    EXPECT_THAT(TakeLog(), testing::HasSubstr("\u20AC...\n")) << "too long for an argument";
    EXPECT_TRUE(Confirm(text));
    EXPECT_EQ(TakeLog(), "--question\n--title=\n" + shown + "--ok-label=OK\n--cancel-label=Cancel\n\n");
    EXPECT_EQ(Proceed(text), 1);
    EXPECT_EQ(TakeLog(),
              "--question\n--title=\n" + shown + "--ok-label=Yes\n--cancel-label=Cancel\n--extra-button=No\n\n");

    Put(answer, "exit 1");
    EXPECT_FALSE(Confirm(text));
    EXPECT_EQ(Proceed(text), 0);
    // Zenity's extra button ends with the same code 1 as Cancel; only the printed label tells them
    // apart, so No gives -1 and Cancel 0.
    Put(answer, "echo No; exit 1");
    EXPECT_EQ(Proceed(text), -1);
    Put(answer, "exit 5");
    EXPECT_EQ(Proceed(text), 0);
}

TEST_F(DialogTest, FilesAreChosen)
{
    Put(answer, "echo '/a/b c.png'");
    const std::string here = folder.string();
    EXPECT_EQ(RequestFile(), u"/a/b c.png");
    EXPECT_EQ(TakeLog(), "--file-selection\n--title=Open File\n--file-filter=All Files | *\n\n");
    // The 2 counts from 0 and picks Text, which moves to the front. A bare ending such as "png"
    // becomes "*.png", while a pattern stays as it is.
    EXPECT_EQ(RequestFile(u"Save", u"x.png", u"Images:png,*.j?g;All Files:*;Text:*.txt", 2, true), u"/a/b c.png");
    EXPECT_EQ(TakeLog(), "--file-selection\n--title=Save\n--filename=" + here +
                             "/x.png\n--save\n--confirm-overwrite\n--file-filter=Text | *.txt\n"
                             "--file-filter=Images | *.png *.j?g\n--file-filter=All Files | *\n\n");
    EXPECT_EQ(RequestDir(u"Open Folder", u"."), u"/a/b c.png");
    EXPECT_EQ(TakeLog(), "--file-selection\n--title=Open Folder\n--filename=" + here + "/\n--directory\n\n");
    Put(answer, "exit 1");
    EXPECT_EQ(RequestFile(), u"");
    EXPECT_EQ(RequestDir(), u"");
}

/// The dialog asks about files in the very spelling only, but paths lead to the others, too.
TEST_F(DialogTest, NoFileInAnotherLetterCaseIsReplacedUnasked)
{
    Put("Maps/cave.map", "mine");
    const auto choose = [&](const std::string& name, int confirm, bool save = true)
    {
        // The answer depends on the first argument: a question ends with the code `confirm`, where
        // 1 refuses, and a file dialog prints the path.
        Put(answer, "case $1 in --question) exit " + std::to_string(confirm) + ";; esac\necho '" +
                        (folder / "Maps" / name).string() + "'");
        const WString path = RequestFile(u"Save", u"", u"Maps:map", 0, save);
        const bool asked = TakeLog().find("--question") != std::string::npos;
        return std::pair(std::string(StripDir(path).ToUtf8()), asked);
    };
    EXPECT_EQ(choose("Cave.map", 1), std::pair(std::string(), true));
    EXPECT_EQ(choose("Cave.map", 0), std::pair(std::string("Cave.map"), true));
    EXPECT_EQ(choose("cave.map", 1), std::pair(std::string("cave.map"), false));
    EXPECT_EQ(choose("New.map", 1), std::pair(std::string("New.map"), false));
    EXPECT_EQ(choose("Cave.map", 1, false), std::pair(std::string("Cave.map"), false));
}

TEST_F(DialogTest, WindowsGoOnWhileABoxIsOpen)
{
    static int calls;
    calls = 0;
    SetDialogHook([] { ++calls; });
    Put(answer, "sleep 0.2");
    EXPECT_TRUE(Confirm(u"wait"));
    // The box is open for 0.2 seconds, so five calls mean one about every 40 ms. For a box opened
    // by a worker thread the hook must not run at all.
    EXPECT_GE(calls, 5);
    calls = 0;
    std::thread([] { Confirm(u"from a worker"); }).join();
    EXPECT_EQ(calls, 0);
    SetDialogHook(nullptr);
}

TEST_F(DialogTest, WithoutADesktopNobodyAnswers)
{
    const std::string path = getenv("PATH");
    // With the empty test folder as the only search path, no dialog program is found. `path` is a
    // copy because `setenv` may overwrite what `getenv` returned.
    setenv("PATH", folder.c_str(), 1);
    testing::internal::CaptureStderr();
    Notify(u"to the errors");
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "to the errors\n");
    EXPECT_FALSE(Confirm(u"?"));
    EXPECT_EQ(Proceed(u"?"), 0);
    EXPECT_EQ(RequestFile(), u"");
    setenv("PATH", path.c_str(), 1);
}

TEST(PrintTest, EveryKindOfValueIsALine)
{
    const PrintLog log;
    Print(u"wide \u20AC");
    // A pointer converts to `bool` more readily than to a class, so without an overload for narrow
    // text this could print "true".
    Print("narrow \xE2\x82\xAC");
    Print(String("text"));
    Print(std::string("text"));
    Print(true);
    Print(-5);
    Print(0.5f);
    Print(0.25);
    EXPECT_EQ(log.GetLines(), (std::vector<std::string>{ "wide \xE2\x82\xAC", "narrow \xE2\x82\xAC", "text", "text",
                                                         "true", "-5", "0.5", "0.25" }));
}

/// Runs in a process of its own and gives what that printed and its exit code.
static std::pair<std::string, int> RunApart(void (*function)())
{
    int pipe[2];
    EXPECT_EQ(::pipe(pipe), 0);
    Print(u"", false); // makes the engine here: the child must not start threads that fork would lose
    // Text still in the buffer would be copied by `fork` and could come out twice.
    fflush(stdout);
    const pid_t child = fork();
    if (child == 0)
    {
        dup2(pipe[1], STDOUT_FILENO);
        close(pipe[0]);
        close(pipe[1]);
        function();
        _exit(99);
    }
    // Reading ends only when every writing end is closed, the parent's included. It comes before
    // `waitpid`, since a child that fills the pipe would wait for a reader forever.
    close(pipe[1]);
    std::string text;
    char piece[1000];
    for (ssize_t count; (count = read(pipe[0], piece, sizeof piece)) > 0;) text.append(piece, count);
    close(pipe[0]);
    int status = 0;
    waitpid(child, &status, 0);
    return { text, WIFEXITED(status) ? WEXITSTATUS(status) : -1 };
}

TEST_F(DialogTest, ClosesWithAKilledProgram)
{
    // The box would last 50 times 0.05, 2.5 seconds, and then write to the errors, which go into
    // the pipe here. The hook kills the program once the file "open" shows that the box is
    // running; empty output means that the box went with it.
    Put(answer, "touch open; for i in {1..50}; do sleep 0.05; done; echo 'still there' >&2");
    const auto closed = RunApart(
        []
        {
            dup2(STDOUT_FILENO, STDERR_FILENO);
            SetDialogHook([] { FileType(u"open") == 1 ? raise(SIGKILL) : 0; });
            Notify(u"wait");
        });
    EXPECT_EQ(closed.first, "");
}

TEST(PrintTest, ListenersSeeEachTextOnce)
{
    const auto [text, code] = RunApart(
        []
        {
            ListenEvent(
                EVENT_PRINT, nullptr,
                [](const Event& event, std::shared_ptr<Object>)
                {
                    // Printing inside the listener is not sent to it again, or "(first)" would be
                    // wrapped without end. Returning false holds back "second".
                    if (event.text != u"second") Print(u"(" + event.text + u")");
                    return event.text != u"second";
                },
                nullptr);
            Print(u"first", false);
            Print(u"second");
            Print(u"third");
            EndProcess(0);
        });
    EXPECT_EQ(text, "(first)\nfirst(third)\nthird\n");
    EXPECT_EQ(code, 0);
}

TEST(PrintTest, LinesOutliveTheProcess)
{
    void (*const ends[])() = {
        []
        {
            Print(u"Error: it fails");
            raise(SIGKILL);
        },
        []
        {
            Platform::BufferOutput(); // a process that was forked has only the thread that forked it
            Sleep(1000);
            raise(SIGKILL);
        },
        [] { std::terminate(); },
    };
    for (const auto end : ends)
    {
        // A function pointer cannot carry captures, so the current end reaches the child through a
        // static variable.
        static void (*last)();
        last = end;
        const auto [text, code] = RunApart(
            []
            {
                Print(u"first");
                last();
            });
        // Each end is a signal, hence the -1, and "first" must be out by then; more text may
        // follow it.
        EXPECT_TRUE(text.starts_with("first\n"));
        EXPECT_EQ(code, -1);
    }
}

TEST(RuntimeErrorTest, AListenerThatStopsItEndsTheProcess)
{
    const auto [text, code] = RunApart(
        []
        {
            ListenEvent(
                EVENT_ERROR, nullptr,
                [](const Event& event, std::shared_ptr<Object>)
                {
                    Print(u"seen: " + event.text);
                    return false;
                },
                nullptr);
            for (int i = 0; i < 1000; ++i) Print(i);
            RuntimeError(u"broken");
        });
    EXPECT_TRUE(text.ends_with("998\n999\nseen: broken\n"))
        << text.substr(text.size() - std::min<size_t>(50, text.size()));
    EXPECT_EQ(code, 1);
}

class RuntimeErrorThrows : public DialogTest
{
};

TEST_F(RuntimeErrorThrows, AfterItWasPrintedAndShown)
{
    const PrintLog log;
    EXPECT_ERROR(RuntimeError(u"caf\u00E9"), "caf\xC3\xA9");
    EXPECT_EQ(log.GetLines(), std::vector<std::string>{ "caf\xC3\xA9" });
    EXPECT_EQ(TakeLog(), "--warning\n--title=Runtime Error\n--text=caf\xC3\xA9\n--no-markup\n\n");
    std::thread([] { EXPECT_ERROR(RuntimeError(u"from a worker"), "from a worker"); }).join();
    TakeLog();

    for (const std::string script :
         { "\\n\\nRuntimeError([[lost]])", "coroutine.wrap(function()\\n\\nRuntimeError([[lost]]) end\\n)()",
           "coroutine.resume(coroutine.create(function()\\n\\nRuntimeError([[lost]]) end\\n))" })
    {
        EXPECT_FALSE(RunLua("load('" + script + "', '/home/ada/start.lua')()"));
        EXPECT_THAT(TakeLog(), testing::HasSubstr("\n/home/ada/start.lua:3\n")) << "the place: " << script;
    }
    for (const std::string call :
         { "ListenEvent(7206, nil, Fail) EmitEvent(7206)",
           "local world = CreateWorld() local pivot = CreatePivot(world) pivot:AddComponent({ Update = Fail }) "
           "world:Update()" })
    {
        RunLua("load('\\nlocal function Fail() error() end\\n" + call + "', '/home/ada/start.lua')()");
        EXPECT_THAT(TakeLog(), testing::HasSubstr("\n/home/ada/start.lua:2\n")) << "not where it was called: " << call;
    }

    // A listener that fails itself must not be called for its own error.
    const auto listening = std::make_shared<Object>();
    ListenEvent(
        EVENT_ERROR, nullptr, [](const Event&, std::shared_ptr<Object>) -> bool { RuntimeError(u"in the listener"); },
        listening);
    // The listener's error replaces the outer one; calling the listener again for it would never
    // end.
    EXPECT_ERROR(RuntimeError(u"outer"), "in the listener");
}

TEST(SystemTest, SmallServices)
{
    const String id = Uuid();
    EXPECT_THAT(id, testing::MatchesRegex("[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}"));
    EXPECT_NE(Uuid(), id);
    // Only the lower 16 bits count: 0x120AC becomes 0x20AC, the euro sign.
    EXPECT_EQ(WChr(0x120AC), u"\u20AC");

    const uint64_t before = Millisecs();
    Sleep(20);
    EXPECT_GE(Millisecs() - before, 19u);
    EXPECT_NEAR(PreciseMillisecs(), Millisecs(), 2);

    const uint64_t memory = GetMemoryUsage();
    const auto buffer = CreateUnfilledBuffer(50 << 20);
    // Writing the bytes makes the system back them with real memory, which merely reserving them
    // need not do. Asking for 45 of the 50 MiB leaves room for other changes.
    buffer->Clear();
    EXPECT_GT(GetMemoryUsage(), memory + (45 << 20));
}

}
