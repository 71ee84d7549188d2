/*
 * Plays rounds of random events against clients that run as processes of their own, and checks the
 * files after each round. A round may offer a build, changes files as the user would, lets one or
 * two clients run while more files change, and then calls Check. The members offered, installed,
 * mine and missing say what may be on disk, and Check brings them up to date for the next round.
 * The choices come from one seeded generator, though the timing of the processes still differs
 * between runs.
 */
#include "Tests/Client/InstallFixture.h"

#include "Client/BuildFiles.h"
#include "Client/InstallRecord.h"
#include "Client/Settings.h"
#include "Files/Buffer.h"
#include "Files/Path.h"
#include "Files/System.h"
#include "Platform/FileSystem.h"

#include <nlohmann/json.hpp>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <random>

using namespace Corvane;
namespace fs = std::filesystem;

/// Random builds come and go, while clients are killed, disks are full and settings lost, and the user goes on working
/// on the same files. Whatever happens, all that he has written is still there, and the build is whole: the old one or
/// the new one.
class RandomInstallTest : public InstallTest
{
protected:
    enum Trouble
    {
        NONE,
        KILLED,
        FULL_DISK,
        LOST_SETTINGS,
        TWO_CLIENTS,
        TROUBLES
    };

    RandomInstallTest()
        : screen(Platform::ChildProcess::Start(
              { { "Xvfb", "-displayfd", "1", "-screen", "0", "1000x700x24", "-nolisten", "tcp" }, "" },
              { Platform::ChildProcess::OUTPUT, Platform::ChildProcess::ERRORS }))
    {
        // Xvfb picks a free display itself and writes its number to descriptor 1. The number may
        // come in pieces, so only the line feed shows that it is complete; "99\n" becomes
        // "DISPLAY=:99".
        std::string& number = screen->arrived[Platform::ChildProcess::OUTPUT];
        while (!number.ends_with('\n') && screen->Receive(PATIENCE))
        {
        }
        fs::create_directories(folder + "/../beside");
        display = "DISPLAY=:" + number.substr(0, number.size() - 1);
    }

    ~RandomInstallTest() override { screen->Terminate(); }

    // Gives 0 to count - 1. A count of 0 would divide by zero, so callers with a container see to
    // it that it is not empty.
    int Roll(int count) { return static_cast<int>(random() % count); }

    template<class T, size_t Size>
    const T& Pick(const T (&values)[Size])
    {
        return values[Roll(Size)];
    }

    /// Some names are a file in one build and a folder in the next, or move between an archive and the list. No two
    /// files have the same text, or one could stand in for another that is lost.
    void OfferBuild()
    {
        const std::string names[] = { "Editor.exe", "Scripts/Main.lua",   "Scripts/Start/a.lua",
                                      "Scripts",    "Materials",          "Data/a/b",
                                      "Data/a",     "Materials/wood.mat", "Projects",
                                      "Data/c",     "Projects/demo/map",  "Sounds/a b.wav" };
        const Tree old = std::exchange(offered, {});
        std::vector<File> files;
        Tree archived;
        time += 1000;
        for (int i = 0; i < 15; ++i)
        {
            const std::string& name = Pick(names);
            // With the slashes, "Data/a" clashes with "Data/a/b" but not with "Data/c", and a name
            // clashes with itself, so none is drawn twice into a build. The first draw never
            // clashes, so a build has at least one file.
            const auto clashes = [&](const auto& other)
            { return (other.first + "/").starts_with(name + "/") || name.starts_with(other.first + "/"); };
            if (std::ranges::any_of(offered, clashes)) continue;
            const bool isold = old.contains(name) && Roll(2) == 0;
            const std::string text = "build " + std::to_string(time) + " " + name + std::string(Roll(4) * 50000, 'x');
            offered[name] = isold ? old.at(name) : text;
            // Skips "build " and reads up to the next space: "build 2000 Data/c" gives 2000. A
            // file kept from the build before thus keeps its old time too.
            const uint64_t filetime = std::stoull(offered[name].substr(6));
            if (Roll(3) == 0)
                archived[name] = offered[name];
            else
                files.push_back({ "common/" + name, Text(offered[name]), filetime });
        }
        if (!archived.empty()) files.push_back({ "common/Assets.zip", Archive(archived), time });
        SetBuild(time, files);
    }

