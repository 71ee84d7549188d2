/*
 * Builds the materials, meshes and shaders that a world draws with and posts their render-side
 * parts to the renderer. `InitRenderResources` leads the way: it first fills the engine-wide set,
 * which the first world creates and later worlds find ready, then the sky of this world, then its
 * lookup texture, cube and sphere. Both of the first two stages return at once when they have
 * already run. Several loads may fail without stopping the rest, so what depends on them is
 * checked before it is posted.
 */
#include "World/World.h"

#include "Core/GameEngine.h"
#include "Files/Path.h"
#include "Graphics/Materials/Material.h"
#include "Graphics/Materials/PostEffect.h"
#include "Graphics/Materials/Shader.h"
#include "Graphics/Materials/ShaderFamily.h"
#include "Graphics/Materials/ShaderModule.h"
#include "Graphics/Materials/Texture.h"
#include "Models/Mesh.h"
#include "Models/Primitives.h"
#include "Rendering/OpenGL/Nodes/RenderWorld.h"
#include "Rendering/OpenGL/RenderingThreadManager.h"

#include <numbers>

namespace Corvane
{

using Render::RenderingThreadManager;
using Render::RenderWorld;

namespace
{

// Gives a material in any case. When the family cannot be loaded it merely has no shader family,
// so callers can use the result unchecked.
std::shared_ptr<Material> CreateMaterialOf(const WString& family, int flags)
{
    auto material = CreateMaterial();
    if (const auto loaded = LoadShaderFamily(family, flags)) material->SetShaderFamily(loaded);
    return material;
}

/// Four corners that are nowhere: vertex shaders place them.
std::shared_ptr<Mesh> CreatePlaceholderMesh()
{
    auto mesh = CreateMesh(MESH_TRIANGLES);
    for (int i = 0; i < 4; i++) mesh->AddVertex(Vec3());
    mesh->AddPrimitive(0, 2, 1);
    mesh->AddPrimitive(3, 2, 0);
    return mesh;
}

// Texture coordinates grow downwards while y grows upwards, hence the minus: corner (1, 1) stands
// at (1, -1, 0) and keeps (1, 1) as its texture coordinate.
std::shared_ptr<Mesh> CreateSkyQuad()
{
    auto mesh = CreateMesh(MESH_TRIANGLES);
    for (const Vec2& corner : { Vec2(0, 0), Vec2(0, 1), Vec2(1, 1), Vec2(1, 0) })
        mesh->AddVertex(Vec3(corner.x, -corner.y, 0), Vec3(), corner);
    mesh->AddPrimitive(0, 1, 2);
    mesh->AddPrimitive(3, 2, 0);
    return mesh;
}

std::shared_ptr<Mesh> CreateCubeMesh()
{
    // The returned pointer is copied before the temporary box goes at the end of the statement, so
    // the mesh outlives it.
    return CreateBox(nullptr)->lods[0]->meshes[0];
}

/// A grid from pole to pole. Each segment has pole vertices of its own, in the middle of its share of the texture.
std::shared_ptr<Mesh> CreateSphereMesh()
{
    // A row has 65 vertices for 64 segments. The last one lies on the first but has 0 instead of 1
    // as its horizontal texture coordinate, so the texture closes without running backwards
    // through the last segment.
    constexpr int SEGMENTS = 64, BANDS = 32, ROW = SEGMENTS + 1;
    constexpr float HALF_TURN = std::numbers::pi_v<float>;

    auto mesh = CreateMesh(MESH_TRIANGLES);
    for (int band = 0; band <= BANDS; band++)
    {
        const bool pole = band == 0 || band == BANDS;
        // The sine of a float's pi is not exactly 0, so the width at the poles is set by hand and
        // all vertices of a pole coincide.
        const float v = float(band) / BANDS, width = pole ? 0 : std::sin(v * HALF_TURN);
        for (int k = 0; k < ROW; k++)
        {
            // A pole vertex is moved half a segment on: the first gets 0.5 / 64 and so a texture
            // coordinate of about 0.992, the middle of its segment. The 65th of a pole row is in
            // no triangle but keeps all rows equally long for the index arithmetic below.
            const float around = (pole ? k + 0.5f : k) / SEGMENTS, angle = 2 * HALF_TURN * around;
            const Vec3 normal(width * std::sin(angle), std::cos(v * HALF_TURN), width * std::cos(angle));
            mesh->AddVertex(normal * 0.5f, normal, Vec2(1 - around, v));
        }
    }
    for (int band = 0; band < BANDS; band++)
    {
        for (int k = 0; k < SEGMENTS; k++)
        {
            // In band 1, segment 0 has upper 65 and lower 130, which gives the triangles 65, 130,
            // 131 and 65, 131, 66. The first and the last band have one triangle per segment,
            // because the other would have two corners in the pole.
            const int upper = band * ROW + k, lower = upper + ROW;
            if (band < BANDS - 1) mesh->AddPrimitive(upper, lower, lower + 1);
            if (band > 0) mesh->AddPrimitive(upper, band < BANDS - 1 ? lower + 1 : lower, upper + 1);
        }
    }
    return mesh;
}

std::shared_ptr<Shader> LoadMeshLayerCullingShader()
{
    const auto module = LoadShaderModule(u"Shaders/MeshLayer/Culling.comp");
    // The null is kept in the engine, and `InitRenderResources` tests it before posting.
    if (!module) return nullptr;
    auto shader = CreateShader();
    shader->SetModule(module, STAGE_COMPUTE);
    return shader;
}

std::shared_ptr<Shader> LoadResolveShader()
{
    auto shader = CreateShader();
    shader->SetModule(LoadShaderModule(u"Shaders/PostEffects/PostEffect.vert", LOAD_QUIET), STAGE_VERTEX);
    shader->SetModule(LoadShaderModule(u"Shaders/PostEffects/Resolve.frag", LOAD_QUIET), STAGE_FRAGMENT);
    return shader;
}

/// What all worlds draw with, once for the engine.
void InitSharedResources(GameEngine& engine)
{
    // The default material doubles as the mark that this has run. A refraction effect or culling
    // shader that failed to load is therefore not tried again by the next world.
    if (engine.defaultmaterial) return;
    const auto& renderer = engine.renderingmanager;

    engine.defaultmaterial = CreateMaterialOf(u"Shaders/PBR.fam", LOAD_DEFAULT);
    Post(renderer, &RenderingThreadManager::SetDefaultMaterial, engine.defaultmaterial->render);
    engine.default2dmaterial = CreateMaterialOf(u"Shaders/2D.fam", LOAD_DEFAULT);
    Post(renderer, &RenderingThreadManager::SetTileMaterial, engine.default2dmaterial->render);
    engine.placeholdermesh = CreatePlaceholderMesh();
    Post(renderer, &RenderingThreadManager::SetScreenQuad, engine.placeholdermesh->rendermesh);

    engine.refractioneffect = LoadPostEffect(u"Effects/Refraction.fx", LOAD_QUIET);
    if (engine.refractioneffect)
        Post(renderer, &RenderingThreadManager::SetRefractionEffect, engine.refractioneffect->render);
    Post(renderer, &RenderingThreadManager::SetResolveShader, LoadResolveShader()->render);
    engine.meshlayercullingshader = LoadMeshLayerCullingShader();
}

}

void World::InitEnvironment()
{
    // The quad is the mark that the sky exists. Quad and box share one material, so a change to it
    // shows on both.
    if (skyquad) return;

    skymaterial = CreateMaterialOf(u"Shaders/Sky.fam", LOAD_QUIET);
    // Without depth testing and writing, the sky's place in the drawing order alone decides what
    // covers it.
    skymaterial->SetDepthMask(false);
    skymaterial->SetDepthTest(false);
    skymaterial->SetBackFaceCullMode(false);

    skyquad = CreateSkyQuad();
    skyquad->SetMaterial(skymaterial);
    Post(renderworld, &RenderWorld::SetSkyQuad, skyquad->rendermesh);

    skybox = CreateCubeMesh();
    skybox->SetMaterial(skymaterial);
    skybox->FlipFaces();
    Post(renderworld, &RenderWorld::SetSkyBox, skybox->rendermesh);
}

void World::InitRenderResources()
{
    GameEngine& engine = *GameEngine::Get();
    InitSharedResources(engine);
    InitEnvironment();

    if (const auto table = LoadTexture(FindEngineFile(u"Materials/BRDF/lut_ggx.dds"), LOAD_QUIET))
    {
        // Clamping keeps a lookup at the table's edge from blending in values of the opposite
        // edge.
        table->SetClampMode(TEXTURECLAMP_U | TEXTURECLAMP_V);
        SetEnvironmentMap(table, ENVIRONMENTMAP_BRDF);
    }
    cube = CreateCubeMesh();
    Post(renderworld, &RenderWorld::SetCubeMesh, cube->rendermesh);
    sphere = CreateSphereMesh();
    Post(renderworld, &RenderWorld::SetSphereMesh, sphere->rendermesh);
    if (engine.meshlayercullingshader)
        Post(renderworld, &RenderWorld::SetMeshLayerShader, engine.meshlayercullingshader->render);
}

}
