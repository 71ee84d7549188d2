/*
 * Converts, copies and flattens arrays of numbers. `Flatten` goes through `ForEach`, which turns
 * the stored type into the wanted one, while `Select` has `Allocate` give the copy its own bytes
 * before it fills them.
 */
#include "Loaders/Models/Gltf/GltfAccessor.h"

#include "Loaders/Models/ModelLoading.h"

namespace Corvane::Gltf
{

namespace
{

template<class T>
std::vector<T> Flatten(const Accessor& accessor)
{
    std::vector<T> values(accessor.count * accessor.width);
    const auto store = [&](size_t i, const auto& element)
    { std::copy_n(element.begin(), std::min<size_t>(element.size(), accessor.width), &values[i * accessor.width]); };
    // 16 components cover a 4 x 4 matrix; single numbers, such as indices, do without that larger
    // array.
    if (accessor.width == 1)
        accessor.ForEach<T, 1>([&](size_t i, const std::array<T, 1>& element) { values[i] = element[0]; });
    else
        accessor.ForEach<T, 16>(store);
    return values;
}

}

Component ToComponent(uint64_t number)
{
    if (number < BYTE || number > FLOAT) Core::RefuseModel("an accessor's component type is unknown");
    return static_cast<Component>(number);
}

size_t Accessor::GetElementSize() const
{
    return width * (component <= UNSIGNED_BYTE ? 1 : component <= UNSIGNED_SHORT ? 2 : 4);
}

char* Accessor::Allocate()
{
    // Follows from `count`, `width` and `component`, which must be set before.
    stride = GetElementSize();
    const auto bytes = std::make_shared<std::vector<char>>(count * stride);
    owner = bytes;
    data = bytes->data();
    return bytes->data();
}

Accessor Accessor::Select(const std::vector<uint32_t>& chosen) const
{
    Accessor selection = *this;
    selection.count = chosen.size();
    // Replaces the stride of the copy alone; the source is still read by its own.
    char* const target = selection.Allocate();
    const size_t size = selection.stride;
    for (size_t i = 0; i < chosen.size(); i++) std::memcpy(target + i * size, data + chosen[i] * stride, size);
    return selection;
}

std::vector<uint32_t> Accessor::GetIntegers() const
{
    if (component == FLOAT) Core::RefuseModel("indices are no whole numbers");
    return Flatten<uint32_t>(*this);
}

std::vector<float> Accessor::GetFloats() const
{
    return Flatten<float>(*this);
}

}
