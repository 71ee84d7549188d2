#pragma once

#include "Core/Thread.h"
#include "Core/WString.h"

#include <functional>

/// Transfers from the web: http, https and ftp. Certificates and host names are always checked.
namespace Corvane
{

/// In bytes, of a reply that is meant for memory: what `FetchUrl` gives and what `ReadFile` fetches.
inline constexpr uint64_t LARGEST_REPLY = 64 << 20;

/// The body, whatever the server's status. Empty on failure. The callback is asked now and then, also while nothing
/// arrives, and stops the transfer by returning false.
String FetchUrl(const String& address, const std::function<bool()>& proceed = nullptr);

/// Downloads into a file, which is replaced once everything has arrived. The callback gets the bytes received so far
/// and stops the transfer by returning false; it is asked now and then also while nothing arrives.
bool DownloadFile(const WString& address, const WString& path,
                  bool (*progress)(uint64_t received, std::shared_ptr<Object> extra) = nullptr,
                  std::shared_ptr<Object> extra = nullptr);

void SetDownloadPatience(int seconds); ///< how long a transfer may stay without a byte before it fails; 60 at first
int GetDownloadPatience();

/// Protocol, host and port of a web address; empty for anything else.
String GetOrigin(const String& address);

/// Whether a web address leads to this machine itself.
bool IsLoopback(const String& address);

/// Whether nobody on the way can read or change what comes from a web address: https, or this machine itself.
bool IsProtectedAddress(const String& address);

enum AsyncDownloadFileStatus : int32_t
{
    DOWNLOAD_FAILED = -1,
    DOWNLOAD_INPROGRESS = 0,
    DOWNLOAD_FINISHED = 1,
};

/// A download that runs beside the program. Of very many, some wait for the others.
///
///     auto download = AsyncDownloadFile(address, u"update.zip");
///     while (download->GetStatus() == DOWNLOAD_INPROGRESS) ShowProgress(download->GetProgress());
class AsyncDownloadFileInfo : public Object
{
public:
    AsyncDownloadFileInfo();

    int GetStatus();
    uint64_t GetProgress(); ///< bytes received so far
    uint64_t GetSize();     ///< of the whole file; 0 while the server has not told it

    static void BindClass(lua_State* L);

    WString remotepath;
    WString localpath;
    std::shared_ptr<Mutex> mutex;
    bool cancel = false; // set under the mutex; stops the transfer at its next piece

private:
    friend std::shared_ptr<AsyncDownloadFileInfo> AsyncDownloadFile(const WString& address, const WString& path);

    void Run();

    int status = DOWNLOAD_INPROGRESS;
    uint64_t received = 0, size = 0;
};

/// Deletes an existing file first; empty when that fails.
std::shared_ptr<AsyncDownloadFileInfo> AsyncDownloadFile(const WString& address, const WString& path);

bool IsOnline(); ///< whether a network is connected; asks no server

/// Forgets every document that `ReadFile` has fetched. True when nothing is left.
bool ClearWebCache();

/// The functions of this header for scripts.
void BindDownloads(lua_State* L);

}
