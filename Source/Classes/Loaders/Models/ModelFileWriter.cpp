/*
 * Turns a hierarchy of entities into one model file in memory and puts it on disk together with
 * its materials in a single transaction. `Save` first reserves the material files in use, then
 * `WriteNode` walks the tree depth first, and last come the materials and the commit. Two tables
 * grow during the walk. `bones` and `boneIds` number the bones across the whole file, so a node
 * can refer only to its own bones and those of nodes written before it. `materials` collects what
 * the meshes name, and `AddMaterials` and `SaveMetaFile` work through it afterwards.
 */
#include "Loaders/Models/ModelFileWriter.h"

#include "Files/Buffer.h"
#include "Files/Json.h"
#include "Files/JsonFields.h"
#include "Files/Path.h"
#include "Files/Stream.h"
#include "Files/System.h"
#include "Graphics/Materials/Material.h"
#include "Loaders/Models/ExportFiles.h"
#include "Loaders/Models/ModelFileLayout.h"
#include "Loaders/Models/ModelRecords.h"
#include "Loaders/Models/ModelSaving.h"
#include "Models/Animation/Skeleton.h"
#include "Models/Model.h"
#include "Physics/Collider.h"
#include "Physics/Simulation/PhysicsShape.h"

#include <nlohmann/json.hpp>

#include <numeric>
#include <set>

