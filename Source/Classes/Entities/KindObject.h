#pragma once

#include "Core/Asset.h"
#include "Entities/Entity.h"
#include "Files/JsonFields.h"
#include "Files/Path.h"

#include <cfloat>
#include <cmath>
#include <tuple>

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

template<class Vector>
constexpr size_t LENGTH = sizeof(Vector) / sizeof(float);

/// JSON has no infinity and no not-a-number, and the null that stands for them would not load again.
inline Json ToNumber(float value)
{
    return std::isnan(value) ? 0 : std::clamp(value, -FLT_MAX, FLT_MAX);
}

template<class Vector>
Json ToNumbers(Vector vector)
{
    Json::array_t array(LENGTH<Vector>);
    for (size_t i = 0; i < array.size(); i++) array[i] = ToNumber(vector[i]);
    return array;
}

/// Whether an entity that exists gets back what a save has left out. Only a save writes "matrix": an object without it
/// names just what is to change.
inline bool RestoresStandards(const Json& object, int flags)
{
    return (flags & LOAD_EXISTING_ENTITIES) && object.contains("matrix");
}

/// A number or a boolean. One that a file lacks stays as it is.
template<class Kind, class T>
struct Setting
{
    const char* key;
    T (Kind::*get)() const;
    void (Kind::*set)(T);
};

template<class Kind, class... T>
void SaveSettings(const Kind& entity, Json& member, const std::tuple<Setting<Kind, T>...>& settings)
{
    std::apply([&](const auto&... each) { ((member[each.key] = (entity.*each.get)()), ...); }, settings);
}

template<class Kind, class... T>
void LoadSettings(Kind& entity, const Json& member, const std::tuple<Setting<Kind, T>...>& settings)
{
    const auto load = [&]<class V>(const Setting<Kind, V>& setting)
    {
        constexpr bool isflag = std::is_same_v<V, bool>;
        const Json& value = Member(member, setting.key);
        if (isflag ? !value.is_boolean() : !value.is_number()) return;
        if constexpr (isflag || std::is_floating_point_v<V>)
            (entity.*setting.set)(value.get<V>());
        else
            (entity.*setting.set)(static_cast<V>(ToInt(value)));
    };
    std::apply([&](const auto&... each) { (load(each), ...); }, settings);
}

/// Gives a material's path, or without a file its number among the scene's materials: 0 for none. False when it is not
/// written.
bool SaveMaterial(Json& reference, const std::shared_ptr<Material>& material, const std::shared_ptr<Scene>& scene,
                  const std::shared_ptr<Stream>& stream, int flags);

/// The same with an object in place of the path: it also names the package that holds the file.
bool SavePackedMaterial(Json& reference, const std::shared_ptr<Material>& material, const std::shared_ptr<Scene>& scene,
                        const std::shared_ptr<Stream>& stream, int flags);

/// By any of these references; empty for none. It gets from the present one what could not be read: all if its file is
/// missing, else the textures that cameras and scripts draw.
std::shared_ptr<Material> LoadMaterialReference(const Json& reference, const std::shared_ptr<Scene>& scene,
                                                const std::shared_ptr<Material>& present = nullptr);

/// The package that a reference names beside a path, if it still exists. For as long as it is held, paths are found in
/// it too, in the usual order: the file may have moved to another package meanwhile.
std::shared_ptr<Package> OpenPackage(const Json& reference);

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
