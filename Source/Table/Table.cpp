/*
 * Holds the value type for nil, booleans, numbers, texts and objects, and the key that orders an
 * object's members. The kind field decides which other field counts. Members sit in a map behind a
 * shared pointer, so plain copies of an object change together. That pointer may be null, as after
 * a move: readers test it, and writers go through GetMap, which makes the map on demand. Number
 * keys sort before texts, and GetSize, Resize and Add rely on that to treat the keys from 0 on as
 * a list.
 */
#include "Table/Table.h"

#include <charconv>
#include <cmath>
#include <stdexcept>
#include <vector>

namespace quillmere
{

namespace
{

[[noreturn]] void ThrowNoObject()
{
    throw std::runtime_error("Table value is not an object.");
}

// The upper bound is exclusive: 2^63 is a double, but one more than the largest int64_t. NaN fails
// the comparison and so does not fit.
bool FitsInteger(double value)
{
    return value >= -9223372036854775808.0 && value < 9223372036854775808.0;
}

// Whole numbers in the integer range keep a ".0", so 3 gives "3.0"; others get at most six
// significant digits, so 3.14159265 gives "3.14159".
std::string NumberText(double value)
{
    char text[32];
    if (FitsInteger(value) && value == std::trunc(value))
        return std::string(text, std::to_chars(text, text + sizeof text, static_cast<int64_t>(value)).ptr) + ".0";
    const auto shortest = std::to_chars(text, text + sizeof text, value, std::chars_format::general);
    if (shortest.ptr - text <= 7) return std::string(text, shortest.ptr); // six digits and the point: nothing to round
    return std::string(text, std::to_chars(text, text + sizeof text, value, std::chars_format::general, 6).ptr);
}

/// Lets go of nested members in a loop: a chain of a million tables must not end on the stack.
void Release(std::shared_ptr<table::Map>&& members)
{
    std::vector<std::shared_ptr<table::Map>> pending;
    const auto takemembers = [&pending](table::Map& map)
    {
        for (auto& [key, value] : map)
            if (value.members) pending.push_back(std::move(value.members));
    };
    // Only the last owner may empty the map, since other tables still need its members. Once the
    // nested pointers are out, the map dies without its tables calling Release in turn.
    if (members.use_count() == 1) takemembers(*members);
    members.reset();
    while (!pending.empty())
    {
        // Taken out before the pop, because takemembers appends to the same vector.
        const auto map = std::move(pending.back());
        pending.pop_back();
        if (map.use_count() == 1) takemembers(*map);
    }
}

table CopyMembers(const table& source, bool deep, int depth)
{
    table copy = source;
    copy.members.reset();
    if (!deep || !source.IsObject() || !source.members) return copy;
    // This also ends the recursion when a table contains itself.
    table::CheckDepth(depth);
    copy.members = std::make_shared<table::Map>();
    // Members come in key order, so the end is the right hint for each.
    for (const auto& [key, value] : *source.members)
        copy.members->emplace_hint(copy.members->end(), key, CopyMembers(value, true, depth + 1));
    return copy;
}

}

std::string tablekey::ToString() const
{
    return kind == 1 ? text : std::to_string(number);
}

// The empty text is the smallest text key, so lower_bound("") finds the end of the numbers.
bool tablekey::operator<(const tablekey& other) const
{
    if (kind != other.kind) return kind < other.kind;
    return kind == 1 ? text < other.text : number < other.number;
}

table::table() : kind(OBJECT), members(std::make_shared<Map>()) {}
table::table(std::nullptr_t) {}
table::table(double value) : number(value), kind(NUMBER) {}
table::table(float value) : table(static_cast<double>(value)) {}
table::table(const std::string& value) : text(value), kind(STRING) {}
table::table(const char* value) : text(value ? value : ""), kind(STRING) {}
table::table(const table&) = default;
table::table(table&&) noexcept = default;

table& table::operator=(const table& other)
{
    if (this != &other) *this = table(other); // the copy first: the other may be a member of this one
    return *this;
}

table& table::operator=(table&& other) noexcept
{
    if (this == &other) return *this;
    // The old members must outlive the moves below: other may be one of them, as in t =
    // std::move(t["a"]), and would die with the map.
    const auto old = std::move(members);
    number = other.number;
    integer = other.integer;
    boolean = other.boolean;
    text = std::move(other.text);
    kind = other.kind;
    members = std::move(other.members);
    return *this;
}

table::~table()
{
    if (members) Release(std::move(members));
}

std::string table::GetTypeName() const
{
    switch (kind)
    {
    case OBJECT: return "table";
    case NIL: return "nil";
    case NUMBER:
    case INTEGER: return "number";
    case BOOLEAN: return "boolean";
    case STRING: return "string";
    default: return "userdata";
    }
}

bool table::IsEmpty() const
{
    return !IsObject() || !members || members->empty();
}

bool table::IsArray() const
{
    return IsObject() && members && members->contains(0);
}

// Nil turns into an object first; any other scalar throws. The reference stays valid while other
// keys come and go, as map nodes do not move.
table& table::operator[](const std::string& key)
{
    if (kind == NIL) *this = table();
    if (!IsObject()) ThrowNoObject();
    return GetMap()->try_emplace(key, nullptr).first->second;
}

table& table::operator[](const char* key)
{
    return (*this)[std::string(key ? key : "")];
}

table& table::operator[](int index)
{
    if (kind == NIL) *this = table();
    if (!IsObject()) ThrowNoObject();
    return GetMap()->try_emplace(index, nullptr).first->second;
}

int table::GetSize() const
{
    if (!IsObject()) ThrowNoObject();
    if (IsEmpty()) return 0;
    const auto &first = members->begin()->first, &last = members->rbegin()->first;
    const auto count = static_cast<int>(members->size());
    // Keys are unique and sorted, so 0 in front and count - 1 at the back leave no room for a gap.
    // Keys 0, 1, 3 fail the test (3 is not 2), and the walk below gives 2.
    if (first == tablekey(0) && last == tablekey(count - 1)) return count; // a plain list needs no walk
    int size = 0;
    for (auto member = members->find(0); member != members->end() && member->first == tablekey(size); ++member) ++size;
    return size;
}

// Fills the first free index: with keys 0, 1 and 3 the value lands at 2. On nil it throws, unlike
// [], because GetSize needs an object.
void table::Add(const table& value)
{
    (*this)[GetSize()] = value;
}

void table::Resize(int size)
{
    const int oldsize = GetSize();
    const auto map = GetMap();
    // Shrinking also removes number keys behind a gap, but no names. Growing keeps what already
    // stands there, as try_emplace does not overwrite.
    if (size < oldsize) map->erase(map->lower_bound(size), map->lower_bound(""));
    for (int i = oldsize; i < size; ++i) map->try_emplace(i, nullptr);
}

std::shared_ptr<table::Map> table::GetMap()
{
    if (!members) members = std::make_shared<Map>();
    return members;
}

table::iterator table::begin()
{
    return GetMap()->begin();
}

table::iterator table::end()
{
    return GetMap()->end();
}

table::iterator table::find(const tablekey& key)
{
    return GetMap()->find(key);
}

table::iterator table::erase(iterator position)
{
    return GetMap()->erase(position);
}

bool table::operator==(const table& other) const
{
    if (kind == other.kind)
    {
        switch (kind)
        {
        case OBJECT: return members == other.members;
        case NIL: return true;
        case NUMBER: return number == other.number;
        case INTEGER: return integer == other.integer;
        case BOOLEAN: return boolean == other.boolean;
        case STRING: return text == other.text;
        default: return false;
        }
    }
    if (!IsNumber() || !other.IsNumber()) return false;
    // The integer is rounded to a double here, so 9007199254740993 equals 9007199254740992.0.
    return kind == INTEGER ? static_cast<double>(integer) == other.number
                           : number == static_cast<double>(other.integer);
}

bool table::operator==(bool value) const
{
    return IsBoolean() && boolean == value;
}

std::string table::ToString() const
{
    switch (kind)
    {
    case NUMBER: return NumberText(number);
    case INTEGER: return std::to_string(integer);
    case BOOLEAN: return boolean ? "true" : "false";
    case STRING: return text;
    default: return "null";
    }
}

float table::ToFloat() const
{
    return kind == NUMBER ? static_cast<float>(number) : kind == INTEGER ? static_cast<float>(integer) : 0;
}

// Cuts the fraction off, so -2.7 gives -2. Numbers beyond the range stop at its ends, where a cast
// would be undefined; NaN and other kinds give 0.
int64_t table::ToInteger() const
{
    if (kind == INTEGER) return integer;
    if (kind != NUMBER || std::isnan(number)) return 0;
    if (FitsInteger(number)) return static_cast<int64_t>(number);
    return number < 0 ? INT64_MIN : INT64_MAX;
}

// Other tables that share the members keep them; only this one lets go.
void table::Clear()
{
    *this = table(nullptr);
}

table table::Copy(bool deep) const
{
    return CopyMembers(*this, deep, 0);
}

void table::CheckDepth(int depth)
{
    if (depth >= 1000) throw std::runtime_error("Table is nested too deeply.");
}

}
