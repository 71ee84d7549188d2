#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

/// Files and folders as the system knows them. Paths are UTF-8 and taken exactly as they are spelt.
namespace Corvane::Platform
{

enum class FileKind
{
    MISSING,
    FILE,
    FOLDER,
    OTHER, // a device, a pipe
};

struct FileInfo
{
    FileKind kind = FileKind::MISSING;
    std::uint64_t size = 0;
    std::int64_t time = 0;              // of the last change, nanoseconds since 1970 UTC
    std::uint64_t device = 0, node = 0; // equal for two names of one file

    explicit operator bool() const { return kind != FileKind::MISSING; }
    bool IsSameFile(const FileInfo& other) const { return *this && device == other.device && node == other.node; }
    bool HasChangedSince(const FileInfo& old) const { return *this && (time != old.time || !IsSameFile(old)); }
};

FileInfo GetFileInfo(const std::string& path); ///< links are followed
FileInfo GetLinkInfo(const std::string& path); ///< a link tells of itself, as another kind
std::vector<std::string> ListFolder(const std::string& path);

/// A lock on a folder for as long as it lives, as the tool "flock" takes one; unless another program holds one already.
class FolderLock
{
public:
    explicit FolderLock(const std::string& folder);
    ~FolderLock();
    FolderLock(const FolderLock&) = delete;
    FolderLock& operator=(const FolderLock&) = delete;

    bool IsRefused() const { return refused; }

private:
    const int handle;
    const bool refused;
};

bool IsLocked(const std::string& folder); ///< whether some program holds a lock on it

std::string GetCurrentFolder(); ///< empty when it cannot be read

/// The path without a link on the way. Empty when it is missing.
std::string FindPlace(const std::string& path);

/// Names who may help when the program has as many files open as it may. It calls the function, which gives false for
/// want of a handle, once more after it has closed some. On any thread.
void SetHandleShortage(void (*relieve)(const std::function<bool()>& open));

/// An open regular file. Every call names its position; nothing is buffered.
class File
{
public:
    enum Mode
    {
        READ,
        CREATE, // creates or empties it; for reading too
        UPDATE, // creates it when missing
    };

    File() = default;
    File(const std::string& path, Mode mode);
    File(File&& other) noexcept;
    File& operator=(File&& other) noexcept;
    ~File() { Close(); }

    static File CreateUnnamed(); ///< in memory, for as long as it is open

    explicit operator bool() const { return handle >= 0; }

    FileInfo GetInfo() const;
    std::uint64_t GetSize() const { return GetInfo().size; }
    std::uint64_t Read(void* destination, std::uint64_t size, std::uint64_t position) const; ///< fewer at the end
    bool Write(const void* source, std::uint64_t size, std::uint64_t position);              ///< all or false
    bool Close(); ///< false when the system reports a failed write only now

private:
    friend class FileReplacement;
    friend class Helper;

    int handle = -1;
};

/// Writes a new version of a file beside the old one and puts it in its place at the end.
///
///     FileReplacement replacement(path);
///     return replacement.Write(data, size) && replacement.Commit();
///
/// Until `Commit` succeeds the old file stays as it is, whatever happens. The access rights stay. What a process that
/// was killed has left in the folder is deleted.
class FileReplacement
{
public:
    enum Links
    {
        FOLLOW,
        REPLACE, // a link gives way to the file
    };

    explicit FileReplacement(const std::string& path, Links links = FOLLOW) : FileReplacement(path, File(), links) {}
    FileReplacement(const std::string& path, const File& model, Links links = FOLLOW); ///< a new file gets its rights
    ~FileReplacement();                                                                ///< drops what was not committed
    FileReplacement(const FileReplacement&) = delete;
    FileReplacement& operator=(const FileReplacement&) = delete;

    explicit operator bool() const { return static_cast<bool>(file); }

    bool Write(const void* source, std::uint64_t size); ///< appends
    bool Write(const void* source, std::uint64_t size, std::uint64_t position);
    bool Close(); ///< ends the writing before the time to commit has come
    bool Commit();

    /// Keeps the old file under another name for as long as this lives, so that `Revoke` can put it back.
    bool CommitRevocably();
    void Revoke(); ///< only after that has succeeded; deletes a file that had no old version

private:
    bool KeepOldFile();

    std::string target;
    std::string temporary, backup; // empty while there is no such file
    File file;
    std::uint64_t end = 0; // of what was written
};

/// The file names of replacements that are still being written end like this.
inline constexpr char TEMPORARY_ENDING[] = ".part~";

enum class FolderChange
{
    CREATED,
    DELETED,
    CHANGED,
};

/// Reports what happens in a folder, from a thread of its own.
class FolderWatcher
{
public:
    using Callback = std::function<void(FolderChange change, const std::string& path)>;

    /// Empty when the path is no folder that can be watched.
    static std::unique_ptr<FolderWatcher> Start(const std::string& path, bool subfolders, Callback callback);

    virtual ~FolderWatcher() = default; ///< ends the reports; one may still be under way on the other thread
};

}
