/*
 * Loads a model from a tree of chunks. Load checks the first bytes, Chunk::Read parses the whole
 * file into nested views of the buffer, and ChunkReader then walks the tree and builds objects.
 * For each chunk Open reads the data and returns the object it made, the kids take that object as
 * their parent, and Close finishes it after them. Chunks share the model base and the first node,
 * so their order matters: the version has to come before the animations.
 */
#include "Loaders/Models/MDLModelLoader.h"

#include "Files/Buffer.h"
#include "Files/Path.h"
#include "Files/Stream.h"
#include "Files/System.h"
#include "Graphics/Materials/Material.h"
#include "Loaders/Models/ModelRecords.h"
#include "Models/Animation/Skeleton.h"
#include "Models/Model.h"
#include "Models/ModelBase.h"

namespace Corvane::Core
{

namespace
{

using PluginSDK::MemReader;

// Another id is reported and makes no object, but the chunks below it are still read, with no
// parent.
enum ChunkId : int32_t
{
    CHUNK_FILE = 1,
    CHUNK_PIVOT = 2,
    CHUNK_MODEL = 3,
    CHUNK_BONE = 4,
    CHUNK_VERTICES = 5,
    CHUNK_INDICES = 6,
    CHUNK_PROPERTIES = 7,
    CHUNK_ANIMATION = 8,
    CHUNK_SURFACE = 10,
};

enum VertexArray : int32_t
{
    ARRAY_POSITIONS = 1,
    ARRAY_NORMALS = 2,
    ARRAY_TEXCOORDS = 3,
    ARRAY_BONEINDICES = 7,
    ARRAY_BONEWEIGHTS = 8,
};

enum DataType : int32_t
{
    DATA_UINT8 = 2,
    DATA_INT16 = 3,
    DATA_UINT16 = 4,
    DATA_UINT32 = 7,
    DATA_FLOAT = 8,
    DATA_DOUBLE = 9,
};

constexpr size_t HEAVY_INDEX_COUNT = 8000; // above it a model is worth a test for occlusion

// A surface may name one of its material's textures in place of the material.
constexpr std::u16string_view TEXTURE_SUFFIXES[] = { u"",     u"_diffuse", u"diffuse", u"_diff",   u"diff",
                                                     u"-d",   u"_dot3",    u"dot3",    u"_normal", u"_norm",
                                                     u"norm", u"_bump",    u"bump" };

/// In the file: id, number of kids, size of the data; the data; the kids.
struct Chunk
{
    void Read(MemReader& reader, int depth);

    int32_t id = 0;
    std::string_view data;
    std::vector<Chunk> kids;
};

// Reads one chunk and, by calling itself, all below it. The data is a view, so the reader's buffer
// must outlive the chunk.
void Chunk::Read(MemReader& reader, int depth)
{
    if (depth > MAX_NESTING) RefuseModel("its chunks are nested too deeply");
    id = reader.Read<int32_t>();
    // A kid takes at least its header of 3 * 4 = 12 bytes, which bounds how many there can be.
    const size_t count = ReadCount(reader, 3 * sizeof(int32_t)), size = ReadCount(reader, 1);
    data = { reader.Take(size), size };
    while (kids.size() < count) kids.emplace_back().Read(reader, depth + 1);
}

/// Up to a zero byte, a line end or the end of the chunk.
std::string ReadText(MemReader& reader)
{
    std::string text;
    while (reader.GetRemaining() > 0)
    {
        const char next = reader.Read<char>();
        // A \r\n pair is one line end. After a lone \r the character read ahead is put back:
        // "ab\rcd" gives "ab", and the next call starts at c.
        if (next == '\r' && reader.GetRemaining() > 0 && reader.Read<char>() != '\n')
            reader.Seek(reader.GetPosition() - 1);
        if (next == 0 || next == '\n' || next == '\r') break;
        text += next;
    }
    return text;
}

/// The fourth column of a stored matrix is no part of the transform.
Mat4 ToAffine(const Mat4& stored)
{
    return { stored.i.xyz(), stored.j.xyz(), stored.k.xyz(), stored.t.xyz() };
}

int CountNotANumbers(const Mat4& matrix)
{
    int count = 0;
    for (int row = 0; row < 4; row++)
        for (const float value : { matrix[row].x, matrix[row].y, matrix[row].z, matrix[row].w })
            count += std::isnan(value);
    return count;
}

// Never 0, so ReadVertices can divide by it.
uint64_t GetElementSize(int32_t type)
{
    return type == DATA_UINT16 ? 2 : type == DATA_UINT32 || type == DATA_FLOAT ? 4 : type == DATA_DOUBLE ? 8 : 1;
}

/// The kind says how the data is read, whatever type it declares.
void ReadVertexValue(MemReader& data, int32_t kind, Vertex& vertex)
{
    switch (kind)
    {
    case ARRAY_POSITIONS: return RequireFinite(vertex.position = data.Read<Vec3>());
    case ARRAY_NORMALS: return data.Read(&vertex.normal, sizeof(Vec3));
    case ARRAY_TEXCOORDS: return data.Read(&vertex.texcoords, 2 * sizeof(float));
    case ARRAY_BONEINDICES: return data.Read(vertex.boneindices.data(), 4);
    case ARRAY_BONEWEIGHTS:
        // Bytes 0 to 255 become 0 to 1, so 51 gives 0.2.
        for (float& weight : vertex.boneweights) weight = data.Read<uint8_t>() / 255.0f;
    }
}

uint32_t ReadIndex(MemReader& data, int32_t type)
{
    switch (type)
    {
    case DATA_UINT8: return data.Read<uint8_t>();
    // Both are read without a sign: the bytes of -1 give 65535, which Close then checks against
    // the vertices.
    case DATA_INT16:
    case DATA_UINT16: return data.Read<uint16_t>();
    case DATA_UINT32: return data.Read<uint32_t>();
    default: return 0;
    }
}

template<class T>
std::shared_ptr<T> RequireParent(const std::shared_ptr<Object>& parent)
{
    // Gives null for a missing parent too, so a chunk that needs one is refused at the top of the
    // file.
    const auto found = std::dynamic_pointer_cast<T>(parent);
    if (!found) RefuseModel("a chunk stands below one of the wrong kind");
    return found;
}

/// Turns the chunks of one file into a hierarchy.
class ChunkReader
{
public:
    ChunkReader(ModelBase& base, const WString& path, int flags) : base(base), path(path), flags(flags) {}

