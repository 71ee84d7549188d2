/*
 * Checks in rendered pictures that entity state reaches the screen: hiding, copying, layers, view
 * ranges, colour tweens and the display of colliders. SetUp builds three coloured boxes in Lua and
 * makes sure that they show. The tests then change the scene from Lua or C++ and look at the
 * picture again. The Lua global row keeps the boxes alive, so clearing it and collecting garbage
 * destroys them.
 */
#include "Entities/Pivot.h"
#include "Tests/Support/Stage.h"

using namespace Corvane;

namespace
{

/// Three unlit boxes on a pivot before the camera: red, green and blue from the left.
class Row : public Stage
{
protected:
    void SetUp() override
    {
        // A fatal failure in the base returns only from the base, so it has to be passed on here.
        ASSERT_NO_FATAL_FAILURE(Stage::SetUp());
        ASSERT_TRUE(Script(R"(
            local flat = CreateMaterial()
            flat:SetShaderFamily(LoadShaderFamily("Shaders/Unlit.fam"))
            row = CreatePivot(world)
            for i, color in ipairs({ Vec4(1, 0, 0, 1), Vec4(0, 1, 0, 1), Vec4(0, 0, 1, 1) }) do
                local box = CreateBox(world)
                box:SetMaterial(flat)
                box:SetColor(color)
                box:SetPosition(i * 2 - 4, 0, 0)
                box:SetParent(row)
            end
            row:SetPosition(0, 0, 5))"));
        ASSERT_TRUE(ShowsRow(red, green, blue));
    }

    testing::AssertionResult ShowsRow(const Vec3& left, const Vec3& middle, const Vec3& right)
    {
        for (const auto& [x, color] : { std::pair(108, left), { 160, middle }, { 212, right } })
            if (auto result = ShowsColor(x, 120, color); !result) return result;
        return testing::AssertionSuccess();
    }

    const Vec3 red{ 1, 0, 0 }, green{ 0, 1, 0 }, blue{ 0, 0, 1 }, black;
};

TEST_F(Row, ACopyHidesWhatItsSourceHidesAndAKidOutlivesItsParent)
{
    ASSERT_TRUE(Script(R"(
        row.kids[2]:SetHidden(true)
        copy = row:Copy()
        copy:Turn(0, 180, 0)
        row = nil collectgarbage())"));
    // Half a turn swaps the ends, and the copy of the hidden green box stays dark.
    EXPECT_TRUE(ShowsRow(blue, black, red));
    picture.Save("turned-copy");

    ASSERT_TRUE(Script("kid = copy.kids[1] copy = nil collectgarbage()"));
    // Lua's kids[1] is the red box, which the turn brought to the right. It must stay there when
    // its parent goes.
    EXPECT_TRUE(ShowsRow(black, black, red));
    EXPECT_GE(GetLuaGlobal<std::shared_ptr<Entity>>("kid")->GetInstanceID(), 0);
}

TEST_F(Row, LayersAndViewRangesReachThePicture)
{
    const auto row = GetLuaGlobal<std::shared_ptr<Entity>>("row");
    row->kids[0]->SetRenderLayers(2);
    row->kids[2]->SetViewRange(1);
    EXPECT_TRUE(ShowsRow(black, green, black));
    // Layers act as bits: 3 adds the one that 2 lacked for this camera.
    row->kids[0]->SetRenderLayers(3);
    row->kids[1]->Orphan();
    EXPECT_TRUE(ShowsRow(red, black, black));
}

TEST_F(Row, ATweenRunsWithTheFrames)
{
    ASSERT_TRUE(Script(R"(
        ends = 0
        local tween = CreateTween(row.kids[2], 200, TWEEN_COLOR, Vec4(1, 0, 0, 1))
        ListenEvent(EVENT_TWEENEND, tween, function(event) ends = ends + 1 return false end))"));
    EXPECT_TRUE(ShowsRow(red, red, blue));
    EXPECT_TRUE(RunUntil([&] { return world->tweens.empty(); }));
    EXPECT_EQ(GetLuaGlobal<int>("ends"), 1);
}

TEST_F(Row, CollidersShowOnceACameraAsks)
{
    ASSERT_TRUE(Script(R"(
        row:SetHidden(true)
        solid = CreatePivot(world)
        solid:SetCollider(CreateBoxCollider(2, 2, 2))
        solid:SetPosition(0, 0, 5)
        solid:SetRotation(20, 30, 0))"));
    const auto lit = [](const Picture& p) { return p.Average(0, 0, 320, 240).Length() > 0; };
    // Nothing may show before the camera asks, or the check after it would prove nothing.
    ASSERT_TRUE(Shows(std::not_fn(lit)));
    camera->SetDebugPhysicsMode(true);
    EXPECT_TRUE(Shows(lit));
    picture.Save("collider");
}

}
