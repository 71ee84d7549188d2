#include "Files/Json.h"

#include "Files/Buffer.h"
#include "Files/Path.h"
#include "Files/Stream.h"
#include "Files/System.h"

#include <nlohmann/json.hpp>

#include <algorithm>

namespace Corvane
{

namespace
{

using nlohmann::json;
using quillmere::table;

constexpr char Blanks[] = " \t\r\n";

/// The text up to where it nests more than a thousand levels: such a text then fails to parse, where its value would
/// end the program by recursion.
std::string_view LimitDepth(std::string_view text)
{
    int depth = 0;
    bool quoted = false;
    for (size_t i = 0; i < text.size(); ++i)
    {
        const char character = text[i];
        if (character == '"')
            quoted = !quoted;
        else if (quoted)
            i += character == '\\';
        else if (character == '{' || character == '[')
            ++depth;
        else if (character == '}' || character == ']')
            --depth;
        if (depth > 1000) return text.substr(0, i);
    }
    return text;
}

bool StartsLikeJson(std::string_view text)
{
    const size_t first = text.find_first_not_of(Blanks);
    return first != text.npos && (text[first] == '{' || text[first] == '[');
}

bool HasOuterBrackets(std::string_view text)
{
    if (!StartsLikeJson(text)) return false;
    const char first = text[text.find_first_not_of(Blanks)], last = text[text.find_last_not_of(Blanks)];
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

/// What may be JSON: up to a zero byte or the end. The stream stays behind the zero, or behind the byte that says no.
std::string ReadJsonText(Stream& stream)
{
    const uint64_t start = stream.GetPosition();
    char first = ' ';
    while (!stream.Eof() && std::string_view(Blanks).find(first) != std::string_view::npos) first = stream.ReadByte();
    if (first != '{' && first != '[') return {};
    stream.Seek(start);
    return stream.ReadString();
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
    const std::string text = stream ? ReadJsonText(*stream) : std::string();
    return text.empty() ? json(false) : json::parse(LimitDepth(text));
}

bool SaveJson(const json& value, const WString& path)
{
    return SaveText(ToText(value), path);
}

bool WriteJson(const json& value, const std::shared_ptr<Stream>& stream)
{
    if (!stream) return false;
    const std::string text = ToText(value);
    return stream->Write(text.data(), text.size()) == text.size();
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
    const std::string text = stream ? ReadJsonText(*stream) : std::string();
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
