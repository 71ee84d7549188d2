#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

namespace Corvane::Render
{

/// Tells OpenGL contexts apart; a number is never used again.
using ContextId = uint64_t;

/// What has been given up, but may still be named by the visibility list that is being drawn. It goes when the next
/// list is taken.
///
///     RenderingThreadManager::Get().released.Add(ReleasedObjects::PROGRAM, program);
///
/// Any thread may add, so destructors need not care where they run.
class ReleasedObjects
{
public:
    enum Kind
    {
        SHADER,
        PROGRAM,
        BUFFER,
        KIND_COUNT,
    };

    void Add(Kind kind, uint32_t name);         ///< 0 is ignored
    void Hold(std::shared_ptr<const void> any); ///< a mirror, a range of slots: it is dropped on the rendering thread
    void AddFramebuffer(ContextId context, uint32_t name);

    // For the rendering thread.
    void DeleteShared(); ///< all but the framebuffers, which belong to one context each
    std::map<ContextId, std::vector<uint32_t>> TakeFramebuffers();

private:
    template<class T>
    T Take(T& list);

    std::mutex mutex;
    std::vector<std::shared_ptr<const void>> held;
    std::array<std::vector<uint32_t>, KIND_COUNT> names;
    std::map<ContextId, std::vector<uint32_t>> framebuffers;
};

}
