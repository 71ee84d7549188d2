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

InstallRecord::InstallRecord(const WString& formerfolder) : formerfolder(formerfolder), text(LoadString(GetPath())) {}

String InstallRecord::GetHash() const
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
    return folder.StartsWith(u"/") && FileType(folder, 0) == 2 ? folder : WString();
}

json InstallRecord::GetFiles() const
{
    const json document = ParseJson(text), *files = FindMember(document, "files");
    return files && files->is_array() ? *files : json();
}

std::set<String> InstallRecord::GetNames() const
{
    std::set<String> names;
    for (const json& file : GetFolder().empty() ? json() : GetFiles())
        if (const String name = SimplifyName(file.is_string() ? String(file) : String()); IsSafeName(name))
            names.insert(name);
    return names;
}

bool InstallRecord::SaveNext(const std::set<String>& added, const WString& folder, const WString& channel) const
{
    std::set<std::string> names(added.begin(), added.end());
    for (const json& file : GetFolder().empty() ? json() : GetFiles()) // a folder that is gone has kept its files
        if (file.is_string()) names.insert(file.get<std::string>());
    json document = ParseJson(text);
    if (!document.is_object()) document = json::object();
    document["files"] = names;
    document["folder"] = std::string(folder.ToUtf8());
    document["channel"] = std::string(channel.ToUtf8());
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
