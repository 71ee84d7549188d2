/*
 * Tests the way from a service's file list to the shell scripts that install and remove a build.
 * The first tests check which entries of a list are taken, skipped or refused. The others fill a
 * plan with downloads, write its script and run it on real folders with the system's own tools,
 * then compare the whole tree. Many of them break the script off at one step after another, or put
 * links, odd names and missing rights in its way. An install must end as the complete old build or
 * the complete new one, with the user's files kept in both cases.
 */
#include "../Files/Folder.h"

#include "Client/InstallPlan.h"
#include "Client/ShellScript.h"
#include "Client/UninstallPlan.h"
#include "Files/Process.h"
#include "Platform/FileSystem.h"

#include <nlohmann/json.hpp>

#include <unistd.h>

namespace Hub
{

namespace fs = std::filesystem;
using nlohmann::json;
using testing::ElementsAre;
using testing::HasSubstr;

// Makes one entry as the service lists it. Name, size and type are JSON values so that a test can
// pass a wrong type; type 1 is a file.
static json Entry(const json& name, uint64_t time = 1000, const json& size = 1, const json& type = 1)
{
    return { { "name", name }, { "type", type }, { "time", time }, { "size", size } };
}

TEST(FileListTest, OnlyFilesForThisMachineAreTaken)
{
    // Two files come out of these twelve entries. Skipped are those for Linux, the one of type 2,
    // the size given as text, names without a known first folder, and whatever has no name that is
    // text.
    const json list = { Entry("common/editor.exe", 5, 7),
                        Entry("win32/Scripts/a b.lua"),
                        Entry("linux/notes.txt"),
                        Entry("linux/../../notes.txt"), // is not installed, so it does no harm
                        Entry("common/folder", 1, 1, 2),
                        Entry("common/odd", 1, "5"),
                        Entry("common"),
                        Entry("Editor.exe"),
                        Entry(7),
                        "common/text",
                        nullptr,
                        Entry("win32/Editor.exe", 6, 8) };
    std::vector<ListedFile> files;
    WString message;
    ASSERT_TRUE(ReadFileList(list, files, message)) << message.ToUtf8();
    ASSERT_EQ(files.size(), 2);
    // The two names differ in case alone and count as the same file. The later entry takes over
    // the earlier one's place in the list, with time 6 and size 8 instead of 5 and 7.
    EXPECT_EQ(files[0].name, "win32/Editor.exe"); // replaces the common one
    EXPECT_EQ(files[0].localname, "Editor.exe");
    EXPECT_EQ(files[0].time, 6);
    EXPECT_EQ(files[0].size, 8);
    EXPECT_EQ(files[1].localname, "Scripts/a b.lua");
}

TEST(FileListTest, AnUnsafeEntryStopsTheInstall)
{
    std::string deep = "common/a"; // no disk has such a folder, and each look for it would take seconds
    for (int i = 0; i < 100000; ++i) deep += "/a";
    // Each of these is refused: parts that are ".", ".." or empty, a missing file name,
    // backslashes, control characters, and a path that is far too long.
    const std::string names[] = {
        "common/../../.bashrc", "common/a/../b",      "common/./a",   "common//etc/passwd", "win32/", "common/a/",
        "common/a\\..\\b",      "common/a\nrm -rf ~", "common/a\x7F", "common/..",          deep
    };
    for (const std::string& name : names)
    {
        std::vector<ListedFile> files;
        WString message;
        // The good entry does not save the list. One bad name refuses all of it, so no part of
        // such a build is installed.
        EXPECT_FALSE(ReadFileList({ Entry("common/good"), Entry(name) }, files, message)) << name;
        // Eight characters are enough to recognise the name, and they end before the control
        // characters and the long rest: "common/a" for the one with the line break.
        EXPECT_THAT(message.ToUtf8(), HasSubstr(name.substr(0, 8)));
    }
    std::vector<ListedFile> files;
    WString message;
    // A negative size refuses the list, while a size of the wrong type merely skips its entry.
    // json::array is spelled out because braces around a single JSON value may copy it instead of
    // making a list.
    EXPECT_FALSE(ReadFileList(json::array({ Entry("common/negative", 1, -1) }), files, message));
}

/// Runs the scripts of plans on real folders.
class ScriptTest : public FolderTest
{
protected:
    ScriptTest()
    {
        // Both folders have a name that falls apart in a shell unless it is quoted, so every
        // script in these tests is checked for that too.
        plan.installpath = (folder / "the program's").string();
        plan.downloadpath = (folder / "down loads").string();
        fs::create_directories(plan.downloadpath.c_str());
        fs::create_directories(plan.installpath.c_str());
        // Other users may pass through the folder above, or the user of RunAsUser could not reach
        // the test's files.
        fs::permissions(folder.parent_path().parent_path(), fs::perms::others_exec, fs::perm_options::add);
    }

    /// Adds a downloaded file to the plan.
    void Download(const std::string& name, const std::string& text)
    {
        Put(fs::path(plan.downloadpath.c_str()) / name, text);
        plan.files.push_back({ name });
    }

