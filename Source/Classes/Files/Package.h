#pragma once

#include "Core/Asset.h"

#include <vector>

namespace Corvane
{

class Buffer;
class BufferStream;

/// A ZIP archive. While a loaded package is owned by somebody, `ReadFile` finds its files as if they were on disk.
///
///     auto package = LoadPackage(u"Data.zip");
///     auto stream = ReadFile(u"Materials/Ground/sand.dds");
///
/// Changes reach the disk with `Close` or with the last reference. Any thread may use a package.
class Package : public Asset
{
public:
    Package();
    ~Package() override;

    virtual void Restrict(); ///< hides its files from scripts, provided that it has a password
    virtual void SetPassword(const WString& password);
    virtual void SetComment(const String& comment);

    /// Writes the changes and closes the archive. When the callback returns false, the file stays as it was, the
    /// changes stay pending and the result is false.
    virtual bool Close(bool (*progress)(float done, std::shared_ptr<Object> package) = nullptr);

    virtual int CountFiles();
    virtual WString GetFileName(int index); // indices start at 0; outside of the list texts are empty
    virtual WString GetFileComment(int index);
    virtual WString GetComment();

    virtual int FileType(const WString& path); ///< 0 missing, 1 file, 2 folder
    virtual int64_t FileSize(const WString& path);
    virtual void LoadDir(std::vector<WString>& names, const WString& path); ///< adds the names
    virtual std::shared_ptr<Stream> ReadFile(const WString& path);
    virtual bool ExtractFile(const WString& path, const WString& destination);
    virtual bool DeleteFile(const WString& path);

    /// Level 0 stores, 1 to 9 compress, anything else is the usual level. Gives the index of the new file, or -1.
    virtual int AddFile(const WString& path, const std::shared_ptr<Buffer>& data, int level = -1);

    void Clear() override; ///< as `Close`
    bool Reload(int flags = LOAD_DEFAULT) override;
    bool Load(std::shared_ptr<Stream> stream, int flags = LOAD_DEFAULT) override;
    std::shared_ptr<Asset> Copy() override;

    bool IsRestricted();
    virtual bool HasChanged(); ///< whether it must be opened again: it is closed, or older than its file
    virtual WString GetCasedName(const WString& path); ///< as spelt in the archive; empty when it is missing
    virtual uint64_t GetFileTime(const WString& path); ///< seconds since 1970 UTC, 0 when missing

    static void BindClass(lua_State* L);

    String password; // empty: none

protected:
    /// What a path may be called inside: an absolute one counts from the current directory, then from the archive's.
    static std::vector<std::string> GetInnerNames(const WString& path, const WString& archivepath);

    std::shared_ptr<Stream> OpenEntry(const std::shared_ptr<Buffer>& data, const WString& path); ///< empty without data

private:
    friend std::shared_ptr<Package> CreatePackage(const WString& path);

    struct Archive;
    std::unique_ptr<Archive> archive;
    bool restricted = false;
};

/// The cached package of this path, else a new one. Empty when the file is no ZIP archive and no plug-in reads it.
std::shared_ptr<Package> LoadPackage(const WString& path, int flags = LOAD_DEFAULT);

std::shared_ptr<Package> CreatePackage(const WString& path);

}
