#pragma once

#include "Navigation/NavGeom.h"
#include "Navigation/NavSettings.h"
#include "Navigation/NavTile.h"

#include <atomic>

namespace Corvane::Navigation
{

/// One run of Recast over the geometry of one tile, for `TileWorkers`.
///
/// The worker sees this record and nothing else, and owns none of it: whatever the input holds dies with the record,
/// on the thread that made it.
class TileBuild
{
public:
    struct Input
    {
        NavSettings settings;
        int x = 0, y = 0;
        int maxedgelength = 0; // cells
        std::vector<NavGeom> geometry;
    };

    struct Result
    {
        std::vector<uint8_t> data; // Detour's; empty when nothing is walkable
        std::vector<DebugShape> shapes;
        const char* error = nullptr; // a line to print
    };

    explicit TileBuild(Input input) : input(std::move(input)) {}

    bool HasEnded() const { return ended; }
    Result TakeResult() { return std::move(result); } ///< once it has ended

private:
    friend class TileWorkers;

    void Run();

    const Input input;
    Result result;
    std::atomic<bool> ended = false;
};

}
