/*
 * Helpers shared by tests: they make a font, plain materials and textures, compare vectors, search
 * pictures for pixels and question objects that live on another thread. FindPixels takes a colour
 * test such as IsRed, and Ask joins a posted function with a wait on the viewer.
 */
#pragma once

#include "Entities/Pivot.h"
#include "Files/System.h"
#include "Graphics/Font.h"
#include "Graphics/Materials/Material.h"
#include "Graphics/Materials/ShaderFamily.h"
#include "Graphics/Materials/Texture.h"
#include "Graphics/Materials/TextureBuffer.h"
#include "Math/Math.h"
#include "Models/Mesh.h"
#include "Models/Model.h"
#include "Models/Primitives.h"
#include "Tests/Support/Stage.h"

#include <atomic>

namespace Corvane
{

inline std::shared_ptr<Font> LoadTestFont()
{
    return LoadFont(u"/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf", LOAD_QUIET);
}

inline testing::AssertionResult Near(const Vec3& a, const Vec3& b, float tolerance = 1e-3f)
{
    if (a.DistanceToPoint(b) <= tolerance) return testing::AssertionSuccess();
    return testing::AssertionFailure() << a.ToString().ToUtf8() << " is not " << b.ToString().ToUtf8();
}

inline Vec3 RandomVec3(float most)
{
    // Braces evaluate the three calls from left to right, so the same random sequence gives the
    // same vector; the order of function arguments would be unspecified.
    return Vec3{ Random(-most, most), Random(-most, most), Random(-most, most) };
}

inline std::shared_ptr<Material> CreateUnlit(const Vec3& color = Vec3(1))
{
    const auto material = CreateMaterial();
    material->SetShaderFamily(LoadShaderFamily(u"Shaders/Unlit.fam"));
    material->SetColor(color.x, color.y, color.z);
    return material;
}

inline std::shared_ptr<Texture> CreatePlainTexture(const Vec4& color)
{
    const auto pixmap = CreatePixmap(4, 4);
    pixmap->Fill(color);
    return pixmap->GetTexture();
}

/// The first and the last column and row of the pixels that match; the last ones are -1 when none does.
inline iVec4 FindPixels(const Picture& picture, const std::function<bool(const Vec3&)>& matches)
{
    // Starts inside out, so the first match sets all four sides: a lone pixel at (30, 40) gives
    // (30, 40, 30, 40).
    iVec4 box(picture.GetSize().x, picture.GetSize().y, -1, -1);
    for (int y = 0; y < picture.GetSize().y; y++)
        for (int x = 0; x < picture.GetSize().x; x++)
            if (matches(picture.At(x, y)))
                box = iVec4(std::min(box.x, x), std::min(box.y, y), std::max(box.z, x), std::max(box.w, y));
    return box;
}

inline bool IsRed(const Vec3& color)
{
    return color.x > 0.5f && color.y < 0.3f && color.z < 0.3f;
}

inline bool IsLit(const Vec3& color)
{
    return color.x + color.y + color.z > 0.1f;
}

/// Looks at a mirror on its own thread, after all that was posted so far.
template<class Mirror, class Question>
auto Ask(Viewer& viewer, const std::shared_ptr<Mirror>& mirror, Question question)
{
    struct Reply
    {
        std::invoke_result_t<Question, Mirror&> answer = {};
        std::atomic<bool> given = false;
    };
    // Shared with the posted function, which may still run after a failed wait has ended this
    // call.
    const auto reply = std::make_shared<Reply>();
    Post(mirror,
         [=](Mirror& asked)
         {
             reply->answer = question(asked);
             // Set after the answer, so a thread that sees the flag also sees the complete answer.
             reply->given = true;
         });
    EXPECT_TRUE(viewer.RunUntil([&] { return reply->given.load(); }));
    return reply->answer;
}

}