    /// The same for an archive of what lies in a folder.
    void DownloadArchive(const std::string& name, const std::string& source)
    {
        const fs::path archive = fs::path(plan.downloadpath.c_str()) / name;
        fs::create_directories(archive.parent_path());
        // The archive holds "." and all below it, so the files unpack directly into the folder in
        // which the archive itself is listed: Data/Assets.zip with "tool" gives Data/tool.
        ASSERT_EQ(RunProgram({ u"bsdtar", u"-C", source, u"-a", u"-cf", archive.string(), u"." }), 0);
        plan.files.push_back({ name, InstallPlan::UNPACK });
    }

    /// The same for entries that no folder could hold, as Python writes them: ('name', mode, 'content'), ...
    void DownloadEntries(const std::string& name, const std::string& entries)
    {
        // The upper 16 bits of external_attr hold the Unix mode, kind of file included. So 0o40300
        // makes a folder and 0o120777 a link, whose content is its target.
        const std::string code = "import sys, zipfile\nwith zipfile.ZipFile(sys.argv[1], 'w') as z:\n"
                                 "  for name, mode, content in [" +
                                 entries +
                                 "]:\n"
                                 "    i = zipfile.ZipInfo(name); i.external_attr = mode << 16; z.writestr(i, content)";
        ASSERT_EQ(RunProgram({ u"python3", u"-c", code, plan.downloadpath + "/" + name }), 0);
        plan.files.push_back({ name, InstallPlan::UNPACK });
    }

    /// Rights mean nothing to root, who gives the whole folder to another user for this.
    int RunAsUser(const String& script)
    {
        // An ordinary user is already held back by rights, so the script runs as it is. Root
        // writes the script first and then gives everything away, the script included; -h changes
        // links themselves and not what they point to.
        if (getuid() != 0) return Run(script);
        Put("script", script);
        EXPECT_EQ(RunProgram({ u"chown", u"-hR", u"65534:65534", u"." }), 0);
        return RunProgram({ u"setpriv", u"--reuid=65534", u"--regid=65534", u"--clear-groups", u"/bin/sh", u"script" });
    }

    /// As the client has seen a file of the build.
    std::string Mark(const std::string& name) const
    {
        // The mark describes the file as it is at this moment, so it has to be taken after the
        // build's file is put there and before the user's change. A file changed since no longer
        // matches.
        return MarkFile(Platform::GetLinkInfo(plan.installpath + "/" + name), name);
    }

    /// Whatever is there counts as the build's.
    UninstallPlan PlanRemoval() const
    {
        UninstallPlan removal;
        removal.installpath = plan.installpath;
        for (const auto& [name, text] : GetTree(plan.installpath)) removal.own[name] = { Mark(name) };
        return removal;
    }

    String WriteRemoval(const json& names) const
    {
        UninstallPlan removal = PlanRemoval();
        // LookBelow judges each name by what lies in the install folder while the script is being
        // written. With an empty list the script removes no listed file but still takes back an
        // install that was broken off, which is what many tests use it for.
        removal.Add(names, [&](const String& name) { return LookBelow(plan.installpath, name); });
        return removal.WriteScript();
    }

    int Run(const String& script)
    {
        Put("script", script);
        return RunProgram({ u"/bin/sh", u"script" });
    }

    /// With a stand-in of perl, which fails at one step of a task, or ends there with its script.
    int RunBroken(const std::string& task, int step, bool iskill, const String& script)
    {
        // Replaces rename and mkdir and counts their calls. At call number STEP it either kills
        // the calling shell and itself, or sets the error to 5 and reports failure without doing
        // anything. The module is loaded with -M, before the script's own code is compiled, so its
        // calls meet the replacements.
        Put("Steps.pm", R"perl(
            my $steps = 0;
            sub fails { ++$steps == $ENV{STEP} && ($ENV{KILL} ? kill KILL => getppid, $$ : ($! = 5)) }
            *CORE::GLOBAL::rename = sub { !fails() && CORE::rename $_[0], $_[1] };
            *CORE::GLOBAL::mkdir = sub { !fails() && CORE::mkdir $_[0] };
            1;
        )perl");
        const std::string place = folder.string();
        // The third argument names the task, and calls for another task go straight to the real
        // perl. A step beyond the last one of the task hits nothing and the script succeeds, which
        // is how the loops over the steps find their end.
        Put("bin/perl", "#!/bin/sh\n[ \"$3\" = " + task +
                            " ] || exec /usr/bin/perl \"$@\"\nSTEP=" + std::to_string(step) +
                            " KILL=" + (iskill ? "1" : "") + " exec /usr/bin/perl -I'" + place + "' -MSteps \"$@\"\n");
        fs::permissions("bin/perl", fs::perms::owner_all);
        return Run(String("PATH='" + place + "/bin':$PATH\n") + script);
    }

    /// Every file below a folder with its text.
    static std::map<std::string, std::string> GetTree(const std::string& folder)
    {
        // Names are given relative to the folder. Empty folders are left out, so tests that must
        // see them use List as well.
        std::map<std::string, std::string> tree;
        const fs::path root = folder;
        for (const auto& entry : fs::recursive_directory_iterator(root))
            if (!entry.is_directory()) tree[entry.path().lexically_relative(root).string()] = Get(entry.path());
        return tree;
    }

