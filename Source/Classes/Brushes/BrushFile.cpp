// Brushes in maps: the member "brush" of an entity's object, and the arrays of the binary block that it points to.

#include "Brushes/Brush.h"
#include "Brushes/BrushMeshBuilder.h"
#include "Entities/KindObject.h"
#include "Files/Stream.h"
#include "Files/System.h"
#include "Graphics/Materials/Material.h"
#include "Math/Math.h"
#include "Models/Mesh.h"
#include "World/Scenes/BlockReader.h"
#include "World/Scenes/Scene.h"

#include <bit>
#include <cfloat>
#include <optional>
#include <set>

namespace Corvane
{

using namespace KindObject;

namespace
{

constexpr int MAX_STORED = 65535;      // vertices or faces: their numbers have 16 bits
constexpr unsigned VERTEX_STRIDE = 76; // as files state it, for both layouts
constexpr const char *OLD_LAYOUT = "0.9.8", *LAYOUT = "0.9.8e";

// The file holds these records byte for byte, so the order and types of the members are the format
// itself; a change here makes saved maps unreadable.
struct OldVertexRecord
{
    Vec3 position, normal;
    Vec2 texcoords;
    Vec3 tangent, bitangent;
    float displacement;
    Vec4 params;
};

// The old layout with one more number at its end, 80 bytes instead of 76.
struct VertexRecord : OldVertexRecord
{
    float uvscale;
};

struct EdgeRecord
{
    std::array<uint16_t, 2> vertices, faces;
};

// Four Vec3 take 48 bytes, the Vec2 takes 8, the displacement 4 and the Vec4 16, which makes 76.
// Padding or a changed member would break the format, so it stops the build here.
static_assert(sizeof(OldVertexRecord) == 76 && sizeof(VertexRecord) == 80 && sizeof(EdgeRecord) == 8);

VertexRecord ToRecord(const Vertex& v)
{
    return { { v.position, v.normal, v.texcoords.xy(), v.tangent, v.bitangent, v.displacement, v.params }, v.uvscale };
}

Vertex ToVertex(const OldVertexRecord& record)
{
    Vertex vertex(record.position, record.normal, record.texcoords, record.displacement);
    vertex.tangent = record.tangent;
    vertex.bitangent = record.bitangent;
    vertex.params = record.params;
    return vertex;
}

Vertex ToVertex(const VertexRecord& record)
{
    // The cast picks the overload for the old record; without it this function would call itself
    // without end.
    Vertex vertex = ToVertex(static_cast<const OldVertexRecord&>(record));
    vertex.uvscale = record.uvscale;
    return vertex;
}

/// Whether it only turns, moves or mirrors.
bool KeepsLengths(const Mat4& matrix)
{
    const Vec3 axes[] = { matrix.i.xyz(), matrix.j.xyz(), matrix.k.xyz() };
    // Compares the axes by dot products: 1 with themselves and 0 with each other, within 0.0001. A
    // scale of 2 gives 4 and fails, while a mirrored axis still gives 1. The negated test makes
    // NaN fail too.
    for (int a = 0; a < 3; a++)
        for (int b = a; b < 3; b++)
            if (!(std::abs(axes[a].Dot(axes[b]) - (a == b)) < 1e-4f)) return false;
    return true;
}

bool Refuse(const char* line)
{
    Print(line);
    return false;
}

// Appends the arrays to the stream and notes their offsets and counts in the JSON, in one pass. A
// failed write only clears `complete`; the rest is still attempted, and `Write` reports the
// failure at the end.
class BrushWriter
{
public:
    BrushWriter(const Brush& brush, const std::shared_ptr<Stream>& stream, Scene* scene, int flags)
        : brush(brush), stream(stream), scene(scene), flags(flags)
    {
    }

