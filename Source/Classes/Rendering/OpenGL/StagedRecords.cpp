#include "Rendering/OpenGL/StagedRecords.h"

#include "Rendering/OpenGL/GPUBuffer.h"

#include <algorithm>

namespace Corvane::Render
{

std::byte* StagedRecords::Edit(size_t offset, size_t size)
{
    const size_t end = (offset + size + PageSize - 1) / PageSize;
    if (end > edited.size())
    {
        edited.resize(end);
        bytes.resize(end * PageSize);
    }
    for (size_t page = offset / PageSize; page < end; ++page) edited[page] = true;
    return bytes.data() + offset;
}

size_t StagedRecords::Upload(GPUBuffer& buffer)
{
    buffer.Reserve(bytes.size());
    size_t total = 0;
    for (auto run = edited.begin(); (run = std::find(run, edited.end(), true)) != edited.end();)
    {
        const auto end = std::find(run, edited.end(), false);
        const size_t offset = (run - edited.begin()) * PageSize, size = (end - run) * PageSize;
        buffer.SetSubData(offset, bytes.data() + offset, size);
        total += size;
        std::fill(run, end, false);
        run = end;
    }
    return total;
}

}
