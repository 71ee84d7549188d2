#pragma once

#include "Navigation/NavSettings.h"
#include "Navigation/NavTile.h"

#include <span>

/// The bytes of a Detour tile.
namespace Corvane::Navigation
{

/// Whether Detour, which trusts every number, may be given these as the tile at (x, y).
bool IsSoundTileData(std::span<const uint8_t> data, const NavSettings& settings, int x, int y);

/// The display of sound data, for a tile that came without one.
std::vector<DebugShape> DrawTileData(std::span<const uint8_t> data, const NavSettings& settings);

int CountPolygons(std::span<const uint8_t> data); ///< of sound data

/// A tile that is saved while it waits for its rebuild says so in the header's field for the user. Gives the old mark.
bool ExchangeOutdatedMark(std::span<uint8_t> data, bool outdated);

}
