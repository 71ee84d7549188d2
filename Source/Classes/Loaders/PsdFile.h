#pragma once

#include <memory>

namespace Corvane
{

class Buffer;

/// The PSD file with nothing but its whole picture, no longer packed: FreeImage believes whatever stands in a packed
/// one and writes beyond its memory. Throws std::runtime_error when the file is damaged.
std::shared_ptr<Buffer> UnpackPsd(Buffer& file);

}
