/*
 * Turns the claims of binary model files into engine objects and refuses the bad ones. List
 * lengths, nesting depth and transforms are checked as they are read, and RefuseModel ends the
 * reading at the first that fails. A missing material is milder: the finder puts a substitute in
 * its place and the model goes on.
 */
#include "Loaders/Models/ModelRecords.h"

#include "Files/Path.h"
#include "Files/System.h"
#include "Graphics/Materials/Material.h"
#include "Models/Model.h"

namespace Corvane::Core
{

size_t ReadCount(PluginSDK::MemReader& reader, uint64_t entrysize)
{
    const auto count = reader.Read<int32_t>();
    // Dividing avoids a product that could overflow: with 100 bytes left and entries of 12, a
    // count of 8 passes and 9 is refused. The entry size must not be 0.
    if (count < 0 || uint64_t(count) > reader.GetRemaining() / entrysize) RefuseModel("a list is longer than its data");
    return count;
}

std::shared_ptr<Model> MakeNode(const std::shared_ptr<Entity>& parent, int depth)
{
    if (depth >= MAX_NESTING) RefuseModel("its nodes are nested too deeply");
    const auto node = CreateModel(nullptr);
    node->SetParent(parent, false);
    return node;
}

void PlaceNode(Entity& node, const Vec3& position, const Quat& rotation, const Vec3& scale)
{
    RequireFinite(position, rotation, scale);
    node.LockUpdates();
    node.SetPosition(position);
    node.SetRotation(rotation);
    node.SetScale(scale);
    node.UnlockUpdates();
    // Finite parts can still overflow once they are combined, so the matrix is checked too, after
    // updates are unlocked.
    RequireFinite(node.matrix);
}

std::shared_ptr<Material> MaterialFinder::Load(const WString& name, const WString& file)
{
    const auto [entry, isnew] = known.try_emplace(name);
    // A repeated name gets its first result, even a lost material, so its error line appears once.
    // An empty name gives null.
    if (!isnew || name.empty()) return entry->second;

    const WString given = ResolveModelFile(file, name);
    const WString guess = Guess(given), path = FileType(given) == 1 ? given : guess;
    if (path.empty()) Print(u"Error: Material " + QuotePath(name) + u" not found");
    entry->second = path.empty() ? CreateLostMaterial(given) : LoadNamedMaterial(path, flags);
    if (!guess.empty()) guessed.insert(name);
    return entry->second;
}

WString MaterialFinder::Guess(const WString& given)
{
    return given.empty() || FileType(given) == 1 ? WString() : FindFile(StripDir(given));
}

}
