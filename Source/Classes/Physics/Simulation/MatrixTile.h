#pragma once

#include "Physics/Simulation/SolverBodies.h"

#include <array>

namespace Corvane::Physics
{

/// Four by four numbers of a large matrix, column by column. Those that are too many are zeros.
using MatrixTile = std::array<Lanes, 4>;

/// For lanes that are worked on at once: they would have to wait for a number that is written by itself.
inline void SetNumber(Lanes& lanes, int n, float value)
{
    using Order = int __attribute__((vector_size(16)));
    lanes = Order{ 0, 1, 2, 3 } == n ? Lanes{} + value : lanes;
}

/// The sum of each of four.
inline Lanes SumEach(const Lanes& a, const Lanes& b, const Lanes& c, const Lanes& d)
{
    using Order = int __attribute__((vector_size(16)));
    constexpr Order LOW{ 0, 4, 1, 5 }, HIGH{ 2, 6, 3, 7 };
    const Lanes first = __builtin_shuffle(a, b, LOW) + __builtin_shuffle(a, b, HIGH);
    const Lanes second = __builtin_shuffle(c, d, LOW) + __builtin_shuffle(c, d, HIGH);
    return __builtin_shuffle(first, second, Order{ 0, 1, 4, 5 }) +
           __builtin_shuffle(first, second, Order{ 2, 3, 6, 7 });
}

inline Lanes Multiply(const MatrixTile& tile, const Lanes& v)
{
    return (tile[0] * v[0] + tile[1] * v[1]) + (tile[2] * v[2] + tile[3] * v[3]);
}

/// With the tile's lines as columns.
inline Lanes MultiplyAcross(const MatrixTile& tile, const Lanes& v)
{
    return SumEach(tile[0] * v, tile[1] * v, tile[2] * v, tile[3] * v);
}

/// With the lines of `b` as columns.
inline void SubtractProduct(MatrixTile& from, const MatrixTile& a, const MatrixTile& b)
{
#pragma GCC unroll 4
    for (int n = 0; n < 4; ++n) from[n] -= (a[0] * b[0][n] + a[1] * b[1][n]) + (a[2] * b[2][n] + a[3] * b[3][n]);
}

}
