// Navigation meshes in maps. In the binary block each has a table of its tiles, and behind that their data.

#include "Navigation/NavMesh.h"
#include "Navigation/NavTile.h"
#include "World/Scenes/BlockReader.h"
#include "World/Scenes/MapFile.h"

namespace Corvane
{

using namespace MapFile;
using Navigation::NavSettings;

namespace
{

/// Both are 0 for a tile without data.
struct TileEntry
{
    uint64_t offset = 0, size = 0;
};

constexpr std::pair<const char*, float NavSettings::*> MEASURES[] = {
    { "voxelsize", &NavSettings::voxelsize },     { "height", &NavSettings::height },
    { "agentradius", &NavSettings::agentradius }, { "agentheight", &NavSettings::agentheight },
    { "stepheight", &NavSettings::stepheight },   { "maxslope", &NavSettings::maxslope },
};

/// A key that is missing or no number throws.
NavSettings ReadSettings(const Json& object)
{
    NavSettings settings;
    const Json& count = Member(object, "tilecount");
    settings.tileresolution = ToInt(Member(object, "tileresolution"));
    settings.tilecount = iVec2(ToInt(count.at(0)), ToInt(count.at(1)));
    for (const auto& [key, measure] : MEASURES) settings.*measure = Member(object, key).get<float>();
    return settings;
}

/// What is no offset becomes one that no file has.
uint64_t ToOffset(const Json& number)
{
    const double value = number.get<double>();
    return value >= 0 && value < 0x1p53 ? static_cast<uint64_t>(value) : UINT64_MAX;
}

bool IsTriple(const Json& value)
{
    return IsArray(value, 3) && std::ranges::all_of(value, &Json::is_number);
}

}

void Scene::ReadNavMesh(const std::shared_ptr<World>& world, const Json& object, const std::shared_ptr<Stream>& stream)
{
    const NavSettings settings = ReadSettings(object);
    const uint64_t start = ToOffset(Member(object, "data"));
    ToOffset(Member(object, "datasize")); // required, though the table tells all

    BlockReader block(stream, binarybase);
    std::vector<TileEntry> tiles;
    const int columns = std::max(settings.tilecount.x, 0), rows = std::max(settings.tilecount.y, 0);
    if (!block.Seek(start) || !block.Read(tiles, uint64_t(columns) * rows))
        return Print("Error: The tile table of a navigation mesh lies outside of the file.");

    const auto navmesh = CreateNavMesh(world, settings);
    if (!navmesh) return;
    if (const Json& value = Member(object, "position"); IsTriple(value)) navmesh->SetPosition(ToVector<Vec3>(value));
    if (const Json& value = Member(object, "rotation"); IsTriple(value)) navmesh->SetRotation(ToVector<Vec3>(value));
    navmeshes.push_back(navmesh);

    for (int i = 0; i < std::ssize(tiles); i++)
    {
        const auto [offset, size] = tiles[i];
        if (offset == 0 || size == 0) continue;
        if (offset > block.GetSize() || size > block.GetSize() - offset)
        {
            Print("Error: A tile of a navigation mesh lies outside of the file.");
            continue;
        }
        stream->Seek(binarybase + offset);
        navmesh->GetTile(i / rows, i % rows)->Load(stream);
    }
}

bool Scene::WriteNavMesh(NavMesh& navmesh, Json& object, const std::shared_ptr<Stream>& binary)
{
    const NavSettings& settings = navmesh.GetSettings();
    object["tileresolution"] = settings.tileresolution;
    object["tilecount"] = { settings.tilecount.x, settings.tilecount.y };
    for (const auto& [key, measure] : MEASURES) object[key] = ToNumber(settings.*measure);
    object["position"] = ToNumbers(navmesh.GetPosition());
    object["rotation"] = ToNumbers(navmesh.GetRotation());

    const int rows = settings.tilecount.y;
    std::vector<TileEntry> tiles(settings.tilecount.x * rows);
    const uint64_t start = binary->GetSize(), tablesize = tiles.size() * sizeof(TileEntry);
    const auto writetable = [&]
    {
        binary->Seek(start);
        return binary->Write(tiles.data(), tablesize) == tablesize;
    };
    if (!writetable()) return false; // to make room for it
    for (int i = 0; i < std::ssize(tiles); i++)
    {
        const auto& tile = navmesh.GetTile(i / rows, i % rows);
        if (!tile->HasData()) continue;
        tiles[i].offset = binary->GetSize();
        tile->Save(binary);
        tiles[i].size = binary->GetSize() - tiles[i].offset;
    }
    if (!writetable()) return false;
    binary->Seek(binary->GetSize());
    object["data"] = start;
    object["datasize"] = binary->GetSize() - start;
    return true;
}

}