    auto GetTree() const { return GetTree(plan.installpath); }

    using Tree = std::map<std::string, std::string>;

    InstallPlan plan;
};

TEST_F(ScriptTest, InstallsFilesAndArchivesWhateverTheirNames)
{
    // If a script left this name open to the shell, it would create a file "broken" or run "id".
    // The other names look like options or contain line breaks.
    const std::string hostile = "$(touch broken) 'x' `id` \"y\" é";
    Put("assets/Sounds/-rf", "sound");
    Put("assets/\n\t/a\nb", "lines");
    Put("assets/tool", "#!/bin/sh\n");
    Download("Editor.exe", "#!/bin/sh\nexit 7\n");
    Download("Scripts/" + hostile, "script");
    Download("-rf", "dash");
    DownloadArchive("Data/Assets.zip", "assets");
    for (int i = 0; i < 450; ++i) Download("Many/" + std::to_string(i), "many");
    Put(plan.installpath + "/Editor.exe", "old");
    Put(plan.installpath + "/Projects/mine", "mine");
    plan.programs = { "Editor.exe", "Data/tool" };
    // The old Editor.exe is marked as the build's own, so it is replaced without a saved copy.
    // Projects/mine is not part of the plan and must stay.
    plan.replaceable = { Mark("Editor.exe") };

    ASSERT_EQ(Run(plan.WriteScript()), 0);
    Tree tree = GetTree();
    // The 450 small files are counted and taken out, which keeps the expected tree readable.
    EXPECT_EQ(std::erase_if(tree, [](const auto& entry) { return entry.first.starts_with("Many/"); }), 450);
    const Tree expected = { { "Editor.exe", "#!/bin/sh\nexit 7\n" },
                            { "Scripts/" + hostile, "script" },
                            { "-rf", "dash" },
                            { "Data/Sounds/-rf", "sound" },
                            { "Data/tool", "#!/bin/sh\n" },
                            { "Projects/mine", "mine" },
                            { "Data/\n\t/a\nb", "lines" } };
    EXPECT_EQ(tree, expected);
    EXPECT_EQ(RunProgram({ plan.installpath + "/Editor.exe" }), 7);
    EXPECT_EQ(RunProgram({ plan.installpath + "/Data/tool" }), 0);
    EXPECT_EQ(GetTree(plan.downloadpath).size(), 1) << "only the archive stays";

    // The plain downloads have been moved away by now. The script must accept the installed files
    // in their stead, as a repeated run would otherwise fail.
    EXPECT_EQ(Run(plan.WriteScript()), 0) << "a second run";
    EXPECT_EQ(GetTree().size(), expected.size() + 450);
}

TEST_F(ScriptTest, InstallsFromOneDiskToAnother)
{
    // /dev/shm is a file system in memory on Linux, so files cannot be renamed into it from the
    // downloads and have to be copied. The folder takes its name from the test's own, so that runs
    // do not meet there.
    plan.installpath = "/dev/shm/" + folder.parent_path().parent_path().filename().string();
    fs::create_directories(plan.installpath.c_str());
    Download("a/b", "b");
    Put("archived/c", "c");
    DownloadArchive("a.zip", "archived");
    // A copy gets the present time unless the script hands the old one on, so 5 is easy to tell
    // from a new one.
    SetFileTime(plan.downloadpath + "/a/b", 5);
    for (int run = 0; run < 2; ++run)
    {
        EXPECT_EQ(Run(plan.WriteScript()), 0);
        EXPECT_EQ(GetTree(), Tree({ { "a/b", "b" }, { "c", "c" } }));
        EXPECT_EQ(FileTime(plan.installpath + "/a/b"), 5);
    }
    // This folder lies outside the one that belongs to the test, so it has to be removed here.
    fs::remove_all(plan.installpath.c_str());
}

TEST_F(ScriptTest, AFailureLeavesTheOldBuildAndTheDownloads)
{
    Put(plan.installpath + "/Editor.exe", "old");
    const Tree before = GetTree();
    const fs::path downloads = plan.downloadpath.c_str();
    Put("leak/away", "");
    fs::create_directories("outside");
    // One archive brings the link "way" and another is to be unpacked in a folder "way". If they
    // shared a folder, the second would write through the link into "outside".
    fs::create_directory_symlink(folder / "outside", "leak/way");
    // These 100000 bytes pack into a small archive but not within the file limit of 20 blocks,
    // which is 20480 bytes even with blocks of 1024. So it is the unpacking that runs out of room.
    Put("fine/file", std::string(100000, 'x'));

    const struct
    {
        const char* name;
        std::function<void()> prepare;
        const char* limit = "";
    } cases[] = {
        { "a missing file", [&] { plan.files.push_back({ "nowhere" }); } },
        { "a damaged archive", [&] { DownloadArchive("a.zip", "fine"), Put(downloads / "a.zip", "PK\3\4 no more"); } },
        { "a wrong byte",
          [&]
          {
              // The content lies in the archive as plain text, so one word can be exchanged for
              // another of the same length. The archive still looks whole and only its checksum
              // gives it away.
              DownloadEntries("e.zip", "('x', 0o100644, 'right')"); // not packed
              std::string archive = Get(downloads / "e.zip");
              Put(downloads / "e.zip", archive.replace(archive.find("right"), 5, "wrong"));
          } },
        { "a full disk", [&] { DownloadArchive("b.zip", "fine"); }, "exec >/dev/null 2>&1; ulimit -f 20\n" },
        { "a link that leads out", [&] { DownloadArchive("c.zip", "leak"), DownloadArchive("way/d.zip", "fine"); } },
        { "a folder in the way", [&] { Put(plan.installpath + "/folder/mine", ""), Download("folder", ""); } },
    };
    for (const auto& one : cases)
    {
        plan.files.clear();
        Download("Editor.exe", "new");
        one.prepare();
        // The limit is a piece of shell text before the script and is empty in most cases. Each
        // run must fail with 1, leave the installed files as they were and keep the good download
        // for the next try.
        EXPECT_EQ(Run(one.limit + plan.WriteScript()), 1) << one.name;
        Tree tree = GetTree();
        // The last case puts this file there itself, so it is no part of the tree from before.
        tree.erase("folder/mine");
        EXPECT_EQ(tree, before) << one.name;
        EXPECT_EQ(Get(downloads / "Editor.exe"), "new") << one.name;
    }
    // The two damaged archives are deleted, so that the next try fetches them anew. b.zip is whole
    // and failed for lack of room, so it stays.
    EXPECT_FALSE(fs::exists(downloads / "a.zip") || fs::exists(downloads / "e.zip")) << "would fail for ever";
    EXPECT_TRUE(fs::exists(downloads / "b.zip"));
    EXPECT_TRUE(fs::is_empty("outside")) << "one archive's link was another one's folder";
}

TEST_F(ScriptTest, WhatAnArchiveSpellsOtherwiseLeavesNoFolderBehind)
{
    Put("archived/a/b/'1'\n", "1");
    Put("archived/a/2", "2");
    Put("archived/a/own", "own");
    fs::create_directories("archived/a/empty");
    DownloadArchive("a.zip", "archived");
    // Each entry holds the name as the archive spells it, then "//" and the name it is to have:
    // "a/2//A/2" turns a/2 into A/2. A slash at the end marks a folder.
    plan.files[0].respelt = { "a//A/", "a/2//A/2", "a/b//A/B/", "a/b/'1'\n//A/B/'1'\n", "a/empty//A/Empty/" };
    plan.files[0].respelt.insert(plan.files[0].respelt.end(), 2, "a/own//A/own"); // some archives name a file twice
    Put("more/3", "3");
    // This archive belongs in the folder "a", which the first one's respelling has turned into
    // "A". Its file must still arrive, as A/3, and no empty "a" may be left over.
    DownloadArchive("a/more.zip", "more"); // into the folder that has just gone
    plan.files[1].respelt = { "a/3//A/3" };
    EXPECT_EQ(Run(plan.WriteScript()), 0);
    EXPECT_EQ(GetTree(), Tree({ { "A/2", "2" }, { "A/3", "3" }, { "A/B/'1'\n", "1" }, { "A/own", "own" } }));
    EXPECT_THAT(List(plan.installpath.c_str()), ElementsAre("A"));
    EXPECT_TRUE(fs::is_empty((plan.installpath + "/A/Empty").c_str()));
}

/// Else a power failure soon afterwards would leave empty files.
TEST_F(ScriptTest, AllIsOnTheDiskBeforeItReplacesTheOldBuild)
{
    Put(plan.installpath + "/a", "old");
    Download("a", "new");
    Put("bin/sync", "#!/bin/sh\ncat a " + QuoteForShell(plan.installpath + "/a") + " >'" + (folder / "seen").string() +
                        "'\nexit 1\n");
    fs::permissions("bin/sync", fs::perms::owner_all);
    EXPECT_EQ(Run(String("PATH='" + folder.string() + "/bin':$PATH\n") + plan.WriteScript()), 0);
    EXPECT_EQ(Get("seen"), "newold");
    EXPECT_EQ(GetTree(), Tree({ { "a", "new" } }));
}

TEST_F(ScriptTest, WhateverStepFailsTheOldBuildStaysWhole)
{
    const std::string install = plan.installpath;
    for (const bool iskill : { false, true })
    {
        fs::remove_all(install);
        // Together with the downloads below this covers each kind of change: the file "a" becomes
        // a folder, the folder "b" a file, "f/g" and the link are replaced, "n/e" is new, and
        // "mine" is the user's.
        for (const char* name : { "a", "b/c/d", "f/g", "mine" }) Put(install + "/" + name, "old");
        fs::create_symlink("mine", install + "/link");
        const Tree before = GetTree();
        // Each round lets the script fail one step later than the one before, until a round gets
        // through without being hit and ends with 0.
        for (int step = 1, code = 1; code != 0; ++step)
        {
            plan.files.clear();
            for (const char* name : { "a/x/y", "b", "f/g", "f/h", "link", "n/e/w" }) Download(name, "new");
            plan.replaceable = { Mark("a"), Mark("b/c/d"), Mark("f/g"), Mark("link") };
            code = RunBroken("place", step, iskill, plan.WriteScript());
            // Success at step 10 or earlier would mean that the failures miss their target, and a
            // failure at step 30 that the loop does not come to an end.
            ASSERT_TRUE(code == 0 ? step > 10 : step < 30);
            if (code == 0) break;
            const auto haschanged = [](const fs::path& work) { return fs::exists(work / "steps"); };
            // A folder with "steps" in it shows that the script had begun to change the install.
            // On even steps the next run is then a new install, otherwise a removal with nothing
            // to remove.
            const bool isold = step % 2 == 0 && std::ranges::any_of(fs::directory_iterator(install), haschanged);
            const String next = isold ? plan.WriteScript() : WriteRemoval(json::array()); // each takes it back
            // After a plain failure the script has already put everything back, so nothing more is
            // run. After a kill the next script does it: the install then ends with 1, because its
            // plan was made for the half-changed folder, and the removal with 0.
            EXPECT_TRUE(!iskill || Run(next) == isold) << "an install was written for what is no longer there";
            EXPECT_EQ(GetTree(), before) << step;
            EXPECT_TRUE(fs::is_symlink(install + "/link")) << step;
            EXPECT_THAT(List(install), ElementsAre("a", "b", "f", "link", "mine")) << step;
        }
        // The seven are a/x/y, b, f/g, f/h, link, n/e/w and mine.
        EXPECT_EQ(GetTree().size(), 7);
    }
}

TEST_F(ScriptTest, TheOldBuildComesBackWholeWhenThatIsBrokenOffToo)
{
    for (int step = 1, code = 1; code != 0; ++step)
    {
        ASSERT_LT(step, 20);
        fs::remove_all(plan.installpath.c_str());
        for (const char* name : { "a", "b", "f/g" }) Put(plan.installpath + "/" + name, "old");
        const Tree before = GetTree();
        plan.files.clear();
        for (const char* name : { "a", "b/c", "f/g", "f/h" }) Download(name, "new");
        plan.replaceable = { Mark("a"), Mark("b"), Mark("f/g") };
        // The install is killed at its seventh step in each round, so that there is something to
        // take back; the next line makes sure of it.
        ASSERT_NE(RunBroken("place", 7, true, plan.WriteScript()), 0);
        ASSERT_NE(GetTree(), before);
        // Now the taking back is broken off as well, one step later in each round, by a kill on
        // even steps and by an error on odd ones. The run after it must finish the work from
        // whatever state it finds.
        code = RunBroken("restore", step, step % 2 == 0, WriteRemoval(json::array()));
        EXPECT_EQ(Run(WriteRemoval(json::array())), 0) << step;
        EXPECT_EQ(GetTree(), before) << step;
    }
}

/// It is his where the client has not seen it so.
TEST_F(ScriptTest, WhatTheUserHasSavedIsKeptWhereverTheScriptIsBrokenOff)
{
    // With ".saved" this name would have 260 characters, more than the 255 bytes that common file
    // systems allow. So it is cut to 240 before the ending is added, which makes 246.
    const std::string longname(254, 'n');
    for (int step = 1, code = 1; code != 0; ++step)
    {
        ASSERT_LT(step, 30);
        fs::remove_all(plan.installpath.c_str());
        for (const char* name : { "build's", "saved/since", "folder/old" }) Put(plan.installpath + "/" + name, "old");
        // The marks are taken before the user saves his own text into saved/since, so that file no
        // longer fits its mark and counts as his.
        plan.replaceable = { Mark("build's"), Mark("saved/since"), Mark("folder/old") };
        plan.files.clear();
        for (const std::string& name : { std::string("build's"), std::string("saved/since"), std::string("same"),
                                         std::string("folder"), longname })
            Download(name, "new");
        // This file has no mark but already holds the new text, so there is nothing to save and no
        // copy appears.
        Put(plan.installpath + "/same", "new");
        Put(plan.installpath + "/saved/since", "his own");
        // The name for a saved copy is taken, so the user's text goes to "since.saved2" and the
        // older copy stays as it is.
        Put(plan.installpath + "/saved/since.saved", "older");
        Put(plan.installpath + "/" + longname, "long");
        const Tree before = GetTree(), after = { { "build's", "new" },
                                                 { "folder", "new" },
                                                 { "same", "new" },
                                                 { "saved/since", "new" },
                                                 { "saved/since.saved", "older" },
                                                 { "saved/since.saved2", "his own" },
                                                 { longname, "new" },
                                                 { longname.substr(0, 240) + ".saved", "long" } };
        code = RunBroken("place", step, true, plan.WriteScript());
        // Takes back an install that was killed half-way and leaves a finished one alone.
        EXPECT_EQ(Run(WriteRemoval(json::array())), 0) << step;
        // Either everything is as before or everything is new. A mixture, or a text of the user's
        // that is in neither tree, fails here.
        EXPECT_THAT(GetTree(), testing::AnyOf(before, after)) << step;
        EXPECT_TRUE(code != 0 || GetTree() == after);
    }
}

TEST_F(ScriptTest, ItsEndIsSeenHoweverMuchItHasTold)
{
    // The numbers make 588895 bytes, far more than a pipe holds by default on Linux. If nobody
    // read them while the script runs, it would block in writing and its end would never come.
    Put("script", "seq 100000 >&2; exit 1");
    const RunningScript script((folder / "script").string(), folder.string(), RunningScript::ALONE);
    for (int i = 0; i < 3000 && !script.HasEnded(); ++i) Sleep(10);
    ASSERT_TRUE(script.HasEnded());
    EXPECT_EQ(script.GetResult().reason, u"1");
}

/// It comes with an archive, or with the build itself. Only the client's own tells truly what to take back.
TEST_F(ScriptTest, AStrangersWorkFolderLeadsNowhere)
{
    const std::string outside = (folder / "outside").string(), program = plan.installpath,
                      work = program + "/.update~x";
    // In each case the folder's list of steps names something outside, directly or through a link:
    // in the install folder, among the new files, or in place of the folder with the old ones. The
    // last case has an empty step.
    const struct
    {
        std::string step, link;
    } cases[] = { { "../outside/victim", "" },
                  { "way/victim", program + "/way" },
                  { "way/own", work + "/new/way" },
                  { "taken", work + "/old" },
                  { "", "" } };
    for (const auto& [step, link] : cases)
    {
        SCOPED_TRACE(step);
        fs::remove_all(program);
        for (const char* name : { "0", "victim" }) Put(outside + "/" + name, "mine");
        for (const char* name : { "own", "new/x" }) Put(work + "/" + name, "");
        Put(work + "/steps", step + std::string(1, '\0'));
        // This folder and the next are left out where the case needs the same path for its link.
        if (link != work + "/old") Put(work + "/old/0", "evil");
        if (link != program + "/way") Put(program + "/way/own", "evil");
        if (!link.empty()) fs::create_directory_symlink(outside, link);
        // The removal must succeed and clear the stranger's folder away without following it.
        // "evil" in place of "mine" would show that a step was carried out.
        EXPECT_EQ(Run(WriteRemoval(json::array())), 0);
        EXPECT_EQ(GetTree(outside), Tree({ { "0", "mine" }, { "victim", "mine" } }));
        EXPECT_FALSE(fs::exists(work));
    }
}

TEST_F(ScriptTest, TheUsersVariablesAndProgramsChangeNothing)
{
    Put("archived/ü/ß", "ß");
    Download("Größe.txt", "g");
    DownloadArchive("Ä/ö.zip", "archived");
    // The script is written before the false programs are put there, so the plan knows nothing of
    // them.
    const String script = plan.WriteScript();
    for (const char* name : { "find", "perl", "bsdtar", "rm", "env", "id", "stat", "mkdir", "flock", "mktemp" })
    {
        Put(plan.installpath + "/" + name, "#!/bin/sh\ntouch '" + folder.string() + "/ran'\n");
        fs::permissions((plan.installpath + "/" + name).c_str(), fs::perms::owner_all);
    }
    ChangeDir(plan.installpath);
    const Tree before = GetTree();
    Put(folder / "script", script);
    // Each variable would change how a tool reads names or what it prints. The "." and the empty
    // entries in PATH stand for the current folder, which is full of programs with the names of
    // the script's tools.
    EXPECT_EQ(RunProgram({ u"env", u"PERL_UNICODE=SA", u"TAR_READER_OPTIONS=zip:hdrcharset=CP437", u"LC_ALL=C",
                           u"PATH=.::" + WString(getenv("PATH")) + u":", u"/bin/sh", (folder / "script").string() }),
              0);
    Tree tree = GetTree();
    // The tree from before already holds the ten false programs, so exactly the two new files are
    // added.
    EXPECT_EQ(tree.size(), before.size() + 2);
    EXPECT_EQ(tree["Größe.txt"], "g");
    EXPECT_EQ(tree["Ä/ü/ß"], "ß");
    EXPECT_FALSE(fs::exists(folder / "ran"));
}

TEST_F(ScriptTest, AnArchiveGetsNoMoreRoomThanItHasToldOf)
{
    Put("archived/large", std::string(1 << 20, 'x'));
    DownloadArchive("a.zip", "archived");
    // The limit is 524288 bytes, half of the 1048576 that the file unpacks to. A file of one
    // repeated letter packs so well that the archive's own size would not give it away.
    plan.files[0].limit = 1 << 19;
    EXPECT_EQ(Run(plan.WriteScript()), 1);
    EXPECT_THAT(GetTree(), testing::IsEmpty());
}

TEST_F(ScriptTest, AClosedFolderHidesNoLink)
{
    Put("outside/victim", "mine");
    // The folder "d" has the mode 0300: it can be entered but not listed, so a search for links
    // does not see "d/l". The link "x" leads through it to "outside", where the download x/victim
    // would land. Root could list the folder anyway, hence RunAsUser.
    DownloadEntries("a.zip", "('d/', 0o40300, ''), ('d/l', 0o120777, '" + (folder / "outside").string() +
                                 "'), ('x', 0o120777, 'd/l')");
    Download("x/victim", "#!/bin/sh\n");
    plan.programs = { "x/victim" };
    EXPECT_EQ(RunAsUser(plan.WriteScript()), 1);
    EXPECT_EQ(Get("outside/victim"), "mine");
    EXPECT_THAT(List(plan.installpath.c_str()), ElementsAre());
}

TEST_F(ScriptTest, ReadOnlyFoldersBlockNothing)
{
    const auto leavework = [&]
    {
        Put(plan.installpath + "/.update~left/own", "");
        Put(plan.installpath + "/.update~left/new/d/left", "");
        // With 0555 not even the owner can delete what lies in the folder until its rights are
        // changed, as may happen with what a broken-off install has left.
        fs::permissions((plan.installpath + "/.update~left/new/d").c_str(), fs::perms(0555));
    };
    // The folder "d" arrives read-only and "e" with the right to enter and nothing else. The
    // script must still be able to move both into place.
    DownloadEntries("a.zip",
                    "('d/', 0o40555, ''), ('d/a', 0o100444, 'a'), ('e/', 0o40100, ''), ('e/b', 0o100644, 'b')");
    leavework();
    EXPECT_EQ(RunAsUser(plan.WriteScript()), 0);
    EXPECT_EQ(GetTree(), Tree({ { "d/a", "a" }, { "e/b", "b" } }));

    leavework();
    const String removal = WriteRemoval(json::array({ "d/a", "e/b" }));
    // A folder without any rights hides its file from the removal, which must report 1 instead of
    // claiming success. Once the rights are back, the same script finishes the work.
    fs::permissions((plan.installpath + "/e").c_str(), fs::perms::none);
    EXPECT_EQ(RunAsUser(removal), 1) << "a file stays";
    fs::permissions((plan.installpath + "/e").c_str(), fs::perms::owner_all);
    EXPECT_EQ(RunAsUser(removal), 0);
    EXPECT_THAT(List(plan.installpath.c_str()), ElementsAre());
}

TEST_F(ScriptTest, AFolderThatCannotBeChangedIsFoundBeforeAnythingIs)
{
    for (const char* name : { "a/x", "m/x", "z/x" })
    {
        Put(plan.installpath + "/" + name, "old");
        Download(name, "new");
    }
    const Tree before = GetTree();
    // The closed folder stands between two open ones in the order of names. If the script noticed
    // it on the way only, "a" would already have been changed.
    fs::permissions((plan.installpath + "/m").c_str(), fs::perms(0555));
    EXPECT_EQ(RunAsUser(plan.WriteScript()), 1);
    EXPECT_EQ(GetTree(), before);
    EXPECT_THAT(List(plan.installpath.c_str()), ElementsAre("a", "m", "z"));
}

TEST_F(ScriptTest, NoLinkAmongTheDownloadsIsFollowed)
{
    const fs::path downloads = plan.downloadpath.c_str();
    Put("outside/victim", "mine");
    const fs::perms rights = fs::status("outside/victim").permissions();
    // Once the download itself is a link and once the folder above it. The link is made for the
    // first part of the name: "tool", and "way" of "way/victim".
    for (const auto& [link, name] : { std::pair("outside/victim", "tool"), { "outside", "way/victim" } })
    {
        fs::create_symlink(folder / link, downloads / *fs::path(name).begin());
        plan.files = { { name } };
        // A program is made executable, which would change the target of a followed link. That is
        // why the rights of the victim are compared as well as its text.
        plan.programs = { name };
        EXPECT_EQ(Run(plan.WriteScript()), 1) << name;
        EXPECT_EQ(Get("outside/victim"), "mine") << name;
        EXPECT_EQ(fs::status("outside/victim").permissions(), rights) << name;
        EXPECT_TRUE(fs::is_empty(downloads)) << "or the next try would fail too";
    }
}

TEST_F(ScriptTest, TheAdministratorTakesDownloadsWithTheUsersRights)
{
    if (getuid() != 0) GTEST_SKIP() << "needs two users";
    Download("-C", "dash");
    // The accent is a character of its own after the "e". The name must reach the disk in just
    // this form, as a composed one would be another file.
    Download("bin/e\u0301", "#!/bin/sh\n");
    DownloadEntries("a.zip", "('a', 0o100644, 'a')");
    plan.programs = { "bin/e\u0301" };
    SetFileTime(plan.downloadpath + "/-C", 5);
    // The user keeps a second name for the same file. If the script moved the download into the
    // install, writing to "kept" later would change the installed file too, so it has to copy.
    fs::create_hard_link((plan.downloadpath + "/-C").c_str(), "kept");
    Put("script", "");
    Put("records/next", "next");
    plan.newrecord = (folder / "records/next").string();
    plan.record = (folder / "records/record").string();
    plan.recordhash = "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855"; // of none
    // The downloads and records now belong to an ordinary user, while the script is run by root.
    ASSERT_EQ(RunProgram({ u"chown", u"-R", u"65534:65534", u"script", u"records", plan.downloadpath }), 0);
    fs::permissions("records", fs::perms::owner_all);
    const Tree installed = { { "-C", "dash" }, { "a", "a" }, { "bin/e\u0301", "#!/bin/sh\n" } };
    for (int run = 0; run < 2; ++run) EXPECT_EQ(Run(plan.WriteScript()), 0);
    Put("kept", "changed by the user");
    EXPECT_EQ(GetTree(), installed);
    EXPECT_EQ(FileTime(plan.installpath + "/-C"), 5);
    EXPECT_EQ(RunProgram({ plan.installpath + "/bin/e\u0301" }), 0);
    EXPECT_EQ(Get("records/record"), "next");

    Download("secret", "for root only");
    // This file belongs to root and nobody else may read it. The script runs as root and must fail
    // nevertheless, since it reads downloads with the rights of the user.
    fs::permissions((plan.downloadpath + "/secret").c_str(), fs::perms::owner_read);
    EXPECT_EQ(Run(plan.WriteScript()), 1);
    EXPECT_EQ(GetTree(), installed);
}

TEST_F(ScriptTest, BothScriptsGiveUpOnALockedFolder)
{
    Put(plan.installpath + "/a", "old");
    Download("a", "new");
    // The patience is set to 0 before the scripts are written, so both give up at once. The old
    // value is put back for the tests that follow.
    const int patience = std::exchange(LockPatience, 0);
    for (const String& script : { plan.WriteScript(), WriteRemoval(json::array({ "a" })) })
    {
        Put("script", script);
        // The outer flock holds the install folder's lock for as long as the script runs, so the
        // script cannot get it and has to leave the file alone.
        EXPECT_EQ(RunProgram({ u"flock", plan.installpath, u"/bin/sh", u"script" }), 1);
        EXPECT_EQ(GetTree(), Tree({ { "a", "old" } }));
    }
    LockPatience = patience;
}

TEST_F(ScriptTest, UninstallRemovesTheProgramsOwnFilesOnly)
{
    const auto put = [&](const std::string& name) { Put(plan.installpath + "/" + name, name); };
    for (const char* name : { "Editor.exe", "-rf", "Scripts/Start/a.lua", "Scripts/b.lua", "Cache/x/y", "Mixed/own",
                              "Mixed/foreign", "mine", "Elsewhere/mine" })
        put(name);
    Put("outside/Start.lua", "mine");
    fs::create_directory_symlink(folder / "outside", (plan.installpath + "/Linked").c_str());
    fs::create_directories((plan.installpath + "/EmptyBefore").c_str());
    fs::create_directories((plan.installpath + "/Emptied/Before").c_str());
    Put("Old.desktop", "");

    // Names with a leading or doubled slash or a "." inside still find their file. "Cache" is a
    // folder, which is not deleted with what is in it, and "Linked/Start.lua" leads through a link
    // to a file of the user's.
    const json names = { "Editor.exe", "/Scripts/Start/a.lua", "Scripts//./b.lua", "-rf", "Cache", "Mixed/own", "gone",
                         "Linked/Start.lua", "Emptied/Before/gone", "mine/gone/too",
                         // What names the folder itself, leads out of it or is no name
                         "", ".", "/", "./", "//", "..", "../outside/Start.lua", "Elsewhere/../mine", 7, nullptr,
                         json::array({ "mine" }),
                         // What no script may hold
                         "mine'; rm -rf .", "100%", "caf\u00E9" };
    UninstallPlan removal = PlanRemoval();
    removal.shortcuts = { (folder / "Old.desktop").string() };
    removal.Add(names, [&](const String& name) { return LookBelow(removal.installpath, name); });
    EXPECT_THAT(removal.problems, ElementsAre(u"Illegal character \"'\" detected in uninstall file(mine'; rm -rf .)",
                                              u"Illegal character \"%\" detected in uninstall file(100%)",
                                              u"Illegal character \"\u00E9\" detected in uninstall file(caf\u00E9)"));

    const String script = removal.WriteScript();
    for (const char* run : { "first", "second" })
    {
        // A second run finds its files gone and must not take that for a failure. Emptied/Before
        // goes because a listed file belonged in it, while EmptyBefore is named by no entry and
        // stays.
        EXPECT_EQ(Run(script), 0) << run;
        EXPECT_THAT(List(plan.installpath.c_str()),
                    ElementsAre("Cache", "Elsewhere", "EmptyBefore", "Linked", "Mixed", "mine"));
        EXPECT_EQ(Get(plan.installpath + "/Cache/x/y"), "Cache/x/y") << "no file of the build";
        EXPECT_THAT(List((plan.installpath + "/Mixed").c_str()), ElementsAre("foreign"));
        EXPECT_EQ(Get("outside/Start.lua"), "mine");
        EXPECT_FALSE(fs::exists("Old.desktop"));
    }
}

TEST_F(ScriptTest, UninstallLeavesWhatALinkHasReplacedSince)
{
    Put(plan.installpath + "/Scripts/a.lua", "");
    Put("outside/a.lua", "mine");
    UninstallPlan removal = PlanRemoval();
    // The answer is fixed to FILE, as the look at the folder would have given it while the file
    // was still there. So the script itself has to notice that the folder has since become a link.
    removal.Add(json::array({ "Scripts/a.lua" }), [](const String&) { return UninstallPlan::FILE; });
    fs::remove_all((plan.installpath + "/Scripts").c_str()); // after the script was written, before it is run by hand
    fs::create_directory_symlink(folder / "outside", (plan.installpath + "/Scripts").c_str());
    // What lies behind the link no longer belongs to the build. The script passes it over and
    // still succeeds.
    EXPECT_EQ(Run(removal.WriteScript()), 0);
    EXPECT_EQ(Get("outside/a.lua"), "mine");
}

}
