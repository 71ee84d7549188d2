#pragma once

#include "Math/Mat4.h"

#include <array>
#include <cstdint>

namespace Corvane::Animation
{

/// A skinning matrix as the shaders read it, in half floats. The identity at first.
struct PackedBone
{
    static constexpr uint16_t ONE = 0x3C00;

    PackedBone() = default;
    explicit PackedBone(const Mat4& skinning); ///< with the mean scale of its axes

    bool operator==(const PackedBone&) const = default;

    std::array<uint16_t, 3> position{};
    uint16_t scale = ONE;
    std::array<uint16_t, 4> rotation{ 0, 0, 0, ONE };
};

static_assert(sizeof(PackedBone) == 16);

}
