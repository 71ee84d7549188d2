/*
 * Serves the given content over HTTP or HTTPS on the loopback interface. Each route passes through
 * Answer, which takes the mutex, logs the request's name, applies a planned fault or runs the
 * handler, and then waits out the fault's delay without the lock. Handlers therefore run with the
 * mutex held and must not take it themselves. File bodies and endless answers are sent by
 * callbacks that run after Answer has returned, so these carry their own copies of what they need
 * and may lock. Edit and TakeLog use the same mutex from the test's side.
 */
#include "WebService.h"

#include "Tests/Support/Http.h"

#include <nlohmann/json.hpp>

#include <algorithm>
#include <chrono>
#include <stdexcept>

using nlohmann::json;

namespace
{

void SendJson(httplib::Response& response, const json& value)
{
    response.set_content(value.dump(), "application/json");
}

}

WebService::WebService(ServiceContent content, int port, const std::string& certificate, const std::string& key)
    : content(std::move(content))
{
    if (certificate.empty())
        server = std::make_unique<httplib::Server>();
    else
        server = std::make_unique<httplib::SSLServer>(certificate.c_str(), key.c_str());
    // The parameter has been moved from by now, so the member has to be read. A limit of one
    // request makes the server close each connection after its answer.
    if (!this->content.keepalive) server->set_keep_alive_max_count(1);
    server->set_socket_options(
        [](socket_t socket) // the library's own let two servers share a port
        {
            const int yes = 1;
            setsockopt(socket, SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes);
        });
    AddRoutes();
    // Port 0 lets the system choose a free port, and the number it chose goes into the address.
    if (port == 0)
        port = server->bind_to_any_port("127.0.0.1");
    else if (!server->bind_to_port("127.0.0.1", port))
        port = -1;
    // This has to come before the thread starts: throwing with a running thread as a member would
    // end the program when that member is destroyed.
    if (port < 0) throw std::runtime_error("The web service's port is taken.");
    address = (certificate.empty() ? "http://127.0.0.1:" : "https://localhost:") + std::to_string(port);
    // The port is already bound, so the thread only has to listen. Waiting until the server runs
    // means that a client can connect as soon as the constructor returns, and that the
    // destructor's stop meets a running server.
    thread = std::thread([this] { server->listen_after_bind(); });
    while (!server->is_running()) std::this_thread::yield();
}

WebService::~WebService()
{
    {
        // Setting the flag under the mutex keeps Pause from missing the wake-up between its check
        // and its wait.
        std::lock_guard guard(mutex);
        hasended = true;
    }
    ending.notify_all();
    server->stop();
    // The listening thread returns only after its workers have finished, so no handler uses the
    // members once they are destroyed. Waking the pauses first keeps this from lasting as long as
    // a fault's delay.
    thread.join();
}

// The change runs with the mutex held, so it must not call Edit or TakeLog on the same service.
// Answers already being sent keep their old bytes alive through the shared pointer.
void WebService::Edit(const std::function<void(ServiceContent&)>& change)
{
    std::lock_guard guard(mutex);
    change(content);
}

std::vector<std::string> WebService::TakeLog()
{
    std::lock_guard guard(mutex);
    // Taking the names and emptying the log under one lock means that no request is lost or
    // reported twice.
    return std::exchange(log, {});
}

void WebService::AddRoutes()
{
    // Turns a member function into a route that goes through Answer. The inner lambdas copy the
    // handler and the name pointer, since this function has returned when requests come in; the
    // names are literals and stay valid.
    const auto route = [this](void (WebService::*handler)(const Request&, Response&), const char* name)
    {
        return [this, handler, name](const Request& request, Response& response) {
            Answer(name, request, response, [this, handler](const Request& q, Response& r) { (this->*handler)(q, r); });
        };
    };
    server->Get("/appdata/taldric/appinfo.json",
                [this](const Request& request, Response& response)
                {
                    Answer("appinfo", request, response,
                           [this](const Request&, Response& r) { r.set_content(content.appinfo, "application/json"); });
                });
    server->Get("/appdata/taldric/",
                [this](const Request& request, Response& response)
                {
                    // The action is the request's name as well, so a fault set for "download"
                    // strikes only that action and not the others at this path.
                    const std::string action = request.get_param_value("action");
                    Answer(action, request, response,
                           [&](const Request& q, Response& r) { AnswerBuilds(action, q, r); });
                });
    server->Post("/community/oauth/token/", route(&WebService::SendToken, "token"));
    server->Get("/community/api/core/me", route(&WebService::SendProfile, "core/me"));
    server->Get("/community/api/downloads/files", route(&WebService::SendAddOns, "downloads/files"));
    server->Post("/community/api/gallery/images/",
                 [this](const Request& request, Response& response)
                 {
                     Answer("gallery/images", request, response,
                            [](const Request&, Response& r) {
                                SendJson(r, { { "response", "OK" } });
                            });
                 });
    // The server takes the first route that matches in order of registration, so this pattern for
    // every path must stay last. Here the path itself is the name for the log and the faults.
    server->Get(".*",
                [this](const Request& request, Response& response)
                {
                    Answer(request.path, request, response,
                           [this](const Request& q, Response& r)
                           {
                               const auto page = content.pages.find(q.path);
                               if (page != content.pages.end())
                                   SendBytes(page->second, r);
                               else
                               {
                                   r.status = 404;
                                   r.set_content("<h1>Not here</h1><p>This is only a stand-in of the web site.",
                                                 "text/html");
                               }
                           });
                });
}

