#include "Models/ModelBase.h"

#include "Graphics/LoadAsset.h"
#include "Loaders/Loader.h"
#include "Models/Model.h"
#include "Physics/Collider.h"

#include <utility>

namespace Corvane
{

namespace
{

/// Brings back the current folder, which a loader may leave to find what its file names.
class FolderGuard
{
public:
    FolderGuard() = default;
    FolderGuard(const FolderGuard&) = delete;
    ~FolderGuard()
    {
        if (CurrentDir() != folder) ChangeDir(folder);
    }

private:
    const WString folder = CurrentDir();
};

bool HoldsModel(const ModelBase& base)
{
    return dynamic_cast<const Model*>(base.model.get()) != nullptr;
}

void PrintFailure(const WString& path, int flags)
{
    if (!(flags & LOAD_QUIET)) PrintAssetLine("Error: Failed to load model", path, CurrentDir());
}

}

ModelBase::~ModelBase()
{
    if (!path.empty()) PrintAssetLine("Deleting model", path, CurrentDir());
}

void ModelBase::Clear()
{
    model = nullptr;
    meshcollider = convexcollider = nullptr;
    occlusionhint = false;
    Asset::Clear();
}

bool ModelBase::Load(std::shared_ptr<Stream> stream, int flags)
{
    Clear();
    if (!stream) return false;
    if (!(flags & LOAD_QUIET) && !stream->path.empty()) PrintAssetLine("Loading model", stream->path, CurrentDir());

    const DocumentScope document(stream->path); // for its materials, their textures and shaders too
    const uint64_t start = stream->GetPosition();
    for (const auto& loader : std::vector(GameEngine::Get()->modelloaders))
    {
        const FolderGuard guard;
        if (LoadGuarded(*this, [&] { return loader->Load(stream, Self(), flags) && HoldsModel(*this); }))
        {
            package = stream->GetPackage();
            path = stream->path;
            secondpath = stream->packagepath;
            withouttextures = flags & LOAD_SKIP_TEXTURES;
            return true;
        }
        stream->Seek(start);
    }
    return false;
}

bool ModelBase::Reload(int flags)
{
    const auto fresh = path.empty() ? nullptr : ReadAgain(*this, flags);
    if (!fresh) return false;
    Clear();
    model = fresh->model;
    occlusionhint = fresh->occlusionhint;
    fileversion = fresh->fileversion;
    withouttextures = fresh->withouttextures;
    secondpath = fresh->secondpath;
    LoadColliderFile();
    std::static_pointer_cast<Model>(model)->BuildMeshColliders();
    return true;
}

void ModelBase::LoadColliderFile()
{
    for (const char16_t* ending : { u".collider", u".phy" })
    {
        if (FileType(path + ending) != 1) continue;
        if (auto collider = LoadCollider(path + ending)) model->SetCollider(std::move(collider));
        return;
    }
}

std::shared_ptr<Collider> ModelBase::GetCollider(bool convex)
{
    std::shared_ptr<Collider>& cached = convex ? convexcollider : meshcollider;
    if (cached || !model) return cached;
    if (convex)
        model->BuildConvexCollider(true, 1);
    else
        model->BuildCollider(true, false);
    cached = model->GetCollider();
    if (convex) model->SetCollider(meshcollider);
    return cached;
}

std::shared_ptr<Model> ModelBase::Instantiate(std::shared_ptr<World> world)
{
    const auto prototype = std::dynamic_pointer_cast<Model>(model);
    if (!prototype) return nullptr;
    const auto instance = std::static_pointer_cast<Model>(prototype->Instantiate(std::move(world)));
    instance->base = std::static_pointer_cast<ModelBase>(Self());
    instance->SetOcclusionCulling(occlusionhint, false);
    instances.Add(instance);
    return instance;
}

std::shared_ptr<Model> LoadModel(std::shared_ptr<World> world, const WString& path, int flags)
{
    const bool managed = !(flags & LOAD_UNMANAGED);
    if (const auto cached = managed ? FindCachedAsset(path) : nullptr)
    {
        const auto base = std::dynamic_pointer_cast<ModelBase>(cached);
        if (!base) return nullptr;
        const bool fits = HoldsModel(*base) && (!base->withouttextures || flags & LOAD_SKIP_TEXTURES);
        if (!fits && !base->Reload(flags)) PrintFailure(base->path, flags);
        return base->Instantiate(std::move(world));
    }

    const auto base = std::make_shared<ModelBase>();
    base->path = RealPath(path);
    if (!base->Reload(flags))
    {
        PrintFailure(std::exchange(base->path, WString()), flags);
        return nullptr;
    }
    if (managed) base->AddToCache();
    return base->Instantiate(std::move(world));
}

std::shared_ptr<Model> LoadModel(std::shared_ptr<World> world, const std::shared_ptr<Stream>& stream, int flags)
{
    if (!stream) return nullptr;
    const auto base = std::make_shared<ModelBase>();
    base->package = stream->GetPackage();
    base->path = stream->path;
    base->secondpath = stream->packagepath;
    if (base->Load(stream, flags)) return base->Instantiate(std::move(world));
    base->path.clear();
    if (!stream->path.empty()) PrintFailure(stream->path, flags);
    return nullptr;
}

}
