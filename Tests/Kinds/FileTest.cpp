/*
 * Checks that the entities of a map survive being saved as JSON and read back, and that odd or
 * damaged input is dropped or refused as expected. The fixture's Save and Load form the path: an
 * entity writes itself under a key of its own, bulk data such as probe images goes to a separate
 * stream, and another entity reads both. Probe images are filled with known bytes, so that a face
 * or level that ends up in the wrong place is noticed.
 */
#include "Entities/Lights/BoxLight.h"
#include "Entities/Lights/Decal.h"
#include "Entities/Lights/DirectionalLight.h"
#include "Entities/Lights/PointLight.h"
#include "Entities/Lights/Probe.h"
#include "Entities/Lights/SpotLight.h"
#include "Entities/Sprites/ParticleEmitter.h"
#include "Entities/Sprites/Sprite.h"
#include "Files/Buffer.h"
#include "Files/Stream.h"
#include "Rendering/OpenGL/Nodes/RenderLight.h"
#include "Rendering/OpenGL/RenderTexture.h"
#include "Tests/Kinds/Kinds.h"

#include <nlohmann/json.hpp>

#include <filesystem>

using namespace Corvane;
using Json = nlohmann::json;

namespace
{

class MapObjects : public Stage
{
protected:
    // Sends the result through text and back, so that the tests compare what a map file would hold
    // and not how numbers are typed in memory. A failed save is reported but is not fatal, and the
    // caller still gets the object.
    Json Save(Entity& entity, const std::shared_ptr<Stream>& stream = nullptr)
    {
        Json object = Json::object();
        EXPECT_TRUE(entity.Save(object, stream, nullptr, 0, nullptr));
        return Json::parse(object.dump());
    }

    // Takes the object by value, so that the caller's own stays as it was for later comparisons
    // and further loads.
    bool Load(Entity& entity, Json object, const std::shared_ptr<Stream>& stream = nullptr)
    {
        return entity.Load(object, stream, nullptr, 0, nullptr);
    }