    /// What stands at a place, as a text. The user's own kinds of files can be told from each other.
    static std::string Describe(const fs::path& path)
    {
        const fs::file_status status = fs::symlink_status(path);
        if (fs::is_symlink(status)) return "-> " + fs::read_symlink(path).string();
        return fs::is_regular_file(status) ? LoadString(path.string()).substr(0, 100) : "";
    }

    /// Writes a text that no other file has, with the size of what was there or not, at a time that says nothing.
    void Save(const std::string& name)
    {
        const fs::path path = fs::path(folder) / name, beside = folder + "/../beside/new";
        std::string text = "mine " + std::to_string(++count) + " ";
        std::error_code error;
        const size_t size = fs::is_regular_file(path, error) ? fs::file_size(path, error) : 0;
        // Dots fill the text up to the old size, so that the size no longer tells the files apart.
        // An old file shorter than the text cannot be matched this way.
        const bool issamesize = Roll(2) == 0 && !error && size >= text.size();
        if (issamesize) text.resize(size, '.');
        // A link has to be replaced by the rename, as writing through it would change or create
        // the file it leads to.
        const bool isatonce = Roll(2) == 0 || fs::is_symlink(fs::symlink_status(path, error));
        std::ofstream(isatonce ? beside : path) << text;
        if (Roll(2) == 0) SetFileTime((isatonce ? beside : path).string(), Roll(2) == 0 ? 1 : std::time(nullptr) + 60);
        if (isatonce) fs::rename(beside, path, error);
        if (!error) mine[name] = text.substr(0, 100);
    }

    void Link(const std::string& name)
    {
        const fs::path path = fs::path(folder) / name, beside = folder + "/../beside/new";
        std::error_code error;
        fs::create_symlink((Roll(2) ? "../beside/old " : "nowhere ") + std::to_string(++count), beside);
        const std::string text = Describe(beside);
        fs::rename(beside, path, error);
        if (error)
            fs::remove(beside);
        else
            mine[name] = text;
    }

    void Rename(const std::string& name)
    {
        const std::string other = name + " of " + std::to_string(++count);
        std::error_code error;
        fs::rename(fs::path(folder) / name, fs::path(folder) / other, error);
        if (error) return;
        mine.erase(name);
        mine[other] = Describe(fs::path(folder) / other); // the build's text too, from now on
        missing.insert(name);
    }

    /// What the user does to a build's file, also while a script is at work on it.
    void Change(const std::string& name)
    {
        const int what = Roll(4);
        what == 0 ? Link(name) : what == 1 ? Rename(name) : Save(name);
    }

    void ChangeUserFiles()
    {
        const std::string names[] = { "notes.txt",        ".update~",          "test1.txt",     "Scripts/mine.lua",
                                      "Projects/mine",    ".update~mine/new",  "Data/c",        "Materials/wood.mat",
                                      "Materials/my/own", "Projects/demo/map", "Editor.exe",    "../beside/Editor.exe",
                                      "Scripts",          "Scripts/Main.lua",  "../beside/old", "Sounds/a b.wav" };
        for (int i = Roll(4); i > 0; --i)
        {
            const std::string name = Pick(names) + (Roll(3) == 0 ? " 2" : "");
            const fs::path path = fs::path(folder) / name;
            if (fs::is_regular_file(fs::symlink_status(path)))
            {
                Change(name);
                continue;
            }
            // A new file fits where nothing stands and each folder above, up to the install
            // folder, is a real one or does not exist yet. For "Projects/demo/map" these are
            // Projects/demo and Projects. A link among them counts as taken, so nothing is written
            // through it.
            bool isfree = !fs::exists(fs::symlink_status(path));
            for (fs::path parent = path.parent_path(); parent != folder && parent.has_relative_path();
                 parent = parent.parent_path())
                isfree &= !fs::exists(fs::symlink_status(parent)) || fs::is_directory(fs::symlink_status(parent));
            if (!isfree) continue;
            fs::create_directories(path.parent_path());
            Roll(3) == 0 ? Link(name) : Save(name);
        }
        if (mine.empty() || Roll(3) != 0) return;
        const auto one = std::next(mine.begin(), Roll(static_cast<int>(mine.size())));
        fs::remove(fs::path(folder) / one->first);
        missing.insert(one->first); // where it stood in for the build's
        mine.erase(one);
    }

