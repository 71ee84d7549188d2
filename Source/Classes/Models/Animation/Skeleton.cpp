#include "Models/Animation/Skeleton.h"

#include "Core/GameEngine.h"
#include "Core/IDSystem.h"
#include "Entities/Entity.h"
#include "Models/Animation/AnimSkeleton.h"
#include "Models/Model.h"
#include "Models/RequireIndex.h"
#include "PluginSDK/half.h"
#include "Rendering/OpenGL/Nodes/RenderNode.h"
#include "Rendering/OpenGL/Nodes/RenderSkeleton.h"
#include "World/World.h"

#include <algorithm>
#include <utility>

namespace Corvane
{

using Animation::AnimSkeleton;

namespace
{

constexpr const char16_t* OUT_OF_RANGE = u"Index out of range.";

struct Registry
{
    std::vector<std::weak_ptr<Skeleton>> slots;
    const std::shared_ptr<Core::IDSystem> numbers = Core::CreateIDSystem();
};

Registry& GetRegistry()
{
    static auto& registry = *new Registry; // skeletons may outlive the statics
    return registry;
}

std::shared_ptr<Render::RenderSkeleton> CreateMirror()
{
    const auto slot = GetRegistry().numbers->CreateHandle();
    return std::make_shared<Render::RenderSkeleton>(slot->GetID(), slot);
}

void MoveAttachments(Bone& bone)
{
    bone.UpdateAttachments();
    for (const auto& kid : bone.kids) MoveAttachments(*kid);
}

Bone& RequireRoot(const Skeleton& skeleton)
{
    if (!skeleton.root) RuntimeError(OUT_OF_RANGE);
    return *skeleton.root;
}

}

std::shared_ptr<Skeleton> CreateSkeleton(std::shared_ptr<World> world)
{
    auto skeleton = std::make_shared<Skeleton>();
    skeleton->world = world;
    skeleton->Register();
    return skeleton;
}

std::shared_ptr<Bone> CreateBone(const std::shared_ptr<Skeleton>& skeleton, const std::shared_ptr<Bone>& parent, int id)
{
    const auto bone = std::make_shared<Bone>(parent, skeleton);
    bone->id = std::max(id, -1);
    if (parent) parent->kids.push_back(bone);
    if (!skeleton) return bone;

    if (!parent) skeleton->root = bone;
    if (id >= skeleton->CountBones()) skeleton->bones.resize(id + size_t(1));
    if (id >= 0) skeleton->bones[id] = bone;
    skeleton->outdated = true;
    return bone;
}

Skeleton::Skeleton() : animskeleton(std::make_shared<AnimSkeleton>()), renderskeleton(CreateMirror()) {}

void Skeleton::Register()
{
    slot = renderskeleton->id;
    auto& slots = GetRegistry().slots;
    if (slot >= std::ssize(slots)) slots.resize(slot + 1);
    slots[slot] = animskeleton->skeleton = std::static_pointer_cast<Skeleton>(Self());
    GameEngine::Get()->skeletonslots = static_cast<int>(slots.size());
}

Skeleton::~Skeleton()
{
    if (slot >= 0) GetRegistry().slots[slot].reset();
}

std::shared_ptr<Skeleton> Skeleton::FindBySlot(int slot)
{
    const auto& slots = GetRegistry().slots;
    return slot >= 0 && slot < std::ssize(slots) ? slots[slot].lock() : nullptr;
}

std::shared_ptr<Skeleton> Skeleton::Copy(std::shared_ptr<World> target) const
{
    const auto copy = CreateSkeleton(std::move(target));
    copy->bones.resize(bones.size());
    std::vector<std::pair<const Bone*, std::shared_ptr<Bone>>> waiting; // each with the copy of its parent
    if (root) waiting.emplace_back(root.get(), nullptr);
    for (size_t i = 0; i < waiting.size(); i++)
    {
        const Bone& source = *waiting[i].first;
        const auto bone = CreateBone(copy, waiting[i].second, source.id);
        bone->CopyState(source);
        for (const auto& kid : source.kids) waiting.emplace_back(kid.get(), bone);
    }
    copy->bonedata = bonedata;
    copy->WriteBoneData();
    return copy;
}

std::shared_ptr<Bone> Skeleton::GetBone(int index) const
{
    RequireIndex(index, MAX_BONES, OUT_OF_RANGE);
    return index < CountBones() ? bones[index] : nullptr;
}

Mat4 Skeleton::GetBoneMatrix(int index) const
{
    RequireIndex(index, std::min(bones.size(), bonedata.size()), OUT_OF_RANGE);
    if (!bones[index]) RuntimeError(u"Bone does not exist.");
    return bones[index]->matrix;
}

std::shared_ptr<Bone> Skeleton::FindBone(const WString& name, bool casesensitive) const
{
    const WString lower = name.Lower();
    for (const auto& bone : bones)
        if (bone && (casesensitive ? bone->name == name : bone->name.Lower() == lower)) return bone;
    return nullptr;
}

std::vector<Bone*> Skeleton::GetTree() const
{
    return root ? root->GetSubtree() : std::vector<Bone*>();
}

void Skeleton::SetBindPose()
{
    for (Bone* bone : GetTree())
    {
        bone->ComputeMatrix();
        bone->restpose = { bone->position, bone->scale, bone->quaternion };
        bone->restmatrix = bone->matrix;
        bone->inversebindmatrix = bone->matrix.Inverse();
        bone->farthest = -1;
        bone->largest = 0;
    }
    outdated = true;
    UpdateBoneData();
    BoundsChanged();
}

void Skeleton::UpdateBoneData()
{
    if (root) root->UpdateMatrix(true);
    bonedata.assign(bones.size(), Animation::PackedBone());
    for (size_t i = 0; i < bones.size(); i++)
    {
        if (!bones[i]) continue;
        const Mat4 skinning = bones[i]->matrix * bones[i]->inversebindmatrix;
        bonedata[i] = Animation::PackedBone(skinning);
        bonedata[i].scale = FloatToHalf(skinning.i.xyz().Length());
    }
    WriteBoneData();
}

void Skeleton::WriteBoneData()
{
    if (bonedata.empty()) return;
    GameEngine::Get()->WriteAnimationBuffer(slot, bonedata.data(), std::min<int>(std::ssize(bonedata), MAX_BONES));
}

void Skeleton::QueueBoneData()
{
    auto& pending = GameEngine::Get()->pendingskeletons;
    if (!pending.Contains(this)) pending.Insert(std::static_pointer_cast<Skeleton>(Self()));
}

/// `way` is the farthest that a bone has gone.
void Skeleton::NotifyModels(float way)
{
    for (const auto& model : models.Lock())
    {
        const Vec3 scale = model->matrix.GetScale();
        model->QueueShadowUpdate();
        Post(model->rendernode, &Render::RenderNode::Deform, way * std::max({ scale.x, scale.y, scale.z }));
    }
}

void Skeleton::BoundsChanged()
{
    for (const auto& model : models.Lock()) static_cast<Model&>(*model).DrawnShapeChanged();
}

void Skeleton::RemoveModel(Entity& model)
{
    models.Erase(&model);
    const auto release = [&](const Bone::Attachment& record)
    {
        if (record.model.lock().get() != &model) return false;
        if (const auto entity = record.entity.lock()) entity->attachedbone.reset();
        return true;
    };
    for (Bone* bone : GetTree()) std::erase_if(bone->attachments, release);
}

int Skeleton::FindAnimation(const WString& name) const
{
    const WString lower = name.Lower();
    for (int index = 0; index < CountAnimations(); index++)
        if (root->animations[index]->name.Lower() == lower) return index;
    return -1;
}

// The animation side shares the sequences and reads neither of these two.
void Skeleton::SetAnimationName(int index, const WString& name)
{
    for (Bone* bone : GetTree())
        if (index >= 0 && index < std::ssize(bone->animations)) bone->animations[index]->name = name;
}

void Skeleton::SetAnimationSpeed(int index, float speed)
{
    for (Bone* bone : GetTree())
        if (index >= 0 && index < std::ssize(bone->animations)) bone->animations[index]->speed = speed;
}

void Skeleton::RemoveAnimation(int index)
{
    RequireRoot(*this).RemoveAnimation(index);
}

void Skeleton::ExtractAnimation(int index, int start, int end)
{
    RequireRoot(*this).ExtractAnimation(index, start, end);
}

void Skeleton::CropAnimation(int index, int start, int end)
{
    RequireRoot(*this).CropAnimation(index, start, end);
}

void Skeleton::AddHook(int animation, int frame, FrameCallback callback, std::shared_ptr<Object> extra)
{
    const Animation::FrameHook hook{ callback, frame, animation, extra, extra != nullptr, animskeleton->skeleton };
    Send(GetWorld(), [hook](AnimSkeleton& side) { side.AddFrameHook(hook); });
}

std::optional<Animation::PlayRequest> Skeleton::MakeRequest(World& target, int index, float speed, int blendtime,
                                                            int mode, int startframe, int layer) const
{
    if (index < 0 || index >= CountAnimations()) return std::nullopt;
    const Sequence& sequence = *root->animations[index];
    const float share = static_cast<float>(startframe) / static_cast<float>(sequence.keyframes.size());
    const float offset = sequence.length * 1000 * share;
    return Animation::PlayRequest{ .time = target.GetTime(),
                                   .sequence = index,
                                   .speed = speed * sequence.speed,
                                   .blendtime = std::max(blendtime, 0),
                                   .mode = mode,
                                   .offset = std::isfinite(offset) ? int(std::clamp(offset, -2e9f, 2e9f)) : 0,
                                   .layer = layer };
}

/// Queues a request in a world, if there is one, behind the bones that it needs.
void Skeleton::Send(const std::shared_ptr<World>& target, Request request)
{
    if (!target) return;
    if (world.expired()) world = target;
    if (outdated) SendBones(*target);
    target->requestedskeletons.Insert(animskeleton->skeleton.lock());
    target->animationrequests.push_back([side = animskeleton, request = std::move(request)] { request(*side); });
}

void Skeleton::SendToBone(const Bone& bone, std::function<void(AnimSkeleton&, int)> request)
{
    const auto target = GetWorld();
    if (target && outdated) SendBones(*target);
    Send(target,
         [request = std::move(request), index = bone.animationindex](AnimSkeleton& side) { request(side, index); });
}

void Skeleton::SendBones(World& target)
{
    for (const auto& bone : std::exchange(sentbones, {})) bone->animationindex = -1;
    const std::vector<Bone*> tree = GetTree();
    const auto list = std::make_shared<std::vector<Animation::AnimBone>>(tree.size());
    for (int i = 0; i < std::ssize(tree); i++)
    {
        Bone& bone = *tree[i];
        Animation::AnimBone& copy = (*list)[i];
        copy.pose = copy.beneath = { bone.position, bone.scale, bone.quaternion };
        copy.matrix = bone.matrix;
        copy.inversebindmatrix = bone.inversebindmatrix;
        copy.id = bone.id;
        copy.end = i + 1;
        copy.animations = bone.animations;
        copy.parent = i == 0 ? -1 : bone.GetParent()->animationindex;
        bone.animationindex = i;
        sentbones.push_back(std::static_pointer_cast<Bone>(bone.Self()));
    }
    for (size_t i = tree.size(); i-- > 1;)
    {
        int& end = (*list)[(*list)[i].parent].end;
        end = std::max(end, (*list)[i].end);
    }
    outdated = false;
    target.animationrequests.push_back([side = animskeleton, list, entries = bones.size(), version = ++sentversion]
                                       { side->SetBones(std::move(*list), entries, version); });
}

void Skeleton::SendAnimationLists(Bone& top)
{
    BoundsChanged();
    if (world.expired()) outdated = true;
    if (outdated) return;
    for (const Bone* bone : top.GetSubtree())
        SendToBone(*bone,
                   [list = bone->animations](AnimSkeleton& side, int index) { side.SetAnimations(index, list); });
}

const Bone* Skeleton::FindSentBone(int index) const
{
    return animskeleton->version == sentversion ? sentbones[index].get() : nullptr;
}

void Skeleton::ReceivePose(bool sampled)
{
    bool attached = true, moved = false;
    float way = 0;
    if (sampled && animskeleton->version == sentversion)
    {
        attached = false;
        for (size_t i = 0; i < sentbones.size(); i++)
        {
            Bone& bone = *sentbones[i];
            const Animation::AnimBone& posed = animskeleton->bones[i];
            moved = moved || bone.matrix != posed.matrix;
            way = std::max(way, bone.matrix.GetTranslation().DistanceToPoint(posed.matrix.GetTranslation()));
            attached |= !bone.attachments.empty();
            bone.position = posed.pose.position;
            bone.scale = posed.pose.scale;
            bone.quaternion = posed.pose.rotation;
            bone.matrix = posed.matrix;
        }
        bonedata = animskeleton->bonedata;
        WriteBoneData();
    }
    if (attached && root) MoveAttachments(*root);
    if (!moved) return;
    for (const auto& model : models.Lock()) model->SyncPhysicsMatrix();
    NotifyModels(way);
}

}
