/*
 * Checks how C++ types, functions and values behave once they are bound to Lua. RegisterShapes
 * binds classes held by shared pointers and RegisterValues binds value types and free functions;
 * the fixture Binding calls both on a machine of its own, then LuaLink, before each test body. Its
 * Run executes a script and returns the error text, or an empty string. The tests are therefore
 * mostly tables of snippets: claims that must hold, and calls that must fail with a known message.
 * Snippets of one test share one Lua state, so a global set by one is seen by the next.
 */
#include "Scripting/Binding/LuaMachine.h"
#include "Table/Table.h"

#include <gtest/gtest.h>

#include <cmath>

using namespace Corvane;

namespace
{

// A small value type. Two forms of operator+ and two of operator- share a name, so RegisterValues
// has to pick each with LuaAs and its parameter list.
struct Point
{
    float x = 0, y = 0;

    float GetLength() const { return std::sqrt(x * x + y * y); }
    bool operator==(const Point&) const = default;
    // Compares x alone: (1, 2) and (1, 9) are unequal, yet neither is less than the other.
    bool operator<(const Point& other) const { return x < other.x; }
    Point operator+(const Point& other) const { return { x + other.x, y + other.y }; }
    Point operator+(float value) const { return { x + value, y + value }; }
    Point operator-(const Point& other) const { return { x - other.x, y - other.y }; }
    Point operator-() const { return { -x, -y }; }
};

struct Box
{
    Point min, max;
    // Filled from the start, so a script can read a list from a new box at once:
    // Sum(Box.new().ids) is 1 + 2 = 3.
    std::vector<int> ids{ 1, 2 };
    std::vector<Point> points;
    WString name;
};

// The base of the bound class tree. GetKind is registered once, for this class, yet a circle
// answers 'circle' through it, as the call is virtual.
class Shape : public Object
{
public:
    virtual std::string GetKind() const { return "shape"; }
    virtual float GetMass() const { return mass; }
    virtual void SetMass(float value) { mass = value; }
    // The flag is added to x as 0 or 1, which makes it visible in the result. After MoveTo(1, 2),
    // position + 1 is (2, 3), and moving there with true gives (3, 3).
    void MoveTo(float x, float y, bool local) { position = { x + local, y }; }
    void MoveTo(const Point& point, bool local) { MoveTo(point.x, point.y, local); }
    void SetParent(std::shared_ptr<Shape> value) { parent = value; }

