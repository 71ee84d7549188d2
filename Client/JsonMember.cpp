#include "Client/JsonMember.h"

#include <nlohmann/json.hpp>

#include <algorithm>
#include <limits>

namespace Hub
{

using nlohmann::json;

const json* FindMember(const json& object, const char* key)
{
    if (!object.is_object()) return nullptr;
    const auto member = object.find(key);
    return member == object.end() ? nullptr : &*member;
}

std::optional<String> ReadText(const json& object, const char* key)
{
    const json* member = FindMember(object, key);
    if (!member || !member->is_string()) return std::nullopt;
    return String(member->get_ref<const std::string&>());
}

std::optional<bool> ReadBoolean(const json& object, const char* key)
{
    const json* member = FindMember(object, key);
    if (!member || !member->is_boolean()) return std::nullopt;
    return member->get<bool>();
}

template<class T>
static std::optional<T> GetNumber(const json& object, const char* key)
{
    const json* member = FindMember(object, key);
    if (!member || !member->is_number()) return std::nullopt;
    using Exact = long double; // holds every 64-bit integer
    const Exact lowest = std::numeric_limits<T>::min(), highest = std::numeric_limits<T>::max();
    return static_cast<T>(std::clamp(member->get<Exact>(), lowest, highest));
}

std::optional<int> ReadInteger(const json& object, const char* key)
{
    return GetNumber<int>(object, key);
}

std::optional<uint64_t> ReadUnsigned(const json& object, const char* key)
{
    return GetNumber<uint64_t>(object, key);
}

WString ToHarmlessLine(WString text)
{
    const auto iscontrol = [](char16_t unit) { return unit < u' ' || (unit >= 0x7F && unit < 0xA0); };
    std::replace_if(text.begin(), text.end(), iscontrol, u'?');
    return text;
}

}
