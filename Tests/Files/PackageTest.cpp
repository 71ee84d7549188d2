/*
 * Checks zip packages from both sides: Python's zipfile reads what Package writes, and Package
 * reads archives made by Python or damaged on purpose. A package collects additions and deletions
 * in memory, and Close writes them to the file. LoadPackage shares one object per file unless told
 * otherwise, and loaded packages also serve the general functions such as OpenFile and LoadString.
 * The later tests cover passwords, broken bytes, excessive sizes and several threads.
 */
#include "Core/GameEngine.h"
#include "Files/Package.h"
#include "Files/Process.h"
#include "Folder.h"
#include "Platform/Desktop.h"

#include "Tests/Support/PrintLog.h"

#include <map>
#include <random>
#include <thread>

namespace Corvane
{

class PackageTest : public FolderTest
{
protected:
    /// Runs Python, whose zip module is the other side of every exchange. Gives what it prints.
    static std::string Python(const std::string& code)
    {
        const auto output = CreateBufferStream();
        EXPECT_EQ(RunProgram({ u"python3", u"-c", WString("import zipfile\n" + code) }, output), 0);
        return ToText(output->data);
    }

    static std::string Read(const std::shared_ptr<Package>& package, const WString& path)
    {
        // The cast is unchecked, so it relies on ReadFile giving a BufferStream. No stream gives
        // "(none)", which differs from an empty file.
        const auto stream = package->ReadFile(path);
        return stream ? ToText(std::static_pointer_cast<BufferStream>(stream)->data) : "(none)";
    }

