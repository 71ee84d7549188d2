/*
 * Checks that the shadow maps a directional light keeps from frame to frame still match the scene.
 * The first test makes one change after another and compares the settled picture with one drawn
 * after the maps were dropped, and at intervals with that of a copied world. The others look at
 * single frames in motion, where a shadow must not trail what casts it, come or go by halves,
 * stain a lit face or end inside the view. The settled checks read the fixture's picture, so
 * Settle has to run between a change and its comparison.
 */
#include "Entities/Lights/DirectionalLight.h"
#include "Terrain/MeshLayer.h"
#include "Terrain/Terrain.h"
#include "Tests/Renderer/Props.h"
#include "Tests/Shading/Studio.h"
#include "Tests/World/Dancer.h"

#include <future>
#include <random>

namespace Corvane::Shading
{

/// A sun keeps its shadows until something tells it otherwise. Here many things change that cast them.
class SunShadows : public Studio
{
protected:
    // The base class and the member initialisers have run by now, so wall, camera and sun exist.
    // The wall is hidden because these tests bring their own scenes. Tests that need another view,
    // sun angle or cascade distance override these values afterwards.
    SunShadows()
    {
        wall->SetHidden(true);
        camera->SetPosition(0, 7, -6);
        camera->SetRotation(40, 0, 0);
        sun->SetRotation(50, 35, 0);
        sun->SetShadowmapSize(256);
        sun->SetShadowCascadeDistance(6);
    }

    // The upper end is excluded: Random(0.5f, 2.0f) gives 0.5 up to just under 2. The draws here
    // and below advance one seeded generator, so adding or moving a call shifts the choices that
    // follow it.
    float Random(float least, float most) { return std::uniform_real_distribution<float>(least, most)(random); }
    // The integer distribution includes both ends, hence count - 1: Random(8) gives 0 to 7. count
    // must be at least 1.
    int Random(int count) { return std::uniform_int_distribution(0, count - 1)(random); }
    bool Chance() { return Random(2) == 0; }
    // Braces evaluate the three draws from left to right. Arguments in parentheses have no fixed
    // order, and a seed would then not give the same place everywhere.
    Vec3 Place() { return { Random(-6.0f, 6.0f), Random(0.5f, 3.0f), Random(-4.0f, 14.0f) }; }

    /// Until all that has been said is in the shadows, were they ever so lazy.
    void Settle()
    {
        // Waits until the renderer's count of list requests has grown by this many, so a count of
        // 10 must reach 14. The captures that follow leave the settled scene in picture, which the
        // callers compare. A failed assertion in here ends Settle but not the test that called it.
        constexpr int LISTS = 4;
        uint64_t first = 0, last = 0;
        const auto& renderer = GameEngine::Get()->renderingmanager;
        ASSERT_TRUE(OnRenderingThread(*this, [&] { first = renderer->CountListRequests(); }));
        do ASSERT_TRUE(OnRenderingThread(*this, [&] { last = renderer->CountListRequests(); }));
        while (last < first + LISTS);
        for (int frame = 0; frame < 3; frame++) Capture(); // far cascades take turns
    }

    /// Keeps this thread busy, as a long update does, while the others go through more lists than a shadow follows.
    static void Dawdle()
    {
        // Twice what Settle waits for. The end is fixed once, when the loop starts. Each count
        // blocks on the future until the rendering thread has answered, which is why the lambda
        // may refer to the local promise.
        constexpr int LISTS = 8;
        const auto& renderer = GameEngine::Get()->renderingmanager;
        const auto count = [&]
        {
            std::promise<uint64_t> lists;
            renderer->SubmitAlone([&] { lists.set_value(renderer->CountListRequests()); });
            return lists.get_future().get();
        };
        for (const uint64_t end = count() + LISTS; count() < end;) continue;
    }

