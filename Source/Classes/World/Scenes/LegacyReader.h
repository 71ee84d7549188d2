#pragma once

#include "World/Scenes/BlockReader.h"

#include <stdexcept>

namespace Corvane::Core
{

/// Reads the fields of a map in the old binary format, whose words are 4 bytes wide.
///
///     LegacyReader file(stream);
///     file.Seek(file.sections.entities);
///     for (int n = file.ReadCount(SMALLEST_RECORD); n > 0; n--) ...
///
/// Whatever does not fit the file, or the block that is being read, throws `Error`.
class LegacyReader
{
public:
    struct Error : std::runtime_error
    {
        using std::runtime_error::runtime_error;
    };

    /// Bytes whose number stands in front of them: an entity's record, or its scripts.
    struct Block
    {
        uint64_t end = 0, outerend = 0;
    };

    explicit LegacyReader(std::shared_ptr<Stream> stream); ///< reads the header and the string table

    template<class T>
    T Read()
    {
        RequireBytes(sizeof(T));
        const T value = reader.Read<T>();
        Require(bool(reader));
        return value;
    }

    template<class T>
    std::vector<T> ReadArray(uint64_t count)
    {
        std::vector<T> list;
        RequireBytes(count, sizeof(T));
        Require(reader.Read(list, count));
        return list;
    }

    int ReadInt() { return Read<int32_t>(); }
    float ReadFloat() { return Read<float>(); }
    bool ReadBool() { return ReadInt() != 0; }
    int ReadCount(uint64_t smallest); ///< of records that follow, each at least so many bytes long
    const WString& ReadStringRef();   ///< an entry of the string table
    WString ReadLine();

    void Seek(int offset);
    void Skip(uint64_t count, uint64_t size);
    void SkipWords(int count) { Skip(count, 4); }
    void SkipWordsSince(int firstversion, int count) { SkipWords(version >= firstversion ? count : 0); }
    void SkipStringRefs(int count);

    Block EnterBlock();
    void LeaveBlock(const Block& block); ///< passes over the rest of it
    bool IsAtEnd() const { return reader.GetPosition() == end; }

    void RequireBytes(uint64_t count, uint64_t size = 1) const
    {
        Require(count <= (end - reader.GetPosition()) / size);
    }
    static void Require(bool condition, const char* reason = "Scene file is damaged.");

    int version = 0;
    struct
    {
        int entities = 0, properties = 0, terrain = 0;
    } sections;

private:
    void ReadIdentifier();
    void ReadStringTable();

    std::shared_ptr<Stream> stream;
    BlockReader reader;
    uint64_t end = 0;             // of the innermost block
    std::vector<WString> strings; // the first is the empty text, which the file calls -1
};

}