    /// False when the stream has not taken everything.
    bool Write(Json& object)
    {
        object["vertexcount"] = brush.hull->vertices.size();
        object["vertices"] = Append(brush.hull->vertices);
        if (!brush.vertexflags.empty()) object["vertexflags"] = AppendFlags(brush.vertexflags, brush.CountVertices());
        // Edge flags go by the edge's number, so the edges are stored with them to keep that
        // order. Without flags the reader finds the edges anew from the faces.
        if (!brush.edgeflags.empty()) WriteEdges(object);

        Json& faces = object["faces"] = Json::array();
        for (const auto& face : brush.faces) faces.push_back(WriteFace(*face));
        // In the order of the brush's list, since a face names its mesh by the position there.
        for (const auto& mesh : brush.meshes) object["meshes"].push_back(WriteMesh(*mesh));
        return complete;
    }

private:
    /// Gives the offset.
    template<class T>
    uint64_t Append(const std::vector<T>& list)
    {
        // The size before the write is where the array begins, as long as the stream stands at its
        // end. An empty list still gets an offset, though nothing is written.
        const uint64_t offset = stream->GetSize(), size = list.size() * sizeof(T);
        if (size > 0) complete &= stream->Write(list.data(), size) == size;
        return offset;
    }

    uint64_t AppendFlags(std::vector<uint8_t> borders, int count)
    {
        // The reader takes one byte for each vertex or edge. With flags for 3 of 8 vertices, 5
        // automatic ones are added; surplus ones are cut off.
        borders.resize(count, BORDER_AUTOMATIC);
        return Append(borders);
    }

    void WriteEdges(Json& object)
    {
        std::vector<EdgeRecord> records;
        // The numbers fit in 16 bits because `Save` refuses a brush with more than 65535 vertices
        // or faces.
        for (const auto& edge : brush.hull->edges)
            records.push_back({ { uint16_t(edge->indices[0]), uint16_t(edge->indices[1]) },
                                { uint16_t(edge->faces[0]->GetIndex()), uint16_t(edge->faces[1]->GetIndex()) } });
        object["edgecount"] = records.size();
        object["edgeflags"] = AppendFlags(brush.edgeflags, brush.CountEdges());
        object["edges"] = Append(records);
    }

    Json WriteFace(const Face& face)
    {
        Json object;
        object["subdivision"] = { face.subdivision.x, face.subdivision.y };
        object["edgesize"] = face.edgesize;
        object["smoothgroups"] = face.smoothgroups;
        object["bevel"] = face.bevel;
        object["mappingscale"] = { face.mappingscale.x, face.mappingscale.y };
        if (face.mappingoffset != Vec2()) object["mappingoffset"] = { face.mappingoffset.x, face.mappingoffset.y };
        object["mappingplane"] = WritePlanes(face.mappingplane);
        object["localmappingplane"] = WritePlanes(face.localmappingplane);
        if (face.mappingrotation != 0) object["mappingrotation"] = face.mappingrotation;
        if (face.hidden) object["hidden"] = true;
        object["indicecount"] = face.indices.size();
        object["indices"] = Append(std::vector<uint16_t>(face.indices.begin(), face.indices.end()));
        object["materials"] = WriteMaterials(face.materials);

        // The face's mesh may be gone or no longer among the brush's meshes; the face is then
        // saved without a patch, which the reader accepts.
        const auto mesh = std::ranges::find(brush.meshes, face.mesh.lock());
        if (mesh == brush.meshes.end()) return object;
        if (!face.edgevertices.empty())
        {
            object["edgevertexcount"] = face.edgevertices.size();
            object["edgevertices"] = Append(face.edgevertices);
        }
        object["meshvertexstart"] = static_cast<unsigned>(face.meshvertexstart);
        object["meshvertexcount"] = face.meshvertexcount;
        object["mesh"] = mesh - brush.meshes.begin();
        return object;
    }

