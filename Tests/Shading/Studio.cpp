/*
 * Builds the scene the shading tests look at and the means to judge it. The constructor puts up a
 * wall in the dark; Sees has a picture taken, finds the pixel of each sample and compares it with
 * the expected light after Encode. Expectations are thus written in linear light while the picture
 * holds encoded values. Reflect computes the light independently of the shaders, and the Make
 * functions supply small textures with known texels.
 */
#include "Tests/Shading/Studio.h"

#include "Math/Math.h"

#include <numbers>

namespace Corvane::Shading
{

Studio::Studio()
{
    world->SetAmbientLight(BLACK);
    wall = AddSquare(MIDDLE, 4, paint);
}

std::shared_ptr<Model> Studio::AddSquare(const Vec3& center, float size, const std::shared_ptr<Material>& material,
                                         int type)
{
    // Corners run clockwise from the top left as the camera sees them, with v growing downwards.
    // Tests address vertices by this order.
    const auto mesh = CreateMesh(type);
    for (const Vec2& uv : { Vec2(0, 0), Vec2(1, 0), Vec2(1, 1), Vec2(0, 1) })
        mesh->AddVertex(Vec3(uv.x - 0.5f, 0.5f - uv.y, 0) * size, Vec3(0, 0, -1), uv);
    if (type == MESH_QUADS)
        mesh->AddPrimitive(3, 2, 1, 0u);
    else
        mesh->AddPrimitive(0, 1, 2u), mesh->AddPrimitive(0, 2, 3u);
    mesh->SetMaterial(material);

    const auto model = CreateModel(world);
    model->AddMesh(mesh);
    model->UpdateBounds(BOUNDS_ALL);
    return Keep(model, center);
}

// Reads the picture taken last, so it must be taken before the call, and the point has to lie
// within the view.
Vec3 Studio::GetColorAt(const Vec3& point) const
{
    const Vec3 pixel = camera->Project(point, framebuffer);
    return picture.At(static_cast<int>(pixel.x), static_cast<int>(pixel.y));
}

testing::AssertionResult Studio::Sees(const std::vector<Sample>& samples)
{
    // The predicate ignores its argument and reads the member picture, which must therefore
    // already hold the frame being judged.
    const auto holds = [&](const Sample& s) { return IsNear(GetColorAt(s.point), Encode(s.light), s.tolerance); };
    testing::AssertionResult result = Shows([&](const Picture&) { return std::ranges::all_of(samples, holds); });
    for (const Sample& sample : samples)
        if (!holds(sample))
            result << "\nat " << sample.point.ToString().ToUtf8() << ": "
                   << GetColorAt(sample.point).ToString().ToUtf8() << " in place of "
                   << Encode(sample.light).ToString().ToUtf8();
    return result;
}

Vec3 Encode(const Vec3& light, float gamma)
{
    // Light above 1 is cut off as on a screen; 0.25 at gamma 2.2 becomes about 0.53.
    const auto encode = [&](float value) { return std::min(std::pow(value, 1 / gamma), 1.0f); };
    return { encode(light.x), encode(light.y), encode(light.z) };
}

Vec3 Decode(const Vec3& stored)
{
    // The inverse gamma turns the exponent 1 / gamma into 2.2, so 0.5 becomes about 0.22.
    return Encode(stored, 1 / 2.2f);
}

Vec4 Opaque(const Vec3& color)
{
    return { color.x, color.y, color.z, 1 };
}

std::shared_ptr<Texture> MakeTexture(const std::vector<Vec4>& texels)
{
    // The count should be a square number: five texels would give 2 by 2 and drop the last.
    // Nearest filtering below keeps neighbours from mixing.
    const int size = static_cast<int>(std::sqrt(texels.size()));
    const auto pixmap = CreatePixmap(size, size);
    for (int i = 0; i < size * size; i++) pixmap->WritePixel(i % size, i / size, texels[i]);
    return CreateTexture(TEXTURE_2D, size, size, TEXTURE_RGBA, { pixmap }, 1, TEXTURE_DEFAULT, TEXTUREFILTER_NEAREST);
}

std::shared_ptr<Texture> MakeQuarters()
{
    return MakeTexture({ Opaque(RED), Opaque(GREEN), Opaque(BLUE), Opaque(YELLOW) });
}

std::shared_ptr<Texture> MakeCube(const std::array<Vec3, 6>& faces, TextureFormat format)
{
    Mipchain images;
    for (const Vec3& color : faces) images.emplace_back(CreatePixmap(16, 16, format))->Fill(Opaque(color));
    return CreateTexture(TEXTURE_CUBE, 16, 16, format, images, 6);
}

std::shared_ptr<Texture> MakeCube(const Vec3& color, TextureFormat format)
{
    return MakeCube({ color, color, color, color, color, color }, format);
}

// Both directions point away from the surface, and none of the vectors needs unit length.
Vec3 Reflect(const Vec3& base, float metalness, float roughness, const Vec3& normal, const Vec3& tolight,
             const Vec3& tocamera)
{
    constexpr float pi = std::numbers::pi_v<float>;
    const Vec3 l = tolight.Normalize(), v = tocamera.Normalize(), n = normal.Normalize(), h = (l + v).Normalize();
    const float nl = n.Dot(l), nv = n.Dot(v), nh = n.Dot(h), a2 = std::pow(roughness, 4.0f);
    // Light from behind adds nothing; leaving here also keeps a zero or negative nl out of the
    // division below.
    if (nl <= 0) return BLACK;
    const float distribution = a2 / (pi * std::pow(nh * nh * (a2 - 1) + 1, 2.0f));
    const float visibility = 0.5f / (nl * std::sqrt(a2 + (1 - a2) * nv * nv) + nv * std::sqrt(a2 + (1 - a2) * nl * nl));
    const float specular = distribution * visibility, schlick = std::pow(1 - v.Dot(h), 5.0f);
    const Vec3 metal = (base + (WHITE - base) * schlick) * specular;
    const Vec3 dielectric = Mix(base / pi, Vec3(specular), 0.04f + 0.96f * schlick);
    // The factor pi makes a light of 1 return about the base colour. White, rough and head-on:
    // specular is 0.25 / pi, the mix (0.96 + 0.04 * 0.25) / pi, the result 0.97.
    return Mix(dielectric, metal, metalness) * nl * pi;
}

}
