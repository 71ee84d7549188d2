#pragma once

// For the source files of this folder.

#include "Loaders/Models/Gltf/GltfFile.h"

namespace Corvane
{
class Material;
}

namespace Corvane::Gltf
{

/// Which texture coordinates a texture reads, and how it moves them first.
struct Mapping
{
    bool operator==(const Mapping&) const = default;

    uint64_t set = 0;
    Vec2 scale{ 1, 1 }, offset;
    float rotation = 0; // radians
};

/// A material, and the one mapping that its meshes work into their first set of coordinates.
struct Look
{
    std::shared_ptr<Material> material;
    Mapping mapping;
};

/// The materials and textures of a file, each made when it is first asked for.
class Materials
{
public:
    explicit Materials(File& file) : file(file) {}

    const Look& Get(const json& primitive);

private:
    /// How a texture is sampled. These are settings of a `Texture`, so an image needs one for each that is in use.
    struct Sampler
    {
        auto operator<=>(const Sampler&) const = default;

        int clampmode = 0;
        bool nearest = false;
    };

    Look Read(const json& object);
    Mapping ReadTextures(const json& object, Material& material);
    void ReadValues(const json& object, Material& material);
    void ReadOwnForm(const json& object, Material& material);

    Sampler ReadSampler(const json& texture);
    std::shared_ptr<Texture> GetTexture(const json& reference);
    WString GetTexturePath(const json& reference);
    std::shared_ptr<Texture> GetImage(const json& image, const Sampler& sampler);
    std::shared_ptr<Texture> LoadImage(const json& image, bool shared);

    File& file;
    std::map<std::optional<size_t>, Look> looks;
    std::map<std::string, std::map<Sampler, std::shared_ptr<Texture>>> images; // by where their bytes are
};

}
