#include "Platform/FileSystem.h"

#include "Platform/Linux/Handles.h"
#include "Platform/Thread.h"

#include <array>
#include <map>

#include <poll.h>
#include <sys/eventfd.h>
#include <sys/inotify.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace Corvane::Platform
{

namespace
{

/// Follows a folder through inotify, which reports names in single folders and nothing of what was there before.
class Inotify
{
public:
    Inotify(const std::string& path, bool subfolders, FolderWatcher::Callback callback)
        : root(path), subfolders(subfolders), callback(std::move(callback)),
          queue(TakeHandle([] { return inotify_init1(IN_CLOEXEC | IN_NONBLOCK); })),
          stop(queue < 0 ? -1 : TakeHandle([] { return eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK); }))
    {
        if (stop >= 0) Watch(root, false);
    }

    ~Inotify()
    {
        close(queue);
        close(stop);
    }

    bool IsWatching() const { return !folders.empty(); }
    void Stop() { eventfd_write(stop, 1); }

    void Run()
    {
        pollfd waits[] = { { queue, POLLIN, 0 }, { stop, POLLIN, 0 } };
        while (true)
        {
            poll(waits, 2, -1);
            if (waits[1].revents) return;
            if (waits[0].revents) ReadQueue();
        }
    }

private:
    struct Folder
    {
        std::string path;
        std::map<std::string, uint64_t> names; // each with the place in the queue where news of it begin
    };

    static bool IsRealFolder(const std::string& path)
    {
        struct stat status;
        return lstat(path.c_str(), &status) == 0 && S_ISDIR(status.st_mode);
    }

    void Report(FolderChange change, const std::string& path) const
    {
        if (!path.ends_with(TEMPORARY_ENDING)) callback(change, path);
    }

    /// What is in the folder already is reported for one that has just appeared.
    void Watch(const std::string& path, bool report)
    {
        constexpr uint32_t events = IN_CREATE | IN_DELETE | IN_CLOSE_WRITE | IN_MOVED_FROM | IN_MOVED_TO;
        const auto follow = [&] { return inotify_add_watch(queue, path.c_str(), events | IN_ONLYDIR); };
        int id = follow();
        if (const auto known = folders.find(id); known != folders.end() && known->second.path != path)
        {
            const std::string before = known->second.path; // it has moved here, which the queue tells only later
            Leave(before);
            id = follow();
        }
        if (id < 0) return;
        Folder& folder = folders[id];
        folder.path = path;
        std::vector<std::string> fresh = ListFolder(path);
        int waiting = 0; // bytes of events, which may tell again how these came here
        ioctl(queue, FIONREAD, &waiting);
        std::erase_if(fresh,
                      [&](const std::string& name) { return !folder.names.emplace(name, received + waiting).second; });
        for (const std::string& name : fresh) Enter(path + "/" + name, report);
    }

    void Enter(const std::string& path, bool report)
    {
        if (report) Report(FolderChange::CREATED, path);
        if (subfolders && IsRealFolder(path)) Watch(path, report);
    }

    /// A folder that was moved away would be followed to wherever it went.
    void Leave(const std::string& path)
    {
        std::erase_if(folders,
                      [&](const auto& entry)
                      {
                          const std::string& folder = entry.second.path;
                          const bool gone = folder == path || folder.starts_with(path + "/");
                          if (gone) inotify_rm_watch(queue, entry.first);
                          return gone;
                      });
    }

    void ReadQueue()
    {
        alignas(inotify_event) std::array<char, 64 * 1024> bytes;
        const ssize_t size = read(queue, bytes.data(), bytes.size());
        if (size < 0) return;
        received += size;
        for (ssize_t position = 0; position < size;)
        {
            const auto& event = *reinterpret_cast<const inotify_event*>(bytes.data() + position);
            const uint64_t place = received - size + position;
            position += sizeof event + event.len;
            if (event.mask & IN_Q_OVERFLOW)
                StartAgain();
            else if (event.mask & IN_IGNORED)
                folders.erase(event.wd);
            else if (event.len > 0)
                Handle(event, place);
        }
    }

    void Handle(const inotify_event& event, uint64_t place)
    {
        const auto entry = folders.find(event.wd);
        if (entry == folders.end()) return;
        const std::string name = event.name, path = entry->second.path + "/" + name;
        std::map<std::string, uint64_t>& names = entry->second.names;
        if (event.mask & (IN_DELETE | IN_MOVED_FROM))
        {
            if (event.mask & IN_ISDIR) Leave(path);
            if (names.erase(name) > 0) Report(FolderChange::DELETED, path);
        }
        else if (event.mask & (IN_CREATE | IN_MOVED_TO))
        {
            const auto [known, isnew] = names.emplace(name, place);
            if (isnew)
                Enter(path, true);
            else if (event.mask & IN_MOVED_TO && place >= known->second)
            {
                Report(FolderChange::CHANGED, path);
                if (subfolders && IsRealFolder(path)) Watch(path, true); // another one, in place of an empty one
            }
        }
        else
            Report(FolderChange::CHANGED, path);
    }

    /// Events were lost: nobody knows which.
    void StartAgain()
    {
        Leave(root);
        Watch(root, false);
        Report(FolderChange::CHANGED, root);
    }

    const std::string root;
    const bool subfolders;
    const FolderWatcher::Callback callback;
    const int queue, stop;
    std::map<int, Folder> folders; // by watch
    uint64_t received = 0;         // bytes of events
};

class InotifyWatcher : public FolderWatcher
{
public:
    explicit InotifyWatcher(std::shared_ptr<Inotify> inotify) : inotify(std::move(inotify)) {}

    bool Start()
    {
        const auto run = [inotify = inotify]() mutable
        {
            inotify->Run();
            inotify = nullptr;
        };
        return thread.Start(run);
    }

    /// Waits until the thread has let go, so that others can have the handles at once.
    ~InotifyWatcher() override
    {
        constexpr int PATIENCE = 100; // milliseconds: it may be busy with many new folders
        inotify->Stop();
        if (!thread.IsCurrent()) thread.Wait(PATIENCE);
    }

private:
    std::shared_ptr<Inotify> inotify; // shared with its thread
    Thread thread;
};

}

std::unique_ptr<FolderWatcher> FolderWatcher::Start(const std::string& path, bool subfolders, Callback callback)
{
    const auto inotify = std::make_shared<Inotify>(path, subfolders, std::move(callback));
    auto watcher = std::make_unique<InotifyWatcher>(inotify);
    return inotify->IsWatching() && watcher->Start() ? std::move(watcher) : nullptr;
}

}
