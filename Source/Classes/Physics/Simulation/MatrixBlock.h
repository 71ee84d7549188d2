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
        if (IsSmall()) return Multiply(lanes, 1, v, stride);
        Lanes sum{};
        for (size_t n = 0; n < width; ++n, v += 4 * stride) sum += Multiply(GetColumn(4 * n) + lane, height, v, stride);
        return sum;
    }

    /// The same with its lines as columns.
    Lanes MultiplyAcross(size_t lane, const Lanes* v) const
    {
        if (IsSmall()) return MultiplyAcross(lanes, 1, v[0]);
        Lanes sum{};
        for (size_t n = 0; n < height; ++n) sum += MultiplyAcross(GetColumn(4 * lane) + n, height, v[n]);
        return sum;
    }

private:
    bool IsSmall() const { return width == 1 && height == 1; } // as between sockets, which most joints are

    static Lanes Multiply(const Lanes* columns, size_t height, const float* v, size_t stride)
    {
        return (columns[0] * v[0] + columns[height] * v[stride]) +
               (columns[2 * height] * v[2 * stride] + columns[3 * height] * v[3 * stride]);
    }

    static Lanes MultiplyAcross(const Lanes* columns, size_t height, const Lanes& v)
    {
        return SumEach(columns[0] * v, columns[height] * v, columns[2 * height] * v, columns[3 * height] * v);
    }
};

}
