#pragma once

#include "Core/Asset.h"
#include "Rendering/ShaderVariant.h"

#include <array>
#include <map>
#include <set>

namespace Corvane
{

class Shader;
class ShaderModule;

namespace Render
{
class RenderShaderFamily;
}

/// The programs that one kind of surface needs: one for each pass, kind of primitive and way of moving its vertices.
///
///     material->SetShaderFamily(LoadShaderFamily(u"Shaders/Unlit.fam"));
///
/// Its file may name another family as "root", and then replaces only some of that one's members.
class ShaderFamily : public Asset
{
public:
    using StagePaths = std::array<std::string, SHADER_STAGE_COUNT>; // empty where there is no such stage

    ShaderFamily();
    ~ShaderFamily() override;

    void ListHoldings(Holdings& holdings) const override;
    static void BindClass(lua_State* L);

    void Clear() override;
    bool Reload(int flags = LOAD_DEFAULT) override;
    bool Load(std::shared_ptr<Stream> stream, int flags = LOAD_DEFAULT) override;
    std::shared_ptr<Asset> Copy() override; ///< a runtime error

    std::shared_ptr<Shader> LoadShader(const StagePaths& paths); ///< empty when a module is missing

    std::shared_ptr<ShaderFamily> root;
    std::set<std::shared_ptr<ShaderModule>> modules;
    std::vector<std::shared_ptr<Shader>> programs;
    const std::shared_ptr<Render::RenderShaderFamily> render;

private:
    class Builder;

    bool Read(const std::shared_ptr<Stream>& stream);
    std::shared_ptr<ShaderFamily> LoadRoot(WString name, const WString& folder) const;

    std::map<std::string, std::shared_ptr<ShaderModule>> named; // by the file that was read last
    std::unique_ptr<nlohmann::json> document; // "shaderfamily" of the file, laid over that of the root
};

std::shared_ptr<ShaderFamily> LoadShaderFamily(const WString& path, int flags = LOAD_DEFAULT);

constexpr char DEFAULT_SHADER_FAMILY_PATH[] = "Shaders/PBR.fam";

/// Once it has loaded it stays, so that it is not built again for every material.
std::shared_ptr<ShaderFamily> LoadDefaultShaderFamily(int flags = LOAD_DEFAULT);

}
