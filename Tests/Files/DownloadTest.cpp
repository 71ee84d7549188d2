/*
 * Runs the program's download, web cache and script loading functions against HTTP servers inside
 * the test process. The fixture registers one route for each behaviour, such as a body cut short,
 * a stall or a redirect loop, and the tests compare what comes back with what is left in the
 * test's folder. Servers answer on threads of their own, so downloads and handlers run at the same
 * time. Several tests change state of the whole process, such as environment variables, the
 * descriptor limit or the download patience, and set it again before they end.
 */
#include "Files/Download.h"
#include "Files/Process.h"
#include "Folder.h"
#include "Scripting/VirtualMachine.h"
#include "Tests/Support/Http.h"

#include <atomic>

#include <netinet/in.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>

namespace Corvane
{

using httplib::Request;
using httplib::Response;

class DownloadTest : public FolderTest
{
protected:
    static constexpr size_t LARGE = 3'000'000;

    DownloadTest() : service("http")
    {
        const std::string text(LARGE, 'x');
        // Wraps each answer so that its request is counted. Both lambdas take the answer by value,
        // because the server calls it long after the constructor has returned. Paths are regular
        // expressions for the whole path, and the first registered match wins.
        const auto get = [this](const std::string& path, auto answer)
        {
            service.server.Get(path,
                               [this, answer](const Request& request, Response& response)
                               {
                                   ++requests;
                                   answer(request, response);
                               });
        };
        get("/large", [text](const Request&, Response& response) { response.set_content(text, "text/plain"); });
        get("/echo.*",
            [](const Request& request, Response& response) { response.set_content(request.target, "text/plain"); });
        get("/",
            [](const Request& request, Response& response) { response.set_content(request.target, "text/plain"); });
        get("/missing",
            [](const Request&, Response& response)
            {
                response.status = 404;
                response.set_content("{\"error\":1}", "application/json");
            });
        get("/cut",
            [](const Request&, Response& response)
            {
                // Promises 1000 bytes, gives 500 and then returns false at offset 500, so the
                // connection ends before the promised length.
                response.set_content_provider(1000, "text/plain",
                                              [](size_t offset, size_t, httplib::DataSink& sink)
                                              { return offset == 0 && sink.write(std::string(500, 'c').data(), 500); });
            });
        get("/stall",
            [](const Request&, Response& response)
            {
                // One byte of 1000 arrives. The next call, at offset 1, holds the connection open
                // until the client has gone, and then gives up.
                response.set_content_provider(1000, "text/plain",
                                              [](size_t offset, size_t, httplib::DataSink& sink)
                                              {
                                                  while (offset > 0 && sink.is_writable()) Sleep(10);
                                                  return offset == 0 && sink.write("s", 1);
                                              });
            });
        get("/endless", SendEndlessly);
        get("/slow",
            [](const Request&, Response& response)
            {
                Sleep(10);
                response.set_content("done", "text/plain");
            });
        get(".*/a.lua", [](const Request&, Response& response) { response.set_content("x = 1", "text/plain"); });
        get("/away.lua", [](const Request&, Response& response) { response.set_redirect("http://192.0.2.1/a.lua"); });
        get("/moved", [](const Request&, Response& response) { response.set_redirect("/echo/here"); });
        get("/around", [](const Request&, Response& response) { response.set_redirect("/around"); });
        get("/nowhere",
            [](const Request&, Response& response)
            {
                // A redirect without a Location header leads nowhere, so its own body is the
                // result.
                response.status = 302;
                response.set_content("stay", "text/plain");
            });
        get("/choice",
            [](const Request&, Response& response)
            {
                // Status 300 carries a body as well as a Location. The file test expects the
                // Location to be followed.
                response.set_redirect("/echo/here", 300);
                response.set_content("one of many", "text/plain");
            });
        get("/ftp", [](const Request&, Response& response) { response.set_redirect("ftp://127.0.0.1/x"); });
        get("/file", [](const Request&, Response& response) { response.set_redirect("file:///etc/passwd"); });
        service.server.set_keep_alive_max_count(1); // an idle connection would hold up the end
        service.Start();
    }

    // Joins the two as they are, so a path may also start with a question mark.
    std::string At(const std::string& path) const { return service.address + path; }

