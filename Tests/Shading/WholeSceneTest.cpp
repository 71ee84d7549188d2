/*
 * Puts land, lights and models into one world, switches on fog, reflections, multisampling,
 * refraction, tessellation and a post effect together, and waits for a picture in which three of
 * the parts can be told by their colours. PROBED and PAINTED tie the steps together: AddLights
 * puts the probe and the decal there, and the test reads the colours at the same two places. The
 * picture is saved at the end even when the check has failed.
 */
#include "Entities/Lights/BoxLight.h"
#include "Entities/Lights/Decal.h"
#include "Entities/Lights/DirectionalLight.h"
#include "Entities/Lights/PointLight.h"
#include "Entities/Lights/Probe.h"
#include "Entities/Lights/SpotLight.h"
#include "Terrain/MeshLayer.h"
#include "Terrain/Terrain.h"
#include "Tests/Renderer/Props.h"
#include "Tests/Shading/Studio.h"

namespace Corvane::Shading
{

/// Every feature in the programs of one frame: drivers fail on combinations that no single feature shows.
class WholeScene : public Studio
{
protected:
    WholeScene()
    {
        wall->SetHidden(true);
        camera->SetPosition(0, 5, -7);
        camera->SetRotation(30, 0, 0);
        camera->SetFov(70);
    }

    /// With mipmaps, and for each size in a pool of its own.
    static std::shared_ptr<Texture> MakeChecks(int size, const Vec4& even, const Vec4& odd)
    {
        const auto pixmap = CreatePixmap(size, size);
        // There are four squares to a side whatever the size. With 32 pixels, x from 0 to 7 counts
        // as 0 and x from 8 to 15 as 1; an odd sum of both directions takes the odd colour.
        for (int y = 0; y < size; y++)
            for (int x = 0; x < size; x++) pixmap->WritePixel(x, y, (x * 4 / size + y * 4 / size) % 2 ? odd : even);
        return CreateTexture(TEXTURE_2D, size, size, TEXTURE_RGBA, pixmap->BuildMipchain(), 1, TEXTURE_MIPMAPS);
    }

    static std::shared_ptr<Material> MakePaint(const Vec3& color)
    {
        const auto material = CreateMaterial();
        material->SetTexture(MakeChecks(32, Opaque(color), Opaque(color * 0.8f)));
        // Half of the squares point straight out and half lean a little along x, so the normal map
        // has an effect without hiding the colour.
        material->SetTexture(MakeChecks(16, Vec4(0.5f, 0.5f, 1, 1), Vec4(0.6f, 0.5f, 1, 1)), SLOT_NORMAL);
        material->SetTexture(MakeChecks(64, Opaque(WHITE), Opaque(BLACK)), SLOT_DISPLACEMENT);
        material->SetDisplacement(0.05f);
        return material;
    }

    void AddLand()
    {
        const auto terrain = Keep(CreateTerrain(world, 64, 64), Vec3());
        terrain->AddLayer(MakePaint(Vec3(0.7f)));
        const int sand = terrain->AddLayer(MakePaint(YELLOW));
        // Only columns 0 to 24 of the 64 are painted, so that one terrain shows both of its
        // layers.
        for (int y = 0; y < 64; y++)
            for (int x = 0; x < 25; x++) terrain->SetLayerWeight(sand, x, y, 1);

        const auto bush = CreateCone(nullptr, 0.4f, 3);
        const auto leaves = MakePaint(GREEN);
        leaves->SetTexture(MakeChecks(16, Opaque(WHITE), Opaque(BLACK)), SLOT_OPACITY);
        leaves->SetAlphaMask(true);
        bush->SetMaterial(leaves);
        const auto bushes = terrain->AddMeshLayer(bush, 8);
        bushes->SetSeed(1);
        bushes->Fill();
    }

