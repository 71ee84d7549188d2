/*
 * Fetches addresses with curl into a string, a file or the web cache, while the caller waits or on
 * worker threads. A Transfer borrows a handle from the pool, follows redirects itself and passes
 * each piece to a receiver, which can stop it. Store writes the pieces to a replacement file and
 * commits it only when all have arrived. Background downloads queue by origin, and other threads
 * read their state under a mutex.
 */
#include "Files/Download.h"

#include "Files/Lookup.h"
#include "Files/Path.h"
#include "Files/Stream.h"
#include "Files/System.h"
#include "Platform/Desktop.h"
#include "Platform/Thread.h"

#include <curl/curl.h>
#include <openssl/sha.h>

#include <atomic>
#include <cstdlib>
#include <deque>
#include <functional>
#include <map>
#include <mutex>
#include <vector>

namespace Corvane
{

namespace
{

// Read when a transfer is made, so a change affects later ones only.
std::atomic<int> patience = 60; // seconds

/// Handles keep their connections open: the next transfer to the same server starts at once, on any thread.
class HandlePool
{
public:
    CURL* Take()
    {
        const std::lock_guard guard(mutex);
        if (handles.empty()) return curl_easy_init();
        // The handle returned last is the likeliest to have a connection still open.
        CURL* handle = handles.back();
        handles.pop_back();
        return handle;
    }

    void Return(CURL* handle)
    {
        // Clears the options, among them pointers to the finished transfer, but keeps live
        // connections.
        curl_easy_reset(handle);
        const std::lock_guard guard(mutex);
        if (handles.size() < 8)
            handles.push_back(handle);
        else
            curl_easy_cleanup(handle);
    }

    static HandlePool& Get()
    {
        // The comma makes curl's global setup run before any handle exists, and the static makes
        // both happen once. The pool is never deleted, so threads still running at exit can use
        // it.
        static auto* pool = (curl_global_init(CURL_GLOBAL_DEFAULT), new HandlePool);
        return *pool;
    }

private:
    std::mutex mutex;
    std::vector<CURL*> handles;
};

/// Downloads that run beside the program. Each takes a thread and some handles, so those of a server wait for their
/// turn. One that hangs holds up only its own.
class DownloadQueue
{
public:
    using Download = std::function<void()>;

    /// False when the system has no thread for it.
    bool Add(const String& origin, Download download)
    {
        const std::lock_guard guard(mutex);
        // Map references survive changes to other entries, and this entry is not erased while it
        // has workers, so a worker may keep the reference.
        Server& server = servers[origin];
        // Below 32 workers in all, a server may have 16; from then on only 4. A new server thus
        // still gets threads when others are busy, and the total may pass 32.
        const int most = workers < MANY ? MOST_FROM_ONE : LEAST_FROM_ONE;
        // Starts under the lock: even a very quick worker waits in TakeNext until the counts below
        // include it.
        if (server.running < most && Platform::Thread().Start([this, &server, download] { Work(server, download); }))
        {
            workers++;
            server.running++;
            return true;
        }
        // Waiting makes sense only if a worker of this server will come back for it. Without one
        // the download is refused.
        if (server.running > 0) server.waiting.push_back(std::move(download));
        return server.running > 0;
    }

    static DownloadQueue& Get()
    {
        static auto* queue = new DownloadQueue;
        return *queue;
    }

private:
    static constexpr int MANY = 32, MOST_FROM_ONE = 16, LEAST_FROM_ONE = 4;

    struct Server
    {
        std::deque<Download> waiting;
        int running = 0;
    };

    void Work(Server& server, Download download)
    {
        for (; download; download = TakeNext(server)) download();
    }

    /// Empty for a worker that is no longer needed.
    Download TakeNext(Server& server)
    {
        const std::lock_guard guard(mutex);
        if (!server.waiting.empty())
        {
            Download next = std::move(server.waiting.front());
            server.waiting.pop_front();
            return next;
        }
        workers--;
        // Sweeps out entries that a failed start left behind as well. The server reference may be
        // dead after this, so nothing may touch it.
        if (--server.running == 0) std::erase_if(servers, [](const auto& entry) { return entry.second.running == 0; });
        return nullptr;
    }