    Service<httplib::Server> service;
    // Atomic because the server's threads count while the test reads.
    std::atomic<int> requests = 0;
};

TEST_F(DownloadTest, FetchingGivesTheBodyWhateverTheStatus)
{
    EXPECT_EQ(FetchUrl(At("/large")).size(), LARGE);
    EXPECT_EQ(FetchUrl(At("/missing")), "{\"error\":1}");
    EXPECT_EQ(FetchUrl(At("/stall"), [] { return false; }), "");
    EXPECT_EQ(FetchUrl(At("/moved")), "/echo/here");
    EXPECT_EQ(FetchUrl(At("/nowhere")), "stay");
    // The missing path becomes a slash and the space becomes %20.
    EXPECT_EQ(FetchUrl(At("?a b")), "/?a%20b");
    // Spaces and the two bytes of the accented letter are encoded, while the plus and the existing
    // %20 stay as they are. The part after # is not sent.
    EXPECT_EQ(FetchUrl(At("/echo/a b+c%20d\xC3\xA9?q=1&r=x y#part")), "/echo/a%20b+c%20d%C3%A9?q=1&r=x%20y");
    // An incomplete body, a redirect loop, redirects to other schemes and a body without end all
    // give an empty string, not the part that had arrived.
    for (const char* path : { "/cut", "/around", "/ftp", "/file", "/endless" })
        EXPECT_EQ(FetchUrl(At(path)), "") << path;
    for (const char* address : { "", "file:///etc/passwd", "127.0.0.1", "http://127.0.0.1:1/" })
        EXPECT_EQ(FetchUrl(address), "") << address;
}

TEST_F(DownloadTest, FilesArriveWholeOrNotAtAll)
{
    Put("target", "old");
    // "old" as the expected content means that the download must fail and leave the existing file
    // untouched. Unlike FetchUrl, DownloadFile counts a 404 as a failure and sends a plus in the
    // path as %2B.
    const struct
    {
        const char* path;
        std::string expected;
    } cases[] = {
        { "/large", std::string(LARGE, 'x') },
        { "/echo/a+b", "/echo/a%2Bb" },
        { "/moved", "/echo/here" },
        { "/choice", "/echo/here" },
        { "/missing", "old" },
        { "/cut", "old" },
        { "/around", "old" },
        { "/ftp", "old" },
        { "/file", "old" },
    };
    for (const auto& test : cases)
    {
        SCOPED_TRACE(test.path);
        // Restored for every case, since a successful one replaces it.
        Put("target", "old");
        EXPECT_EQ(DownloadFile(At(test.path), u"target"), test.expected != "old");
        EXPECT_TRUE(Get("target") == test.expected);
        // Nothing else may remain beside the target, such as a partial file.
        EXPECT_EQ(List(), std::vector<std::string>{ "target" });
    }
    EXPECT_FALSE(DownloadFile(At("/large"), u"missing/target"));
}

TEST_F(DownloadTest, TheCallbackFollowsAndStops)
{
    struct Counter : Object
    {
        uint64_t received = 0, limit = 0;
    };
    const auto counter = std::make_shared<Counter>();
    const auto count = [](uint64_t received, std::shared_ptr<Object> extra)
    {
        auto& counter = static_cast<Counter&>(*extra);
        EXPECT_GE(received, counter.received);
        counter.received = received;
        // A limit of 0 means none. Otherwise the download is told to stop once the count reaches
        // the limit.
        return counter.limit == 0 || received < counter.limit;
    };
    EXPECT_TRUE(DownloadFile(At("/large"), u"a", count, counter));
    EXPECT_EQ(counter->received, LARGE);
    // Needed because the callback expects counts that do not fall, and the second download starts
    // from the beginning.
    counter->received = 0;
    counter->limit = 100'000;
    EXPECT_FALSE(DownloadFile(At("/large"), u"b", count, counter));
    // The count may pass 100,000 by the size of one piece, but must stay below 1,500,000.
    EXPECT_LT(counter->received, LARGE / 2);
    EXPECT_EQ(List(), std::vector<std::string>{ "a" });
}

TEST_F(DownloadTest, AStalledTransferEnds)
{
    // The lambda captures nothing, so the previous count lives in a static, which has to be reset
    // on each run.
    static uint64_t last;
    last = 0;
    // Stops when a count above zero comes twice. With 0, 1, 1 the second call swaps 0 for 1 and
    // goes on, and the third finds 1 again and returns false.
    const auto stop = [](uint64_t received, std::shared_ptr<Object>)
    { return received == 0 || std::exchange(last, received) != received; };
    EXPECT_FALSE(DownloadFile(At("/stall"), u"a", stop)) << "the callback is asked while nothing arrives, too";
    // Without a callback, only the patience can end the stalled transfer.
    SetDownloadPatience(1);
    EXPECT_EQ(FetchUrl(At("/stall")), "");
    SetDownloadPatience(60);
}

TEST_F(DownloadTest, DownloadsRunBeside)
{
    const auto finish = [](const std::shared_ptr<AsyncDownloadFileInfo>& download)
    {
        while (download->GetStatus() == DOWNLOAD_INPROGRESS) Sleep(1);
        return download->GetStatus();
    };
    Put("target", "old");
    const auto download = AsyncDownloadFile(At("/large"), u"target");
    EXPECT_EQ(finish(download), DOWNLOAD_FINISHED);
    EXPECT_EQ(download->GetProgress(), LARGE);
    EXPECT_EQ(Get("target").size(), LARGE);

    EXPECT_EQ(finish(AsyncDownloadFile(At("/missing"), u"target")), DOWNLOAD_FAILED);
    EXPECT_TRUE(List().empty()) << "the old file was deleted first";

    const auto cancelled = AsyncDownloadFile(At("/stall"), u"target");
    {
        // The download's thread shares this flag, so it is set under the mutex.
        const std::lock_guard guard(*cancelled->mutex);
        cancelled->cancel = true;
    }
    EXPECT_EQ(finish(cancelled), DOWNLOAD_FAILED);
    EXPECT_TRUE(List().empty());
    std::filesystem::create_directory("folder");
    // A folder cannot be replaced by a file, so no download object comes back.
    EXPECT_FALSE(AsyncDownloadFile(At("/large"), u"folder"));
    AsyncDownloadFile(At("/large"), u"dropped"); // goes on without an owner
    while (!std::filesystem::exists("dropped")) Sleep(1);
}

TEST_F(DownloadTest, ManyDownloadsWaitForTheirTurn)
{
    rlimit before;
    getrlimit(RLIMIT_NOFILE, &before);
    // Only the soft limit falls, so the old value can be restored. Both ends of a connection
    // belong to this process, so 300 descriptors suffice for fewer than 150 connections at once,
    // far below the 400 downloads.
    const rlimit few{ 300, before.rlim_max };
    setrlimit(RLIMIT_NOFILE, &few);
    std::vector<std::shared_ptr<AsyncDownloadFileInfo>> downloads;
    for (int i = 0; i < 400; ++i) downloads.push_back(AsyncDownloadFile(At("/slow"), WString(i)));
    int finished = 0;
    for (const auto& download : downloads)
    {
        while (download->GetStatus() == DOWNLOAD_INPROGRESS) Sleep(1);
        finished += download->GetStatus() == DOWNLOAD_FINISHED;
    }
    // Comes before the check, so that the limit is back whatever the result.
    setrlimit(RLIMIT_NOFILE, &before);
    EXPECT_EQ(finished, 400);
}

TEST_F(DownloadTest, ServersThatNeverAnswerHoldUpNoOther)
{
    std::vector<int> silent;
    std::vector<std::shared_ptr<AsyncDownloadFileInfo>> hanging;
    for (int server = 0; server < 3; ++server)
    {
        silent.push_back(socket(AF_INET, SOCK_STREAM, 0));
        // Port 0 lets the system choose a free one, which getsockname reads back below.
        sockaddr_in place{ AF_INET, 0, { htonl(INADDR_LOOPBACK) }, {} };
        socklen_t size = sizeof place;
        ASSERT_EQ(bind(silent[server], reinterpret_cast<sockaddr*>(&place), size), 0);
        // Nobody accepts, yet the system completes up to about 100 connections in the queue. The
        // 40 clients of each server therefore connect and wait for an answer.
        ASSERT_EQ(listen(silent[server], 100), 0);
        getsockname(silent[server], reinterpret_cast<sockaddr*>(&place), &size);
        const WString address = u"http://127.0.0.1:" + WString(ntohs(place.sin_port));
        for (int i = 0; i < 40; ++i)
            hanging.push_back(AsyncDownloadFile(address, WString(static_cast<int>(hanging.size()))));
    }
    const auto other = AsyncDownloadFile(At("/slow"), u"other");
    // Bounded, so that a blocked download fails the test instead of hanging it.
    for (int i = 0; i < 10000 && other->GetStatus() == DOWNLOAD_INPROGRESS; ++i) Sleep(1);
    EXPECT_EQ(other->GetStatus(), DOWNLOAD_FINISHED);

    // Closing the listeners breaks the waiting connections. The loop below relies on this to see
    // the downloads end.
    for (const int server : silent) close(server);
    for (const auto& download : hanging)
        while (download->GetStatus() == DOWNLOAD_INPROGRESS) Sleep(1);
    EXPECT_EQ(List(), std::vector<std::string>{ "other" });
}

TEST_F(DownloadTest, TheWebCacheAsksOnce)
{
    const WString address = At("/echo/a.txt?token=secret");
    EXPECT_TRUE(ClearWebCache());
    // Asking for the type of an address that is not cached gives 0 and sends no request.
    EXPECT_EQ(FileType(address), 0);
    EXPECT_EQ(requests, 0);
    EXPECT_EQ(LoadString(address), "/echo/a.txt?token=secret");
    // Served from the cache, so the count stays at 1, and the path is still the full address.
    EXPECT_EQ(ReadFile(address)->path, address);
    EXPECT_EQ(requests, 1);
    EXPECT_EQ(FileType(address), 1);
    // The body is the request target, 11 characters of path and 13 of query.
    EXPECT_EQ(FileSize(address), 24);
    // With an address as the current folder, relative names are resolved against it.
    EXPECT_TRUE(ChangeDir(At("/echo")));
    EXPECT_EQ(LoadString(u"b.txt"), "/echo/b.txt");
    EXPECT_TRUE(ChangeDir(folder.string()));

    EXPECT_FALSE(ReadFile(At("/missing")));
    EXPECT_FALSE(ReadFile(At("/endless")));
    const std::filesystem::path cache = GetPath(PATH_PROGRAMDATA).ToUtf8() + "/Corvane/WebCache";
    // One entry each for a.txt and b.txt. The failed reads leave none.
    EXPECT_EQ(List(cache).size(), 2u);
    for (const std::string& name : List(cache)) EXPECT_EQ(name.find("secret"), std::string::npos);
    EXPECT_TRUE(ClearWebCache());
    EXPECT_FALSE(std::filesystem::exists(cache));
}

TEST_F(DownloadTest, NoScriptComesOverAnOpenConnection)
{
    setenv("http_proxy", service.address.c_str(), 1); // so that the other machine would answer
    // Shows that the address does answer through the proxy, so the refusals below come from the
    // script functions and not from a failed connection. The proxy receives the full address as
    // its target, which the pattern for a.lua also matches.
    EXPECT_EQ(FetchUrl("http://192.0.2.1/a.lua"), "x = 1");
    EXPECT_FALSE(RunScript(u"http://192.0.2.1/a.lua"));
    // The first address is local and allowed, but its redirect leads to another machine.
    EXPECT_FALSE(RunScript(At("/away.lua")));
    EXPECT_THROW(import(u"http://192.0.2.1/a.lua"), RuntimeException);
    EXPECT_TRUE(RunScript(At("/a.lua")));
    unsetenv("http_proxy");
    ClearWebCache();
}

TEST_F(DownloadTest, OnlyKnownCertificatesAreTrusted)
{
    // Writes a self-signed certificate and its key for the given host, and returns the command's
    // exit code.
    const auto certify = [](const WString& name, const WString& host)
    {
        return Command(u"openssl req -x509 -newkey rsa:2048 -nodes -days 2 -subj /CN=test -keyout " + name +
                       u".key -out " + name + u".crt -addext subjectAltName=" + host + u" 2>/dev/null");
    };
    ASSERT_EQ(certify(u"own", u"IP:127.0.0.1"), 0);
    ASSERT_EQ(certify(u"other", u"DNS:elsewhere"), 0);
    Service<httplib::SSLServer> own("https", "own.crt", "own.key"), other("https", "other.crt", "other.key");
    const auto answer = [](const Request&, Response& response) { response.set_content("safe", "text/plain"); };
    own.server.Get("/", answer);
    other.server.Get("/", answer);
    own.server.Get("/down", [this](const Request&, Response& response) { response.set_redirect(At("/echo")); });
    // Refers to a local server that is gone when the test ends, so this route may be used only
    // within the test.
    service.server.Get("/up", [&](const Request&, Response& response) { response.set_redirect(own.address + "/"); });
    own.Start();
    other.Start();

    // The self-signed certificate is refused until SSL_CERT_FILE names it.
    EXPECT_EQ(FetchUrl(own.address + "/"), "");
    setenv("SSL_CERT_FILE", "own.crt", 1);
    EXPECT_EQ(FetchUrl(own.address + "/"), "safe");
    EXPECT_EQ(FetchUrl(At("/up")), "safe");
    EXPECT_EQ(FetchUrl(own.address + "/down"), "") << "from a safe connection to an open one";
    setenv("SSL_CERT_FILE", "other.crt", 1);
    EXPECT_EQ(FetchUrl(own.address + "/"), "") << "a kept connection must not outlive its trust";
    // Here the certificate itself is trusted, but it is made out to "elsewhere" and not to
    // 127.0.0.1.
    EXPECT_EQ(FetchUrl(other.address + "/"), "") << "the certificate is another host's";
    unsetenv("SSL_CERT_FILE");
}

}
