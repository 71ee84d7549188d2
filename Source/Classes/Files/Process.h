#pragma once

#include "Core/Weight.h"
#include "Files/Stream.h"

#include <vector>

namespace Corvane
{

namespace Platform
{
class ChildProcess;
class FolderWatcher;
}

/// Runs a line of shell and gives its exit code: 128 + signal when it was killed, -1 when it could not start. What it
/// prints goes to the output stream. For scripts: the program itself uses `RunProgram`.
int Command(const WString& command, const std::shared_ptr<Stream>& output = nullptr);

/// The same for a program and its arguments, which reach it as they are. A name without a slash is looked up on PATH
/// alone, never in the current folder.
int RunProgram(const std::vector<WString>& arguments, const std::shared_ptr<Stream>& output = nullptr);
bool StartProgram(const std::vector<WString>& arguments); ///< does not wait

/// Blanks separate, double quotes group, \" is a quote.
std::vector<WString> SplitArguments(const WString& text);

/// Starts a program, or opens a file or web address with the program that the desktop has for it. Does not wait.
bool RunFile(const WString& path, const WString& parameters = WString());
bool RunFile(const WString& path, const std::vector<WString>& arguments);

/// Shows the folder of a file, with the file selected. A path that ends with a slash is opened itself.
bool OpenDir(const WString& path);

enum ProcessStatus : int32_t
{
    PROCESS_RUNNING = 0,
    PROCESS_FINISHED = 1,
};

/// One pipe of a child process. Reads wait for bytes; `GetSize` counts what has arrived so far.
class PipeStream : public BufferStream
{
public:
    ~PipeStream() override;

    uint64_t GetSize() override;
    bool Eof() override; ///< waits until a byte has arrived or the process has closed the pipe
    void Close() override;
    uint64_t Read(void* destination, uint64_t size) override;
    uint64_t Write(const void* source, uint64_t size) override; ///< 0 once the process has ended
    using Stream::Write;

protected:
    std::string_view Peek() override;

private:
    friend class Process;
    friend std::shared_ptr<class Process> CreateProcess(const WString& path, const WString& arguments);

    bool Receive(uint64_t size);

    std::shared_ptr<Platform::ChildProcess> child;
    Core::Weight handle{ Core::Resource::HANDLES, 1 };
    int channel = 0;
};

/// A program that runs beside this one, connected by pipes.
///
///     auto process = CreateProcess(u"sort", u"-r");
///     process->writestream->WriteLine("one");
///     process->writestream->Close();
///     while (!process->readstream->Eof()) Print(process->readstream->ReadLine());
///
/// The process and its streams belong to one thread at a time. Dropping the object only closes the pipes.
class Process : public Object
{
public:
    virtual ProcessStatus GetStatus();
    virtual int Wait();  ///< the exit code
    virtual int Close(); ///< closes its input, then asks it to end, then ends it

    void ListHoldings(Holdings& holdings) const override;
    static void BindClass(lua_State* L);

    std::shared_ptr<PipeStream> readstream;  // its output
    std::shared_ptr<PipeStream> writestream; // its input
    std::shared_ptr<PipeStream> errorstream; // its errors

private:
    friend std::shared_ptr<Process> CreateProcess(const WString& path, const WString& arguments);

    std::shared_ptr<Platform::ChildProcess> child;
};

/// Empty when the program cannot be started.
std::shared_ptr<Process> CreateProcess(const WString& path, const WString& arguments = WString());

/// Tells what happens in a folder: emits `EVENT_FILECREATE`, `EVENT_FILEDELETE` and `EVENT_FILECHANGE` with itself as
/// the source and the full path as the text, for as long as it lives. Listeners run on the main thread, within the next
/// `WaitEvent` or `PeekEvent`.
class FileSystemWatcher : public Object
{
public:
    FileSystemWatcher();
    ~FileSystemWatcher() override;

    static void BindClass(lua_State* L);

private:
    friend std::shared_ptr<FileSystemWatcher> CreateFileSystemWatcher(const WString& path, bool watchsubfolders);

    std::unique_ptr<Platform::FolderWatcher> watcher;
    Core::Weight handle{ Core::Resource::HANDLES, 8 }; // a user may have only about a hundred
};

/// Empty unless the path is a folder.
std::shared_ptr<FileSystemWatcher> CreateFileSystemWatcher(const WString& path, bool watchsubfolders = true);

}
