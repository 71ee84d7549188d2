#include "Rendering/Mirror.h"

#include "Core/GameEngine.h"
#include "Rendering/Culling/CullingThreadManager.h"
#include "Rendering/OpenGL/RenderingThreadManager.h"

namespace Corvane
{

Core::ThreadManager& Render::Mirror::GetManager()
{
    return *GameEngine::Get()->renderingmanager;
}

Core::ThreadManager& Culling::Twin::GetManager()
{
    return *GameEngine::Get()->cullingmanager;
}

}
