/*
 * Exercises a value that can be nil, a number, a string or a set of members, and its way to JSON
 * and back. Assigning a table shares its members, while Copy separates them, and several tests
 * rely on this. Random documents are checked twice, first by the JSON library's parser and then by
 * the table's own.
 */
#include "Table/Table.h"

#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

#include <cmath>
#include <random>

using quillmere::table;

namespace
{

std::string Keys(table value)
{
    std::string keys;
    for (const auto& [key, member] : value) keys += key.ToString() + " ";
    return keys;
}

nlohmann::json RandomJson(std::mt19937& random, int depth)
{
    // Each nested call lowers depth, and at 0 only the first five kinds remain, so the recursion
    // ends. Null is never drawn, because ToJsonString leaves out null members by default.
    switch (random() % (depth > 0 ? 7 : 5))
    {
    case 0: return static_cast<int64_t>(random()) - 2000000000;
    case 1: return std::ldexp(static_cast<double>(random()), static_cast<int>(random() % 128) - 80);
    case 2: return random() % 2 == 0;
    case 3: return std::string("text \"\\\n\t\x01 \xC3\xA9 ") + std::to_string(random());
    case 4: return nlohmann::json::object();
    case 5:
    {
        auto list = nlohmann::json::array({ 1 });
        for (int i = random() % 5; i > 0; --i) list.push_back(RandomJson(random, depth - 1));
        return list;
    }
    default:
    {
        auto object = nlohmann::json::object();
        for (int i = random() % 5; i > 0; --i)
            object["k" + std::to_string(random() % 100)] = RandomJson(random, depth - 1);
        return object;
    }
    }
}

}

TEST(Table, KeepsMembersInOrder)
{
    table value;
    EXPECT_TRUE(value.IsObject() && value.IsEmpty() && !value.IsArray());
    value["b"] = 1;
    value["a"] = 2;
    value[2] = 3;
    value[0] = 4;
    // Whole-number keys come first in numeric order, then strings. GetSize counts from 0 up to the
    // first gap: keys 0 and 2 give 1, and Add then takes index 1, which makes 3.
    EXPECT_EQ(Keys(value), "0 2 a b ");
    EXPECT_EQ(value.GetSize(), 1);
    value.Add("fills the gap");
    EXPECT_EQ(value.GetSize(), 3);
    value.Resize(1);
    EXPECT_EQ(Keys(value), "0 a b ");
    value[5] = "behind a gap";
    // Resize fills 1 and 2 with nil but leaves key 5 and the string keys alone.
    value.Resize(3);
    EXPECT_EQ(Keys(value), "0 1 2 5 a b ");
    EXPECT_TRUE(value[2].IsNil());
}

TEST(Table, SharesMembersUntilCopied)
{
    table value;
    value["child"]["x"] = 1; // nil becomes an object
    table alias = value, flat = value.Copy(), deep = value.Copy(true);
    alias["child"]["x"] = 2;
    EXPECT_EQ(value["child"]["x"].ToInteger(), 2);
    EXPECT_EQ(deep["child"]["x"].ToInteger(), 1);
    // The flat copy leaves out a member that is a table itself, and child was the only member.
    EXPECT_TRUE(flat.IsEmpty());
    EXPECT_TRUE(value == alias && !(value == deep));
    value = value["child"]; // a child in its parent's place
    EXPECT_EQ(value["x"].ToInteger(), 2);
}

TEST(Table, ComparesAndConverts)
{
    // A 2 from JSON stays an integer, while a C++ 3 becomes a float. Both kinds compare by value,
    // but the number 2 does not equal the string.
    table integer = table::FromJson(2);
    EXPECT_TRUE(integer.IsInteger() && integer == table(2.0) && table(3).IsFloat() && table("x").IsString());
    EXPECT_FALSE(integer == table("2"));
    const std::pair<table, const char*> texts[] = {
        { 3.0, "3.0" },    { -2.0, "-2.0" }, { 0.1, "0.1" },   { 3.14159265, "3.14159" }, { 1e-7, "1e-07" },
        { 1e20, "1e+20" }, { integer, "2" }, { true, "true" }, { table(), "null" },       { nullptr, "null" }
    };
    for (const auto& [value, text] : texts) EXPECT_EQ(value.ToString(), text);
    EXPECT_EQ(table(1e300).ToInteger(), INT64_MAX);
    table text = "x";
    EXPECT_THROW(text["a"], std::runtime_error);
    EXPECT_THROW(text.GetSize(), std::runtime_error);
    EXPECT_TRUE(text.IsString());
}

