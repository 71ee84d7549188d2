#pragma once

#include "Rendering/Mirror.h"

namespace Corvane::Core
{
class IDHandle;
}

namespace Corvane::Render
{

/// Tells the nodes of a skeleton where its bones lie in the bone buffer.
class RenderSkeleton : public Mirror
{
public:
    explicit RenderSkeleton(int32_t id, std::shared_ptr<Core::IDHandle> slot = nullptr) : id(id), slot(std::move(slot))
    {
    }

    const int32_t id;

private:
    const std::shared_ptr<Core::IDHandle> slot; // no other skeleton gets it while a list may name this one
};

}
