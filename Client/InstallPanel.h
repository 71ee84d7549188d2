#pragma once

#include "Client/UIElement.h"

#include <nlohmann/json_fwd.hpp>

#include <atomic>
#include <map>
#include <set>

namespace Corvane
{
class BufferStream;
class Mutex;
class Thread;
}

namespace Corvane::Platform
{
class FolderLock;
}

namespace Hub
{

using namespace Corvane;

struct BuildFiles;
class InstallRecord;
class RunningScript;
struct ScriptResult;

/// The "Updates" page: installs, updates, starts and removes the editor.
///
/// An install is a job for a worker, which downloads what is missing and writes a script. The page then runs the
/// script, which alone touches the install folder and the record of what is installed.
class InstallPanel : public UIElement
{
public:
    struct Channel
    {
        WString name;
        uint64_t time = 0; // of its newest build, seconds since 1970 UTC
    };

    /// One request for the list of channels, and its result.
    struct GetChannelsInfo : public Object
    {
        String token;
        bool ok = false;
        bool isincomplete = false; // files of the installed build are missing, or wait to be put in their places
        std::vector<Channel> channels;
    };

    /// An install, shared by the page and its worker.
    struct DownloadInfo : public Object
    {
        std::set<std::string> files;              // of the build once it is in place, below the install folder
        std::string marks;                        // of those that stay as they are (see `BuildFiles`)
        std::map<std::string, uint64_t> archives; // of the build, with their times
        WString message;                          // why it failed
        std::shared_ptr<BufferStream> script;
        WString installpath;
        WString formerfolder; // of a build whose record does not name it
        WString channel;
        String token;
        bool removal = false; // the worker only looks at the folder; then the build is removed
        bool byhand = false;  // the user runs the script
        std::atomic<bool> cancel = false;
        std::atomic<bool> waiting = false; // for a program that has locked the folder
        std::weak_ptr<InstallPanel> panel;
        uint64_t buildtime = 0;                 // of the channel's newest build
        uint64_t lastupdatetime = 0;            // of the installed build; 0 when files of it may be missing
        std::shared_ptr<Thread> predecessor;    // a cancelled job that may still run: the worker waits for it
        std::shared_ptr<InstallRecord> record;  // of what was installed when the worker began
        std::shared_ptr<BuildFiles> installed;  // as the worker has found them
        std::shared_ptr<RunningScript> running; // once the worker has ended

        uint64_t finishedsize = 0, currentsize = 0, totalsize = 0; // of the files; for the worker only

        std::shared_ptr<Mutex> mutex; // the page's; guards its progress and what follows
        float bytes = 0;              // received of the current file
        bool progresschanged = false;
        std::shared_ptr<Platform::FolderLock> lock; // of the downloads, from the worker's end until they are in place
    };

    void UpdateLayout() override;
    bool ProcessEvent(const Event& event) override;

    virtual bool IsInstalled();
    virtual void CancelDownload(); ///< lets the worker, or its script, end on its own
    virtual void ClearDownloadFolder();
    virtual bool RequestVersions();
    virtual void ClearProgressChanged();
    virtual bool StartChannelsRequest(); ///< requests and collects them at once; false when there was no list in time

    /// The worker's side of a job. False, with the job's message set, when it failed.
    virtual bool InstallJob(const WString& installpath, const WString& channel,
                            const std::shared_ptr<DownloadInfo>& job);
    virtual void BuildUI(int x, int y, int width, int height, const std::shared_ptr<Widget>& parent);

    void RequestChannels(); ///< refreshes the page once the service has answered
    bool CollectChannels(); ///< applies an answer that has come; false when there is none, or no list in it
    void CheckForUpdate(const GetChannelsInfo& result);
    void CancelJob(); ///< what the Cancel button does; signing out does it too while a job runs

    static int retrypause; // milliseconds before a failed download is tried again; the next pauses are longer

    bool finishing = false;  // a finished job is being completed, or a build removed
    uint64_t changetime = 0; // milliseconds; when the page's buttons took each other's places
    std::shared_ptr<DownloadInfo> job;
    uint64_t lastversionsrequest = 0;
    std::shared_ptr<Thread> jobthread;
    std::shared_ptr<Timer> progresstimer; // exists while a job runs
    bool updateavailable = false;
    std::shared_ptr<Thread> versionsthread;
    std::shared_ptr<Timer> versionstimer;
    std::shared_ptr<Timer> checktimer;
    std::shared_ptr<Widget> launchbutton;
    std::shared_ptr<Widget> channellabel;
    std::shared_ptr<Widget> cancelbutton;
    std::shared_ptr<Widget> progressbar;
    std::shared_ptr<Widget> pathlabel;
    std::shared_ptr<Widget> statuslabel;
    std::shared_ptr<Widget> updatebutton;
    std::shared_ptr<Widget> installedpage; // covers the page while a build is installed
    std::shared_ptr<Widget> page;
    std::shared_ptr<Widget> installbutton;
    std::shared_ptr<Widget> channelbox;
    std::shared_ptr<Widget> uninstallbutton;
    std::vector<Channel> channels; // the items of the channel box
    float progress = 0;            // of the job; under the mutex
    std::shared_ptr<Mutex> mutex;

private:
    void BuildInstalledPage(int width, int height);
    void ShowJob();
    void ShowIdle(bool hasupdate);
    void Launch();
    [[noreturn]] void Quit();

    // Channels
    void RefreshChannels();
    void CheckInstalled();
    void FillChannelBox();
    void UpdateMarker();

    // Jobs
    void StartJob();
    void StartRemoval();
    void ShowRemoval();
    void RunJob();
    void StartPolling();
    void PollJob();
    void CompleteJob();
    WString PutInPlace();
    void CompleteScript();
    void ShowInstalled();
    void CompleteRemoval();
    void Uninstall();
    WString RemoveBuild(const String& script);
    void CompleteUninstall(const ScriptResult& result);
    void EndJob(bool hasupdate, const WString& problem);

    std::shared_ptr<Thread> cancelledthread; // the next job waits for it
    uint64_t launchtime = 0;                 // milliseconds
};

/// Where the service's files are kept between downloads and installs. No slash at the end.
WString GetDownloadFolder();

/// The time of the youngest file in a folder, or of the folder itself.
uint64_t NewestFileTime(const WString& folder, bool recursive);

bool JsonArrayContains(const nlohmann::json& value, const WString& text);

}
