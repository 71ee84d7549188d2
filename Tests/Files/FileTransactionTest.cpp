/*
 * Checks that a FileTransaction changes a folder as a whole or not at all. The tests of writing
 * lay out files and links, hand new texts to Add, which leaves the visible files as they were, and
 * then call Commit or drop the transaction. Afterwards they compare names, contents, links and
 * times with what stood there before. One more test asks IsFree whether a file may be taken by a
 * given owner.
 */
#include "Files/FileTransaction.h"
#include "Tests/Files/Folder.h"

#include <csignal>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

using namespace Corvane;
using testing::ElementsAre;
namespace fs = std::filesystem;

using Transaction = FolderTest;

TEST_F(Transaction, NothingChangesBeforeTheCommit)
{
    Put("Old.txt", "old");
    // The first pass drops its transaction without a commit. Anything it left behind would break
    // the second pass, which expects "old(missing)" again, or the listing at the end.
    for (const bool commit : { false, true })
    {
        FileTransaction files;
        ASSERT_TRUE(files.Add(u"old.TXT", { "one", "two" }) && files.Add(u"empty.txt", {}));
        // A missing folder and the folder itself are refused, yet these failures do not spoil the
        // transaction: the commit below still succeeds.
        EXPECT_FALSE(files.Add(u"nowhere/a.txt", {}) || files.Add(u".", { "folder" }));
        // The first Add works and the second fails, so Attempt has to take back half.txt as well;
        // the final listing would show it otherwise.
        EXPECT_FALSE(files.Attempt([&] { return files.Add(u"half.txt", { "a" }) && files.Add(u"nowhere/b.txt", {}); }));
        EXPECT_TRUE(!files.IsFree(u"./Empty.txt") && files.IsFree(u"other.txt"));
        EXPECT_EQ(Get("Old.txt") + Get("empty.txt"), "old(missing)");
        ASSERT_TRUE(!commit || files.Commit());
    }
    EXPECT_EQ(Get("Old.txt"), "onetwo");
    EXPECT_THAT(List(), ElementsAre("Old.txt", "empty.txt"));
}

TEST_F(Transaction, AFailingRenameBringsTheOldFilesBack)
{
    // Last/c is the fourth of five added paths, so there are files on both sides of the one that
    // fails.
    const std::function<void()> obstacles[] = {
        [] { fs::remove("Last/c"), fs::create_directory("Last/c"); },
        [] { fs::remove("Last/" + List("Last")[0]); }, // the new version, once the old one has been set aside
    };
    fs::create_symlink("a", "link");
    for (const auto& obstruct : obstacles)
    {
        fs::remove_all("Last");
        Put("a", "old a");
        Put("Last/c", "old c");
        const auto time = fs::last_write_time("a");
        FileTransaction files;
        for (const char* path : { "a", "new", "link", "Last/c", "after" }) ASSERT_TRUE(files.Add(path, { path }));
        obstruct();
        EXPECT_FALSE(files.Commit());
        // Comparing the time as well tells the old file from a new one with the same text.
        EXPECT_TRUE(Get("a") == "old a" && fs::last_write_time("a") == time && fs::is_symlink("link"));
        EXPECT_THAT(List(), ElementsAre("Last", "a", "link"));
        EXPECT_THAT(List("Last"), ElementsAre("c"));
    }
    EXPECT_EQ(Get("Last/c"), "old c");
}

TEST_F(Transaction, OnlyTheNamedFileMayBeALink)
{
    for (const char* name : { "diary", "letter", "locked" }) Put(name, "mine");
    fs::permissions("diary", fs::perms::owner_all);
    fs::permissions("locked", fs::perms::owner_read);
    fs::create_directory("Folder");
    fs::create_symlink("diary", "car");
    // Covers a link to a file, a link to a link, a read-only goal, a folder, a missing goal, a
    // loop and a device.
    const std::pair<const char*, const char*> links[] = {
        { "car.bin", "diary" }, { "car.dds", "./car.bin" }, { "car.mat", "locked" },    { "car.png", "Folder" },
        { "car.mtl", "later" }, { "car.obj", "car.obj" },   { "car.tga", "/dev/null" },
    };
    for (const auto& [link, goal] : links) fs::create_symlink(goal, link);
    fs::create_hard_link("letter", "car.meta");

    FileTransaction files(u"car");
    for (const auto& [link, goal] : links) EXPECT_TRUE(files.Add(link, { "new" })) << link;
    EXPECT_TRUE(files.Commit());
    // The goal diary is executable, so the missing execute bit shows that a replaced link does not
    // take over the permissions of its goal.
    for (const auto& [link, goal] : links)
        EXPECT_TRUE(!fs::is_symlink(link) && Get(link) == "new" &&
                    (fs::status(link).permissions() & fs::perms::owner_exec) == fs::perms::none)
            << link;
    EXPECT_EQ(Get("diary") + Get("locked") + Get("later"), "minemine(missing)");

    // "./car" is the file named in the constructor, so its link stays and diary receives the text.
    // car.meta is another name, so its hard link is cut and letter keeps "mine".
    FileTransaction named(u"car");
    EXPECT_TRUE(named.Add(u"./car", { "new" }) && named.Add(u"car.meta", { "new" }) && named.Commit());
    EXPECT_TRUE(fs::is_symlink("car"));
    EXPECT_EQ(Get("diary") + Get("letter"), "newmine");
}

TEST_F(Transaction, TheNextSaveClearsWhatAKilledProcessHasLeft)
{
    Put("my.part~", "mine");
    const pid_t child = fork();
    if (child == 0)
    {
        FileTransaction files;
        files.Add(u"a", { "half" });
        // SIGKILL lets no destructor run, so the unfinished file stays next to my.part~, which
        // makes two entries.
        kill(getpid(), SIGKILL);
    }
    ASSERT_EQ(waitpid(child, nullptr, 0), child);
    EXPECT_EQ(List().size(), 2u);

    // Both transactions are open at once: clearing leftovers must spare the pending files of the
    // other one, and also my.part~, which merely looks like a leftover.
    FileTransaction files, others;
    ASSERT_TRUE(files.Add(u"b", { "b" }) && others.Add(u"c", { "c" }) && files.Commit() && others.Commit());
    EXPECT_THAT(List(), ElementsAre("b", "c", "my.part~"));
}

TEST_F(Transaction, AFileIsItsOwnersOnlyWhenThatNamesItThere)
{
    Put("a.dds", "somebody's");
    const std::pair<const char*, bool> owners[] = {
        { "", false }, { "\"../a.dds\"", false }, { "./a.dds", true }, { "\"../a.dds\", \"./a.dds\"", true }
    };
    for (const auto& [text, free] : owners)
    {
        Put("owner.mat", text);
        EXPECT_EQ(FileTransaction().IsFree(u"a.dds", u"owner.mat"), free) << text;
    }
}

TEST_F(Transaction, ItHoldsMoreFilesThanCanBeOpen)
{
    rlimit usual;
    getrlimit(RLIMIT_NOFILE, &usual);
    // Lowering just the soft limit lets the test restore it later. With 200 files against 128
    // descriptors, a transaction that kept one open per file would fail.
    const rlimit few = { 128, usual.rlim_max };
    setrlimit(RLIMIT_NOFILE, &few);
    FileTransaction files;
    for (int i = 0; i < 200; i++) EXPECT_TRUE(files.Add(WString(i), { "x" }));
    EXPECT_TRUE(files.Commit());
    setrlimit(RLIMIT_NOFILE, &usual);
    EXPECT_EQ(List().size(), 200u);
}
