/*
 * Reads members of a JSON document by type and refuses the model, naming the key, when one is
 * unfit. An absent member counts like null and gives a fallback, so callers can chain lookups
 * without testing each step. What is returned by reference lies in the caller's document or in a
 * constant here, so it must not outlive that document.
 */
#include "Loaders/Models/Gltf/GltfJson.h"

#include <algorithm>
#include <cmath>

namespace Corvane::Gltf
{

namespace
{

// Returned by reference for whatever is absent, so it has to outlive every call.
const json NONE;

[[noreturn]] void RefuseMember(const char* key, const char* complaint)
{
    RefuseModel("\"" + std::string(key) + "\" " + complaint);
}

// The fallback is returned by reference too, so it must not be a temporary.
const json& GetOfType(const json& object, const char* key, json::value_t type, const json& fallback,
                      const char* complaint)
{
    const json& value = GetValue(object, key);
    if (value.is_null()) return fallback;
    if (value.type() != type) RefuseMember(key, complaint);
    return value;
}

float ToNumber(const json& value, const char* key)
{
    // Tested as a float: 1e39 is finite as a double but too large here, and is refused.
    if (!value.is_number() || !std::isfinite(value.get<float>())) RefuseMember(key, "holds no finite number");
    return value.get<float>();
}

uint64_t ToCount(const json& value, const char* key)
{
    // Reading a double lets 3.0 pass as 3. Anything that is no number becomes -1 and fails the
    // next test, as 2.5 does.
    const double number = value.is_number() ? value.get<double>() : -1;
    // Below 2^48 a double is exact, and adding two counts cannot overflow.
    if (!(number >= 0 && number < 0x1p48) || number != std::floor(number)) RefuseMember(key, "is no whole number");
    return static_cast<uint64_t>(number);
}

}

const json& GetValue(const json& object, const char* key)
{
    // Null passes as an object without members, which is what makes chained lookups work; a list
    // or a number is refused.
    if (!object.is_object() && !object.is_null()) RefuseMember(key, "is sought in something that is no object");
    const auto member = object.find(key);
    return member == object.end() ? NONE : *member;
}

const json& GetObject(const json& object, const char* key)
{
    return GetOfType(object, key, json::value_t::object, NONE, "is no object");
}

const json& GetList(const json& object, const char* key)
{
    static const json empty = json::array();
    return GetOfType(object, key, json::value_t::array, empty, "is no list");
}

const json& GetExtension(const json& object, const char* name)
{
    return GetObject(GetObject(object, "extensions"), name);
}

const std::string& GetString(const json& object, const char* key)
{
    static const json empty = "";
    // The fallback has to be a JSON text, since get_ref throws on null.
    return GetOfType(object, key, json::value_t::string, empty, "is no text").get_ref<const std::string&>();
}

bool GetFlag(const json& object, const char* key)
{
    // Null does not equal true, so an absent flag is false.
    return GetOfType(object, key, json::value_t::boolean, NONE, "is neither true nor false") == true;
}

float GetNumber(const json& object, const char* key, float fallback)
{
    const json& value = GetValue(object, key);
    return value.is_null() ? fallback : ToNumber(value, key);
}

uint64_t GetCount(const json& object, const char* key, uint64_t fallback)
{
    const json& value = GetValue(object, key);
    return value.is_null() ? fallback : ToCount(value, key);
}

size_t ToIndex(const json& value, const char* key, size_t count)
{
    const uint64_t index = ToCount(value, key);
    // With a count of 0 no index is valid.
    if (index >= count) RefuseMember(key, "names something that does not exist");
    return index;
}

std::optional<size_t> GetIndex(const json& object, const char* key, size_t count)
{
    const json& value = GetValue(object, key);
    return value.is_null() ? std::nullopt : std::optional(ToIndex(value, key, count));
}

size_t RequireIndex(const json& object, const char* key, size_t count)
{
    const auto index = GetIndex(object, key, count);
    if (!index) RefuseMember(key, "is missing");
    return *index;
}

bool GetNumbers(const json& object, const char* key, std::initializer_list<float*> numbers)
{
    // The targets stay untouched, so the caller's defaults hold.
    if (GetValue(object, key).is_null()) return false;
    const json& list = GetList(object, key);
    if (list.size() != numbers.size()) RefuseMember(key, "has the wrong length");
    for (size_t i = 0; float* number : numbers) *number = ToNumber(list[i++], key);
    return true;
}

const json& GetExtra(const json& object, const char* key)
{
    const json& extras = GetValue(object, "extras");
    // Programs may put anything into "extras", so an unexpected type counts as absent here and
    // does not refuse the model.
    const json& value = extras.is_object() ? GetValue(extras, key) : NONE;
    if (!value.is_object()) return NONE;
    if (Core::NestsDeeper(value, Core::MAX_NESTING)) RefuseMember("extras", "is nested too deeply");
    return value;
}

}
