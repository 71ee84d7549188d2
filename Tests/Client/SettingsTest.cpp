/*
 * Saves, damages and reloads the user data and the client settings in a folder of the test's own.
 * UserData and ClientSettings are global to the process, so the fixture empties them before each
 * test. Another client is played by writing its files directly with Put, and in one test by forked
 * processes that write at the same time.
 */
#include "Client/Seal.h"
#include "Client/Settings.h"
#include "Files/Path.h"
#include "Tests/Files/Folder.h"
#include "Tests/Support/PrintLog.h"

#include <nlohmann/json.hpp>

#include <cstdlib>

#include <sys/wait.h>
#include <unistd.h>

using namespace Corvane;
using namespace Hub;
using nlohmann::json;

class SettingsTest : public FolderTest
{
protected:
    SettingsTest()
    {
        setenv("XDG_DATA_HOME", folder.c_str(), 1);
        setenv("CORVANE_SITE", "https://one.example", 1);
        UserData = ClientSettings = nullptr;
    }
    ~SettingsTest() override { setenv("XDG_DATA_HOME", home.c_str(), 1); }

    static int GetRights(const std::filesystem::path& path)
    {
        return static_cast<int>(std::filesystem::status(path).permissions());
    }

    // Initialised before the constructor's body changes the variable, so it holds the old value
    // for the destructor. The variable has to be set, as a std::string cannot be made from a null
    // pointer.
    const std::string home = getenv("XDG_DATA_HOME");
};

TEST_F(SettingsTest, SealedTextOpensOnlyWhole)
{
    const String key = MakeKey(), text = "a secret\0with everything\xFF";
    const String sealed = Seal(text, key);
    EXPECT_EQ(Unseal(sealed, key), text);
    // Sealing the same text twice gives different bytes; a test below tells two saves apart by
    // that.
    EXPECT_NE(sealed, Seal(text, key));
    EXPECT_EQ(Unseal(sealed, MakeKey()), std::nullopt);
    EXPECT_EQ(Unseal(Seal("", key), key), "");
    for (int i = 0; i < sealed.GetSize(); ++i)
    {
        String changed = sealed;
        changed[i] ^= 1;
        EXPECT_EQ(Unseal(changed, key), std::nullopt) << i;
        EXPECT_EQ(Unseal(sealed.Left(i), key), std::nullopt) << i;
    }
}

TEST_F(SettingsTest, UserDataIsSealedOnDisk)
{
    UserData = { { "authenticationToken", "abcdefghijklmnop" }, { "id", 7 } };
    const json before = UserData;
    ASSERT_TRUE(SaveUserData());
    for (const auto& entry : std::filesystem::directory_iterator("Corvane"))
    {
        EXPECT_EQ(GetRights(entry.path()), 0600) << entry.path();
        EXPECT_EQ(Get(entry.path()).find("abcdef"), std::string::npos) << entry.path();
    }
    EXPECT_EQ(GetRights("Corvane"), 0700);
    UserData = nullptr;
    ASSERT_TRUE(LoadUserData());
    EXPECT_EQ(UserData, before);

    setenv("CORVANE_SITE", "https://other.example", 1);
    ASSERT_TRUE(LoadUserData());
    EXPECT_EQ(GetStoredToken(), ""); // belongs to the other site
    setenv("CORVANE_SITE", "https://one.example", 1);

    // With a damaged key the load fails and leaves an empty object. After ClearSignIn the load
    // succeeds with the same result: having no data is no failure.
    Put("Corvane/user.key", "damaged");
    EXPECT_FALSE(LoadUserData());
    EXPECT_EQ(UserData, json::object());
    UserData = before;
    ASSERT_TRUE(SaveUserData()); // with a new key
    ASSERT_TRUE(LoadUserData());
    EXPECT_EQ(UserData, before);

    ASSERT_TRUE(ClearSignIn());
    ASSERT_TRUE(LoadUserData());
    EXPECT_EQ(UserData, json::object());
}

TEST_F(SettingsTest, ClientSettingsAreAnObjectOrNothing)
{
    EXPECT_TRUE(LoadClientSettings());
    EXPECT_EQ(ClientSettings, nullptr);
    ClientSettings["installChannel"] = "Bêta";
    // Too large for a signed 64-bit number, whose limit is about 9.2e18, but not for an unsigned
    // one, so it must not be turned into a floating-point number on the way.
    ClientSettings["lastUpdateTime"] = 18000000000000000000u;
    ASSERT_TRUE(SaveClientSettings());
    EXPECT_EQ(Get("Corvane/clientsettings.json"),
              "{\n\t\"installChannel\": \"Bêta\",\n\t\"lastUpdateTime\": 18000000000000000000\n}");
    const json before = std::exchange(ClientSettings, nullptr);
    ASSERT_TRUE(LoadClientSettings());
    EXPECT_EQ(ClientSettings, before);
    for (const char* text : { "[1, 2]", "5", "hello", "{\"a\":", "" })
    {
        Put("Corvane/clientsettings.json", text);
        EXPECT_TRUE(LoadClientSettings());
        EXPECT_EQ(ClientSettings, nullptr) << text;
    }
}