    float mass = 1;
    Point position;
    std::shared_ptr<Shape> parent;
    std::vector<std::shared_ptr<Shape>> kids;
    std::array<Point, 2> corners;
    std::vector<Box> boxes;
    quillmere::table properties;
};

class Circle : public Shape
{
public:
    std::string GetKind() const override { return "circle"; }
    float radius = 5;
};

// Scripts meet it as its nearest registered ancestor: radius can be read, and tostring begins with
// "CircleClass: ".
class Secret : public Circle // not registered
{
};

// Its one declared constructor takes an int, so it has no default constructor. The claims expect
// SealedClass.new to be nil and a call of SealedClass to fail, while CreateSealed passes the
// number itself.
class Sealed : public Object // cannot be made by scripts
{
public:
    explicit Sealed(int) {}
};

// Circle is registered before its base Shape, and Object comes last, so the ancestors named in a
// template list may not be registered yet. The fixture calls LuaLink after all of them.
void RegisterShapes(lua_State* L)
{
    LuaClass<Circle, Shape, Object>(L, "CircleClass").Field("radius", &Circle::radius);
    // LuaAs picks one C++ overload of MoveTo, and LuaDefaults lets scripts leave out the flag in
    // both forms. SetParent goes through LuaCast, so an object that is no Shape, such as a Sealed,
    // leaves the parent nil instead of raising an error. "parent" has a getter alone and "corners"
    // is a ReadField: assigning to either is an error.
    LuaClass<Shape, Object>(L, "ShapeClass")
        .Method("GetKind", &Shape::GetKind)
        .Method("GetMass", &Shape::GetMass)
        .Overload("MoveTo", LuaDefaults(LuaAs<const Point&, bool>(&Shape::MoveTo), false),
                  LuaDefaults(LuaAs<float, float, bool>(&Shape::MoveTo), false))
        .Method("SetParent", [](Shape& shape, LuaCast<Shape> parent) { shape.SetParent(parent); })
        .Property("mass", &Shape::GetMass, &Shape::SetMass)
        .Property("parent", [](Shape& shape) { return shape.parent; })
        .Field("position", &Shape::position)
        .Field("kids", &Shape::kids)
        .ReadField("corners", &Shape::corners)
        .Field("boxes", &Shape::boxes)
        .Field("properties", &Shape::properties);
    LuaClass<Sealed, Object>(L, "SealedClass");
    // The table holds a named entry and a list entry, so both can be read back from a circle:
    // debug.kind as a property and debug()[1] as a method call.
    LuaClass<Object>(L, "ObjectClass")
        .Debug([](const Object&, lua_State* state) { return LuaTable(state).Set("kind", "object").Add(7); });
    // The cast gives an empty pointer for a shape that is no circle and for nil, and an empty
    // pointer reaches the script as nil.
    LuaGlobal(L, "Circle", [](std::shared_ptr<Shape> shape) { return std::dynamic_pointer_cast<Circle>(shape); });
    LuaGlobal(L, "CreateShape", [] { return std::make_shared<Shape>(); });
    LuaGlobal(L, "CreateCircle", [] { return std::make_shared<Circle>(); });
    LuaGlobal(L, "CreateSecret", [] { return std::make_shared<Secret>(); });
    LuaGlobal(L, "CreateSealed", [] { return std::make_shared<Sealed>(1); });
    LuaGlobal(L, "Nothing", [] { return std::shared_ptr<Shape>(); });
}

void RegisterValues(lua_State* L)
{
    // Index serves numeric keys: 0 is x and any other number is y, so Point(3, 4)[1] is 4. The
    // operators are member functions whose left operand is the Point, which is why 1 + Point(1)
    // finds no match. "__sub" has just the form for two points, so Point(1) - 1 fails as well.
    LuaClass<Point>(L, "Point")
        .Field("x", &Point::x)
        .Field("y", &Point::y)
        .Method("GetLength", &Point::GetLength)
        .Index([](Point& point, int key) { return key ? point.y : point.x; },
               [](Point& point, int key, float value) { (key ? point.y : point.x) = value; })
        .Meta("__add", LuaAs<float>(&Point::operator+), LuaAs<const Point&>(&Point::operator+))
        .Meta("__sub", LuaAs<const Point&>(&Point::operator-))
        .Meta("__unm", LuaAs<>(&Point::operator-));
    LuaClass<Box>(L, "Box")
        .Field("min", &Box::min)
        .Field("max", &Box::max)
        .Field("ids", &Box::ids)
        .Field("points", &Box::points)
        .Field("name", &Box::name);
    // A single number fills both coordinates: Point(7) is (7, 7).
    LuaGlobalOverload(
        L, "Point", [](float x, float y) { return Point(x, y); }, [](float both) { return Point(both, both); });
    // Each form returns the name of the type it stands for, so the result shows which one was
    // chosen. The choice goes by the type of the Lua value, without conversion: '1' is "text"
    // although it could be read as a number, and 1 is "number" although the form for bool stands
    // earlier.
    LuaGlobalOverload(
        L, "Tell", [](std::nullptr_t) { return "nil"; }, [](bool) { return "boolean"; },
        [](double) { return "number"; }, [](const WString&) { return "text"; },
        [](const LuaFunction&) { return "function"; }, [](std::shared_ptr<Shape>) { return "shape"; },
        [](const Point&) { return "point"; }, [](const std::vector<int>&) { return "list"; });
    // With a single form, a wrong type is reported as the error of that argument, "not a numeric
    // type", while a missing argument is a failed match. Scale, whose factor has a default,
    // reports a wrong type as a failed match, too.
    LuaGlobalOverload(L, "Wide", [](float value) { return value; });
    LuaGlobalOverload(L, "Scale", LuaDefaults([](float value, float factor) { return value * factor; }, 2));
    // This and the next four return their argument, so the result shows how the binding converted
    // it. Fractions are rounded, halves away from zero: 2.5 becomes 3. Small overflows wrap, so
    // 257 becomes 1 and -1 becomes 255, but math.huge stops at 255.
    LuaGlobal(L, "Byte", [](unsigned char value) { return value; });
    LuaGlobal(L, "Color", [](unsigned value) { return value; });
    // 0xFF8800FF fits 32 bits and comes back as the same bits read with a sign, -0x77FF01.
    // math.maxinteger does not fit and stops at 0x7FFFFFFF.
    LuaGlobal(L, "Int", [](int value) { return value; });
    // Lua's integers are signed, so the upper half of the range comes back negative: math.huge
    // becomes the largest unsigned value, which Lua sees as -1, and 2^63 becomes math.mininteger.
    LuaGlobal(L, "Long", [](uint64_t value) { return value; });
    LuaGlobal(L, "Whole", [](int64_t value) { return value; });
    LuaGlobal(L, "Sum",
              [](const std::vector<float>& list)
              {
                  float sum = 0;
                  for (float value : list) sum += value;
                  return sum;
              });
    LuaGlobal(L, "Split", [] { return std::vector<WString>{ u"a", u"\u00E9" }; });
    // Changes its own copy of the text, one UTF-16 unit at a time, so the text has to survive the
    // way from UTF-8 and back. The lone byte \xE9, which is not valid UTF-8, is expected to be
    // read as the same letter.
    LuaGlobal(L, "Upper",
              [](WString text)
              {
                  for (auto& c : text)
                      if (c == u'\u00E9') c = u'\u00C9';
                  return text;
              });
    LuaGlobal(L, "Echo", [](const LuaObject& value) { return value; });
    // The returned number counts results, as in a plain C function of Lua: all arguments are still
    // on the stack and go back to the caller. Both(1, nil, 2) gives three values, not the number
    // 3.
    LuaGlobal(L, "Both", [](lua_State* state) { return lua_gettop(state); });
    // The text goes out as it is, behind the place of the call: '100 %s' must arrive as "test:1:
    // 100 %s", with the percent sign not taken for a format.
    LuaGlobal(L, "Refuse", [](const std::string& text) { throw LuaError(text); });
    LuaConstants(L, { { "ANSWER", 42 } });
}

class Binding : public testing::Test
{
protected:
    Binding()
    {
        quillmere::bind_quillmere(L);
        RegisterShapes(L);
        RegisterValues(L);
        // Comes after both registrations, when every class that another one names as an ancestor
        // is known.
        LuaLink(L);
    }
    ~Binding() override { machine->Close(); }

