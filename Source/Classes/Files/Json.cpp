#include "Files/Json.h"

#include "Files/Buffer.h"
#include "Files/Path.h"
#include "Files/Stream.h"
#include "Files/System.h"

#include <nlohmann/json.hpp>

#include <algorithm>
#include <istream>

namespace Corvane
{

namespace
{

using nlohmann::json;
using quillmere::table;

constexpr char BLANKS[] = " \t\r\n\xEF\xBB\xBF"; // the last three are the mark that some editors begin a text with

constexpr size_t PIECE_SIZE = 1 << 16; // of a text that passes through a stream

/// Finds where a text nests more than a thousand levels. Cut there, it fails to parse, where its value would end the
/// program by recursion.
class DepthLimit
{
public:
    /// What is allowed of the text's next piece.
    std::string_view Pass(std::string_view piece)
    {
        for (size_t i = 0; i < piece.size(); ++i)
        {
            const char character = piece[i];
            if (escaped)
                escaped = false;
            else if (character == '"')
                quoted = !quoted;
            else if (quoted)
                escaped = character == '\\';
            else if (character == '{' || character == '[')
                ++depth;
            else if (character == '}' || character == ']')
                --depth;
            if (depth > MAX_JSON_DEPTH) return piece.substr(0, i);
        }
        return piece;
    }

private:
    int depth = 0;
    bool quoted = false, escaped = false;
};

std::string_view LimitDepth(std::string_view text)
{
    return DepthLimit().Pass(text);
}

/// Hands the parser a stream's text up to a zero byte, piece by piece: that of a map may be far larger than its value.
class TextSource : public std::streambuf
{
public:
    explicit TextSource(Stream& stream) : stream(stream) {}

private:
    int_type underflow() override
    {
        if (ended) return traits_type::eof();
        piece = stream.ReadString(PIECE_SIZE);
        const size_t size = limit.Pass(piece).size();
        ended = size < PIECE_SIZE;
        setg(piece.data(), piece.data(), piece.data() + size);
        return size > 0 ? traits_type::to_int_type(piece[0]) : traits_type::eof();
    }

    Stream& stream;
    DepthLimit limit;
    std::string piece;
    bool ended = false;
};

/// The other way. The library's public `dump` knows whole texts only, and its `<<` throws on what is no UTF-8.
class TextSink : public nlohmann::detail::output_adapter_protocol<char>
{
public:
    explicit TextSink(Stream& stream) : stream(stream) {}

    void write_character(char character) override { piece.push_back(character); }

    void write_characters(const char* characters, size_t count) override
    {
        piece.append(characters, count);
        if (piece.size() >= PIECE_SIZE) Flush();
    }

    /// Whether the stream has taken everything so far.
    bool Flush()
    {
        complete = complete && stream.Write(piece.data(), piece.size()) == piece.size();
        piece.clear();
        return complete;
    }

private:
    Stream& stream;
    std::string piece;
    bool complete = true;
};

bool StartsLikeJson(std::string_view text)
{
    const size_t first = text.find_first_not_of(BLANKS);
    return first != text.npos && (text[first] == '{' || text[first] == '[');
}

bool HasOuterBrackets(std::string_view text)
{
    if (!StartsLikeJson(text)) return false;
    const char first = text[text.find_first_not_of(BLANKS)], last = text[text.find_last_not_of(BLANKS)];
    return last == (first == '{' ? '}' : ']');
}

/// Prints why a text does not parse.
void PrintReason(const WString& path, std::string_view text)
{
    try
    {
        const json value = json::parse(LimitDepth(text));
    }
    catch (const json::exception& error)
    {
        const std::string reason = error.what(); // begins with the parser's own number in brackets
        Print(u"Error: Failed to read file " + QuotePath(path) + u": " + reason.substr(reason.find("] ") + 2));
    }
}

/// Whether an object or an array may follow. If so the stream stays where it is, else behind the byte that says no.
bool StartsLikeJson(Stream& stream)
{
    const uint64_t start = stream.GetPosition();
    char first = ' ';
    while (!stream.Eof() && std::string_view(BLANKS).find(first) != std::string_view::npos) first = stream.ReadByte();
    if (first != '{' && first != '[') return false;
    stream.Seek(start);
    return true;
}

std::string LoadJsonText(const WString& path)
{
    std::string text = LoadString(path);
    text.resize(std::min(text.find('\0'), text.size()));
    return text;
}

bool SaveText(const std::string& text, const WString& path)
{
    return CreateStaticBuffer(const_cast<char*>(text.data()), text.size())->Save(path);
}

std::string ToText(const json& value)
{
    return value.dump(1, '\t', false, json::error_handler_t::replace);
}

}

json ParseJson(const String& text)
{
    if (!HasOuterBrackets(text)) return nullptr;
    json value = json::parse(LimitDepth(text), nullptr, false);
    return value.is_discarded() ? json(nullptr) : value;
}

json LoadJson(const WString& path)
{
    const std::string text = LoadJsonText(path);
    if (text.empty()) return nullptr;
    if (!StartsLikeJson(text)) return false;
    json value = json::parse(LimitDepth(text), nullptr, false);
    if (!value.is_discarded()) return value;
    PrintReason(path, text);
    return nullptr;
}

json ReadJson(const std::shared_ptr<Stream>& stream)
{
    if (!stream || !StartsLikeJson(*stream)) return false;
    TextSource source(*stream);
    std::istream text(&source);
    return json::parse(text);
}

bool SaveJson(const json& value, const WString& path)
{
    return SaveText(ToText(value), path);
}

bool WriteJson(const json& value, const std::shared_ptr<Stream>& stream)
{
    if (!stream) return false;
    const auto sink = std::make_shared<TextSink>(*stream);
    nlohmann::detail::serializer<json>(sink, '\t', json::error_handler_t::replace).dump(value, true, false, 1);
    return sink->Flush();
}

table LoadTable(const WString& pathortext)
{
    if (const String text = pathortext.ToUtf8(); HasOuterBrackets(text)) return ParseTable(text);
    const std::string text = LoadJsonText(pathortext);
    table value = ParseTable(text);
    if (value.IsNil() && StartsLikeJson(text)) PrintReason(pathortext, text);
    return value;
}

table LoadTable(const std::shared_ptr<Stream>& stream)
{
    const std::string text = stream && StartsLikeJson(*stream) ? stream->ReadString() : String();
    table value = ParseTable(text);
    if (value.IsNil() && !text.empty()) PrintReason(stream->path, text);
    return value;
}

table ParseTable(const String& text)
{
    if (!HasOuterBrackets(text)) return nullptr;
    const std::string_view shallow = LimitDepth(text);
    return shallow.size() == text.size() ? table::ParseJson(text) : table(nullptr);
}

bool SaveTable(const table& value, const WString& path)
{
    return SaveText(value.ToJsonString(), path);
}

}
