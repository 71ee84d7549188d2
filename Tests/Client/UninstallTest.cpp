/*
 * Installs a small build with InstallTest's helpers, uninstalls it through the page's button and
 * compares what is left in the folder. Prepare() gives most tests the same start: three installed
 * files and one of the user's. The install record, the stored sums and the file times together
 * decide which files are the program's, and the tests damage or age one of them at a time. The
 * client's settings and the record outlive Stop(), so a test can alter them between two runs.
 */
#include "Tests/Client/InstallFixture.h"

#include "Client/BuildFiles.h"
#include "Client/InstallRecord.h"
#include "Client/Settings.h"
#include "Client/SettingsPanel.h"
#include "Core/Thread.h"
#include "Core/Timer.h"
#include "Files/Buffer.h"
#include "Files/Json.h"
#include "Files/Path.h"
#include "Files/Process.h"

#include <nlohmann/json.hpp>

#include <filesystem>
#include <fstream>

using namespace Corvane;
using namespace Hub;
using nlohmann::json;
using testing::ElementsAre;
using testing::IsEmpty;

class UninstallTest : public InstallTest
{
protected:
    /// Has a build installed, and a file of the user beside it.
    void Prepare()
    {
        // The leading "common/" is not part of the installed path, and the archive is unpacked, so
        // the folder gets Editor.exe, Scripts/Start/a.lua and "Sounds/a b.wav". With the user's
        // Scripts/mine that makes the 4 files expected below. The blank in a name tests the
        // quoting in the uninstall script.
        SetBuild(2000, { { "common/Editor.exe", Text("x"), 1000 },
                         { "common/Scripts/Start/a.lua", Text("a"), 1000 },
                         { "common/Assets.zip", Archive({ { "Sounds/a b.wav", "sound" } }), 1000 } });
        ASSERT_TRUE(OpenPage());
        ASSERT_THAT(Install(), IsEmpty());
        Put("Scripts/mine", "mine");
        ASSERT_EQ(GetTree().size(), 4);
    }

    // Gives the texts of the boxes that came up, so an empty result means that it went through
    // without a message.
    Lines Uninstall() { return Press(page()->uninstallbutton); }

    static int CountShortcuts()
    {
        // FileType() is 1 for a file and 0 for nothing, so the sum is 2 with both shortcuts and 0
        // with neither.
        return FileType(GetPath(PATH_DESKTOP) + u"/Taldric 5.desktop") +
               FileType(GetPath(PATH_PROGRAMDATA) + u"/applications/Taldric 5.desktop");
    }
};

TEST_F(UninstallTest, RemovesTheProgramAndNothingElse)
{
    Prepare();
    const std::string elsewhere = std::filesystem::temp_directory_path() / "elsewhere";
    std::filesystem::create_directories(elsewhere);
    // Has the name of an installed file and lies in the current directory. A script that deleted
    // relative names without first changing to the install folder would remove this one.
    Put("../elsewhere/Editor.exe", "mine");
    ChangeDir(elsewhere); // the client may have been started anywhere
    EXPECT_EQ(CountShortcuts(), 2);
    EXPECT_THAT(Uninstall(), IsEmpty());
    EXPECT_EQ(GetTree(), Tree({ { "Scripts/mine", "mine" } }));
    // Folders that the uninstall has emptied go too. Scripts itself stays because the user's file
    // is in it.
    EXPECT_FALSE(std::filesystem::exists(folder + "/Sounds") || std::filesystem::exists(folder + "/Scripts/Start"));
    EXPECT_EQ(FileType(WString(elsewhere) + u"/Editor.exe"), 1);
    EXPECT_EQ(CountShortcuts(), 0);
    EXPECT_EQ(FileType(InstallRecord::GetPath()), 0);
    EXPECT_FALSE(ClientSettings.contains("editorInstallPath"));
    EXPECT_EQ(GetStatus(), "Install");
    EXPECT_THAT(Uninstall(), IsEmpty()) << "the button has gone";
}

