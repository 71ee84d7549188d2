#pragma once

#include "Math/Geometry/Aabb.h"

#include <memory>
#include <optional>
#include <vector>

namespace Corvane
{

class Bone;
class Mesh;

namespace Animation
{

/// Holds the skin in every key frame of every animation and however posed bones may turn, in the model's space; empty
/// when nothing moves. The bones come with their parents in front.
std::optional<Aabb> GetPoseBounds(const std::vector<Bone*>& bones, const std::vector<std::shared_ptr<Mesh>>& meshes);

}

}
