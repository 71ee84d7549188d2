/*
 * Tests streams and buffers from C++, above all that data comes back unchanged whichever kind of
 * stream holds it, that ranges are checked, and that saving over a file leaves a whole one. Files
 * are prepared and inspected with `Put`, `Get` and `List`, apart from the streams under test. Two
 * tests lower the process's file size limit to make writes fail, so they must put it back before
 * other files are written.
 */
#include "Files/Package.h"
#include "Folder.h"

#include "Tests/Support/PrintLog.h"

#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <random>
#include <thread>

// Absurd sizes are refused by the system; the sanitizers would end the program instead.
extern "C" const char* __asan_default_options()
{
    // Read by the sanitizer at its start. It lets the huge requests in
    // `ResizingKeepsBytesAndClearsNewOnes` return null, so that the test sees `false` and
    // `std::bad_alloc`.
    return "allocator_may_return_null=1";
}

extern "C" const char* __tsan_default_options()
{
    return "allocator_may_return_null=1";
}

namespace Corvane
{

namespace fs = std::filesystem;

class StreamTest : public FolderTest
{
};

/// The same bytes are written and read the same way wherever they lie.
TEST_F(StreamTest, FilesMemoryAndPackagesHoldTheSame)
{
    const auto write = [](const std::shared_ptr<Stream>& stream)
    {
        EXPECT_TRUE(stream->WriteByte(0xFE));
        stream->WriteShort(0xFEDC);
        stream->WriteInt(-2);
        stream->WriteFloat(0.1f);
        stream->WriteDouble(0.1);
        stream->WriteString("abc");
        stream->WriteString("defgh", false);
        stream->WriteLine("");
        stream->WriteLine("one");
        stream->WriteString("two\nthree\rfour", true);
        stream->WriteString("last", false);
        EXPECT_EQ(stream->Write(MakeBuffer("0123456789"), 2, 3), 3u);
        // Writing in the middle replaces bytes 1 and 2 and cuts nothing off; `check` reads 0xABCD
        // there and the old data behind it.
        stream->Seek(1);
        stream->WriteShort(0xABCD);
        // Fills up with zero bytes to a multiple of 64 and goes to the end. The second call
        // changes nothing, as 64 is a multiple already.
        EXPECT_TRUE(stream->Align(64));
        EXPECT_TRUE(stream->Align(64));
        EXPECT_FALSE(stream->Align(0));
        EXPECT_EQ(stream->GetSize(), 64u);
        EXPECT_TRUE(stream->Eof());
    };
    const auto check = [](const std::shared_ptr<Stream>& stream)
    {
        ASSERT_TRUE(stream);
        EXPECT_EQ(stream->GetSize(), 64u);
        EXPECT_EQ(stream->ReadByte(), 0xFE);
        EXPECT_EQ(stream->ReadShort(), 0xABCD);
        EXPECT_EQ(stream->ReadInt(), -2);
        EXPECT_EQ(stream->ReadFloat(), 0.1f);
        EXPECT_EQ(stream->ReadDouble(), 0.1);
        EXPECT_EQ(stream->ReadString(), "abc");
        EXPECT_EQ(stream->ReadString(5), "defgh");
        // A line ends at a newline, at a carriage return, or at the zero byte behind "four". That
        // byte is consumed too, so the next read starts at "last".
        for (const char* line : { "", "one", "two", "three", "four" }) EXPECT_EQ(stream->ReadLine(), line);
        // "last" has no zero byte of its own and runs on into "234"; the padding ends the text
        // there, long before 100 bytes.
        EXPECT_EQ(stream->ReadString(100), "last234");
        EXPECT_FALSE(stream->Eof());
        stream->Seek(62);
        EXPECT_ERROR(stream->ReadInt(), "End of file reached");
        char untouched = 'x';
        // Two bytes are left, so three are refused as a whole: nothing is stored and the position
        // stays.
        EXPECT_ERROR(stream->Read(&untouched, 3), "End of file reached");
        EXPECT_EQ(untouched, 'x');
        EXPECT_EQ(stream->GetPosition(), 62u);
        EXPECT_ERROR(stream->Seek(65), "Seek position outside of file bounds.");
        stream->Seek(64);
        EXPECT_TRUE(stream->Eof());
        EXPECT_EQ(stream->ReadString(), "");
        EXPECT_EQ(stream->ReadLine(), "");
    };

    const auto memory = CreateBufferStream(nullptr, u"name.bin");
    write(memory);
    memory->Seek(0);
    check(memory);
    EXPECT_EQ(memory->path, u"name.bin");

    const auto file = WriteFile(u"a.bin");
    write(file);
    file->Close();
    EXPECT_EQ(Get("a.bin"), ToText(memory->data));
    check(ReadFile(u"a.bin"));
    EXPECT_EQ(ReadFile(u"a.bin")->path, CurrentDir() + u"/a.bin");
    EXPECT_ERROR(ReadFile(u"a.bin")->WriteByte(1), "Stream has no write permission.");

    const auto package = CreatePackage(u"a.zip");
    package->path = u"a.zip";
    package->AddFile(u"b.bin", memory->data);
    const auto entry = package->ReadFile(u"b.bin");
    check(entry);
    EXPECT_EQ(entry->GetPackage(), package);
    EXPECT_EQ(entry->packagepath, u"a.zip");
}

TEST_F(StreamTest, ClosedStreamsAreEmpty)
{
    const auto file = WriteFile(u"a.bin");
    file->WriteInt(5);
    const auto memory = CreateBufferStream(MakeBuffer("text"));
    for (const std::shared_ptr<Stream>& stream : { file, std::shared_ptr<Stream>(memory), std::make_shared<Stream>() })
    {
        stream->Close();
        stream->Close();
        EXPECT_TRUE(stream->Eof());
        EXPECT_EQ(stream->GetSize(), 0u);
        EXPECT_EQ(stream->GetPosition(), 0u);
        EXPECT_EQ(stream->ReadString(), "");
        EXPECT_ERROR(stream->ReadByte(), "End of file reached");
        EXPECT_ERROR(stream->WriteByte(1), "Stream has no write permission.");
    }
    EXPECT_EQ(Get("a.bin").size(), 4u);
}

/// Random reads, writes and moves must leave what the same steps leave in a plain text.
TEST_F(StreamTest, RandomStepsAgreeWithAText)
{
    std::mt19937 random(7);
    const auto pick = [&](uint64_t most) { return std::uniform_int_distribution<uint64_t>(0, most)(random); };
    Put("file", "");
    for (const auto& stream : { OpenFile(u"file"), std::shared_ptr<Stream>(CreateBufferStream()) })
    {
        std::string model;
        size_t position = 0;
        for (int step = 0; step < 20'000; ++step)
        {
            // One step in 21 may move up to 200,000 bytes, the others up to 50, so that both large
            // and small pieces meet any buffering in the stream.
            const size_t count = pick(20) == 0 ? pick(200'000) : pick(50);
            // 0 seeks, 1 reads, and 2 and 3 write, so the data tends to grow. Beyond 2,000,000
            // bytes only 0 and 1 are drawn, which bounds it.
            switch (pick(model.size() > 2'000'000 ? 1 : 3))
            {
            case 0:
                position = pick(model.size());
                stream->Seek(position);
                break;
            case 1:
            {
                // Reading beyond the end is an error, so the count is cut: at position 80 of 100,
                // 50 becomes 20.
                std::string text(std::min(count, model.size() - position), 0);
                ASSERT_EQ(stream->Read(text.data(), text.size()), text.size());
                ASSERT_EQ(text, model.substr(position, text.size())) << "step " << step;
                position += text.size();
                break;
            }
            default:
            {
                const std::string text(count, static_cast<char>('a' + step % 26));
                ASSERT_EQ(stream->Write(text.data(), text.size()), text.size());
                if (position + count > model.size()) model.resize(position + count);
                model.replace(position, count, text);
                position += count;
            }
            }
            ASSERT_EQ(stream->GetPosition(), position);
            ASSERT_EQ(stream->GetSize(), model.size());
            ASSERT_EQ(stream->Eof(), position == model.size());
        }
        stream->Seek(0);
        // The stream is still open, so its bytes must reach the disk before `Get` looks at the
        // file. The memory stream has no path and skips that comparison.
        stream->Flush();
        std::string all(model.size(), 0);
        stream->Read(all.data(), all.size());
        EXPECT_TRUE(all == model);
        EXPECT_TRUE(stream->path.empty() || Get("file") == model);
    }
}

TEST_F(StreamTest, ABufferCanBeWrittenIntoItself)
{
    const auto stream = CreateBufferStream(MakeBuffer(std::string(1000, 'x')));
    stream->Seek(1000);
    // The source is the very buffer that has to grow from 1000 to 2000 bytes, so its memory may
    // move while it is being copied from.
    stream->Write(stream->data, 0, 1000);
    EXPECT_EQ(ToText(stream->data), std::string(2000, 'x'));
}

TEST_F(StreamTest, OnlyRegularFilesOpen)
{
    EXPECT_FALSE(ReadFile(u"."));
    EXPECT_FALSE(ReadFile(u"/dev/zero"));
    EXPECT_FALSE(ReadFile(u"missing"));
    EXPECT_FALSE(ReadFile(u""));
    EXPECT_FALSE(WriteFile(u"missing/a"));
    EXPECT_FALSE(WriteFile(u"."));
    Put("a", "abc");
    const auto stream = OpenFile(u"a");
    stream->Seek(3);
    stream->WriteString("def", false);
    stream->Close();
    EXPECT_EQ(Get("a"), "abcdef");
    OpenFile(u"new");
    EXPECT_EQ(Get("new"), "");
}

TEST(BufferTest, AccessStaysInside)
{
    const auto buffer = CreateBuffer(8);
    buffer->PokeInt(4, -5);
    buffer->PokeShort(2, 0xFEDC);
    buffer->PokeByte(1, 200);
    EXPECT_EQ(buffer->PeekInt(4), -5);
    EXPECT_EQ(buffer->PeekShort(2), 0xFEDC);
    EXPECT_EQ(buffer->PeekByte(1), 200);
    EXPECT_EQ(buffer->PeekByte(0), 0);
    buffer->PokeFloat(0, 0.1f);
    EXPECT_EQ(buffer->PeekFloat(0), 0.1f);
    // Eight characters fill the buffer and leave no room for a zero byte, so `PeekString` has to
    // stop at the end. Offset 8, the size itself, gives an empty text; 9 is an error.
    buffer->PokeString(0, "12345678");
    EXPECT_EQ(buffer->PeekString(5), "678");
    EXPECT_EQ(buffer->PeekString(8), "");

    constexpr char message[] = "Illegal buffer offset.";
    EXPECT_ERROR(buffer->PeekInt(5), message);
    EXPECT_ERROR(buffer->PeekByte(8), message);
    EXPECT_ERROR(buffer->PeekString(9), message);
    // UINT64_MAX plus 2 wraps round to 1, so a check that adds before it compares would let this
    // pass.
    EXPECT_ERROR(buffer->PokeShort(UINT64_MAX, 1), message);
    EXPECT_ERROR(buffer->PokeString(1, "12345678"), message);
    buffer->Clear();
    EXPECT_EQ(buffer->PeekString(0), "");
}

TEST(BufferTest, ResizingKeepsBytesAndClearsNewOnes)
{
    const auto buffer = MakeBuffer("abcdef");
    EXPECT_FALSE(buffer->Resize(6));
    // Cutting to 2 and growing to 5 must not bring back "cde"; the new bytes are zero.
    EXPECT_TRUE(buffer->Resize(2));
    EXPECT_TRUE(buffer->Resize(5));
    EXPECT_EQ(ToText(buffer), std::string("ab\0\0\0", 5));
    EXPECT_FALSE(buffer->Resize(UINT64_MAX / 2));
    EXPECT_EQ(buffer->GetSize(), 5u);
    EXPECT_THROW(CreateBuffer(UINT64_MAX / 2), std::bad_alloc);
    EXPECT_TRUE(buffer->Resize(0));
}

TEST(BufferTest, CopyFromCopiesIntoTheTarget)
{
    const auto source = MakeBuffer("abcdef"), target = MakeBuffer("123456");
    // The data goes from the buffer the method is called on to the one passed in: bytes 1 and 2,
    // "bc", land at 3 and 4.
    source->CopyFrom(1, target, 3, 2);
    EXPECT_EQ(ToText(target), "123bc6");
    // With a count of 0 even offsets outside are accepted. Within one buffer the ranges may touch,
    // 0 to 2 and 3 to 5, but with the target at 2 both contain byte 2.
    source->CopyFrom(99, target, 99, 0);
    source->CopyFrom(0, source, 3, 3);
    EXPECT_EQ(ToText(source), "abcabc");
    EXPECT_ERROR(source->CopyFrom(0, source, 2, 3), "Memory copy overlap.");
    EXPECT_ERROR(source->CopyFrom(4, target, 0, 3), "Illegal buffer offset.");
    EXPECT_ERROR(source->CopyFrom(0, target, 4, 3), "Illegal buffer offset.");
}

TEST(BufferTest, ForeignMemoryIsNeitherCopiedNorResized)
{
    char bytes[] = "abc";
    auto owner = std::make_shared<Object>();
    // The buffer works on `bytes` directly and holds `owner` for as long as it lives, so whatever
    // owns the memory can be kept alive; the count goes from 2 back to 1.
    auto buffer = CreateStaticBuffer(bytes, 3, owner);
    buffer->PokeByte(0, 'X');
    EXPECT_STREQ(bytes, "Xbc");
    EXPECT_ERROR(buffer->Resize(2), "Cannot resize static bank.");
    EXPECT_EQ(owner.use_count(), 2);
    buffer = nullptr;
    EXPECT_EQ(owner.use_count(), 1);
}

TEST(BufferTest, StreamBuffersCopyARange)
{
    const auto stream = CreateBufferStream(MakeBuffer("abcdef"));
    stream->Seek(4);
    EXPECT_EQ(ToText(CreateStreamBuffer(stream)), "abcdef");
    EXPECT_EQ(ToText(CreateStreamBuffer(stream, 1, 3)), "bcd");
    EXPECT_EQ(stream->GetPosition(), 4u);
    EXPECT_FALSE(CreateStreamBuffer(stream, 4, 3));
    EXPECT_FALSE(CreateStreamBuffer(stream, UINT64_MAX, 2));
    EXPECT_FALSE(CreateStreamBuffer(CreateBufferStream()));
}

TEST(BufferTest, ThePoolHandsBackWhatFits)
{
    Core::BufferPool pool;
    const auto buffer = pool.Take(1000);
    const void* const memory = buffer->Data();
    pool.Return(buffer);
    // `buffer` still holds the memory, so a new buffer cannot get the same address by chance. 1000
    // bytes are too few for 1001 and too many for 399, but fit 400: two and a half times 399 is
    // 997.5, two and a half times 400 is 1000.
    EXPECT_NE(pool.Take(1001)->Data(), memory);
    EXPECT_NE(pool.Take(399)->Data(), memory);
    const auto again = pool.Take(400);
    EXPECT_EQ(again->Data(), memory);
    EXPECT_EQ(again->GetSize(), 400u);
}

/// Saving over a file in ways that must leave either the old or the new version.
class ReplacingTest : public FolderTest
{
protected:
    static constexpr int SIZE = 4 << 20;

    struct Way
    {
        const char* name;
        bool (*save)(); // replaces "target" by `SIZE` bytes "n"
    };

    static inline const Way ways[] = {
        { "Buffer::Save", [] { return MakeBuffer(std::string(SIZE, 'n'))->Save(u"target"); } },
        { "CopyFile", [] { return CopyFile(u"source", u"target"); } },
    };

    void Prepare()
    {
        Put("source", std::string(SIZE, 'n'));
        Put("target", "old");
    }
};

TEST_F(ReplacingTest, AFullDiskLeavesTheOldFile)
{
    Prepare();
    rlimit before;
    getrlimit(RLIMIT_FSIZE, &before);
    signal(SIGXFSZ, SIG_IGN); // the write fails, as on a full disk
    // Only the soft limit is lowered; a process may raise it again up to the hard one, which
    // stays.
    const rlimit limit{ SIZE / 2, before.rlim_max };
    setrlimit(RLIMIT_FSIZE, &limit);
    // The results are checked after the limit is back, since a failing check may itself write to a
    // file.
    std::vector<bool> results;
    for (const Way& way : ways) results.push_back(way.save());
    setrlimit(RLIMIT_FSIZE, &before);
    EXPECT_EQ(results, std::vector<bool>(std::size(ways), false));
    EXPECT_EQ(Get("target"), "old");
    EXPECT_EQ(List(), (std::vector<std::string>{ "source", "target" })) << "nothing half written stays behind";
}

TEST_F(ReplacingTest, AKillLeavesAWholeFile)
{
    Prepare();
    std::mt19937 random(3);
    for (const Way& way : ways)
    {
        SCOPED_TRACE(way.name);
        for (int round = 0; round < 20; ++round)
        {
            const pid_t child = fork();
            if (child == 0)
            {
                while (true) way.save();
            }
            // The child saves without pause and is killed at a random moment within 8 ms, so over
            // the rounds the kill can hit different stages of a save.
            std::this_thread::sleep_for(std::chrono::microseconds(random() % 8000));
            kill(child, SIGKILL);
            waitpid(child, nullptr, 0);
            const std::string text = Get("target");
            ASSERT_TRUE(text == "old" || text == std::string(SIZE, 'n')) << text.size() << " bytes";
        }
        Put("target", "old");
    }
}

TEST_F(ReplacingTest, RightsAndLinksStay)
{
    Put("real", "old");
    fs::permissions("real", fs::perms(0640));
    fs::create_symlink("real", "link");
    // The target of this link does not exist, so saving through it has to create "later". Putting
    // a new file in the link's place would fail the checks below.
    fs::create_symlink("later", "dangling");
    EXPECT_TRUE(MakeBuffer("new")->Save(u"link"));
    EXPECT_TRUE(MakeBuffer("new")->Save(u"dangling"));
    EXPECT_TRUE(fs::is_symlink("link"));
    EXPECT_EQ(Get("real"), "new");
    EXPECT_EQ(Get("later"), "new");
    EXPECT_EQ(fs::status("real").permissions(), fs::perms(0640));
    EXPECT_FALSE(MakeBuffer("new")->Save(u"missing/file"));
    EXPECT_FALSE(MakeBuffer("new")->Save(u"."));
}

TEST_F(ReplacingTest, AStreamReportsWhatTheDiskRefuses)
{
    const PrintLog log;
    rlimit before;
    getrlimit(RLIMIT_FSIZE, &before);
    signal(SIGXFSZ, SIG_IGN);
    const rlimit limit{ 1000, before.rlim_max };
    setrlimit(RLIMIT_FSIZE, &limit);
    auto stream = WriteFile(u"a.bin");
    stream->WriteString(std::string(2000, 'x'));
    // Releasing the stream writes what it still buffers, so this must happen under the limit. The
    // failure is printed once, with the full path.
    stream = nullptr;
    setrlimit(RLIMIT_FSIZE, &before);
    EXPECT_EQ(log.GetLines(),
              std::vector<std::string>{ "Error: Failed to write file \"" + (folder / "a.bin").string() + "\"." });
}

}