    /// Waits for a client, while its user works on.
    int WaitAtWork(Platform::ChildProcess& client)
    {
        int code = -1;
        // Each turn waits up to 99 milliseconds and then may change a file of a build. A client
        // that outlasts PATIENCE leaves code at -1, which fails the checks of LetTheUserPress.
        for (const uint64_t end = Millisecs() + PATIENCE; code < 0 && Millisecs() < end;)
        {
            code = client.Wait(Roll(100));
            const Tree& build = Roll(2) && !installed.empty() ? installed : offered;
            const std::string name = std::next(build.begin(), Roll(static_cast<int>(build.size())))->first;
            if (fs::is_regular_file(fs::symlink_status(fs::path(folder) / name))) Change(name);
        }
        return code;
    }

    /// Lets a user press a button in a client of his own.
    auto StartClient(const std::string& button, Trouble trouble, bool issecond = false)
    {
        Lines call = { "-C", button == "uninstall" ? folder + "/../beside" : folder };
        if (issecond) call.push_back(display);
        const std::string limit = std::to_string(Pick({ 0, 1, 10, 100, 300 }));
        // The shell ignores the signal for too large a file, and a program started with exec
        // inherits that, so a write beyond the limit fails with an error instead of ending the
        // process. The last "sh" becomes $0, which leaves the program and its arguments to "$@".
        if (trouble == FULL_DISK) // no file gets larger
            call.insert(call.end(), { "sh", "-c", "trap '' XFSZ; ulimit -f " + limit + "; exec \"$@\"", "sh" });
        return StartProcess(call, { "client", button });
    }

    static bool IsScriptAtWork()
    {
        const std::string place = Hub::GetProductFolder().ToUtf8() + "/Temp/";
        for (const auto& process : fs::directory_iterator("/proc"))
        {
            std::string line(4096, '\0');
            Platform::File(process.path() / "cmdline", Platform::File::READ).Read(line.data(), line.size(), 0);
            if (line.find(place) != std::string::npos) return true;
        }
        return false;
    }

    void LetTheUserPress(const std::string& button, Trouble trouble)
    {
        if (trouble == LOST_SETTINGS)
            std::ofstream((Hub::GetProductFolder() + u"/clientsettings.json").ToUtf8())
                << Pick({ "", "{\"adds", "[]" });
        service->TakeLog();
        const auto client = StartClient(button, trouble);
        if (trouble == KILLED)
        {
            const auto isready = [&] { return testing::Value(service->TakeLog(), testing::Contains("getversions")); };
            EXPECT_TRUE(Await(isready));
            Sleep(Roll(500));
            client->Kill();
        }
        // Without a second client both names stand for the same process, so it is waited for twice
        // and has to give its exit code again.
        const auto second =
            trouble == TWO_CLIENTS ? StartClient(Roll(2) ? "uninstall" : "update", trouble, true) : client;
        EXPECT_GE(WaitAtWork(*second), 0);
        const int code = WaitAtWork(*client);
        // A failure is accepted after a kill, with a full disk or with two clients, but a client
        // must end in any case: a code of -1 means that it has not.
        EXPECT_TRUE(code == 0 || (code > 0 && trouble != NONE && trouble != LOST_SETTINGS));
        // A script can outlive its client and would go on changing files while Check reads them.
        EXPECT_TRUE(Await([] { return !IsScriptAtWork(); }));
    }

    /// Whether all of a build is there. The user may have newer versions of his own, or a folder in a file's place.
    bool IsWhole(const Tree& build, const Tree& present) const
    {
        const auto isthere = [&](const auto& file)
        {
            const auto found = present.find(file.first);
            // A folder excuses a missing file only if no file of a build lies below it. With
            // "Data/a" expected, a folder holding the build's "Data/a/b" is a mix of two builds,
            // not the user's doing.
            const auto isbelow = [&](const auto& other) { return other.first.starts_with(file.first + "/"); };
            const bool isfolder = fs::is_directory(fs::symlink_status(fs::path(folder) / file.first));
            return mine.contains(file.first) || missing.contains(file.first) ||
                   (isfolder && std::ranges::none_of(present, isbelow)) ||
                   (found != present.end() && found->second == file.second);
        };
        // all_of is true for nothing at all, so an empty build is ruled out; otherwise any rest of
        // files would pass as the old build while none is installed.
        return !build.empty() && std::ranges::all_of(build, isthere);
    }

