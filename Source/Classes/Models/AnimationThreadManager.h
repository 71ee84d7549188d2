#pragma once

#include "Core/ThreadManager.h"

namespace Corvane::Animation
{

/// One of the workers among which skeletons are shared out.
class AnimationThreadManager : public Core::ThreadManager
{
public:
    explicit AnimationThreadManager(int index) : index(index) { resultmode = AWAITED; }

    const int index;
};

}
