#include "Entities/Lights/Probe.h"

#include "Files/System.h"
#include "Graphics/Materials/Texture.h"
#include "Math/Math.h"
#include "Rendering/OpenGL/Nodes/RenderLight.h"

namespace Corvane
{

static bool IsFace(CubemapFace face)
{
    return face >= CUBEMAP_POSITIVEX && face <= CUBEMAP_NEGATIVEZ;
}

std::shared_ptr<Probe> CreateProbe(const std::shared_ptr<World>& world)
{
    return std::static_pointer_cast<Probe>(CreateLight(world, LIGHT_PROBE));
}

Probe::Probe() : Light(LIGHT_PROBE, Vec2(0.1f, 5.01f)) {}

void Probe::SetMaps(const std::shared_ptr<Texture>& specular, const std::shared_ptr<Texture>& diffuse)
{
    if (!specular || !diffuse || specular->GetType() != TEXTURE_CUBE || diffuse->GetType() != TEXTURE_CUBE)
        return Print("Error: Texture must be a cube map.");
    Post(GetRenderLight(), &Render::RenderLight::SetProbeTextures, diffuse->render, specular->render);
}

void Probe::SetFadeDistance(float distance, CubemapFace face)
{
    if (!IsFace(face) || !Differs(descriptor.fadeDistances[face], distance)) return;
    descriptor.fadeDistances[face] = distance;
    SendDescriptor();
}

float Probe::GetFadeDistance(CubemapFace face) const
{
    if (!IsFace(face)) RuntimeError("Index out of range.");
    return descriptor.fadeDistances[face];
}

bool Probe::IntersectsPoint(const Vec3& position, float radius) const
{
    return localbounds.IntersectsPoint(matrix.Inverse() * position, radius);
}

Aabb Probe::ComputeLocalBounds() const
{
    return Aabb(Vec3(-0.5f), Vec3(0.5f));
}

}