TEST(Table, WritesItsLayout)
{
    table value;
    value["list"][0] = 1;
    value["list"][1] = table();
    value["list"][2] = true;
    value["none"] = nullptr;
    value["name"] = "a\"b";
    // The 1 was stored from C++ as a float and is thus written as 1.0. The empty table brings its
    // own newline, which puts the comma on the next line, and the null member is left out.
    EXPECT_EQ(value.ToJsonString(),
              "{\n\t\"list\":\n\t[\n\t\t1.0,\n\t\t{}\n,\n\t\ttrue\n\t],\n\t\"name\": \"a\\\"b\"\n}");
    EXPECT_EQ(table().ToJsonString(), "{}\n");
    EXPECT_NE(value.ToJsonString("", false).find("\"none\": null"), std::string::npos);
}

TEST(Table, AnyDocumentSurvives)
{
    std::mt19937 random(3);
    for (int i = 0; i < 300; ++i)
    {
        const auto document = RandomJson(random, 5);
        const std::string text = table::FromJson(document).ToJsonString();
        // Doubles must come back exactly, so the JSON text needs more digits than the six that
        // ToString gives.
        ASSERT_EQ(nlohmann::json::parse(text), document) << text;
        ASSERT_EQ(table::ParseJson(text).ToJsonString(), text);
    }
    table odd;
    // A byte that is not UTF-8 is read as Latin-1, so 0xE9 becomes the two bytes C3 A9, in the key
    // as in the value.
    odd["\xE9"] = "raw byte \xE9";
    odd["infinite"] = INFINITY;
    odd["emoji"] = "\xF0\x9F\x98\x80";
    const auto json = odd.ToJson();
    EXPECT_EQ(json["\xC3\xA9"], "raw byte \xC3\xA9");
    EXPECT_EQ(table::FromJson(json)["infinite"].ToFloat(), INFINITY);
    EXPECT_EQ(json["emoji"], "\xF0\x9F\x98\x80");
}

TEST(Table, EndsAtCyclesAndDepth)
{
    table cycle;
    cycle["self"] = cycle;
    EXPECT_THROW(cycle.ToJsonString(), std::runtime_error);
    EXPECT_THROW(cycle.Copy(true), std::runtime_error);
    // The table holds a share of itself, so without this it would never be freed.
    cycle.GetMap()->clear();

    const auto wrap = [](table value)
    {
        table parent;
        parent["next"] = std::move(value);
        return parent;
    };
    table deep;
    // The empty table is one level and 999 wraps make 1000, the deepest that can be written; one
    // more throws.
    for (int i = 1; i < 1000; ++i) deep = wrap(deep);
    EXPECT_FALSE(table::ParseJson(deep.ToJsonString()).IsNil()) << "what can be written can be read";
    EXPECT_THROW(wrap(deep).ToJsonString(), std::runtime_error);

    const std::string nested = std::string(5000, '[') + std::string(5000, ']');
    EXPECT_THROW(table::FromJson(nlohmann::json::parse(nested)), std::runtime_error);
    EXPECT_THROW(table::ParseJson(nested), std::runtime_error);
    EXPECT_TRUE(table::ParseJson("{\"a\": 1").IsNil());

    table chain;
    // Freeing a million nested levels must not recurse once per level, or the stack could run out
    // when chain leaves its scope.
    for (int i = 0; i < 1000000; ++i) chain = wrap(std::move(chain));
}