    /// Empty, or what went wrong.
    std::string Run(const std::string& script)
    {
        std::string error;
        // The call runs only if the text compiled; either step leaves its error on top of the
        // stack. lua_tostring gives null for a value that is neither string nor number, so such an
        // error gets a fixed text, which also keeps the result from being empty.
        if (luaL_loadbuffer(L, script.data(), script.size(), "=test") != LUA_OK || lua_pcall(L, 0, 0, 0) != LUA_OK)
            error = lua_isstring(L, -1) ? lua_tostring(L, -1) : "the script ended";
        // Clears the stack after success and failure alike, so the next Run starts with an empty
        // one.
        lua_settop(L, 0);
        return error;
    }

    // Must stand before L: members are initialized in the order of their declaration, and L is
    // read from the machine. Both are ready when the constructor's body runs.
    std::shared_ptr<LuaMachine> machine = LuaMachine::Open();
    lua_State* L = machine->main;
};

}

// Every claim goes into assert(...), so it must be one expression; those that need statements are
// functions called on the spot. A failed claim is printed and the others still run.
TEST_F(Binding, Values)
{
    // The claim that ends in '99 43 22 15 ' goes like this. The swap turns (3,3) (1,1) (2,2) into
    // (1,1) (3,3) (2,2), while the variable first keeps (3,3). Setting x to 4 in the list gives
    // (4,3) and leaves first alone. Sorting by falling x gives (4,3) (2,2) (1,1). The last item is
    // assigned to its own place and stays tied to it, so last.y = 5 makes it (1,5) in the list.
    // Then (9,9) is put in front.
    for (const char* claim : {
             // classes and their ancestors
             "CreateCircle():GetKind() == 'circle' and CreateCircle().radius == 5",
             "CircleClass.new().mass == 1 and CircleClass().radius == 5 and not pcall(SealedClass)",
             "SealedClass.new == nil and CreateSealed() ~= nil",
             "Circle(CreateShape()) == nil and Circle(nil) == nil and Nothing() == nil",
             "(function() local s = CreateSecret() return s.radius == 5 and tostring(s):find('^CircleClass: ') end)()",
             // the type that a call returns decides, not the type of the object
             "(function() local c, s = CreateCircle(), CreateShape() s:SetParent(c) "
             "return s.parent == c and s.parent.radius == nil and Circle(s.parent).radius == 5 end)()",
             "(function() local s = CreateShape() s:SetParent(CreateSealed()) return s.parent == nil end)()",
             // fields of scripts
             "(function() local s = CreateShape() s.hp = 5 s.f = print return s.hp == 5 and s.f == print and s.no == "
             "nil end)()",
             "(function() local s = CreateShape() s.mass = 3 return s.mass == 3 and s:GetMass() == 3 end)()",
             // forms
             "(function() local s = CreateShape() s:MoveTo(1, 2) s:MoveTo(s.position + 1, true) return s.position == "
             "Point(3, 3) end)()",
             "Tell(nil) == 'nil' and Tell(true) == 'boolean' and Tell(1) == 'number' and Tell('1') == 'text'",
             "Tell(print) == 'function' and Tell(CreateCircle()) == 'shape' and Tell(Point(1)) == 'point'",
             "Tell({}) == 'list' and Tell(Box.new().ids) == 'list'",
             "select('#', Both(1, nil, 2)) == 3 and ANSWER == 42",
             // values
             "Point(1, 2) + 1 == Point(2, 3) and Point(1, 2) + Point(1) == Point(2, 3) and -Point(1) == Point(-1)",
             "Point(1) < Point(2) and Point(3) ~= Point(2) and Point(3) ~= CreateShape()",
             "Point(3, 4):GetLength() == 5 and Point(3, 4)[0] == 3 and Point(3, 4)[1] == 4 and Point(1).z == nil",
             "(function() local p = Point(1) p[0] = 7 return p.x == 7 end)()",
             "(function() local b = Box.new() b.min.x = 7 b.name = 'caf\\u{e9}' return b.min.x == 7 and b.name == "
             "'caf\\u{e9}' end)()",
             // numbers
             "Byte(2.5) == 3 and Byte(-1) == 255 and Byte(257) == 1 and Color(4294967295.0) == 4294967295",
             "Whole(-2.5) == -3 and Whole(1e300) == math.maxinteger and Whole(0/0) == 0 and Whole(2^63) == "
             "math.maxinteger",
             "Byte(math.huge) == 255 and Color(math.huge) == 0xFFFFFFFF and Int(math.huge) == 0x7FFFFFFF",
             "Int(math.maxinteger) == 0x7FFFFFFF and Int(-math.huge) == -0x80000000 and Int(0xFF8800FF) == -0x77FF01",
             "Long(math.huge) == -1 and Long(2^63) == math.mininteger and Long(-1) == -1 and Long(0/0) == 0",
             "math.type(Color(1)) == 'integer' and math.type(CreateShape():GetMass()) == 'float'",
             // texts
             "Upper('caf\\u{e9}') == 'caf\\u{c9}' and Upper('\\xE9') == '\\u{c9}' and Echo('a\\0b') == 'a\\0b'",
             // lists
             "Sum({ 1, 2, 3.5 }) == 6.5 and Sum(Box.new().ids) == 3 and #Split() == 2 and Split()[2] == '\\u{e9}'",
             "(function() local t = '' for i, x in ipairs(Split()) do t = t .. i .. x end "
             "for i, x in pairs(Split()) do t = t .. i .. x end return t == '1a2\\u{e9}1a2\\u{e9}' end)()",
             "(function() local s, c = CreateShape(), CreateCircle() s.kids[1] = c s.kids[2] = CreateShape() "
             "return #s.kids == 2 and s.kids[1] == c and s.kids[3] == nil and s.kids[0] == nil end)()",
             "#CreateShape().corners == 2 and CreateShape().corners[2] == Point(0)",
             // an item goes as from a table
             "(function() local s, c = CreateShape(), CreateCircle() s.kids = { CreateShape(), c, CreateShape() } "
             "s.kids[#s.kids] = nil s.kids[9] = nil assert(table.remove(s.kids, 1) ~= c and #s.kids == 1) "
             "return table.remove(s.kids) == c and #s.kids == 0 and table.remove(s.kids) == nil end)()",
             "(function() local b = Box.new() b.points = { Point(1), Point(2), Point(3) } "
             "local first, last = table.remove(b.points, 1), table.remove(b.points) "
             "return first == Point(1) and last == Point(3) and #b.points == 1 and b.points[1] == Point(2) end)()",
             // an item that is a value keeps it when another comes to its place, as those of tables do
             "(function() local b = Box.new() b.points = { Point(3), Point(1), Point(2) } "
             "local first = b.points[1] b.points[1], b.points[2] = b.points[2], b.points[1] "
             "assert(first == Point(3) and b.points[1] == Point(1)) b.points[2].x = 4 assert(first.x == 3) "
             "table.sort(b.points, function(a, b) return a.x > b.x end) "
             "local last = b.points[3] b.points[3] = last last.y = 5 table.insert(b.points, 1, Point(9)) "
             "local text = '' for _, p in ipairs(b.points) do text = text .. ('%d%d '):format(p.x, p.y) end "
             "return text == '99 43 22 15 ' end)()",
             "(function() local s = CreateShape() s.boxes = { Box(), Box() } "
             "s.boxes[1].name = 'a' s.boxes[2].name = 'b' local box, min = s.boxes[1], s.boxes[1].min "
             "min.x = 7 s.boxes[1] = s.boxes[2] collectgarbage() min.y = 8 "
             "return box.name == 'a' and box.min == Point(7, 8) and s.boxes[1].min == Point(0) end)()",
             "(function() local t = { 1, 2, 3 } return table.remove(t, 1) == 1 and table.remove(t) == 3 and #t == 1 "
             "and not pcall(table.remove, t, 7) and not pcall(table.remove, Split(), 7) end)()",
             // "debug" is a property and a method
             "CreateCircle().debug.kind == 'object' and CreateCircle():debug()[1] == 7",
             // items are references that may lose what they refer to
             "(function() local s = CreateShape() s.boxes = { Box(), Box() } local box, min = s.boxes[2], "
             "s.boxes[2].min "
             "s.boxes[2].min.x = 1 for i = 3, 100 do s.boxes[i] = Box() end min.y = 2 box.points[1] = Point(5) "
             "box.points[1].x = 6 assert(s.boxes[2].min == Point(1, 2) and s.boxes[2].points[1] == Point(6, 5)) "
             "local points = box.points s.boxes = {} return #points == 0 and not pcall(function() min.x = 1 end) "
             "and not pcall(function() return box.min end) end)()",
             // parts keep the whole alive
             "(function() local p, l = Box.new().max, Box.new().ids collectgarbage() collectgarbage() "
             "p.x = 1 l[3] = 9 return p.x == 1 and l[3] == 9 end)()",
             "(function() local s = CreateShape() s.properties.a = { 1, 2 } s.properties.b = 'x' "
             "return s.properties.a[2] == 2 and s.properties.b == 'x' end)()",
         })
        EXPECT_EQ(Run(std::string("assert(") + claim + ")"), "") << claim;
}

