#include "Client/Settings.h"

#include "Client/JsonMember.h"
#include "Client/Seal.h"
#include "Client/WebApi.h"
#include "Core/Base64.h"
#include "Files/Buffer.h"
#include "Files/Json.h"
#include "Files/Lookup.h"
#include "Files/Path.h"
#include "Files/System.h"
#include "Platform/FileSystem.h"
#include "Platform/Secrets.h"

#include <nlohmann/json.hpp>

#include <filesystem>

namespace Hub
{

using nlohmann::json;

json ClientSettings;
json UserData;

namespace
{

constexpr char KEY_NAME[] = "user data";

json storedsettings; // ClientSettings as this client has last read or written them
String storeduser;   // the same of the user's file, which differs after each save

WString GetSettingsFile()
{
    return GetProductFolder() + u"/clientsettings.json";
}

WString GetUserFile()
{
    return GetProductFolder() + u"/user.dat";
}

WString GetKeyFile()
{
    return GetProductFolder() + u"/user.key";
}

/// Replaces a file that nobody but the user can read.
bool SavePrivateFile(const WString& path, const String& bytes)
{
    if (!CreatePrivateDir(ExtractDir(path)) || (FileType(path, 0) == 0 && !CreateFile(path))) return false;
    using enum std::filesystem::perms;
    std::error_code error;
    std::filesystem::permissions(Core::GetDiskPath(path), owner_read | owner_write, error); // a new version keeps them
    return !error && CreateStaticBuffer(const_cast<char*>(bytes.data()), bytes.size())->Save(path);
}

// The key lies with the desktop's keeper of secrets, or in a file of its own where there is none.

String DecodeKey(const std::string& text)
{
    const String key = Base64Decode(text);
    return key.GetSize() == KEY_SIZE ? key : String();
}

String FindKey()
{
    const String key = DecodeKey(LoadString(GetKeyFile()));
    return key.empty() ? DecodeKey(Platform::FindSecret(KEY_NAME).value_or("")) : key;
}

String CreateKey()
{
    const String key = MakeKey(), text = Base64Encode(key.data(), static_cast<uint32_t>(key.size()));
    const bool stored = Platform::StoreSecret(KEY_NAME, "Taldric Client", text) || SavePrivateFile(GetKeyFile(), text);
    return stored ? key : String();
}

/// The user in the bytes of the user's file, empty when it is another site's. Nothing when they cannot be read.
std::optional<json> OpenUserData(const String& sealed)
{
    const json document = ParseJson(Unseal(sealed, FindKey()).value_or("")), *user = FindMember(document, "user");
    if (!user || !user->is_object()) return std::nullopt;
    return ReadText(document, "site") == GetSite() ? *user : json::object(); // no other site may see the token
}

/// Tells of what could not be saved.
bool Check(bool saved, const char* what)
{
    if (!saved) Print(std::string("Error: Failed to save ") + what + ".");
    return saved;
}

}

WString GetProductFolder()
{
    return GetPath(PATH_PROGRAMDATA) + u"/Corvane";
}

bool CreatePrivateDir(const WString& path)
{
    if (!CreateDir(path, true)) return false;
    std::error_code error;
    std::filesystem::permissions(Core::GetDiskPath(path), std::filesystem::perms::owner_all, error);
    return !error;
}

bool LoadClientSettings()
{
    ClientSettings = LoadJson(GetSettingsFile());
    if (!ClientSettings.is_object()) ClientSettings = nullptr;
    storedsettings = ClientSettings;
    return true;
}

void MergeClientSettings()
{
    const json latest = LoadJson(GetSettingsFile());
    if (!latest.is_object()) return;
    const json mine = std::exchange(ClientSettings, latest), before = std::exchange(storedsettings, latest);
    for (const auto& [key, value] : mine.items())
        if (!before.contains(key) || before[key] != value) ClientSettings[key] = value;
    for (const auto& [key, value] : before.items())
        if (!mine.contains(key)) ClientSettings.erase(key);
}

/// Keeps other clients of this home from writing between our look at the file and our own version of it.
static std::unique_ptr<Platform::FolderLock> LockSettings()
{
    constexpr int PATIENCE = 2000; // milliseconds; a client holds it for one or two
    const std::string folder = Core::GetDiskPath(GetProductFolder());
    auto lock = std::make_unique<Platform::FolderLock>(folder);
    for (int time = 0; lock->IsRefused() && time < PATIENCE; ++time)
    {
        Sleep(1);
        lock = std::make_unique<Platform::FolderLock>(folder);
    }
    return lock;
}

bool SaveClientSettings()
{
    return ChangeClientSettings(nullptr);
}

bool ChangeClientSettings(const json& changes)
{
    const bool hasfolder = CreatePrivateDir(GetProductFolder());
    const auto lock = LockSettings();
    MergeClientSettings();
    if (!changes.is_null()) ClientSettings.merge_patch(changes);
    const bool saved = hasfolder && SaveJson(ClientSettings, GetSettingsFile());
    if (saved) storedsettings = ClientSettings;
    return Check(saved, "settings");
}

bool LoadUserData()
{
    storeduser = LoadString(GetUserFile());
    const auto user = storeduser.empty() ? json::object() : OpenUserData(storeduser); // nobody has signed in yet
    UserData = user.value_or(json::object());
    return user.has_value();
}

bool SaveUserData()
{
    String sealed;
    if (!UserData.empty())
    {
        String key = FindKey();
        if (key.empty()) key = CreateKey();
        const json document = { { "site", GetSite() }, { "user", UserData } };
        if (!key.empty()) sealed = Seal(document.dump(), key);
    }
    const bool saved =
        UserData.empty() ? DeleteFile(GetUserFile()) : !sealed.empty() && SavePrivateFile(GetUserFile(), sealed);
    if (saved) storeduser = sealed;
    return Check(saved, "user data");
}

bool ClearSignIn()
{
    for (const char* key : { "authenticationTime", "authenticationToken", "group", "id" })
        if (UserData.is_object()) UserData.erase(key);
    return LoadString(GetUserFile()) != storeduser || SaveUserData();
}

bool ClearToken()
{
    const String token = GetStoredToken(), sealed = LoadString(GetUserFile());
    const auto latest = sealed == storeduser ? std::nullopt : OpenUserData(sealed);
    for (const char* key : { "authenticationToken", "authenticationTime" }) UserData.erase(key);
    return (latest && ReadText(*latest, "authenticationToken").value_or(token) != token) || SaveUserData();
}

String GetStoredToken()
{
    return ReadText(UserData, "authenticationToken").value_or("");
}

}