    void Check(const std::string& button, Trouble trouble)
    {
        Tree present, places; // by text
        for (const std::string& top : { folder, folder + "/../beside" })
            for (const auto& entry : fs::recursive_directory_iterator(top))
                if (entry.is_symlink() || !entry.is_directory()) // a link may lead to itself
                    places[Describe(entry.path())] = entry.path().lexically_relative(folder);
        // Each text is looked for at its own place first and then anywhere in both folders, since
        // a client may move a user's file aside. The new place becomes its name, so the next round
        // looks there. Names beside the install folder begin with "../beside/", as they do in
        // ChangeUserFiles.
        for (const auto& [name, text] : std::exchange(mine, {}))
        {
            const bool isthere = Describe(fs::path(folder) / name) == text;
            EXPECT_TRUE(isthere || places.contains(text)) << name << " was " << text;
            mine[isthere ? name : places[text]] = text;
        }
        for (const auto& entry : fs::recursive_directory_iterator(folder))
        {
            const std::string name = entry.path().lexically_relative(folder);
            // The whole text is read here, not the first 100 characters, so a file that was cut
            // short does not match its build.
            const std::string text =
                entry.is_symlink() || entry.is_directory() ? "" : LoadString(entry.path().string());
            if (!text.starts_with("build ") || mine.contains(name)) continue;
            EXPECT_EQ(name.find(".saved"), std::string::npos) << "a copy of the build's " << text.substr(0, 100);
            present[name] = text;
        }
        const bool isnew = IsWhole(offered, present);
        EXPECT_TRUE(present.empty() || isnew || IsWhole(installed, present));
        // TakeBoxes comes first so that it is called in each round, whatever the trouble. With no
        // box shown and nothing to hinder it, the client must have finished what the button asked
        // for.
        const bool iscalm = TakeBoxes().empty() && (trouble == NONE || trouble == LOST_SETTINGS);
        EXPECT_TRUE(!iscalm || (button == "uninstall" ? present.empty() : isnew));
        if (isnew || present.empty()) installed = isnew ? offered : Tree();
        // missing is emptied here, so its names have to leave installed, or the next round would
        // demand files the user has removed.
        for (const std::string& name : std::exchange(missing, {})) installed.erase(name);
    }

    std::mt19937 random;
    // time and count only grow, also across the seeds, so a new text never repeats an earlier one.
    uint64_t time = 1000;
    int count = 0;
    Tree offered, installed;       // builds
    Tree mine;                     // what the user has in the install folder and beside it
    std::set<std::string> missing; // what he has taken away since the last look

private:
    const std::unique_ptr<Platform::ChildProcess> screen; // a second one
    std::string display;
};

TEST_F(RandomInstallTest, NobodyLosesAFile)
{
    constexpr int SEEDS = 3, ROUNDS = 10;
    SetFault("checksessionid", { .status = 200, .body = R"({"success": true})", .times = 1 << 30 }); // for two clients
    ASSERT_TRUE(OpenPage());
    Stop();
    for (int seed = 1; seed <= SEEDS; ++seed)
    {
        // Only the generator starts afresh; builds and files stay from the seed before, so a
        // failure in seed 2 also depends on seed 1.
        random.seed(seed);
        for (int round = 0; round < ROUNDS && !HasFailure(); ++round)
        {
            const std::string button = Roll(3) == 0 ? "uninstall" : "update";
            const Trouble trouble = static_cast<Trouble>(Roll(TROUBLES));
            SCOPED_TRACE(testing::Message()
                         << "seed " << seed << ", round " << round << ", " << button << ", trouble " << trouble);
            if (offered.empty() || Roll(2) == 0) OfferBuild();
            ChangeUserFiles();
            LetTheUserPress(button, trouble);
            Check(button, trouble);
        }
    }
}