    Json WriteMesh(const Mesh& mesh)
    {
        std::vector<VertexRecord> records(mesh.vertices.size());
        std::ranges::transform(mesh.vertices, records.begin(), ToRecord);
        Json object;
        object["vertexcount"] = records.size();
        object["indicecount"] = mesh.indices.size();
        object["mode"] = mesh.type;
        object["indicestride"] = sizeof(uint32_t);
        // Stays 76 though these records take 80 bytes: the reader demands this number and tells
        // the layouts apart by `vertexlayout` alone.
        object["vertexstride"] = VERTEX_STRIDE;
        object["vertexlayout"] = LAYOUT;
        object["vertices"] = Append(records);
        object["indices"] = Append<uint32_t>(mesh.indices);
        object["materials"] = WriteMaterials(mesh.materials);
        return object;
    }

    static Json WritePlanes(const Face::MappingPlanes& planes)
    {
        Json list = Json::array();
        for (const Plane& plane : planes) list.push_back({ plane.x, plane.y, plane.z, plane.d });
        return list;
    }

    Json WriteMaterials(const Face::Materials& materials)
    {
        Json list = Json::array();
        for (const auto& material : materials)
        {
            // A material's reference is made once for the whole brush, keyed by address. An empty
            // slot becomes null in the list, so that the later ones keep their slot numbers.
            const auto [known, added] = references.try_emplace(material.get());
            if (added && material) known->second = WriteReference(material);
            list.push_back(known->second);
        }
        return list;
    }

    /// Its path, or without a file its number among the scene's materials.
    Json WriteReference(const std::shared_ptr<Material>& material)
    {
        if (!material->path.empty())
        {
            const WString cased = CasedPath(material->path);
            return { { "path", std::string(RelativePath(cased.empty() ? material->path : cased).ToUtf8()) } };
        }
        // Without a scene there is nowhere to number a material, so the slot is saved as empty,
        // and this does not count as a failure.
        if (!scene) return nullptr;
        const int number = scene->AddMaterial(material, stream, flags);
        complete &= number > 0;
        return number;
    }

    const Brush& brush;
    const std::shared_ptr<Stream>& stream;
    Scene* const scene;
    const int flags;
    std::map<const Material*, Json> references;
    bool complete = true;
};

/// A number without sign or fraction; anything else counts as absent.
std::optional<uint64_t> ToCount(const Json& value)
{
    // The JSON parser makes non-negative integers unsigned, but a value set from an int in memory
    // is signed; 5 counts either way, while 5.0 and -5 do not.
    const bool fits = value.is_number_unsigned() || (value.is_number_integer() && value.get<int64_t>() >= 0);
    return fits ? std::optional(value.get<uint64_t>()) : std::nullopt;
}

std::optional<uint64_t> GetCount(const Json& object, const char* key, const char* oldkey = nullptr)
{
    const auto count = ToCount(Member(object, key));
    return count || !oldkey ? count : ToCount(Member(object, oldkey));
}

/// Of a mesh's object, where any number will do that is not negative.
std::optional<uint64_t> GetNumber(const Json& object, const char* key)
{
    const Json& value = Member(object, key);
    if (!value.is_number_float()) return ToCount(value);
    const double number = value.get<double>();
    // A value of 12.7 becomes 12. The upper bound keeps the cast within 64 bits, and NaN fails the
    // comparison.
    return number >= 0 && number < 1e18 ? std::optional(static_cast<uint64_t>(number)) : std::nullopt;
}

float ToFloat(const Json& number)
{
    // Clamped first, since converting a double beyond the range of float is undefined: 1e300
    // becomes FLT_MAX.
    return static_cast<float>(std::clamp<double>(number.get<double>(), -FLT_MAX, FLT_MAX));
}

/// One without a normal is none: a face that was never built is saved so.
std::optional<Plane> ToPlane(const Json& list)
{
    if (!list.is_array() || list.size() < 4) return std::nullopt;
    // Checked before the conversion, because `get` throws on text or null.
    if (!std::all_of(list.begin(), list.begin() + 4, std::mem_fn(&Json::is_number))) return std::nullopt;
    const Plane plane(ToFloat(list[0]), ToFloat(list[1]), ToFloat(list[2]), ToFloat(list[3]));
    return plane.GetNormal() != Vec3() ? std::optional(plane) : std::nullopt;
}

/// Empties the brush and fills it. Its steps give false for anything that is wrong with the file.
class BrushReader
{
public:
    BrushReader(Brush& brush, const std::shared_ptr<Stream>& stream, const std::shared_ptr<Scene>& scene)
        : brush(brush), block(stream, scene), scene(scene.get())
    {
        // Gathered before `Clear` empties the brush, as `ReadMaterial` still needs the materials
        // that the faces held.
        for (const auto& face : brush.faces) former.insert(face->materials.begin(), face->materials.end());
        brush.Clear();
    }

