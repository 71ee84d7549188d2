#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

namespace Corvane::Render
{

class GPUBuffer;

/// A buffer's content in main memory, so that many scattered changes go up in few calls.
///
///     node->BuildRecord(records.Edit(node->id * NODE_SLOT_SIZE, node->GetRecordSize()));
///     records.Upload(buffer);
class StagedRecords
{
public:
    std::byte* Edit(size_t offset, size_t size); ///< valid until the next call
    size_t Upload(GPUBuffer& buffer);            ///< the pages that were edited; how many bytes that were

private:
    static constexpr size_t PAGE_SIZE = 1024;

    std::vector<std::byte> bytes;
    std::vector<uint8_t> edited; // by page
};

}
