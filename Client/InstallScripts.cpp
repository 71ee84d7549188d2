#include "Client/InstallPanel.h"

#include "Client/BuildFiles.h"
#include "Client/Client.h"
#include "Client/DesktopHelpers.h"
#include "Client/InstallRecord.h"
#include "Client/JsonMember.h"
#include "Client/Settings.h"
#include "Client/SettingsPanel.h"
#include "Client/ShellScript.h"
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

/// The user may have a file of such a name that starts something else.
bool IsOwnShortcut(const WString& path)
{
    return FileType(path, 0) == 1 && LoadString(path).find("/Editor.exe") != String::npos;
}

void CreateShortcuts(const WString& installpath)
{
    const auto create = [program = installpath + u"/Editor.exe"](const WString& folder)
    {
        const WString path = folder + u"/Taldric 5.desktop";
        return !folder.empty() &&
               ((FileType(path, 0) != 0 && !IsOwnShortcut(path)) || CreateShortcut(program, path, u""));
    };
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
            if (IsOwnShortcut(folder + name)) shortcuts.push_back(Core::GetDiskPath(folder + name));
    return shortcuts;
}

}

WString GetDownloadFolder()
{
    return GetProductFolder() + u"/Temp/Update/Files";
}

/// The worker has ended: puts the build in place.
void InstallPanel::CompleteJob()
{
    const auto result = std::dynamic_pointer_cast<String>(std::exchange(jobthread, nullptr)->GetResult());
    job->byhand = IsByHand();
    WString problem = job->message;
    if (problem.empty()) problem = result && *result == "success" ? PutInPlace() : u"Update failed.";
    if (job->running) return;
    EndJob(!problem.empty() || job->byhand, problem);
    if (problem.empty()) ShowInstalled();
}

/// Starts the worker's script, or leaves that to the user. Gives what went wrong.
WString InstallPanel::PutInPlace()
{
    const WString folder = ExtractDir(GetDownloadFolder()), path = folder + u"/patch.bat";
    const WString unsaved =
        Explain(u"Installation failed.", { false, false, u"The disk is full, or cannot be written to." });
    SaveReadme(folder, "Run \"patch.bat\" as administrator to complete the installation. You should leave the contents "
                       "of this folder as-is to minimize redundant downloads.");
    job->script->Seek(0);
    if (!BuildFiles::SaveNext(job->marks) ||
        !job->record->SaveNext(job->files, job->archives, job->installpath, job->channel, job->buildtime) ||
        !SaveScript(job->script->ReadString() + (job->byhand ? WritePause() : ""), path))
        return unsaved;
    if (job->byhand)
        OpenDir(path);
    else
    {
        statuslabel->SetText(u"Installing...");
        job->running = std::make_shared<RunningScript>(path, job->installpath, RunningScript::WITH_OWNER);
    }
    return {};
}

void InstallPanel::CompleteScript()
{
    const ScriptResult result = job->running->GetResult();
    if (job->removal) return CompleteUninstall(result);
    EndJob(!result.succeeded, result.succeeded ? WString() : Explain(u"Installation failed.", result));
    if (result.succeeded) ShowInstalled();
}

/// Shows that nothing is at work any more, and what went wrong.
void InstallPanel::EndJob(bool hasupdate, const WString& problem)
{
    finishing = true; // a box lets the timers tick
    progresstimer = nullptr;
    job->lock = nullptr;
    job->running = nullptr;
    ShowIdle(hasupdate);
    if (!problem.empty()) Notify(problem, u"Error", true);
    changetime = Millisecs();
    finishing = false;
}

void InstallPanel::ShowInstalled()
{
    json changes = json::object();
    if (!job->byhand) // else nothing is there yet
        changes = { { "installChannel", std::string(job->channel.ToUtf8()) },
                    { "editorInstallPath", std::string(job->installpath.ToUtf8()) } };
    if (job->buildtime != 0) changes["lastUpdateTime"] = job->buildtime;
    ChangeClientSettings(changes);
    CreateShortcuts(job->installpath);
    if (job->byhand)
    {
        updatebutton->SetHidden(true); // the user has a script to run first
        return UpdateLayout();
    }
    updateavailable = false;
    UpdateMarker();
    RequestChannels();
}

void InstallPanel::ClearDownloadFolder()
{
    if (Platform::IsLocked(Core::GetDiskPath(ExtractDir(GetDownloadFolder())))) return; // another client uses it
    DeleteDir(GetDownloadFolder(), true);
    CreateDir(GetDownloadFolder(), true);
}

/// The worker has looked at the install folder.
void InstallPanel::CompleteRemoval()
{
    jobthread = nullptr;
    if (job->message.empty()) return Uninstall();
    EndJob(updateavailable, Explain(u"Uninstall failed.", { false, false, job->message }));
}

void InstallPanel::Uninstall()
{
    if (!IsInstalled()) return EndJob(false, u""); // another client was faster
    const json names = job->record->GetFiles();
    if (!names.is_array())
    {
        EndJob(updateavailable, u"Uninstall info was not found for this application. Please manually delete its folder "
                                u"and shortcut.");
        OpenDir(job->installpath + u"/");
        return;
    }
    UninstallPlan plan;
    plan.installpath = Core::GetDiskPath(job->installpath);
    plan.own = std::move(job->installed->present);
    plan.shortcuts = FindShortcuts();
    plan.Add(names, [&](const String& name) { return LookBelow(plan.installpath, name); });
    job->byhand = IsByHand();
    plan.record = Core::GetDiskPath(InstallRecord::GetPath());
    plan.recordhash = job->byhand ? InstallRecord::Hash("") : job->record->GetHash(); // by hand it is gone before
    plan.list = Core::GetDiskPath(BuildFiles::GetPath());
    finishing = true;
    for (const WString& problem : plan.problems) Notify(problem, u"Error", true);
    finishing = false;
    const WString problem = RemoveBuild(plan.WriteScript());
    if (!job->running) EndJob(!problem.empty() && updateavailable, problem);
}

/// Starts the script, or leaves that to the user. Gives what went wrong.
WString InstallPanel::RemoveBuild(const String& script)
{
    const WString folder = GetProductFolder() + u"/Temp/Remove", path = folder + u"/remove.bat";
    ClearDownloadFolder(); // on a full disk there is no room for the script before
    if (!CreatePrivateDir(GetProductFolder()) || !CreateDir(folder, true)) return u"Failed to create temporary folder.";
    if (!SaveScript(script + (job->byhand ? WritePause() : ""), path)) return u"Failed to create uninstall script.";
    SaveReadme(folder, "Run \"remove.bat\" as administrator to uninstall the installation. It's safe to delete this "
                       "folder when you are done uninstalling the program.");
    job->lastupdatetime = GetInstalledTime();
    SaveInstalledTime(0); // when this is broken off, an update repairs what is left
    if (job->byhand)
    {
        OpenDir(path);
        DeleteFile(InstallRecord::GetPath());
        updateavailable = false;
        return {};
    }
    ShowRemoval();
    job->running = std::make_shared<RunningScript>(path, job->installpath, RunningScript::ALONE);
    StartPolling();
    return {};
}

void InstallPanel::CompleteUninstall(const ScriptResult& result)
{
    if (!result.succeeded)
    {
        if (!result.started) SaveInstalledTime(job->lastupdatetime);
        return EndJob(updateavailable || result.started, Explain(u"Uninstall failed.", result));
    }
    updateavailable = false;
    UpdateMarker();
    ChangeClientSettings({ { "editorInstallPath", nullptr } });
    EndJob(false, u"");
    RequestChannels();
}

}
