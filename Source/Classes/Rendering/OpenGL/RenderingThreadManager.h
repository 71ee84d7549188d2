#pragma once

#include "Rendering/Culling/CullingThreadManager.h"

namespace Corvane::Render
{

/// The worker that draws.
class RenderingThreadManager : public Core::ThreadManager
{
public:
    explicit RenderingThreadManager(const std::shared_ptr<Culling::CullingThreadManager>& culling) : culling(culling)
    {
        workerpriority = 1;
    }

    const std::shared_ptr<Culling::CullingThreadManager> culling;
};

}
