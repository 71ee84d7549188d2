#pragma once

#include "Core/Asset.h"
#include "Core/WeakSet.h"

#include <array>

namespace Corvane
{

class Camera;
class Shader;

namespace Render
{
class RenderPostEffect;
}

/// Full-screen passes that a camera runs over its picture.
///
///     camera->AddPostEffect(LoadPostEffect(u"Effects/Refraction.fx"));
class PostEffect : public Asset
{
public:
    PostEffect();
    ~PostEffect() override;

    void ListHoldings(Holdings& holdings) const override;

    static void BindClass(lua_State* L);

    void Clear() override;
    bool Reload(int flags = LOAD_DEFAULT) override; ///< its cameras follow
    bool Load(std::shared_ptr<Stream> stream, int flags = LOAD_DEFAULT) override;
    std::shared_ptr<Asset> Copy() override; ///< a runtime error

    Core::WeakSet<Camera> cameras;                    // that have added it
    int id = 0;                                       // a new one with every `Clear`
    std::array<float, 64> parameters = {};            // of the file; an integer keeps its bits
    std::vector<std::shared_ptr<Shader>> programs;    // of all subpasses
    std::shared_ptr<Render::RenderPostEffect> render; // a new one with every `Clear`

private:
    bool Read(const std::shared_ptr<Stream>& stream, int flags);
    void RefreshCameras();
};

std::shared_ptr<PostEffect> LoadPostEffect(const WString& path, int flags = LOAD_DEFAULT);

}
