/*
 * Checks rendered surfaces against colours worked out by hand or by Reflect. The tests change the
 * inherited paint, wall and world, then hand Sees some points in space with the linear light
 * expected there; the unlit picture is compared by its stored values through ShowsColor instead.
 * Settings pile up within a test, so a later expectation relies on the steps before it, while the
 * next test starts from a freshly built fixture.
 */
#include "Entities/Lights/DirectionalLight.h"
#include "Graphics/Materials/ShaderFamily.h"
#include "Tests/Shading/Studio.h"

namespace Corvane::Shading
{

class MaterialShading : public Studio
{
protected:
    // The direction is the one the light travels in, so Reflect gets its negative. Shadows are off
    // because Reflect doesn't account for them.
    std::shared_ptr<DirectionalLight> AddSun(const Vec3& direction)
    {
        const auto sun = Keep(CreateDirectionalLight(world), Vec3());
        sun->SetShadows(false);
        sun->AlignToVector(direction);
        return sun;
    }

    Mesh& GetMesh() const { return *wall->lods[0]->meshes[0]; }
};

TEST_F(MaterialShading, TheBaseColourIsTheProductOfMaterialEntityVertexAndTexture)
{
    world->SetAmbientLight(WHITE);
    paint->SetTexture(MakeQuarters());
    ASSERT_TRUE(Sees({ { TOP_LEFT, RED }, { TOP_RIGHT, GREEN }, { BOTTOM_LEFT, BLUE }, { BOTTOM_RIGHT, YELLOW } }));

    paint->SetTexture(MakeTexture({ Vec4(0.8f, 0.8f, 0.8f, 1) }));
    paint->SetColor(0.5f, 1, 1);
    wall->SetColor(1, 0.25f, 1, 1);
    for (int i = 0; i < 4; i++) GetMesh().SetVertexColor(i, 1, 1, 0.2f);
    // Material, entity and vertices each dim a different channel, so a factor that gets lost shows
    // up: 0.8 decodes to about 0.612, which gives (0.306, 0.153, 0.122).
    const Vec3 base = Decode(Vec3(0.8f)) * Vec3(0.5f, 0.25f, 0.2f);
    ASSERT_TRUE(Sees({ { MIDDLE, base } }));

    paint->SetSaturation(0);
    ASSERT_TRUE(Sees({ { MIDDLE, Vec3(base.Dot(Vec3(0.2126f, 0.7152f, 0.0722f))) } }));
}

TEST_F(MaterialShading, AnUnlitPictureKeepsItsBytesUntilTheGammaChanges)
{
    const Vec3 stored = Vec3(10, 128, 250) / 255;
    paint->SetShaderFamily(LoadShaderFamily(u"Shaders/unlit.fam"));
    paint->SetTexture(MakeTexture({ Opaque(stored) }));
    ASSERT_TRUE(ShowsColor(160, 120, stored, 0.002f));
    // At gamma 1 the picture holds the decoded light itself: 128 / 255 = 0.502 turns into about
    // 0.22.
    camera->SetGamma(1);
    ASSERT_TRUE(ShowsColor(160, 120, Decode(stored), 0.004f));
}

TEST_F(MaterialShading, FollowsTheModelOfGltf)
{
    const Vec3 direction(0.5f, -0.4f, 1), base(0.8f, 0.4f, 0.1f);
    AddSun(direction)->SetColor(0.7f);
    paint->SetColor(Opaque(base));
    // Hands the result back because ASSERT_TRUE returns from the function it stands in, which has
    // to be the test. The camera is at the origin, so -point leads to it.
    const auto expect = [&](float metalness, float roughness)
    {
        std::vector<Sample> samples;
        for (const Vec3& point : { MIDDLE, TOP_LEFT, BOTTOM_RIGHT, Vec3(-0.6f, 0.4f, 2) })
            samples.push_back(
                { point, Reflect(base, metalness, roughness, Vec3(0, 0, -1), -direction, -point) * 0.7f });
        return Sees(samples);
    };
    for (const Vec2& factors : { Vec2(0, 1), Vec2(0, 0.4f), Vec2(1, 0.6f), Vec2(0.5f, 0.8f) })
    {
        paint->SetMetalness(factors.x);
        paint->SetRoughness(factors.y);
        ASSERT_TRUE(expect(factors.x, factors.y));
    }
    // With both factors at 1 the texture alone decides: green is roughness, blue is metalness, and
    // neither is decoded the way a colour is.
    paint->SetMetalness(1);
    paint->SetRoughness(1);
    paint->SetTexture(MakeTexture({ Vec4(0, 0.6f, 0.2f, 1) }), SLOT_METALLICROUGHNESS);
    ASSERT_TRUE(expect(0.2f, 0.6f));
    // Glossiness scales what is missing to full roughness: 1 - 0.5 * (1 - 0.6) = 0.8.
    paint->SetGlossiness(0.5f);
    ASSERT_TRUE(expect(0.2f, 0.8f));
}

TEST_F(MaterialShading, ANormalMapsGreenPointsUpInThePictureAlsoWhenThatIsMirrored)
{
    const Vec3 direction(-1, -0.6f, 0.7f), bent = Vec3(0.5f, 0.3f, 0.8f).Normalize();
    AddSun(direction);
    paint->SetTexture(MakeTexture({ Opaque(bent * 0.5f + 0.5f) }), SLOT_NORMAL);
    // x and y are factors for the lean of the expected normal; z is negated because the wall faces
    // the camera along -z.
    const auto leans = [&](float x, float y) {
        return Sees({ { MIDDLE, Reflect(WHITE, 0, 1, Vec3(bent.x * x, bent.y * y, -bent.z), -direction, -MIDDLE) } });
    };
    ASSERT_TRUE(leans(1, 1));
    wall->SetScale(-1, 1, 1);
    ASSERT_TRUE(leans(-1, 1));
    wall->SetScale(1);
    // Negating v turns the picture upside down, so its up becomes the wall's down. The map is a
    // single texel, which keeps the value read the same.
    for (int i = 0; i < 4; i++) GetMesh().SetVertexTexCoords(i, GetMesh().GetVertexTexCoords(i) * Vec2(1, -1));
    ASSERT_TRUE(leans(1, -1));
    paint->SetNormalScale(0);
    ASSERT_TRUE(leans(0, 0));
}

TEST_F(MaterialShading, ANormalMapOfTwoChannelsGetsItsThird)
{
    const Vec3 direction(-1, -0.6f, 0.7f), bent = Vec3(0.5f, 0.3f, 0.8f).Normalize();
    AddSun(direction);
    const auto pixmap = CreatePixmap(4, 4);
    pixmap->Fill(Opaque(bent * 0.5f + 0.5f));
    for (const TextureFormat format : { TEXTURE_RG, TEXTURE_BC5 })
    {
        // Returning to the flat wall first keeps the second format from passing on what the first
        // one left behind.
        paint->SetTexture(nullptr, SLOT_NORMAL);
        ASSERT_TRUE(Sees({ { MIDDLE, Reflect(WHITE, 0, 1, Vec3(0, 0, -1), -direction, -MIDDLE) } }));
        paint->SetTexture(CreateTexture(TEXTURE_2D, 4, 4, format, { pixmap->Convert(format) }), SLOT_NORMAL);
        // The formats store x and y only, so z must follow from the unit length: sqrt(1 - 0.505 *
        // 0.505 - 0.303 * 0.303) is about 0.808.
        ASSERT_TRUE(Sees({ { MIDDLE, Reflect(WHITE, 0, 1, Vec3(bent.x, bent.y, -bent.z), -direction, -MIDDLE) } }));
    }
}

TEST_F(MaterialShading, EmissionNeedsNoLightAndOcclusionDarkensOnlyTheAmbientOne)
{
    paint->SetTexture(MakeQuarters(), SLOT_EMISSION);
    paint->SetEmission(0.5f, 1, 1);
    wall->SetEmissionColor(1, 0.25f, 1);
    ASSERT_TRUE(Sees({ { BOTTOM_RIGHT, Vec3(0.5f, 0.25f, 0) }, { BOTTOM_LEFT, BLUE } }));

    paint->SetEmission(BLACK);
    world->SetAmbientLight(Vec3(0.5f));
    paint->SetOcclusion(0.5f);
    // Occlusion comes from red here, at half strength: the red quarter keeps the full 0.5, the
    // green one has no red and keeps 0.5 * (1 - 0.5) = 0.25.
    paint->SetTexture(MakeQuarters(), SLOT_METALLICROUGHNESS);
    ASSERT_TRUE(Sees({ { TOP_LEFT, Vec3(0.5f) }, { TOP_RIGHT, Vec3(0.25f) } }));
    paint->SetTexture(nullptr, SLOT_METALLICROUGHNESS);
    paint->SetTexture(MakeTexture({ Opaque(BLACK) }), SLOT_OCCLUSION);
    AddSun(Vec3(0, 0, 1))->SetColor(0.4f);
    // Black occlusion at half strength halves the ambient 0.5 but leaves the sun whole; 0.97 is
    // what Reflect yields for a rough white surface met head-on.
    ASSERT_TRUE(Sees({ { MIDDLE, Vec3(0.25f + 0.4f * 0.97f) } }));
}

TEST_F(MaterialShading, MasksAndBlendingShowWhatLiesBehind)
{
    world->SetAmbientLight(WHITE);
    paint->SetColor(Opaque(BLUE));
    const auto leaf = CreateMaterial();
    leaf->SetColor(Opaque(GREEN));
    // Red serves as opacity: the red quarter stays, the green one is cut out and shows the blue
    // wall.
    leaf->SetTexture(MakeQuarters(), SLOT_OPACITY);
    leaf->SetAlphaMask(true);
    AddSquare(Vec3(0, 0, 1.5f), 3, leaf);
    ASSERT_TRUE(Sees({ { TOP_LEFT, GREEN }, { TOP_RIGHT, BLUE } }));

    const auto glass = CreateMaterial();
    glass->SetColor(1, 1, 1, 0.5f);
    glass->SetTransparent(true);
    // The nearer pane is added first, yet the farther must be drawn first: green over blue is (0,
    // 0.5, 0.5), then red gives (0.5, 0.25, 0.25). Blending works on stored values, hence the
    // Decode.
    AddSquare(Vec3(0, 0, 0.5f), 1, glass)->SetColor(Opaque(RED));
    AddSquare(Vec3(0, 0, 1), 2, glass)->SetColor(Opaque(GREEN));
    ASSERT_TRUE(Sees({ { TOP_RIGHT, Decode(Vec3(0.5f, 0.25f, 0.25f)) } }));
}

TEST_F(MaterialShading, BacksShowAndLetLightThroughOnlyWhenAskedTo)
{
    world->SetAmbientLight(0, 0, 1);
    const auto sun = AddSun(Vec3(0, 0, 1));
    sun->SetColor(Opaque(RED));
    ASSERT_TRUE(Sees({ { MIDDLE, Vec3(0.97f, 0, 1) } }));
    wall->SetRotation(0, 180, 0);
    ASSERT_TRUE(Sees({ { MIDDLE, BLACK } }));
    paint->SetBackFaceCullMode(false);
    ASSERT_TRUE(Sees({ { MIDDLE, Vec3(0.97f, 0, 1) } }));
    // Now the sun shines from behind the wall at 60 degrees to its normal, so the cosine is 0.5.
    // That share arrives only with back face lighting, and in full once the angle no longer
    // counts.
    sun->AlignToVector(Vec3(0, -std::sqrt(3.0f), -1));
    ASSERT_TRUE(Sees({ { MIDDLE, BLUE } }));
    paint->SetBackFaceLighting(true);
    ASSERT_TRUE(Sees({ { MIDDLE, Vec3(0.5f, 0, 1) } }));
    paint->SetDirectional(false);
    ASSERT_TRUE(Sees({ { MIDDLE, Vec3(1, 0, 1) } }));
}

TEST_F(MaterialShading, TexturesAreScaledShiftedAndScrolled)
{
    world->SetAmbientLight(WHITE);
    paint->SetTexture(MakeQuarters());
    wall->SetTextureOffset(0.5f, 0);
    ASSERT_TRUE(Sees({ { TOP_LEFT, GREEN }, { BOTTOM_RIGHT, BLUE } }));
    wall->SetTextureScale(1, 0.4f);
    // The bottom row at v = 0.75 moves to 0.3, into the upper half, while u = 1.25 wraps to 0.25:
    // red.
    ASSERT_TRUE(Sees({ { TOP_LEFT, GREEN }, { BOTTOM_RIGHT, RED } }));
    paint->SetTextureScrollSpeed(0, 0.5f, 0);
    // Looking takes time, so the same line gives two answers: v = 0.1 moved by half a texture is
    // yellow, by another half green again.
    ASSERT_TRUE(Sees({ { TOP_LEFT, YELLOW } }));
    ASSERT_TRUE(Sees({ { TOP_LEFT, GREEN } }));
    // Near 1e7 a float steps by whole numbers, so a shift added to u unwrapped would swallow the
    // fraction that tells left from right.
    paint->SetTextureScrollSpeed(1e7f, 0, 0); // goes as far in a moment as others in months
    ASSERT_TRUE(Sees({ { TOP_LEFT, GREEN }, { TOP_RIGHT, RED } }));
}

TEST_F(MaterialShading, SeveralMaterialsBlendEvenlyOrAlongTheirHeights)
{
    world->SetAmbientLight(WHITE);
    const auto moss = CreateMaterial();
    paint->SetColor(Opaque(RED));
    moss->SetColor(Opaque(GREEN));
    GetMesh().SetMaterial(moss, 2);
    // Vertices 1 and 2 are the right corners, so the share of moss grows from 0 at the left edge
    // to 1 at the right, with 0.25 at TOP_LEFT.
    for (int right : { 1, 2 }) GetMesh().SetVertexParam(right, 2, 1);
    for (const auto& material : { paint, moss }) material->SetBlendSmoothing(1);
    ASSERT_TRUE(Sees({ { TOP_LEFT, Vec3(0.75f, 0.25f, 0) }, { MIDDLE, Vec3(0.5f, 0.5f, 0) } }));

    for (const auto& material : { paint, moss }) material->SetBlendSmoothing(0);
    ASSERT_TRUE(Sees({ { Vec3(-0.1f, 1, 2), RED }, { Vec3(0.1f, 1, 2), GREEN } }));
    // White lifts the moss in the upper half and black sinks it in the lower, which pushes the
    // hard edge left above and right below.
    moss->SetTexture(MakeTexture({ Opaque(WHITE), Opaque(WHITE), Opaque(BLACK), Opaque(BLACK) }), SLOT_DISPLACEMENT);
    ASSERT_TRUE(Sees({ { Vec3(-0.3f, 1, 2), GREEN }, { Vec3(0.3f, -1, 2), RED } }));
}

}
