#pragma once

#include <cmath>
#include <initializer_list>
#include <limits>
#include <utility>

/// What the math types share.
namespace Corvane
{

class WString;

template<class T>
auto FirstComponent(const T& value)
{
    if constexpr (requires { value.x; })
        return value.x;
    else
        return value;
}

/// The number type behind a vector, quaternion or plane; a number's own type.
template<class T>
using Scalar = decltype(FirstComponent(std::declval<T>()));

/// Raises "Index out of range." as a runtime error.
[[noreturn]] void IndexError();

/// "1, 2.5, 0"
WString JoinComponents(std::initializer_list<WString> components);

/// Whether any component of a is smaller than its counterpart in b.
template<class V>
constexpr bool AnyLess(const V& a, const V& b)
{
    if constexpr (requires { a.w; })
        if (a.w < b.w) return true;
    return a.x < b.x || a.y < b.y || a.z < b.z;
}

/// Toward zero; a value that does not fit becomes the nearest that does, not-a-number becomes 0.
template<class Integer = int>
constexpr Integer Truncate(double value)
{
    constexpr Integer lowest = std::numeric_limits<Integer>::min(), highest = std::numeric_limits<Integer>::max();
    if (value >= static_cast<double>(highest)) return highest;
    if (value <= static_cast<double>(lowest)) return lowest;
    return value == value ? static_cast<Integer>(value) : 0;
}

/// Integer division without a trap: 0 for a zero divisor, wrapping negation for -1.
constexpr int Divide(int value, int divisor)
{
    if (divisor == -1) return static_cast<int>(0u - static_cast<unsigned>(value));
    return divisor == 0 ? 0 : value / divisor;
}

}
