#pragma once

#include "Graphics/Materials/Material.h"
#include "Graphics/Materials/Texture.h"
#include "Models/Mesh.h"
#include "Models/Model.h"
#include "Models/Primitives.h"
#include "Tests/Support/Stage.h"

namespace Corvane::Shading
{

/// The linear light that a point of the world must send to the camera.
struct Sample
{
    Vec3 point, light;
    float tolerance = 0.02f; // on the screen
};

/// A stage without any light, and a white, matte wall of 4 x 4 that fills the view's height at z = 2.
class Studio : public Stage
{
protected:
    Studio();

    /// A square that faces -z, with a picture upright on it.
    std::shared_ptr<Model> AddSquare(const Vec3& center, float size, const std::shared_ptr<Material>& material,
                                     int type = MESH_TRIANGLES);

    template<class T>
    std::shared_ptr<T> Keep(std::shared_ptr<T> entity, const Vec3& position)
    {
        entity->SetPosition(position);
        kept.push_back(entity);
        return entity;
    }

    Vec3 GetColorAt(const Vec3& point) const; ///< in the last picture
    testing::AssertionResult Sees(const std::vector<Sample>& samples);

    const std::shared_ptr<Material> paint = CreateMaterial();
    std::shared_ptr<Model> wall;
    std::vector<std::shared_ptr<Entity>> kept;
};

inline const Vec3 BLACK(0), WHITE(1), RED(1, 0, 0), GREEN(0, 1, 0), BLUE(0, 0, 1), YELLOW(1, 1, 0);

// Points of the wall.
inline const Vec3 MIDDLE(0, 0, 2), TOP_LEFT(-1, 1, 2), TOP_RIGHT(1, 1, 2), BOTTOM_LEFT(-1, -1, 2),
    BOTTOM_RIGHT(1, -1, 2);

Vec3 Encode(const Vec3& light, float gamma = 2.2f);
Vec3 Decode(const Vec3& stored);
Vec4 Opaque(const Vec3& color);

/// Row by row from the top; square, with sharp texels.
std::shared_ptr<Texture> MakeTexture(const std::vector<Vec4>& texels);
std::shared_ptr<Texture> MakeQuarters(); ///< red and green above blue and yellow

/// Each face of one colour, in the order +x, -x, +y, -y, +z, -z.
std::shared_ptr<Texture> MakeCube(const std::array<Vec3, 6>& faces, TextureFormat format = TEXTURE_RGBA);
std::shared_ptr<Texture> MakeCube(const Vec3& color, TextureFormat format = TEXTURE_RGBA);

/// Appendix B of glTF 2.0 as it stands there, for a light with the irradiance pi.
Vec3 Reflect(const Vec3& base, float metalness, float roughness, const Vec3& normal, const Vec3& tolight,
             const Vec3& tocamera);

}
