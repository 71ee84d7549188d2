#pragma once

#include "Core/ThreadManager.h"

namespace Corvane::Culling
{

/// The worker that finds out what the cameras see. The rendering worker drives it.
class CullingThreadManager : public Core::ThreadManager
{
};

}
