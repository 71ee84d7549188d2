#include "Rendering/OpenGL/StagedRecords.h"

#include "Rendering/OpenGL/GPUBuffer.h"

#include <algorithm>

namespace Corvane::Render
{

std::byte* StagedRecords::Edit(size_t offset, size_t size)
{
    const size_t end = (offset + size + PAGE_SIZE - 1) / PAGE_SIZE;
    if (end > edited.size())
    {
        edited.resize(end);
        bytes.resize(end * PAGE_SIZE);
    }
    for (size_t page = offset / PAGE_SIZE; page < end; ++page) edited[page] = true;
    return bytes.data() + offset;
}

size_t StagedRecords::Upload(GPUBuffer& buffer)
{
    buffer.Reserve(bytes.size());
    size_t total = 0;
    for (auto run = edited.begin(); (run = std::find(run, edited.end(), true)) != edited.end();)
    {
        const auto end = std::find(run, edited.end(), false);
        const size_t offset = (run - edited.begin()) * PAGE_SIZE, size = (end - run) * PAGE_SIZE;
        buffer.SetSubData(offset, bytes.data() + offset, size);
        total += size;
        std::fill(run, end, false);
        run = end;
    }
    return total;
}

}
