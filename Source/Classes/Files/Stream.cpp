#include "Files/Stream.h"

#include "Files/Buffer.h"
#include "Files/Package.h"
#include "Files/System.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace Corvane
{

static_assert(std::endian::native == std::endian::little, "streams hold little-endian numbers");

uint64_t Stream::GetPosition()
{
    return 0;
}

uint64_t Stream::GetSize()
{
    return 0;
}

void Stream::Seek(uint64_t position)
{
    if (position > 0) RuntimeError(u"Seek position outside of file bounds.");
}

bool Stream::Eof()
{
    return true;
}

void Stream::Flush() {}

void Stream::Close() {}

bool Stream::Align(int n)
{
    if (n < 1) return false;
    const uint64_t size = GetSize();
    Seek(size);
    if (const uint64_t rest = size % n) WriteString(std::string(n - rest, '\0'), false);
    return true;
}

std::shared_ptr<Package> Stream::GetPackage()
{
    return package.lock();
}

uint64_t Stream::Read(void*, uint64_t size)
{
    if (size > 0) RuntimeError(u"End of file reached");
    return 0;
}

template<class T>
inline T Stream::ReadValue()
{
    T value;
    if (static_cast<size_t>(limit - cursor) >= sizeof value)
    {
        std::memcpy(&value, cursor, sizeof value);
        cursor += sizeof value;
    }
    else
        Read(&value, sizeof value);
    return value;
}

uint8_t Stream::ReadByte()
{
    return ReadValue<uint8_t>();
}

uint16_t Stream::ReadShort()
{
    return ReadValue<uint16_t>();
}

int32_t Stream::ReadInt()
{
    return ReadValue<int32_t>();
}

float Stream::ReadFloat()
{
    return ReadValue<float>();
}

double Stream::ReadDouble()
{
    return ReadValue<double>();
}

std::string_view Stream::Peek()
{
    return {};
}

void Stream::Skip(uint64_t) {}

String Stream::ReadString(int maxlength)
{
    const size_t most = maxlength > 0 ? maxlength : std::string::npos;
    std::string text;
    while (text.size() < most)
    {
        const std::string_view bytes = Peek().substr(0, most - text.size());
        if (bytes.empty()) break;
        const size_t length = std::min(bytes.find('\0'), bytes.size());
        text.append(bytes, 0, length);
        Skip(std::min(length + 1, bytes.size()));
        if (length < bytes.size()) break;
    }
    return text;
}

String Stream::ReadLine()
{
    const auto endsline = [](char character) { return character == '\n' || character == '\r' || character == '\0'; };
    std::string text;
    while (true)
    {
        const std::string_view bytes = Peek();
        if (bytes.empty()) return text;
        const size_t length = std::find_if(bytes.begin(), bytes.end(), endsline) - bytes.begin();
        text.append(bytes, 0, length);
        if (length == bytes.size())
        {
            Skip(length);
            continue;
        }
        const bool carriagereturn = bytes[length] == '\r';
        Skip(length + 1);
        if (carriagereturn && Peek().starts_with('\n')) Skip(1);
        return text;
    }
}

uint64_t Stream::Write(const void*, uint64_t)
{
    RuntimeError(u"Stream has no write permission.");
}

uint64_t Stream::Write(const std::shared_ptr<Buffer>& buffer, uint64_t offset, uint64_t size)
{
    const uint64_t available = buffer ? buffer->GetSize() : 0;
    if (offset > available || size > available - offset) RuntimeError(u"Illegal buffer offset.");
    return Write(buffer ? buffer->Data() + offset : nullptr, size);
}

bool Stream::WriteByte(uint8_t value)
{
    return Write(&value, sizeof value) == sizeof value;
}

void Stream::WriteShort(uint16_t value)
{
    Write(&value, sizeof value);
}

void Stream::WriteInt(int32_t value)
{
    Write(&value, sizeof value);
}

void Stream::WriteFloat(float value)
{
    Write(&value, sizeof value);
}

void Stream::WriteDouble(double value)
{
    Write(&value, sizeof value);
}

void Stream::WriteString(const String& text, bool terminate)
{
    Write(text.c_str(), text.size() + (terminate ? 1 : 0));
}

void Stream::WriteLine(const String& text)
{
    WriteString(text + "\r\n", false);
}

uint64_t BufferStream::GetPosition()
{
    return position;
}

uint64_t BufferStream::GetSize()
{
    return data ? data->GetSize() : 0;
}

void BufferStream::Seek(uint64_t newposition)
{
    if (newposition > GetSize()) RuntimeError(u"Seek position outside of file bounds.");
    position = newposition;
}

bool BufferStream::Eof()
{
    return position >= GetSize();
}

void BufferStream::Close()
{
    data = nullptr;
    position = 0;
}

std::string_view BufferStream::Peek()
{
    const uint64_t size = GetSize();
    return position < size ? std::string_view(data->Data() + position, size - position) : std::string_view();
}

void BufferStream::Skip(uint64_t size)
{
    position += size;
}

uint64_t BufferStream::Read(void* destination, uint64_t size)
{
    const std::string_view bytes = Peek();
    if (size > bytes.size()) RuntimeError(u"End of file reached");
    if (size > 0) std::memcpy(destination, bytes.data(), size);
    position += size;
    return size;
}

uint64_t BufferStream::Write(const void* source, uint64_t size)
{
    if (!data || !writable) return Stream::Write(source, size);
    if (size == 0) return 0;
    auto bytes = static_cast<const char*>(source);
    const char* start = data->Data();
    const uint64_t oldsize = data->GetSize();
    if (position + size > oldsize)
    {
        // The buffer may be written into itself: its bytes move when it grows.
        const bool inside = std::less_equal<>()(start, bytes) && std::less<>()(bytes, start + oldsize);
        if (!data->Resize(position + size)) throw std::bad_alloc();
        if (inside) bytes = data->Data() + (bytes - start);
    }
    std::memmove(data->Data() + position, bytes, size);
    position += size;
    return size;
}

std::shared_ptr<BufferStream> CreateBufferStream(std::shared_ptr<Buffer> buffer, const WString& path)
{
    auto stream = std::make_shared<BufferStream>();
    stream->data = buffer ? std::move(buffer) : std::make_shared<Buffer>();
    stream->path = path;
    return stream;
}

}
