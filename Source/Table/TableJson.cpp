/*
 * Turns tables into JSON text and back. Reader builds a table from parser events, which come from
 * nlohmann's SAX parser for a text and from Walk for a finished document, so both ways follow the
 * same rules. Write recurses through WriteArray and WriteObject, and CountPlaces chooses between
 * the two forms. Number keys in an object become bracketed names counted from 1. ToMemberName and
 * ToKey have to change together, or keys would turn from numbers into texts on a round trip.
 */
#include "Core/WString.h"
#include "Table/TableKeys.h"

#include <nlohmann/json.hpp>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <limits>
#include <optional>

namespace quillmere
{

namespace
{

constexpr double LARGEST = std::numeric_limits<double>::max(); // stands for infinity, for which JSON has no word

/// Builds a table from what the parser meets, without a document in between.
class Reader
{
public:
    using number_integer_t = nlohmann::json::number_integer_t;
    using number_unsigned_t = nlohmann::json::number_unsigned_t;
    using number_float_t = nlohmann::json::number_float_t;
    using string_t = nlohmann::json::string_t;
    using binary_t = nlohmann::json::binary_t;

    // The root must start as nil: the handlers for scalars set just the kind and its field, and
    // null() sets nothing at all.
    explicit Reader(table& root) : next(&root) {}

    // A false result would stop the parser. A fresh target is nil, so the test yields true and
    // there is nothing to store.
    bool null() { return Take().IsNil(); }
    bool binary(binary_t&) { return Take().IsNil(); }

    bool boolean(bool value)
    {
        table& target = Take();
        target.kind = table::BOOLEAN;
        target.boolean = value;
        return true;
    }

    bool number_integer(number_integer_t value)
    {
        table& target = Take();
        target.kind = table::INTEGER;
        target.integer = value;
        return true;
    }

    bool number_unsigned(number_unsigned_t value) { return number_integer(static_cast<number_integer_t>(value)); }

    bool number_float(number_float_t value, const string_t&)
    {
        table& target = Take();
        target.kind = table::NUMBER;
        // Reverses the clamp in WriteScalar: the largest double, of either sign, comes back as
        // infinity.
        target.number = std::abs(value) == LARGEST ? std::copysign(INFINITY, value) : value;
        return true;
    }

    bool string(string_t& value)
    {
        table& target = Take();
        target.kind = table::STRING;
        target.text = std::move(value);
        return true;
    }

    bool key(string_t& name)
    {
        table::Map& map = *open.back().map;
        // The end is merely a hint, which saves the search when names arrive in key order; a
        // member that exists is found all the same.
        next = &map.try_emplace(map.end(), ToKey(std::move(name)), nullptr)->second;
        next->Clear(); // a name that stands twice: the later value holds
        return true;
    }

    bool start_object(size_t) { return Open(-1); }
    bool start_array(size_t) { return Open(0); }

    bool end_object()
    {
        open.pop_back();
        return true;
    }

    bool end_array() { return end_object(); }

    template<class E>
    bool parse_error(size_t, const std::string&, const E&)
    {
        return false;
    }

private:
    struct Level
    {
        // Owned by the table under construction. Map nodes do not move, so the pointer holds while
        // siblings are added.
        table::Map* map;
        int index; // of the next element, -1 in an object
    };

    // Finds the place for the next value. In an array each call adds an element and moves the
    // index on, so a handler must call it once per value. In an object it is the place that key()
    // has set, and before the first level opens it is the root.
    table& Take()
    {
        if (open.empty() || open.back().index < 0) return *next;
        table::Map& map = *open.back().map;
        return map.try_emplace(map.end(), open.back().index++, nullptr)->second;
    }

    bool Open(int index)
    {
        // The open levels are the objects around the new one. The check throws through the parser,
        // so a text nested too deeply raises an error instead of making ParseJson return nil.
        table::CheckDepth(static_cast<int>(open.size()));
        // Must come before the push, since the new table belongs to the level around it.
        table& target = Take();
        target.kind = table::OBJECT;
        target.members = std::make_shared<table::Map>();
        open.push_back({ target.members.get(), index });
        return true;
    }

