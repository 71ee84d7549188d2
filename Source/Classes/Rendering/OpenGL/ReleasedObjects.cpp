/*
 * Gathers OpenGL names and shared objects that are given up on any thread, until the rendering
 * thread takes them. Held objects go through two stages: BeginList moves them from `held` to
 * `outlived`, and the next DeleteShared drops them. Names skip the first stage.
 */
#include "Rendering/OpenGL/ReleasedObjects.h"

#include "Rendering/OpenGL/GL.h"

#include <algorithm>
#include <utility>

namespace Corvane::Render
{

void ReleasedObjects::Add(Kind kind, uint32_t name)
{
    std::lock_guard guard(mutex);
    if (name) names[kind].push_back(name);
}

void ReleasedObjects::Hold(std::shared_ptr<const void> any)
{
    std::lock_guard guard(mutex);
    if (any) held.push_back(std::move(any));
}

void ReleasedObjects::AddFramebuffer(ContextId context, uint32_t name)
{
    std::lock_guard guard(mutex);
    if (name) framebuffers[context].push_back(name);
}

template<class T>
T ReleasedObjects::Take(T& list)
{
    // The lock ends with this call, so a destructor that runs on what was taken can call Add or
    // Hold without a deadlock.
    std::lock_guard guard(mutex);
    return std::exchange(list, {});
}

size_t ReleasedObjects::CountHeld() const
{
    std::lock_guard guard(mutex);
    return held.size() + outlived.size();
}

bool ReleasedObjects::BeginList()
{
    std::lock_guard guard(mutex);
    std::ranges::move(std::exchange(held, {}), std::back_inserter(outlived));
    return !outlived.empty();
}

void ReleasedObjects::DeleteShared()
{
    // Goes first, so that buffers and shaders which these destructors add are deleted in the same
    // call.
    Take(outlived).clear();
    for (const GLuint buffer : Take(names[BUFFER])) glDeleteBuffers(1, &buffer);
    for (const GLuint shader : Take(names[SHADER])) glDeleteShader(shader);
}

std::vector<uint32_t> ReleasedObjects::TakePrograms()
{
    return Take(names[PROGRAM]);
}

std::map<ContextId, std::vector<uint32_t>> ReleasedObjects::TakeFramebuffers()
{
    return Take(framebuffers);
}

}
