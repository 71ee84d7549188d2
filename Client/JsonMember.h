#pragma once

#include "Core/WString.h"

#include <nlohmann/json_fwd.hpp>

#include <optional>

/// Members of JSON documents that somebody else wrote: nothing is taken for granted.
///
///     if (const auto name = ReadText(reply, "name")) label->SetText(*name);
///
/// Each gives nothing when the value is no object, has no such member, or has one of another type.
namespace Hub
{

using namespace Corvane;

const nlohmann::json* FindMember(const nlohmann::json& object, const char* key); ///< null when it is missing
std::optional<String> ReadText(const nlohmann::json& object, const char* key);
std::optional<bool> ReadBoolean(const nlohmann::json& object, const char* key);

// Any number, cut towards zero and limited to the type's range.
std::optional<int> ReadInteger(const nlohmann::json& object, const char* key);
std::optional<uint64_t> ReadUnsigned(const nlohmann::json& object, const char* key);

/// A text for a message on one line: control characters, which could steer a terminal, become question marks.
WString ToHarmlessLine(WString text);

}