    bool Read(const Json& object)
    {
        // The order matters: faces and edges are checked against the vertices, faces look up their
        // patch among the meshes, and edges point to faces.
        if (!ReadVertices(object) || !ReadMeshes(Member(object, "meshes"))) return false;
        if (!ReadFaces(Member(object, "faces")) || !ReadEdges(object)) return false;
        const auto material = ReadMaterial(Member(object, "material")); // older maps
        if (material) brush.SetMaterial(material);
        for (const auto& mesh : meshes)
        {
            // The meshes join the brush only below, so its `SetMaterial` has not reached them.
            if (mesh && material) mesh->SetMaterial(material);
            if (mesh) brush.AddMesh(mesh);
        }
        return true;
    }

    const char* error = "Error: Damaged brush data";

private:
    bool Fail(const char* line)
    {
        error = line;
        return false;
    }

    template<class T>
    bool ReadArray(std::vector<T>& list, std::optional<uint64_t> offset, std::optional<uint64_t> count)
    {
        // A missing offset or count fails here, as does a place or length that the block cannot
        // give.
        return offset && count && block.Seek(*offset) && block.Read(list, *count);
    }

    /// An array that the file need not have.
    template<class T>
    bool ReadOptional(std::vector<T>& list, std::optional<uint64_t> offset, std::optional<uint64_t> count)
    {
        // With either number missing the list stays as it is. Once both are there, failing to read
        // it is damage.
        return !offset || !count || ReadArray(list, offset, count);
    }

    bool ReadVertices(const Json& object)
    {
        const auto count = GetCount(object, "vertexcount", "vertexCount");
        return ReadArray(brush.hull->vertices, GetCount(object, "vertices"), count) &&
               std::ranges::all_of(brush.hull->vertices, IsFinite<Vec3>) &&
               ReadOptional(brush.vertexflags, GetCount(object, "vertexflags"), count);
    }

    bool ReadEdges(const Json& object)
    {
        const auto count = GetCount(object, "edgecount");
        std::vector<EdgeRecord> records;
        if (!ReadOptional(records, GetCount(object, "edges"), count)) return false;

        std::vector<std::shared_ptr<Core::Edge>> edges;
        for (const EdgeRecord& record : records)
        {
            Core::Edge& edge = *edges.emplace_back(std::make_shared<Core::Edge>());
            for (const int end : { 0, 1 })
            {
                if (record.vertices[end] >= brush.CountVertices() || record.faces[end] >= brush.CountFaces())
                    return false;
                edge.indices[end] = record.vertices[end];
                edge.faces[end] = brush.faces[record.faces[end]];
            }
        }
        brush.hull->SetEdges(std::move(edges));
        // No edges were stored, as for a brush saved without edge flags, so they are derived from
        // the faces.
        if (records.empty()) brush.hull->BuildEdges();
        return ReadOptional(brush.edgeflags, GetCount(object, "edgeflags"), count);
    }

    bool ReadMeshes(const Json& list)
    {
        if (!list.is_array()) return true;
        for (const Json& object : list)
        {
            auto& mesh = meshes.emplace_back(); // faces count the entries that are passed over too
            // An entry without a numeric vertex count stays an empty pointer. If the second of
            // three is such a one, the third still has number 2.
            if (Member(object, "vertexcount").is_number() && !ReadMesh(object, mesh)) return false;
        }
        return true;
    }

