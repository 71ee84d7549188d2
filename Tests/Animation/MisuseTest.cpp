/*
 * Fires random script calls, many with absurd arguments, at a crowd of twelve models spread over
 * two worlds, and accepts an error only when it is one of the known ones. The script defines the
 * globals Call and Frame, and C++ drives them in rounds of six calls and one frame. The crowd
 * starts as copies of one puppet, and hooks replace its members while animations play, so a round
 * changes what the next one works on.
 */
#include "Tests/Animation/Rig.h"
#include "Tests/Support/Stage.h"

#include <set>

using namespace Corvane;

namespace
{

using Misuse = Stage;

/// A skinned box with a chain of three bones and two animations, in no world.
std::shared_ptr<Model> CreatePuppet()
{
    const auto puppet = CreateBox(nullptr);
    const auto skeleton = CreateSkeleton(nullptr);
    std::shared_ptr<Bone> bone;
    // Each bone becomes the parent of the next one, and the first has none. Both sequences of a
    // bone are called walk, so their numbers tell them apart: 0 has two key frames, 1 has three.
    for (int id = 0; id < 3; id++)
    {
        bone = CreateBone(skeleton, bone, id);
        for (const int frames : { 2, 3 }) bone->AddAnimation(CreateRamp(u"walk", frames));
    }
    skeleton->SetBindPose();
    puppet->SetSkeleton(skeleton);
    puppet->GetMesh(0)->SetSkinned(true);
    return puppet;
}

/// A puppet lives for a few frames only, and a slow renderer would report it when it is gone.
void AnimateAll(World& world)
{
    std::set<std::shared_ptr<Animation::AnimSkeleton>> skeletons; // models may share one
    for (const auto& entity : world.GetEntities())
        if (const auto model = std::dynamic_pointer_cast<Model>(entity); model && model->skeleton)
            skeletons.insert(model->skeleton->animskeleton);
    world.SetAnimatedSkeletons({ skeletons.begin(), skeletons.end() });
}

}

TEST_F(Misuse, AnyCallsInAnyOrderWhileTwoWorldsAreAnimated)
{
    SetLuaGlobal("puppet", CreatePuppet());
    ASSERT_TRUE(Script(R"(
        math.randomseed(3)
        local function Any(list) return list[math.random(#list)] end
        local function N() return math.random(12) > 1 and math.random(-2, 2) or Any{ 0 / 0, 1 / 0, -1e30, 1e-30 } end
        local function I() return math.random(12) > 1 and math.random(0, 3) or Any{ -1, 300, 2 ^ 31 - 1, 1 - 2 ^ 31 } end
        local function B() return math.random(2) == 1 end
        local other, eye, crowd = nil, nil, {}
        local function Renew(i)
            crowd[i] = Model(puppet:Copy(B() and world or other))
            crowd[i]:SetPosition(0, 0, 6)
            crowd[i]:Animate(0, 1, 0)
            crowd[i].skeleton:AddHook(1, 0, function() heard = (heard or 0) + 1 end)
        end
        local function NewWorld() other = CreateWorld() eye = CreateCamera(other) end
        local function Skeleton(m) return m.skeleton or SkeletonClass.new() end
        local function Bone(m) return Skeleton(m):GetBone(math.random(3)) or puppet.skeleton.root end
        local function Mesh(m) return m:CountMeshes() > 0 and m:GetMesh(math.random(m:CountMeshes())) or MeshClass.new() end
        local calls = {
            function(m) m:Animate(I(), N(), I(), I(), I(), I()) end,
            function(m) m:StopAnimation(I()) end,
            function(m) m.skeleton = Any{ Any(crowd).skeleton or m, SkeletonClass.new(), m } end,
            function(m) Skeleton(m):AddHook(I(), I(), function() Renew(math.random(#crowd)) collectgarbage() end, m) end,
            function(m) Any(Bone(m).debug.animations).keyframes = Any{ {}, { KeyFrame.new(), KeyFrame.new() } } end,
            function(m) Any(Bone(m).debug.animations).speed = N() end,
            function(m) Bone(m):SetPosition(N(), N(), N(), B()) end,
            function(m) Bone(m):Turn(N(), N(), N(), B()) Bone(m):SetScale(N()) end,
            function(m) Bone(m):AlignToVector(N(), N(), N(), I(), N(), N()) end,
            function(m) Any(crowd):Attach(m, Bone(m)) end,
            function(m) m:AddMesh(Mesh(Any(crowd)), I()) m:AddMesh(I(), I()) end,
            function(m) for _ = 1, 3 do Mesh(m):AddVertex(N(), N(), N()) end m:UpdateBounds() end,
            function(m) Mesh(m):AddPrimitive(I(), I(), I()) end,
            function(m) Mesh(m):SetPrimitiveVertex(I(), I(), I()) end,
            function(m) Mesh(m):Scale(N(), N(), N()) Mesh(m):UpdateNormals() Mesh(m):Recenter(B(), B(), B()) end,
            function(m) m:SetLodDistance(N(), N(), N()) m:AddLod() end,
            function(m) m:SetPickMode(PICK_MESH) world:Pick(Vec3(N(), N(), 0), Vec3(0, 0, 9), N(), B()) end,
            function(m) if m.world then Any(crowd):Copy(m.world):SetParent(m) end m:Collapse() end,
            function(m) m:Clear() end,
            function() crowd[math.random(#crowd)] = Any{ CreateBox, CreateCone, CreateSphere }(world, N()) end,
            function() if math.random(8) == 1 then NewWorld() end collectgarbage() end,
        }
        NewWorld()
        for i = 1, 12 do Renew(i) end
        function Call() Any(calls)(Any(crowd)) end
        function Frame()
            Renew(math.random(#crowd))
            other:Update() other:Render(framebuffer)
        end)"));
    const auto round = [&]
    {
        for (int call = 0; call < 6; call++)
        {
            // Cleared before each call, so that the error of an earlier call can't excuse this
            // one.
            log.Clear();
            EXPECT_TRUE(RunLua("Call()") || log.Count("out of range") + log.Count("primtive") > 0)
                << testing::PrintToString(log.GetLines());
        }
        EXPECT_TRUE(RunLua("Frame()"));
        // Comes after Frame, whose Renew may have put a new model into this world.
        AnimateAll(*world);
    };
    expectserrors = true;
    int rounds = 0;
    // The comma runs a round first. `heard` is nil until a hook has fired, and the && reads it
    // only from round 150 on, after 900 calls.
    EXPECT_TRUE(RunUntil([&] { return round(), ++rounds >= 150 && GetLuaGlobal<int>("heard") > 20; }));
    log.Clear();
}
