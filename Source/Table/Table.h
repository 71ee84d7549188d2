#pragma once

#include "Scripting/Binding/LuaObject.h"

#include <nlohmann/json_fwd.hpp>

#include <concepts>
#include <cstdint>
#include <map>
#include <memory>
#include <string>

namespace quillmere
{

/// The key of a table's member: a number or a text. Numbers come first.
class tablekey
{
public:
    tablekey(int number) : kind(0), number(number) {}
    tablekey(const std::string& text) : kind(1), text(text) {}
    tablekey(const char* text) : kind(1), text(text ? text : "") {}

    std::string ToString() const;
    bool operator<(const tablekey& other) const;
    bool operator==(const tablekey& other) const = default;

    int32_t kind;
    std::string text;
    int32_t number = 0;
};

/// A value as in JSON: nil, a boolean, a number, a text, or an object with members of its own.
///
///     table settings;                      // an empty object
///     settings["volume"] = 0.5;
///     settings["recent"][0] = "first.map"; // a missing member becomes an object
///     SaveTable(settings, u"settings.json");
///
/// Copies share their members; `Copy(true)` makes them independent. Reading a missing member with [] adds it as nil.
class table
{
public:
    using Map = std::map<tablekey, table>;
    using iterator = Map::iterator;

    enum Kind : int32_t
    {
        OBJECT = 0,
        NIL = 1,
        NUMBER = 2,
        INTEGER = 3,
        BOOLEAN = 4,
        STRING = 5,
    };

    table();
    table(std::nullptr_t);
    table(double value);
    table(float value);
    template<std::integral T>
        requires(!std::same_as<T, bool>)
    table(T value) : table(static_cast<double>(value)) {}
    template<std::same_as<bool> T> // no pointer may pass as a boolean
    table(T value) : boolean(value), kind(BOOLEAN) {}
    table(const std::string& value);
    table(const char* value);
    explicit table(const Corvane::LuaObject& value);
    table(const table&);
    table(table&&) noexcept;
    table& operator=(const table&);
    table& operator=(table&&) noexcept;
    ~table();

    static table FromJson(const nlohmann::json& value);
    static table ParseJson(const std::string& text); ///< nil when the text is no JSON
    std::string ToJsonString(const std::string& indent = "", bool skipnil = true) const;
    nlohmann::json ToJson() const;

    static table FromLua(const Corvane::LuaObject& value);
    Corvane::LuaObject ToLuaTable(lua_State* L) const;

    std::string GetTypeName() const;
    bool IsNil() const { return kind == NIL; }
    bool IsBoolean() const { return kind == BOOLEAN; }
    bool IsNumber() const { return kind == NUMBER || kind == INTEGER; }
    bool IsFloat() const { return kind == NUMBER; }
    bool IsInteger() const { return kind == INTEGER; }
    bool IsString() const { return kind == STRING; }
    bool IsObject() const { return kind == OBJECT; }
    bool IsEmpty() const; ///< true unless it is an object with a member
    bool IsArray() const; ///< an object with the number key 0

    table& operator[](const std::string& key);
    table& operator[](const char* key);
    table& operator[](int index);

    int GetSize() const; ///< consecutive number keys from 0 on
    void Add(const table& value);
    void Resize(int size);

    std::shared_ptr<Map> GetMap();
    iterator begin();
    iterator end();
    iterator find(const tablekey& key);
    iterator erase(iterator position);

    bool operator==(const table& other) const; ///< objects are equal when they share their members
    bool operator==(bool value) const;

    std::string ToString() const;
    float ToFloat() const;
    int64_t ToInteger() const;

    void Clear(); ///< makes it nil
    table Copy(bool deep = false) const;

    /// Copying, reading and writing stop with a runtime error at an object that lies inside 1000 others: such data is
    /// cyclic or hostile.
    static void CheckDepth(int depth);

    double number = 0;
    int64_t integer = 0;
    bool boolean = false;
    std::string text;
    int32_t kind = NIL;
    std::shared_ptr<Map> members;
};

/// Gives scripts the proxies "quillmere_table" and "quillmere_tablekey", which show them the engine's own tables.
void bind_quillmere(lua_State* L);

}