TEST_F(UninstallTest, WhatTheUserHasChangedStays)
{
    Prepare();
    // Moves the installation an hour back, so that a change a minute after it is later than the
    // first record and yet earlier than the one the update writes.
    const uint64_t now = time(nullptr), installed = now - 3600;
    for (const WString& path : { InstallRecord::GetPath(), WString(folder + "/Sounds/a b.wav") })
        SetFileTime(path, installed);
    const auto change = [&](const std::string& name, uint64_t time)
    {
        Put(name, "months of work");
        SetFileTime(folder + "/" + name, time);
    };
    change("Scripts/Start/a.lua", installed + 60);
    SetBuild(3000, { { "common/New.txt", Text("new"), 2500 } });
    // Has the page ask again for the builds; what SetBuild() has changed is not known to it
    // before.
    page()->StartChannelsRequest();
    EXPECT_THAT(Update(), IsEmpty()); // a later record does not take it back
    // This one is changed after the update, so it is newer than the second record as well. Its
    // time lies a minute ahead to make that certain.
    change("Sounds/a b.wav", now + 60);
    EXPECT_THAT(Uninstall(), IsEmpty());
    EXPECT_EQ(GetTree(), Tree({ { "Scripts/Start/a.lua", "months of work" },
                                { "Scripts/mine", "mine" },
                                { "Sounds/a b.wav", "months of work" } }));
}

/// Its files have new times, so only their sums tell whose they are.
TEST_F(UninstallTest, ACopyOfTheFolderIsStillTheBuild)
{
    Prepare();
    const std::string original = folder + " before";
    std::filesystem::rename(folder, original);
    // cp without -p gives the copies the present time, so all files look changed since the
    // installation. The folder is renamed first so that the copy ends up at the recorded path.
    EXPECT_EQ(RunProgram({ u"cp", u"-r", original, folder }), 0);
    std::filesystem::remove_all(original);
    // One byte like the "a" before it, so the size gives nothing away and the content has to be
    // compared.
    Put("Scripts/Start/a.lua", "b"); // as long as it was
    SetBuild(3000, { { "common/Editor.exe", Text("new"), 2500 } });
    page()->StartChannelsRequest();
    EXPECT_THAT(Update(), IsEmpty());
    EXPECT_EQ(GetTree()["Editor.exe"], "new");
    EXPECT_THAT(Uninstall(), IsEmpty());
    EXPECT_EQ(GetTree(), Tree({ { "Scripts/Start/a.lua", "b" }, { "Scripts/mine", "mine" } }));
}

/// It has no times. What an update leaves as newer is the user's from then on.
TEST_F(UninstallTest, WhatTheUserHasChangedStaysAlsoWithAnEarlierClientsRecord)
{
    Prepare();
    json record = LoadJson(InstallRecord::GetPath());
    // Without these keys and the file deleted below, there is neither an installation time nor a
    // stored sum to compare a.lua with.
    for (const char* key : { "archives", "time" }) record.erase(key);
    SaveJson(record, InstallRecord::GetPath());
    EXPECT_TRUE(DeleteFile(BuildFiles::GetPath()));
    Put("Scripts/Start/a.lua", "months of work");
    // The build times rise so that both rounds count as updates. Both offer a new a.lua, and the
    // user's has to survive them.
    for (const int time : { 3000, 4000 })
    {
        SetBuild(time, { { "common/Scripts/Start/a.lua", Text("new"), uint64_t(time) } });
        page()->StartChannelsRequest();
        EXPECT_THAT(Update(), IsEmpty());
        // Makes the record newer than the user's change. If times alone decided, a.lua would now
        // pass for an installed file and be deleted, so the first update must have noted whose it
        // is.
        SetFileTime(InstallRecord::GetPath(), std::time(nullptr) + 60); // later than the change
    }
    EXPECT_THAT(Uninstall(), IsEmpty());
    EXPECT_EQ(GetTree(), Tree({ { "Scripts/Start/a.lua", "months of work" }, { "Scripts/mine", "mine" } }));
}

