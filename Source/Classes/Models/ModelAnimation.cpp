#include "Entities/Pivot.h"
#include "Models/Animation/AnimSkeleton.h"
#include "Models/Animation/PoseBounds.h"
#include "Models/Animation/Skeleton.h"
#include "Models/Model.h"
#include "Models/RequireIndex.h"
#include "Rendering/OpenGL/Nodes/RenderNode.h"

namespace Corvane
{

using Animation::AnimSkeleton;

void Model::SetSkeleton(std::shared_ptr<Skeleton> replacement)
{
    if (replacement == skeleton) return;
    if (skeleton) skeleton->RemoveModel(*this);
    skeleton = std::move(replacement);
    if (skeleton) skeleton->models.Insert(GetSelf());
    Post(rendernode, &Render::RenderNode::SetSkeleton, skeleton ? skeleton->renderskeleton : nullptr);
    DrawnShapeChanged();
    QueueShadowUpdate();
}

int Model::FindFigure() const
{
    int steps = 1;
    for (const Entity* above = skeleton || lostfigure ? parent : nullptr; above; above = above->parent, steps++)
    {
        if (steps == lostfigure && IsLost(*above)) return steps;
        const auto* const model = dynamic_cast<const Model*>(above);
        if (model && skeleton && model->skeleton == skeleton) return steps;
    }
    return 0;
}

void Model::ShareSkeleton(int steps)
{
    const Entity* figure = this;
    for (int i = 0; figure && i < steps; i++) figure = figure->parent;
    lostfigure = figure && IsLost(*figure) ? steps : 0;
    if (const auto* const model = dynamic_cast<const Model*>(figure); model && model->skeleton)
        SetSkeleton(model->skeleton);
}

void Model::DrawnShapeChanged()
{
    posebounds.reset();
    relief.reset();
    InvalidateRecursiveBounds();
}

/// Whatever the figure does, it stays within this box: so a frame costs nothing.
const Aabb& Model::GetPoseBounds()
{
    if (!posebounds)
        posebounds =
            localbounds.Merged(Animation::GetPoseBounds(skeleton->GetTree(), lods[0]->meshes).value_or(localbounds));
    return *posebounds;
}

int Model::CountAnimations() const
{
    return skeleton ? skeleton->CountAnimations() : 0;
}

int Model::FindAnimation(const WString& name) const
{
    return skeleton ? skeleton->FindAnimation(name) : -1;
}

const Sequence& Model::GetSequence(int index) const
{
    RequireIndex(index, CountAnimations(), u"Index out of range.");
    return *skeleton->root->animations[index];
}

int Model::CountAnimationFrames(int index) const
{
    return static_cast<int>(GetSequence(index).keyframes.size());
}

WString Model::GetAnimationName(int index) const
{
    return GetSequence(index).name;
}

float Model::GetAnimationSpeed(int index) const
{
    return GetSequence(index).speed;
}

float Model::GetAnimationLength(int index) const
{
    return GetSequence(index).length * 1000;
}

void Model::Animate(int index, float speed, int blendtime, int mode, int startframe, int layer)
{
    const auto own = GetWorld();
    if (!skeleton || !own) return;
    if (const auto request = skeleton->MakeRequest(*own, index, speed, blendtime, mode, startframe, layer))
        skeleton->Send(own, [request](AnimSkeleton& side) { side.Animate(*request); });
    QueueShadowUpdate(); // only what a picture or a shadow shows is animated
}

bool Model::Animate(const WString& name, float speed, int blendtime, int mode, int startframe, int layer)
{
    const int index = FindAnimation(name);
    Animate(index, speed, blendtime, mode, startframe, layer);
    return index >= 0;
}

void Model::StopAnimation(int layer)
{
    if (skeleton) skeleton->Send(GetWorld(), [layer](AnimSkeleton& side) { side.StopAnimation(layer); });
}

void Model::StopAnimation()
{
    if (skeleton) skeleton->Send(GetWorld(), &AnimSkeleton::StopAnimations);
}

bool Model::LoadAnimations(const WString& path, int flags)
{
    if (!skeleton) return false;
    const auto source = LoadModel(nullptr, path, flags);
    if (!source) return false;
    if (!source->skeleton)
    {
        Print("Error: Model does not contain a skeleton");
        return false;
    }
    if (skeleton->root) skeleton->root->AddAnimations(source->skeleton->root);
    return true;
}

}