TEST_F(SettingsTest, TwoClientsWriteOnlyWhatTheyHaveChanged)
{
    const char* const path = "Corvane/clientsettings.json";
    Put(path, R"({"addshortcut": true, "old": 1, "installChannel": "Alpha", "lastUpdateTime": 5})");
    LoadClientSettings();
    ClientSettings["addshortcut"] = false;
    ClientSettings.erase("old");
    Put(path, R"({"addshortcut": true, "old": 1, "installChannel": "Beta", "editorInstallPath": "/b"})");
    // What this client has changed since loading wins: addshortcut is false and old is gone. The
    // rest follows the file: the channel is Beta, the path is new and lastUpdateTime has vanished,
    // though it was still in memory.
    const json both = { { "addshortcut", false }, { "installChannel", "Beta" }, { "editorInstallPath", "/b" } };
    ASSERT_TRUE(SaveClientSettings());
    EXPECT_EQ(json::parse(Get(path)), both);
    EXPECT_EQ(ClientSettings, both);
    Put(path, R"({"addshortcut": true})"); // changed there again
    ASSERT_TRUE(SaveClientSettings());
    EXPECT_EQ(json::parse(Get(path)), json({ { "addshortcut", true } }));

    ClientSettings["editorInstallPath"] = "/b";
    ASSERT_TRUE(SaveClientSettings());
    Put(path, R"({"addshortcut": true})"); // removed there, and set here to what it was
    // Values given here count as changes even if they equal those in memory, and null removes a
    // name.
    ASSERT_TRUE(ChangeClientSettings({ { "editorInstallPath", "/b" }, { "addshortcut", nullptr } }));
    EXPECT_EQ(json::parse(Get(path)), json({ { "editorInstallPath", "/b" } }));
}

TEST_F(SettingsTest, ManyClientsLoseNoChange)
{
    constexpr int CLIENTS = 8, CHANGES = 50;
    std::vector<pid_t> clients;
    for (int i = 0; i < CLIENTS; ++i)
    {
        clients.push_back(fork());
        if (clients.back() != 0) continue;
        LoadClientSettings();
        // Client 2 writes the names 100 to 149, so no two clients share one and all 400 must
        // arrive.
        for (int j = 0; j < CHANGES; ++j) ChangeClientSettings({ { std::to_string(i * CHANGES + j), j } });
        // Leaves the child at once, without running the rest of the tests in it or the exit
        // handlers copied from the parent.
        _exit(0);
    }
    for (const pid_t client : clients) waitpid(client, nullptr, 0);
    LoadClientSettings();
    EXPECT_EQ(ClientSettings.size(), CLIENTS * CHANGES);
}

TEST_F(SettingsTest, TheSignInOfAnotherClientStays)
{
    UserData = { { "authenticationToken", "one" } };
    ASSERT_TRUE(SaveUserData());
    const json mine = UserData;
    const std::string older = Get("Corvane/user.dat");
    ASSERT_TRUE(SaveUserData());
    const std::string newer = Get("Corvane/user.dat");
    Put("Corvane/user.dat", older); // as another client would write it
    // The bytes differ from those this client saved last, so the file is kept and only the sign-in
    // in memory goes. Further down they are the same, and the file is removed.
    EXPECT_TRUE(ClearSignIn());
    EXPECT_EQ(GetStoredToken(), "");
    EXPECT_EQ(Get("Corvane/user.dat"), older);

    Put("Corvane/user.dat", newer);
    UserData = mine;
    EXPECT_TRUE(ClearSignIn());
    EXPECT_FALSE(std::filesystem::exists("Corvane/user.dat"));

    for (const bool isother : { true, false })
    {
        UserData = { { "authenticationToken", isother ? "two" : "one" } };
        ASSERT_TRUE(SaveUserData());
        const std::string theirs = Get("Corvane/user.dat");
        UserData = mine;
        // Saved after theirs, so that this client's last save is its own. The file put back then
        // differs in its bytes either way, and ClearToken has to judge by the account inside:
        // "two" stays, "one" goes.
        ASSERT_TRUE(SaveUserData());
        Put("Corvane/user.dat", theirs);
        EXPECT_TRUE(ClearToken());
        EXPECT_EQ(GetStoredToken(), "");
        EXPECT_EQ(std::filesystem::exists("Corvane/user.dat"), isother) << "the same account is signed out everywhere";
    }
}

TEST_F(SettingsTest, WhatCannotBeSavedIsTold)
{
    const PrintLog log;
    // A file stands where the folder would have to be, so neither can be saved.
    Put("Corvane", "no folder");
    UserData = { { "id", 7 } };
    EXPECT_FALSE(SaveClientSettings());
    EXPECT_FALSE(SaveUserData());
    const std::vector<std::string> errors = { "Error: Failed to save settings.", "Error: Failed to save user data." };
    EXPECT_EQ(log.GetErrors(), errors);
}
