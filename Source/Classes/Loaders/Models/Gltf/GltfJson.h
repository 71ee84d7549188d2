#pragma once

// For the source files of this folder.

#include "Loaders/Models/ModelLoading.h"

#include <nlohmann/json.hpp>

#include <optional>

/// Members of a document from outside. One that is missing or null has its default; one of the wrong type, and a
/// number outside its list, refuse the file.
namespace Corvane::Gltf
{

using Core::RefuseModel;
using nlohmann::json;

const json& GetValue(const json& object, const char* key);  ///< null when it is missing
const json& GetObject(const json& object, const char* key); ///< likewise
const json& GetList(const json& object, const char* key);   ///< empty when it is missing
const json& GetExtension(const json& object, const char* name);

const std::string& GetString(const json& object, const char* key);
bool GetFlag(const json& object, const char* key);
float GetNumber(const json& object, const char* key, float fallback);
uint64_t GetCount(const json& object, const char* key, uint64_t fallback = 0); ///< below 2^48, so sums cannot wrap

size_t ToIndex(const json& value, const char* key, size_t count);
std::optional<size_t> GetIndex(const json& object, const char* key, size_t count);
size_t RequireIndex(const json& object, const char* key, size_t count);

/// Exactly as many finite numbers. False, and they stay as they are, when the member is missing.
bool GetNumbers(const json& object, const char* key, std::initializer_list<float*> numbers);

/// The object of that name in "extras", which may hold anything; null when there is none.
const json& GetExtra(const json& object, const char* key);

}
