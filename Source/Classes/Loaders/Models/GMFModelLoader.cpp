/*
 * Turns GMF2 bytes into a tree of model nodes. Textures, materials, meshes and nodes are converted
 * in that order, because materials pick from the finished textures, meshes from the finished
 * materials and nodes from the finished meshes, by number. `Load` takes the bytes from a stream
 * and passes them to `ReadGmfModel`, which does the conversion within `BuildModel`. A texture that
 * does not fit its record is reported and left null, while a wrong material, mesh or parent number
 * refuses the whole model.
 */
#include "Loaders/Models/GMFModelLoader.h"

#include "Files/Buffer.h"
#include "Files/JsonFields.h"
#include "Files/Stream.h"
#include "Files/System.h"
#include "Graphics/Materials/Material.h"
#include "Graphics/Materials/TextureFile.h"
#include "Graphics/Pixmap.h"
#include "Loaders/Models/ModelRecords.h"
#include "Models/Model.h"
#include "Models/ModelBase.h"
#include "PluginSDK/Gmf.h"

namespace Corvane::Core
{

namespace
{

using PluginSDK::GMFFile;
using PluginSDK::GMFImage;
using PluginSDK::GMFMaterial;
using PluginSDK::GMFMesh;
using PluginSDK::GMFNode;
using PluginSDK::GMFTexture;
using PluginSDK::GMFVertex;

// Entries may be null: a texture that fails keeps its place, so that the numbers of those behind
// it still hold.
template<class T>
using List = std::vector<std::shared_ptr<T>>;

/// Numbers count from 1; 0 is none.
template<class T>
std::shared_ptr<T> GetNumbered(const List<T>& list, int number, const std::string& kind)
{
    if (number < 0 || number > std::ssize(list)) RefuseModel("a number names no " + kind);
    return number == 0 ? nullptr : list[number - 1];
}

bool HasPossibleShape(const GMFTexture& record)
{
    // `layers` is tested before it divides. Each layer must bring equally many levels: 18 images
    // in 6 layers make 3 levels, 17 are refused.
    if (record.format == TEXTURE_DEPTH || record.layers < 1 || record.images.size() % record.layers != 0) return false;
    switch (record.type)
    {
    case TEXTURE_2D: return record.layers == 1;
    case TEXTURE_CUBE: return record.layers == 6 && record.width == record.height;
    case TEXTURE_3D:
    case TEXTURE_2D_ARRAY: return record.layers <= 65536;
    default: return false;
    }
}

/// Empty when the images do not fit the record.
Mipchain CopyImages(const GMFTexture& record)
{
    if (!HasPossibleShape(record) || std::min(record.width, record.height) < 1) return {};
    const size_t levels = record.images.size() / record.layers;
    if (levels > size_t(CountMipLevels(record.width, record.height, TEXTURE_RGBA))) return {};

    Mipchain pixmaps;
    const auto format = TextureFormat(record.format);
    for (const GMFImage& image : record.images)
    {
        // Images stand layer by layer, each layer from its largest level down: with 3 levels,
        // image 4 is level 1 of the second layer. Sides stop at 1, so 8 x 2 becomes 2 x 1 at level
        // 2.
        const size_t level = pixmaps.size() % levels;
        const iVec2 size(std::max(record.width >> level, 1), std::max(record.height >> level, 1));
        if (iVec2(image.width, image.height) != size) return {};
        // The size must match exactly, as `Poke` copies all the bytes into a pixmap made for this
        // size and format.
        if (image.data.size() != TextureMemorySize(size.x, size.y, 1, format)) return {};
        if (!pixmaps.emplace_back(CreatePixmap(size, format))) return {};
        pixmaps.back()->pixels->Poke(0, image.data.data(), image.data.size());
    }
    return pixmaps;
}

Mipchain AddSmallerLevels(const Mipchain& layers)
{
    Mipchain pixmaps;
    for (const auto& layer : layers) std::ranges::copy(layer->BuildMipchain(), std::back_inserter(pixmaps));
    return pixmaps;
}

std::shared_ptr<Texture> MakeTexture(const GMFTexture& record)
{
    Mipchain pixmaps = CopyImages(record);
    if (pixmaps.empty())
    {
        Print("Error: A texture of the model does not fit its format");
        return nullptr;
    }
    // As many images as layers means one level each; further levels that the file brings are kept
    // as they are.
    if (record.flags & TEXTURE_GENMIPMAPS && std::ssize(pixmaps) == record.layers && record.type != TEXTURE_3D &&
        CanHaveMipmaps(record.width, record.height))
        pixmaps = AddSmallerLevels(pixmaps);
    const auto texture = std::make_shared<Texture>();
    const TextureMeta meta{ record.type == TEXTURE_3D ? TEXTURECLAMP_UVW : 0, TEXTUREFILTER_LINEAR };
    FillTexture(*texture, TextureType(record.type), std::move(pixmaps), record.layers, meta, LOAD_MIPCHAIN);
    return texture;
}

// Texture numbers in the JSON count from 0, unlike those in the records. A slot without a number,
// with one out of range or with a failed texture is left as `CreateMaterial` made it.
std::shared_ptr<Material> MakeMaterial(const GMFMaterial& record, const List<Texture>& textures)
{
    const auto material = CreateMaterial();
    // With exceptions turned off, damaged text gives a discarded value instead of a throw. `c_str`
    // ends the text at its first zero byte.
    const auto root = nlohmann::json::parse(record.data.c_str(), nullptr, false);
    for (int slot = 0; slot < Material::TEXTURE_SLOTS; slot++)
    {
        const nlohmann::json& entry = GetMember(GetMember(root, "material"), "texture" + std::to_string(slot));
        const int index = entry.is_number() ? ToInt(entry) : -1;
        if (index >= 0 && index < std::ssize(textures) && textures[index]) material->SetTexture(textures[index], slot);
    }
    return material;
}

std::shared_ptr<Mesh> MakeMesh(GMFMesh record, const List<Material>& materials)
{
    // A GMF vertex is copied whole over the front of an engine vertex, with `extra` landing at the
    // start of `altnormal`. The assertion compares sizes only, so a change in the order of the
    // fields must be made in both.
    static_assert(sizeof(GMFVertex) == offsetof(Vertex, altnormal) + sizeof(GMFVertex::extra));
    std::vector<Vertex> vertices(record.vertices.size());
    for (size_t i = 0; i < vertices.size(); i++)
    {
        std::memcpy(static_cast<void*>(&vertices[i]), &record.vertices[i], sizeof(GMFVertex));
        RequireFinite(vertices[i].position);
    }
    const auto mesh = CreateMesh(record.type, std::move(vertices), std::move(record.indices));
    if (!mesh) RefuseModel("a mesh's indices do not make primitives of its vertices");
    mesh->SetMaterial(GetNumbered(materials, record.material, "material"));
    mesh->UpdateTangents();
    return mesh;
}

template<class T>
Vec3 ToVec3(const T (&numbers)[3])
{
    return { float(numbers[0]), float(numbers[1]), float(numbers[2]) };
}

// A quaternion takes precedence over `rotation`, and parts without a flag default to no offset, no
// rotation and a scale of 1. A flagged matrix is set last and so replaces all of these.
void ApplyTransform(Entity& node, const GMFNode& record)
{
    const float* const q = record.quaternion;
    const Quat rotation = record.flags & GMFNode::QUATERNION ? Quat(q[0], q[1], q[2], q[3])
                          : record.flags & GMFNode::ROTATION ? Quat(ToVec3(record.rotation))
                                                             : Quat();
    PlaceNode(node, record.flags & GMFNode::POSITION ? ToVec3(record.position) : Vec3(), rotation,
              record.flags & GMFNode::SCALE ? ToVec3(record.scale) : Vec3(1));
    if (!(record.flags & GMFNode::MATRIX)) return;

    float elements[16];
    std::ranges::transform(record.matrix, elements, [](double value) { return float(value); });
    // Checked after the narrowing, because a double such as 1e300 is finite but has no finite
    // float.
    RequireFinite(Mat4(elements));
    node.SetMatrix(Mat4(elements), false);
    RequireFinite(node.matrix);
}

/// Builds from the top down, so that nodes in a ring of parents are never reached.
struct Hierarchy
{
    std::shared_ptr<Model> Build();
    std::shared_ptr<Model> BuildNode(size_t number, const std::shared_ptr<Model>& parent, int depth);

