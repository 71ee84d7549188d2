#pragma once

#include "Core/Weight.h"
#include "Platform/FileSystem.h"

#include <zip.h>

#include <memory>

namespace Corvane::Core
{

/// A file as libzip sees it: read through one buffer, and replaced in one step when the archive is written.
///
///     zip_t* zip = zip_open_from_source(ZipFile::CreateSource(path, false), 0, nullptr);
class ZipFile
{
public:
    /// Null when there is no such file; to `create` one, its old content counts as gone. libzip frees it.
    static zip_source_t* CreateSource(const std::string& path, bool create);

private:
    explicit ZipFile(const std::string& path) : path(path) {}

    static zip_int64_t Handle(void* self, void* data, zip_uint64_t size, zip_source_cmd_t command);
    zip_int64_t Answer(void* data, zip_uint64_t size, zip_source_cmd_t command);
    zip_int64_t Read(char* destination, uint64_t size);
    zip_int64_t Seek(uint64_t& position, uint64_t end, void* data, zip_uint64_t size);
    zip_int64_t Check(bool done, int code);

    const std::string path;
    Platform::File file; // none for a new archive
    Core::Weight handle{ Core::Resource::HANDLES, 1 };
    Platform::FileInfo info;
    uint64_t position = 0;
    uint64_t bufferstart = 0, buffersize = 0;
    char buffer[16 * 1024];

    std::unique_ptr<Platform::FileReplacement> replacement; // while the archive is written
    uint64_t writeposition = 0, writeend = 0;
    zip_error_t error = {};
};

}