    table* next; // where a member's value goes
    std::vector<Level> open;
};

/// Hands a finished document to the reader, in the parser's place.
void Walk(Reader& reader, const nlohmann::json& value)
{
    switch (value.type())
    {
    case nlohmann::json::value_t::boolean: reader.boolean(value.get<bool>()); break;
    case nlohmann::json::value_t::number_float: reader.number_float(value.get<double>(), {}); break;
    case nlohmann::json::value_t::number_integer:
    case nlohmann::json::value_t::number_unsigned: reader.number_integer(value.get<int64_t>()); break;
    case nlohmann::json::value_t::string:
    {
        // A copy, because the handler moves the text out and the document is const.
        std::string text = value.get_ref<const std::string&>();
        reader.string(text);
        break;
    }
    case nlohmann::json::value_t::array:
        reader.start_array(value.size());
        for (const auto& element : value) Walk(reader, element);
        reader.end_array();
        break;
    case nlohmann::json::value_t::object:
        reader.start_object(value.size());
        for (auto member = value.begin(); member != value.end(); ++member)
        {
            std::string name = member.key();
            reader.key(name);
            Walk(reader, *member);
        }
        reader.end_object();
        break;
    // Takes null and also binary data, which has no kind of its own in a table.
    default: reader.null(); break;
    }
}

void WriteEscaped(std::string& out, const std::string& text)
{
    constexpr char digits[] = "0123456789abcdef";
    for (const char character : text)
    {
        switch (character)
        {
        case '"': out += "\\\""; break;
        case '\\': out += "\\\\"; break;
        case '\n': out += "\\n"; break;
        case '\t': out += "\\t"; break;
        default:
            if (static_cast<unsigned char>(character) >= 0x20)
                out += character;
            else
                (out += "\\u00") += { digits[character >> 4], digits[character & 15] };
        }
    }
}

void WriteText(std::string& out, const std::string& text)
{
    const auto isplain = [](char character) { return character >= 0x20 && character != '"' && character != '\\'; };
    const auto isascii = [](char character) { return character >= 0; };
    out += '"';
    if (std::all_of(text.begin(), text.end(), isplain))
        out += text;
    else if (std::all_of(text.begin(), text.end(), isascii))
        WriteEscaped(out, text);
    else
        WriteEscaped(out, Corvane::WString(text).ToUtf8()); // bytes that are no UTF-8 would spoil the document
    out += '"';
}

// ToString would round a float to six digits, so floats go through the library's dump. The clamp
// turns infinity into the largest double and lets NaN pass.
void WriteScalar(std::string& out, const table& value)
{
    if (value.IsString())
        WriteText(out, value.text);
    else if (value.IsFloat()) // with all its digits, or "null" when it is not a number
        out += nlohmann::json(std::clamp(value.number, -LARGEST, LARGEST)).dump();
    else
        out += value.ToString();
}

void Write(std::string& out, const table& value, std::string& indent, bool skipnil, int depth);

// Needs places above 0 from CountPlaces: then no number key is negative and the last one is places
// - 1, so member stays valid throughout the loop. Keys 0 and 2 make three places, the middle one
// null. Nils are written even with skipnil, since leaving one out would shift the elements behind
// it.
void WriteArray(std::string& out, const table& value, int places, std::string& indent, bool skipnil, int depth)
{
    out += "[\n";
    indent += '\t';
    static const table gap(nullptr);
    auto member = value.members->begin();
    for (int i = 0; i < places; ++i)
    {
        const bool present = member->first == tablekey(i);
        Write(out, present ? member->second : gap, indent, skipnil, depth + 1);
        if (present) ++member;
        out += i + 1 < places ? ",\n" : "\n";
    }
    indent.pop_back();
    out += indent;
    out += ']';
}

void WriteObject(std::string& out, const table& value, std::string& indent, bool skipnil, int depth)
{
    static const table::Map none;
    bool first = true;
    for (const auto& [key, member] : value.members ? *value.members : none)
    {
        if (skipnil && member.IsNil()) continue;
        // The brace comes with the first member that is kept, so an object whose members are all
        // skipped ends as {}.
        out += first ? "{\n" : ",\n";
        first = false;
        out += indent;
        out += '\t';
        WriteText(out, ToMemberName(key));
        // A nested object starts on its own line, where Write puts the indent first. A scalar
        // stays beside its name and so goes to WriteScalar directly.
        out += member.IsObject() ? ":\n" : ": ";
        if (member.IsObject())
        {
            // One string serves all levels, so the tab must come off again before the next member.
            indent += '\t';
            Write(out, member, indent, skipnil, depth + 1);
            indent.pop_back();
        }
        else
            WriteScalar(out, member);
    }
    if (first)
    {
        out += "{}\n";
        return;
    }
    out += '\n';
    out += indent;
    out += '}';
}

void Write(std::string& out, const table& value, std::string& indent, bool skipnil, int depth)
{
    out += indent;
    if (!value.IsObject()) return WriteScalar(out, value);
    table::CheckDepth(depth);
    if (const int places = CountPlaces(value))
        WriteArray(out, value, places, indent, skipnil, depth);
    else
        WriteObject(out, value, indent, skipnil, depth);
}

}

int CountPlaces(const table& value)
{
    if (!value.IsObject() || !value.members || value.members->empty()) return 0;
    const table::Map& members = *value.members;
    size_t count = members.size();
    auto last = members.rbegin();
    for (; last != members.rend() && last->first.kind == 1; ++last, --count)
        if (!last->second.IsNil()) return 0; // a nil is what reading a missing member has left
    // Keys are sorted, so the first one tells whether any is negative, which no array position can
    // stand for.
    if (count == 0 || members.begin()->first.number < 0) return 0;
    const int64_t places = int64_t(last->first.number) + 1;
    // At least half of the places need a member: keys 0, 1, 5 make six places for three members
    // and give an array, while 0, 1, 6 make seven and give an object.
    return places <= 2 * int64_t(count) ? static_cast<int>(places) : 0;
}

/// The number in a name such as "[100]", however many brackets it stands in. None in others.
static std::optional<int> FindNumber(std::string_view name)
{
    // In "[[7]]" two brackets lead, so the digits start at 2 and are 5 - 2 * 2 = 1 long, and the
    // rest must be closing brackets. The result is 6, the key counted from 0.
    const size_t brackets = std::min(name.find_first_not_of('['), name.size());
    if (brackets == 0 || name.size() <= 2 * brackets) return std::nullopt;
    const std::string_view digits = name.substr(brackets, name.size() - 2 * brackets);
    if (name.find_first_not_of(']', brackets + digits.size()) != std::string_view::npos) return std::nullopt;
    int64_t number = 0;
    // The number must fill the whole piece: in "[1x]" the parse stops before the x, and the name
    // stays a text.
    const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), number);
    // The lower bound is exclusive because 1 is subtracted afterwards.
    const bool fits = number > std::numeric_limits<int>::min() && number <= std::numeric_limits<int>::max();
    return error == std::errc() && end == digits.data() + digits.size() && fits ? std::optional<int>(number - 1)
                                                                                : std::nullopt;
}