    void AddLights()
    {
        const Vec3 sky(0.3f, 0.4f, 0.6f);
        for (const int map : { ENVIRONMENTMAP_BACKGROUND, ENVIRONMENTMAP_DIFFUSE, ENVIRONMENTMAP_SPECULAR })
            world->SetEnvironmentMap(MakeCube(sky), map);
        const auto sun = Keep(CreateDirectionalLight(world), Vec3());
        sun->SetRotation(50, 60, 0);
        sun->SetColor(0.4f);
        const std::shared_ptr<Light> lamps[] = { CreatePointLight(world), CreateSpotLight(world),
                                                 CreateBoxLight(world) };
        // x is -3, 0 and 3 in turn, which hangs the lamps at -2.5, 0.5 and 3.5. Only the first
        // gets a shadow map of 128, the others get 256, so two sizes are in use at once. The step
        // has to come last, because place and size both read x.
        for (float x = -3; const auto& lamp : lamps)
        {
            Keep(lamp, Vec3(x + 0.5f, 3, 0))->SetRotation(90, 0, 0);
            lamp->SetRange(0.1f, 5);
            lamp->SetShadowmapSize(x < 0 ? 128 : 256);
            x += 3;
        }
        const auto probe = Keep(CreateProbe(world), PROBED);
        probe->SetScale(1.5f);
        probe->SetMaps(MakeCube(RED), MakeCube(RED));
        const auto decal = Keep(CreateDecal(world), PAINTED);
        decal->SetRotation(90, 0, 0);
        decal->SetMaterial(MakePaint(BLUE));
    }

    void AddModels()
    {
        const auto relief = Keep(CreateCubeSphere(world, 0.7f, 4, MESH_QUADS), Vec3(-3, 1, 0));
        for (const auto& mesh : relief->lods[0]->meshes)
        {
            mesh->SetMaterial(MakePaint(WHITE));
            mesh->SetMaterial(MakePaint(RED), 1);
            mesh->SetTessellation(true);
            // The comparison gives 1 for vertices right of the middle and 0 for the rest, so the
            // parameter changes across each mesh that has the two materials.
            for (int i = 0; i < mesh->CountVertices(); i++)
                mesh->SetVertexParam(i, 1, mesh->GetVertexPosition(i).x > 0);
        }

        const auto chrome = CreateMaterial(), glass = MakePaint(WHITE);
        chrome->SetMetalness(1);
        chrome->SetRoughness(0.1f);
        Keep(CreateSphere(world, 0.7f), Vec3(0, 1, 0))->SetMaterial(chrome);
        // An alpha of 0.3 leaves what is behind the sphere visible, which gives the camera's
        // refraction something to work on.
        glass->SetColor(1, 1, 1, 0.3f);
        glass->SetTransparent(true);
        glass->SetThickness(0.3f);
        Keep(CreateSphere(world, 0.7f), Vec3(3, 1, 0))->SetMaterial(glass);
    }

    const Vec3 PROBED{ -1.5f, 0, -3 }, PAINTED{ 1.5f, 0, -3 };
};

TEST_F(WholeScene, IsDrawnWithEverythingSwitchedOn)
{
    AddLand();
    AddLights();
    AddModels();
    camera->SetFog(true);
    camera->SetFogRange(10, 60);
    camera->SetSsr(true);
    camera->SetMsaa(4);
    camera->SetRefraction(true);
    camera->SetTessellation(1);
    camera->AddPostEffect(MakePassThrough());

    // Green must be more than twice the stronger of the other two channels. The sky colour (0.3,
    // 0.4, 0.6) fails, as 0.4 is below 1.2, so only the bushes should count.
    const auto isgreen = [](const Vec3& color) { return color.y > 2 * std::max(color.x, color.z); };
    // All three conditions have to hold in one call. The sky has more blue than red, so a red
    // surplus at PROBED cannot come from it.
    EXPECT_TRUE(Shows(
        [&](const Picture& shown)
        {
            const Vec3 probed = GetColorAt(PROBED), painted = GetColorAt(PAINTED);
            return probed.x > probed.z + 0.1f && painted.z > painted.x + 0.1f && shown.Count(isgreen) > 50;
        }));
    picture.Save("shading-whole-scene");
}

}
