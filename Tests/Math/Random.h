/*
 * Supplies tests with numbers, points and rotations from one engine with a fixed seed, so a test
 * that makes the same draws in the same order gets the same values on each run.
 */
#pragma once

#include "Math/Quat.h"

#include <random>

namespace Corvane
{

/// Repeatable random values for tests.
class RandomValues
{
public:
    float Number(float min, float max) { return std::uniform_real_distribution<float>(min, max)(engine); }
    int Integer(int min, int max) { return std::uniform_int_distribution<int>(min, max)(engine); }
    Vec3 Point(float min, float max) { return { Number(min, max), Number(min, max), Number(min, max) }; }
    Vec3 Euler() { return { Number(-90, 90), Number(-180, 180), Number(-180, 180) }; }
    // The order in which the four arguments are drawn is up to the compiler.
    Quat Rotation() { return Quat(Number(-1, 1), Number(-1, 1), Number(-1, 1), Number(-1, 1)).Normalize(); }

private:
    std::mt19937 engine{ 1 };
};

}
