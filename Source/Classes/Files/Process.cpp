#include "Files/Process.h"

#include "Core/Event.h"
#include "Files/Buffer.h"
#include "Files/Lookup.h"
#include "Files/Path.h"
#include "Files/System.h"
#include "Platform/Desktop.h"
#include "Platform/Process.h"

#include <mutex>
#include <optional>

namespace Corvane
{

using Platform::ChildProcess;
using Platform::ProgramCall;

namespace
{

std::vector<std::string> ToUtf8(const std::vector<WString>& arguments)
{
    std::vector<std::string> texts;
    for (const WString& argument : arguments) texts.push_back(argument.ToUtf8());
    return texts;
}

/// How a program is started: a name alone from PATH, a file in its own folder. Nothing when it is no program.
std::optional<ProgramCall> FindCall(const WString& path, const std::vector<WString>& arguments)
{
    ProgramCall call;
    const bool isname = path.find_first_of(u"/\\") == WString::npos;
    if (isname) call.file = Platform::FindProgram(path.ToUtf8(), Platform::RelativeFolders::SEARCH);
    if (!call.file.empty())
        call.arguments = { path.ToUtf8() };
    else
    {
        const std::string file = Core::GetDiskPath(path);
        if (Platform::FindProgram(file).empty()) return std::nullopt;
        call = { { file }, ExtractDir(file) };
    }
    for (const WString& argument : arguments) call.arguments.push_back(argument.ToUtf8());
    return call;
}

}

int Command(const WString& command, const std::shared_ptr<Stream>& output)
{
    static std::mutex mutex;
    const std::lock_guard guard(mutex);
    return RunProgram({ u"sh", u"-c", command }, output);
}

int RunProgram(const std::vector<WString>& arguments, const std::shared_ptr<Stream>& output)
{
    const ProgramCall call = { ToUtf8(arguments), "" };
    std::vector<ChildProcess::Channel> channels;
    if (output) channels.push_back(ChildProcess::OUTPUT);
    const auto child = ChildProcess::Start(call, channels);
    if (!child) return -1;
    const int code = child->Wait();
    if (output) output->WriteString(child->arrived[ChildProcess::OUTPUT], false);
    return code;
}

bool StartProgram(const std::vector<WString>& arguments)
{
    return Platform::StartProgram({ ToUtf8(arguments), "" });
}

std::vector<WString> SplitArguments(const WString& text)
{
    std::vector<WString> arguments;
    bool quoted = false, open = false; // open: an argument has begun, if only with an empty pair of quotes
    for (size_t i = 0; i < text.size(); ++i)
    {
        char16_t unit = text[i];
        const bool escaped = unit == u'\\' && i + 1 < text.size() && text[i + 1] == u'"';
        if (escaped)
            unit = text[++i];
        else if (unit == u'"')
            quoted = !quoted;
        const bool blank = !quoted && (unit == u' ' || unit == u'\t' || unit == u'\n');
        if (!blank && !open) arguments.emplace_back();
        open = !blank;
        if (open && (escaped || unit != u'"')) arguments.back().push_back(unit);
    }
    return arguments;
}

bool RunFile(const WString& path, const WString& parameters)
{
    return RunFile(path, SplitArguments(parameters));
}

bool RunFile(const WString& path, const std::vector<WString>& arguments)
{
    if (IsUrl(path)) return Platform::OpenWithDesktop(path.ToUtf8());
    const auto call = FindCall(path, arguments);
    if (call && Platform::StartProgram(*call)) return true;
    const std::string file = Core::GetDiskPath(path);
    return Platform::GetFileInfo(file) && Platform::OpenWithDesktop(file);
}

bool OpenDir(const WString& path)
{
    const std::string item = Core::GetDiskPath(path);
    const Platform::FileInfo info = Platform::GetFileInfo(item);
    if (!info) return false;
    if (path.ends_with(u'/') || path.ends_with(u'\\'))
        return info.kind == Platform::FileKind::FOLDER && Platform::OpenWithDesktop(item);
    return Platform::ShowInFolder(item) || Platform::OpenWithDesktop(ExtractDir(item));
}

PipeStream::~PipeStream()
{
    PipeStream::Close();
}

/// Waits until so many bytes can be read. False when the process closes the pipe before, and from its input.
bool PipeStream::Receive(uint64_t size)
{
    while (child && data && channel != ChildProcess::INPUT)
    {
        std::string& arrived = child->arrived[channel];
        if (!arrived.empty())
        {
            const uint64_t end = data->GetSize();
            data->Resize(end + arrived.size());
            data->Poke(end, arrived.data(), arrived.size());
            arrived.clear();
        }
        if (data->GetSize() - position >= size) return true;
        if (!child->IsOpen(ChildProcess::Channel(channel))) return false;
        child->Receive();
    }
    return size == 0;
}

uint64_t PipeStream::GetSize()
{
    if (child) child->Receive(0);
    Receive(0);
    return BufferStream::GetSize();
}

bool PipeStream::Eof()
{
    return !Receive(1);
}

void PipeStream::Close()
{
    if (child) child->Close(ChildProcess::Channel(channel));
    child = nullptr;
    BufferStream::Close();
}

std::string_view PipeStream::Peek()
{
    return Receive(1) ? BufferStream::Peek() : std::string_view();
}

uint64_t PipeStream::Read(void* destination, uint64_t size)
{
    Receive(size);
    return BufferStream::Read(destination, size);
}

uint64_t PipeStream::Write(const void* source, uint64_t size)
{
    if (!child || channel != ChildProcess::INPUT) return Stream::Write(source, size);
    return child->Send({ static_cast<const char*>(source), size });
}

ProcessStatus Process::GetStatus()
{
    return child && child->IsRunning() ? PROCESS_RUNNING : PROCESS_FINISHED;
}

int Process::Wait()
{
    return child ? child->Wait() : 0;
}

int Process::Close()
{
    constexpr int GRACE = 1000; // milliseconds
    if (!child) return 0;
    child->Close(ChildProcess::INPUT);
    if (child->Wait(GRACE) < 0) child->Terminate();
    if (child->Wait(GRACE) < 0) child->Kill();
    return child->Wait();
}

std::shared_ptr<Process> CreateProcess(const WString& path, const WString& arguments)
{
    auto call = FindCall(path, SplitArguments(arguments));
    if (!call) return nullptr;
    call->folder.clear(); // files among the arguments count from the current one
    const std::vector<ChildProcess::Channel> channels{ ChildProcess::INPUT, ChildProcess::OUTPUT,
                                                       ChildProcess::ERRORS };
    auto process = std::make_shared<Process>();
    process->child = ChildProcess::Start(*call, channels);
    if (!process->child) return nullptr;
    std::shared_ptr<PipeStream>* const streams[] = { &process->writestream, &process->readstream,
                                                     &process->errorstream };
    for (const ChildProcess::Channel channel : channels)
    {
        auto stream = std::make_shared<PipeStream>();
        stream->child = process->child;
        stream->channel = channel;
        stream->data = std::make_shared<Buffer>();
        *streams[channel] = std::move(stream);
    }
    return process;
}

FileSystemWatcher::FileSystemWatcher() = default;
FileSystemWatcher::~FileSystemWatcher() = default;

std::shared_ptr<FileSystemWatcher> CreateFileSystemWatcher(const WString& path, bool watchsubfolders)
{
    auto watcher = std::make_shared<FileSystemWatcher>();
    const auto report = [weak = std::weak_ptr(watcher)](Platform::FolderChange change, const std::string& file)
    {
        constexpr EventId ids[] = { EVENT_FILECREATE, EVENT_FILEDELETE, EVENT_FILECHANGE };
        if (const auto source = weak.lock())
            ReportEvent({ ids[static_cast<int>(change)], source, 0, iVec2(0, 0), iVec2(0, 0), nullptr, WString(file) });
    };
    watcher->watcher = Platform::FolderWatcher::Start(Core::GetDiskPath(path), watchsubfolders, report);
    return watcher->watcher ? watcher : nullptr;
}

}