    // Orders the images by face and then by level, and fills each with its own index. The modulo
    // binds before the shift, so with a side of 8 and 4 levels, image 22 is level 22 % 4 = 2 of
    // face 5 and measures 8 >> 2 = 2 pixels a side.
    static Probe::Images MakeCube(TextureFormat format, int side, int levels)
    {
        Probe::Images images;
        for (int i = 0; i < 6 * levels; i++)
        {
            const auto& image = images.emplace_back(CreatePixmap(iVec2(side >> i % levels), format));
            std::fill_n(image->pixels->Data(), image->pixels->GetSize(), static_cast<char>(i));
        }
        return images;
    }
};

TEST_F(MapObjects, ComeBackAsTheyWereRead)
{
    const struct
    {
        std::function<std::shared_ptr<Entity>()> create;
        // The object holds values that a save has to write back unchanged. Its fractions, such as
        // 0.25 and 1.5, are exact in binary, so a float turned into text gains no digits that
        // would break the comparison.
        const char *key, *object;
    } kinds[] = {
        { [&] { return CreateCamera(world); }, "camera",
          R"({ "fov": 90, "range": [0.5, 500], "clearmode": 1, "clearcolor": [1, 0, 0.5], "clearalpha": 0.25,
               "projection": 1, "gamma": 1, "msaa": 4, "wireframe": true, "refraction": true, "depthprepass": false, "order": 3,
               "realtime": false })" },
        { [&] { return CreatePointLight(world); }, "pointlight",
          R"({ "shadowmapsize": 256, "range": [1, 9], "falloff": 0, "shadowcascadedistance": 4 })" },
        { [&] { return CreateSpotLight(world); }, "spotlight",
          R"({ "shadowmapsize": 64, "range": [1, 9], "coneangles": [30, 20], "falloff": 0,
               "shadowcascadedistance": 4 })" },
        { [&] { return CreateBoxLight(world); }, "boxlight",
          R"({ "shadowmapsize": 64, "range": [0, 8], "area": [4, 2], "falloff": 1, "shadowcascadedistance": 4 })" },
        { [&] { return CreateDirectionalLight(world); }, "directionallight",
          R"({ "shadowmapsize": 2048, "range": [-500, 500], "falloff": 1, "shadowcascadedistance": 8 })" },
        { [&] { return CreateProbe(world); }, "probe", R"({ "fadedistance": [1, 2, 3, 4, 5, 6] })" },
        { [&] { return CreateDecal(world); }, "decal", R"({ "area": [2, 4], "material": "" })" },
        { [&] { return CreateSprite(world, 1, 1); }, "sprite",
          R"({ "viewmode": 3, "size": [1, 1], "quad": [1, 1, -0.5, 0] })" },
        { [&] { return CreateParticleEmitter(world, 10); }, "particleemitter",
          R"({ "material": "", "particlecount": 10, "emissionfrequency": 20, "emissionquantity": 2, "emissionshape": 1,
               "particleacceleration": [1, 2, 3], "particlevelocity": [4, 5, 6], "emissionarea": [7, 8, 9],
               "particlesize": [2, 3], "particleradius": [4, 5], "particlecolor": [[1, 2, 3, 4], [5, 6, 7, 8]],
               "particlerotationspeed": 0.5, "particleturbulence": 1.5, "particlerandomvelocity": [1, 2, 3],
               "particlevelocityglobal": true, "looping": false, "viewmode": 1 })" },
    };
    for (const auto& kind : kinds)
    {
        SCOPED_TRACE(kind.key);
        const Json object = Json::parse(kind.object);
        const auto entity = kind.create(), member = kind.create();
        // The state of an untouched entity. A prefab member that loads the same object is expected
        // to save this and not the loaded values, so it has to be taken before the load.
        const Json fresh = Save(*member)[kind.key];
        member->prefabmember = true;
        ASSERT_TRUE(Load(*entity, { { kind.key, object } }) && Load(*member, { { kind.key, object } }));
        EXPECT_EQ(Save(*entity)[kind.key], object);
        EXPECT_EQ(Save(*member)[kind.key], fresh);

        // Whatever stands under a key is taken, passed over or refused as of the wrong type.
        for (const auto& [key, value] : object.items())
            for (const char* text : { "null", "true", "-1", "1e300", "{}", "[]", "[1e300, -1e300]", "[[], {}, 1]" }) try
                {
                    // One entity takes all the bad values in turn, so each load starts from what
                    // the earlier ones left. An exception other than a type error is not caught
                    // and fails the test.
                    Load(*entity, { { kind.key, { { key, Json::parse(text) } } } });
                }
                catch (const Json::type_error&)
                {
                }
    }
    EXPECT_THROW(
        Load(*CreateParticleEmitter(world, 1), Json::parse(R"({ "particleemitter": { "particleradius": [1] } })")),
        Json::type_error);
}

TEST_F(MapObjects, OlderMapsHaveAFourthNumberInTheClearColor)
{
    const auto camera = CreateCamera(world);
    ASSERT_TRUE(Load(*camera, Json::parse(R"({ "camera": { "clearcolor": [1, 0, 0.5, 0.25] } })")));
    EXPECT_EQ(camera->GetClearColor(), Vec4(1, 0, 0.5f, 0.25f));
    // The camera still has an alpha of 0.25 from the load before, so this also shows that three
    // numbers set it to 1 and do not keep the old value.
    ASSERT_TRUE(Load(*camera, Json::parse(R"({ "camera": { "clearcolor": [1, 0, 0] } })")));
    EXPECT_EQ(camera->GetClearColor(), Vec4(1, 0, 0, 1));
}

TEST_F(MapObjects, NameTheirMaterialByItsFile)
{
    const WString path((std::filesystem::temp_directory_path() / "smoke.mat").string());
    ASSERT_TRUE(CreateUnlit()->Save(path));
    // Held until the test ends, and compared by pointer below: the path saved by one entity has to
    // lead the other back to this very object and not to a second copy.
    const auto material = LoadMaterial(path);
    const std::function<std::shared_ptr<Entity>()> kinds[] = { [&] { return CreateDecal(world); },
                                                               [&] { return CreateSprite(world, 1, 1); },
                                                               [&] { return CreateParticleEmitter(world, 1); } };
    for (const auto& create : kinds)
    {
        const auto saved = create(), loaded = create();
        saved->SetMaterial(material);
        ASSERT_TRUE(Load(*loaded, Save(*saved)));
        EXPECT_EQ(loaded->GetMaterial(), material);
    }
}

