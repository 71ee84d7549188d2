/*
 * Parses a binary model of tagged chunks into a tree of Model nodes with their meshes, bones,
 * animations and colliders. Load checks the identifier and lets a ModelFileReader walk the bytes
 * from front to back, with ReadNode calling itself for the kids. Everything is found by position
 * alone, so each method must consume its fields in the file's order, even those it throws away.
 * Meshes come before their skeleton, which is why a Skin keeps the vertex records until ReadRig
 * can translate their bones. Data that does not fit ends the reading through RefuseModel.
 */
#include "Loaders/Models/G3DModelLoader.h"

#include "Files/Buffer.h"
#include "Files/Path.h"
#include "Files/Stream.h"
#include "Files/System.h"
#include "Loaders/Models/ModelFileLayout.h"
#include "Loaders/Models/ModelRecords.h"
#include "Models/Animation/Skeleton.h"
#include "Models/Model.h"
#include "Models/ModelBase.h"
#include "Physics/Collider.h"

#include <nlohmann/json.hpp>

namespace Corvane::Core
{

namespace
{

using PluginSDK::MemReader;

constexpr size_t TAG_SIZE = 4;
// The least that a chunk takes, 4 + 4 = 8 bytes, which ReadCount is given as the size of one
// element.
constexpr size_t SMALLEST_CHUNK = TAG_SIZE + sizeof(int32_t);

std::string_view ReadTag(MemReader& reader)
{
    return { reader.Take(TAG_SIZE), TAG_SIZE };
}

void Expect(MemReader& reader, std::string_view tag)
{
    if (ReadTag(reader) != tag) RefuseModel("a " + std::string(tag) + " chunk is missing");
}

// The length comes first, then the bytes. The view points into the file's data and must not
// outlive it.
std::string_view ReadBytes(MemReader& reader)
{
    const size_t size = ReadCount(reader, 1);
    return { reader.Take(size), size };
}

template<class T>
std::vector<T> ReadList(MemReader& reader)
{
    // The elements are copied as raw bytes, so T must have exactly the layout that the file uses.
    std::vector<T> list(ReadCount(reader, sizeof(T)));
    reader.Read(list.data(), list.size() * sizeof(T));
    return list;
}

KeyFrame ReadKeyFrame(MemReader& reader)
{
    // A key frame has one scale for all axes, so only x is taken over and checked.
    const auto pose = reader.Read<ModelFile::Pose>();
    RequireFinite(pose.position, pose.rotation, pose.scale.x);
    return { pose.position, pose.scale.x, pose.rotation };
}

nlohmann::json ParseProperties(std::string_view text)
{
    // The parser calls this while it reads, so text that is nested too deeply is refused before
    // the whole value has been built.
    const auto limit = [](int depth, nlohmann::json::parse_event_t, nlohmann::json&)
    {
        if (depth > MAX_NESTING) RefuseModel("a node's properties are nested too deeply");
        return true;
    };
    // With false as the last argument, broken text gives a discarded value instead of an
    // exception.
    auto value = nlohmann::json::parse(text, limit, false);
    if (value.is_discarded()) RefuseModel("a node's properties are no JSON");
    return value;
}

/// The bones are those of the file as long as no skeleton says otherwise.
Vertex ToVertex(const ModelFile::Vertex& record)
{
    // Colours and weights are stored in steps of 1/255: 51 becomes 0.2.
    constexpr float STEP = 1 / 255.0f;
    RequireFinite(record.position);
    Vertex vertex;
    vertex.position = record.position;
    vertex.normal = record.normal;
    vertex.texcoords = record.texcoords;
    vertex.color = Vec4(record.color[0], record.color[1], record.color[2], record.color[3]) * STEP;
    vertex.displacement = record.displacement;
    vertex.uvscale = record.uvscale;
    vertex.tangent = record.tangent;
    vertex.bitangent = record.bitangent;
    vertex.altnormal = record.altnormal;
    for (int k = 0; k < 4; k++)
    {
        vertex.boneweights[k] = record.weights[k] * STEP;
        // The index is cut to eight bits, so 300 would be stored as 44. For a node with a
        // skeleton, ReadRig replaces it, starting from the full index in the record.
        vertex.boneindices[k] = static_cast<uint8_t>(record.bones[k]);
    }
    return vertex;
}

std::vector<uint32_t> ReadIndices(MemReader& reader)
{
    // The file states the width of an index in bytes. Those of two bytes are widened, so that the
    // caller gets 32 bits in either case.
    const auto size = reader.Read<int32_t>();
    if (size == sizeof(uint32_t)) return ReadList<uint32_t>(reader);
    if (size != sizeof(uint16_t)) RefuseModel("a mesh's indices have an unknown size");
    const std::vector<uint16_t> narrow = ReadList<uint16_t>(reader);
    return { narrow.begin(), narrow.end() };
}

std::vector<Vec3> ReadPoints(MemReader& reader)
{
    std::vector<Vec3> points = ReadList<Vec3>(reader);
    for (const Vec3& point : points) RequireFinite(point);
    return points;
}

std::shared_ptr<Collider> ReadPrimitiveShape(MemReader& reader, ColliderShape kind)
{
    const auto [offset, quaternion, size] = reader.Read<ModelFile::Shape>();
    const Vec3 rotation = quaternion.ToEuler();
    RequireFinite(offset, quaternion, rotation, size);
    // The file gives a diameter: a size of (2, 3, 2) makes a cylinder of radius 1 and height 3.
    const float radius = size.x / 2;
    switch (kind)
    {
    case COLLIDER_BOX: return CreateBoxCollider(size, offset, rotation);
    case COLLIDER_CYLINDER: return CreateCylinderCollider(radius, size.y, offset, rotation);
    case COLLIDER_CONE: return CreateConeCollider(radius, size.y, offset, rotation);
    case COLLIDER_SPHERE: return CreateSphereCollider(radius, offset);
    case COLLIDER_CAPSULE: return CreateCapsuleCollider(radius, size.y, offset, rotation);
    // ReadShape handles hulls and meshes itself, so the chamfer cylinder is what remains here.
    default: return CreateChamferCylinderCollider(radius, size.y, offset, rotation);
    }
}

/// Empty for a hull or a mesh without extent.
std::shared_ptr<Collider> ReadShape(MemReader& reader, ColliderShape kind)
{
    if (kind == COLLIDER_CONVEXHULL)
    {
        // The tolerance lies before the points in the file. It needs a statement of its own,
        // because the order in which the arguments of a call are evaluated is not fixed.
        const auto tolerance = reader.Read<float>();
        RequireFinite(tolerance);
        return CreateConvexHullCollider(ReadPoints(reader), tolerance);
    }
    if (kind != COLLIDER_MESH) return ReadPrimitiveShape(reader, kind);
    const bool optimize = reader.Read<int32_t>() != 0;
    std::vector<Collider::Polygon> polygons(ReadCount(reader, sizeof(int32_t)));
    for (Collider::Polygon& polygon : polygons) polygon = ReadPoints(reader);
    return CreateMeshCollider(polygons, optimize);
}

/// A mesh with its vertices as the file has them: their bones can be translated only once the skeleton is known.
struct Skin
{
    /// For the four bones of each vertex: its number there, its index in the file, and whether it has any weight.
    template<class Function>
    void ForEachWeight(Function function) const
    {
        // Working on a copy lets every walk start at the first record again.
        MemReader reader = records;
        // Records and vertices are walked in step, so the mesh must still have its vertices in the
        // file's number and order.
        for (Vertex& vertex : mesh->vertices.Edit())
        {
            const auto record = reader.Read<ModelFile::Vertex>();
            for (int k = 0; k < 4; k++) function(vertex.boneindices[k], record.bones[k], record.weights[k] > 0);
        }
    }

