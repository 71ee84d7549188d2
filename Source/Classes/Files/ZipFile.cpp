/*
 * Lets libzip read and write an archive through the platform's file classes. CreateSource makes
 * one object for each source and leaves it to libzip, whose commands arrive at Handle and, but for
 * the last one, go on to Answer. Reading follows `position` through the buffer, while writing goes
 * to a FileReplacement with positions of its own, so the two do not disturb each other. A failure
 * is kept in `error`, where libzip fetches it with ZIP_SOURCE_ERROR.
 */
#include "Files/ZipFile.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

namespace Corvane::Core
{

zip_source_t* ZipFile::CreateSource(const std::string& path, bool create)
{
    if (path.empty()) return nullptr;
    std::unique_ptr<ZipFile> self(new ZipFile(path));
    if (!create)
    {
        self->file = Platform::File(path, Platform::File::READ);
        if (!self->file) return nullptr;
        self->info = self->file.GetInfo();
    }
    zip_source_t* source = zip_source_function_create(Handle, self.get(), nullptr);
    // From here libzip owns the object and ends it with ZIP_SOURCE_FREE. Without a source the
    // unique_ptr still deletes it.
    if (source) self.release();
    return source;
}

zip_int64_t ZipFile::Handle(void* self, void* data, zip_uint64_t size, zip_source_cmd_t command)
{
    if (command != ZIP_SOURCE_FREE) return static_cast<ZipFile*>(self)->Answer(data, size, command);
    delete static_cast<ZipFile*>(self);
    return 0;
}

// Turns an outcome into libzip's 0 or -1, and keeps the reason for a later ZIP_SOURCE_ERROR.
zip_int64_t ZipFile::Check(bool done, int code)
{
    if (!done) zip_error_set(&error, code, EIO);
    return done ? 0 : -1;
}

zip_int64_t ZipFile::Read(char* destination, uint64_t size)
{
    uint64_t done = 0;
    while (done < size)
    {
        if (position < bufferstart || position >= bufferstart + buffersize)
        {
            // What would fill the buffer goes straight to the destination. With 10000 bytes left
            // in the buffer and 40000 wanted, the first 10000 are copied and the other 30000 are
            // read directly.
            if (size - done >= sizeof buffer)
            {
                const uint64_t count = file ? file.Read(destination + done, size - done, position) : 0;
                position += count;
                return static_cast<zip_int64_t>(done + count);
            }
            bufferstart = position;
            buffersize = file ? file.Read(buffer, sizeof buffer, position) : 0;
            // Nothing more to read: the caller gets what was copied so far, which may be 0.
            if (buffersize == 0) break;
        }
        const uint64_t start = position - bufferstart, count = std::min(size - done, buffersize - start);
        std::memcpy(destination + done, buffer + start, count);
        done += count;
        position += count;
    }
    return static_cast<zip_int64_t>(done);
}

// Serves both positions. The target moves only when libzip finds the new offset valid; otherwise
// `error` already holds the reason.
zip_int64_t ZipFile::Seek(uint64_t& target, uint64_t end, void* data, zip_uint64_t size)
{
    const zip_int64_t offset = zip_source_seek_compute_offset(target, end, data, size, &error);
    if (offset < 0) return -1;
    target = static_cast<uint64_t>(offset);
    return 0;
}

zip_int64_t ZipFile::Answer(void* data, zip_uint64_t size, zip_source_cmd_t command)
{
    switch (command)
    {
    case ZIP_SOURCE_SUPPORTS:
        return ZIP_SOURCE_SUPPORTS_WRITABLE | ZIP_SOURCE_MAKE_COMMAND_BITMASK(ZIP_SOURCE_ACCEPT_EMPTY);
    // Only a new archive, which has no file open, may be empty.
    case ZIP_SOURCE_ACCEPT_EMPTY: return !file;
    case ZIP_SOURCE_STAT:
    {
        auto status = static_cast<zip_stat_t*>(data);
        zip_stat_init(status);
        status->size = info.size;
        status->valid = ZIP_STAT_SIZE;
        return sizeof *status;
    }
    // The buffer may stay, as Read checks its range against the position.
    case ZIP_SOURCE_OPEN: position = 0; return 0;
    case ZIP_SOURCE_READ: return Read(static_cast<char*>(data), size);
    case ZIP_SOURCE_SEEK: return Seek(position, info.size, data, size);
    case ZIP_SOURCE_TELL: return static_cast<zip_int64_t>(position);
    case ZIP_SOURCE_BEGIN_WRITE:
        replacement = std::make_unique<Platform::FileReplacement>(path);
        writeposition = writeend = 0;
        return Check(bool(*replacement), ZIP_ER_TMPOPEN);
    case ZIP_SOURCE_WRITE:
        if (!replacement->Write(data, size, writeposition)) return Check(false, ZIP_ER_WRITE);
        writeposition += size;
        // Writing may go back over earlier bytes: after 100 bytes, a seek to 10 and 4 more, the
        // position is 14 but the end stays 100.
        writeend = std::max(writeend, writeposition);
        return static_cast<zip_int64_t>(size);
    case ZIP_SOURCE_SEEK_WRITE: return Seek(writeposition, writeend, data, size);
    case ZIP_SOURCE_TELL_WRITE: return static_cast<zip_int64_t>(writeposition);
    case ZIP_SOURCE_COMMIT_WRITE: return Check(replacement->Commit(), ZIP_ER_RENAME);
    case ZIP_SOURCE_ROLLBACK_WRITE: replacement = nullptr; return 0;
    case ZIP_SOURCE_ERROR: return zip_error_to_data(&error, data, size);
    case ZIP_SOURCE_CLOSE: return 0;
    default: return Check(false, ZIP_ER_OPNOTSUPP);
    }
}

}
