#pragma once

#include "Rendering/OpenGL/TexturePools.h"

#include <gtest/gtest.h>

/// Begins a test that is about the pools of textures alone.
#define NEEDS_POOLS()                                                                                                  \
    if (Corvane::Render::TexturePools::Get().IsBindless()) GTEST_SKIP() << "Bindless textures need no pools."
