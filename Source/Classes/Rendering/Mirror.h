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
    static Core::ThreadManager& GetManager();
};

}