namespace Corvane::Core
{

namespace
{

// Rounds to the nearest step and clamps to the range: 0.5 gives 127.5 + 0.5 = 128, and 1.7 gives
// 255. The comparison is false for NaN, which so becomes 0 and never reaches the cast.
uint8_t ToByte(float share)
{
    return share > 0 ? static_cast<uint8_t>(std::min(share, 1.0f) * 255 + 0.5f) : 0;
}

ModelFile::Pose ToPose(const KeyFrame& frame)
{
    RequireFinite(frame.position, frame.rotation, frame.scale);
    return { frame.position, frame.rotation, Vec3(frame.scale) };
}

using BoneTable = std::array<uint16_t, Skeleton::MAX_BONES>; // the index in the file for each one in a vertex

// The bone indices of a vertex count within its own skeleton, those of the record within the file;
// `bones` translates between them.
ModelFile::Vertex ToRecord(const Vertex& vertex, const BoneTable& bones)
{
    RequireFinite(vertex.position);
    const auto& [b0, b1, b2, b3] = vertex.boneindices;
    const auto& [w0, w1, w2, w3] = vertex.boneweights;
    return { vertex.position,
             vertex.normal,
             vertex.texcoords,
             { ToByte(vertex.color.x), ToByte(vertex.color.y), ToByte(vertex.color.z), ToByte(vertex.color.w) },
             vertex.displacement,
             vertex.tangent,
             vertex.bitangent,
             { bones[b0], bones[b1], bones[b2], bones[b3] },
             { ToByte(w0), ToByte(w1), ToByte(w2), ToByte(w3) },
             vertex.altnormal,
             vertex.uvscale };
}

// `type` is the number of corners of a primitive, so with 3, seven indices fail, and so does an
// index 4 among four vertices. The test for an empty list has to come first, since an empty range
// has no maximum.
bool HasOnlyWholePrimitives(const Mesh& mesh)
{
    return mesh.indices.empty() ||
           (mesh.indices.size() % mesh.type == 0 && std::ranges::max(mesh.indices) < mesh.vertices.size());
}

/// One for each primitive whose vertices exist, or none.
std::vector<uint8_t> ListEdgeFlags(const Mesh& mesh)
{
    std::vector<uint8_t> flags;
    Mesh::Corners corners;
    // Flags are looked up by the primitive's original number, so a skipped one does not shift the
    // rest. With flags 1 and 2 for three primitives, the first of them broken, the result is 2 and
    // ALL.
    for (size_t i = 0; !mesh.edgeflags.empty() && i < size_t(mesh.CountPrimitives()); i++)
        if (mesh.GetCorners(i, corners))
            flags.push_back(i < mesh.edgeflags.size() ? mesh.edgeflags[i] : uint8_t(EdgeFlags::ALL));
    return flags;
}

/// Those that the file has a tag for.
std::vector<const Collider*> ListParts(const Collider* collider)
{
    if (!collider) return {};
    std::vector<const Collider*> parts{ collider };
    for (const auto& part : collider->parts) parts.push_back(part.get());
    // `WritePart` relies on both conditions: it reads the measures through `physicsshape` and uses
    // the kind as an index into SHAPE_TAGS. A collider that fails here drops out alone, while its
    // parts stay.
    std::erase_if(parts, [](const Collider* part)
                  { return !part->physicsshape || part->kind < COLLIDER_BOX || part->kind > COLLIDER_MESH; });
    return parts;
}

}

bool SaveModelFile(const std::shared_ptr<Model>& model, const WString& path, int flags)
{
    return ModelFileWriter().Save(model, path, flags);
}

// The lambda holds the steps that may throw and is run by `SaveGuarded`. The meta file follows
// only after a success, and trouble with it does not change the result.
bool ModelFileWriter::Save(const std::shared_ptr<Model>& model, const WString& target, int flags)
{
    path = RealPath(target);
    files = FileTransaction(path);
    const auto write = [&]
    {
        // The target must not be a folder, and the folder that it goes into must exist already.
        if (FileType(path, 0) == 2 || FileType(ExtractDir(path) + u"/", 0) != 2) return false;
        // This has to precede `WriteModel`, which picks names for new material files on the way.
        // It also checks the depth of the tree, which `WriteNode` does not do itself.
        ReserveMaterialFiles(*model, 0);
        WriteModel(*model);
        // `AddMaterials` needs the list that `WriteModel` has filled. The commit comes last, so a
        // failure before it replaces nothing.
        return AddMaterials(flags) && files.Add(path, *stream->data) && files.Commit();
    };
    if (!model || !SaveGuarded(*model, path, FORMAT_MDL, flags, write)) return false;
    SaveMetaFile();
    return true;
}

// Copies the bytes as they lie in memory, which is why the records in `ModelFileLayout.h` assert
// their exact sizes. The stream is a buffer in memory, so a short write is reported as a lack of
// memory.
template<class T>
void ModelFileWriter::Write(const T& value)
{
    static_assert(std::is_trivially_copyable_v<T>);
    if (stream->Write(&value, sizeof value) != sizeof value) throw std::bad_alloc();
}

template<class T>
void ModelFileWriter::WriteList(const std::vector<T>& list)
{
    WriteCount(list.size());
    WriteBytes({ reinterpret_cast<const char*>(list.data()), list.size() * sizeof(T) });
}

// Everything that the file stores as an int32 length goes through here, byte sizes included.
// `RefuseModel` throws, so the cast never sees more than 2147483647.
void ModelFileWriter::WriteCount(size_t count)
{
    if (count > INT32_MAX) RefuseModel("a list is too long");
    Write(static_cast<int32_t>(count));
}

void ModelFileWriter::WriteBytes(std::string_view bytes)
{
    if (!bytes.empty() && stream->Write(bytes.data(), bytes.size()) != bytes.size()) throw std::bad_alloc();
}

// The length counts bytes of UTF-8, not characters: "é" is written as 2 and two bytes.
void ModelFileWriter::WriteText(const WString& text)
{
    const String bytes = text.ToUtf8();
    WriteCount(bytes.size());
    WriteBytes(bytes);
}

void ModelFileWriter::WriteModel(Entity& model)
{
    stream = CreateBufferStream();
    WriteTag(ModelFile::IDENTIFIER);
    Write(ModelFile::VERSION);
    WriteNode(model, model);
}

void ModelFileWriter::WriteNode(const Entity& root, Entity& entity)
{
    const auto model = dynamic_cast<const Model*>(&entity);
    const Skeleton* const skeleton =
        model && model->skeleton && model->skeleton->root ? model->skeleton.get() : nullptr;
    const size_t earlierbones = bones.size();
    // The bones must be numbered before anything else of the node is written, because vertices,
    // attachment and animations look them up. Kids come later and can therefore follow a bone of
    // their parent.
    if (skeleton) RegisterBones(*skeleton->root);
    // A skeleton may hold MAX_BONES numbered bones and a root besides. The total is limited
    // because vertices store the index as uint16: with 65535 bones the highest index is 65534.
    if (bones.size() - earlierbones > Skeleton::MAX_BONES + 1 || bones.size() > UINT16_MAX)
        RefuseModel("it has too many bones");
    RequireFinite(entity.position, entity.quaternion, entity.scale);

    WriteTag("NODE");
    WriteText(entity.name);
    WriteSettings(entity);
    Write(ModelFile::Node{
        { entity.position, entity.quaternion, entity.scale }, entity.color, model ? model->GetLodDistance() : Vec3() });
    // Each section is written even if the node has nothing for it, since the layout has a fixed
    // order and marks absence by a count of 0 or an index of -1.
    WriteLods(model, skeleton);
    WriteSkeleton(skeleton);
    WriteAttachment(root, model);
    WriteAnimations(skeleton);
    WriteCollider(entity.collider.get());
    WriteTag("KIDS");
    const std::vector<Entity*> kids = GetExportedKids(entity);
    WriteCount(kids.size());
    for (Entity* kid : kids) WriteNode(root, *kid);
}

/// Both as in a glTF file.
void ModelFileWriter::WriteSettings(Entity& entity)
{
    nlohmann::json node;
    entity.SaveGltfNode(node);
    for (const char* key : { "user", "corvane" })
    {
        // A missing entry is written as an empty text, not as the word null. The depth is checked
        // before `dump`, which descends into the value.
        const nlohmann::json& value = GetMember(node["extras"], key);
        if (NestsDeeper(value, MAX_NESTING)) RefuseModel("a node's properties are nested too deeply");
        WriteText(value.is_null() ? WString() : WString(value.dump()));
    }
}

void ModelFileWriter::WriteLods(const Model* model, const Skeleton* skeleton)
{
    if (!model) return WriteCount(0);
    WriteCount(model->lods.size());
    for (const auto& lod : model->lods)
    {
        WriteTag("LOD_");
        Write(0.0f);
        WriteCount(lod->meshes.size());
        for (const auto& mesh : lod->meshes) WriteMesh(*mesh, skeleton);
    }
}

void ModelFileWriter::WriteMesh(const Mesh& mesh, const Skeleton* skeleton)
{
    WriteTag("MESH");
    Write<int32_t>(mesh.type);
    Write(std::numeric_limits<float>::quiet_NaN());
    Write<int32_t>(mesh.GetTessellation());
    WriteText(mesh.name);
    // `NameMaterial` also enters the material in `materials`, so a mesh that is not written here
    // leaves its material out of the save.
    WriteText(NameMaterial(mesh));
    Write(ModelFile::VERTEX_MARKER);
    if (HasOnlyWholePrimitives(mesh))
    {
        WriteVertices(mesh.vertices, skeleton);
        WriteIndices(mesh.indices);
    }
    else
    {
        // Incomplete primitives and those with indices beyond the vertices are left out. If
        // nothing remains, the vertices go too: a mesh without indices takes its vertices
        // themselves as corners and would show geometry that was never drawn.
        const std::vector<uint32_t> usable = mesh.GetUsableIndices();
        WriteVertices(usable.empty() ? std::span<const Vertex>() : mesh.vertices, skeleton); // they would be corners
        WriteIndices(usable);
    }
    WriteTag("PRIM");
    WriteList(ListEdgeFlags(mesh));
    WriteTag("MSET");
    WriteCount(0);
    WriteTag("PICK");
    WriteCount(0);
}

void ModelFileWriter::WriteVertices(std::span<const Vertex> vertices, const Skeleton* skeleton)
{
    BoneTable table;
    // Without a skeleton the table stays the identity, and the indices of the vertices pass
    // through unchanged.
    std::iota(table.begin(), table.end(), uint16_t(0));
    for (int i = 0; skeleton && i < std::ssize(table); i++) // bone 0 stands in for those that are missing
    {
        const auto bone = boneIds.find(skeleton->GetBone(i).get());
        // A gap in the skeleton looks up a null pointer, which `boneIds` never contains. Entry 0
        // is settled first, by the root if need be, so that later gaps can copy it: if bone 0 has
        // the file index 41, a missing bone 5 becomes 41 as well.
        table[i] = bone != boneIds.end() ? bone->second : i > 0 ? table[0] : boneIds.at(skeleton->root.get());
    }

    WriteCount(vertices.size());
    std::array<ModelFile::Vertex, 128> block;
    // Converting in blocks avoids a second copy of the whole list: 300 vertices are written as
    // 128, 128 and 44 records.
    for (size_t first = 0; first < vertices.size(); first += block.size())
    {
        const size_t count = std::min(block.size(), vertices.size() - first);
        for (size_t i = 0; i < count; i++) block[i] = ToRecord(vertices[first + i], table);
        WriteBytes({ reinterpret_cast<const char*>(block.data()), count * sizeof(block[0]) });
    }
}

void ModelFileWriter::WriteIndices(const std::vector<uint32_t>& indices)
{
    // Four bytes are used if either the number of indices or the largest of them exceeds 65535. So
    // 70000 indices into four vertices are wide, while a short list with the index 65535 still
    // fits into two bytes.
    const bool wide = indices.size() > UINT16_MAX || (!indices.empty() && std::ranges::max(indices) > UINT16_MAX);
    Write<int32_t>(wide ? 4 : 2);
    if (wide)
        WriteList(indices);
    else
        WriteList(std::vector<uint16_t>(indices.begin(), indices.end()));
}

// The index is the position in `bones`, parent before kids: a root with the kids A and C, where A
// has the kid B, gives root 0, A 1, B 2, C 3 if it is the first skeleton. A later one continues
// the count.
void ModelFileWriter::RegisterBones(const Bone& bone)
{
    boneIds[&bone] = static_cast<int>(bones.size());
    bones.push_back(&bone);
    for (const auto& kid : bone.kids) RegisterBones(*kid);
}

void ModelFileWriter::WriteSkeleton(const Skeleton* skeleton)
{
    WriteTag("SKEL");
    // This is the running total, not the size of this skeleton: two models with 10 and 5 bones
    // write 10 and 15.
    WriteCount(skeleton ? bones.size() : 0);
    if (skeleton) WriteBone(*skeleton->root);
}

void ModelFileWriter::WriteBone(const Bone& bone)
{
    WriteTag("BONE");
    Write<int32_t>(boneIds.at(&bone));
    WriteText(bone.name);
    Write(ToPose(bone.restpose));
    Write(IsFinite(bone.inversebindmatrix) ? bone.inversebindmatrix : Mat4()); // a bone of scale 0 has none
    WriteTag("KIDS");
    WriteCount(bone.kids.size());
    for (const auto& kid : bone.kids) WriteBone(*kid);
}

void ModelFileWriter::WriteAttachment(const Entity& root, const Model* model)
{
    WriteTag("ATCH");
    // An expired or absent bone locks to null and is not found. The same holds for a bone outside
    // the saved hierarchy or of a node that is written later; the node then gets -1.
    if (const auto bone = boneIds.find(model ? model->attachedbone.lock().get() : nullptr); bone != boneIds.end())
    {
        for (const Bone::Attachment& record : bone->first->attachments)
        {
            // A bone may carry several attachments, so the offset is taken from the record that
            // joins this model to this root. Without such a record the node counts as not
            // attached.
            if (record.entity.lock().get() != model || record.model.lock().get() != &root) continue;
            Write<int32_t>(bone->second);
            return Write(record.offset);
        }
    }
    Write<int32_t>(-1);
}

void ModelFileWriter::WriteAnimations(const Skeleton* skeleton)
{
    // The root's list decides how many animations there are, and its sequences give name, speed
    // and frame count. Animations that only other bones have are not written, which is why
    // `FinishSkeleton` gives the root placeholders.
    const size_t count = skeleton ? skeleton->root->animations.size() : 0;
    WriteTag("ASET");
    WriteCount(count);
    for (size_t i = 0; i < count; i++)
    {
        const Sequence& sequence = *skeleton->root->animations[i];
        WriteTag("ANIM");
        WriteText(sequence.name);
        Write(sequence.speed);
        WriteCount(sequence.keyframes.size());
        WriteCount(bones.size());
        for (const Bone* bone : bones) WriteKeyFrames(*bone, i, sequence.keyframes.size());
    }
}

/// The file knows all channels or none: those that the sequence does not drive hold the rest pose.
void ModelFileWriter::WriteKeyFrames(const Bone& bone, size_t animation, size_t count)
{
    // A bone may have fewer animations than the root; it then writes 0 channels and no poses.
    const Sequence* const sequence = animation < bone.animations.size() ? bone.animations[animation].get() : nullptr;
    const bool moves = sequence && !sequence->keyframes.empty();
    WriteTag("BONE");
    Write<int32_t>(moves ? ModelFile::ALL_CHANNELS : 0);
    for (size_t i = 0; moves && i < count; i++)
    {
        // Each moving bone must supply exactly `count` poses. A shorter sequence holds its last
        // frame: with 10 frames of its own and 30 wanted, frame 9 is repeated for 10 to 29.
        // `moves` rules out an empty list, for which the subtraction would wrap around.
        const KeyFrame& frame = sequence->keyframes[std::min(i, sequence->keyframes.size() - 1)];
        const auto source = [&](int channel) -> const KeyFrame&
        { return sequence->flags & channel ? frame : bone.restpose; };
        // `KeyFrame` has the scale before the rotation, `Pose` after it; `ToPose` changes the
        // order.
        Write(ToPose({ source(Sequence::POSITION).position, source(Sequence::SCALE).scale,
                       source(Sequence::ROTATION).rotation }));
    }
}

void ModelFileWriter::WriteCollider(const Collider* collider)
{
    WriteTag("PHYS");
    // This 0 is already the final size if there are no parts. Otherwise it holds the place until
    // the size is known.
    WriteCount(0);
    const std::vector<const Collider*> parts = ListParts(collider);
    if (parts.empty()) return;

    const uint64_t start = stream->GetPosition();
    WriteCount(parts.size());
    for (const Collider* part : parts) WritePart(*part);
    const uint64_t end = stream->GetPosition();
    // Steps back over the four bytes of the size, which does not count itself. A single box gives
    // 4 for the count, 8 for the two tags and 40 for the `Shape`, so 52. The stream must then
    // return to the end, or the next section would overwrite the parts.
    stream->Seek(start - sizeof(int32_t));
    WriteCount(end - start);
    stream->Seek(end);
}

void ModelFileWriter::WritePart(const Collider& part)
{
    WriteTag("PART");
    WriteTag(ModelFile::SHAPE_TAGS[part.kind - COLLIDER_BOX]);
    if (part.kind == COLLIDER_CONVEXHULL)
    {
        Write(part.tolerance);
        // The points lie flat as three coordinates each: 24 floats are 8 points.
        WriteCount(part.hullpoints.size() / 3);
        for (const float coordinate : part.hullpoints) Write(coordinate);
    }
    else if (part.kind == COLLIDER_MESH)
    {
        Write<int32_t>(part.optimized);
        WriteCount(part.polygons.size());
        for (const Collider::Polygon& polygon : part.polygons) WriteList(polygon);
    }
    else
    {
        const Physics::PhysicsShape& shape = *part.physicsshape; // a collider from a file has its measures only here
        Write(ModelFile::Shape{ shape.offset, Quat(shape.rotation), shape.size });
    }
}

/// Keeps new files from taking the place of those that the model uses.
void ModelFileWriter::ReserveMaterialFiles(const Entity& entity, int depth)
{
    // The root has depth 0. As `WriteNode` visits the same kids afterwards, this limit bounds its
    // recursion too.
    if (depth >= MAX_NESTING) RefuseModel("its nodes are nested too deeply");
    if (const auto model = dynamic_cast<const Model*>(&entity))
        for (const auto& lod : model->lods)
            for (const auto& mesh : lod->meshes)
                if (mesh->materials[0]) mesh->materials[0]->ReserveFiles(files);
    for (Entity* kid : GetExportedKids(entity)) ReserveMaterialFiles(*kid, depth + 1);
}

WString ModelFileWriter::NameMaterial(const Mesh& mesh)
{
    const auto& material = mesh.materials[0];
    if (!material) return {};
    const bool guessed = !mesh.guessedname.empty();
    // The size before the `push_back` below is the index that the new entry will get, which keeps
    // `materialIds` in step with `materials`.
    const auto [entry, isnew] = materialIds.try_emplace(material.get(), materials.size());
    if (!isnew)
    {
        // Stays true only while each mesh seen so far has guessed the material. One mesh that
        // names it outright clears the flag, and the file may then be renewed.
        materials[entry->second].guessed &= guessed;
        return FindsGuess(mesh) ? mesh.guessedname : materials[entry->second].reference;
    }

    const bool hasfile = !material->path.empty();
    const WString file = hasfile ? material->path : ChooseMaterialFile(*material);
    const WString inside = RelativePath(file, ExtractDir(path));
    // A material below the model's folder is named from there, so that both can move together: for
    // Models/car.mdl, Models/red.mat becomes "./red.mat". Others are named from the current
    // folder, as are existing files if the model itself lies directly in it. A new file always
    // gets the "./".
    const bool fromcurrent = inside.starts_with(u'/') || IsUrl(inside) || ExtractDir(RelativePath(path)).empty();
    materials.push_back({ material, file, hasfile && fromcurrent ? RelativePath(file) : u"./" + inside, guessed });
    return FindsGuess(mesh) ? mesh.guessedname : materials.back().reference;
}

/// Whether a load of this file will guess the same material by the same name. By its path it would count as named.
bool ModelFileWriter::FindsGuess(const Mesh& mesh)
{
    const WString& name = mesh.guessedname;
    if (name.empty()) return false;
    // Meshes often share a name, so the search runs once for each name and its outcome is kept,
    // even if empty.
    const auto [entry, isnew] = guesses.try_emplace(name);
    if (isnew)
        entry->second = MaterialFinder::Guess(ResolveModelFile(name.starts_with(u"./") ? path : WString(), name));
    return !entry->second.empty() && AssetKey(entry->second) == AssetKey(mesh.materials[0]->path);
}

WString ModelFileWriter::ChooseMaterialFile(const Material& material)
{
    WString name = material.name;
    // Without separators, colons and zeros the name cannot lead to another folder or end early.
    std::erase_if(name, [](char16_t unit) { return unit == u'/' || unit == u'\\' || unit == u':' || unit == 0; });
    constexpr size_t longest = 200; // bytes, of the 255 that a file's name may have with its endings
    // A UTF-16 unit takes at least one byte, so more than 200 units can never fit and are cut at
    // once. The loop then removes the rest: 150 times "é" is 300 bytes and ends at 100 characters.
    name.resize(std::min(name.size(), longest));
    while (name.ToUtf8().size() > longest) name.pop_back();
    // The cut may have removed the second half of a surrogate pair.
    if (!name.empty() && (name.back() & 0xFC00) == 0xD800) name.pop_back(); // no half of a character
    name = StripExt(name);
    const WString stem = name.empty() ? StripExt(path) + WString(++unnamedmaterials) : ExtractDir(path) + u"/" + name;
    // The first try has no number, so the names run red.mat, red2.mat, red3.mat. Unnamed materials
    // of car.mdl start from car1.mat. Reserving the choice keeps the next material of the same
    // name from taking it, as no file exists yet.
    for (int number = 1;; number++)
    {
        const WString file = stem + (number > 1 ? WString(number) : WString()) + u".mat";
        if (!(name.empty() ? files.IsFree(file) : files.IsFree(file, path))) continue;
        files.Reserve(file);
        return file;
    }
}

/// What a model or a map names as a material may be any file of the user's. Only the one that the material was read
/// from, or that a program has given it, is renewed.
bool ModelFileWriter::OwnsFile(const MaterialFile& file) const
{
    const Material& material = *file.material;
    // `guessed` is final only when all meshes have been written, so this must not be asked during
    // the walk.
    return !file.guessed && material.jsonpath == material.path && ExtractExt(material.path).Lower() == "mat" &&
           files.Reaches(material.path);
}

/// A material whose own file cannot be written is still there to be loaded.
bool ModelFileWriter::AddMaterials(int flags)
{
    for (const MaterialFile& file : materials)
    {
        const bool hasfile = !file.material->path.empty();
        if (hasfile && !OwnsFile(file)) continue;
        const auto add = [&] { return file.material->AddFiles(files, file.path, flags & SAVE_QUIET); };
        // A new material has no older file to fall back on. The meshes already refer to the file
        // chosen for it, so its failure ends the save.
        if (!files.Attempt(add) && !hasfile) return false;
    }
    return true;
}

void ModelFileWriter::SaveMetaFile() const
{
    // The set drops repeated references and sorts them, so the list does not depend on the order
    // of the meshes.
    std::set<std::u16string> references;
    for (const MaterialFile& file : materials)
        if (!file.material->path.empty()) references.insert(file.reference);

    const WString metapath = path + u".meta";
    // Other entries of an existing meta file are kept. Only the list of materials is replaced as a
    // whole, so names no longer used disappear.
    nlohmann::json root = FileType(metapath) == 1 ? LoadJson(metapath) : nlohmann::json();
    if (!root.is_object()) root = nlohmann::json::object();
    if (!root["metadata"].is_object()) root["metadata"] = nlohmann::json::object();
    nlohmann::json& list = root["metadata"]["materialfiles"] = nlohmann::json::array();
    for (const std::u16string& reference : references) list.push_back(std::string(WString(reference).ToUtf8()));
    const auto text = CreateBufferStream();
    // A transaction of its own, since that of the model is already committed: a failure here is
    // printed, and the saved model remains.
    FileTransaction meta(path);
    if (!WriteJson(root, text) || !meta.Add(metapath, *text->data) || !meta.Commit())
        Print("Error: Failed to save meta data");
}

}
