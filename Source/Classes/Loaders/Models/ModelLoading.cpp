/*
 * Holds the steps that model loaders share, from peeking at a stream to handing over the finished
 * model. `BuildModel` runs the caller's `read`, passes the result to `FinishModel` and turns a
 * standard exception, such as that of `RefuseModel`, into a printed error and a cleared base.
 * While reading, `MakeBone` builds a skeleton bone by bone; `FinishSkeleton` belongs after the
 * animations, because it derives the root's placeholders from them.
 */
#include "Loaders/Models/ModelLoading.h"

#include "Files/Buffer.h"
#include "Files/Path.h"
#include "Files/Stream.h"
#include "Files/System.h"
#include "Graphics/Materials/Texture.h"
#include "Models/Animation/Skeleton.h"
#include "Models/Model.h"
#include "Models/ModelBase.h"

#include <nlohmann/json.hpp>

#include <unordered_set>

namespace Corvane::Core
{

namespace
{

void FinishLimb(Entity& entity, int index, std::unordered_set<Mesh*>& finished)
{
    if (const auto model = dynamic_cast<Model*>(&entity))
    {
        model->islimb = true;
        model->limbindex = index;
        for (const auto& lod : model->lods)
        {
            for (const auto& mesh : lod->meshes)
            {
                // A mesh may be shared by several levels or models; the set spans the whole tree,
                // so each is finished once.
                if (!finished.insert(mesh.get()).second) continue;
                mesh->UpdateBounds();
                mesh->MarkModified();
            }
        }
    }
    entity.UpdateBounds(BOUNDS_LOCAL | BOUNDS_GLOBAL);
    for (int i = 0; i < std::ssize(entity.kids); i++) FinishLimb(*entity.kids[i], i, finished);
}

// Gives the root an unmoving sequence for each animation of its direct kids. Name and speed come
// from the last kid that has it, the length from the longest: 10 and 30 frames make 30.
void AddPlaceholders(Bone& root)
{
    for (const auto& kid : root.kids)
    {
        for (size_t i = 0; i < kid->animations.size(); i++)
        {
            // As `i` rises by one, the list is at most one entry short here.
            if (i == root.animations.size()) root.AddAnimation(CreateSequence({}, 1, {}));
            Sequence &placeholder = *root.animations[i], &source = *kid->animations[i];
            placeholder.flags = 0;
            placeholder.name = source.name;
            placeholder.speed = source.speed;
            placeholder.keyframes.resize(std::max(placeholder.keyframes.size(), source.keyframes.size()));
            placeholder.length = static_cast<float>(placeholder.keyframes.size()) * Sequence::FRAME_TIME;
        }
    }
}

}

// Never returns, so callers need no exit after it. The reason goes into the middle of a message
// and needs no full stop.
void RefuseModel(const std::string& reason)
{
    throw std::runtime_error(reason);
}

// With `levels` 1, [1] passes and [[1]] is too deep. The descent stops at level 0, so even extreme
// nesting costs no more stack than the limit allows.
bool NestsDeeper(const nlohmann::json& value, int levels)
{
    const auto deeper = [levels](const nlohmann::json& part) { return NestsDeeper(part, levels - 1); };
    return value.is_structured() && (levels == 0 || std::any_of(value.begin(), value.end(), deeper));
}

WString DescribeModelFile(const WString& path)
{
    return path.empty() ? WString(u"from memory") : QuotePath(RelativePath(path));
}

void PrintOmissions(const WString& path, const std::set<std::string>& features)
{
    std::string list;
    for (const std::string& feature : features) list += (list.empty() ? "" : ", ") + feature;
    if (!list.empty()) Print(u"Warning: Left out of model " + DescribeModelFile(path) + u": " + list + u".");
}

bool StartsWith(Stream& stream, std::string_view bytes)
{
    const uint64_t start = stream.GetPosition();
    // The first test protects the unsigned subtraction, which would wrap around for a position
    // past the end.
    if (start > stream.GetSize() || stream.GetSize() - start < bytes.size()) return false;
    std::string found(bytes.size(), 0);
    stream.Read(found.data(), found.size());
    stream.Seek(start);
    return found.compare(bytes) == 0;
}

std::shared_ptr<Buffer> TakeRest(const std::shared_ptr<Stream>& stream)
{
    const uint64_t start = stream->GetPosition(), end = stream->GetSize();
    if (start >= end) return CreateBuffer(0);
    if (const auto memory = std::dynamic_pointer_cast<BufferStream>(stream))
    {
        stream->Seek(end);
        // Hands out a view into the stream's memory instead of a copy, along with the buffer that
        // owns it. Both ways leave the stream at its end.
        return CreateStaticBuffer(memory->data->Data() + start, end - start, memory->data);
    }
    const auto bytes = CreateUnfilledBuffer(end - start);
    stream->Read(bytes->Data(), end - start);
    return bytes;
}

WString ResolveModelFile(const WString& modelpath, const WString& name)
{
    const WString given = name.Replace(u"\\", u"/"), folder = ExtractDir(modelpath);
    // An empty result means that the name cannot be a file. Otherwise "tex\a.png" in
    // Models/car.mdl becomes "Models/tex/a.png".
    if (given.empty() || given.find(u'\0') != given.npos || IsUrl(given.Lower())) return {};
    return given.starts_with(u'/') || folder.empty() ? given : folder + u"/" + given;
}

std::shared_ptr<Texture> LoadModelTexture(const WString& modelpath, const WString& name, int flags)
{
    if (const WString path = ResolveModelFile(modelpath, name); !path.empty()) return LoadTexture(path, flags);
    if (!(flags & LOAD_QUIET)) Print(u"Error: Failed to load texture " + QuotePath(name));
    return nullptr;
}

bool BuildModel(ModelBase& base, const WString& path, const std::function<std::shared_ptr<Entity>()>& read)
{
    try
    {
        const auto root = read();
        if (!root) RefuseModel("it holds no model");
        FinishModel(base, root);
        return true;
    }
    catch (const std::exception& error)
    {
        std::string reason = error.what();
        if (reason.ends_with('.')) reason.pop_back();
        Print(u"Error: Cannot read model " + DescribeModelFile(path) + u": " + reason + u".");
    }
    // Reached only after an exception; clearing keeps a half-read model from staying in the base.
    base.Clear();
    return false;
}

void FinishModel(ModelBase& base, const std::shared_ptr<Entity>& root)
{
    std::unordered_set<Mesh*> finished;
    FinishLimb(*root, 0, finished);
    root->modelroot = true;
    // `FinishLimb` marks the root as a limb like the others, so this has to come after it. The
    // base receives the model last, when nothing can fail any more.
    root->islimb = false;
    root->UpdateBounds(BOUNDS_ALL);
    root->FinishLoad(true);
    base.model = root;
}

std::shared_ptr<Bone> MakeBone(Model& model, const std::shared_ptr<Bone>& parent, int id)
{
    if (id < 0 || id >= Skeleton::MAX_BONES) RefuseModel("a bone's number is out of range");
    if (!model.skeleton) model.SetSkeleton(CreateSkeleton(nullptr));
    // The root is made without a number and takes in the bones that have no parent, so all numbers
    // stay free for the file's own.
    if (!model.skeleton->root) CreateBone(model.skeleton, nullptr);
    if (model.skeleton->GetBone(id)) RefuseModel("two bones have the same number");
    return CreateBone(model.skeleton, parent ? parent : model.skeleton->root, id);
}

void FinishSkeleton(Skeleton& skeleton, BindPose bindpose)
{
    if (!skeleton.root) return;
    if (skeleton.root->animations.empty()) AddPlaceholders(*skeleton.root);

    std::vector<std::pair<Bone*, Mat4>> given;
    // `SetBindPose` replaces the inverse bind matrices, so those from the file are set aside and
    // put back before `UpdateBoneData` uses them. The list of bones may have gaps.
    for (const auto& bone : skeleton.bones)
        if (bone && bindpose == BindPose::GIVEN) given.emplace_back(bone.get(), bone->inversebindmatrix);
    skeleton.SetBindPose();
    for (const auto& [bone, matrix] : given) bone->inversebindmatrix = matrix;
    skeleton.UpdateBoneData();
}

}
