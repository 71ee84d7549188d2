/*
 * Implements streams on disk files with a single 64 KiB buffer for both directions. The buffer
 * holds either bytes read ahead or bytes waiting to be written, never both. `MoveTo` switches
 * between them: it writes what is pending and starts an empty buffer at a given position. `Peek`
 * fills the buffer for reading and `Write` collects in it, while large transfers bypass it.
 * `Close` writes the rest, so it has to run before the file is gone; the destructor sees to that.
 */
#include "Core/Weight.h"
#include "Files/Lookup.h"
#include "Files/Path.h"
#include "Files/Stream.h"
#include "Files/System.h"

#include <algorithm>
#include <cstring>
#include <exception>
#include <utility>

namespace Corvane
{

namespace
{

/// A file behind one buffer, which holds either bytes read ahead or bytes still to be written.
class FileStream final : public Stream
{
public:
    FileStream(Platform::File file, bool writable) : file(std::move(file)), writable(writable)
    {
        // The parameter of the same name has been moved from, hence `this->`.
        size = this->file.GetSize();
    }

    ~FileStream() override
    {
        // An exception that left the destructor would end the program.
        try
        {
            Close();
        }
        catch (const std::exception&) // from a listener of the message
        {
        }
    }

    uint64_t GetPosition() override { return start + (cursor - buffer.get()); }
    uint64_t GetSize() override { return size; }
    bool Eof() override { return cursor == limit && GetPosition() >= size; }

    void Seek(uint64_t position) override
    {
        if (position > size) RuntimeError(u"Seek position outside of file bounds.");
        const uint64_t readahead = limit - buffer.get();
        // Within the bytes read ahead only the cursor moves: with `start` at 1000 and 500 bytes
        // read, position 1200 is offset 200. Pending bytes rule this out, because the cursor must
        // stay at their end.
        if (pending == 0 && position >= start && position - start <= readahead)
            cursor = buffer.get() + (position - start);
        else if (position != GetPosition())
            MoveTo(position);
    }

    void Flush() override
    {
        if (pending > 0) MoveTo(GetPosition());
    }

    void Close() override
    {
        // Makes a second call harmless, such as the destructor's after an explicit `Close`.
        if (!file) return;
        Flush();
        if (!file.Close()) ReportFailure();
        handle.Set(0);
        buffer.reset();
        cursor = limit = nullptr;
        start = size = 0;
        writable = false;
    }

    uint64_t Read(void* destination, uint64_t count) override
    {
        // Compares with what is left instead of adding to the position, as a huge count could
        // overflow the sum.
        if (count > size - std::min(GetPosition(), size)) RuntimeError(u"End of file reached");
        auto target = static_cast<char*>(destination);
        for (uint64_t rest = count; rest > 0;)
        {
            // Large remainders go straight into the caller's memory. Of 200 KiB with 10 KiB read
            // ahead, those 10 are copied first and the other 190 are read directly. `MoveTo` comes
            // before the read, so that the file has all pending bytes.
            if (cursor == limit && rest >= CAPACITY)
            {
                const uint64_t position = GetPosition();
                MoveTo(position);
                if (file.Read(target, rest, position) < rest) RuntimeError(u"End of file reached");
                MoveTo(position + rest);
                break;
            }
            const std::string_view bytes = Peek().substr(0, rest);
            if (bytes.empty()) RuntimeError(u"End of file reached"); // somebody else has cut the file
            std::memcpy(target, bytes.data(), bytes.size());
            cursor += bytes.size();
            target += bytes.size();
            rest -= bytes.size();
        }
        return count;
    }

