/*
 * Measures and draws SVG documents, at once when they are plain and otherwise through the image
 * helper. MeasureSvg and DrawSvg let IsPlain choose; for the rest Ask writes a Request and then
 * the document into an unnamed file and hands that over. AnswerSvg is the other end: it knows the
 * request by its tag and writes back texels or a size. A failure on the way reaches the caller as
 * a missing or short answer.
 */
#include "Graphics/SvgDrawing.h"

#include "Core/String.h"
#include "Loaders/ImageDecoder.h"
#include "Platform/Helper.h"

#include <algorithm>
#include <cstring>
#include <vector>

namespace Corvane::Core
{

using Platform::SvgSize;

namespace
{

/// What the helper is asked, followed by the document. Without sides it measures.
struct Request
{
    char tag[8];
    int32_t width, height;
};

constexpr Request BLANK_REQUEST = { { 'S', 'V', 'G', ' ', 'p', 'a', 'g', 'e' }, 0, 0 };

/// Whether it can take neither long nor much memory. Only with these words do a few bytes, or they hide such words.
bool IsPlain(const std::string& document, uint64_t texels)
{
    constexpr uint64_t most = uint64_t(1) << 31; // as if each byte could cover the whole picture
    // The zero byte needs its length beside it, as a string_view made from the literal alone would
    // end before it.
    constexpr std::string_view suspicious[] = { "href", "pattern",  "mask",     "clip", "marker", "filter",
                                                "dash", "<!entity", "encoding", "&#",   "\\",     { "\0", 1 } };
    const size_t start = document.find_first_not_of(" \t\r\n\xEF\xBB\xBF");
    // An empty document has no start and returns before the division by its size. With 1,000 bytes
    // up to 2,147,483 texels pass: 1024 x 1024 does, 2048 x 2048 does not.
    if (start == document.npos || document[start] != '<' || texels > most / document.size()) return false;
    // The words above are in lower case. This common declaration is taken out, so that it does not
    // count as a suspicious encoding.
    const std::string text = String(document).Lower().Replace("encoding=\"utf-8\"", "");
    return std::ranges::none_of(suspicious, [&](std::string_view word) { return text.find(word) != text.npos; });
}

Platform::File Ask(const std::string& document, int width, int height)
{
    Request request = BLANK_REQUEST;
    request.width = width;
    request.height = height;
    auto file = Platform::File::CreateUnnamed();
    const bool written =
        file && file.Write(&request, sizeof request, 0) && file.Write(document.data(), document.size(), sizeof request);
    return written ? GetImageHelper().Ask(file) : Platform::File();
}

}

std::optional<SvgSize> MeasureSvg(const std::string& document)
{
    if (IsPlain(document, 1)) return Platform::MeasureSvg(document);
    SvgSize size;
    const Platform::File answer = Ask(document, 0, 0);
    const bool measured = answer && answer.Read(&size, sizeof size, 0) == sizeof size;
    return measured && size.width > 0 && size.height > 0 ? std::optional(size) : std::nullopt;
}

bool DrawSvg(const std::string& document, int width, int height, std::span<uint8_t> rgba)
{
    if (IsPlain(document, uint64_t(width) * height)) return Platform::DrawSvg(document, width, height, rgba.data());
    const Platform::File answer = Ask(document, width, height);
    return answer && answer.Read(rgba.data(), rgba.size(), 0) == rgba.size();
}

bool AnswerSvg(std::span<const char> bytes, Platform::File& answer)
{
    Request request;
    if (bytes.size() < sizeof request || std::memcmp(bytes.data(), BLANK_REQUEST.tag, sizeof request.tag) != 0)
        return false;
    std::memcpy(&request, bytes.data(), sizeof request);
    const std::string_view document(bytes.data() + sizeof request, bytes.size() - sizeof request);
    if (request.width > 0 && request.height > 0)
    {
        // Widened before multiplying, as 40000 x 40000 x 4 is more than an int holds.
        std::vector<uint8_t> rgba(size_t(request.width) * request.height * 4);
        if (Platform::DrawSvg(document, request.width, request.height, rgba.data()))
            answer.Write(rgba.data(), rgba.size(), 0);
    }
    else if (const auto size = Platform::MeasureSvg(document))
        answer.Write(&*size, sizeof *size, 0);
    // True even when nothing could be drawn or measured: the request was of this kind, and the
    // asker notices that the answer is too short.
    return true;
}

}
