/*
 * Runs short Lua expressions against the bound math types and functions, to pin down what scripts
 * may rely on. The fixture opens a Lua machine, binds the classes and functions to its main state
 * and then links them. Check wraps an expression in an assert, runs it and returns the error text,
 * which is empty if the claim holds. Two tests want that empty text for a list of claims, one
 * wants particular messages, and the last also listens for the error events sent while a script
 * fails.
 */
#include "Core/Event.h"
#include "Math/Mat3.h"
#include "Math/Math.h"
#include "Math/Transform.h"
#include "Math/Vectors/iVec3.h"
#include "Math/Vectors/iVec4.h"
#include "Scripting/Binding/LuaMachine.h"

#include <gtest/gtest.h>

using namespace Corvane;

namespace
{

// The test framework builds a new fixture for each test, so tests do not share a Lua state. The
// claims within one test do share it: a global set by one would be seen by the next, which is why
// the claims keep to locals.
class MathScript : public testing::Test
{
protected:
    MathScript()
    {
        // The entries must all have the same function type, or the braced list has no type that
        // the loop could deduce. LuaLink follows once everything is bound.
        for (const auto bind :
             { Aabb::BindClass,  dAabb::BindClass, dMat4::BindClass,  dQuat::BindClass,  dVec2::BindClass,
               dVec3::BindClass, dVec4::BindClass, iVec2::BindClass,  iVec3::BindClass,  iVec4::BindClass,
               Mat3::BindClass,  Mat4::BindClass,  Plane::BindClass,  Quat::BindClass,   Vec2::BindClass,
               Vec3::BindClass,  Vec4::BindClass,  dPlane::BindClass, BindMathFunctions, BindTransformFunctions })
            bind(L);
        LuaLink(L);
    }
    ~MathScript() override { machine->Close(); }

    /// Empty, or what went wrong. The claim may use near(a, b) for numbers and set(value, key, new), which returns the
    /// value.
    std::string Check(const std::string& claim)
    {
        // The claim becomes an argument of assert, so it has to be an expression; statements need
        // a function that is called on the spot. A claim that is false or nil raises the bare text
        // 'false', while a claim that fails to run gives its own message.
        const std::string script = "local function near(a, b) return math.abs(a - b) < 1e-5 end "
                                   "local function set(v, k, x) v[k] = x return v end "
                                   "assert(" +
                                   claim + ", 'false')";
        std::string error;
        // An error value need not be a string, and lua_tostring would give a null pointer for a
        // table; the fixed text stands in for it.
        if (luaL_dostring(L, script.c_str())) error = lua_isstring(L, -1) ? lua_tostring(L, -1) : "the script ended";
        // Drops the error value or leftover results, so the next claim starts with an empty stack.
        // This must follow the copy into the string above, as the text belongs to Lua.
        lua_settop(L, 0);
        return error;
    }

    // Declared before L, which is read from it. Both are set before the constructor's body binds
    // to L.
    std::shared_ptr<LuaMachine> machine = LuaMachine::Open();
    lua_State* L = machine->main;
};

}

