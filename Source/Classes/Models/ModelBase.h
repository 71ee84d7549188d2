#pragma once

#include "Core/Asset.h"
#include "Core/WeakList.h"

#include <array>

namespace Corvane
{

class Collider;
class Entity;
class Model;
class World;

/// A model file that has been read. Every model that `LoadModel` makes of it is an instance and keeps it alive.
///
///     auto first = LoadModel(world, u"Models/tree.mdl"), second = LoadModel(world, u"Models/tree.mdl");
///     assert(first->base == second->base && first->GetMesh(0) == second->GetMesh(0));
///
/// A loader makes a hierarchy outside any world and stores its root in `model`.
class ModelBase : public Asset
{
public:
    ~ModelBase() override;

    void Clear() override;
    bool Reload(int flags = LOAD_DEFAULT) override; ///< with the collider file beside it, if there is one
    bool Load(std::shared_ptr<Stream> stream, int flags = LOAD_DEFAULT) override;
    std::shared_ptr<Asset> Copy() override { return nullptr; }

    std::shared_ptr<Model> Instantiate(std::shared_ptr<World> world); ///< empty while the asset holds no Model
    std::shared_ptr<Collider> GetCollider(bool convex);               ///< built once

    void ListHoldings(Holdings& holdings) const override;
    static void BindClass(lua_State* L);

    std::shared_ptr<Entity> model;
    Core::WeakList<Model> instances;
    bool occlusionhint = false;   // heavy enough for its instances to be tested for occlusion
    bool withouttextures = false; // read with LOAD_SKIP_TEXTURES: a load without that flag reads the file again
    int fileversion = 0;

private:
    void LoadColliderFile();

    std::shared_ptr<Collider> meshcollider, convexcollider; // of the model, until it is read anew
};

}
