#pragma once

#include "Core/WString.h"
#include "Table/Table.h"

namespace Corvane
{

class Stream;

constexpr int MAX_JSON_DEPTH = 1000; // objects and arrays inside each other; deeper text does not parse

/// Null unless the text is a whole JSON object or array.
nlohmann::json ParseJson(const String& text);

/// Null for a missing file and, after an error line, for one that does not parse; false for a file of another kind.
nlohmann::json LoadJson(const WString& path);

/// Reads text up to a zero byte or the end and stays behind the zero. False when something else than an object or an
/// array stands there; text that does not parse throws the parser's error.
nlohmann::json ReadJson(const std::shared_ptr<Stream>& stream);

bool SaveJson(const nlohmann::json& value, const WString& path); ///< replaces the file in one step
bool WriteJson(const nlohmann::json& value, const std::shared_ptr<Stream>& stream);

// The same for table values. Nil stands for whatever is no object and no array.
quillmere::table LoadTable(const WString& pathortext); ///< takes JSON text itself too
quillmere::table LoadTable(const std::shared_ptr<Stream>& stream);
quillmere::table ParseTable(const String& text);
bool SaveTable(const quillmere::table& value, const WString& path);

}
