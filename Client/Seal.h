#pragma once

#include "Core/WString.h"

#include <optional>

/// Texts that nobody can read or change without the key.
namespace Hub
{

using namespace Corvane;

inline constexpr int KEY_SIZE = 32; // bytes

String MakeKey();
String Seal(const String& text, const String& key);

/// Nothing when the key is another one or a single bit has changed.
std::optional<String> Unseal(const String& sealed, const String& key);

}
