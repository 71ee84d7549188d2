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

#include <filesystem>

namespace Hub
{

using nlohmann::json;

WString InstallRecord::GetPath()
{
    return GetProductFolder() + u"/uninstall.json";
}

InstallRecord::InstallRecord() : text(LoadString(GetPath())) {}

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

static bool HoldsOnly(const std::set<String>& names, const String& installpath, const String& folder)
{
    namespace fs = std::filesystem;
    const fs::path root = installpath.c_str();
    std::error_code error;
    fs::recursive_directory_iterator entry(root / SimplifyName(folder).c_str(), error); // does not follow links
    for (; !error && entry != fs::recursive_directory_iterator(); entry.increment(error))
        if (!fs::is_directory(entry->symlink_status(error)) &&
            !names.contains(entry->path().lexically_relative(root).string()))
            return false;
    return !error;
}

bool InstallRecord::Add(const std::set<String>& files, const WString& installpath)
{
    this->installpath = Core::GetDiskPath(installpath);
    const std::set<String> own = GetNames();
    std::set<String> added = files;
    for (const String& file : files)
    {
        const auto kind = LookBelow(this->installpath, file);
        if (kind == UninstallPlan::FOLDER && !HoldsOnly(own, this->installpath, file))
            added.erase(file); // the user's; no file will replace it
        else if (kind != UninstallPlan::FILE)
            missing.insert(file);
    }
    return Save(added);
}

bool InstallRecord::TakeBack()
{
    std::erase_if(missing, [&](const String& file) { return LookBelow(installpath, file) != UninstallPlan::FILE; });
    if (!missing.empty()) return Save(missing), true;
    if (text.empty())
        DeleteFile(GetPath());
    else
        CreateStaticBuffer(const_cast<char*>(text.data()), text.size())->Save(GetPath());
    return false;
}

bool InstallRecord::Save(const std::set<String>& added)
{
    std::set<std::string> names(added.begin(), added.end());
    for (const json& file : GetFiles())
        if (file.is_string()) names.insert(file.get<std::string>());
    json document = ParseJson(text);
    if (!document.is_object()) document = json::object();
    document["files"] = names;
    return SaveJson(document, GetPath());
}

WString GetInstalledChannel()
{
    return ReadText(ClientSettings, "installChannel").value_or("");
}

uint64_t GetInstalledTime()
{
    return ReadUnsigned(ClientSettings, "lastUpdateTime").value_or(0);
}

void SaveInstalledTime(uint64_t time)
{
    ClientSettings["lastUpdateTime"] = time;
    SaveClientSettings();
}

WString GetInstallFolder(const WString& otherwise)
{
    const WString folder = ReadText(ClientSettings, "editorInstallPath").value_or("");
    return FileType(folder, 0) == 2 ? folder : otherwise;
}

}
