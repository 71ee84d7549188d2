#include "Graphics/SvgDrawing.h"
#include "Loaders/ImageDecoder.h"
#include "Platform/Helper.h"

using namespace Corvane;

/// Decodes and draws the pictures that the engine does not trust.
static void Decode(std::span<char> file, Platform::File& answer)
{
    if (Core::AnswerSvg(file, answer)) return;
    Bitmap bitmap = DecodeImage(file);
    if (!bitmap) return;
    const TextureFormat format = ChooseFormat(bitmap);
    if (!bitmap) return;
    const int width = FreeImage_GetWidth(bitmap.get()), height = FreeImage_GetHeight(bitmap.get());
    const ImageHead head = { width, height, format };
    std::string piece(reinterpret_cast<const char*>(&head), sizeof head);
    uint64_t written = 0;
    for (int y = height - 1; y >= 0; --y)
    {
        const auto row = reinterpret_cast<const char*>(FreeImage_GetScanLine(bitmap.get(), y));
        piece.append(row, size_t(width) * FreeImage_GetBPP(bitmap.get()) / 8);
        if (y > 0 && piece.size() < 64 * 1024) continue;
        answer.Write(piece.data(), piece.size(), written);
        written += piece.size();
        piece.clear();
    }
}

int main()
{
    // Enough for pictures of 8192 x 8192 texels and drawings of 16384 x 16384, whose file can be tiny.
    return Platform::Helper::Serve(Decode, { .seconds = 30, .megabytes = 2560, .secondseach = 1, .megabyteseach = 64 });
}
