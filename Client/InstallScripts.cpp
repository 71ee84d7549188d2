#include "Client/InstallPanel.h"

#include "Client/Client.h"
#include "Client/DesktopHelpers.h"
#include "Client/InstallRecord.h"
#include "Client/JsonMember.h"
#include "Client/Settings.h"
#include "Client/SettingsPanel.h"
#include "Client/ShellScript.h"
#include "Client/SidePanel.h"
#include "Client/UninstallPlan.h"
#include "Core/Thread.h"
#include "Files/Buffer.h"
#include "Files/Dialogs.h"
#include "Files/Lookup.h"
#include "Files/Path.h"
#include "Files/Process.h"
#include "Files/System.h"
#include "Platform/FileSystem.h"

#include <nlohmann/json.hpp>

#include <algorithm>

namespace Hub
{

using nlohmann::json;

namespace
{

bool IsByHand()
{
    return Pages.settings->runscriptsbox->GetState() == WIDGETSTATE_SELECTED;
}

WString Explain(const WString& problem, const ScriptResult& result)
{
    return result.reason.empty() ? problem : problem + u"\n\n" + result.reason;
}

void SaveReadme(const WString& folder, const char* text)
{
    const auto stream = CreateBufferStream();
    stream->WriteString(String(text) + "\n", false);
    stream->data->Save(folder + u"/README.txt");
}

void CreateShortcuts(const WString& installpath)
{
    const auto create = [program = installpath + u"/Editor.exe"](const WString& folder)
    { return !folder.empty() && CreateShortcut(program, folder + u"/Taldric 5.desktop", u""); };
    const bool wanted = ReadBoolean(ClientSettings, "addshortcut").value_or(true);
    const bool desktop = !wanted || create(GetPath(PATH_DESKTOP)), menu = create(GetShellFolderPath(0));
    if (!desktop && !menu)
        Notify(u"Failed to create shortcuts.", u"Error", true);
    else if (!desktop)
        Notify(u"Failed to create desktop shortcut.", u"Error", true);
    else if (!menu)
        Notify(u"Failed to create start menu shortcut.", u"Error", true);
}

std::vector<String> FindShortcuts()
{
    std::vector<String> shortcuts;
    for (const WString& folder : { GetPath(PATH_DESKTOP), GetShellFolderPath(0) })
        for (const char16_t* name : { u"/Corvane.desktop", u"/Taldric 5.desktop" }) // the first one is from old clients
            if (FileType(folder + name, 0) == 1) shortcuts.push_back(Core::GetDiskPath(folder + name));
    return shortcuts;
}

}

WString GetDownloadFolder()
{
    return GetProductFolder() + u"/Temp/Update/Files";
}

/// The worker has ended: puts the build in place and shows what came of it.
void InstallPanel::CompleteJob()
{
    finishing = true; // scripts and boxes let the timers tick
    const bool byhand = IsByHand();
    const auto result = std::dynamic_pointer_cast<String>(jobthread->GetResult());
    WString problem = job->message;
    if (problem.empty()) problem = result && *result == "success" ? PutInPlace(byhand) : u"Update failed.";
    jobthread = nullptr;
    progresstimer = nullptr;
    job->lock = nullptr;
    ShowIdle(!problem.empty() || byhand);
    if (problem.empty())
        ShowInstalled(byhand);
    else
        Notify(problem, u"Error", true);
    changetime = Millisecs();
    finishing = false;
}

/// Runs the worker's script, or leaves that to the user. Gives what went wrong.
WString InstallPanel::PutInPlace(bool byhand)
{
    const WString folder = ExtractDir(GetDownloadFolder()), path = folder + u"/patch.bat";
    const WString failure = u"Installation failed.";
    const ScriptResult unsaved{ false, false, u"The disk is full, or cannot be written to." };
    SaveReadme(folder, "Run \"patch.bat\" as administrator to complete the installation. You should leave the contents "
                       "of this folder as-is to minimize redundant downloads.");
    job->script->Seek(0);
    if (!SaveScript(job->script->ReadString() + (byhand ? WritePause() : ""), path)) return Explain(failure, unsaved);

    if (!IsInstalled()) DeleteFile(InstallRecord::GetPath()); // it tells of a folder that is gone
    // A client that is killed from here on finds a build that is older than its channel.
    const json earlier = ClientSettings;
    ClientSettings["installChannel"] = std::string(job->channel.ToUtf8());
    ClientSettings["editorInstallPath"] = std::string(job->installpath.ToUtf8());
    InstallRecord record;
    const bool isrecorded = SaveClientSettings() && record.Add(job->files, job->installpath);
    ScriptResult result = byhand ? ScriptResult{ true, true, u"" } : unsaved;
    if (!byhand && isrecorded)
    {
        statuslabel->SetText(u"Installing...");
        cancelbutton->SetHidden(true);
        result = RunScript(path, job->installpath);
    }
    if (!result.succeeded && !record.TakeBack())
    {
        for (const char* key : { "installChannel", "editorInstallPath" })
        {
            const json* value = FindMember(earlier, key);
            ClientSettings.merge_patch({ { key, value ? *value : json() } }); // null removes it
        }
        SaveClientSettings();
    }
    if (!result.succeeded) return Explain(failure, result);
    CreateShortcuts(job->installpath);
    if (byhand) OpenDir(path);
    return {};
}

void InstallPanel::ShowInstalled(bool byhand)
{
    for (const Channel& channel : channels)
        if (channel.name == job->channel) SaveInstalledTime(channel.time);
    if (byhand)
    {
        updatebutton->SetHidden(true); // the user has a script to run first
        return UpdateLayout();
    }
    updateavailable = false;
    const auto& marker = Pages.side->markers.front();
    marker->SetColor(page->GetColor(WIDGETCOLOR_SELECTION));
    marker->SetHidden(Pages.side->selected != 0);
    RequestChannels();
}

void InstallPanel::ClearDownloadFolder()
{
    if (Platform::IsLocked(Core::GetDiskPath(ExtractDir(GetDownloadFolder())))) return; // another client uses it
    DeleteDir(GetDownloadFolder(), true);
    CreateDir(GetDownloadFolder(), true);
}

/// The wait for the install folder has ended.
void InstallPanel::CompleteRemoval()
{
    const WString problem = job->message;
    CancelJob();
    if (problem.empty())
        Uninstall();
    else
        Notify(Explain(u"Uninstall failed.", { false, false, problem }), u"Error", true);
    changetime = Millisecs();
}

void InstallPanel::Uninstall()
{
    const json names = InstallRecord().GetFiles();
    const WString installpath = GetInstallFolder(CurrentDir());
    if (!names.is_array())
    {
        Notify(u"Uninstall info was not found for this application. Please manually delete its folder and shortcut.",
               u"Error", true);
        OpenDir(installpath + u"/");
        return;
    }
    finishing = true;
    UninstallPlan plan;
    plan.installpath = Core::GetDiskPath(installpath);
    plan.shortcuts = FindShortcuts();
    plan.Add(names, [&](const String& name) { return LookBelow(plan.installpath, name); });
    for (const WString& problem : plan.problems) Notify(problem, u"Error", true);
    const WString problem = RemoveBuild(plan.WriteScript(), installpath);
    if (!problem.empty()) Notify(problem, u"Error", true);
    finishing = false;
}

/// Runs the script, or leaves that to the user. Gives what went wrong.
WString InstallPanel::RemoveBuild(const String& script, const WString& installpath)
{
    const WString folder = GetProductFolder() + u"/Temp/Remove", path = folder + u"/remove.bat";
    const bool byhand = IsByHand();
    if (!CreatePrivateDir(GetProductFolder()) || !CreateDir(folder, true)) return u"Failed to create temporary folder.";
    if (!SaveScript(script + (byhand ? WritePause() : ""), path)) return u"Failed to create uninstall script.";
    SaveReadme(folder, "Run \"remove.bat\" as administrator to uninstall the installation. It's safe to delete this "
                       "folder when you are done uninstalling the program.");
    ClearDownloadFolder();
    const uint64_t time = GetInstalledTime();
    SaveInstalledTime(0); // when this is broken off, an update repairs what is left
    statuslabel->SetText(u"Uninstalling...");
    for (const auto& button : { updatebutton, uninstallbutton, launchbutton }) button->SetHidden(true);
    const ScriptResult result = byhand ? ScriptResult{ true, true, u"" } : RunScript(path, installpath);
    if (!result.succeeded)
    {
        if (!result.started) SaveInstalledTime(time);
        ShowIdle(updateavailable || result.started);
        return Explain(u"Uninstall failed.", result);
    }
    if (byhand) OpenDir(path);
    DeleteFile(InstallRecord::GetPath());
    updateavailable = false;
    ShowIdle(false);
    if (byhand) return {};
    ClientSettings.erase("editorInstallPath");
    SaveClientSettings();
    RequestChannels();
    return {};
}

}
