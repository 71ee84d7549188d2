#pragma once

#include "Math/Math.h"
#include "PluginSDK/half.h"
#include "Rendering/NodeRecords.h"

#include <algorithm>
#include <cstring>

/// One number that is not finite in a record spoils a pixel, and every blur spreads that over the picture.
namespace Corvane::Render
{

template<class T>
T FiniteOr(const T& value, const T& fallback = {})
{
    return IsFinite(value) ? value : fallback;
}

inline uint16_t ToFiniteHalf(float value)
{
    constexpr float LARGEST = 65504;
    return value == value ? FloatToHalf(std::clamp(value, -LARGEST, LARGEST)) : 0;
}

inline Half4 ToFiniteHalves(const Vec4& v)
{
    return { ToFiniteHalf(v.x), ToFiniteHalf(v.y), ToFiniteHalf(v.z), ToFiniteHalf(v.w) };
}

/// Copies a record, and fills the rest of the `size` bytes with zeros.
template<class Record>
void WriteRecord(std::byte* destination, size_t size, const Record& record)
{
    std::memcpy(destination, &record, sizeof record);
    if (size > sizeof record) std::memset(destination + sizeof record, 0, size - sizeof record);
}

}
