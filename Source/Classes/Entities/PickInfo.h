#pragma once

#include "Core/Object.h"
#include "Math/Mat4.h"
#include "Math/Vectors/Vec2.h"
#include "Math/Vectors/Vec3.h"
#include "Math/Vectors/iVec2.h"

#include <array>

namespace Corvane
{

class Entity;
class Face;
class Mesh;

/// Says whether an entity may be picked. The extra object is the one that the pick was given.
using PickFilter = bool (*)(std::shared_ptr<Entity> entity, std::shared_ptr<Object> extra);

/// What a segment has hit.
///
///     const PickInfo pick = world->Pick(muzzle, target, 0, true);
///     if (pick.success) pick.entity->AddPointForce(force, pick.position);
struct PickInfo
{
    /// A script's function as the filter of a pick. One that fails or gives no boolean is reported and says no.
    ///
    ///     Pick(..., PickInfo::SolPickWrapper::Filter, std::make_shared<PickInfo::SolPickWrapper>(function, extra));
    class SolPickWrapper : public Object
    {
    public:
        SolPickWrapper(LuaFunction function, LuaObject extra) : function(std::move(function)), extra(std::move(extra))
        {
        }

        static bool Filter(std::shared_ptr<Entity> entity, std::shared_ptr<Object> wrapper);

    private:
        LuaFunction function;
        LuaObject extra;
    };

    /// Fills `texcoords` from the mesh, the primitive and the position. Without them it changes nothing.
    void ComputeTexCoords();

    std::shared_ptr<Entity> GetEntity() const { return entity; }
    std::shared_ptr<Mesh> GetMesh() const { return mesh; }
    std::shared_ptr<Face> GetFace() const { return face.lock(); }

    void ListHoldings(Holdings& holdings) const;
    static void BindClass(lua_State* L);

    bool success = false;
    Vec3 position;       // in world space
    float distance = -1; // as a fraction of the segment that the entity was given
    Mat4 matrix;         // of the entity, when it is a brush
    Vec3 normal;         // in world space
    std::array<Vec2, 2> texcoords;
    std::shared_ptr<Entity> entity;
    std::shared_ptr<Mesh> mesh; // of a model or a sprite
    std::weak_ptr<Face> face;   // of a brush
    int primitive = -1;         // in the mesh; for a brush the number of its face
    int layer = -1;             // the terrain's mesh layer whose instance was hit
    iVec2 cell = iVec2(-1, -1); // of that instance
};

}
