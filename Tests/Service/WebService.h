#pragma once

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

namespace httplib
{
class Server;
struct Request;
struct Response;
}

/// What the stand-in of the web service knows.
struct ServiceContent
{
    using Bytes = std::shared_ptr<const std::string>; // shared, so that a thousand files may hold the same megabyte

    struct Account
    {
        std::string email, password, name;
        int id = 1, group = 3; // 4 administrators, 23 staff, 25 partners
        std::string photo = {}, profile = {};
        std::string token = "token-of-" + email;
    };
    struct File
    {
        std::string name; // "common/..." or "win32/..."
        Bytes content;
        uint64_t time = 0;
        int type = 1;
        int64_t size = -1; // as listed; -1: that of the content
    };
    struct Channel
    {
        std::string name;
        uint64_t time = 0;
        std::vector<File> files;
    };
    struct AddOn
    {
        int id = 0;
        std::string title, description;
        std::string screenshot, file; // addresses
        int updated = 0, popular = 0;
    };
    /// What goes wrong with the next requests of a name.
    struct Fault
    {
        int status = 200;
        std::string body = {};
        int64_t cut = -1; // bytes after which the connection breaks
        int delay = 0;    // milliseconds; the service does not wait for it when it ends
        int times = 1;
        int64_t endless = 0; // bytes a second of an answer that goes on for ever
    };

    std::string appinfo = R"({"appInfo": {"defaultChannel": "Stable", "clientVersions": ["25"]}})";
    std::vector<Account> accounts;
    std::vector<Channel> channels;
    std::vector<AddOn> addons;
    int64_t speed = 0;                    // bytes of a file in a second; 0: as fast as it goes
    std::map<std::string, Bytes> pages;   // anything else, by path
    std::map<std::string, Fault> faults;  // by request name
    std::map<std::string, std::string> sessions; // the session of each token
    bool keepalive = true; // connections stay open; the service waits a few seconds for them when it ends
};

/// A stand-in for the maker's web service on a loopback port: for the tests, and for trying the client without an
/// account.
///
///     WebService service(content);
///     setenv("CORVANE_SITE", service.GetAddress().c_str(), 1);
///     ...
///     service.Edit([](ServiceContent& content) { content.faults["download"] = { .status = 500, .times = 2 }; });
///     EXPECT_EQ(service.TakeLog(), std::vector<std::string>({ "token", "core/me", "startsession", "getversions" }));
class WebService
{
public:
    /// With a certificate and its key (files) it speaks https.
    explicit WebService(ServiceContent content, int port = 0, const std::string& certificate = "", const std::string& key = "");
    ~WebService();

    std::string GetAddress() const { return address; }
    void Edit(const std::function<void(ServiceContent&)>& change);

    /// The names of the requests since the last call: an action of the builds service, or a path.
    std::vector<std::string> TakeLog();

private:
    using Request = httplib::Request;
    using Response = httplib::Response;

    void AddRoutes();
    void Answer(const std::string& name, const Request& request, Response& response,
                const std::function<void(const Request&, Response&)>& handler);
    void AnswerBuilds(const std::string& action, const Request& request, Response& response);
    void SendEndlessly(int64_t speed, Response& response) const;
    void SendBytes(const ServiceContent::Bytes& bytes, Response& response) const;
    void SendFile(const Request& request, Response& response);
    void SendToken(const Request& request, Response& response);
    void SendProfile(const Request& request, Response& response);
    void SendAddOns(const Request& request, Response& response);
    const ServiceContent::Channel* FindChannel(const std::string& name) const;
    bool KnowsToken(const std::string& token) const;
    void Pause(std::chrono::microseconds time) const;
    bool HasEnded() const;

    mutable std::mutex mutex;
    mutable std::condition_variable ending;
    bool hasended = false;
    ServiceContent content; // under the mutex
    std::vector<std::string> log;
    int64_t cut = -1; // where the answer at hand breaks off
    std::unique_ptr<httplib::Server> server;
    std::thread thread;
    std::string address;
};

/// An account, a few builds and add-ons to try the client with. The editor of these builds is the playground: they hold
/// the folder "Playground" from beside this program, and start it with the script runner at the given path.
ServiceContent MakeDemoContent(const std::string& scriptrunner);