    std::shared_ptr<Mesh> mesh;
    MemReader records;
};

class ModelFileReader
{
public:
    ModelFileReader(Buffer& bytes, const WString& path, int flags)
        : reader(bytes.Data(), bytes.GetSize()), path(path), materials(flags & LOAD_QUIET),
          freeframes((1 << 20) + bytes.GetSize() / sizeof(ModelFile::Pose))
    {
    }

    std::shared_ptr<Model> ReadModel(ModelBase& base);

private:
    using Bones = std::unordered_map<int, std::shared_ptr<Bone>>; // of one skeleton, by their index in the file

    std::shared_ptr<Model> ReadNode(const std::shared_ptr<Model>& parent, int depth);
    std::vector<Skin> ReadLods(Model& model);
    Skin ReadMesh();
    void ReadMeshExtras(Mesh& mesh);
    void ReadRig(Model& model, const std::vector<Skin>& skins);
    void ReadBone(Model& model, const std::shared_ptr<Bone>& parent, const std::vector<Skin>& skins, Bones& bones);
    void ReadAnimation(const Bones& bones);
    std::shared_ptr<Collider> ReadCollider();

    MemReader reader;
    const WString path;
    MaterialFinder materials;
    uint64_t freeframes; // that root bones without channels may still be given: the file pays no bytes for them
};

std::shared_ptr<Model> ModelFileReader::ReadModel(ModelBase& base)
{
    // Load has compared the identifier already, so it is only stepped over.
    reader.Take(ModelFile::IDENTIFIER.size());
    base.fileversion = reader.Read<int32_t>();
    if (base.fileversion < ModelFile::OLDEST_VERSION || base.fileversion > ModelFile::VERSION)
        RefuseModel("its version is not supported");
    return ReadNode(nullptr, 0);
}

std::shared_ptr<Model> ModelFileReader::ReadNode(const std::shared_ptr<Model>& parent, int depth)
{
    Expect(reader, "NODE");
    const auto model = MakeNode(parent, depth);
    model->name = WString(ReadBytes(reader));
    if (const std::string_view text = ReadBytes(reader); !text.empty())
        model->properties = quillmere::table::FromJson(ParseProperties(text));
    // The settings are taken here, where the file has them, but applied only when the meshes, the
    // rig and the collider are in place.
    const std::string_view settings = ReadBytes(reader);
    const auto [pose, color, loddistance] = reader.Read<ModelFile::Node>();
    PlaceNode(*model, pose.position, pose.rotation, pose.scale);
    model->SetColor(color);
    model->SetLodDistance(loddistance.x, loddistance.y, loddistance.z);

    // The argument is evaluated before the call, so the levels are read first, as they lie in the
    // file. The skins are needed no longer than the rig is being read.
    ReadRig(*model, ReadLods(*model));
    model->SetCollider(ReadCollider());
    if (!settings.empty()) model->ApplyProperties(nlohmann::json::parse(settings, nullptr, false));
    Expect(reader, "KIDS");
    for (size_t count = ReadCount(reader, SMALLEST_CHUNK); count > 0; count--) ReadNode(model, depth + 1);
    return model;
}

std::vector<Skin> ModelFileReader::ReadLods(Model& model)
{
    std::vector<Skin> skins;
    const size_t levels = ReadCount(reader, SMALLEST_CHUNK);
    for (size_t lod = 0; lod < levels; lod++)
    {
        Expect(reader, "LOD_");
        reader.Read<float>();
        // The first level needs no call. Levels from MAX_LODS on add none either, but their meshes
        // must still be read to reach what follows.
        if (lod > 0 && lod < Model::MAX_LODS) model.AddLod();
        for (size_t count = ReadCount(reader, SMALLEST_CHUNK); count > 0; count--)
            model.AddMesh(skins.emplace_back(ReadMesh()).mesh, static_cast<int>(lod));
    }
    return skins;
}

Skin ModelFileReader::ReadMesh()
{
    Expect(reader, "MESH");
    const auto type = reader.Read<int32_t>();
    reader.Read<float>();
    const bool tessellation = reader.Read<int32_t>() != 0;
    const WString name(ReadBytes(reader)), material(ReadBytes(reader));
    if (reader.Read<int32_t>() != ModelFile::VERTEX_MARKER) RefuseModel("a mesh's vertices have an unknown layout");

    const size_t count = ReadCount(reader, sizeof(ModelFile::Vertex));
    // Copied before the vertices are read, so that the skin can go over their records again later.
    const MemReader records = reader;
    std::vector<Vertex> vertices;
    vertices.reserve(count);
    while (vertices.size() < count) vertices.push_back(ToVertex(reader.Read<ModelFile::Vertex>()));
    const auto mesh = CreateMesh(type, std::move(vertices), ReadIndices(reader));
    if (!mesh) RefuseModel("a mesh's indices do not make primitives of its vertices");
    ReadMeshExtras(*mesh);

    mesh->name = name;
    mesh->SetTessellation(tessellation);
    // Only a name that starts with "./" is looked up with the path of the model; for others an
    // empty path is passed.
    mesh->SetMaterial(materials.Load(material, material.starts_with(u"./") ? path : WString()));
    if (materials.HasGuessed(material)) mesh->guessedname = material;
    return { mesh, records };
}

void ModelFileReader::ReadMeshExtras(Mesh& mesh)
{
    Expect(reader, "PRIM");
    mesh.edgeflags = ReadList<uint8_t>(reader);
    // There are either no flags or one for each primitive: a mesh of 12 triangles has 0 or 12.
    if (!mesh.edgeflags.empty() && std::ssize(mesh.edgeflags) != mesh.CountPrimitives())
        RefuseModel("a mesh's edge flags do not match its primitives");
    Expect(reader, "MSET");
    if (reader.Read<int32_t>() != 0) RefuseModel("morph targets are not supported");
    Expect(reader, "PICK");
    ReadBytes(reader);
}

/// Skeleton, attachment and animations.
void ModelFileReader::ReadRig(Model& model, const std::vector<Skin>& skins)
{
    Bones bones;
    Expect(reader, "SKEL");
    if (reader.Read<int32_t>() != 0)
    {
        model.SetSkeleton(CreateSkeleton(nullptr));
        ReadBone(model, nullptr, skins, bones);
    }
    Expect(reader, "ATCH");
    // A matrix follows only when the number is not negative. It is read and dropped to keep the
    // position right.
    if (reader.Read<int32_t>() >= 0) reader.Read<Mat4>();
    Expect(reader, "ASET");
    // Animations are read even without a skeleton, since the collider and the kids come after
    // them. With no bones, their poses are just skipped.
    for (size_t count = ReadCount(reader, SMALLEST_CHUNK); count > 0; count--) ReadAnimation(bones);
    if (!model.skeleton) return;

    for (const Skin& skin : skins)
    {
        skin.ForEachWeight(
            [&](uint8_t& id, int index, bool weighted)
            {
                const auto bone = bones.find(index);
                // Only a slot with weight must name a bone of this skeleton; an unused one may
                // hold any index and gets 0.
                if (weighted && bone == bones.end()) RefuseModel("a vertex names no bone");
                // A root that no vertex follows has the id -1. An unused slot can still name it,
                // and must not turn that into 255.
                id = static_cast<uint8_t>(bone == bones.end() ? 0 : std::max(bone->second->id, 0));
                if (weighted) skin.mesh->SetSkinned(true);
            });
    }
    FinishSkeleton(*model.skeleton, BindPose::GIVEN);
}

void ModelFileReader::ReadBone(Model& model, const std::shared_ptr<Bone>& parent, const std::vector<Skin>& skins,
                               Bones& bones)
{
    Expect(reader, "BONE");
    const auto index = reader.Read<int32_t>();
    bool numbered = parent != nullptr; // the root is, only when a vertex follows it
    for (size_t i = 0; !numbered && i < skins.size(); i++)
        skins[i].ForEachWeight([&](uint8_t&, int other, bool weighted) { numbered |= weighted && other == index; });
    if (model.skeleton->CountBones() == Skeleton::MAX_BONES) RefuseModel("a skeleton has too many bones");

    // The number is the count of bones so far, so numbers grow in the order of the file, parents
    // before their kids.
    const auto bone = CreateBone(model.skeleton, parent, numbered ? model.skeleton->CountBones() : -1);
    // Vertices and animations find a bone by this index, so a negative or repeated one is refused.
    if (index < 0 || !bones.emplace(index, bone).second) RefuseModel("a bone's number is not its own");
    bone->name = WString(ReadBytes(reader));
    const KeyFrame pose = ReadKeyFrame(reader);
    bone->position = pose.position;
    bone->quaternion = pose.rotation;
    bone->scale = pose.scale;
    RequireFinite(bone->inversebindmatrix = reader.Read<Mat4>());
    Expect(reader, "KIDS");
    // Every kid is numbered and counts towards MAX_BONES, which also limits how deep this
    // recursion goes.
    for (size_t count = ReadCount(reader, SMALLEST_CHUNK); count > 0; count--) ReadBone(model, bone, skins, bones);
}

void ModelFileReader::ReadAnimation(const Bones& bones)
{
    Expect(reader, "ANIM");
    const WString name(ReadBytes(reader));
    const auto speed = reader.Read<float>();
    // Read as 32 bits but kept in 64, so that multiplying it by the size of a pose cannot
    // overflow.
    const uint64_t framecount = reader.Read<uint32_t>();
    const size_t entries = ReadCount(reader, SMALLEST_CHUNK);
    RequireFinite(speed);
    // An animation has its entries in the order of the bones' indices: 5 entries serve the indices
    // 0 to 4, and a bone with index 5 would have none.
    if (std::ranges::any_of(bones, [&](const auto& bone) { return size_t(bone.first) >= entries; }))
        RefuseModel("an animation lacks a bone");

    for (size_t index = 0; index < entries; index++)
    {
        Expect(reader, "BONE");
        const auto channels = reader.Read<int32_t>();
        const uint64_t size = channels ? framecount * sizeof(ModelFile::Pose) : 0;
        // The poses get a reader of their own, so the main one already stands behind them when an
        // entry without a bone is skipped.
        MemReader poses(reader.Take(size), size);
        const auto bone = bones.find(static_cast<int>(index));
        if (bone == bones.end()) continue;

        std::vector<KeyFrame> frames;
        frames.reserve(size / sizeof(ModelFile::Pose));
        while (poses.GetRemaining() > 0) frames.push_back(ReadKeyFrame(poses));
        if (!channels && !bone->second->GetParent()) // the root's frames say how long the animation is
        {
            // The frames of such a root cost the file no bytes, so a few of them could otherwise
            // ask for billions. All animations share the budget: in a small file, two of 600000
            // frames exceed it. Checking first keeps the subtraction from wrapping.
            if (framecount > freeframes) RefuseModel("an animation is too long");
            freeframes -= framecount;
            frames.resize(framecount);
        }
        const auto sequence = CreateSequence(name, speed, std::move(frames));
        sequence->flags = channels & ModelFile::ALL_CHANNELS;
        sequence->length = static_cast<float>(framecount) * Sequence::FRAME_TIME;
        bone->second->AddAnimation(sequence);
    }
}

std::shared_ptr<Collider> ModelFileReader::ReadCollider()
{
    Expect(reader, "PHYS");
    const std::string_view bytes = ReadBytes(reader);
    // The block has its own length and reader, so giving up on a part does not disturb what
    // follows the collider.
    MemReader data(bytes.data(), bytes.size());
    std::vector<std::shared_ptr<Collider>> parts;
    for (size_t count = bytes.empty() ? 0 : ReadCount(data, SMALLEST_CHUNK); count > 0; count--)
    {
        Expect(data, "PART");
        const auto tag = std::ranges::find(ModelFile::SHAPE_TAGS, ReadTag(data));
        if (tag == std::end(ModelFile::SHAPE_TAGS))
        {
            Print(u"Error: Unknown collider shape in model " + QuotePath(RelativePath(path)));
            // The length of an unknown shape is not known either, so the next part cannot be
            // found. The parts read so far are kept.
            break;
        }
        // The place of the tag in the list is added to COLLIDER_BOX, so SHAPE_TAGS must have the
        // order of the enum: the third tag gives COLLIDER_BOX + 2.
        if (auto part = ReadShape(data, ColliderShape(COLLIDER_BOX + (tag - ModelFile::SHAPE_TAGS))))
            parts.push_back(std::move(part));
    }
    // A single part is used as it is; only several need a compound.
    return parts.empty() ? nullptr : parts.size() == 1 ? parts[0] : CreateCompoundCollider(parts);
}

}

G3DModelLoader::G3DModelLoader()
{
    extensions = { u"g3d", u"mdl" };
}

bool G3DModelLoader::Load(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Object>& asset, int flags)
{
    const auto base = std::dynamic_pointer_cast<ModelBase>(asset);
    // This comes before anything is taken from the stream, so that another loader can still try
    // it.
    if (!base || !StartsWith(*stream, ModelFile::IDENTIFIER)) return false;
    // The buffer must outlive the reader, whose views and vertex records point into it.
    const auto bytes = TakeRest(stream);
    return BuildModel(*base, stream->path,
                      [&] { return ModelFileReader(*bytes, stream->path, flags).ReadModel(*base); });
}

}
