/*
 * Fills a collider from a stream, which holds either a tagged binary layout or a JSON document
 * with a binary part behind it. Load tells the two apart, and both ways turn each described part
 * into a LoadedPart and hand the collected colliders to Assemble. A damaged part ends the whole
 * load, while a part of an unknown kind is passed over. Reload builds a fresh collider from the
 * file and takes over its contents only after that succeeded, then brings the compounds, terrain
 * layers and entities that use this collider up to date.
 */
#include "Core/GameEngine.h"
#include "Entities/Entity.h"
#include "Files/Json.h"
#include "Files/JsonFields.h"
#include "Graphics/LoadAsset.h"
#include "Math/Math.h"
#include "Physics/CheckedReader.h"
#include "Physics/Collider.h"
#include "Physics/Simulation/ShapeGeometry.h"
#include "Terrain/MeshLayer.h"
#include "Terrain/Terrain.h"
#include "World/World.h"

#include <nlohmann/json.hpp>

namespace Corvane
{

namespace
{

using nlohmann::json;
using Physics::IsUsable;
using Physics::Polygon;

/// Empty when the file is damaged; an empty pointer for a part that is passed over.
using LoadedPart = std::optional<std::shared_ptr<Collider>>;

constexpr std::array<char, 4> LEGACY_TAG = { 'P', 'H', 'Y', 0 };
// Hull and mesh codes belong to the file and are not ColliderShape values: 5 is a hull here, but
// COLLIDER_CAPSULE in the enum.
constexpr int LEGACY_VERSION = 2, LEGACY_HULL = 5, LEGACY_MESH = 6;
// Several parts may point at the same data. With a binary part of 1000 bytes, ReadBlock refuses
// the next block once those before it have read more than 16000 bytes in total.
constexpr int MOST_SHARING = 16; // how often the parts together may read the file over

struct PrimitiveName
{
    ColliderShape kind;
    const char* name;
    // Empty for a shape that the legacy layout cannot name; an empty optional equals no code, so
    // ReadLegacyPart never picks it.
    std::optional<int> legacycode;
};

constexpr PrimitiveName PRIMITIVE_NAMES[] = {
    { COLLIDER_BOX, "BOX", 1 },          { COLLIDER_CYLINDER, "CYLINDER", 2 },
    { COLLIDER_CONE, "CONE", 3 },        { COLLIDER_SPHERE, "SPHERE", 4 },
    { COLLIDER_CAPSULE, "CAPSULE", 10 }, { COLLIDER_CHAMFERCYLINDER, "CHAMFERCYLINDER", std::nullopt },
};

/// In the order of the legacy layout.
struct Measures
{
    // ReadLegacyPart reads the struct as one block and PartReader::Read fills it by position, so
    // the order of the fields is part of the file format.
    Vec3 offset, rotation, size;
};

LoadedPart CreatePrimitive(ColliderShape kind, const Measures& measures)
{
    const auto& [offset, rotation, size] = measures;
    if (!IsUsable(offset) || !IsFinite(rotation) || !IsUsable(size)) return std::nullopt;
    // The size is a full extent, so x is the diameter of a round shape: a cylinder of size (2, 3,
    // 2) gets radius 1 and height 3, and z is not used.
    const float radius = size.x / 2;
    switch (kind)
    {
    case COLLIDER_CYLINDER: return CreateCylinderCollider(radius, size.y, offset, rotation);
    case COLLIDER_CONE: return CreateConeCollider(radius, size.y, offset, rotation);
    case COLLIDER_SPHERE: return CreateSphereCollider(radius, offset);
    case COLLIDER_CAPSULE: return CreateCapsuleCollider(radius, size.y, offset, rotation);
    case COLLIDER_CHAMFERCYLINDER: return CreateChamferCylinderCollider(radius, size.y, offset, rotation);
    default: return CreateBoxCollider(size, offset, rotation);
    }
}

/// A negative count is one that no file can hold.
bool ReadPoints(CheckedReader& reader, int64_t count, std::vector<Vec3>& points)
{
    return reader.Append(points, static_cast<uint64_t>(count)) && std::ranges::all_of(points, IsUsable);
}

LoadedPart ReadHull(CheckedReader& reader, int64_t count, float tolerance)
{
    std::vector<Vec3> points;
    if (!ReadPoints(reader, count, points)) return std::nullopt;
    return CreateConvexHullCollider(points, tolerance);
}

LoadedPart ReadFaces(CheckedReader& reader, uint64_t count, bool optimize)
{
    std::vector<Polygon> polygons;
    for (int32_t corners; count > 0; --count)
        if (!reader.Read(corners) || !ReadPoints(reader, corners, polygons.emplace_back())) return std::nullopt;
    return CreateMeshCollider(polygons, optimize);
}

LoadedPart ReadLegacyMesh(CheckedReader& reader)
{
    int32_t vertexcount, trianglecount;
    std::vector<Vec3> points;
    std::vector<std::array<uint32_t, 3>> triangles;
    if (!reader.Read(vertexcount) || !reader.Read(trianglecount) || !ReadPoints(reader, vertexcount, points) ||
        !reader.Append(triangles, static_cast<uint64_t>(trianglecount)))
        return std::nullopt;

    // The indices count from the end of the stored points: with 4 points, index 0 means the one
    // stored last and index 3 the first.
    std::ranges::reverse(points);
    std::vector<Polygon> polygons;
    for (const auto [a, b, c] : triangles)
    {
        // Checked before any point is looked up. The indices are unsigned, so a stored -1 is a
        // huge number and fails here too. A triangle that names a corner twice, such as (2, 2, 3),
        // is merely left out, but only once its indices are in range.
        if (std::max({ a, b, c }) >= points.size()) return std::nullopt;
        if (a != b && b != c && c != a) polygons.push_back({ points[a], points[b], points[c] });
    }
    return CreateMeshCollider(polygons, false);
}

LoadedPart ReadLegacyPart(CheckedReader& reader)
{
    int32_t code, count;
    if (!reader.Read(code)) return std::nullopt;
    if (code == LEGACY_HULL) return reader.Read(count) ? ReadHull(reader, count, 0.001f) : std::nullopt;
    if (code == LEGACY_MESH) return ReadLegacyMesh(reader);
    Measures measures;
    for (const PrimitiveName& primitive : PRIMITIVE_NAMES)
        if (primitive.legacycode == code)
            return reader.Read(measures) ? CreatePrimitive(primitive.kind, measures) : std::nullopt;
    return nullptr;
}

Vec3 ReadVector(const json& part, const char* key, Vec3 vector)
{
    const json& list = GetMember(part, key);
    // Each number replaces one component of the passed default. With a default of (1, 1, 1), the
    // list [2, "x", 4] gives (2, 1, 4); entries after the third are ignored.
    for (size_t n = 0; list.is_array() && n < std::min<size_t>(list.size(), 3); ++n)
        if (list[n].is_number()) vector[static_cast<int>(n)] = list[n].get<float>();
    return vector;
}

/// Makes the parts that a document describes. The stream stands at the binary part.
class PartReader
{
public:
    // The start and the size are fixed here, before any Seek, so that each data offset counts from
    // the beginning of the binary part.
    PartReader(Stream& stream, bool optimize)
        : stream(stream), reader(stream), start(stream.GetPosition()), size(reader.GetRemaining()), optimize(optimize)
    {
    }

