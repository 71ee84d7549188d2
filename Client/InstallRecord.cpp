#include "Client/InstallRecord.h"

#include "Client/JsonMember.h"
#include "Client/Settings.h"
#include "Client/UninstallPlan.h"
#include "Files/Buffer.h"
#include "Files/Json.h"
#include "Files/Path.h"

#include <nlohmann/json.hpp>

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

bool InstallRecord::Add(const std::set<String>& files, const WString& installpath)
{
    this->installpath = installpath.ToUtf8();
    std::set<String> added = files;
    for (const String& file : files)
    {
        const auto kind = LookBelow(this->installpath, file);
        if (kind == UninstallPlan::MISSING) missing.insert(file);
        if (kind == UninstallPlan::FOLDER) added.erase(file); // the user's own; no file will replace it
    }
    return Save(added);
}

bool InstallRecord::TakeBack()
{
    std::erase_if(missing, [&](const String& file) { return LookBelow(installpath, file) == UninstallPlan::MISSING; });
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
