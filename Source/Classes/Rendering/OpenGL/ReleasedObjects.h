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

/// What has been given up, but may still be named by a visibility list: by the one that is being drawn, and by the next
/// one if that had been asked for before. It goes when a list is taken that was asked for later.
///
///     RenderingThreadManager::Get().released.Hold(Self());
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

    void Add(Kind kind, uint32_t name);         ///< 0 is ignored. No list may name it: it goes with the next one
    void Hold(std::shared_ptr<const void> any); ///< a mirror, a range of slots: it is dropped on the rendering thread
    void AddFramebuffer(ContextId context, uint32_t name);

    // For the rendering thread.
    size_t CountHeld() const;
    bool BeginList();    ///< one that is asked for now names nothing of what is held so far; false when that is nothing
    void DeleteShared(); ///< what no list names, but for the programs, and the framebuffers of single contexts
    std::vector<uint32_t> TakePrograms();
    std::map<ContextId, std::vector<uint32_t>> TakeFramebuffers();

private:
    template<class T>
    T Take(T& list);

    mutable std::mutex mutex;
    std::vector<std::shared_ptr<const void>> held, outlived; // since the last list was asked for, and before
    std::array<std::vector<uint32_t>, KIND_COUNT> names;
    std::map<ContextId, std::vector<uint32_t>> framebuffers;
};

}
