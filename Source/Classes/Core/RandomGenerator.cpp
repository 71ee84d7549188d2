#include "Core/RandomGenerator.h"

#include <algorithm>

namespace Corvane
{

namespace
{

constexpr int SIZE = 624, SHIFT = 397;
constexpr uint32_t DEFAULT_SEED = 5489;

uint32_t state[SIZE];
int position = SIZE + 1; // beyond the size: never seeded

void Regenerate()
{
    for (int i = 0; i < SIZE; ++i)
    {
        const uint32_t mixed = (state[i] & 0x80000000) | (state[(i + 1) % SIZE] & 0x7FFFFFFF);
        state[i] = state[(i + SHIFT) % SIZE] ^ mixed >> 1 ^ (mixed & 1 ? 0x9908B0DF : 0);
    }
    position = 0;
}

}

void SeedRandom(uint32_t seed)
{
    state[0] = seed;
    for (uint32_t i = 1; i < SIZE; ++i) state[i] = 1812433253 * (state[i - 1] ^ state[i - 1] >> 30) + i;
    position = SIZE;
}

void SeedRandomArray(const uint32_t* key, int length)
{
    SeedRandom(19650218);
    if (length < 1) return;
    uint32_t i = 1;
    const auto advance = [&i]
    {
        if (++i < SIZE) return;
        state[0] = state[SIZE - 1];
        i = 1;
    };
    for (int k = 0; k < std::max(SIZE, length); ++k)
    {
        const uint32_t j = static_cast<uint32_t>(k % length);
        state[i] = (state[i] ^ (state[i - 1] ^ state[i - 1] >> 30) * 1664525) + key[j] + j;
        advance();
    }
    for (int k = 0; k < SIZE - 1; ++k)
    {
        state[i] = (state[i] ^ (state[i - 1] ^ state[i - 1] >> 30) * 1566083941) - i;
        advance();
    }
    state[0] = 0x80000000;
}

uint32_t RandomUInt32()
{
    if (position > SIZE) SeedRandom(DEFAULT_SEED);
    if (position == SIZE) Regenerate();
    uint32_t value = state[position++];
    value ^= value >> 11;
    value ^= value << 7 & 0x9D2C5680;
    value ^= value << 15 & 0xEFC60000;
    return value ^ value >> 18;
}

int32_t RandomInt31()
{
    return static_cast<int32_t>(RandomUInt32() >> 1);
}

double RandomReal()
{
    return RandomUInt32() * (1.0 / 4294967295.0);
}

double RandomRealHalfOpen()
{
    return RandomUInt32() * (1.0 / 4294967296.0);
}

double RandomRealOpen()
{
    return (RandomUInt32() + 0.5) * (1.0 / 4294967296.0);
}

double RandomReal53()
{
    const uint32_t high = RandomUInt32() >> 5, low = RandomUInt32() >> 6;
    return (high * 67108864.0 + low) * (1.0 / 9007199254740992.0);
}

}