    LoadedPart Read(const json& part)
    {
        if (!part.is_object()) return std::nullopt;
        const json& shape = GetMember(part, "shape");
        if (shape == "CONVEXHULL" || shape == "MESH") return ReadBlock(part, shape == "MESH");
        // A missing size counts as 1 in each direction, so a CYLINDER without one gets radius 0.5
        // and height 1.
        for (const PrimitiveName& primitive : PRIMITIVE_NAMES)
            if (shape == primitive.name)
                return CreatePrimitive(primitive.kind,
                                       { ReadVector(part, "offset", {}), ReadVector(part, "rotation", {}),
                                         ReadVector(part, "size", Vec3(1)) });
        return nullptr;
    }

private:
    LoadedPart ReadBlock(const json& part, bool mesh)
    {
        const json &count = GetMember(part, mesh ? "faces" : "vertices"), &data = GetMember(part, "data");
        if (!count.is_number_unsigned() || !data.is_number_unsigned()) return std::nullopt;
        // Fewer than four points span no volume; such a hull is passed over, even if its data
        // offset is out of range.
        if (!mesh && count.get<uint64_t>() < 4) return nullptr;
        const auto offset = data.get<uint64_t>();
        if (offset > size || consumed > size * MOST_SHARING) return std::nullopt;

        stream.Seek(start + offset);
        LoadedPart loaded =
            mesh ? ReadFaces(reader, count.get<uint64_t>(), optimize) : ReadHull(reader, count.get<int64_t>(), 0);
        consumed += stream.GetPosition() - start - offset;
        return loaded;
    }