// Writing a swizzle gives the values out in the order of its letters: 'zy' with (5, 6) puts 5 in z
// and 6 in y, so (1, 2, 3) becomes (1, 6, 5). In v.yzx = v the right side has to be read whole
// before the first write, or (3, 1, 2) would not come out.
TEST_F(MathScript, Values)
{
    // Some claims fix limits that are easy to change by accident. A plain number passes through
    // float on its way into a dVec3 product, so 0.1 turns into 0.10000000149011612, while
    // dVec3(0.1) keeps the double. A matrix index out of range reads as zeros and writes nothing,
    // unlike the vectors in IndexErrors. A cube of size 2 grows beyond 3 when carried between two
    // identity matrices, as that box is a loose one; with nil for both spaces the size stays.
    for (
        const char* claim : {
            // making values; the last number fills the rest
            "Vec3(2, 3) == Vec3(2, 3, 3) and Vec3(4) == Vec3(4, 4, 4) and Vec3(Vec2(1, 2)) == Vec3(1, 2, 0)",
            "Vec4(1, 2, 3) == Vec4(1, 2, 3, 3) and Vec4(1, 2) == Vec4(1, 2, 2, 2) and Vec4(Vec3(1, 2, 3)) == Vec4(1, "
            "2, 3, 0)",
            "Vec4(Vec2(1, 2)) == Vec4(1, 2, 0, 0) and Vec2(3) == Vec2(3, 3) and iVec2(3) == iVec2(3, 3)",
            "dVec2(1, 2).x == 1 and dVec2(1, 2).y == 2 and dVec2().x == 0 and dQuat(1, 2, 3, 4).w == 4",
            "dVec3(2, 3) == dVec3(2, 3, 3) and dVec3(set(dVec2.new(), 'x', 4)) == dVec3(4, 0, 0)",
            "iVec3(1.9, -1.9, 2.5) == iVec3(1, -1, 2) and iVec3(iVec2(4, 5)) == iVec3(4, 5, 0)",
            "Mat4() == Mat4(Vec4(1,0,0,0), Vec4(0,1,0,0), Vec4(0,0,1,0), Vec4(0,0,0,1)) and Mat4(1).t == Vec4(0)",
            "QuatClass.new() == Quat(0, 0, 0, 1) and near(Quat(Vec3(370, 0, 0)).x, Quat(Vec3(10, 0, 0)).x)",
            "Aabb(1, 1, 1, 0, 0, 0).max == Vec3(1) and Aabb(Vec3(1), Vec3(0)).max == Vec3(0) and Aabb().radius == 0",
            "Plane(Vec3(0, 5, 0), Vec3(0, 1, 0)).d == -5 and Plane(Vec3(0), Vec3(0, 0, 1), Vec3(1, 0, 0)).y == 1",
            // fields and their other names
            "Vec4(1, 2, 3, 4).a == 4 and Vec3(1, 2, 3).b == 3 and Vec2(1, 2).g == 2 and dVec3(1, 2, 3).r == 1",
            "iVec4(10, 20, 300, 200).width == 300 and set(iVec4(1, 2, 3, 4), 'height', 9).w == 9 and iVec2(1, 2).g == "
            "2",
            "set(Vec3(0), 'x', 0.1).x ~= 0.1 and set(dVec3(0), 'x', 0.1).x == 0.1",
            "(function() local m = Mat4() m.t.x = 5 return m.t.x == 5 end)()",
            "(function() local b = Aabb(0,0,0, 1,1,1) b.max.x = 3 b:Update() return b.size == Vec3(3, 1, 1) end)()",
            // swizzles
            "Vec3(1, 2, 3).zyx == Vec3(3, 2, 1) and Vec3(1, 2, 3).br == Vec2(3, 1) and dVec3(1, 2, 3).bgr == dVec3(3, "
            "2, 1)",
            "set(Vec3(1, 2, 3), 'zy', Vec2(5, 6)) == Vec3(1, 6, 5) and set(Vec2(0), 'gr', Vec2(1, 2)) == Vec2(2, 1)",
            "set(Vec4(1, 2, 3, 4), 'rgb', Vec3(7, 8, 9)) == Vec4(7, 8, 9, 4) and Vec4(1, 2, 3, 4).wx == nil",
            "set(iVec3(1, 2, 3), 'zx', iVec2(7, 8)) == iVec3(8, 2, 7) and iVec3(1, 2, 3).yzx == iVec3(2, 3, 1)",
            "(function() local v = Vec3(1, 2, 3) v.yzx = v return v == Vec3(3, 1, 2) end)()",
            // keys
            "Vec3(1, 2, 3)[0] == 1 and set(Vec4(0), 3, 5).w == 5 and set(iVec3(0, 0, 0), 2, 4).z == 4 and Vec2(1, "
            "2)[1] == 2",
            "Mat4()[3] == Vec4(0, 0, 0, 1) and Mat4()[7] == Vec4(0) and Mat4()[-1] == Vec4(0) and set(Mat4(), 4, 5) == "
            "Mat4()",
            "set(Mat4(), 3, 5).t == Vec4(5) and set(Mat3(), 2, 4).k == Vec3(4) and Mat3()[3] == Vec3(0)",
            "set(dMat4(), 3, 2).t == dVec4(2, 2, 2, 2) and dMat4()[5] == dVec4(0, 0, 0, 0)",
            // operators
            "Vec3(1, 2, 3) + 1 == Vec3(2, 3, 4) and Vec3(1, 2, 3) * Vec3(2) == Vec3(2, 4, 6) and -Vec2(1, 2) == "
            "Vec2(-1, -2)",
            "Vec3(1, 2, 3) % Vec3(4, 5, 6) == 32 and Vec4(8) / 4 == Vec4(2) and Vec2(8, 6) / Vec2(4, 3) == Vec2(2)",
            "(dVec3(1) * 0.1).x == 0.10000000149011612 and (dVec3(1) * dVec3(0.1)).x == 0.1",
            "iVec4(1, 2, 3, 4) + iVec4(10, 20, 30, 40) == iVec4(11, 22, 33, 44) and iVec2(5) - iVec2(7) == iVec2(-2)",
            "Quat(Vec3(0, 0, 90)) * QuatClass.new() == Quat(Vec3(0, 0, 90)) and Mat4() * Mat4() == Mat4()",
            "Vec3(1, 9, 9) < Vec3(2, 0, 0) and iVec2(1, 5) < iVec2(2, 0) and not (Vec4(1) < Vec4(1))",
            "Aabb(0,0,0, 5,5,5) < Aabb(1,-1,-1, 1,1,1) and Aabb(1,-1,-1, 1,1,1) < Aabb(0,0,0, 5,5,5)",
            // equal values are equal, but for types that compare by identity
            "Vec3(1) == Vec3(1) and Vec3(1) ~= Vec3(2) and dMat4() == dMat4() and dVec4(1, 2, 3, 4) == dVec4(1, 2, 3, "
            "4)",
            "dVec2.new() ~= dVec2.new() and Plane(0, 1, 0, 0) ~= Plane(0, 1, 0, 0) and Aabb() ~= Aabb()",
            "(function() local p = Plane(0, 1, 0, 0) return p == p end)()",
            // texts
            "tostring(Vec2(1)):find('^Vec2: 0x%x+$') and tostring(Aabb()):find('^Aabb: 0x%x+$') and "
            "tostring(dAabb()):find('^dAABB: ')",
            "tostring(dVec4(1, 2.5, 3, -4)) == '1, 2.5, 3, -4' and tostring(Mat3()) == '1, 0, 0, 0, 1, 0, 0, 0, 1'",
            "Vec3(1, 2, 3):debug().z == 3 and Mat4():debug()[0] == Vec4(1, 0, 0, 0) and Aabb():debug().size == Vec3(0)",
            // methods
            "Vec3(0, 0, 0):DistanceToPoint(Vec3(0, 3, 4)) == 5 and Vec3(1, 0, 0):Cross(Vec3(0, 1, 0)) == Vec3(0, 0, 1)",
            "near(Vec3(120, 1, 0.5):Rgb().g, 1) and Vec3(1, 0, 0):Hsl() == Vec3(0, 1, 0.5) and Vec3(1, -2, "
            "3):Inverse().y == 2",
            "Aabb(0,0,0, 1,1,1):IntersectsPoint(Vec3(1)) and not Aabb(0,0,0, 1,1,1):IntersectsPoint(Vec3(2), 0.5)",
            "Aabb(0,0,0, 1,1,1):IntersectsLine(Vec3(-1, .5, .5), Vec3(2, .5, .5)) and Aabb(0,0,0, "
            "1,1,1):IntersectsPlane(Plane(1, 0, 0, -.5)) == 1",
            "(function() local p = Plane(0, 0, 2, -4) p:Normalize() return p.z == 1 and p.d == -2 end)()",
            "QuatClass.new():Slerp(Quat(0, 0, 0, -1), 0.5) == QuatClass.new() and near(Quat(Vec3(0, 90, "
            "0)):ToEuler().y, 90)",
            // nil stands for the world
            "TransformPoint(Vec3(1, 2, 3), nil, nil) == Vec3(1, 2, 3) and TransformNormal(0, 0, 0, nil, nil) == "
            "Vec3(0)",
            "TransformPoint(0, 0, 0, Mat4(Vec4(1,0,0,0), Vec4(0,1,0,0), Vec4(0,0,1,0), Vec4(1,2,3,1)), Mat4()) == "
            "Vec3(1, 2, 3)",
            "TransformVector(1, 2, 3, nil, nil) == Vec3(1, 2, 3) and near(TransformRotation(Vec3(10, 20, 30), nil, "
            "nil).z, 30)",
            "TransformRotation(Quat(0, 0, 0, 1), nil, nil) == Quat(0, 0, 0, 1) and TransformPlane(0, 1, 0, 5, nil, "
            "nil).d == 5",
            "TransformAabb(Aabb(0,0,0, 1,2,3), nil, nil).size == Vec3(1, 2, 3) and TransformAabb(Aabb(0,0,0, 2,2,2), "
            "Mat4(), Mat4()).size.x > 3",
        })
        EXPECT_EQ(Check(claim), "") << claim;
}

