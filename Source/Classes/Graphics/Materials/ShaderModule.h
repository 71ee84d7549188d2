#pragma once

#include "Core/Asset.h"
#include "Rendering/ShaderVariant.h"

namespace Corvane
{

namespace Render
{
class RenderShaderModule;
}

/// One stage of a GPU program, from one file: GLSL text or SPIR-V.
///
///     shader->SetModule(LoadShaderModule(u"Shaders/Sky.frag"), STAGE_FRAGMENT);
///
/// The file's name tells the stage: vert, tesc, tese, geom, frag or comp, with ".spv" behind it for SPIR-V. In text,
/// `#include "name"` stands for that file, named from the folder of the file that holds the line.
class ShaderModule : public Asset
{
public:
    ShaderModule();

    void Clear() override;
    bool Reload(int flags = LOAD_DEFAULT) override; ///< the programs that hold it are linked anew
    bool Load(std::shared_ptr<Stream> stream, int flags = LOAD_DEFAULT) override;
    std::shared_ptr<Asset> Copy() override; ///< a runtime error

    std::vector<WString> sourcefiles; // by the number that they have in the compiler's messages
    const std::shared_ptr<Render::RenderShaderModule> render;
};

std::shared_ptr<ShaderModule> LoadShaderModule(const WString& path, int flags = LOAD_DEFAULT);

}