    bool ReadMesh(const Json& object, std::shared_ptr<Mesh>& mesh)
    {
        const Json& layout = Member(object, "vertexlayout");
        if (layout != LAYOUT && layout != OLD_LAYOUT) return Fail("Error: Unsupported brush vertex layout");
        if (GetNumber(object, "vertexstride") != VERTEX_STRIDE) return Fail("Error: Incorrect vertex stride");

        std::vector<Vertex> vertices;
        std::vector<uint32_t> indices;
        const uint64_t mode = GetNumber(object, "mode").value_or(0);
        // Tested while still 64 bits wide, so that a huge value cannot turn into a valid one in
        // the cast to int below.
        if (mode > MESH_QUADS) return false;
        // The record type must follow the layout: records of 80 bytes read as 76 would shift each
        // vertex after the first by a further 4 bytes.
        if (!(layout == LAYOUT ? ReadRecords<VertexRecord>(object, vertices)
                               : ReadRecords<OldVertexRecord>(object, vertices)))
            return false;
        if (!ReadArray(indices, GetNumber(object, "indices"), GetNumber(object, "indicecount"))) return false;

        mesh = CreateMesh(static_cast<int>(mode), std::move(vertices), std::move(indices));
        if (mesh) ReadMaterials(Member(object, "materials"), *mesh);
        return mesh != nullptr;
    }

    template<class Record>
    bool ReadRecords(const Json& object, std::vector<Vertex>& vertices)
    {
        std::vector<Record> records;
        if (!ReadArray(records, GetNumber(object, "vertices"), GetNumber(object, "vertexcount"))) return false;
        // Summed over all meshes of the brush, so that many small ones cannot pass the limit that
        // one large one would fail.
        storedvertices += records.size();
        vertices.reserve(records.size());
        for (const Record& record : records)
            if (!IsFinite(vertices.emplace_back(ToVertex(record)).position)) return false;
        return storedvertices <= Brush::MAX_MESH_VERTICES;
    }

    bool ReadFaces(const Json& list)
    {
        // No list at all means a brush without faces; any other value that is not a list is
        // damage.
        if (!list.is_array()) return list.is_null();
        double corners = 0, patchvertices = 0;
        for (const Json& object : list)
        {
            Face& face = *brush.AddFace();
            // `ReadPatch` comes after `ReadSettings` because it copies the edge size and
            // subdivision that were read there. A half-read face stays in the brush until `Load`
            // clears it.
            if (!ReadCorners(object, face) || !ReadSettings(object, face) || !ReadPatch(object, face)) return false;
            ReadMapping(object, face);
            corners += face.CountIndices();
            patchvertices += BrushMeshBuilder::CountVertices(face);
            // Tested after each face, so that a small file cannot ask for a huge mesh through
            // large subdivisions. The two sums are limited separately: either may reach 16777216.
            if (std::max(corners, patchvertices) > Brush::MAX_MESH_VERTICES) return false;
        }
        return true;
    }

    bool ReadCorners(const Json& object, Face& face)
    {
        std::vector<uint16_t> indices;
        if (!ReadArray(indices, GetCount(object, "indices"), GetCount(object, "indicecount", "indiceCount")))
            return false;
        face.indices.assign(indices.begin(), indices.end());
        // Corners are vertex numbers; one at or above the vertex count would index past the hull's
        // list.
        return std::ranges::all_of(indices, [&](int vertex) { return vertex < brush.CountVertices(); });
    }

