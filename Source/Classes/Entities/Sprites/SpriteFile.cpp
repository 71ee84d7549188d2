// Sprites and particle emitters in maps.

#include "Entities/KindObject.h"
#include "Entities/Sprites/ParticleEmitter.h"
#include "Entities/Sprites/Sprite.h"
#include "Files/Stream.h"
#include "Graphics/Font.h"
#include "Graphics/Materials/Material.h"
#include "Graphics/Materials/Texture.h"
#include "Models/Mesh.h"

namespace Corvane
{

using namespace KindObject;

// Puts what is the sprite's own under "sprite" and leaves the rest to Entity::Save. Keys with
// nothing to tell are left out: the size of a text, which is zero, or the text of a quad. When the
// material cannot be saved, this returns false before Entity::Save has run, and the object stays
// partly filled.
bool Sprite::Save(Json& object, std::shared_ptr<Stream> stream, std::shared_ptr<Scene> scene, int flags,
                  std::shared_ptr<Object> extra)
{
    Json& sprite = object["sprite"];
    sprite["viewmode"] = static_cast<int>(viewmode);
    if (size != iVec2()) sprite["size"] = { size.x, size.y };
    if (!text.empty()) sprite["text"] = std::string(text.ToUtf8());
    // A text of one letter has four positions too, hence the test for a font. The positions are
    // kept without the handle, so the mesh's first vertex less the first of them is the handle. A
    // quad of 64 by 32 whose handle is -32, 0 is written as 64, 32, -32, 0.
    if (const auto& corners = shape->positions; !style.font && corners.size() == 4)
    {
        const Vec3 handle = shape->mesh->vertices[0].position - corners[0];
        sprite["quad"] = { corners[1].x, corners[2].y, handle.x, handle.y };
        if (shape->mesh->type == MESH_LINES) sprite["outline"] = true;
    }
    // Without a scene, a material that has no path is left out and the sprite is still saved.
    if (const auto& material = GetMesh()->materials[0]; scene || !GetPath(material).empty())
        if (!SavePackedMaterial(sprite["material"], material, scene, stream, flags)) return false;
    return Entity::Save(object, stream, scene, flags, extra);
}

// The mesh must be there already: this changes its handle and material but builds no quad. Both
// belong to the shared shape, so instances change along with this sprite. Of the quad's four
// numbers it takes the last two.
bool Sprite::Load(Json& object, std::shared_ptr<Stream> stream, std::shared_ptr<Scene> scene, int flags,
                  std::shared_ptr<Object> extra)
{
    const uint64_t start = stream ? stream->GetPosition() : 0;
    if (!Entity::Load(object, stream, scene, flags, extra)) return false;
    // Whoever reads the stream next finds it where it stood before Entity::Load, unless that call
    // failed.
    if (stream) stream->Seek(start);

    const Json* const sprite = Find(*this, object, "sprite");
    if (!sprite) return true;
    if (const Json& mode = Member(*sprite, "viewmode"); mode.is_number())
        SetViewMode(static_cast<SpriteViewMode>(ToInt(mode)));
    if (const Json& quad = Member(*sprite, "quad"); IsArray(quad, 4) && quad[2].is_number() && quad[3].is_number())
        SetHandle(quad[2].get<float>(), quad[3].get<float>());
    const Json& reference = Member(*sprite, "material");
    // A material that loads replaces the mesh's, a literal 0 takes it away, and a reference that
    // is missing or does not load leaves it alone.
    const auto material = LoadMaterialReference(reference, scene, GetMesh()->materials[0]);
    if (material || reference == 0) GetMesh()->SetMaterial(material);
    // Letters carry texture coordinates of one atlas, so they must be laid out again when the
    // loaded material shows another. The member is emptied first, so that SetText gets a text that
    // differs from the stored one.
    const auto atlas = style.font ? style.font->GetTexture(style.size) : nullptr;
    const auto texture = atlas && material ? material->GetTexture() : nullptr;
    if (texture && texture != atlas && texture->IsDrawn()) // the text, which stays, may be in another one by now
        SetText(std::exchange(text, WString()));
    return true;
}

// Particle emitters

/// An element that is missing or no number throws the reader's type error.
template<class Vector>
static Vector ToVector(Json array)
{
    // The array is a copy because operator[] of a Json that is not const pads a short array with
    // nulls, on which get throws. With two numbers for a Vec3, index 2 yields such a null. On a
    // const array the same index would be undefined behaviour.
    Vector vector;
    for (size_t i = 0; i < LENGTH<Vector>; i++) vector[i] = array[i].get<float>();
    return vector;
}

// Save and Load both walk this table, so a key and its getter and setter stay together.
static constexpr std::tuple EMITTER_SETTINGS = {
    Setting{ "looping", &ParticleEmitter::GetLooping, &ParticleEmitter::SetLooping },
    Setting{ "viewmode", &ParticleEmitter::GetParticleViewMode, &ParticleEmitter::SetParticleViewMode },
};

// The material goes first: when it fails, neither the settings nor the entity's own data are
// written.
bool ParticleEmitter::Save(Json& object, std::shared_ptr<Stream> stream, std::shared_ptr<Scene> scene, int flags,
                           std::shared_ptr<Object> extra)
{
    Json& emitter = object["particleemitter"];
    if (!SaveMaterial(emitter["material"], mesh->materials[0], scene, stream, flags)) return false;
    emitter["particlecount"] = particles.size();
    emitter["emissionfrequency"] = static_cast<uint32_t>(settings.frequency);
    emitter["emissionquantity"] = settings.quantity;
    emitter["emissionarea"] = ToNumbers(settings.area);
    emitter["emissionshape"] = static_cast<int>(settings.shape);
    emitter["particlevelocity"] = ToNumbers(settings.velocity);
    emitter["particleacceleration"] = ToNumbers(settings.acceleration);
    emitter["particlesize"] = ToNumbers(settings.size);
    emitter["particlecolor"] = Json::array({ ToNumbers(settings.color[0]), ToNumbers(settings.color[1]) });
    emitter["particleradius"] = ToNumbers(settings.radius);
    emitter["particlerotationspeed"] = ToNumber(settings.rotationspeed);
    emitter["particleturbulence"] = ToNumber(settings.turbulence);
    emitter["particlerandomvelocity"] = ToNumbers(settings.spread);
    emitter["particlevelocityglobal"] = settings.globalvelocity;
    SaveSettings(*this, emitter, EMITTER_SETTINGS);
    return Entity::Save(object, stream, scene, flags, extra);
}

// Takes the settings before Entity::Load runs, the other way round than a sprite does. An object
// without the emitter's key still loads as an entity.
bool ParticleEmitter::Load(Json& object, std::shared_ptr<Stream> stream, std::shared_ptr<Scene> scene, int flags,
                           std::shared_ptr<Object> extra)
{
    const Json* const emitter = Find(*this, object, "particleemitter");
    if (!emitter) return Entity::Load(object, stream, scene, flags, extra);

    // Vectors want an array, other types a number; anything else leaves the setting as it was.
    // Floats are taken directly, enums go through ToInt and a cast. An array that is too short
    // throws in ToVector.
    const auto read = [&]<class T>(const char* key, T& setting)
    {
        const Json& value = Member(*emitter, key);
        if constexpr (std::is_class_v<T>)
            setting = value.is_array() ? ToVector<T>(value) : setting;
        else if (value.is_number())
            setting = std::is_floating_point_v<T> ? value.get<T>() : static_cast<T>(ToInt(value));
    };
    const Json& reference = Member(*emitter, "material");
    const auto material = LoadMaterialReference(reference, scene, mesh->materials[0]);
    if (material || reference == 0) SetMaterial(material);
    // A count of 100 is taken, while -1 and 100.0 are ignored, since the reader does not class
    // them as unsigned.
    if (const Json& count = Member(*emitter, "particlecount"); count.is_number_unsigned())
        SetParticleCount(ToInt(count));
    read("particlevelocity", settings.velocity);
    read("particleacceleration", settings.acceleration);
    read("emissionarea", settings.area);
    read("emissionshape", settings.shape);
    if (const Json& value = Member(*emitter, "emissionfrequency"); value.is_number())
        SetEmissionFrequency(ToInt(value));
    if (const Json& value = Member(*emitter, "emissionquantity"); value.is_number()) SetEmissionQuantity(ToInt(value));
    read("particlerotationspeed", settings.rotationspeed);
    read("particleradius", settings.radius);
    read("particlesize", settings.size);
    // Copied for the same reason as in ToVector: a missing second colour becomes null and throws.
    // Both are converted before the setting changes.
    if (Json colors = Member(*emitter, "particlecolor"); colors.is_array())
        settings.color = { ToVector<Vec4>(colors[0]), ToVector<Vec4>(colors[1]) };
    read("particleturbulence", settings.turbulence);
    read("particlerandomvelocity", settings.spread);
    if (const Json& global = Member(*emitter, "particlevelocityglobal"); global.is_boolean())
        settings.globalvelocity = global;
    LoadSettings(*this, *emitter, EMITTER_SETTINGS);
    return Entity::Load(object, stream, scene, flags, extra);
}

}
