/*
 * Keeps its own position within the part of a stream that starts at a base and checks each request
 * against what is left before touching the stream. One flag ties the calls together: once it is
 * set, every seek, skip and read refuses.
 */
#include "World/Scenes/BlockReader.h"

#include "Files/Stream.h"
#include "World/Scenes/Scene.h"

namespace Corvane
{

BlockReader::BlockReader(std::shared_ptr<Stream> source, uint64_t base) : stream(std::move(source)), base(base)
{
    const uint64_t end = stream ? stream->GetSize() : 0;
    if (base < end) size = end - base;
}

BlockReader::BlockReader(std::shared_ptr<Stream> stream, const std::shared_ptr<Scene>& scene)
    : BlockReader(std::move(stream), scene ? scene->binarybase : 0)
{
}

bool BlockReader::Require(bool condition)
{
    failed = failed || !condition;
    return !failed;
}

bool BlockReader::Fits(uint64_t count, uint64_t recordsize) const
{
    // Dividing what is left cannot overflow as a product could: with 10 bytes left and records of
    // 4, a count of 2 fits and 3 does not.
    return !failed && (recordsize == 0 || count <= GetRemaining() / recordsize);
}

bool BlockReader::Seek(uint64_t offset)
{
    if (!Require(offset <= size)) return false;
    position = offset;
    return true;
}

bool BlockReader::Skip(uint64_t bytes)
{
    return Require(Fits(bytes)) && Seek(position + bytes);
}

bool BlockReader::ReadBytes(void* destination, uint64_t bytes)
{
    if (!Require(Fits(bytes))) return false;
    if (bytes == 0) return true;
    if (stream->GetPosition() != base + position) stream->Seek(base + position);
    if (!Require(stream->Read(destination, bytes) == bytes)) return false;
    position += bytes;
    return true;
}

String BlockReader::ReadString()
{
    // A failed read yields 0 and ends the loop just as the terminator does; the flag tells the two
    // apart.
    std::string text;
    while (const char letter = Read<char>()) text += letter;
    return failed ? String() : String(std::move(text));
}

}
