#pragma once

#include "Core/WString.h"

#include <string_view>

namespace Corvane
{

class Buffer;
class Package;

/// Bytes that are read and written at a position: a file, memory, or a pipe. Numbers are little-endian.
///
///     auto stream = ReadFile(u"Maps/start.map");
///     if (!stream) return false;
///     if (stream->ReadString(4) != "GMAP") return false;
///     const int version = stream->ReadInt();
///
/// Reading beyond the end and writing without permission are runtime errors. A bare Stream is empty and closed.
class Stream : public Object
{
public:
    virtual uint64_t GetPosition();
    virtual uint64_t GetSize();
    virtual void Seek(uint64_t position);
    virtual bool Eof();
    virtual void Flush();
    virtual void Close();
    virtual bool Align(int n);                     ///< goes to the end and adds zeros until the size is a multiple of n
    virtual std::shared_ptr<Package> GetPackage(); ///< that the stream was opened from

    virtual uint64_t Read(void* destination, uint64_t size); ///< all of it, or a runtime error and nothing
    virtual uint8_t ReadByte();
    virtual uint16_t ReadShort();
    virtual int32_t ReadInt();
    virtual float ReadFloat();
    virtual double ReadDouble();
    virtual String ReadString(int maxlength = 0); ///< up to a zero byte, which is consumed, or the end
    virtual String ReadLine();                    ///< up to a line end or a zero byte, which is consumed

    virtual uint64_t Write(const void* source, uint64_t size); ///< how many bytes were taken
    virtual uint64_t Write(const std::shared_ptr<Buffer>& buffer, uint64_t offset, uint64_t size);
    virtual bool WriteByte(uint8_t value);
    virtual void WriteShort(uint16_t value);
    virtual void WriteInt(int32_t value);
    virtual void WriteFloat(float value);
    virtual void WriteDouble(double value);
    virtual void WriteString(const String& text, bool terminate = true);
    virtual void WriteLine(const String& text); ///< ends with CR LF

    static void BindClass(lua_State* L);

    WString path;        // that it was opened under
    WString packagepath; // of the package that it was read from, else empty
    bool ondisk = false; // it reads the very file that a save to its path would replace

protected:
    /// What can be read at the position without copying; loads or waits when nothing is there. Empty at the end.
    virtual std::string_view Peek();
    virtual void Skip(uint64_t size); ///< past bytes that `Peek` has shown

    const char* cursor = nullptr; // bytes in memory from the position on: short reads take them without further calls
    const char* limit = nullptr;
    std::weak_ptr<Package> package;

private:
    friend class Package;

    template<class T>
    T ReadValue();
};

/// A stream over a buffer, which grows as the stream is written.
///
/// What must survive a failed save is written here first, then stored in one step:
///
///     auto stream = CreateBufferStream();
///     WriteMap(stream);
///     return stream->data->Save(path);
class BufferStream : public Stream
{
public:
    void ListHoldings(Holdings& holdings) const override;

    uint64_t GetPosition() override;
    uint64_t GetSize() override;
    void Seek(uint64_t position) override;
    bool Eof() override;
    void Close() override;
    uint64_t Read(void* destination, uint64_t size) override;
    uint64_t Write(const void* source, uint64_t size) override;
    using Stream::Write;

    std::shared_ptr<Buffer> data; // empty once the stream is closed
    bool writable = true;

protected:
    std::string_view Peek() override;
    void Skip(uint64_t size) override;

    uint64_t position = 0;
};

std::shared_ptr<BufferStream> CreateBufferStream(std::shared_ptr<Buffer> buffer = nullptr,
                                                 const WString& path = WString());

/// Opens a file for reading: a web address through the web cache, else from the overlay folders, the disk and, with
/// flag 1, the loaded packages. Empty when it is in none of them.
std::shared_ptr<Stream> ReadFile(const WString& path, int flags = 1);

std::shared_ptr<Stream> WriteFile(const WString& path); ///< creates or empties it

/// For reading and writing. What lies in a package or an overlay folder can only be read; what is nowhere is created.
std::shared_ptr<Stream> OpenFile(const WString& path);

/// While one lives, `ReadFile` on its thread passes over restricted packages: for reads that scripts ask for.
struct ScriptReadScope
{
    ScriptReadScope();
    ~ScriptReadScope();
    ScriptReadScope(const ScriptReadScope&) = delete;
    ScriptReadScope& operator=(const ScriptReadScope&) = delete;

    static bool IsActive();
};

/// While one lives, its thread gets from the web only what a document may name: nothing when that lies on the disk,
/// else files of the document's own host, by the same protocol and port. What an outer one forbids stays forbidden.
class DocumentScope
{
public:
    explicit DocumentScope(const WString& document);
    DocumentScope(); ///< for scripts in the midst of a load: they may name what they like
    ~DocumentScope();
    DocumentScope(const DocumentScope&) = delete;
    DocumentScope& operator=(const DocumentScope&) = delete;

    static bool Permits(const WString& address);

private:
    const String origin;
    const bool free = false;
    const DocumentScope* const outer;
};

}
