#pragma once

#include "Core/Asset.h"
#include "Entities/Entity.h"
#include "Files/JsonFields.h"
#include "Files/Path.h"

/// For the `Save` and `Load` of entity kinds: the member of its own that a kind has in an entity's map object.
namespace Corvane::KindObject
{

using Json = nlohmann::json;

/// Null when it is missing, so that it can be asked for its type at once.
inline const Json& Member(const Json& object, const char* key)
{
    return GetMember(object, key);
}

/// The kind's member. Null for a part of a prefab, whose settings come from the prefab's file.
inline const Json* Find(const Entity& entity, const Json& object, const char* key)
{
    const Json& member = Member(object, key);
    return member.is_object() && !entity.prefabmember ? &member : nullptr;
}

inline bool IsArray(const Json& value, size_t count)
{
    return value.is_array() && value.size() == count;
}

inline bool IsPair(const Json& value)
{
    return IsArray(value, 2) && value[0].is_number() && value[1].is_number();
}

inline WString ToText(const Json& text)
{
    return WString(text.get<std::string>());
}

/// Relative to the current folder; empty for none.
inline std::string GetPath(const std::shared_ptr<Asset>& asset)
{
    return asset && !asset->path.empty() ? std::string(RelativePath(asset->path).ToUtf8()) : std::string();
}

}
