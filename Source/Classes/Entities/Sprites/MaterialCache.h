#pragma once

#include <map>
#include <memory>

namespace Corvane
{

class Material;
class ShaderFamily;
class Texture;

/// One material for each texture, and one for none, shared for as long as anybody holds it. They cast no shadows.
///
///     MaterialCache glyphs(u"Shaders/Unlit.fam", true);
///     mesh->SetMaterial(glyphs.Get(atlas));
class MaterialCache
{
public:
    MaterialCache(const char16_t* family, bool transparent) : familypath(family), transparent(transparent) {}

    std::shared_ptr<Material> Get(const std::shared_ptr<Texture>& texture);

private:
    const char16_t* familypath;
    std::shared_ptr<ShaderFamily> family; // loaded for the first material
    bool transparent;
    std::map<std::weak_ptr<Texture>, std::weak_ptr<Material>, std::owner_less<>> materials;
    size_t limit = 0; // of the entries, before those of materials that are gone are removed
};

}
