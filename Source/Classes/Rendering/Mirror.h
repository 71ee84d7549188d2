#pragma once

#include "Core/ThreadManager.h"

namespace Corvane::Render
{

/// The base of what lives on the rendering thread. Other threads reach it through `Post` alone.
class Mirror : public Object
{
public:
    static Core::ThreadManager& GetManager();
};

}

namespace Corvane::Culling
{

/// The base of what lives on the culling thread. The rendering thread reaches it through `Post` alone.
class Twin : public Object
{
public:
    Twin();

    static Core::ThreadManager& GetManager();

    const uint64_t serial; // never used again, unlike its address; what was made later has a higher one
};

}