    std::mutex mutex;
    std::map<String, Server> servers; // by origin; those with something to do
    int workers = 0;
};

/// One request and the redirects that it leads to.
class Transfer
{
public:
    /// Gets an empty piece now and then while nothing arrives; false stops the transfer.
    using Receiver = std::function<bool(std::string_view piece)>;

    Transfer(Receiver receiver, bool failonerror) : handle(HandlePool::Get().Take()), receiver(std::move(receiver))
    {
        // Without a handle Run makes no request and returns false.
        if (!handle) return;
        Set(CURLOPT_PROTOCOLS_STR, "http,https,ftp");
        Set(CURLOPT_FAILONERROR, long(failonerror));
        // Keeps curl from using signals for timeouts, which do not go well with threads.
        Set(CURLOPT_NOSIGNAL, 1L);
        Set(CURLOPT_CONNECTTIMEOUT, 30L);
        // Together with the next option: less than a byte a second for that many seconds ends the
        // transfer.
        Set(CURLOPT_LOW_SPEED_LIMIT, 1L);
        Set(CURLOPT_LOW_SPEED_TIME, long(patience));
        Set(CURLOPT_BUFFERSIZE, 128L * 1024);
        Set(CURLOPT_WRITEFUNCTION, &Receive);
        Set(CURLOPT_WRITEDATA, this);
        Set(CURLOPT_XFERINFOFUNCTION, &Idle);
        Set(CURLOPT_XFERINFODATA, this);
        // Curl calls the progress function, and so Idle, only when this is 0.
        Set(CURLOPT_NOPROGRESS, 0L);
        if (const char* certificates = getenv("SSL_CERT_FILE")) Set(CURLOPT_CAINFO, certificates);
    }

    ~Transfer()
    {
        if (handle) HandlePool::Get().Return(handle);
    }

    Transfer(const Transfer&) = delete;
    Transfer& operator=(const Transfer&) = delete;

    /// True when everything has arrived.
    bool Run(std::string address)
    {
        constexpr int MAX_REDIRECTS = 10;
        // Curl's own following stays off, so every hop passes the checks here. Ten redirects make
        // at most eleven requests.
        for (int redirects = 0; handle && redirects <= MAX_REDIRECTS; ++redirects)
        {
            if (!DocumentScope::Permits(address)) return false;
            Set(CURLOPT_URL, address.c_str());
            Set(CURLOPT_NOPROXY, IsLoopback(address) ? "*" : nullptr); // no proxy can reach it
            const CURLcode result = curl_easy_perform(handle);
            // Comes before the result check, which would turn the receiver's exception into a
            // plain false.
            if (failure) std::rethrow_exception(failure);
            if (result != CURLE_OK) return false;
            const char* next = nullptr;
            curl_easy_getinfo(handle, CURLINFO_REDIRECT_URL, &next);
            if (!next) return true;
            if (!MayRedirect(address, next)) return false;
            address = next;
        }
        return false;
    }

    /// What the server says about the length of the document; 0 when it says nothing.
    uint64_t GetLength() const
    {
        curl_off_t length = 0;
        curl_easy_getinfo(handle, CURLINFO_CONTENT_LENGTH_DOWNLOAD_T, &length);
        // Curl reports -1 for an unknown length.
        return length > 0 ? length : 0;
    }

private:
    template<class T>
    void Set(CURLoption option, T value)
    {
        curl_easy_setopt(handle, option, value);
    }

    /// What was asked for over a safe connection never arrives over an open one.
    static bool MayRedirect(const std::string& from, const std::string& to)
    {
        // Https may be reached from anywhere, and schemes other than the two are refused. Plain
        // http may not follow https, nor lead from a loopback address to another machine.
        if (!to.starts_with("http://")) return to.starts_with("https://");
        return !from.starts_with("https://") && (IsLoopback(to) || !IsLoopback(from));
    }

    /// Whether the reply only names the next address: its body is none of the document then.
    bool IsRedirect()
    {
        long status = 0;
        curl_easy_getinfo(handle, CURLINFO_RESPONSE_CODE, &status);
        curl_header* location = nullptr;
        // The status alone is not enough: a 304, for example, normally names no next address.
        return status / 100 == 3 && curl_easy_header(handle, "Location", 0, CURLH_HEADER, -1, &location) == CURLHE_OK;
    }

