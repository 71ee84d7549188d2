/*
 * Wraps the system's file calls: facts about files, folder locks, listings, reading and writing at
 * a position, and replacing a file as a whole. FileReplacement writes to a temporary file beside
 * the target, and Commit renames it over the target; CommitRevocably keeps the old file until
 * Revoke brings it back or the destructor deletes it. Temporary names carry the process number, by
 * which ClearLeftOvers recognises those of processes that are gone. Several functions open through
 * TakeHandle, which can have handles freed and try again when the process has run out of them.
 */
#include "Platform/FileSystem.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <charconv>
#include <chrono>
#include <climits>
#include <filesystem>
#include <fstream>
#include <mutex>
#include <random>
#include <unordered_map>
#include <utility>

#include <dirent.h>
#include <fcntl.h>
#include <signal.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

namespace Corvane::Platform
{

namespace
{

FileInfo ToFileInfo(const struct stat& status)
{
    FileInfo info;
    info.kind = S_ISREG(status.st_mode) ? FileKind::FILE : S_ISDIR(status.st_mode) ? FileKind::FOLDER : FileKind::OTHER;
    info.size = static_cast<std::uint64_t>(status.st_size);
    // Nanoseconds since 1970: 3 seconds and 5 nanoseconds give 3000000005.
    info.time = status.st_mtim.tv_sec * std::int64_t(1'000'000'000) + status.st_mtim.tv_nsec;
    info.device = status.st_dev;
    info.node = status.st_ino;
    return info;
}

}

FileInfo GetFileInfo(const std::string& path)
{
    struct stat status;
    return stat(path.c_str(), &status) == 0 ? ToFileInfo(status) : FileInfo();
}

FileInfo GetLinkInfo(const std::string& path)
{
    struct stat status;
    // Describes a link itself, whose kind is then OTHER, while GetFileInfo describes what it
    // points to.
    return lstat(path.c_str(), &status) == 0 ? ToFileInfo(status) : FileInfo();
}

// Refused means only that someone else holds the lock. A folder that cannot be opened, or a file
// system without locks, does not count as refused.
FolderLock::FolderLock(const std::string& folder)
    : handle(open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC)),
      refused(handle >= 0 && flock(handle, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK)
{
}

FolderLock::~FolderLock()
{
    // Closing the handle also gives up the lock.
    if (handle >= 0) close(handle);
}

bool IsLocked(const std::string& folder)
{
    // Takes the lock for a moment and lets go at the end of the statement, so the answer holds
    // only for that moment. A lock held elsewhere in this process counts too, as it belongs to
    // another opening of the folder.
    return FolderLock(folder).IsRefused();
}

std::string GetCurrentFolder()
{
    char path[PATH_MAX];
    return getcwd(path, sizeof path) ? path : "";
}

static std::atomic<void (*)(const std::function<bool()>&)> handleshortage = nullptr;

void SetHandleShortage(void (*relieve)(const std::function<bool()>& open))
{
    handleshortage = relieve;
}

// The first attempt is made directly. Only when it fails for lack of handles is the relieving
// function called, with a function that tries again; the result is that of the last attempt.
int TakeHandle(const std::function<int()>& open)
{
    int handle = -1;
    const auto take = [&]
    {
        handle = open();
        // True means that there is no point in trying again: it worked, or it failed for a reason
        // that freeing handles does not cure.
        return handle >= 0 || errno != EMFILE;
    };
    if (const auto relieve = take() ? nullptr : handleshortage.load()) relieve(take);
    return handle;
}

std::vector<std::string> ListFolder(const std::string& path)
{
    std::vector<std::string> names;
    const int handle = TakeHandle([&] { return open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC); });
    // The handle now belongs to the stream, and closedir closes both.
    DIR* folder = handle >= 0 ? fdopendir(handle) : nullptr;
    if (!folder) return names;
    while (const dirent* entry = readdir(folder))
    {
        const std::string_view name = entry->d_name;
        if (name != "." && name != "..") names.emplace_back(name);
    }
    closedir(folder);
    return names;
}

File::File(const std::string& path, Mode mode)
{
    // Without O_NONBLOCK, opening a pipe would wait for its other end.
    constexpr int flags[] = { O_RDONLY, O_RDWR | O_CREAT | O_TRUNC, O_RDWR | O_CREAT };
    handle = TakeHandle([&] { return open(path.c_str(), flags[mode] | O_CLOEXEC | O_NONBLOCK, 0666); });
    struct stat status;
    // Only regular files stay open; a folder, pipe or device leaves the object without a handle.
    if (handle >= 0 && (fstat(handle, &status) != 0 || !S_ISREG(status.st_mode))) Close();
}

File::File(File&& other) noexcept : handle(std::exchange(other.handle, -1)) {}

File& File::operator=(File&& other) noexcept
{
    // The former handle goes to the other object instead of being closed here.
    std::swap(handle, other.handle);
    return *this;
}

File File::CreateUnnamed()
{
    File file;
    // The file lives in memory, without a path, and is gone when its last handle or mapping is.
    file.handle = TakeHandle([] { return memfd_create("", MFD_CLOEXEC); });
    return file;
}

FileInfo File::GetInfo() const
{
    struct stat status;
    return fstat(handle, &status) == 0 ? ToFileInfo(status) : FileInfo();
}

// Returns how much was read, which is less than asked at the end of the file or after an error: 60
// bytes wanted at position 80 of a file of 100 give 20. The handle's own position is neither used
// nor moved.
std::uint64_t File::Read(void* destination, std::uint64_t size, std::uint64_t position) const
{
    std::uint64_t done = 0;
    while (done < size)
    {
        const ssize_t count = pread(handle, static_cast<char*>(destination) + done, size - done, position + done);
        if (count < 0 && errno == EINTR) continue;
        if (count <= 0) break;
        done += count;
    }
    return done;
}

bool File::Write(const void* source, std::uint64_t size, std::uint64_t position)
{
    std::uint64_t done = 0;
    while (done < size)
    {
        const ssize_t count = pwrite(handle, static_cast<const char*>(source) + done, size - done, position + done);
        if (count < 0 && errno == EINTR) continue;
        // Taking 0 for a failure keeps the loop from running forever. What was written before
        // stays in the file.
        if (count <= 0) return false;
        done += count;
    }
    return true;
}

bool File::Close()
{
    // The handle is forgotten before the call, so closing twice is harmless and the second time
    // gives true. A failure can be the first news of a write that went wrong.
    return handle < 0 || close(std::exchange(handle, -1)) == 0;
}

namespace
{

std::string FollowLinks(std::string path)
{
    std::error_code error;
    // Ends at the first path that is not a link, even one that does not exist; the limit stops
    // links that lead in a circle.
    for (int count = 0; count < 40; ++count)
    {
        const std::filesystem::path link = std::filesystem::read_symlink(path, error);
        if (error) break;
        // A relative link starts from the folder it is in: /a/b pointing to ../c gives /a/../c. An
        // absolute one replaces the path.
        path = std::filesystem::path(path).parent_path() / link;
    }
    return path;
}

std::string ToHex(std::uint64_t number)
{
    char digits[16];
    return { digits, std::to_chars(digits, std::end(digits), number, 16).ptr };
}

std::string GetFolder(const std::string& path)
{
    // The slash stays: /a/b.txt gives /a/. Without any slash, npos + 1 wraps to 0 and the result
    // is empty.
    return path.substr(0, path.rfind('/') + 1);
}

/// Where the numbers of processes mean the same: others may write to a shared folder from elsewhere.
const std::string& GetRealm()
{
    static const std::string realm = []
    {
        char boot[64] = {};
        std::ifstream("/proc/sys/kernel/random/boot_id").read(boot, sizeof boot - 1);
        // The same process number can mean another process after a restart or in another
        // container, so both go into the mark.
        return ToHex(std::hash<std::string>()(boot) ^ GetFileInfo("/proc/self/ns/pid").node);
    }();
    return realm;
}

std::string MakeRandomName()
{
    std::random_device random;
    return ToHex((std::uint64_t(random()) << 32) | random());
}

/// It names its process, so that others can tell when that is gone.
std::string MakeTemporaryPath(const std::string& target)
{
    // In the folder of the target, because a rename cannot cross file systems.
    return GetFolder(target) + "." + GetRealm() + "-" + ToHex(getpid()) + "-" + MakeRandomName() + TEMPORARY_ENDING;
}

bool IsLeftOver(const std::string& name)
{
    const std::string start = "." + GetRealm() + "-";
    if (!name.starts_with(start) || !name.ends_with(TEMPORARY_ENDING)) return false;
    pid_t process = 0;
    std::from_chars(name.data() + start.size(), name.data() + name.size(), process, 16);
    // Signal 0 only asks whether the process exists. Being denied means that it does, so nothing
    // but ESRCH marks the file as left over.
    return process > 0 && kill(process, 0) != 0 && errno == ESRCH;
}

/// Deletes what processes that were killed have not. A large folder into which many files are saved is not listed for
/// each of them.
void ClearLeftOvers(const std::string& folder)
{
    using Clock = std::chrono::steady_clock;
    constexpr int SHARE = 20; // of the time at least that is left to others
    static std::mutex mutex;
    static auto& pauses = *new std::unordered_map<std::string, Clock::time_point>;

    const std::lock_guard guard(mutex);
    const auto start = Clock::now();
    if (const auto pause = pauses.find(folder); pause != pauses.end() && start < pause->second) return;
    for (const std::string& name : ListFolder(folder))
        if (IsLeftOver(name)) unlink((folder + name).c_str());
    const auto end = Clock::now();
    // If the listing took 50 milliseconds, the folder is left alone for the next second.
    pauses[folder] = end + SHARE * (end - start);
}

void Remove(std::string& path)
{
    // The path is emptied as well, so that a second call does nothing.
    if (!path.empty()) unlink(std::exchange(path, {}).c_str());
}

}

std::string FindPlace(const std::string& path)
{
    std::error_code error;
    return std::filesystem::canonical(path, error).string();
}

FileReplacement::FileReplacement(const std::string& path, const File& model, Links links)
    : target(links == FOLLOW ? FollowLinks(path) : path)
{
    if (target.empty()) return;
    struct stat rights;
    const bool old = lstat(target.c_str(), &rights) == 0 && !S_ISLNK(rights.st_mode); // a link lends nothing
    // A rename needs rights to the folder only, so without this check a write-protected file could
    // be replaced. After this return there is no temporary file, and Write and Close give false.
    if (old && (!S_ISREG(rights.st_mode) || access(target.c_str(), W_OK) != 0)) return;

    ClearLeftOvers(GetFolder(target));
    temporary = MakeTemporaryPath(target);
    // O_EXCL makes it fail rather than take over a file that already has the name.
    file.handle = TakeHandle([&] { return open(temporary.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666); });
    if (!file) temporary.clear();
    if (!file || (!old && fstat(model.handle, &rights) != 0)) return;
    // Giving the file to its old owner takes rights that few processes have: the attempt is all that can be done.
    if (old) [[maybe_unused]]
        const int owned = fchown(file.handle, rights.st_uid, rights.st_gid);
    // Set explicitly because the umask has reduced the rights given at creation. Bits beyond 0777,
    // such as set-user-ID, are not passed on.
    fchmod(file.handle, rights.st_mode & 0777);
}

FileReplacement::~FileReplacement()
{
    file.Close();
    Remove(temporary);
    Remove(backup);
}

bool FileReplacement::Write(const void* source, std::uint64_t size)
{
    return Write(source, size, end);
}

bool FileReplacement::Write(const void* source, std::uint64_t size, std::uint64_t position)
{
    if (!file || !file.Write(source, size, position)) return false;
    // Marks where the next appending Write goes: 10 bytes at 0 and then 4 at 2 leave it at 10.
    end = std::max(end, position + size);
    return true;
}

bool FileReplacement::Close()
{
    // After a failed close the content may be incomplete, so it must not reach the target. The
    // result tells whether there is still a file to commit, also on a second call.
    if (!file.Close()) Remove(temporary);
    return !temporary.empty();
}

bool FileReplacement::Commit()
{
    // The rename swaps the files in one step: whoever opens the target finds either the old or the
    // new one.
    const bool moved = Close() && rename(temporary.c_str(), target.c_str()) == 0;
    if (moved) temporary.clear();
    Remove(temporary);
    return moved;
}

/// By a second name, so that the file is never missing. Where the file system has no such thing it is moved aside.
bool FileReplacement::KeepOldFile()
{
    struct stat old;
    // Nothing to keep: backup stays empty, by which Revoke knows that there was no file before.
    if (lstat(target.c_str(), &old) != 0) return true;
    if (!S_ISREG(old.st_mode) && !S_ISLNK(old.st_mode)) return false;
    backup = MakeTemporaryPath(target);
    if (link(target.c_str(), backup.c_str()) == 0) return true;
    backup = GetFolder(target) + "." + MakeRandomName() + TEMPORARY_ENDING; // the only copy: nobody else may delete it
    if (rename(target.c_str(), backup.c_str()) == 0) return true;
    backup.clear();
    return false;
}

bool FileReplacement::CommitRevocably()
{
    // Closing comes first, so that a failed write leaves the old file untouched.
    if (!Close() || !KeepOldFile()) return false;
    if (Commit()) return true;
    struct stat present;
    // The target is missing only if the old file was moved aside; then it goes back. Otherwise it
    // is still in place, and the destructor deletes its second name.
    if (!backup.empty() && lstat(target.c_str(), &present) != 0) Revoke();
    return false;
}

void FileReplacement::Revoke()
{
    // Meant for after a successful CommitRevocably. Without an old file, undoing means deleting
    // the new one.
    if (backup.empty())
        unlink(target.c_str());
    else
        rename(std::exchange(backup, {}).c_str(), target.c_str()); // should even this fail, the old bytes stay on disk
}

}