    static void MakePackage(const WString& path, const std::map<std::string, std::string>& files)
    {
        const auto package = CreatePackage(path);
        // The map hands over the names in alphabetical order, which decides their indices: one,
        // three, two in the test of changes.
        for (const auto& [name, text] : files) EXPECT_GE(package->AddFile(name, MakeBuffer(text)), 0);
        EXPECT_TRUE(package->Close());
    }
};

TEST_F(PackageTest, ArchivesAreExchangedWithOthers)
{
    const auto package = CreatePackage(u"ours.zip");
    const std::string large(300'000, 'x');
    // AddFile returns the index of the new entry, or -1 if it is refused. Names that differ just
    // in case count as the same.
    EXPECT_EQ(package->AddFile(u"stored.txt", MakeBuffer("plain"), 0), 0);
    EXPECT_EQ(package->AddFile(u"Deep/caf\u00E9.txt", MakeBuffer(large), 9), 1);
    EXPECT_EQ(package->AddFile(u"stored.txt", MakeBuffer("again")), -1);
    EXPECT_EQ(package->AddFile(u"STORED.txt", MakeBuffer("again")), -1);
    EXPECT_EQ(Read(package, u"stored.txt"), "plain") << "readable before it is written";
    package->SetComment("about");
    EXPECT_TRUE(package->Close());
    // The package was created and then closed, so it takes no more files.
    EXPECT_EQ(package->AddFile(u"late.txt", MakeBuffer("x")), -1);
    // testzip compares the checksums. The last number is the method: 0 is stored, as level 0 asked
    // for, and 8 is deflate.
    EXPECT_EQ(Python("z = zipfile.ZipFile('ours.zip')\n"
                     "assert z.testzip() is None\n"
                     "print(z.comment, [(i.filename, i.file_size, i.compress_type) for i in z.infolist()], end='')"),
              "b'about' [('stored.txt', 5, 0), ('Deep/caf\xC3\xA9.txt', 300000, 8)]");

    // The names are awkward on purpose: a folder entry, a backslash, a leading dot, steps upwards
    // and a double slash. After C++ and Python have both read the escapes, one backslash is left
    // in the archive.
    Python("z = zipfile.ZipFile('theirs.zip', 'w', zipfile.ZIP_DEFLATED)\n"
           "z.writestr('A/B/one.txt', 'first' * 1000)\n"
           "z.writestr('A/empty/', '')\n"
           "z.writestr('./C\\\\two.txt', 'second')\n"
           "z.writestr('../../D//up.txt', 'third')\n"
           "z.comment = 'caf\xC3\xA9'.encode()\n"
           "z.close()");
    const auto theirs = LoadPackage(u"theirs.zip");
    ASSERT_TRUE(theirs);
    // The entry of the empty folder counts too, so the valid indices are 0 to 3, and 4 and -1 give
    // an empty name.
    EXPECT_EQ(theirs->CountFiles(), 4);
    EXPECT_EQ(theirs->GetFileName(0), u"A/B/one.txt");
    EXPECT_EQ(theirs->GetFileName(2), u"C/two.txt");
    EXPECT_EQ(theirs->GetFileName(3), u"D/up.txt") << "no name leads out of the folder that it is unpacked into";
    EXPECT_EQ(Read(theirs, u"D/up.txt"), "third");
    EXPECT_EQ(theirs->GetFileName(4), u"");
    EXPECT_EQ(theirs->GetFileName(-1), u"");
    EXPECT_EQ(theirs->GetComment(), u"caf\u00E9");
    EXPECT_EQ(theirs->FileSize(u"a/b/ONE.txt"), 5000);
    // An absolute path below the current folder finds the packaged file as well.
    EXPECT_EQ(Read(theirs, CurrentDir() + u"/c/two.txt"), "second");
    // 2 stands for a folder, whether it has an entry of its own, like A/empty, or merely follows
    // from a file inside it, like C.
    EXPECT_EQ(theirs->FileType(u"a/EMPTY"), 2);
    EXPECT_EQ(theirs->FileType(u"C"), 2);
    EXPECT_EQ(theirs->FileType(u"C/none"), 0);
    std::vector<WString> names;
    // Lists direct children alone: B appears, but not the one.txt inside it.
    theirs->LoadDir(names, u"a");
    std::sort(names.begin(), names.end());
    EXPECT_EQ(names, (std::vector<WString>{ u"B", u"empty" }));
    EXPECT_TRUE(theirs->ExtractFile(u"C/two.txt", u"two.txt"));
    EXPECT_EQ(Get("two.txt"), "second");
}

TEST_F(PackageTest, ChangesReachTheFileOnlyWhole)
{
    MakePackage(u"a.zip", { { "one", "1" }, { "two", "2" }, { "three", "3" } });
    auto package = LoadPackage(u"a.zip");
    EXPECT_TRUE(package->DeleteFile(u"ONE"));
    EXPECT_FALSE(package->DeleteFile(u"one"));
    EXPECT_EQ(package->CountFiles(), 2);
    // With "one" gone the others move up, so three is 0, two is 1, and the file added next gets 2.
    EXPECT_EQ(package->GetFileName(0), u"three");
    EXPECT_EQ(package->AddFile(u"one", MakeBuffer("new")), 2);

    // A callback that returns false calls off the writing: the archive keeps its three old names
    // and the package its pending changes.
    EXPECT_FALSE(package->Close([](float, std::shared_ptr<Object>) { return false; }));
    EXPECT_EQ(Python("print(sorted(zipfile.ZipFile('a.zip').namelist()), end='')"), "['one', 'three', 'two']");
    EXPECT_EQ(Read(package, u"one"), "new") << "the changes are still pending";
    // Static, so that a lambda without captures can reach it. Starting at -1 lets a first progress
    // of 0 pass.
    static float last;
    last = -1;
    EXPECT_TRUE(package->Close(
        [](float done, std::shared_ptr<Object> package)
        {
            EXPECT_GE(done, last);
            last = done;
            const auto archive = std::static_pointer_cast<Package>(package); // may be looked at, no more
            EXPECT_EQ(archive->CountFiles(), 3);
            EXPECT_FALSE(archive->ReadFile(u"two") || archive->DeleteFile(u"two") || archive->Close());
            return true;
        }));
    EXPECT_EQ(last, 1);
    // A successful Close leaves the package shut: nothing can be read until LoadPackage opens the
    // same object again.
    EXPECT_EQ(Read(package, u"one"), "(none)");
    EXPECT_EQ(LoadPackage(u"a.zip"), package) << "opened again, not anew";
    EXPECT_EQ(Read(package, u"one"), "new");

    // Leaves an archive without entries, which must still be a valid zip file that loads.
    for (const char16_t* name : { u"one", u"two", u"three" }) EXPECT_TRUE(package->DeleteFile(name));
    package->SetComment("empty");
    package = nullptr; // writes too
    EXPECT_EQ(Python("z = zipfile.ZipFile('a.zip')\nprint(z.namelist(), z.comment, end='')"), "[] b'empty'");
    package = LoadPackage(u"a.zip");
    ASSERT_TRUE(package);
    EXPECT_EQ(package->CountFiles(), 0);
}

TEST_F(PackageTest, LoadingSharesAndFollowsTheFile)
{
    MakePackage(u"Data.zip", { { "a", "1" } });
    PrintLog log;
    const auto package = LoadPackage(u"Data.zip");
    EXPECT_EQ(LoadPackage(u"data.ZIP"), package);
    // An unmanaged load makes an object of its own and does not replace the shared one, as the
    // third load confirms.
    const auto other = LoadPackage(u"Data.zip", LOAD_UNMANAGED | LOAD_QUIET);
    EXPECT_NE(other, package);
    EXPECT_EQ(LoadPackage(u"Data.zip"), package);

    MakePackage(u"new.zip", { { "a", "2" } });
    std::filesystem::rename("new.zip", "Data.zip");
    // The open package keeps reading the file it was opened from, although another has taken its
    // name. The next LoadPackage notices the exchange and brings the shared object up to date.
    EXPECT_EQ(Read(package, u"a"), "1");
    EXPECT_EQ(Read(LoadPackage(u"Data.zip"), u"a"), "2");
    std::filesystem::rename("Data.zip", "new.zip");
    Put("Data.zip", "no archive");
    // A reload that fails must leave the former content readable.
    EXPECT_TRUE(!package->Reload() && Read(package, u"a") == "2");
    std::filesystem::rename("new.zip", "Data.zip");
    Put("no.zip", "no archive");
    Put("empty.zip", "");
    EXPECT_FALSE(LoadPackage(u"no.zip"));
    EXPECT_FALSE(LoadPackage(u"empty.zip", LOAD_QUIET));
    EXPECT_FALSE(LoadPackage(u"missing.zip", LOAD_QUIET));
    // Data.zip appears twice, for the first load and for the one after the exchange. Loads that
    // found the shared object unchanged print nothing, nor do the quiet ones, even when they fail.
    EXPECT_EQ(log.GetLines(),
              (std::vector<std::string>{ "Loading package \"Data.zip\"", "Loading package \"Data.zip\"",
                                         "Loading package \"no.zip\"", "Error: Failed to load package \"no.zip\"" }));
}

TEST_F(PackageTest, OpeningAFileToWriteHidesNoPackagedOne)
{
    MakePackage(u"game.zip", { { "level.txt", "packaged" }, { "Sounds/bell.txt", "ding" } });
    const auto package = LoadPackage(u"game.zip");
    // A folder in the package is not a file to open.
    EXPECT_FALSE(OpenFile(u"Sounds"));
    const auto stream = OpenFile(u"Level.txt");
    ASSERT_TRUE(stream);
    EXPECT_EQ(stream->ReadString(), "packaged");
    EXPECT_ERROR(stream->WriteByte(1), "Stream has no write permission.");
    // Had OpenFile created Level.txt for writing, an empty file would now hide the packaged one.
    EXPECT_EQ(List(), std::vector<std::string>{ "game.zip" });

    package->SetPassword(u"secret");
    package->Restrict();
    {
        const ScriptReadScope scope;
        // Inside the scope a restricted package refuses the file, and the refusal must not lead to
        // an empty level.txt on disk either.
        EXPECT_FALSE(OpenFile(u"level.txt"));
    }
    EXPECT_EQ(List(), std::vector<std::string>{ "game.zip" });

    Put("level.txt", "the user's own");
    // A file on disk goes before the packaged one and is opened for writing without being cut, so
    // three bytes change and the rest stays.
    OpenFile(u"level.txt")->WriteString("THE", false);
    EXPECT_EQ(Get("level.txt"), "THE user's own");
}

TEST_F(PackageTest, PasswordsGuardTheContent)
{
    // A password applies to the files added while it is set: "a" is encrypted and "b" is not.
    auto package = CreatePackage(u"a.zip");
    package->SetPassword(u"secret");
    package->AddFile(u"a", MakeBuffer("hidden text"));
    package->SetPassword(u"");
    package->AddFile(u"b", MakeBuffer("open"));
    package->Close();
    EXPECT_EQ(Get("a.zip").find("hidden text"), std::string::npos);

    package = LoadPackage(u"a.zip");
    EXPECT_EQ(Read(package, u"a"), "(none)");
    EXPECT_EQ(Read(package, u"b"), "open");
    package->SetPassword(u"wrong");
    EXPECT_EQ(Read(package, u"a"), "(none)");
    package->SetPassword(u"secret");
    EXPECT_EQ(Read(package, u"a"), "hidden text");

    EXPECT_FALSE(package->IsRestricted());
    package->Restrict();
    package->SetPassword(u"");
    EXPECT_TRUE(package->IsRestricted());
    // The empty password set after Restrict has no effect: "a" still opens, so "secret" remains in
    // use.
    EXPECT_TRUE(ReadFile(u"a"));
    // Lasts until the end of the test. It shuts out "b" too, although that file has no password.
    const ScriptReadScope scope;
    EXPECT_FALSE(ReadFile(u"a"));
    EXPECT_FALSE(LoadBuffer(u"b"));
}

TEST_F(PackageTest, AnAuthenticationCodeStandsForAMissingChecksum)
{
    const std::string text = "more than twenty bytes, more than twenty bytes";
    // Level 0 stores the text and level 9 compresses it, so both ways of reading are covered.
    for (const int level : { 0, 9 })
    {
        const auto made = CreatePackage(u"a.zip");
        made->SetPassword(u"secret");
        made->AddFile(u"a", MakeBuffer(text), level);
        made->Close();
        std::string file = Get("a.zip");
        // Finds the start of the central directory. With one entry, the last such signature is the
        // right one.
        const size_t directory = file.rfind("PK\1\2");
        // The checksum lies 14 bytes into the local header, which begins the file, and 16 bytes
        // into the directory entry. Both become zero, so it can no longer vouch for the content.
        for (const size_t checksum : { size_t(14), directory + 16 }) file.replace(checksum, 4, 4, '\0');
        const auto read = [](const std::string& bytes, const WString& password)
        {
            Put("b.zip", bytes);
            const auto package = LoadPackage(u"b.zip", LOAD_UNMANAGED | LOAD_QUIET);
            package->SetPassword(password);
            return Read(package, u"a");
        };
        EXPECT_EQ(read(file, u"secret"), text) << level;
        EXPECT_EQ(read(file, u"wrong"), "(none)") << level;
        for (size_t place = directory - 30; place < directory; ++place) // the content's end and the code
        {
            std::string forged = file;
            // Flips one bit at a time; a single wrong bit must be enough to give no text at all.
            forged[place] ^= 1;
            EXPECT_EQ(read(forged, u"secret"), "(none)") << level << " at " << place;
        }
    }
}

TEST_F(PackageTest, DeepNamesCostNoMoreThanTheirBytes)
{
    // The first name asks for 32,000 nested folders and is left out, which leaves 100 + 3 entries.
    // The three short names sort around "D1/" and "a/", since a dot comes before the slash and a
    // zero after it, so a search by prefix could easily miss or add one.
    Python("z = zipfile.ZipFile('deep.zip', 'w')\n"
           "z.writestr('x/' * 32000 + 'f', '')\n"
           "for i in range(100): z.writestr(f'D{i}/' + 'a/' * 2000 + 'f', 'deep')\n"
           "for name in ['D1.txt', 'D1/a.txt', 'D1/a0']: z.writestr(name, '')\n"
           "z.close()");
    const uint64_t before = Platform::GetMemoryUsage();
    const auto package = LoadPackage(u"deep.zip");
    EXPECT_EQ(package->CountFiles(), 103);
    EXPECT_EQ(package->FileType(u"x"), 0);
    EXPECT_EQ(package->GetCasedName(u"d7/A/A"), u"D7/a/a");
    // The hundred names imply 200,000 folders. Keeping a full path for each would take about 4
    // million characters per name, or 400 million in all, far above this limit of 50 MiB.
    EXPECT_LT(Platform::GetMemoryUsage(), before + (50 << 20));
    std::vector<WString> names;
    package->LoadDir(names, u"d1");
    // "a" appears once despite its deep content, and D1.txt is absent because it lies beside the
    // folder.
    EXPECT_THAT(names, testing::UnorderedElementsAre(u"a", u"a.txt", u"a0"));
}

/// Whatever is broken in an archive, a file comes out whole or not at all.
TEST_F(PackageTest, DamageIsNoticed)
{
    const std::map<std::string, std::string> files{ { "stored", "0123456789" }, { "packed", std::string(5000, 'p') } };
    const auto made = CreatePackage(u"good.zip");
    made->AddFile(u"stored", MakeBuffer(files.at("stored")), 0);
    made->AddFile(u"packed", MakeBuffer(files.at("packed")));
    made->Close();
    const std::string good = Get("good.zip");

    int opened = 0;
    // An archive may be refused as a whole, but once it opens, each file has to be complete or
    // absent. Partial or altered text fails the test.
    const auto check = [&](const std::string& bytes)
    {
        Put("bad.zip", bytes);
        const auto package = LoadPackage(u"bad.zip", LOAD_UNMANAGED | LOAD_QUIET);
        if (!package) return;
        ++opened;
        for (const auto& [name, text] : files)
        {
            const std::string read = Read(package, name);
            ASSERT_TRUE(read == text || read == "(none)") << name << ": " << read.substr(0, 50);
        }
    };
    // Cuts the archive at each possible length. None of these pieces may open, not even the one
    // that lacks a single byte.
    for (size_t length = 0; length < good.size(); ++length) check(good.substr(0, length));
    EXPECT_EQ(opened, 0);
    for (size_t i = 0; i < good.size(); ++i)
    {
        // Changes the lowest bit, the highest bit and then all bits of the byte.
        for (const int change : { 0x01, 0x80, 0xFF })
        {
            std::string bad = good;
            bad[i] ^= change;
            check(bad);
        }
    }
    // Some changed archives must still open, or the loop would never have compared any content.
    EXPECT_GT(opened, 0);
}

TEST_F(PackageTest, AFewBytesDoNotFillTheMemory)
{
    // Builds the archives by hand, because their size comes from repetition: one compressed MiB of
    // zeros ends in a full flush, so the same piece can follow itself any number of times. The
    // checksum and the sizes are true, so nothing but the amount sets "bomb" apart from "honest".
    Python(R"(
import struct, zlib
def put(archive, name, megabytes):
    packer = zlib.compressobj(9, zlib.DEFLATED, -15)
    piece = packer.compress(bytes(1 << 20)) + packer.flush(zlib.Z_FULL_FLUSH)
    sum = 0
    for i in range(megabytes): sum = zlib.crc32(bytes(1 << 20), sum)
    data = piece * megabytes + b'\3\0'
    head = struct.pack('<5H3I2H', 20, 0, 8, 0, 33, sum, len(data), megabytes << 20, len(name), 0)
    archive.write(b'PK\3\4' + head + name + data)
    entry = b'PK\1\2\x14\0' + head + bytes(14) + name
    archive.write(entry + b'PK\5\6' + struct.pack('<4H2IH', 0, 0, 1, 1, len(entry), 30 + len(name) + len(data), 0))
for name, megabytes in ('honest', 100), ('bomb', 1100):
    with open(name + '.zip', 'wb') as archive: put(archive, b'zeros', megabytes)
)");
    // 100 MiB must arrive in full, while 1100 MiB are refused, which counts as size 0 here.
    for (const auto& [name, size] : { std::pair("honest.zip", 100ull << 20), std::pair("bomb.zip", 0ull) })
    {
        const auto stream = LoadPackage(name)->ReadFile(u"zeros");
        EXPECT_EQ(stream ? stream->GetSize() : 0, size) << name;
    }
}

TEST_F(PackageTest, ManyThreadsReadOnePackage)
{
    std::map<std::string, std::string> files;
    // Length and letter both depend on the number: file0 is empty and file49 holds 49,000 letters.
    // A mix-up between threads therefore shows in the text.
    for (int i = 0; i < 50; ++i) files["file" + std::to_string(i)] = std::string(i * 1000, static_cast<char>('A' + i));
    MakePackage(u"a.zip", files);
    const auto package = LoadPackage(u"a.zip");
    // Starts after the package has been loaded, so the line about loading is not among those
    // counted below.
    const PrintLog log;
    std::vector<std::thread> threads;
    std::atomic<int> wrong = 0;
    for (int seed = 0; seed < 8; ++seed)
    {
        threads.emplace_back(
            [&, seed]
            {
                // A fixed seed per thread makes the choice of files the same in each run.
                std::mt19937 random(seed);
                for (int i = 0; i < 100; ++i)
                {
                    const int number = random() % 50;
                    const std::string name = "file" + std::to_string(number);
                    // Names no package: the folder holds just a.zip, so the text has to come from
                    // the loaded package.
                    if (LoadString(name) != files.at(name)) ++wrong;
                    Print(number);
                }
            });
    }
    for (auto& thread : threads) thread.join();
    EXPECT_EQ(wrong, 0);
    // 8 threads print 100 lines each; a lost or merged line would change the count.
    EXPECT_EQ(log.GetLines().size(), 800u);
}

}