    const std::vector<GMFNode>& records;
    const List<Mesh>& meshes;
    std::vector<std::vector<size_t>> kids{ records.size() + 1 }; // by number; 0 holds the top level
    size_t built = 0;
};

// Sorts the nodes under their parents first, then builds from the top. Parents 0, 1, 1 give
// `kids[0]` = {1} and `kids[1]` = {2, 3}.
std::shared_ptr<Model> Hierarchy::Build()
{
    for (size_t i = 0; i < records.size(); i++)
    {
        if (records[i].parent < 0 || records[i].parent > std::ssize(records)) RefuseModel("a number names no node");
        kids[records[i].parent].push_back(i + 1);
    }
    // A single top node becomes the root itself; several, or none, get a root of number 0, which
    // has no record.
    const auto root = BuildNode(kids[0].size() == 1 ? kids[0][0] : 0, nullptr, 0);
    // With parents 0, 3, 2 the nodes 2 and 3 name each other, so just 1 of 3 gets built.
    if (built != records.size()) RefuseModel("its nodes form a ring");
    return root;
}

std::shared_ptr<Model> Hierarchy::BuildNode(size_t number, const std::shared_ptr<Model>& parent, int depth)
{
    const auto node = MakeNode(parent, depth);
    if (number > 0)
    {
        const GMFNode& record = records[number - 1];
        node->name = record.name;
        ApplyTransform(*node, record);
        node->SetColor(record.color[0], record.color[1], record.color[2], record.color[3]);
        for (int lod = 0; record.type == GMFNode::MESH && lod < std::ssize(record.lods); lod++)
            for (const int mesh : record.lods[lod]) node->AddMesh(GetNumbered(meshes, mesh, "mesh"), lod);
        built++;
    }
    for (const size_t kid : kids[number]) BuildNode(kid, node, depth + 1);
    return node;
}

std::shared_ptr<Model> MakeModel(GMFFile& file)
{
    List<Texture> textures;
    for (const GMFTexture& record : file.textures) textures.push_back(MakeTexture(record));
    MaterialFinder finder(LOAD_DEFAULT);
    List<Material> materials;
    for (const GMFMaterial& record : file.materials)
        materials.push_back(record.data.empty() ? finder.Load(record.path) : MakeMaterial(record, textures));
    List<Mesh> meshes;
    for (GMFMesh& record : file.meshes)
    {
        // Read before the record is moved from.
        const int number = record.material;
        const auto& mesh = meshes.emplace_back(MakeMesh(std::move(record), materials));
        // Number 0 means no material and leaves this null, so the index `number - 1` below cannot
        // be -1.
        if (!mesh->materials[0]) continue;
        if (const GMFMaterial& named = file.materials[number - 1]; named.data.empty() && finder.HasGuessed(named.path))
            mesh->guessedname = named.path;
    }
    return Hierarchy{ file.nodes, meshes }.Build();
}

}

GMFModelLoader::GMFModelLoader()
{
    extensions = { u"gmf" };
}

bool GMFModelLoader::Load(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Object>& asset, int)
{
    const auto base = std::dynamic_pointer_cast<ModelBase>(asset);
    // Other formats are turned away before the rest is taken. The tag must still be among the
    // bytes taken, as `ReadGmfModel` looks for it again.
    if (!base || !StartsWith(*stream, GMFFile::TAG)) return false;
    const auto bytes = TakeRest(stream);
    return ReadGmfModel(*base, { bytes->Data(), bytes->GetSize() }, stream->path);
}

bool ReadGmfModel(ModelBase& base, std::span<const char> bytes, const WString& path)
{
    if (!std::string_view(bytes.data(), bytes.size()).starts_with(GMFFile::TAG)) return false;
    return BuildModel(base, path,
                      [&]
                      {
                          GMFFile file;
                          PluginSDK::MemReader reader(bytes.data(), bytes.size());
                          if (!ReadGmf2Stream(file, reader)) RefuseModel("its version is not supported");
                          return file.nodes.empty() ? nullptr : MakeModel(file);
                      });
}

}