// The fault is looked up by name, and its delay holds back the answer because the response is sent
// only after this returns.
void WebService::Answer(const std::string& name, const Request& request, Response& response,
                        const std::function<void(const Request&, Response&)>& handler)
{
    int delay = 0;
    {
        std::lock_guard guard(mutex);
        log.push_back(name);
        ServiceContent::Fault fault;
        const auto found = content.faults.find(name);
        // With times = 2 the first two requests get the fault, as the count goes 2, 1, 0; the
        // third finds 0 and is answered normally. The entry stays in the map.
        if (found != content.faults.end() && found->second.times-- > 0) fault = found->second;
        delay = fault.delay;
        // Set anew for each request before the handler runs, because SendBytes reads it; without a
        // fault it is -1 and nothing is cut.
        cut = fault.cut;
        // An endless answer goes before the other settings. A fault with status 200 and no body
        // still runs the handler, so it can add just a delay or a cut; any other status or a body
        // replaces the answer.
        if (fault.endless > 0)
            SendEndlessly(fault.endless, response);
        else if (fault.status == 200 && fault.body.empty())
            handler(request, response);
        else
        {
            response.status = fault.status;
            response.set_content(fault.body, "text/plain");
        }
    }
    // Outside the lock, because Pause takes the mutex itself and other requests should go on
    // meanwhile.
    Pause(std::chrono::milliseconds(delay));
}

void WebService::Pause(std::chrono::microseconds time) const
{
    std::unique_lock lock(mutex);
    // The wait gives the mutex free and ends early once the service is ending, even if that
    // happened before the call.
    ending.wait_for(lock, time, [this] { return hasended; });
}

void WebService::SendEndlessly(int64_t speed, Response& response) const
{
    constexpr int64_t PIECES = 10; // in a second
    // Chunked, as an endless answer has no length to announce. Spaces are valid before a JSON
    // value, so a parser keeps waiting for one. A speed of 1000 gives 100 spaces ten times a
    // second; below 10 it is still one space each time.
    response.set_chunked_content_provider(
        "application/json",
        [this, piece = std::string(std::max<int64_t>(speed / PIECES, 1), ' ')](size_t, httplib::DataSink& sink)
        {
            Pause(std::chrono::milliseconds(1000 / PIECES));
            return !HasEnded() && sink.write(piece.data(), piece.size());
        });
}

bool WebService::HasEnded() const
{
    std::lock_guard guard(mutex);
    return hasended;
}

/// Sends bytes without copying them, no faster than allowed, and breaks off where a fault wants it.
void WebService::SendBytes(const ServiceContent::Bytes& bytes, Response& response) const
{
    constexpr int64_t PIECE = 1 << 16;
    // With a cut of 100 in a file of 1000 bytes, end is 100 while the response still announces
    // 1000, so the client sees the transfer break off. The cast is reached only for a cut that is
    // not negative.
    const size_t end = cut < 0 ? bytes->size() : std::min(bytes->size(), static_cast<size_t>(cut));
    // Time for one piece at the wanted speed: 65536 bytes at 2097152 a second make 31250
    // microseconds. It is worked out here, under the mutex, and copied into the callback, so a
    // later Edit does not change a transfer under way.
    const std::chrono::microseconds pause(content.speed > 0 ? PIECE * 1'000'000 / content.speed : 0);
    response.set_content_provider(
        bytes->size(), "application/octet-stream",
        [this, bytes, end, pause](size_t offset, size_t length, httplib::DataSink& sink)
        {
            // Returning false makes the server drop the connection. A complete file does not get
            // here, as the server stops asking once the announced length is sent.
            if (offset >= end) return false;
            if (offset > 0) Pause(pause);
            return sink.write(bytes->data() + offset, std::min({ length, end - offset, size_t(PIECE) }));
        });
}

bool WebService::KnowsToken(const std::string& token) const
{
    return std::any_of(content.accounts.begin(), content.accounts.end(),
                       [&](const ServiceContent::Account& account) { return account.token == token; });
}

