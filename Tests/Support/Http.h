#pragma once

#ifndef CPPHTTPLIB_OPENSSL_SUPPORT
#define CPPHTTPLIB_OPENSSL_SUPPORT // as the library was built
#define CPPHTTPLIB_ZLIB_SUPPORT
#define CPPHTTPLIB_BROTLI_SUPPORT
#endif
#include <httplib.h>

/// Answers with a reply that goes on for as long as somebody listens.
inline void SendEndlessly(const httplib::Request&, httplib::Response& response)
{
    response.set_chunked_content_provider("application/octet-stream",
                                          [piece = std::string(1 << 20, ' ')](size_t, httplib::DataSink& sink)
                                          { return sink.write(piece.data(), piece.size()); });
}
