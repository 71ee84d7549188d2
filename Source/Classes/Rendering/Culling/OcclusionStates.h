#pragma once

#include <cstdint>
#include <utility>
#include <vector>

namespace Corvane::Culling
{

/// For each camera, by its serial number, whether something is known to be hidden behind other things. Only states
/// other than `VISIBLE` take room.
class OcclusionStates
{
public:
    static constexpr int UNKNOWN = -1, VISIBLE = 0, OCCLUDED = 1;

    int Get(uint64_t camera) const
    {
        for (const auto& [owner, state] : states)
            if (owner == camera) return state;
        return VISIBLE;
    }

    void Set(uint64_t camera, int state)
    {
        std::erase_if(states, [camera](const auto& entry) { return entry.first == camera; });
        if (state != VISIBLE) states.emplace_back(camera, state);
    }

    void Clear() { states.clear(); }

private:
    std::vector<std::pair<uint64_t, int>> states;
};

}