// 16777217 is the first whole number that a float cannot hold, so those claims fail if Ceil or
// Floor takes its argument as a float. The seeded claim makes the same three draws twice, in the
// same order, and wants equal values.
TEST_F(MathScript, Functions)
{
    // Round takes halves away from zero: 2.5 to 3 and -2.5 to -3. Clamp with its limits swapped
    // gives the last one, so 5 between 10 and 0 is 0. Pow2 picks the nearest power and goes up on
    // a tie: 5 gives 4, while 6 is as far from 4 as from 8 and gives 8. MixAngle takes the short
    // way across the full circle, from 350 up by half of 20 to 360.
    for (const char* claim : {
             "Ceil(1.2) == 2 and Ceil(-1.2) == -1 and Floor(-1.2) == -2 and Round(2.5) == 3 and Round(-2.5) == -3",
             "Ceil(16777217) == 16777217 and Floor(16777217.5) == 16777217 and math.type(Round(1.5)) == 'integer'",
             "Clamp(5, 0, 10) == 5 and Clamp(5, 10, 0) == 0 and Min(1, 2) == 1 and Max(1, 2) == 2 and Sign(-0.5) == -1",
             "near(Sin(90), 1) and near(ATan(1, -1), 135) and near(ATan(1), 45) and near(ACos(0), 90) and "
             "near(Degrees(Radians(7)), 7)",
             "Mix(1, 3, 0.5) == 2 and Mix(Vec4(0), Vec4(2), 0.5) == Vec4(1) and Mix(dVec3(0), dVec3(2), 0.5) == "
             "dVec3(1)",
             "Mod(-90, 360) == 270 and Pow2(5) == 4 and Pow2(6) == 8 and Pow2(0) == 0",
             "near(CurveAngle(0, 90, 4), 22.5) and near(MixAngle(350, 10, 0.5), 360) and CurveValue(10, 0, 0.5) == 10",
             "(function() Seed(3) local a, b, c = Random(), Random(5), Random(2, 3) Seed(3) "
             "return a == Random() and b == Random(5) and c == Random(2, 3) and c >= 2 and c <= 3 and a <= 1 end)()",
         })
        EXPECT_EQ(Check(claim), "") << claim;
}

