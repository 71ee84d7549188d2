#include "Models/Animation/Sequence.h"

#include "Models/Animation/AnimationThreadManager.h"

namespace Corvane
{

void Sequence::SetKeyFrames(std::vector<KeyFrame> frames)
{
    Animation::AnimationThreadManager::WaitUntilIdle();
    keyframes = std::move(frames);
    length = static_cast<float>(keyframes.size()) * FRAME_TIME;
}

std::shared_ptr<Sequence> CreateSequence(const WString& name, float speed, std::vector<KeyFrame> keyframes)
{
    auto sequence = std::make_shared<Sequence>();
    sequence->name = name;
    sequence->speed = speed;
    sequence->length = static_cast<float>(keyframes.size()) * Sequence::FRAME_TIME;
    sequence->keyframes = std::move(keyframes);
    return sequence;
}

}