    // The reader must be declared before size, whose initializer asks it for the remaining bytes.
    Stream& stream;
    CheckedReader reader;
    const uint64_t start, size;
    const bool optimize;
    uint64_t consumed = 0;
};

json ReadDocument(const std::shared_ptr<Stream>& stream)
{
    try
    {
        return ReadJson(stream);
    }
    catch (const json::exception&)
    {
        return nullptr;
    }
}

}

bool Collider::Assemble(const std::vector<std::shared_ptr<Collider>>& loaded)
{
    // A single part becomes this collider itself, not a compound of one. An empty list leaves the
    // collider as it was.
    if (loaded.size() == 1) TakeOver(*loaded[0]);
    if (loaded.size() > 1) SetParts(loaded);
    return !loaded.empty();
}

bool Collider::LoadParts(const std::shared_ptr<Stream>& stream)
{
    const json document = ReadDocument(stream);
    const json& settings = GetMember(document, "collider");
    const json &list = GetMember(settings, "parts"), &optimize = GetMember(settings, "optimized");
    const json& hulltolerance = GetMember(settings, "tolerance");
    if (!list.is_array()) return false;

    PartReader reader(*stream, !optimize.is_boolean() || optimize.get<bool>());
    std::vector<std::shared_ptr<Collider>> loaded;
    for (const json& description : list)
    {
        const LoadedPart part = reader.Read(description);
        if (!part) return false;
        if (!*part) continue;
        if ((*part)->kind == COLLIDER_CONVEXHULL && hulltolerance.is_number()) (*part)->tolerance = hulltolerance;
        loaded.push_back(*part);
    }
    if (!Assemble(loaded)) return false;
    // Set after Assemble, which for a single part takes over that part's contents. Missing
    // settings leave the members alone.
    if (optimize.is_boolean()) optimized = optimize;
    if (hulltolerance.is_number()) tolerance = hulltolerance;
    return true;
}

bool Collider::LoadLegacy(Stream& stream)
{
    CheckedReader reader(stream);
    int32_t version, count;
    if (!reader.Read(version)) return false;
    if (version != LEGACY_VERSION)
    {
        Print("Error: Unsupported collider file version.");
        return false;
    }
    if (!reader.Read(count)) return false;
    std::vector<std::shared_ptr<Collider>> loaded;
    for (; count > 0; --count)
    {
        const LoadedPart part = ReadLegacyPart(reader);
        if (!part) return false;
        if (*part) loaded.push_back(*part);
    }
    return Assemble(loaded);
}

bool Collider::Load(std::shared_ptr<Stream> stream, int)
{
    if (!stream) return false;
    Clear();
    const auto read = [&]
    {
        // The tag test may read up to four bytes, so the position is kept and restored; the JSON
        // would otherwise lack its beginning.
        const uint64_t start = stream->GetPosition();
        if (std::array<char, 4> tag; CheckedReader(*stream).Read(tag) && tag == LEGACY_TAG) return LoadLegacy(*stream);
        stream->Seek(start);
        return LoadParts(stream);
    };
    return LoadGuarded(*this, read);
}

bool Collider::Reload(int flags)
{
    if (path.empty()) return false;
    const bool quiet = flags & LOAD_QUIET;
    // Taken before the file is read. If the file changes in between, the stored time is the older
    // one and the change can still be noticed.
    const uint64_t time = FileTime(path);
    if (!quiet) PrintAssetLine("Loading collider", path, CurrentDir());
    const std::shared_ptr<Stream> stream = ReadFile(path);
    if (!stream)
    {
        if (!quiet) Print(u"Error: Failed to read file " + QuotePath(path).Replace(CurrentDir() + u"/", u"") + u".");
        return false;
    }
    const auto fresh = std::make_shared<Collider>(); // a damaged file changes nothing
    if (!fresh->Load(stream, flags)) return false;
    Clear();
    TakeOver(*fresh);
    parts = fresh->parts;
    polygoncount = fresh->polygoncount;
    package = stream->GetPackage();
    filetime = time;
    RefreshUsers();
    return true;
}

void Collider::RefreshUsers()
{
    // Goes up through nested compounds: each gathers its parts again before its own users are
    // refreshed.
    for (const auto& compound : compounds.Lock())
    {
        compound->CollectParts();
        compound->RefreshUsers();
    }
    const auto self = std::static_pointer_cast<Collider>(Self());
    for (const auto& world : GameEngine::Get()->worlds.Lock())
    {
        for (const auto& entity : world->GetEntities())
        {
            // Stands before the collider test, since the layers of a terrain may use this collider
            // when the terrain entity has a different one.
            if (const auto* terrain = dynamic_cast<const Terrain*>(entity.get()))
                for (const auto& layer : terrain->meshlayers) layer->RefreshCollider(*this);
            if (entity->collider != self) continue;
            if (entity->physicsnode) entity->collider = nullptr; // else it would find nothing new
            entity->SetCollider(self);
            entity->SendColliderMesh();
            entity->UpdateBounds();
        }
    }
}

std::shared_ptr<Collider> LoadCollider(const WString& path, int flags)
{
    return LoadAsset<Collider>(path, flags, { nullptr, "Error: Failed to load collider", CurrentDir });
}

}