    uint64_t Write(const void* source, uint64_t count) override
    {
        if (!writable) return Stream::Write(source, count);
        // Without pending bytes this drops what was read ahead and lets the buffer begin at the
        // cursor. With them it makes room: 10 KiB do not fit behind 60, so the 60 are written
        // first.
        if (pending == 0 || count > CAPACITY - pending) MoveTo(GetPosition());
        // Nothing is pending here, since a count this large never fits behind pending bytes.
        // `start` is therefore the current position.
        if (count >= CAPACITY)
        {
            if (!file.Write(source, count, start))
            {
                ReportFailure();
                return 0;
            }
            MoveTo(start + count);
        }
        else if (count > 0)
        {
            MakeBuffer();
            std::memcpy(buffer.get() + pending, source, count);
            pending += count;
            // No bytes are left to read in a buffer of pending ones, so the next `Peek` has to go
            // through `MoveTo`, which writes them before reading.
            cursor = limit = buffer.get() + pending;
        }
        size = std::max(size, GetPosition());
        return count;
    }
    using Stream::Write;

protected:
    std::string_view Peek() override
    {
        if (cursor == limit && !Eof())
        {
            // The buffer is created only afterwards, so the cursor is set anew. As `Eof` was
            // false, `start` is below `size` and the subtraction cannot wrap.
            MoveTo(GetPosition());
            MakeBuffer();
            cursor = buffer.get();
            limit = cursor + file.Read(buffer.get(), std::min<uint64_t>(CAPACITY, size - start), start);
        }
        return std::string_view(cursor, limit - cursor);
    }

    // The count must not exceed what `Peek` has returned, for nothing is checked here.
    void Skip(uint64_t count) override { cursor += count; }

private:
    static constexpr uint64_t CAPACITY = 64 * 1024;

    void MakeBuffer()
    {
        if (!buffer) buffer = std::make_unique_for_overwrite<char[]>(CAPACITY);
    }

    /// Writes what is pending and begins an empty buffer at a position.
    void MoveTo(uint64_t position)
    {
        // All state is updated before the write. A piece that fails is thus not tried again, and
        // the stream stays consistent even if reporting throws. The failure is printed, not
        // returned.
        const uint64_t count = std::exchange(pending, 0), target = start;
        start = position;
        cursor = limit = buffer.get();
        if (count > 0 && !file.Write(buffer.get(), count, target)) ReportFailure();
    }

    /// Once: a full disk refuses every piece that follows, too.
    void ReportFailure()
    {
        if (!std::exchange(failed, true)) Print(u"Error: Failed to write file " + QuotePath(path) + u".");
    }

    Platform::File file;
    Core::Weight handle{ Core::Resource::HANDLES, 1 };
    bool writable, failed = false;
    std::unique_ptr<char[]> buffer;
    uint64_t start = 0;   // position in the file at which the buffer begins
    uint64_t size = 0;    // of the file, with what is pending
    uint64_t pending = 0; // bytes in the buffer that the file still lacks
};

std::shared_ptr<Stream> OpenForWriting(const WString& path, Platform::File::Mode mode)
{
    Platform::File file(Core::GetPathToWrite(path), mode);
    return file ? Core::CreateFileStream(std::move(file), RealPath(path), true) : nullptr;
}

}

std::shared_ptr<Stream> Core::CreateFileStream(Platform::File file, const WString& path, bool writable)
{
    auto stream = std::make_shared<FileStream>(std::move(file), writable);
    stream->path = path;
    return stream;
}

std::shared_ptr<Stream> WriteFile(const WString& path)
{
    return OpenForWriting(path, Platform::File::CREATE);
}

std::shared_ptr<Stream> OpenFile(const WString& path)
{
    // True for what is not on disk itself but is still known to `FileType`. Such a path is opened
    // through `ReadFile`, and a stream in memory is marked as not writable.
    const bool elsewhere = !IsUrl(path) && !Platform::GetFileInfo(Core::GetDiskPath(path)) && FileType(path, 1) != 0;
    if (elsewhere) // a new file would hide it, or all of a folder, from every loader
    {
        const auto stream = ReadFile(path);
        if (const auto entry = std::dynamic_pointer_cast<BufferStream>(stream)) entry->writable = false;
        return stream;
    }
    return OpenForWriting(path, Platform::File::UPDATE);
}

}
