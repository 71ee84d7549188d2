#pragma once

// For source files that read JSON which may hold anything.

#include <nlohmann/json.hpp>

#include <algorithm>
#include <climits>

namespace Corvane
{

/// Null when the value is no object or lacks the key.
inline const nlohmann::json& GetMember(const nlohmann::json& object, std::string_view key)
{
    static const nlohmann::json none;
    const auto member = object.find(key);
    return member == object.end() ? none : *member;
}

/// Empty when the member is no string.
inline std::string GetText(const nlohmann::json& object, std::string_view key)
{
    const nlohmann::json& member = GetMember(object, key);
    return member.is_string() ? member.get<std::string>() : std::string();
}

/// What no int can hold stays out of any range. Throws for what is no number.
inline int ToInt(const nlohmann::json& number)
{
    return static_cast<int>(std::clamp<double>(number.get<double>(), INT_MIN, INT_MAX));
}

}
