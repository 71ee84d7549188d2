/*
 * Loads controller models and their textures bit by bit, by asking the runtime again in each
 * frame. `LoadMesh` enlists the textures that meshes name, and `LoadTextures` fetches them.
 */
#include "Rendering/VR/VrModelLoader.h"

#include <algorithm>

namespace Corvane::Render
{

namespace
{

constexpr int MODEL_PROPERTY = 1003;
constexpr int MOST_COMPONENTS = 256;
constexpr int TEXTURE_PATIENCE = 90; // frames; the runtime cannot tell a slow texture from one that it does not have

}

std::shared_ptr<const VrDeviceModel> VrModelLoader::LoadModel(const VrRuntime& runtime, int device, int hand)
{
    const char* const name = runtime.GetText(device, MODEL_PROPERTY);
    if (!name) return nullptr;

    VrDeviceModel model;
    model.components.resize(std::clamp(runtime.CountComponents(name), 0, MOST_COMPONENTS));
    // The body is loaded only if there are no components, so nothing is drawn twice.
    bool complete = !model.components.empty() || LoadMesh(runtime, name, model.body);
    for (int index = 0; index < std::ssize(model.components); ++index)
        if (const char* const part = runtime.GetComponentModel(name, index))
            complete &= LoadMesh(runtime, part, model.components[index]);

    // The count runs only while the meshes are complete but textures are lacking. When it reaches
    // 90, the model goes out without them; late ones still arrive through `LoadTextures`.
    if (!complete || (!HasTextures(model) && ++waited[hand] < TEXTURE_PATIENCE)) return nullptr;
    return std::make_shared<VrDeviceModel>(std::move(model));
}

bool VrModelLoader::LoadMesh(const VrRuntime& runtime, const char* name, VrModel& mesh)
{
    if (runtime.LoadModel(name, &mesh) != 0) return false;
    // A texture already enlisted keeps its flag, so it is not delivered again.
    if (mesh.texture >= 0) textures.try_emplace(mesh.texture, false);
    return true;
}

bool VrModelLoader::HasTextures(const VrDeviceModel& model) const
{
    const auto ready = [this](const VrModel& mesh)
    { return !mesh.vertices || mesh.texture < 0 || textures.at(mesh.texture); };
    return ready(model.body) && std::ranges::all_of(model.components, ready);
}

void VrModelLoader::LoadTextures(const VrRuntime& runtime, std::map<int, VrTexture>& arrived)
{
    for (auto& [number, loaded] : textures)
    {
        VrTexture texture = {};
        if (loaded || runtime.LoadTexture(number, &texture) != 0) continue;
        loaded = true;
        arrived[number] = texture;
    }
}

}