    bool ReadSettings(const Json& object, Face& face)
    {
        if (const Json& size = Member(object, "edgesize"); size.is_number()) face.SetEdgeSize(ToFloat(size));
        // Nothing but a JSON true sets these two; the number 1 leaves them false.
        face.bevel = Member(object, "bevel") == true;
        face.hidden = Member(object, "hidden") == true;
        face.smoothgroups = static_cast<uint32_t>(GetCount(object, "smoothgroups").value_or(0));
        if (const auto material = ReadMaterial(Member(object, "material"))) face.SetMaterial(material);
        // Read after the single material, so that a slot filled from the list wins over it.
        ReadMaterials(Member(object, "materials"), face);

        const Json& subdivision = Member(object, "subdivision");
        if (IsPair(subdivision)) face.SetSubdivision(ToInt(subdivision[0]), ToInt(subdivision[1]));
        // A list of two that `IsPair` refuses is damage; anything else leaves the face with the
        // subdivision it was made with.
        return IsPair(subdivision) || !IsArray(subdivision, 2);
    }

    static void ReadMapping(const Json& object, Face& face)
    {
        if (const Json& pair = Member(object, "mappingoffset"); IsPair(pair))
            face.SetTextureMappingTranslation(ToFloat(pair[0]), ToFloat(pair[1]));
        if (const Json& pair = Member(object, "mappingscale"); IsPair(pair))
            face.SetTextureMappingScale(ToFloat(pair[0]), ToFloat(pair[1]));
        if (const Json& angle = Member(object, "mappingrotation"); angle.is_number())
            face.SetTextureMappingRotation(ToFloat(angle));

        const Json &base = Member(object, "mappingplane"), &local = Member(object, "localmappingplane");
        // Each plane counts by itself: one that `ToPlane` refuses is skipped, and the others are
        // still taken.
        for (const int which : { 0, 1 })
        {
            if (const auto plane = IsArray(base, 2) ? ToPlane(base[which]) : std::nullopt)
                face.SetTextureMappingPlane(*plane, which);
            if (const auto plane = IsArray(local, 2) ? ToPlane(local[which]) : std::nullopt)
                face.localmappingplane[which] = *plane;
        }
    }

    /// A face whose "mesh" names none goes without.
    bool ReadPatch(const Json& object, Face& face)
    {
        const auto number = GetNumber(object, "mesh");
        const auto mesh = number && *number < meshes.size() ? meshes[*number] : nullptr;
        if (!mesh) return true;

        const auto getint = [&](const char* key) { return Member(object, key).is_number() ? ToInt(object[key]) : 0; };
        face.mesh = mesh;
        face.meshvertexstart = getint("meshvertexstart");
        face.meshvertexcount = getint("meshvertexcount");
        // The stored patch is taken as built with the settings just read, so both marks are set to
        // match them.
        face.builtedged = face.edgesize > 0;
        face.builtsubdivision = face.subdivision;

        const auto exists = [&](int vertex) { return vertex >= 0 && vertex < mesh->CountVertices(); };
        // `GetPatch` must yield as many vertices as the file claims. The edge vertices are numbers
        // within the whole mesh, not within the patch.
        return std::ssize(face.GetPatch()) == face.meshvertexcount &&
               ReadOptional(face.edgevertices, GetCount(object, "edgevertices"), GetCount(object, "edgevertexcount")) &&
               std::ranges::all_of(face.edgevertices, exists);
    }

    /// By its path, or by its number in the scene.
    std::shared_ptr<Material> ReadMaterial(const Json& reference)
    {
        if (const auto number = ToCount(reference))
        {
            const auto material = scene ? scene->GetMaterial(*number) : nullptr;
            for (const auto& other : former)
                if (material && other) material->TakeDrawnTextures(*other);
            return material;
        }
        const Json& path = Member(reference, "path");
        if (!path.is_string()) return nullptr;
        const auto [known, added] = materials.try_emplace(path.get_ref<const std::string&>());
        // A path that gave no material is remembered as well and not tried again for this brush.
        if (added) known->second = LoadNamedMaterial(ToText(path));
        return known->second;
    }