// Key 99 becomes "[100]". The text "[100]" becomes "[[100]]", or ToKey would take it for a number;
// "[abc]" holds no number and stays as it is.
std::string ToMemberName(const tablekey& key)
{
    if (key.kind == 0) return '[' + std::to_string(int64_t(key.number) + 1) + ']';
    return FindNumber(key.text) ? '[' + key.text + ']' : key.text; // such a text gets one more pair
}

// A second opening bracket marks a text that ToMemberName has wrapped, so one pair comes off:
// "[[100]]" is the text "[100]", while "[100]" is the number 99.
tablekey ToKey(std::string&& name)
{
    const std::optional<int> number = name.starts_with('[') ? FindNumber(name) : std::nullopt;
    if (!number) return std::move(name);
    return name[1] == '[' ? tablekey(name.substr(1, name.size() - 2)) : tablekey(*number);
}

table table::FromJson(const nlohmann::json& value)
{
    table result(nullptr);
    Reader reader(result);
    Walk(reader, value);
    return result;
}

table table::ParseJson(const std::string& text)
{
    table result(nullptr);
    Reader reader(result);
    // A failed parse may have filled part of the result, so a fresh nil goes back instead.
    return nlohmann::json::sax_parse(text, &reader) ? result : table(nullptr);
}

std::string table::ToJsonString(const std::string& indent, bool skipnil) const
{
    // A copy, because the writers lengthen and shorten the prefix in place.
    std::string out, prefix = indent;
    Write(out, *this, prefix, skipnil, 0);
    return out;
}

// Goes through the text and its defaults, so nil members of objects are left out and infinities
// arrive as the largest double.
nlohmann::json table::ToJson() const
{
    return nlohmann::json::parse(ToJsonString());
}

}
