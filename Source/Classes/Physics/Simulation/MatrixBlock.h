#pragma once

#include "Physics/Simulation/SolverBodies.h"

#include <array>
#include <cstddef>

namespace Corvane::Physics
{

/// How many hold so many numbers.
inline size_t CountLanes(size_t numbers)
{
    return (numbers + 3) / 4;
}

inline float& GetNumber(Lanes* lanes, size_t n)
{
    return reinterpret_cast<float*>(lanes)[n];
}

/// For lanes that are worked on at once: they would have to wait for a number that is written by itself.
inline void SetNumber(Lanes* lanes, size_t n, float value)
{
    using Order = int __attribute__((vector_size(16)));
    lanes[n / 4] = Order{ 0, 1, 2, 3 } == int(n % 4) ? Lanes{} + value : lanes[n / 4];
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

/// A part of a large matrix, column by column. Lines and columns come in fours; those that are too many hold zeros.
struct MatrixBlock
{
    Lanes* lanes;
    size_t width, height; // in lanes

    Lanes* GetColumn(size_t n) const { return lanes + n * height; }

    /// Some lanes of the product with numbers that lie so far apart.
    Lanes Multiply(size_t lane, const float* v, size_t stride = 1) const
    {
        Lanes sum{};
        for (size_t n = 0; n < width; ++n, v += 4 * stride)
        {
            const Lanes* const column = GetColumn(4 * n) + lane;
            sum += (column[0] * v[0] + column[height] * v[stride]) +
                   (column[2 * height] * v[2 * stride] + column[3 * height] * v[3 * stride]);
        }
        return sum;
    }

    /// The same with its lines as columns.
    Lanes MultiplyAcross(size_t lane, const Lanes* v) const
    {
        Lanes sum{};
        for (size_t n = 0; n < height; ++n)
        {
            const Lanes* const column = GetColumn(4 * lane) + n;
            sum +=
                SumEach(column[0] * v[n], column[height] * v[n], column[2 * height] * v[n], column[3 * height] * v[n]);
        }
        return sum;
    }
};

}
