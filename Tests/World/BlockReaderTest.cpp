/*
 * Checks that a block reader keeps its own place, counted from its base, in a stream that others
 * may move, and that after one bad access nothing more can be read.
 */
#include "Files/Stream.h"
#include "World/Scenes/BlockReader.h"

#include <gmock/gmock.h>

using namespace Corvane;

namespace
{

/// A text, its zero byte, and a block of two numbers and the start of a name.
std::shared_ptr<Stream> MakeMap()
{
    // The text takes bytes 0 to 2, the numbers 3 to 6 and 7 to 10, the letters 11 to 13. From base
    // 3 the block is therefore 11 bytes long.
    auto stream = CreateBufferStream();
    stream->WriteString("{}");
    stream->WriteInt(7);
    stream->WriteInt(8);
    stream->WriteString("abc", false);
    return stream;
}

}

TEST(BlockReader, CountsFromItsBaseWhereverTheStreamStands)
{
    const auto stream = MakeMap();
    BlockReader block(stream, 3);
    EXPECT_EQ(block.Read<int32_t>(), 7);
    stream->Seek(0);
    EXPECT_EQ(block.Read<int32_t>(), 8);
    std::vector<int32_t> numbers;
    EXPECT_TRUE(block.Seek(0) && block.Read(numbers, 2));
    EXPECT_THAT(numbers, testing::ElementsAre(7, 8));
    EXPECT_EQ(BlockReader(stream).ReadString(), "{}");
}

TEST(BlockReader, FailsForGoodAtWhatLiesOutside)
{
    // Static, because lambdas that become plain function pointers cannot capture a local. Its one
    // element shows whether a failed read resized it.
    static std::vector<int32_t> list{ 1 };
    // Two cases overflow: 1 + UINT64_MAX wraps to 0, and (UINT64_MAX / 4 + 2) * 4 wraps to 4
    // bytes, which would seem to fit. Three numbers need 12 bytes of 11, and the name at 8 has no
    // zero byte.
    void (*const mistakes[])(BlockReader&) = {
        [](BlockReader& block) { block.Seek(12); },
        [](BlockReader& block) { block.Skip(1), block.Skip(UINT64_MAX); },
        [](BlockReader& block) { block.Read(list, 3); },
        [](BlockReader& block) { block.Read(list, UINT64_MAX / 4 + 2); },
        [](BlockReader& block) { block.Seek(8), block.ReadString(); },
    };
    for (const auto mistake : mistakes)
    {
        BlockReader block(MakeMap(), 3);
        mistake(block);
        EXPECT_FALSE(block.Seek(0));
        EXPECT_EQ(block.Read<int32_t>(), 0);
        EXPECT_EQ(list.size(), 1u);
    }
    EXPECT_FALSE(BlockReader(nullptr).Fits(1));
    EXPECT_FALSE(BlockReader(MakeMap(), 99).Fits(1));
}
