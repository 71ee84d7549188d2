#pragma once

#include "Loaders/Models/Gltf/GltfFormat.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <limits>
#include <memory>
#include <vector>

namespace Corvane::Gltf
{

/// An array of numbers, vectors or matrices whose bytes have been checked to exist.
///
///     const Accessor colors = file.GetAccessor(attributes, "COLOR_0", 3, 4);
///     colors.ForEach<float, 4>([&](size_t i, const std::array<float, 4>& color) { ... });
struct Accessor
{
    explicit operator bool() const { return width > 0; } ///< false for one that the file leaves out

    size_t GetElementSize() const;

    /// Gives the accessor tightly packed zeros of its own, to be filled.
    char* Allocate();

    /// A copy of these elements, in this order. Their numbers must be below the count.
    Accessor Select(const std::vector<uint32_t>& chosen) const;

    /// Calls the function with the number and the first N components of each element; those that it lacks are 0.
    template<class T, int N, class Function>
    void ForEach(Function function) const
    {
        switch (component)
        {
        case BYTE: return Walk<int8_t, T, N>(function);
        case UNSIGNED_BYTE: return Walk<uint8_t, T, N>(function);
        case SHORT: return Walk<int16_t, T, N>(function);
        case UNSIGNED_SHORT: return Walk<uint16_t, T, N>(function);
        case INT: return Walk<int32_t, T, N>(function);
        case UNSIGNED_INT: return Walk<uint32_t, T, N>(function);
        case FLOAT: return Walk<float, T, N>(function);
        }
    }

    std::vector<uint32_t> GetIntegers() const; ///< all components in a row; refuses floats
    std::vector<float> GetFloats() const;      ///< likewise

    const char* data = nullptr;
    size_t count = 0, stride = 0;
    int width = 0; // components of an element
    Component component = FLOAT;
    bool normalized = false;
    std::shared_ptr<const void> owner; // of bytes that are not the file's

private:
    template<class Stored, class T, int N, class Function>
    void Walk(Function& function) const
    {
        for (size_t i = 0; i < count; i++)
        {
            std::array<T, N> element{};
            for (int k = 0; k < N && k < width; k++) element[k] = Convert<Stored, T>(data + i * stride, k);
            function(i, element);
        }
    }

    template<class Stored, class T>
    T Convert(const char* element, int index) const
    {
        Stored value;
        std::memcpy(&value, element + index * sizeof(Stored), sizeof(Stored));
        if constexpr (std::is_integral_v<Stored> && std::is_floating_point_v<T>)
            if (normalized) return std::max(T(value) / T(std::numeric_limits<Stored>::max()), T(-1));
        return static_cast<T>(value);
    }
};

Component ToComponent(uint64_t number); ///< refuses an unknown one

}
