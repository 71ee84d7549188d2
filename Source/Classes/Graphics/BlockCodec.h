#pragma once

#include "Graphics/TextureFormat.h"
#include "Math/Vectors/iVec2.h"

namespace Corvane
{

/// What `DecodeBlocks` makes of a block format: `TEXTURE_RGBA16` of BC6H, else `TEXTURE_RGBA`.
TextureFormat GetDecodedFormat(TextureFormat format);

void DecodeBlocks(TextureFormat format, const uint8_t* blocks, const iVec2& size, uint8_t* texels);

/// Packs `TEXTURE_RGBA` into BC1, BC3, BC4 or BC5. False for other formats.
bool EncodeBlocks(TextureFormat format, const uint8_t* texels, const iVec2& size, uint8_t* blocks);
bool CanEncodeBlocks(TextureFormat format);

// One block to 16 texels, row by row. A texel has red in its lowest byte or half float.
void DecodeBC6H(const uint8_t* block, uint64_t* texels);
void DecodeBC6HSigned(const uint8_t* block, uint64_t* texels);
void DecodeBC7(const uint8_t* block, uint32_t* texels);

}