TEST_F(UninstallTest, DeclinedOrFailedItKeepsTheRecord)
{
    Prepare();
    const Lines record = GetRecord();
    const Tree tree = GetTree();
    {
        // Permission bits do not hold back root, so the lack of write permission set next has an
        // effect only with ordinary rights, which last to the end of this block.
        const OrdinaryRights rights;
        std::filesystem::permissions(folder, std::filesystem::perms(0555));
        // The helper ends at once without touching a file, so the tree is unchanged and the build
        // still counts as up to date.
        PrepareElevation("exit 126");
        EXPECT_THAT(Uninstall(), ElementsAre("Uninstall failed."));
        EXPECT_EQ(GetTree(), tree);
        EXPECT_EQ(GetStatus(), "Application is up to date");
        // This helper removes a file before it fails, and copies the settings as they are on the
        // disk at that moment. In the copy lastUpdateTime is already 0: the client saves that
        // before the removal begins, so a client that is killed half way offers an update at its
        // next start.
        PrepareElevation("rm Editor.exe; cp \"$XDG_DATA_HOME\"/Corvane/clientsettings.json \"$TMPDIR\"; exit 1");
        EXPECT_THAT(Uninstall(), ElementsAre("Uninstall failed."));
        EXPECT_EQ(LoadJson(WString(std::filesystem::temp_directory_path().string()) +
                           u"/clientsettings.json")["lastUpdateTime"],
                  0)
            << "if killed then";
        EXPECT_EQ(GetStatus(), "An update is available") << "something may be missing now";
        std::filesystem::permissions(folder, std::filesystem::perms(0755));
    }
    EXPECT_EQ(GetRecord(), record);
    // As the record was kept, an update is enough to bring Editor.exe back.
    EXPECT_THAT(Update(), IsEmpty());
    EXPECT_EQ(GetTree(), tree);
}

TEST_F(UninstallTest, OnAFullDiskTheDownloadsMakeRoomForIt)
{
    Prepare();
    EXPECT_FALSE(LoadDir(GetDownloadFolder()).empty()) << "archives are kept";
    const std::string script = (GetProductFolder() + u"/Temp/Remove/remove.bat").ToUtf8();
    // A folder with the script's name makes writing the script fail, much as a full disk would.
    // The client then empties its downloads to make room before it gives up with a box.
    std::filesystem::create_directories(script); // cannot be written
    EXPECT_THAT(Uninstall(), ElementsAre("Failed to create uninstall script."));
    EXPECT_TRUE(LoadDir(GetDownloadFolder()).empty());
    std::filesystem::remove(script);
    EXPECT_THAT(Uninstall(), IsEmpty());
}

TEST_F(UninstallTest, ThePageStaysWhileRightsAreAskedFor)
{
    Prepare();
    const OrdinaryRights rights;
    std::filesystem::permissions(folder, std::filesystem::perms(0555));
    // Keeps the question for rights open until the file "answer" appears, so the test decides how
    // long the uninstall waits.
    PrepareElevation("while [ ! -e \"$TMPDIR/answer\" ]; do sleep 0.02; done; exit 126");
    const std::string answer = std::filesystem::temp_directory_path() / "answer";
    service->TakeLog();
    int minutes = 0;
    const auto timer = CreateTimer(50);
    // Uninstall() does not return before the helper ends, but events are still handled meanwhile.
    // The checks therefore run in this listener, in the middle of the call below.
    ListenEvent(EVENT_TIMERTICK, timer,
                [&]
                {
                    // Skips ticks before the uninstall has shown its status, and those after the
                    // answer was given.
                    if (minutes == 4 || (minutes == 0 && GetStatus() != "Uninstalling...")) return;
                    // The page asks for versions on a thread, and a new request is not forced
                    // before the last one has finished.
                    if (page()->versionsthread && page()->versionsthread->GetState() != Thread::FINISHED) return;
                    EXPECT_EQ(GetStatus(), "Uninstalling...") << minutes;
                    EXPECT_FALSE(IsShown(page()->updatebutton)) << minutes;
                    // With the last request set to 0 the next one is due at once, so the tick sent
                    // below stands for the passing of time. After four rounds the answer is
                    // written and the helper ends.
                    page()->lastversionsrequest = 0;
                    EmitEvent(EVENT_TIMERTICK, page()->versionstimer, 0, 0, 0, 0, 0, nullptr, u"", false);
                    if (++minutes == 4) std::ofstream(answer) << "no";
                });
    EXPECT_THAT(Uninstall(), ElementsAre("Uninstall failed."));
    EXPECT_GE(minutes, 4);
    // Shows that the page did ask for versions during the wait; otherwise the unchanged status
    // would prove nothing.
    EXPECT_THAT(service->TakeLog(), testing::Contains("getversions"));
    std::filesystem::permissions(folder, std::filesystem::perms(0755));
    std::filesystem::remove(answer);
}