    std::shared_ptr<Model> ReadModel(const Chunk& file);

private:
    using Parent = std::shared_ptr<Object>; // what a chunk's data goes into: a model, a bone, a mesh or nothing

    void ReadModelChunks(const Chunk& chunk, const Parent& parent, int depth);
    Parent Open(int32_t id, MemReader& data, const Parent& parent, int depth);
    void Close(const Parent& made);

    void ReadVersion(MemReader& data);
    std::shared_ptr<Model> ReadNode(MemReader& data, const Parent& parent, int depth);
    std::shared_ptr<Bone> ReadBone(MemReader& data, const Parent& parent);
    void ReadVertices(MemReader& data, Mesh& mesh);
    void ReadIndices(MemReader& data, Mesh& mesh);
    void ReadProperties(MemReader& data, Object& owner);
    void ReadAnimation(MemReader& data, Bone& bone);
    std::shared_ptr<Material> FindMaterial(const WString& value) const;

    ModelBase& base;
    const WString path;
    const int flags;
    std::shared_ptr<Model> root; // the first node; further ones at the top belong to nothing
    bool hastexcoords = false;   // the surface that is being read
};

// Null if the file has no node. The skeleton is finished last, when all bones have been made.
std::shared_ptr<Model> ChunkReader::ReadModel(const Chunk& file)
{
    ReadModelChunks(file, nullptr, 0);
    if (root && root->skeleton) FinishSkeleton(*root->skeleton, BindPose::REST);
    return root;
}

void ChunkReader::ReadModelChunks(const Chunk& chunk, const Parent& parent, int depth)
{
    const bool geometry = chunk.id == CHUNK_SURFACE || chunk.id == CHUNK_VERTICES || chunk.id == CHUNK_INDICES;
    // Leaves out a surface with all chunks below it, its properties included.
    if (geometry && flags & MDLModelLoader::LOAD_SKIP_SURFACES) return;
    MemReader data(chunk.data.data(), chunk.data.size());
    const Parent made = Open(chunk.id, data, parent, depth);
    // Below a chunk that made nothing, such as the file chunk, a node has no parent and so starts
    // again at depth 0.
    for (const Chunk& kid : chunk.kids) ReadModelChunks(kid, made, made ? depth + 1 : 0);
    Close(made);
}

/// Reads a chunk's own data, and returns the parent of the chunks below it.
ChunkReader::Parent ChunkReader::Open(int32_t id, MemReader& data, const Parent& parent, int depth)
{
    switch (id)
    {
    case CHUNK_PIVOT:
    case CHUNK_MODEL: return ReadNode(data, parent, depth);
    case CHUNK_BONE: return ReadBone(data, parent);
    // The flag is reset so that each surface can take its own first set of texture coordinates.
    case CHUNK_SURFACE: hastexcoords = false; return RequireParent<Model>(parent)->AddMesh(MESH_TRIANGLES);
    case CHUNK_FILE: ReadVersion(data); break;
    case CHUNK_VERTICES: ReadVertices(data, *RequireParent<Mesh>(parent)); break;
    case CHUNK_INDICES: ReadIndices(data, *RequireParent<Mesh>(parent)); break;
    case CHUNK_ANIMATION: ReadAnimation(data, *RequireParent<Bone>(parent)); break;
    case CHUNK_PROPERTIES:
        if (parent) ReadProperties(data, *parent);
        break;
    default: Print("Unknown chunk in model file.");
    }
    return nullptr;
}

void ChunkReader::Close(const Parent& made)
{
    // Turned round once, after the last kid has been read.
    if (const auto model = dynamic_cast<Model*>(made.get())) std::ranges::reverse(model->kids);
    if (const auto mesh = dynamic_cast<Mesh*>(made.get()))
    {
        // Vertices and indices may come in either order, so they can be compared only after both.
        // The check has to precede UpdateTangents, which works on the finished mesh.
        if (std::ranges::any_of(mesh->indices, [&](uint32_t index) { return index >= mesh->vertices.size(); }))
            RefuseModel("an index names no vertex");
        mesh->UpdateTangents();
    }
}

void ChunkReader::ReadVersion(MemReader& data)
{
    // ReadAnimation looks at this too, as version 2 adds a name behind the frames.
    base.fileversion = data.Read<int32_t>();
    if (base.fileversion != 1 && base.fileversion != 2) RefuseModel("its version is not supported");
}

std::shared_ptr<Model> ChunkReader::ReadNode(MemReader& data, const Parent& parent, int depth)
{
    const auto node = MakeNode(parent ? RequireParent<Model>(parent) : nullptr, depth);
    const auto stored = data.Read<Mat4>();
    // Covers the fourth column as well, since the color comes from it.
    RequireFinite(stored);
    // Red, green and blue are 1 minus the stored value, alpha is stored as it is. A plain matrix
    // with the fourth column (0, 0, 0, 1) gives opaque white.
    node->SetColor(1 - stored.i.w, 1 - stored.j.w, 1 - stored.k.w, stored.t.w);
    const Mat4 matrix = ToAffine(stored);
    PlaceNode(*node, matrix.GetTranslation(), matrix.GetQuaternion(), matrix.GetScale());
    if (!root) root = node;
    return node;
}

std::shared_ptr<Bone> ChunkReader::ReadBone(MemReader& data, const Parent& parent)
{
    const auto above = std::dynamic_pointer_cast<Bone>(parent);
    // Either way a model stands above the bone, and ReadNode has set root by then, so root can be
    // used below.
    if (!above) RequireParent<Model>(parent);
    const Mat4 matrix = ToAffine(data.Read<Mat4>());
    const auto bone = MakeBone(*root, above, data.Read<int32_t>());
    bone->position = matrix.GetTranslation();
    bone->quaternion = matrix.GetQuaternion();
    // A bone has one scale, so that of the x axis stands for all three.
    bone->scale = matrix.GetScale().x;
    RequireFinite(matrix, bone->quaternion, bone->scale);
    return bone;
}

void ChunkReader::ReadVertices(MemReader& data, Mesh& mesh)
{
    const size_t count = ReadCount(data, 1);
    const auto [kind, type, components] = data.Read<std::array<int32_t, 3>>();
    // Compares values, not bytes: 100 vertices of 3 floats make 300, and with 1199 bytes left 1199
    // / 4 = 299 is too few. A negative number is refused first, as it would turn into a huge size.
    if (components < 0 || count * components > data.GetRemaining() / GetElementSize(type))
        RefuseModel("a vertex array is longer than its chunk");
    std::vector<Vertex>& vertices = mesh.vertices.Edit();
    // Each array of a surface fills its own part of the same vertices; the last one read sets
    // their number.
    vertices.resize(count);
    // Only the first set of a surface is kept; the exchange tells whether there was one before.
    if (kind == ARRAY_TEXCOORDS && std::exchange(hastexcoords, true)) return;
    for (Vertex& vertex : vertices) ReadVertexValue(data, kind, vertex);
    if (kind == ARRAY_BONEINDICES) mesh.SetSkinned(true);
}

void ChunkReader::ReadIndices(MemReader& data, Mesh& mesh)
{
    std::vector<uint32_t>& indices = mesh.indices.Edit();
    indices.resize(ReadCount(data, 1));
    const auto [unused, type] = data.Read<std::array<int32_t, 2>>();
    for (uint32_t& index : indices) index = ReadIndex(data, type);
    if (indices.size() > HEAVY_INDEX_COUNT) base.occlusionhint = true;
}

void ChunkReader::ReadProperties(MemReader& data, Object& owner)
{
    for (auto count = data.Read<int32_t>(); count > 0; count--)
    {
        // ReadText returns empty text at the end of the data, so without this a large count would
        // go on looping for nothing.
        if (data.GetRemaining() == 0) RefuseModel("a list of properties is longer than its chunk");
        const std::string key = ReadText(data), value = ReadText(data);
        if (const auto model = dynamic_cast<Model*>(&owner); model && key == "name") model->name = value;
        if (const auto bone = dynamic_cast<Bone*>(&owner); bone && key == "name") bone->name = value;
        if (const auto mesh = dynamic_cast<Mesh*>(&owner); mesh && key == "material" && !value.empty())
            if (const auto material = FindMaterial(value)) mesh->SetMaterial(material);
    }
}

void ChunkReader::ReadAnimation(MemReader& data, Bone& bone)
{
    base.occlusionhint = true;
    // Looks ahead with a copy of the reader, so that ReadCount still starts at the count.
    if (MemReader(data).Read<int32_t>() < 1) return;
    std::vector<KeyFrame> frames(ReadCount(data, sizeof(Mat4)));
    int mirrored = 0, notanumbers = 0;
    for (KeyFrame& frame : frames)
    {
        Mat4 matrix = ToAffine(data.Read<Mat4>());
        // Has to be counted before the z axis is replaced, which removes the mirror.
        mirrored += matrix.Determinant() < 0;
        // x (1, 0, 0) and y (0, 1, 0) give (0, 0, 1) even where the file has (0, 0, -1), so the
        // quaternion comes from a matrix without a mirror.
        matrix.k = Vec4(matrix.i.xyz().Cross(matrix.j.xyz()), 0);
        // Counted after z is rebuilt: a NaN in x spreads to two values of z, so a single one in
        // the file can count as 3.
        notanumbers += CountNotANumbers(matrix);
        frame = { matrix.GetTranslation(), 1, matrix.GetQuaternion() };
        // Position and rotation fall back to the bone's own pose separately, so one broken part
        // does not cost the other.
        if (!IsFinite(frame.position)) frame.position = bone.position;
        if (!IsFinite(frame.rotation)) frame.rotation = bone.quaternion;
    }

    for (const auto& [count, what] : { std::pair(mirrored, u" right-hand matrices"), { notanumbers, u" NAN values" } })
        if (count > 0)
            Print(u"Error: Animation data contains " + WString(count) + what + u" for bone \"" + bone.name + u"\"");
    // The name stands behind the frames, so it can be read only now.
    bone.AddAnimation(CreateSequence(base.fileversion >= 2 ? ReadText(data) : std::string(), 1, std::move(frames)));
}

std::shared_ptr<Material> ChunkReader::FindMaterial(const WString& value) const
{
    const WString name = StripAll(value.Replace(u"\\", u"/"));
    // The empty suffix comes first, so the full name has precedence: "brick_diff" tries
    // brick_diff.mat, then brick.mat. The first file that exists is taken.
    for (const std::u16string_view suffix : TEXTURE_SUFFIXES)
    {
        if (!name.ends_with(suffix)) continue;
        const WString file = ResolveModelFile(path, name.Left(name.GetSize() - int(suffix.size())) + u".mat");
        if (FileType(file) == 1) return LoadMaterial(file);
    }
    Print(u"Error: Material \"" + name + u"\" not found");
    return nullptr;
}

}

MDLModelLoader::MDLModelLoader()
{
    extensions = { u"mdl" };
}

bool MDLModelLoader::Load(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Object>& asset, int flags)
{
    const auto base = std::dynamic_pointer_cast<ModelBase>(asset);
    if (!base) RuntimeError(u"MDLModelLoader.cpp: line 16");
    base->fileversion = 0;
    // The first four bytes are the id 1 of a file chunk, lowest byte first. Anything else is
    // declined with false instead of an error.
    if (!StartsWith(*stream, { "\1\0\0\0", 4 }) || stream->GetSize() - stream->GetPosition() <= 5) return false;
    // Owns the memory that all chunks view, so it has to live until the model is built.
    const auto bytes = TakeRest(stream);
    return BuildModel(*base, stream->path,
                      [&]
                      {
                          MemReader reader(bytes->Data(), bytes->GetSize());
                          Chunk file;
                          file.Read(reader, 0);
                          return ChunkReader(*base, stream->path, flags).ReadModel(file);
                      });
}

}