// The pointer leads into the content and holds only while the caller has the mutex, since Edit may
// change the channels. Of two channels with the same name the first is found.
const ServiceContent::Channel* WebService::FindChannel(const std::string& name) const
{
    for (const auto& channel : content.channels)
        if (channel.name == name) return &channel;
    return nullptr;
}

void WebService::AnswerBuilds(const std::string& action, const Request& request, Response& response)
{
    const std::string token = request.get_param_value("authtoken"), session = request.get_param_value("sessionid");
    // The token is checked before any action. Refusals here keep HTTP status 200 and tell the
    // client through success; only a download answers with a status.
    if (!KnowsToken(token)) return SendJson(response, { { "success", false }, { "error", "Please sign in again." } });
    if (action == "download") return SendFile(request, response);

    // One session is kept for each token: after startsession with A and then B, checksessionid
    // fails for A and succeeds for B.
    json reply = { { "success", true } };
    if (action == "startsession")
        content.sessions[token] = session;
    else if (action == "checksessionid")
        reply["success"] = content.sessions[token] == session;
    else if (action == "endsession")
        reply["success"] = content.sessions.erase(token) > 0;
    else if (action == "getversions")
    {
        // An explicit array, so that no channels give [] and not null.
        reply["results"] = json::array();
        for (const auto& channel : content.channels)
            reply["results"].push_back({ { "name", channel.name }, { "time", channel.time } });
    }
    else if (action == "listfiles")
    {
        const auto channel = FindChannel(request.get_param_value("version"));
        if (!channel) return SendJson(response, { { "success", false }, { "error", "There is no such version." } });
        reply["results"] = json::array();
        for (const auto& file : channel->files)
        {
            // A size set in the content is listed as it is, even if the file has another length,
            // so a test can announce a wrong size. The download still sends the real bytes.
            const int64_t size = file.size < 0 ? static_cast<int64_t>(file.content->size()) : file.size;
            reply["results"].push_back(
                { { "name", file.name }, { "type", file.type }, { "time", file.time }, { "size", size } });
        }
    }
    else
        reply = { { "success", false }, { "error", "Unknown action." } };
    SendJson(response, reply);
}

void WebService::SendFile(const Request& request, Response& response)
{
    // Set in advance, so an unknown version and an unknown file both end as 404 with an empty
    // body.
    response.status = 404;
    const auto channel = FindChannel(request.get_param_value("version"));
    if (!channel) return;
    for (const auto& file : channel->files)
    {
        if (file.name != request.get_param_value("file")) continue;
        response.status = 200;
        return SendBytes(file.content, response);
    }
}

void WebService::SendToken(const Request& request, Response& response)
{
    // The token belongs to the account and is not made anew, so signing in twice gives the same
    // one. Both email and password must match exactly.
    for (const auto& account : content.accounts)
    {
        if (account.email != request.get_param_value("username") ||
            account.password != request.get_param_value("password"))
            continue;
        return SendJson(response, { { "access_token", account.token }, { "token_type", "bearer" } });
    }
    response.status = 400;
    SendJson(response, { { "error", "invalid_grant" } });
}

void WebService::SendProfile(const Request& request, Response& response)
{
    for (const auto& account : content.accounts)
    {
        // The whole header is compared, so the scheme must be written "Bearer" with one space,
        // although the token answer names it in lower case.
        if (request.get_header_value("Authorization") != "Bearer " + account.token) continue;
        return SendJson(response, { { "id", account.id },
                                    { "name", account.name },
                                    { "photoUrl", account.photo },
                                    { "profileUrl", account.profile },
                                    { "primaryGroup", { { "id", account.group } } } });
    }
    response.status = 401;
    SendJson(response, { { "errorCode", "3S290/9" }, { "errorMessage", "INVALID_API_KEY" } });
}

void WebService::SendAddOns(const Request& request, Response& response)
{
    // Sorts a copy, so the order in the content stays. Both orders put the highest number first,
    // add-ons with equal numbers keep their places, and any sortBy other than "popular" sorts by
    // updated.
    auto addons = content.addons;
    const bool popular = request.get_param_value("sortBy") == "popular";
    std::stable_sort(addons.begin(), addons.end(),
                     [popular](const auto& a, const auto& b)
                     { return popular ? a.popular > b.popular : a.updated > b.updated; });
    json results = json::array();
    for (const auto& addon : addons)
        results.push_back({ { "id", addon.id },
                            { "title", addon.title },
                            { "description", addon.description },
                            { "primaryScreenshot", { { "url", addon.screenshot } } },
                            { "files", { { { "url", addon.file } } } } });
    SendJson(response, { { "page", 1 }, { "results", results } });
}
