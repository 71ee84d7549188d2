#include "Client/InstallPanel.h"

#include "Client/InstallPlan.h"
#include "Client/InstallRecord.h"
#include "Client/JsonMember.h"
#include "Client/Settings.h"
#include "Client/ShellScript.h"
#include "Client/UninstallPlan.h"
#include "Client/WebApi.h"
#include "Core/Thread.h"
#include "Files/Download.h"
#include "Files/Lookup.h"
#include "Files/Path.h"
#include "Files/System.h"
#include "Platform/FileSystem.h"
#include "Platform/Process.h"

#include <nlohmann/json.hpp>
#include <zip.h>

#include <algorithm>
#include <chrono>
#include <filesystem>

namespace Hub
{

namespace fs = std::filesystem;
using nlohmann::json;

int InstallPanel::retrypause = 1000;

namespace
{

using Job = InstallPanel::DownloadInfo;

constexpr int64_t Second = 1'000'000'000; // in the nanoseconds of file times

/// Sets how much of the job is done, unless the page has dropped it. False once it has.
bool ReportProgress(uint64_t bytes, std::shared_ptr<Object> extra)
{
    auto& job = static_cast<Job&>(*extra);
    const std::lock_guard guard(*job.mutex);
    const auto page = job.panel.lock();
    if (job.cancel || !page) return false;
    job.bytes = static_cast<float>(bytes);
    job.progresschanged = true;
    if (job.totalsize > 0)
        page->progress = static_cast<float>(job.finishedsize + bytes) / static_cast<float>(job.totalsize);
    return bytes <= job.currentsize; // more than was listed is not the file that was meant
}

bool IsProgram(std::string_view start)
{
    return start.starts_with("#!") || start.starts_with("\177ELF");
}

bool IsProgramFile(const fs::path& path)
{
    char start[4];
    const Platform::File file(path, Platform::File::READ);
    return file && IsProgram({ start, file.Read(start, sizeof start, 0) });
}

/// The programs in an archive. Those made on other systems do not say what can be run.
std::vector<String> FindPrograms(const fs::path& archive)
{
    std::vector<String> programs;
    zip_t* zip = zip_open(archive.c_str(), ZIP_RDONLY, nullptr);
    for (zip_int64_t i = 0; zip && i < zip_get_num_entries(zip, 0); ++i)
    {
        char start[4];
        zip_file_t* file = zip_fopen_index(zip, i, 0);
        const zip_int64_t length = file ? zip_fread(file, start, sizeof start) : 0;
        if (length > 0 && IsProgram({ start, static_cast<size_t>(length) }))
            programs.push_back(zip_get_name(zip, i, 0));
        if (file) zip_fclose(file);
    }
    if (zip) zip_discard(zip);
    return programs;
}

/// The worker's side of one job.
class Installer
{
public:
    Installer(const std::shared_ptr<Job>& job, const WString& installpath, const WString& channel)
        : job(job), channel(channel.ToUtf8()), folder(Core::GetDiskPath(GetDownloadFolder()))
    {
        plan.installpath = Core::GetDiskPath(installpath);
        plan.downloadpath = folder.string();
    }

    bool Run();

private:
    bool Fail(const WString& message);
    bool Await(const std::string& place, const std::function<bool()>& isfree);
    bool AwaitFolder();
    bool LockDownloads();
    bool LoadList();
    bool PrepareFolder();
    bool IsCurrent(const ListedFile& file) const;
    bool IsFetched(const ListedFile& file) const;
    bool Fetch(const ListedFile& file);
    bool Download(const ListedFile& file);
    bool Pause(int milliseconds) const;
    bool MakeRoom(const fs::path& path) const;
    void AddFile(const ListedFile& file);
    void AddArchive(const ListedFile& file);
    void AddReplaceable();

