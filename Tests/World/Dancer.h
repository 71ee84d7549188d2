#pragma once

#include "Models/Animation/Skeleton.h"
#include "Models/Primitives.h"

namespace Corvane
{

/// A box with a chain of bones and one animation, in every frame of which they are off their places.
struct Dancer
{
    explicit Dancer(const std::shared_ptr<World>& world, int bones = 1) : model(CreateBox(world))
    {
        const auto skeleton = CreateSkeleton(world);
        std::vector<KeyFrame> frames(60);
        for (int i = 0; i < 60; i++) frames[i].position.x = 1 + i / 60.0f;
        const auto sequence = CreateSequence(u"sway", 1, frames);
        for (int id = 0; id < bones; id++)
        {
            bone = CreateBone(skeleton, bone, id);
            bone->AddAnimation(sequence);
        }
        skeleton->SetBindPose();
        model->SetSkeleton(skeleton);
    }

    bool HasMoved() const { return bone->position.x > 0.5f; }

    std::shared_ptr<Model> model;
    std::shared_ptr<Bone> bone; // the last one
};

}