TEST_F(UninstallTest, AHostileRecordHarmsNothing)
{
    Prepare();
    // Just one entry, Editor.exe, names an installed file. The empty name, "/", "." and
    // "Scripts/.." stand for folders, "../Editor.exe" leads out of the install folder, and 5 and
    // null are no strings. The quote in the last name could end a quoted word in the script, so it
    // is reported.
    SaveJson(
        { { "files", { "Editor.exe", "", "/", ".", "Scripts/..", "../Editor.exe", "Scripts/mine'", 5, nullptr } } },
        InstallRecord::GetPath());
    EXPECT_THAT(Uninstall(), ElementsAre("Illegal character \"'\" detected in uninstall file(Scripts/mine')"));
    // One of four files has gone, Editor.exe. The others were not listed or not accepted.
    EXPECT_EQ(GetTree().size(), 3);
}

TEST_F(UninstallTest, AFolderOfTheUserIsNeverTakenForAFile)
{
    SetBuild(2000, { { "common/Editor.exe", Text("x"), 1000 },
                     { "common/Projects", Text("x"), 1000 },
                     { "common/Cache", Text("x"), 1000 } });
    ASSERT_TRUE(OpenPage());
    EXPECT_THAT(Install(), IsEmpty());
    // The record still lists Projects as a file, but the user now has a folder of that name, which
    // must not be deleted with its content.
    std::filesystem::remove(folder + "/Projects");
    Put("Projects/mine", "mine");
    // Here the update itself turns the name Cache from a file into a folder, where the user then
    // puts something. Empty, which came from the archive, goes once its file is deleted.
    SetBuild(4000, { { "common/New.zip", Archive({ { "Cache/Empty/x", "x" } }), 3000 } });
    page()->StartChannelsRequest();
    EXPECT_THAT(Update(), IsEmpty());
    Put("Cache/mine", "mine");
    EXPECT_THAT(Uninstall(), IsEmpty());
    EXPECT_EQ(GetTree(), Tree({ { "Cache/mine", "mine" }, { "Projects/mine", "mine" } }));
    EXPECT_FALSE(std::filesystem::exists(folder + "/Cache/Empty"));
}

