#pragma once

#include "Core/WString.h"
#include "Loaders/Models/ModelLoading.h"
#include "Math/Math.h"
#include "Math/Quat.h"
#include "PluginSDK/Memory.h"

#include <unordered_map>
#include <unordered_set>

namespace Corvane
{

class Material;

/// What the readers of the binary model files share. All of it refuses the model rather than return an error.
namespace Core
{

/// Reads the length of a list whose entries follow and have at least that many bytes each.
size_t ReadCount(PluginSDK::MemReader& reader, uint64_t entrysize);

template<class... T>
void RequireFinite(const T&... values)
{
    if (!(IsFinite(values) && ...)) RefuseModel("a position or a transform is not finite");
}

/// A model outside any world below the parent, if there is one.
std::shared_ptr<Model> MakeNode(const std::shared_ptr<Entity>& parent, int depth);

void PlaceNode(Entity& node, const Vec3& position, const Quat& rotation, const Vec3& scale);

/// Loads the materials that one file names, each once. One that is not where its path says is looked up by its name
/// below the current folder; for a missing one there is an error line.
class MaterialFinder
{
public:
    explicit MaterialFinder(int flags) : flags(flags) {}

    /// The name is seen from the folder of the file, or from the current one when no file is given.
    std::shared_ptr<Material> Load(const WString& name, const WString& file = WString());

    /// Whether the material that was loaded by this name was found by its last part alone.
    bool HasGuessed(const WString& name) const { return guessed.contains(name); }

    /// Where the material lies whose given path leads nowhere. Empty when it is not to be found, or nothing is missing.
    static WString Guess(const WString& given);

private:
    const int flags;
    std::unordered_map<WString, std::shared_ptr<Material>> known;
    std::unordered_set<WString> guessed;
};

}

}
