/*
 * Writes values of several types into memory with MemWriter and reads them back in the same order
 * with MemReader, then tries reads that go beyond the end.
 */
#include "PluginSDK/Memory.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace PluginSDK;

TEST(PluginMemory, WhatIsWrittenIsReadAndNoByteMore)
{
    MemWriter writer;
    writer.Write(int32_t(0));
    writer.Write(0.5);
    writer.WriteString("caf\xC3\xA9");
    writer.Write("xyz", 3);
    writer.Seek(0);
    writer.Write(int32_t(7)); // known only at the end
    // 4 for the integer, 8 for the double, 6 for five text bytes and their zero, and 3 raw bytes.
    // Writing at the start again overwrites and does not shorten.
    EXPECT_EQ(writer.GetSize(), 21u);

    MemReader reader(writer.GetData(), writer.GetSize());
    EXPECT_EQ(reader.Read<int32_t>(), 7);
    EXPECT_EQ(reader.Read<double>(), 0.5);
    EXPECT_EQ(reader.ReadString(), "caf\xC3\xA9");

    const auto fails = testing::ThrowsMessage<std::runtime_error>("Memory accessed outside of bounds.");
    // Three bytes are left, at position 18. None of the failures may move it, since Take(3) still
    // finds "xyz" afterwards. Adding UINT64_MAX to 18 would wrap to 17 and slip past a careless
    // comparison.
    EXPECT_THAT([&] { reader.Read<int32_t>(); }, fails);
    EXPECT_THAT([&] { reader.ReadString(); }, fails) << "no zero byte ends it";
    EXPECT_THAT([&] { reader.Take(UINT64_MAX); }, fails);
    EXPECT_THAT([&] { reader.Seek(22); }, fails);
    EXPECT_EQ(std::string(reader.Take(3), 3), "xyz");
    EXPECT_EQ(reader.GetRemaining(), 0u);
}
