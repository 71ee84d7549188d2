/*
 * Common ground of the material tests: it starts them with an empty log, reads pixels back from
 * the renderer and writes image files of noise.
 */
#pragma once

#include "Graphics/Materials/Material.h"
#include "Graphics/Materials/ShaderFamily.h"
#include "Graphics/Materials/Texture.h"
#include "Rendering/OpenGL/RenderMaterial.h"
#include "Rendering/OpenGL/RenderTexture.h"
#include "Tests/Graphics/Noise.h"
#include "Tests/Support/MirrorTest.h"

namespace Corvane
{

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

class Materials : public MirrorTest
{
protected:
    Materials()
    {
        LoadDefaultShaderFamily(); // so that its lines are in no test's log
        log.Clear();
    }

    /// What the renderer holds.
    std::string ReadBack(const std::shared_ptr<Texture>& texture, int level = 0, int layer = 0)
    {
        // Without this the renderer might not have taken over the latest changes yet.
        Sync();
        return GetBytes(texture ? texture->render->ReadPixels(level, layer) : nullptr);
    }

    /// A DDS file of noise.
    static std::shared_ptr<Pixmap> PutImage(const std::filesystem::path& path, uint32_t seed = 1, int side = 8)
    {
        // Returned to the caller, so that a test can compare its bytes with what was loaded from
        // the file.
        const auto pixmap = MakeNoise(iVec2(side, side), TEXTURE_RGBA, seed);
        Put(path, "");
        EXPECT_TRUE(pixmap->Save(path.string(), SAVE_QUIET));
        return pixmap;
    }
};

}