    template<class Owner>
    void ReadMaterials(const Json& list, Owner& owner)
    {
        // Slots past the owner's last are ignored. From a list of a, null and b, slots 0 and 2 are
        // set and slot 1 stays as it was.
        for (int slot = 0; list.is_array() && slot < std::min<int64_t>(Owner::MATERIAL_SLOTS, list.size()); slot++)
            if (auto material = ReadMaterial(list[slot])) owner.SetMaterial(std::move(material), slot);
    }

    Brush& brush;
    BlockReader block;
    Scene* scene;
    std::set<std::shared_ptr<Material>> former; // which it also keeps from being read anew
    std::vector<std::shared_ptr<Mesh>> meshes;
    std::map<std::string, std::shared_ptr<Material>> materials; // by path: most faces name the same few
    uint64_t storedvertices = 0;
};

}

bool Brush::Save(Json& object, std::shared_ptr<Stream> stream, std::shared_ptr<Scene> scene, int flags,
                 std::shared_ptr<Object> extra)
{
    Json& own = object["brush"] = Json::object();
    // A member of a prefab stores no shape: its "brush" stays an empty object, which `Load` does
    // not look at.
    if (!prefabmember)
    {
        if (CountVertices() > MAX_STORED || CountFaces() > MAX_STORED)
            return Refuse("Error: The brush has too many vertices or faces to be saved.");
        if (!HasFiniteVertices()) return Refuse("Error: The brush has a vertex that is not finite.");
        if (!stream || !BrushWriter(*this, stream, scene.get(), flags).Write(own))
            return Refuse("Error: Failed to write brush data.");
    }
    if (!Entity::Save(object, std::move(stream), std::move(scene), flags, std::move(extra))) return false;

    // Without it, a load projects the textures onto the prefab's brush where that stands, which fits them to its size.
    // One that was moved since would show others once it is built anew, as for a copy.
    if (prefabmember ? !KeepsLengths(matrix * mappedmatrix.Inverse()) : !meshes.empty() && matrix != mappedmatrix)
        object["mappedmatrix"] = std::bit_cast<std::array<float, 16>>(mappedmatrix);
    return true;
}

bool Brush::Load(Json& object, std::shared_ptr<Stream> stream, std::shared_ptr<Scene> scene, int flags,
                 std::shared_ptr<Object> extra)
{
    // Comes first, as `matrix` is the fallback below for a missing mapped matrix and must already
    // be the loaded one.
    if (!Entity::Load(object, stream, scene, flags, extra)) return false;
    const Json& mapped = Member(object, "mappedmatrix");
    const bool given = IsArray(mapped, 16) && std::ranges::all_of(mapped, std::mem_fn(&Json::is_number));
    const Mat4 space = given ? Mat4(mapped.get<std::array<float, 16>>().data()) : matrix;
    if (prefabmember)
    {
        // Its textures go with it. Not from where it stood a moment ago: an ancestor may have moved it already.
        if (space != mappedmatrix) TransformMappingPlanes(space * mappedmatrix.Inverse(), Mat4());
        ProjectTextures(space);
    }
    else if (const Json& own = Member(object, "brush"); own.is_object())
    {
        if (BrushReader reader(*this, stream, scene); !reader.Read(own))
        {
            // The reader may have filled part of the brush, so it is emptied again and settled,
            // which leaves an entity without a shape rather than a broken one.
            Clear();
            Settle();
            return Refuse(reader.error);
        }
        // The stored meshes carry texture coordinates made in this space, so later projections
        // start from it.
        mappedmatrix = space;
    }

    // When no meshes were stored, or their entries were passed over, they are made from the faces
    // where the brush stands now.
    if (meshes.empty())
        RebuildMeshes(matrix);
    else
        AdoptMeshes();
    Settle();
    return true;
}

/// What `RebuildMeshes` does to hull and faces, for meshes that stand already.
void Brush::AdoptMeshes()
{
    // The hull goes first, since the loop skips faces that have no plane.
    UpdateHull();
    for (const auto& face : faces)
        if (face->HasPlane()) face->UpdateTextureMapping(matrix);
}

}