TEST_F(Binding, ErrorsOfTheScript)
{
    const std::string nomatch = "sol: no matching function call takes this number of arguments and the specified types";
    // Pairs of a script and a part of its message. kids[3] fails on a new shape because its list
    // is empty and an item may be added only right behind the last. Shapes accept new fields by
    // name but not by number, and points accept neither.
    const std::pair<const char*, std::string> cases[] = {
        { "CreateShape():MoveTo('x')", nomatch },
        { "CreateShape():MoveTo(1, 2, true, 4)", nomatch },
        { "Tell(io.stdout)", nomatch },
        { "Tell()", nomatch },
        { "return 1 + Point(1)", nomatch },
        { "return Point(1) + 'x'", nomatch },
        { "return Point(1) - 1", nomatch },
        { "Wide('x')", "not a numeric type" },
        { "Wide()", nomatch },
        { "Scale('x')", nomatch },
        { "Scale(1, 'x')", nomatch },
        { "Point(1).x = 'x'", "not a numeric type" },
        { "getmetatable(Point(1)).__index(Box(), 'x')", "expected Point" },
        { "getmetatable(Point(1)).__newindex(Box(), 'x', 1)", "expected Point" },
        { "Byte('5')", "not a numeric type" },
        { "Byte()", "not a numeric type" },
        { "CreateShape().GetMass()", "received nil for 'self' argument" },
        { "CreateShape().GetMass(Point(1))", "expected ShapeClass, received Point" },
        { "CreateShape().parent = nil", "sol: cannot write to a readonly property" },
        { "CreateShape().corners[1] = Point(1)", "sol: cannot write to a readonly property" },
        { "CreateShape().corners = {}", "sol: cannot write to a readonly property" },
        { "CreateShape().kids[3] = CreateShape()", "Index out of range." },
        { "CreateShape().kids[1] = Point(1)", "expected ShapeClass, received Point" },
        { "CreateShape().mass = 'heavy'", "not a numeric type" },
        { "CreateShape()[1] = 2", "no such property" },
        { "Point(1).z = 2", "no such property" },
        { "Sum({ 1, 'x' })", "not a numeric type" },
        { "Sum({ 1, nil, 3 })", "not a numeric type" },
        { "Refuse('100 %s')", "test:1: 100 %s" },
        { "getmetatable(CreateShape()).__index(io.stdout, 'mass')", "expected ShapeClass" },
        { "getmetatable(Split()).__len(Point(1))", "list" },
    };
    for (const auto& [script, message] : cases)
    {
        EXPECT_NE(Run(script).find(message), std::string::npos) << script << "\n" << Run(script);
        // The same script again inside a pcall: these are errors that a script may catch. The
        // script becomes a function body, so a return has to be its last statement.
        EXPECT_EQ(Run("assert(not pcall(function() " + std::string(script) + " end))"), "") << script;
    }
    // Runs the finalizer twice by hand, as the collector may still run it later on the same
    // object. Afterwards a method call must fail, while reading an unknown field still gives nil.
    EXPECT_EQ(Run("local m = getmetatable(CreateShape()) local s = CreateShape() m.__gc(s) m.__gc(s) "
                  "assert(not pcall(function() return s:GetMass() end) and s.hp == nil)"),
              "");
}

TEST_F(Binding, GarbageOfObjectsDoesNotGrowWithTime)
{
    // "count" is the memory in use by Lua in kilobytes, first after a full collection and then at
    // its highest in the loop. If garbage piled up, that peak would rise with the 200000 rounds.
    // On failure the ratio itself is the error value, which Run can print because lua_isstring
    // accepts numbers.
    EXPECT_EQ(Run(R"(
        collectgarbage()
        local live, most = collectgarbage("count"), 0
        for _ = 1, 200000 do
            CreateShape()
            most = math.max(most, collectgarbage("count"))
        end
        assert(most < 6 * live, most / live))"),
              "");
}
