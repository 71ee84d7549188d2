#pragma once

#include <cstdint>

/// The engine's one source of pseudo-random numbers: a 32-bit Mersenne Twister, for one thread at a time.
namespace Corvane
{

void SeedRandom(uint32_t seed);
void SeedRandomArray(const uint32_t* key, int length);

uint32_t RandomUInt32();
int32_t RandomInt31();
double RandomReal();         ///< 0 to 1, both possible
double RandomRealHalfOpen(); ///< without 1
double RandomRealOpen();     ///< without 0 and 1
double RandomReal53();       ///< without 1, with 53 random bits

}
