/*
 * Makes pixmaps of repeatable noise from a seed and turns pixel bytes into text, so that tests can
 * compare whole images with one check.
 */
#pragma once

#include "Files/Buffer.h"
#include "Graphics/Pixmap.h"

#include <random>

namespace Corvane
{

/// Random bytes that every run gets alike.
inline std::shared_ptr<Pixmap> MakeNoise(const iVec2& size, TextureFormat format, uint32_t seed)
{
    auto pixmap = CreatePixmap(size, format);
    std::mt19937 random(seed);
    for (uint64_t i = 0; i < pixmap->pixels->GetSize(); ++i) pixmap->pixels->Data()[i] = static_cast<char>(random());
    return pixmap;
}

inline std::string GetBytes(const std::shared_ptr<Pixmap>& pixmap)
{
    // A null pixmap gives a text that can be compared.
    return pixmap ? std::string(pixmap->pixels->Data(), pixmap->pixels->GetSize()) : "(none)";
}

}
