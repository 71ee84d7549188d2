#pragma once

#include "Client/UIElement.h"

#include <atomic>
#include <set>

namespace Corvane
{
class BufferStream;
class Mutex;
class Thread;
}

namespace Hub
{

using namespace Corvane;

/// The "Updates" page: installs, updates, starts and removes the editor.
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
        std::vector<Channel> channels;
    };

    /// An install, shared by the page and its worker.
    struct DownloadInfo : public Object
    {
        std::set<String> files; // installed ones, below the install folder
        WString message;        // why it failed
        std::shared_ptr<BufferStream> script;
        WString installpath;
        WString channel;
        String token;
        std::atomic<bool> cancel = false;
        std::shared_ptr<Mutex> mutex; // guards bytes and progresschanged
        std::weak_ptr<InstallPanel> panel;
        uint64_t lastupdatetime = 0;
        float bytes = 0;
        int currentsize = 0;
        bool progresschanged = false;
    };

    void UpdateLayout() override;
    bool ProcessEvent(const Event& event) override;

    virtual bool IsInstalled();
    virtual void CancelDownload();
    virtual void ClearDownloadFolder();
    virtual bool RequestVersions();
    virtual void ClearProgressChanged();
    virtual bool StartChannelsRequest();
    virtual bool InstallJob(const WString& installpath, const WString& channel,
                            const std::shared_ptr<DownloadInfo>& job);
    virtual void BuildUI(int x, int y, int width, int height, const std::shared_ptr<Widget>& parent);

    void CheckForUpdate(const GetChannelsInfo& result);
    void CancelJob(); ///< what the Cancel button does; signing out does it too while a job runs

    bool finishing = false; // a finished job is being completed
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
    std::shared_ptr<Widget> installedpage;
    std::shared_ptr<Widget> page;
    std::shared_ptr<Widget> installbutton;
    std::shared_ptr<Widget> channelbox;
    std::shared_ptr<Widget> uninstallbutton;
    std::vector<Channel> channels;
    float progress = 0; // of the job; under the mutex
    std::shared_ptr<Mutex> mutex;
};

}