    static size_t Receive(char* bytes, size_t, size_t count, void* transfer)
    {
        auto self = static_cast<Transfer*>(transfer);
        // Claiming the whole count makes curl go on while the piece is dropped.
        if (self->IsRedirect()) return count;
        try
        {
            return self->receiver({ bytes, count }) ? count : CURL_WRITEFUNC_ERROR;
        }
        catch (...) // must not pass through curl's frames
        {
            self->failure = std::current_exception();
            return CURL_WRITEFUNC_ERROR;
        }
    }

    static int Idle(void* transfer, curl_off_t, curl_off_t, curl_off_t, curl_off_t)
    {
        char nothing = 0;
        // With a count of 0, going on returns 0 and stopping returns the error value, which is
        // just what curl expects here. This lets a receiver cancel while the server is silent.
        return Receive(&nothing, 1, 0, transfer) != 0;
    }

    CURL* handle;
    Receiver receiver;
    std::exception_ptr failure;
};

/// Escapes what no address may hold. What is escaped already stays as it is; so does the host.
std::string EscapeAddress(const std::string& address, bool plus)
{
    // Relies on "://" being there; callers check with IsUrl first.
    const size_t host = address.find("://") + 3;
    const size_t start = std::min(address.find_first_of("/?#", host), address.size());
    std::string escaped = address.substr(0, start);
    for (const unsigned char character : address.substr(start))
    {
        // A space becomes "%20" and the byte 0xC3 "%C3". A percent sign passes, which keeps
        // existing escapes; a plus becomes "%2B" only on request.
        if (character > ' ' && character < 0x7F && !(plus && character == '+'))
        {
            escaped += static_cast<char>(character);
            continue;
        }
        constexpr char digits[] = "0123456789ABCDEF";
        escaped += { '%', digits[character >> 4], digits[character & 15] };
    }
    return escaped;
}

WString GetWebCacheDir()
{
    return GetPath(PATH_PROGRAMDATA) + u"/Corvane/WebCache";
}

}

String FetchUrl(const String& address, const std::function<bool()>& proceed)
{
    if (!IsUrl(address)) return {};
    std::string body;
    const auto receive = [&](std::string_view piece)
    {
        // Checked before appending, so the body never grows past the limit.
        const bool fits = body.size() + piece.size() <= LARGEST_REPLY && (!proceed || proceed());
        if (fits) body.append(piece);
        return fits;
    };
    // With false, the body of an error page comes back like any other; Store passes true and fails
    // instead.
    Transfer transfer(receive, false);
    return transfer.Run(EscapeAddress(address, false)) ? body : std::string();
}

/// The progress function gets the bytes received so far and the expected ones.
static bool Store(const WString& address, const WString& path, const std::function<bool(uint64_t, uint64_t)>& progress)
{
    if (!IsUrl(address)) return false;
    Platform::FileReplacement file(Core::GetPathToWrite(path));
    if (!file) return false;
    uint64_t received = 0;
    Transfer transfer(
        [&](std::string_view piece)
        {
            received += piece.size();
            // The lambda may name the transfer that it is passed to, because it runs only once Run
            // has begun.
            return file.Write(piece.data(), piece.size()) && progress(received, transfer.GetLength());
        },
        true);
    return transfer.Run(EscapeAddress(address.ToUtf8(), true)) && file.Commit();
}

bool DownloadFile(const WString& address, const WString& path,
                  bool (*progress)(uint64_t received, std::shared_ptr<Object> extra), std::shared_ptr<Object> extra)
{
    return Store(address, path, [&](uint64_t received, uint64_t) { return !progress || progress(received, extra); });
}

void SetDownloadPatience(int seconds)
{
    patience = seconds;
}

int GetDownloadPatience()
{
    return patience;
}

/// In lower case. Empty when the address is none.
static String GetPart(const String& address, CURLUPart part)
{
    const std::unique_ptr<CURLU, void (*)(CURLU*)> parts(curl_url(), curl_url_cleanup);
    char* text = nullptr;
    // The default port flag fills in a port that the address leaves out, such as 443 for https.
    if (curl_url_set(parts.get(), CURLUPART_URL, address.c_str(), 0) != CURLUE_OK ||
        curl_url_get(parts.get(), part, &text, CURLU_DEFAULT_PORT) != CURLUE_OK)
        return {};
    const String found = String(text).Lower();
    curl_free(text);
    return found;
}

String GetOrigin(const String& address)
{
    if (!IsUrl(address)) return {};
    const String start =
        address.substr(0, address.find_first_of("/?#", address.find("://") + 3)); // the rest may need escapes
    const String host = GetPart(start, CURLUPART_HOST);
    // Spelling out the port gives one server one queue, whether its address names the default port
    // or not.
    return host.empty() ? host : GetPart(start, CURLUPART_SCHEME) + "://" + host + ":" + GetPart(start, CURLUPART_PORT);
}

bool IsLoopback(const String& address)
{
    const String host = GetPart(address, CURLUPART_HOST);
    // Only digits and dots count as a number, so a host name that merely starts with "127." is not
    // taken for loopback.
    const bool number = host.find_first_not_of("0123456789.") == String::npos;
    return host == "localhost" || host == "[::1]" || (number && host.StartsWith("127."));
}

bool IsProtectedAddress(const String& address)
{
    return address.starts_with("https://") || IsLoopback(address);
}

AsyncDownloadFileInfo::AsyncDownloadFileInfo() : mutex(CreateMutex()) {}

int AsyncDownloadFileInfo::GetStatus()
{
    const std::lock_guard guard(*mutex);
    return status;
}

uint64_t AsyncDownloadFileInfo::GetProgress()
{
    const std::lock_guard guard(*mutex);
    return received;
}

uint64_t AsyncDownloadFileInfo::GetSize()
{
    const std::lock_guard guard(*mutex);
    return size;
}

void AsyncDownloadFileInfo::Run()
{
    const auto progress = [this](uint64_t bytes, uint64_t length)
    {
        // Held just for the exchange of values, not during the transfer, so the getters never wait
        // for the network. A cancel takes effect at the next piece or idle call.
        const std::lock_guard guard(*mutex);
        received = bytes;
        size = length;
        return !cancel;
    };
    const bool finished = Store(remotepath, localpath, progress);
    const std::lock_guard guard(*mutex);
    status = finished ? DOWNLOAD_FINISHED : DOWNLOAD_FAILED;
}

std::shared_ptr<AsyncDownloadFileInfo> AsyncDownloadFile(const WString& address, const WString& path)
{
    // With the old file gone first, a file found at this path later is not the stale one.
    if (!DeleteFile(path)) return nullptr;
    auto download = std::make_shared<AsyncDownloadFileInfo>();
    download->remotepath = address;
    download->localpath = RealPath(path);
    // The captured pointer keeps the object alive when the caller drops it. After a failed Add no
    // worker knows the object, so the status needs no lock.
    if (!DownloadQueue::Get().Add(GetOrigin(address.ToUtf8()), [download] { download->Run(); }))
        download->status = DOWNLOAD_FAILED;
    return download;
}

bool IsOnline()
{
    return Platform::HasNetwork();
}

bool ClearWebCache()
{
    const WString folder = GetWebCacheDir();
    // No folder counts as cleared.
    return FileType(folder, 0) != 2 || DeleteDir(folder, true);
}

std::string Core::GetWebCachePath(const WString& address)
{
    const String text = address.ToUtf8(); // may hold a token: the file is named after its hash
    unsigned char hash[SHA256_DIGEST_LENGTH];
    SHA256(reinterpret_cast<const unsigned char*>(text.data()), text.size(), hash);
    std::string path = GetDiskPath(GetWebCacheDir()) + "/";
    // Two digits for each byte, the high half first, give a name of 64 characters.
    for (const unsigned char byte : hash)
        for (const int digit : { byte >> 4, byte & 15 }) path += "0123456789abcdef"[digit];
    return path;
}

std::string Core::FetchIntoWebCache(const WString& address)
{
    const std::string path = GetWebCachePath(address);
    // A cached file is used without asking the server again. It is whole, since Store commits
    // nothing less.
    if (Platform::GetFileInfo(path)) return path;
    CreateDir(GetWebCacheDir(), true);
    const auto fits = [](uint64_t received, uint64_t) { return received <= LARGEST_REPLY; };
    return Store(address, path, fits) ? path : std::string();
}

}