    const std::shared_ptr<Job> job;
    const String channel;
    const fs::path folder; // of the downloads
    const WString incoming = ExtractDir(GetDownloadFolder()) + u"/Download";
    std::vector<ListedFile> files;
    std::set<String> archivedfolders;
    InstallPlan plan;
    std::shared_ptr<Platform::FolderLock> lock; // of the downloads
};

bool Installer::Run()
{
    if (job->removal) return AwaitFolder();
    if (!LockDownloads() || !AwaitFolder() || !LoadList() || !PrepareFolder()) return false;
    for (const ListedFile& file : files)
    {
        job->currentsize = file.size;
        if (!ReportProgress(0, job) || !Fetch(file)) return Fail(u"");
        file.IsArchive() ? AddArchive(file) : AddFile(file);
        job->finishedsize += file.size;
    }
    job->currentsize = 0;
    if (!ReportProgress(0, job) || !AwaitFolder()) return Fail(u""); // the script's own wait has no Cancel button
    AddReplaceable();
    job->script->WriteString(plan.WriteScript(), false);
    const std::lock_guard guard(*job->mutex);
    if (!job->cancel) job->lock = lock;
    return true;
}

/// The first message counts.
bool Installer::Fail(const WString& message)
{
    if (job->message.empty()) job->message = job->cancel ? WString(u"Update canceled.") : message;
    return false;
}

bool Installer::Await(const std::string& place, const std::function<bool()>& isfree)
{
    using Clock = std::chrono::steady_clock;
    const auto limit = Clock::now() + std::chrono::seconds(LockPatience);
    while ((job->waiting = !isfree()))
        if (Clock::now() >= limit || !Pause(50)) return Fail(DescribeLock(place));
    return true;
}

/// Waits until no script is at work in the install folder, such as that of a client that was killed.
bool Installer::AwaitFolder()
{
    return Await(plan.installpath, [this] { return !Platform::IsLocked(plan.installpath); });
}

/// Waits for other clients of this home: they have their downloads in the same place.
bool Installer::LockDownloads()
{
    if (!CreatePrivateDir(GetProductFolder()) || !CreateDir(GetDownloadFolder(), true))
        return Fail(u"Failed create directory \"" + GetDownloadFolder() + u"\".");
    const std::string place = folder.parent_path(); // the folder itself comes and goes
    const auto take = [&]
    {
        lock = std::make_shared<Platform::FolderLock>(place);
        return !lock->IsRefused();
    };
    return Await(place, take);
}

bool Installer::LoadList()
{
    const json reply = AskBuildsService("listfiles", { { "version", channel }, { "authtoken", job->token } },
                                        [this] { return !job->cancel; });
    const json* list = FindMember(reply, "results");
    if (!list || !list->is_array())
    {
        const json* error = FindMember(reply, "error");
        const String message = error ? String(*error) : String();
        return Fail(message.empty() ? WString(u"Failed to retrieve file info.") : WString(message));
    }
    if (!ReadFileList(*list, files, job->message)) return false;
    std::erase_if(files, [this](const ListedFile& file) { return IsCurrent(file); });
    for (const ListedFile& file : files) job->totalsize += file.size;
    return true;
}

bool Installer::PrepareFolder()
{
    if (FileType(plan.installpath, 0) != 2) return Fail(u"The folder to install into does not exist any more.");
    for (const std::string& name : Platform::ListFolder(folder.parent_path())) // of a client that was killed
        if (name.ends_with(Platform::TemporaryEnding)) DeleteFile((folder.parent_path() / name).string());

    uint64_t missing = 0;
    for (const ListedFile& file : files) missing += IsFetched(file) ? 0 : file.size;
    std::error_code error;
    const fs::space_info space = fs::space(folder, error);
    if (error || missing <= space.available) return true;
    const uint64_t megabytes = ((missing - space.available) >> 20) + 1;
    return Fail(u"The download needs " + WString(megabytes) + u" MB more free space in \"" + GetDownloadFolder() +
                u"\".");
}

/// A newer file is the user's own version. One of the right time but another size was cut off by a crash.
bool Installer::IsCurrent(const ListedFile& file) const
{
    const Platform::FileInfo info = Platform::GetFileInfo(plan.installpath + "/" + file.localname);
    const int64_t time = info.time / Second, listed = static_cast<int64_t>(file.time);
    return info.kind == Platform::FileKind::FILE && (time > listed || (time == listed && info.size == file.size));
}

/// What an earlier job has left counts only with exactly the listed time and size: it may belong to another channel.
bool Installer::IsFetched(const ListedFile& file) const
{
    const Platform::FileInfo info = Platform::GetFileInfo(folder / file.localname.c_str());
    const int64_t time = static_cast<int64_t>(file.time) * Second;
    return info.kind == Platform::FileKind::FILE && info.time == time && info.size == file.size;
}

/// Sees to it that a file lies in the download folder.
bool Installer::Fetch(const ListedFile& file)
{
    if (IsFetched(file)) return true;
    if (file.size > 0 && !Download(file)) return Fail("Failed to download file \"" + StripDir(file.localname) + "\"");
    const fs::path path = folder / file.localname.c_str();
    std::error_code error;
    if ((file.size > 0 || CreateFile(incoming)) && MakeRoom(path))
    {
        SetFileTime(incoming, file.time);
        fs::rename(Core::GetDiskPath(incoming), path, error);
        if (!error) return true;
    }
    return Fail(u"Failed to create file \"" + WString(path.string()) + u"\"");
}

/// Tries it four times.
bool Installer::Download(const ListedFile& file)
{
    const WString address =
        GetBuildsAddress("download", { { "file", file.name }, { "version", channel }, { "authtoken", job->token } });
    for (int pause = 1; pause <= 8; pause *= 2)
    {
        if (DownloadFile(address, incoming, ReportProgress, job) && FileSize(incoming, false) == int64_t(file.size))
            return true;
        if (pause == 8 || !Pause(pause * InstallPanel::retrypause)) break;
    }
    return false;
}

/// False when the job was cancelled.
bool Installer::Pause(int milliseconds) const
{
    constexpr int Step = 20;
    for (; milliseconds > 0 && !job->cancel; milliseconds -= Step) Sleep(std::min(milliseconds, Step));
    return !job->cancel;
}

/// Removes what an older build has left at the place of a file, or of a folder on the way there.
bool Installer::MakeRoom(const fs::path& path) const
{
    std::error_code error;
    for (fs::path parent = path.parent_path(); parent != folder; parent = parent.parent_path())
        if (fs::exists(parent, error) && !fs::is_directory(parent, error)) fs::remove(parent, error);
    fs::create_directories(path.parent_path(), error);
    fs::remove_all(path, error);
    return !error;
}

void Installer::AddFile(const ListedFile& file)
{
    plan.files.push_back({ file.localname });
    if (IsProgramFile(folder / file.localname.c_str())) plan.programs.push_back(file.localname);
    job->files.insert(file.localname);
}

/// An archive that is no newer than the installed build has been unpacked before.
void Installer::AddArchive(const ListedFile& file)
{
    if (file.time <= job->lastupdatetime) return;
    const bool keeptimes = file.localname.StartsWith("Templates/");
    plan.files.push_back({ file.localname, keeptimes ? InstallPlan::UNPACK_WITH_TIMES : InstallPlan::UNPACK });

    const fs::path path = folder / file.localname.c_str();
    const String place = ExtractDir(file.localname) + "/";
    using Platform::ChildProcess;
    const std::string lister = Platform::FindProgram("bsdtar"); // "env" would look in relative folders too
    const auto child = ChildProcess::Start({ { "env", "LC_ALL=C.UTF-8", lister, "-tf", path.string() }, "" },
                                           { ChildProcess::OUTPUT });
    if (!child || child->Wait() != 0) return;
    for (const String& name : String(child->arrived[ChildProcess::OUTPUT]).Split("\n"))
        if (!name.empty()) (name.ends_with('/') ? archivedfolders : job->files).insert(place + name);
    for (const String& program : FindPrograms(path))
        if (job->files.contains(place + program) && IsSafeName(program))
            plan.programs.push_back(ExtractDir(file.localname).empty() ? program : place + program);
}

/// Finds the installed files that stand where the new build has a folder, or in a folder where it has a file.
void Installer::AddReplaceable()
{
    std::set<String> newfiles, newfolders;
    const auto addfolder = [&](String name)
    {
        while (!name.empty() && newfolders.insert(name).second) name = ExtractDir(name);
    };
    for (const String& name : job->files) addfolder(ExtractDir(*newfiles.insert(SimplifyName(name)).first));
    for (const String& name : archivedfolders) addfolder(SimplifyName(name));

    for (const String& name : InstallRecord().GetNames())
    {
        bool clashes = newfolders.contains(name);
        for (String parent = ExtractDir(name); !parent.empty(); parent = ExtractDir(parent))
            clashes |= newfiles.contains(parent);
        if (newfiles.contains(name)) // as a link to a folder
            clashes |= Platform::GetFileInfo(plan.installpath + "/" + name).kind == Platform::FileKind::FOLDER;
        if (clashes) plan.replaceable.push_back(name);
    }
}

}

bool InstallPanel::InstallJob(const WString& installpath, const WString& channel,
                              const std::shared_ptr<DownloadInfo>& job)
{
    return Installer(job, installpath, channel).Run();
}

}