    /// Whether the picture stays when all lights get new shadow maps.
    testing::AssertionResult IsFresh()
    {
        // Leaves the picture with the new maps in picture, where IsAsBuiltAnew and the next step
        // of the long test pick it up.
        Settle();
        const Picture kept = picture;
        // Off and on again makes a light give up the maps it has. Lights without shadows are
        // passed over, because the two calls would leave theirs switched on and change the scene
        // under test.
        for (const auto& light : world->lights.Lock())
            if (light->GetShadows()) light->SetShadows(false), light->SetShadows(true);
        Settle();
        const int count = CountDifferences(kept, picture, 0.01f);
        if (count == 0) return testing::AssertionSuccess();
        kept.Save("failed-sun-kept");
        picture.Save("failed-sun-fresh");
        return testing::AssertionFailure() << count << " pixels are stale.";
    }

    /// Whether a world that is made of copies gives the same picture.
    testing::AssertionResult IsAsBuiltAnew()
    {
        // Expects a settled picture of the present world, as IsFresh leaves it. The world is
        // exchanged before the camera, since the camera's copy must go into the new one. The sun
        // needs no line of its own because it is in kept.
        const Picture grown = picture;
        const auto oldworld = std::exchange(world, CreateWorld());
        const auto oldcamera = std::exchange(camera, std::static_pointer_cast<Camera>(camera->Copy(world)));
        camera->SetViewport(SMALL_VIEW);
        world->SetAmbientLight(oldworld->GetAmbientLight());
        world->SetTessellation(oldworld->GetTessellation());
        std::vector<std::shared_ptr<Entity>> copies;
        // An entity with a parent is left to the copy of that parent; copying it here as well
        // would put it into the new world twice.
        for (const auto& entity : kept)
            if (!entity->parent) copies.push_back(entity->Copy(world));
        Settle();
        const int count = CountDifferences(grown, picture, 0.02f);
        if (count > 0) grown.Save("failed-grown"), picture.Save("failed-built-anew");
        // Both come back before either return, so the test goes on with the world it has been
        // changing. picture still shows the copied world.
        world = oldworld;
        camera = oldcamera;
        if (count == 0) return testing::AssertionSuccess();
        return testing::AssertionFailure() << count << " pixels differ from those of a new world.";
    }

    /// At a floor, on which the sun's shadows fall away from what casts them.
    void LookDown()
    {
        // The camera looks straight down from 6 above the floor, whose top is at y = 0. With the
        // sun at 45 degrees a shadow lands as far along z as its caster is high: from a height of
        // 1.5 at z = -0.5 it falls on z = 1, clear of the caster.
        camera->SetPosition(0, 6, 0);
        camera->SetRotation(90, 0, 0);
        sun->SetRotation(45, 0, 0);
        Keep(CreateBox(world, 20, 1, 20), Vec3(0, -0.5f, 0));
    }

    static bool IsRed(const Vec3& color) { return color.x > 0.5f && color.y < 0.1f; }
    // Looks at red alone, so pure green or blue would count as dark too. The scenes that use it
    // have to be free of such colours.
    static bool IsDark(const Vec3& color) { return color.x < 0.1f; }

    /// Of such pixels, to the right of the picture's.
    static float FindMiddle(const Picture& shown, bool (*matches)(const Vec3& color))
    {
        // The mean distance in pixels from the middle column: in a picture 320 wide, matches at x
        // = 100 and x = 110 give (-60 - 50) / 2 = -55. Without any match the result is 0, the same
        // as for something in the middle, so callers must make sure that there is a match.
        float sum = 0;
        int count = 0;
        for (int y = 0; y < shown.GetSize().y; y++)
            for (int x = 0; x < shown.GetSize().x; x++)
                if (matches(shown.At(x, y))) sum += static_cast<float>(x - shown.GetSize().x / 2), count++;
        return sum / static_cast<float>(std::max(count, 1));
    }

    static constexpr iVec4 SMALL_VIEW{ 0, 0, 160, 120 }; // for thousands of frames, on drivers that shade slowly

