#pragma once

#include "Files/FileTransaction.h"

#include <span>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace Corvane
{

class Bone;
class BufferStream;
class Collider;
class Entity;
class Material;
class Mesh;
class Model;
class Skeleton;
struct Vertex;

namespace Core
{

/// Writes a hierarchy as the engine's own model file (see `ModelFileLayout.h`). One writer serves one save.
///
///     ModelFileWriter().Save(car, u"Models/car.mdl");
///
/// Materials without a file are saved beside the model; "car.mdl.meta" lists the others. Of those, each is saved to the
/// JSON file that it was read from or given, when that is a ".mat" below the model's folder or the current one and was
/// not found by its name alone. The model is not changed, and a failure leaves all the old files as they were.
class ModelFileWriter
{
public:
    bool Save(const std::shared_ptr<Model>& model, const WString& path, int flags = 0);

private:
    struct MaterialFile
    {
        std::shared_ptr<Material> material;
        WString path;
        WString reference; // as the meshes name it that have not guessed it
        bool guessed;      // by all of them, when they were loaded
    };

    void WriteModel(Entity& model);
    void WriteNode(const Entity& root, Entity& entity);
    void WriteSettings(Entity& entity);
    void WriteLods(const Model* model, const Skeleton* skeleton);
    void WriteMesh(const Mesh& mesh, const Skeleton* skeleton);
    void WriteVertices(std::span<const Vertex> vertices, const Skeleton* skeleton);
    void WriteIndices(const std::vector<uint32_t>& indices);
    void RegisterBones(const Bone& bone);
    void WriteSkeleton(const Skeleton* skeleton);
    void WriteBone(const Bone& bone);
    void WriteAttachment(const Entity& root, const Model* model);
    void WriteAnimations(const Skeleton* skeleton);
    void WriteKeyFrames(const Bone& bone, size_t animation, size_t count);
    void WriteCollider(const Collider* collider);
    void WritePart(const Collider& part);

    void ReserveMaterialFiles(const Entity& entity, int depth);
    WString NameMaterial(const Mesh& mesh);
    bool FindsGuess(const Mesh& mesh);
    WString ChooseMaterialFile(const Material& material);
    bool OwnsFile(const MaterialFile& file) const;
    bool AddMaterials(int flags);
    void SaveMetaFile() const;

    template<class T>
    void Write(const T& value);
    template<class T>
    void WriteList(const std::vector<T>& list);
    void WriteCount(size_t count);
    void WriteBytes(std::string_view bytes);
    void WriteTag(std::string_view tag) { WriteBytes(tag); }
    void WriteText(const WString& text);

    WString path; // absolute
    std::shared_ptr<BufferStream> stream;
    std::vector<const Bone*> bones; // by their index in the file
    std::unordered_map<const Bone*, int> boneIds;
    std::vector<MaterialFile> materials;
    std::unordered_map<const Material*, size_t> materialIds;
    std::unordered_map<WString, WString> guesses; // where the names that were guessed lead now
    FileTransaction files;
    int unnamedmaterials = 0;
};

bool SaveModelFile(const std::shared_ptr<Model>& model, const WString& path, int flags);

}

}
