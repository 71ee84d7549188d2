#include "Client/InstallRecord.h"

#include "Client/InstallPlan.h"
#include "Client/JsonMember.h"
#include "Client/Settings.h"
#include "Client/UninstallPlan.h"
#include "Files/Buffer.h"
#include "Files/Json.h"
#include "Files/Lookup.h"
#include "Files/Path.h"
#include "Platform/FileSystem.h"

#include <nlohmann/json.hpp>
#include <openssl/sha.h>

#include <algorithm>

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

/// The scripts touch the record when a build is in place. Where the clock is wrong, the service's times may be later.
static int64_t GetLastTime(const String& record)
{
    constexpr int64_t SECOND = 1'000'000'000, ROUNDING = 2 * SECOND; // some disks keep every other second only
    const auto listed = ReadUnsigned(ParseJson(record), "time");
    if (!listed) return INT64_MAX;
    const int64_t placed = Platform::GetFileInfo(Core::GetDiskPath(InstallRecord::GetPath())).time;
    return std::max(placed, static_cast<int64_t>(std::min(*listed, LAST_TIME)) * SECOND) + ROUNDING;
}

InstallRecord::InstallRecord(const WString& formerfolder)
    : formerfolder(formerfolder), text(LoadString(GetPath())), lasttime(GetLastTime(text))
{
}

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
    const String folder = Core::GetDiskPath(GetFolder());
    for (const json& file : folder.empty() ? json() : GetFiles())
        if (const String name = SimplifyName(file.is_string() ? String(file) : String());
            IsSafeName(name) && !IsChanged(folder + "/" + name))
            names.insert(name);
    return names;
}

bool InstallRecord::IsChanged(const std::string& path) const
{
    const Platform::FileInfo info = Platform::GetFileInfo(path);
    return info.kind == Platform::FileKind::FILE && info.time > lasttime;
}

bool InstallRecord::KnowsTimes() const
{
    return lasttime != INT64_MAX;
}

std::optional<uint64_t> InstallRecord::FindArchive(const String& name) const
{
    const json document = ParseJson(text), *archives = FindMember(document, "archives");
    return archives ? ReadUnsigned(*archives, name.c_str()) : std::nullopt;
}

bool InstallRecord::SaveNext(const std::set<String>& added, const std::set<String>& users,
                             const std::map<std::string, uint64_t>& archives, const WString& folder,
                             const WString& channel, uint64_t time) const
{
    std::set<std::string> names(added.begin(), added.end());
    const std::string former = Core::GetDiskPath(GetFolder());
    for (const json& file : former.empty() ? json() : GetFiles()) // a folder that is gone has kept its files
        if (file.is_string() && !IsChanged(former + "/" + file.get<std::string>()) && !users.contains(String(file)))
            names.insert(file.get<std::string>());
    json document = ParseJson(text);
    if (!document.is_object()) document = json::object();
    document["files"] = names;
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
