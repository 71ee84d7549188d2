/*
 * Turns a sprite's matrix towards the camera of the latest living view. Each view puts its camera
 * into a shared static pointer and restores the one before when it dies, so views must end in the
 * reverse order of their making, and a camera must outlive its view.
 */
#include "Entities/Sprites/SpriteView.h"

#include "Entities/Cameras/Camera.h"

#include <utility>

namespace Corvane
{

SpriteView::SpriteView(const Camera& camera) : outer(std::exchange(current, &camera)) {}

SpriteView::~SpriteView()
{
    current = outer;
}

/// The direction without its share along a unit axis; the fallback when nothing is left.
static Vec3 Flatten(const Vec3& direction, const Vec3& axis, const Vec3& fallback)
{
    const Vec3 rest = direction - axis * direction.Dot(axis);
    return rest.Dot(rest) > 1e-10f ? rest.Normalize() : fallback;
}

/// What `TurnSprite` of Shaders/Surface/Static.vert does for the picture.
Mat4 SpriteView::Turn(const Mat4& matrix, SpriteViewMode mode)
{
    if (!current || mode <= SPRITEVIEW_DEFAULT) return matrix;
    Vec3 size = matrix.GetScale();
    // A mirrored matrix gets a negative x size. Dividing by it gives a right-handed basis, which
    // the cross products below need, and multiplying by it at the end brings the mirroring back.
    if (matrix.Determinant() < 0) size.x = -size.x;
    const Vec3 x = matrix.i.xyz() / size.x;
    Vec3 y = matrix.j.xyz() / size.y, z = x.Cross(y); // also when it is scaled flat

    const Mat4& eye = current->matrix;
    const Vec3 up = eye.j.xyz().Normalize(), forward = eye.k.xyz().Normalize();
    const bool parallel = current->GetProjectionMode() == PROJECTION_ORTHOGRAPHIC;
    // In perspective each sprite has its own direction from the eye; an orthographic camera has
    // one for all.
    const Vec3 away = parallel ? forward : (matrix.t.xyz() - eye.t.xyz()).Normalize();
    switch (mode)
    {
    case SPRITEVIEW_BILLBOARD:
        z = forward;
        y = Flatten(up, z, y);
        break;
    case SPRITEVIEW_XROTATION:
        z = Flatten(away, x, z);
        y = z.Cross(x);
        break;
    case SPRITEVIEW_YROTATION: z = Flatten(away, y, z); break;
    default: y = Flatten(up, z, y);
    }
    return Mat4(Vec4(y.Cross(z) * size.x, 0), Vec4(y * size.y, 0), Vec4(z * size.z, 0), matrix.t);
}

}