TEST_F(MapObjects, AProbeKeepsItsMapsUnlessTheyAreDamaged)
{
    const auto source = CreateProbe(world);
    source->diffuseimages = MakeCube(TEXTURE_BC6H, 4, 1);
    source->specularimages = MakeCube(TEXTURE_RGBA, 8, 4);
    const auto stream = CreateBufferStream();
    // Moves the maps away from the start of the stream, so that a position wrongly taken as zero
    // would read other bytes.
    stream->WriteInt(0);
    const Json object = Save(*source, stream);
    EXPECT_FALSE(Save(*source)["probe"].contains("diffusemap"));

    const auto probe = CreateProbe(world);
    stream->Seek(0);
    ASSERT_TRUE(Load(*probe, object, stream));
    // Six faces with 4 levels make 24 images. Image 22 has 2 by 2 pixels of 4 bytes, so byte 15 is
    // its last one and holds the index that MakeCube wrote.
    ASSERT_EQ(probe->specularimages.size(), 24u);
    EXPECT_EQ(probe->specularimages[22]->size, iVec2(2, 2));
    EXPECT_EQ(probe->specularimages[22]->pixels->Data()[15], 22);
    EXPECT_EQ(probe->diffuseimages.size(), 6u);
    EXPECT_TRUE(Ask(*this, probe->GetRenderLight(),
                    [](Render::RenderLight& mirror) {
                        return mirror.probeDiffuse && mirror.probeDiffuse->format == TEXTURE_BC6H &&
                               mirror.probeSpecular;
                    }));

    // A probe with unusable maps still has to load, but without images. Both lists must be empty,
    // even when just one of the two maps is damaged.
    const auto loadsbare = [&](const Json& object, const std::shared_ptr<Stream>& stream)
    {
        const auto probe = CreateProbe(world);
        return Load(*probe, object, stream) && probe->diffuseimages.empty() && probe->specularimages.empty();
    };
    EXPECT_TRUE(loadsbare(object, nullptr));
    // Cuts after 0, 97, 194 bytes and so on, which end at varying places in the data. The bound is
    // strict, so the complete stream is not among them.
    for (uint64_t size = 0; size < stream->GetSize(); size += 97)
    {
        const auto cut = CreateBufferStream();
        cut->Write(stream->data->Data(), size);
        cut->Seek(0);
        ASSERT_TRUE(loadsbare(object, cut)) << size;
    }
    // Each place gets a negative number, one that fits an int but goes far beyond the stream, and
    // one that needs 64 bits. 1.0e18 is below the limit of int64_t, so the cast is exact.
    for (const char* place : { "/size/0", "/images/1/size/0", "/images/1/position", "/images/1/datasize" })
        for (const char* map : { "diffusemap", "specularmap" })
            for (const double value : { -1.0, 3.0e6, 1.0e18 })
            {
                Json damaged = object;
                damaged["probe"][map][Json::json_pointer(place)] = static_cast<int64_t>(value);
                EXPECT_TRUE(loadsbare(damaged, stream)) << map << place << value;
            }

    const Json face = Json::parse(R"({ "data": 0, "datasize": 16, "size": [2, 2], "format": 37 })");
    // The old layout has an array of faces and another spelling of the fade distance key. The
    // parentheses in Json(6, face) make six copies of the face. Damage is fatal here: 17 bytes in
    // place of 16 for one face make the whole load fail.
    Json old = { { "probe", { { "render", Json(6, face) }, { "fadeDistance", { 1, 2, 3, 4, 5, 6 } } } } };
    EXPECT_TRUE(Load(*probe, old, stream));
    EXPECT_EQ(probe->GetFadeDistance(CUBEMAP_NEGATIVEZ), 6);
    old["probe"]["render"][4]["datasize"] = 17;
    EXPECT_FALSE(Load(*probe, old, stream));
    EXPECT_EQ(log.GetErrors(), std::vector<std::string>{ "Error: Incomplete probe data." });
    log.Clear();
}

}
