/*
 * Times matrix, vector and quaternion operations on 256 pairs of operands per iteration. A maker
 * turns 16 floats into an operand, MakeValues fills an array through it, and Run applies the
 * operation to two such arrays pair by pair. A comparison is fair as long as the makers of both
 * libraries pick the same numbers.
 */
#include "Math/Mat4.h"
#include "Math/Quat.h"

#include <benchmark/benchmark.h>
#include <glm/glm.hpp>
#include <glm/gtc/matrix_inverse.hpp>
#include <glm/gtc/quaternion.hpp>
#include <glm/gtc/type_ptr.hpp>

#include <array>
#include <random>

// The same random values run through this library and through GLM; each pair of lines is one comparison.
namespace
{

using namespace Corvane;

constexpr int COUNT = 256;

template<class T>
std::array<T, COUNT> MakeValues(T (*make)(const float* numbers))
{
    // Seeded anew in each call, so equal makers give equal arrays; in Product, a[n] and b[n] are
    // the same matrix.
    std::mt19937 random(7);
    std::uniform_real_distribution<float> distribution(0.1f, 1.0f);
    std::array<T, COUNT> values;
    for (T& value : values)
    {
        float numbers[16];
        for (float& number : numbers) number = distribution(random);
        // In GLM's column order these four are the bottom row 0, 0, 0, 1. That makes the matrix
        // affine, which affineInverse requires.
        numbers[3] = numbers[7] = numbers[11] = 0;
        numbers[15] = 1;
        value = make(numbers);
    }
    return values;
}

Mat4 Matrix(const float* n)
{
    return Mat4(n);
}

glm::mat4 GlmMatrix(const float* n)
{
    return glm::make_mat4(n);
}

Vec3 Point(const float* n)
{
    return { n[0], n[1], n[2] };
}

glm::vec3 GlmPoint(const float* n)
{
    return { n[0], n[1], n[2] };
}

Quat Rotation(const float* n)
{
    // Uses n[4] because MakeValues sets n[3] to zero.
    return { n[0], n[1], n[2], n[4] };
}

glm::quat GlmRotation(const float* n)
{
    // GLM's constructor takes w first, hence the other order for the same rotation.
    return { n[4], n[0], n[1], n[2] };
}

template<class A, class B, class F>
void Run(benchmark::State& state, A (*makea)(const float*), B (*makeb)(const float*), F function)
{
    const auto a = MakeValues(makea);
    const auto b = MakeValues(makeb);
    std::array<decltype(function(a[0], b[0])), COUNT> results;
    for (auto _ : state)
    {
        for (int n = 0; n < COUNT; ++n) results[n] = function(a[n], b[n]);
        // The whole array counts as used, so none of the 256 results can be optimized away.
        benchmark::DoNotOptimize(results);
    }
    state.SetItemsProcessed(state.iterations() * COUNT);
}

const auto times = [](const auto& a, const auto& b) { return a * b; };

BENCHMARK_CAPTURE(Run, Product, &Matrix, &Matrix, times);
BENCHMARK_CAPTURE(Run, ProductGlm, &GlmMatrix, &GlmMatrix, times);
// Run always passes two operands; operations on one ignore the second.
BENCHMARK_CAPTURE(Run, Inverse, &Matrix, &Matrix, [](const Mat4& a, const Mat4&) { return a.Inverse(); });
BENCHMARK_CAPTURE(Run, InverseGlm, &GlmMatrix, &GlmMatrix,
                  [](const glm::mat4& a, const glm::mat4&) { return glm::affineInverse(a); });
BENCHMARK_CAPTURE(Run, Point, &Matrix, &Point, times);
// The point gets w = 1 so that the translation applies; the affine matrix leaves w at 1, so it can
// be dropped without a division.
BENCHMARK_CAPTURE(Run, PointGlm, &GlmMatrix, &GlmPoint,
                  [](const glm::mat4& a, const glm::vec3& b) { return glm::vec3(a * glm::vec4(b, 1)); });
BENCHMARK_CAPTURE(Run, Cross, &Point, &Point, [](const Vec3& a, const Vec3& b) { return a.Cross(b); });
BENCHMARK_CAPTURE(Run, CrossGlm, &GlmPoint, &GlmPoint,
                  [](const glm::vec3& a, const glm::vec3& b) { return glm::cross(a, b); });
BENCHMARK_CAPTURE(Run, Normalize, &Point, &Point, [](const Vec3& a, const Vec3&) { return a.Normalize(); });
BENCHMARK_CAPTURE(Run, NormalizeGlm, &GlmPoint, &GlmPoint,
                  [](const glm::vec3& a, const glm::vec3&) { return glm::normalize(a); });
BENCHMARK_CAPTURE(Run, Rotation, &Rotation, &Rotation, times);
BENCHMARK_CAPTURE(Run, RotationGlm, &GlmRotation, &GlmRotation, times);

}
