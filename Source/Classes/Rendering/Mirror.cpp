#include "Rendering/Mirror.h"

#include "Core/GameEngine.h"
#include "Rendering/Culling/CullingThreadManager.h"
#include "Rendering/OpenGL/RenderingThreadManager.h"

#include <atomic>

namespace Corvane
{

static std::atomic<uint64_t> lastSerial = 0;

Core::ThreadManager& Render::Mirror::GetManager()
{
    return *GameEngine::Get()->renderingmanager;
}

Culling::Twin::Twin() : serial(++lastSerial) {}

Core::ThreadManager& Culling::Twin::GetManager()
{
    return *GameEngine::Get()->cullingmanager;
}

}
