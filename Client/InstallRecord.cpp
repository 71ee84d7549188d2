#include "Client/InstallRecord.h"

#include "Client/InstallPlan.h"
#include "Client/JsonMember.h"
#include "Client/Settings.h"
#include "Client/UninstallPlan.h"
#include "Files/Buffer.h"
#include "Files/Json.h"
#include "Files/Lookup.h"
#include "Files/Path.h"

#include <nlohmann/json.hpp>
#include <openssl/sha.h>

namespace Hub
{

using nlohmann::json;

WString InstallRecord::GetPath()
{
    return GetProductFolder() + u"/uninstall.json";
}

WString InstallRecord::GetNextPath()
{
    return GetProductFolder() + u"/Temp/Update/uninstall.json";
}

InstallRecord::InstallRecord(const WString& formerfolder)
    : formerfolder(formerfolder), text(LoadString(GetPath())), time(ReadUnsigned(ParseJson(text), "time"))
{
}

String InstallRecord::GetHash() const
{
    return Hash(text);
}

String InstallRecord::Hash(const String& text)
{
    unsigned char hash[SHA256_DIGEST_LENGTH];
    SHA256(reinterpret_cast<const unsigned char*>(text.data()), text.size(), hash);
    std::string digits;
    for (const unsigned char byte : hash)
        for (const int digit : { byte >> 4, byte & 15 }) digits += "0123456789abcdef"[digit];
    return digits;
}

WString InstallRecord::GetFolder() const
{
    if (text.empty()) return {};
    const auto recorded = ReadText(ParseJson(text), "folder");
    const WString folder = recorded ? WString(*recorded) : formerfolder;
    // Beside an "editor" that is gone, "Editor" may be a project of the user.
    const auto isspelt = [&] { return WString(Core::GetDiskPath(folder)) == RealPath(folder); };
    return folder.StartsWith(u"/") && FileType(folder, 0) == 2 && isspelt() ? folder : WString();
}

json InstallRecord::GetFiles() const
{
    const json document = ParseJson(text), *files = FindMember(document, "files");
    return files && files->is_array() ? *files : json();
}

std::set<String> InstallRecord::GetNames() const
{
    std::set<String> names;
    for (const json& file : GetFiles())
        if (const String name = SimplifyName(file.is_string() ? String(file) : String()); IsSafeName(name))
            names.insert(name);
    return names;
}

std::optional<uint64_t> InstallRecord::FindArchive(const String& name) const
{
    const json document = ParseJson(text), *archives = FindMember(document, "archives");
    return archives ? ReadUnsigned(*archives, name.c_str()) : std::nullopt;
}

bool InstallRecord::SaveNext(const std::set<std::string>& files, const std::map<std::string, uint64_t>& archives,
                             const WString& folder, const WString& channel, uint64_t time) const
{
    json document = ParseJson(text);
    if (!document.is_object()) document = json::object();
    document["files"] = files;
    document["archives"] = archives;
    document["folder"] = std::string(folder.ToUtf8());
    document["channel"] = std::string(channel.ToUtf8());
    document["time"] = time;
    return SaveJson(document, GetNextPath());
}

WString GetInstallFolder()
{
    return InstallRecord(ReadText(ClientSettings, "editorInstallPath").value_or("")).GetFolder();
}

WString GetInstalledChannel()
{
    const auto channel = ReadText(ParseJson(LoadString(InstallRecord::GetPath())), "channel");
    return channel ? *channel : ReadText(ClientSettings, "installChannel").value_or("");
}

uint64_t GetInstalledTime()
{
    return ReadUnsigned(ClientSettings, "lastUpdateTime").value_or(0);
}

void SaveInstalledTime(uint64_t time)
{
    ChangeClientSettings({ { "lastUpdateTime", time } });
}

}