    // Set up after the base class, whose world and kept it uses, and before the constructor's
    // body, which turns it.
    const std::shared_ptr<DirectionalLight> sun = Keep(CreateDirectionalLight(world), Vec3());
    std::mt19937 random{ 1 };
};

// Each change in the table is made once in order, then 15 more are drawn at random, so that
// changes also meet in other orders. After each one the shadows must equal new ones.
TEST_F(SunShadows, AreAsIfDrawnAnewWhateverChanges)
{
    camera->SetViewport(SMALL_VIEW);
    const auto land = Keep(CreateTerrain(world, 64, 64), Vec3());
    land->AddLayer(paint);
    const auto leaf = CreateMaterial(), scales = CreateMaterial();
    const auto makemask = [&]
    {
        // Sixteen texels make a 4 x 4 mask. Each gets one number in all four channels, so it does
        // not matter which of them the opacity is read from.
        std::vector<Vec4> texels(16);
        for (Vec4& texel : texels) texel = Vec4(Random(0.0f, 1.0f));
        return MakeTexture(texels);
    };
    leaf->SetTexture(makemask(), SLOT_OPACITY);
    leaf->SetAlphaMask(true);
    leaf->SetBackFaceCullMode(false);
    scales->SetTexture(MakeTexture({ Opaque(WHITE) }), SLOT_DISPLACEMENT);
    scales->SetTessellation(true);
    scales->SetDisplacement(0.3f, 0);
    const auto bush = CreateCone(nullptr, 0.4f, 2);
    // A material that nothing else here uses, so that the change of the bush's shadow leaves the
    // boxes alone.
    bush->SetMaterial(CreateMaterial());
    const auto bushes = land->AddMeshLayer(bush, 8);
    bushes->SetSeed(1);

    // The remainder of i / 4 chooses the kind: 0 is a plain box, 1 a masked one, 2 a displaced
    // one, and 3 has a cone as a further level of detail. Twelve boxes give three of each.
    std::vector<std::shared_ptr<Model>> things;
    for (int i = 0; i < 12; i++)
    {
        const auto thing = CreateBox(world, 0.8f);
        if (i % 4 == 1) thing->SetMaterial(leaf);
        if (i % 4 == 2) thing->SetMaterial(scales);
        if (i % 4 == 3) thing->AddMesh(CreateCone(nullptr, 0.6f, 2)->GetMesh(0), thing->AddLod());
        things.push_back(Keep(thing, Place()));
    }
    for (int i = 0; i < 4; i++) things[i]->Staticize();      // one of each kind
    for (const LightType type : { LIGHT_SPOT, LIGHT_POINT }) // which keep the shadows of those apart
    {
        const auto lamp = Keep(CreateLight(world, type), Vec3(type == LIGHT_SPOT ? -3 : 3, 6, 4));
        lamp->SetRotation(90, 0, 0);
        lamp->SetRange(0.1f, 20);
        lamp->SetColor(0.7f);
        lamp->Staticize();
    }
    sun->SetColor(0.5f);
    const Dancer dancer(world);
    things.push_back(Keep(dancer.model, Vec3(0, 1, 3)));
    // Draws anew at each call. A change that reads a value and writes it back must therefore hold
    // on to one result, or it would read from one thing and write to another.
    const auto any = [&]() -> Model& { return *things[Random(std::ssize(things))]; };

    const std::pair<const char*, std::function<void()>> changes[] = {
        { "position", [&] { any().SetPosition(Place()); } },
        { "step", [&] { any().Move(0.1f, 0, 0); } },
        { "rotation", [&] { any().SetRotation(Random(0.0f, 90.0f), Random(0.0f, 90.0f), 0); } },
        { "scale", [&] { any().SetScale(Random(0.5f, 2.0f)); } },
        { "hidden",
          [&]
          {
              Model& thing = any();
              thing.SetHidden(!thing.GetHidden());
          } },
        { "shadows",
          [&]
          {
              Model& thing = any();
              thing.SetShadows(!thing.GetShadows());
          } },
        { "layers", [&] { any().SetRenderLayers(Chance() ? 1 : 3); } },
        { "no layer", [&] { any().SetRenderLayers(Chance() ? 1 : 0); } },
        { "view range", [&] { any().SetViewRange(Chance() ? 0 : Random(5.0f, 15.0f)); } },
        { "detail", [&] { any().SetLodDistance(Random(2.0f, 15.0f), 50, 60); } },
        { "entity's alpha", [&] { any().SetColor(1, 1, 1, Random(0.0f, 1.0f)); } },
        { "texture offset", [&] { any().SetTextureOffset(Vec2(Random(0.0f, 1.0f), 0)); } },
        { "texture scale", [&] { any().SetTextureScale(Vec2(Random(0.5f, 3.0f))); } },
        { "material of an entity", [&] { any().SetMaterial(Chance() ? leaf : scales); } },
        { "parent",
          [&]
          {
              Model &kid = any(), &parent = any();
              // Joins two things only if they differ, neither has a parent and the kid has no
              // kids; otherwise the kid is set free. So the tree stays one level deep and cannot
              // form a ring.
              kid.SetParent(&kid == &parent || kid.parent || parent.parent || !kid.kids.empty()
                                ? nullptr
                                : std::static_pointer_cast<Entity>(parent.Self()),
                            Chance());
          } },
        { "static", [&] { any().Staticize(false); } },
        { "vertex",
          [&]
          {
              // Held by reference so that the position is read from and written to the same mesh.
              Mesh& mesh = *any().GetMesh(0);
              mesh.SetVertexPosition(0, mesh.GetVertexPosition(0) * Random(0.5f, 1.5f));
          } },
        { "mesh", [&] { any().AddMesh(CreateCone(nullptr, 0.3f, Random(1.0f, 3.0f))->GetMesh(0)); } },
        { "mesh's layers", [&] { any().GetMesh(0)->SetRenderLayers(Chance() ? 1 : 0); } },
        { "bone", [&] { dancer.bone->SetPosition(Random(-1.0f, 1.0f), 0, 0); } },
        { "copy",
          [&]
          {
              things.push_back(std::static_pointer_cast<Model>(any().Instantiate(world)));
              things.back()->SetPosition(Place());
          } },
        { "end",
          [&]
          {
              auto& last = things.back();
              // The dancer comes right after the twelve boxes, so nothing ends while it is last.
              // last refers into things, which is why kept is searched before pop_back.
              if (things.size() > 8 && last != dancer.model)
                  std::erase(kept, std::shared_ptr<Entity>(last)), things.pop_back();
          } },

        { "cutoff", [&] { leaf->SetAlphaCutoff(Random(0.1f, 0.9f)); } },
        { "material's alpha", [&] { leaf->SetColor(1, 1, 1, Random(0.3f, 1.0f)); } },
        { "mask", [&] { leaf->SetTexture(makemask(), SLOT_OPACITY); } },
        { "masked", [&] { leaf->SetAlphaMask(Chance()); } },
        { "transparent", [&] { leaf->SetTransparent(Chance()); } },
        { "material's shadow", [&] { leaf->SetShadow(Chance()); } },
        { "relief", [&] { scales->SetDisplacement(Random(0.0f, 0.5f), 0); } },
        { "tessellation", [&] { camera->SetTessellation(Random(2)); } },
        { "world's tessellation", [&] { camera->SetTessellation(NAN), world->SetTessellation(Random(2)); } },

        { "hill",
          [&]
          {
              for (int i = 0; i < 8; i++) land->SetHeight(28 + i, 34 + Random(8), Random(0.0f, 2.0f));
          } },
        { "hole", [&] { land->SetTileHidden(28 + Random(8), 32 + Random(8), Chance()); } },
        { "bushes", [&] { bushes->Fill(); } },
        { "bush's material", [&] { bush->GetMaterial()->SetShadow(!bush->GetMaterial()->GetShadow()); } },
        { "no bushes", [&] { bushes->Clear(); } },

        { "camera", [&] { camera->SetPosition(Random(-2.0f, 2.0f), Random(4.0f, 9.0f), -6); } },
        { "orbit", [&] { camera->SetRotation(Random(30.0f, 50.0f), Random(-20.0f, 20.0f), 0); } },
        { "zoom", [&] { camera->SetZoom(Random(0.8f, 1.5f)); } },
        { "sun", [&] { sun->SetRotation(Random(40.0f, 70.0f), Random(0.0f, 90.0f), 0); } },
        { "reach", [&] { sun->SetShadowCascadeDistance(Random(4.0f, 10.0f)); } },
        { "map size", [&] { sun->SetShadowmapSize(Chance() ? 128 : 256); } },
        { "sun's shadows", [&] { sun->SetShadows(Chance()); } },
        { "sun's layers", [&] { sun->SetRenderLayers(Chance() ? 1 : 3); } },
    };
    const int count = std::ssize(changes);
    int seen = 0;
    std::string story;
    for (int step = 0; step < count + 15; step++)
    {
        // The first round goes through the table in order, which makes sure that no change is left
        // out. After it the index is random.
        const auto& [name, change] = changes[step < count ? step : Random(count)];
        story += std::string(story.empty() ? "" : ", ") + name;
        // Still empty in the first step, as nothing has been captured yet. The count of seen
        // changes below tests for that.
        const Picture before = picture;
        // Done before the change, so that bushes which this very step plants are still there when
        // it is checked.
        if (step >= count) bushes->Clear(); // a sun never rests over them
        change();
        ASSERT_TRUE(IsFresh()) << story;
        // Comparing with a copied world costs another settling, so it happens at steps 0, 8, 16
        // and so on. It must follow IsFresh, whose picture it takes over.
        ASSERT_TRUE(step % 8 != 0 || IsAsBuiltAnew()) << story;
        seen += before && CountDifferences(before, picture, 0.01f) > 0;
    }
    // A change that nobody can see proves nothing. More than a third of the table's length must
    // have altered the picture, or the scene has become too dull for this test.
    EXPECT_GT(seen, count / 3);
    picture.Save("shading-sun-shadows");
}

TEST_F(SunShadows, LieBeneathWhatSetsOffInEveryFrame)
{
    LookDown();
    const auto thing = Keep(CreateBox(world, 0.5f), Vec3(-2, 1.5f, -0.5f));
    thing->SetMaterial(CreateUnlitMaterial(RED));
    Settle();
    // Pixel offsets of the box and its shadow at rest. The box's middle is 4.5 below the camera
    // and the floor 6, so the shadow's offset is roughly 4.5 / 6 = 0.75 of the box's, and this
    // ratio holds wherever the box goes at that height.
    const float first = FindMiddle(picture, IsRed), shade = FindMiddle(picture, IsDark);
    // Also rules out the 0 that FindMiddle gives when it finds no shadow.
    ASSERT_LT(shade, -20);
    for (int n = 0; n < 5; n++)
    {
        Settle();
        thing->Move(0.7f, 0, 0); // once, out of a rest
        // Offsets grow in proportion to x: after the first move x is -1.3, so the box is due at
        // 0.65 of its first offset. Watching ends once it is within 2 pixels of that.
        const float goal = (thing->GetPosition().x / -2) * first;
        const auto frames = Watch([&](const Picture& shown) { return std::abs(FindMiddle(shown, IsRed) - goal) < 2; });
        for (const Picture& frame : frames)
            ASSERT_NEAR(FindMiddle(frame, IsDark), (FindMiddle(frame, IsRed)) * shade / first, 3) << n;
    }
}

TEST_F(SunShadows, ComeAndGoWithWhatCastsThem)
{
    Keep(CreateBox(world, 60, 1, 400), Vec3(0, -0.5f, 180));
    sun->SetShadowCascadeDistance(3);
    std::shared_ptr<Entity> far;
    // Not handed to Keep, because the change that drops the box relies on far being its last
    // owner. The lambdas capture far by reference and so act on whichever box was made last.
    const auto make = [&] { (far = CreateBox(world, 2))->SetPosition(0, 2, 9); };
    make();
    const std::tuple<const char*, std::function<void()>, std::function<void()>> changes[] = {
        { "hidden", [&] { far->SetHidden(true); }, [&] { far->SetHidden(false); } },
        { "no shadow", [&] { far->SetShadows(false); }, [&] { far->SetShadows(true); } },
        { "dropped", [&] { far = nullptr; }, make },
    };
    for (const auto& [name, go, come] : changes)
    {
        Settle();
        const Picture with = picture;
        go();
        Settle();
        const Picture without = picture;
        ASSERT_GT(CountDifferences(with, without, 0.1f), 100);
        // The box is gone at this point, so even rounds bring it back and odd ones take it away.
        // The sixth takes it away again, hence the last call of come before the next change.
        for (int n = 0; n < 6; n++)
        {
            const bool comes = n % 2 == 0;
            (comes ? come : go)();
            const auto is = [](const Picture& a, const Picture& b) { return CountDifferences(a, b, 0.1f) == 0; };
            const auto frames = Watch([&](const Picture& shown) { return is(shown, comes ? with : without); });
            // A frame may still show the old state, but never a mixture, such as a box that is
            // back without its shadow.
            for (const Picture& frame : frames) EXPECT_TRUE(is(frame, with) || is(frame, without)) << name << n;
            Settle();
        }
        come();
    }
}

// Camera and boxes advance together over an even floor, so each picture should look like the one
// at rest. Any difference comes from shadows that lag behind.
TEST_F(SunShadows, KeepUpWithWhatDrivesAheadOfTheCamera)
{
    Keep(CreateBox(world, 60, 1, 400), Vec3(0, -0.5f, 180));
    const auto near = Keep(CreateBox(world, 0.5f), Vec3(-1, 1, -2)), far = Keep(CreateBox(world), Vec3(0, 1, 9));
    sun->SetShadowCascadeDistance(3);
    Settle();
    const Picture rest = picture;
    ASSERT_TRUE(rest);
    // Distance per frame and frames per step: 0.4 at once, or four times 0.04. In the second case
    // the first three frames are rendered without being captured.
    for (const auto& [way, frames] : { std::pair(0.4f, 1), { 0.04f, 4 } }) // the second on a slow machine
        for (int step = 0; step < 40; step++)
        {
            if (step % 8 == 7) Dawdle();
            for (int frame = 0; frame < frames; frame++)
            {
                for (const auto& moving : std::vector<std::shared_ptr<Entity>>{ near, far, camera })
                    moving->Translate(0, 0, way, true);
                if (frame + 1 < frames) world->Render(framebuffer);
            }
            const int count = CountDifferences(rest, Capture(), 0.1f);
            if (step <= 2) continue; // a far shadow sets off with the next list
            EXPECT_LT(count, 40) << way << ", " << step;
        }
}

// The sun shines on the side of the board that faces the camera, so dark patches there are the
// board's own outdated shadow.
TEST_F(SunShadows, LeaveTheLitFaceOfWhatTurnsAboutItsMiddle)
{
    const auto board = Keep(CreateBox(world, 10, 4, 0.3f), Vec3(0, 7, 5));
    board->SetColor(1, 0, 0);
    camera->SetRotation(0, 0, 0);
    camera->SetViewport(SMALL_VIEW);
    sun->SetShadowCascadeDistance(3); // it lies in one that is not the finest
    world->SetAmbientLight(0.1f, 0.1f, 0.1f);
    const auto isboard = [](const Vec3& color) { return color.x > color.z + 0.1f; };
    // Ambient light of 0.1 is about 0.35 once encoded with a gamma of 2.2. A shaded part thus
    // still counts as board, yet lies below 0.6.
    const auto isshaded = [&](const Vec3& color) { return isboard(color) && color.x < 0.6f; };
    Settle();
    int step = 0;
    const std::vector<Picture> frames = Watch(
        [&](const Picture&)
        {
            // The angle swings between -30 and 30 degrees and starts at 0. It changes with every
            // call, so the shadow map gets no rest during the 60 steps.
            board->SetRotation(0, 30 * std::sin(step * 0.15f), 0);
            return ++step == 60;
        });
    for (const Picture& frame : frames)
    {
        // At a distance of about 11 the board covers some 55 x 22 pixels of the small view, around
        // 1200. The lower bound keeps the share below from being taken of next to nothing.
        ASSERT_GT(frame.Count(isboard), 500);
        EXPECT_LT(frame.Count(isshaded), 0.05f * frame.Count(isboard)) << &frame - frames.data();
    }
}

/// The vertices of its meshes sway to and fro.
static std::shared_ptr<ShaderFamily> MakeSwayingFamily()
{
    const auto read = [](const WString& name)
    {
        std::ifstream file(FindEngineFile(name).ToUtf8());
        return std::string(std::istreambuf_iterator<char>(file), {});
    };
    const auto replace = [](std::string text, const std::string& from, const std::string& to)
    {
        // Goes on behind the inserted text. The new text for the position contains the old one, so
        // searching it again would never end.
        for (size_t at = 0; (at = text.find(from, at)) != std::string::npos; at += to.size())
            text.replace(at, from.size(), to);
        return text;
    };
    const std::string place = "NODE(node).position;", include = "#include \"../Include/Vertex.glsl\"\n";
    // The include's path is relative to the engine's shader folder and would not hold for a copy
    // in the working directory. Each temporary stream closes its file at the end of its statement,
    // so both are complete when the family is loaded.
    std::ofstream("sway.vert") << replace(
        replace(read(u"Shaders/Surface/Static.vert"), include, Include("Vertex.glsl")), place,
        "vec3(2.0 * sin(GetSeconds() * 2.0), 0.0, 0.0) + " + place);
    std::ofstream("sway.fam") << replace(read(u"Shaders/PBR.fam"), "Shaders/Surface/Static.vert", "sway.vert");
    return LoadShaderFamily(u"sway.fam");
}

// After Settle nothing is told to the engine any more; time alone shifts the vertices of one box
// and the mask of the other. A sun that waits for a change to be announced would keep the old
// shadow.
TEST_F(SunShadows, MoveWithWhatTheClockAloneMoves)
{
    LookDown();
    const auto sway = CreateMaterial(), scroll = CreateMaterial();
    sway->SetShaderFamily(MakeSwayingFamily());
    // Opaque on the left and clear on the right, so scrolling sideways moves the edge of the
    // shadow.
    scroll->SetTexture(MakeTexture({ Opaque(WHITE), Vec4(), Opaque(WHITE), Vec4() }), SLOT_OPACITY);
    scroll->SetAlphaMask(true);
    scroll->SetTextureScrollSpeed(0.2f, 0, 0);
    for (const auto& material : { sway, scroll })
    {
        const auto thing = Keep(CreateBox(world, 2, 0.1f, 1), Vec3(0, 2.5f, -1.5f));
        thing->SetMaterial(material);
        for (int n = 0; n < 3; n++)
        {
            Settle();
            const Picture before = picture;
            const auto hasmoved = [&](const Picture& shown)
            {
                int count = 0;
                // The boxes are at z = -1.5 and 2.5 high, which puts their shadows near z = 1, in
                // the upper half of the picture.
                for (int y = 0; y < shown.GetSize().y / 2; y++) // the things themselves are below
                    for (int x = 0; x < shown.GetSize().x; x++)
                        count += IsDark(shown.At(x, y)) != IsDark(before.At(x, y));
                return count > 100;
            };
            EXPECT_TRUE(Shows(hasmoved));
        }
        // kept still owns it, and its moving shadow would otherwise count for the next material.
        thing->SetHidden(true);
    }
}

TEST_F(SunShadows, ReachAsFarAsAFastCameraSees)
{
    constexpr float STEP = 2.5f, TILE = 4;
    constexpr int STEPS = 60;
    // A roof at a height of 9 with the sun straight above. The tiles overlap by 0.1 so that no
    // light falls through the seams, and the roof extends 60 beyond both ends of the camera's way
    // of 150.
    for (float x = -60; x < STEP * STEPS + 60; x += TILE)
        for (float z = -20; z < 60; z += TILE) Keep(CreateBox(world, TILE + 0.1f, 0.2f, TILE + 0.1f), Vec3(x, 9, z));
    Keep(CreateBox(world, 1000, 1, 100), Vec3(0, -0.5f, 0));
    // Under the roof. The upper edge of the view points 55 - 45 = 10 degrees below the horizon and
    // meets the floor about 6 / tan(10°) = 34 ahead, where there is still floor and roof.
    camera->SetPosition(0, 6, 0);
    camera->SetRotation(55, 0, 0);
    sun->SetRotation(90, 0, 0);
    const auto isdark = [](const Picture& shown)
    { return shown.Count(IsDark) == shown.GetSize().x * shown.GetSize().y; };
    ASSERT_TRUE(Shows(isdark));
    int step = 0;
    std::shared_ptr<Pixmap> last;
    const std::vector<Picture> frames = Watch(
        [&](const Picture& shown)
        {
            // The same picture may be handed over more than once. The camera moves on only with a
            // new one, so the 60 steps belong to 60 different pictures.
            if (std::exchange(last, shown.pixmap) == shown.pixmap) return false;
            camera->Move(STEP, 0, 0);
            return ++step == STEPS;
        });
    EXPECT_EQ(std::ranges::count_if(frames, isdark), std::ssize(frames));
}

}