/// The client is then started in a project of the user that has files of the same names.
TEST_F(UninstallTest, WhatTheRecordListsCountsInItsOwnFolderOnly)
{
    // This path begins with the whole path of the install folder, so comparing beginnings would
    // wrongly take it for a part of that folder.
    const std::string project = folder + " of a game";
    // Either the settings or the record's "folder" is enough to find the installation. When both
    // are missing, nothing says where it is and the page offers to install. Without the settings
    // the time of the last update is lost too, hence the offer of an update.
    const struct
    {
        const char* name;
        std::function<void(const std::string& settings, json& record)> change;
        const char* status;
    } cases[] = {
        { "lost settings", [](const std::string& settings, json&) { std::filesystem::remove(settings); },
          "An update is available" },
        { "damaged settings", [](const std::string& settings, json&) { std::ofstream(settings) << "{\"addsh"; },
          "An update is available" },
        { "a record of an earlier client", [](const std::string&, json& record) { record.erase("folder"); },
          "Application is up to date" },
        { "both",
          [](const std::string& settings, json& record)
          {
              record.erase("folder");
              std::filesystem::remove(settings);
          },
          "Install" },
    };
    for (const auto& one : cases)
    {
        SCOPED_TRACE(one.name);
        // The row before may have left the user's file and, in the last case, the program's. The
        // current directory is also still the project, so it is set back before installing again.
        std::filesystem::remove_all(folder + "/Scripts");
        ChangeDir(folder);
        Prepare();
        // The client is stopped first, so that its files are altered between two runs and not
        // under a running one.
        Stop();
        json record = LoadJson(InstallRecord::GetPath());
        one.change((GetProductFolder() + u"/clientsettings.json").ToUtf8(), record);
        SaveJson(record, InstallRecord::GetPath());
        Put(project + "/Editor.exe", "mine");
        Put(project + "/Scripts/Start/a.lua", "mine");
        ChangeDir(project);
        ASSERT_TRUE(OpenPage());
        EXPECT_EQ(GetStatus(), one.status);
        // Kept before uninstalling, because the status is "Install" afterwards in any case.
        const bool isinstalled = GetStatus() != "Install";
        EXPECT_TRUE(!isinstalled || Uninstall().empty());
        // After an uninstall Scripts/mine is left. Where no installation was found, all four files
        // are untouched.
        EXPECT_EQ(GetTree().size(), isinstalled ? 1 : 4);
        EXPECT_EQ(LoadString(project + "/Editor.exe") + LoadString(project + "/Scripts/Start/a.lua"), "minemine");
        Stop();
    }
}

TEST_F(UninstallTest, ABuildWhoseFolderIsGoneIsNotInstalled)
{
    Prepare();
    const std::string elsewhere = std::filesystem::temp_directory_path() / "elsewhere";
    std::filesystem::remove_all(elsewhere);
    std::filesystem::rename(folder, elsewhere);
    // On a file system that tells upper from lower case this is another folder, so its existence
    // must not make the build count as installed.
    const std::string project = std::filesystem::path(folder).replace_filename("The Program's Folder");
    std::filesystem::create_directories(project); // differs in its letters' case only
    ChangeDir(project);
    page()->StartChannelsRequest();
    EXPECT_EQ(GetStatus(), "Install");
    std::filesystem::rename(elsewhere, folder); // such as a disk that comes back
    // The folder is looked for anew here, and the record must have survived its absence, or the
    // build could not be up to date again.
    page()->StartChannelsRequest();
    EXPECT_EQ(GetStatus(), "Application is up to date");
}

TEST_F(UninstallTest, WithoutARecordTheUserIsTold)
{
    Prepare();
    // "files" is a string here and not a list, so the record exists but is as good as none.
    // Nothing is deleted, and the folder is opened for the user instead.
    SaveJson({ { "files", "Editor.exe" } }, InstallRecord::GetPath());
    EXPECT_THAT(Uninstall(),
                ElementsAre("Uninstall info was not found for this application. Please manually delete its "
                            "folder and shortcut."));
    EXPECT_TRUE(Until([&] { return TakeOpened() == Lines{ folder }; }));
    EXPECT_EQ(GetTree().size(), 4);
}

TEST_F(UninstallTest, ByHandTheUserRunsTheScript)
{
    Prepare();
    // With this box set the client writes the script and opens its folder, but does not run it.
    // The status changes at once although the four files are still there.
    Pages.settings->runscriptsbox->SetState(true);
    EXPECT_THAT(Uninstall(), IsEmpty());
    EXPECT_EQ(GetTree().size(), 4);
    EXPECT_EQ(GetStatus(), "Install");
    const WString remove = GetProductFolder() + u"/Temp/Remove";
    EXPECT_TRUE(Until([&] { return TakeOpened() == Lines{ remove.ToUtf8() }; }));
    // Started directly and not through a shell, so the client has to leave the script executable.
    EXPECT_EQ(RunProgram({ remove + u"/remove.bat" }), 0);
    EXPECT_EQ(GetTree(), Tree({ { "Scripts/mine", "mine" } }));
}
