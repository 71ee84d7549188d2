#pragma once

#include "Rendering/VrState.h"

namespace Corvane::Render
{

/// Fetches the controllers' shapes and textures, which the runtime takes some frames to load.
///
///     if (!model) model = loader.LoadModel(runtime, device, hand); // in every frame
///     loader.LoadTextures(runtime, arrived);
class VrModelLoader
{
public:
    /// Empty until all its meshes and their textures are there. For textures it does not wait for ever.
    std::shared_ptr<const VrDeviceModel> LoadModel(const VrRuntime& runtime, int device, int hand);

    /// Asks for those that models have named, and adds each to `arrived` once.
    void LoadTextures(const VrRuntime& runtime, std::map<int, VrTexture>& arrived);

private:
    bool LoadMesh(const VrRuntime& runtime, const char* name, VrModel& mesh);
    bool HasTextures(const VrDeviceModel& model) const;

    std::map<int, bool> textures;          // whether each is loaded
    std::array<int, VR_HANDS> waited = {}; // frames, for textures alone
};

}