// The types differ in what they accept: Vec4(1, 2, 3) repeats its last number where dVec4(1, 2, 3)
// is refused, and iVec2(3) works where iVec3(5) does not. The transform functions take two
// matrices or two nils, but not the mixed pair tried here.
TEST_F(MathScript, Errors)
{
    const std::string nomatch = "no matching function call";
    // The message is searched for within the error text, since Lua may add more around it. An
    // expression that runs without an error gives an empty text or 'false' and so fails the test.
    for (const auto& [expression, message] : std::initializer_list<std::pair<const char*, std::string>>{
             { "1 + Vec3(1)", nomatch },
             { "Vec3(1) + Vec2(1)", nomatch },
             { "iVec2(1) + 1", nomatch },
             { "iVec3(5)", nomatch },
             { "Vec2()", nomatch },
             { "dVec4(1, 2, 3)", nomatch },
             { "dVec4(1, 2, 3, 'x')", "not a numeric type" },
             { "Quat()", nomatch },
             { "Quat(0, 0, 0, 1) * 2", nomatch },
             { "Mix(Vec2(1), Vec3(1), 0.5)", nomatch },
             { "TransformPoint(Vec3(1), Mat4(), nil)", nomatch },
             { "set(Vec3(1), 'w', 2)", "no such property" },
             { "set(Mat4(), 1, Vec4(1))", "not a numeric type" },
         })
        EXPECT_NE(Check(expression).find(message), std::string::npos) << expression << ": " << Check(expression);
}

TEST_F(MathScript, IndexErrors)
{
    // Derives from Object because a listener is handed its extra data as one.
    struct Messages : Object
    {
        std::vector<std::string> list;
    };
    const auto messages = std::make_shared<Messages>();
    const auto collect = [](const Event& event, std::shared_ptr<Object> extra)
    {
        // The cast is not checked at run time, so the listener must be registered with a Messages
        // object.
        std::static_pointer_cast<Messages>(extra)->list.push_back(event.text.ToUtf8());
        return true;
    };
    ListenEvent(EVENT_ERROR, nullptr, collect, messages);
    for (const char* expression :
         { "Vec3(1)[3]", "Vec3(1)[-1]", "Vec4(1)[4]", "set(Vec2(1), 2, 1)", "iVec3(1, 2, 3)[3]" })
    {
        // The list is shared by the whole loop. Clearing it lets each expression be held to
        // exactly one event, besides the error that ends its script.
        messages->list.clear();
        EXPECT_NE(Check(expression), "") << expression;
        EXPECT_EQ(messages->list, std::vector<std::string>{ "Index out of range." }) << expression;
    }
}
