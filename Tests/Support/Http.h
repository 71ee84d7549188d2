#pragma once

#ifndef CPPHTTPLIB_OPENSSL_SUPPORT
#define CPPHTTPLIB_OPENSSL_SUPPORT // as the library was built
#define CPPHTTPLIB_ZLIB_SUPPORT
#define CPPHTTPLIB_BROTLI_SUPPORT
#endif
#include <httplib.h>

#include <string>
#include <thread>

/// Answers with a reply that goes on for as long as somebody listens.
inline void SendEndlessly(const httplib::Request&, httplib::Response& response)
{
    response.set_chunked_content_provider("application/octet-stream",
                                          [piece = std::string(1 << 20, ' ')](size_t, httplib::DataSink& sink)
                                          { return sink.write(piece.data(), piece.size()); });
}

/// A web server on the loopback interface.
template<class Server>
class Service
{
public:
    template<class... A>
    explicit Service(const std::string& scheme, const A&... arguments) : server(arguments...)
    {
        port = server.bind_to_any_port("127.0.0.1");
        address = scheme + "://127.0.0.1:" + std::to_string(port);
        server.set_keep_alive_timeout(1);
    }

    ~Service()
    {
        server.stop();
        if (thread.joinable()) thread.join();
    }

    void Start()
    {
        thread = std::thread([this] { server.listen_after_bind(); });
        while (!server.is_running()) std::this_thread::yield();
    }

    Server server;
    int port;
    std::string address;

private:
    std::thread thread;
};
