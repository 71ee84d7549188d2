#pragma once

#include "Core/WString.h"

#include <nlohmann/json_fwd.hpp>

#include <functional>
#include <set>
#include <stdexcept>

/// What the loaders of model files share. A loader's `Load` reads:
///
///     const auto base = std::dynamic_pointer_cast<ModelBase>(asset);
///     if (!base || !StartsWith(*stream, "MYFORMAT")) return false;
///     const auto bytes = TakeRest(stream);
///     return BuildModel(*base, stream->path, [&] { return Parse(*bytes); });
namespace Corvane
{

class Bone;
class Buffer;
class Entity;
class Model;
class ModelBase;
class Skeleton;
class Stream;
class Texture;

namespace Core
{

constexpr int MAX_NESTING = 256; // of nodes, bones and chunks in a file

/// Ends the reading of a file that is unusable. The reason is a clause: "an index names no vertex".
[[noreturn]] void RefuseModel(const std::string& reason);

bool NestsDeeper(const nlohmann::json& value, int levels);

WString DescribeModelFile(const WString& path); ///< for messages: in quotes, or "from memory"

/// One warning for all that a format or the engine has no place for, if there is anything.
void PrintOmissions(const WString& path, const std::set<std::string>& features);

/// Whether these bytes stand at the position, which stays where it is.
bool StartsWith(Stream& stream, std::string_view bytes);

/// The bytes from the position to the end. Those of a `BufferStream` are not copied: only read them.
std::shared_ptr<Buffer> TakeRest(const std::shared_ptr<Stream>& stream);

/// The path of a file that a model names, seen from the model's folder. Empty for a web address: a model starts no
/// download.
WString ResolveModelFile(const WString& modelpath, const WString& name);

/// The texture of that name. Empty, after an error line, when it is missing or damaged.
std::shared_ptr<Texture> LoadModelTexture(const WString& modelpath, const WString& name, int flags = 0);

/// Finishes the hierarchy that `read` returns. What it throws becomes one error line that names the file, and false.
bool BuildModel(ModelBase& base, const WString& path, const std::function<std::shared_ptr<Entity>()>& read);

/// Marks root and limbs, brings meshes and boxes up to date and hands the hierarchy to the asset.
void FinishModel(ModelBase& base, const std::shared_ptr<Entity>& root);

/// A bone of the model's skeleton, which the first call makes with a root bone of id -1. Without a parent it goes
/// below that root. Refuses an id that is taken or lies outside 0 to 255. The caller writes its local pose.
std::shared_ptr<Bone> MakeBone(Model& model, const std::shared_ptr<Bone>& parent, int id);

enum class BindPose
{
    REST,  // the skin was made for the pose that the bones have
    GIVEN, // the loader has written each bone's inverse bind matrix
};

/// Takes the bones' local poses as their rest. A root bone without animations gets placeholders for those of its kids.
void FinishSkeleton(Skeleton& skeleton, BindPose bindpose);

}

}
