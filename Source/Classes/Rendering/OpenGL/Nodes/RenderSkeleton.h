#pragma once

#include "Rendering/Mirror.h"

namespace Corvane::Render
{

/// Tells the nodes of a skeleton where its bones lie in the bone buffer.
class RenderSkeleton : public Mirror
{
public:
    void SetId(int32_t value) { id = value; } ///< before a node is given the skeleton

    int32_t id = -1;
};

}
