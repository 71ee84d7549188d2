/*
 * Opens an old binary map by checking its identifier and version, noting where the sections start
 * and loading the string table, then hands out its fields one by one. It wraps a BlockReader,
 * turns that reader's silent failures into exceptions and narrows the readable range to the
 * innermost block.
 */
#include "World/Scenes/LegacyReader.h"

#include "Files/Stream.h"

#include <array>

namespace Corvane::Core
{

namespace
{

using Identifier = std::array<char, 4>;

constexpr int OLDEST_VERSION = 3, NEWEST_VERSION = 43;

}

LegacyReader::LegacyReader(std::shared_ptr<Stream> source)
    : stream(std::move(source)), reader(stream), end(reader.GetSize())
{
    ReadIdentifier();
    const int table = ReadInt();
    sections.entities = ReadInt();
    sections.properties = ReadInt();
    if (version >= 17) sections.terrain = ReadInt();
    Seek(table);
    ReadStringTable();
}

void LegacyReader::ReadIdentifier()
{
    Require(reader.Read<Identifier>() == Identifier{ 'S', 'C', 'E', 'N' }, "Scene file identifier not found.");
    version = ReadInt();
    if (version < OLDEST_VERSION || version > NEWEST_VERSION)
        throw Error("Scene file version " + std::to_string(version) +
                    " not supported.  Update this project in the project manager to get the latest executable, or "
                    "recompile your game.");
}

void LegacyReader::ReadStringTable()
{
    strings.emplace_back();
    // The count was just read through the reader, so the stream itself already stands at the first
    // string.
    for (int n = ReadCount(1); n > 0; n--)
    {
        Require(!stream->Eof());
        strings.emplace_back(stream->ReadString());
    }
}

void LegacyReader::Require(bool condition, const char* reason)
{
    if (!condition) throw Error(reason);
}

int LegacyReader::ReadCount(uint64_t smallest)
{
    const int count = ReadInt();
    Require(count >= 0);
    RequireBytes(count, smallest);
    return count;
}

const WString& LegacyReader::ReadStringRef()
{
    // The file's -1 becomes entry 0 and its 0 becomes entry 1. The sum is made in 64 bits, since
    // adding 1 to the largest int would overflow.
    const int64_t entry = int64_t(ReadInt()) + 1;
    Require(entry >= 0 && entry < std::ssize(strings), "String index out of range.");
    return strings[entry];
}

WString LegacyReader::ReadLine()
{
    RequireBytes(1);
    stream->Seek(reader.GetPosition());
    const String line = stream->ReadLine();
    // The stream found the end of the line, so the reader has to catch up. This throws if the line
    // ran past the innermost block.
    Skip(stream->GetPosition() - reader.GetPosition(), 1);
    return WString(line);
}

void LegacyReader::Seek(int offset)
{
    Require(offset >= 0 && reader.Seek(offset));
}

void LegacyReader::Skip(uint64_t count, uint64_t size)
{
    RequireBytes(count, size);
    reader.Skip(count * size);
}

void LegacyReader::SkipStringRefs(int count)
{
    while (count-- > 0) ReadStringRef();
}

LegacyReader::Block LegacyReader::EnterBlock()
{
    const int size = ReadCount(1);
    // The size counts from behind its own word and was checked against the outer block, so the end
    // can only move inwards. Blocks must be left in reverse order, because each restores the end
    // that it found.
    const Block block{ reader.GetPosition() + size, end };
    end = block.end;
    return block;
}

void LegacyReader::LeaveBlock(const Block& block)
{
    reader.Seek(block.end);
    end = block.outerend;
}

}
