/*
 * Times pixel format conversion, mipmaps, resizing and font drawing on the CPU. The pixmap
 * benchmarks prepare a 4096 * 4096 source and pass the work to the local Compare, which relates
 * its best time to a memcpy of a given number of bytes and reports that as the counter "copies".
 * No limit is checked here. DrawFont stands apart and relies on the library's own timing.
 */
#include "Files/Buffer.h"
#include "Graphics/Font.h"
#include "Graphics/Pixmap.h"

#include <benchmark/benchmark.h>

#include <chrono>
#include <cmath>
#include <cstring>
#include <random>

using namespace Corvane;

namespace
{

constexpr iVec2 SIZE(4096, 4096);

/// Soft shapes with a little grain, as in a photograph.
std::shared_ptr<Pixmap> MakePicture(TextureFormat format)
{
    // Built on the first call and shared by later ones, which pay just for the conversion to their
    // format.
    static const auto picture = []
    {
        auto pixmap = CreatePixmap(SIZE);
        std::mt19937 random(1);
        auto channel = reinterpret_cast<uint8_t*>(pixmap->pixels->Data());
        for (int y = 0; y < SIZE.y; ++y)
            for (int x = 0; x < SIZE.x; ++x)
                for (int i = 0; i < 4; ++i)
                    *channel++ = static_cast<uint8_t>(128 + 100 * std::sin((x + y * (i + 1)) * 0.01f) + random() % 4);
        return pixmap;
    }();
    return picture->Convert(format);
}

/// Blocks of random bits, for formats that nothing here encodes.
std::shared_ptr<Pixmap> MakeBlocks(TextureFormat format)
{
    auto pixmap = CreatePixmap(SIZE, format);
    std::mt19937 random(1);
    // Written four bytes at a time, so the size of the pixel data has to be a multiple of 4.
    for (uint64_t i = 0; i < pixmap->pixels->GetSize(); i += 4) pixmap->pixels->PokeInt(i, static_cast<int>(random()));
    return pixmap;
}

double GetSeconds()
{
    return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

/// Best time of a plain copy of so many bytes.
double CopySeconds(uint64_t bytes)
{
    // Both vectors are filled on construction, so the timed copies don't pay for first touching
    // their pages.
    const std::vector<char> source(bytes, 1);
    std::vector<char> destination(bytes);
    double best = 1e9;
    for (int i = 0; i < 5; ++i)
    {
        const double start = GetSeconds();
        std::memcpy(destination.data(), source.data(), bytes);
        benchmark::DoNotOptimize(destination.data());
        best = std::min(best, GetSeconds() - start);
    }
    return best;
}

/// Runs the work and shows how many plain copies of `bytes` it takes.
template<class F>
void Compare(benchmark::State& state, uint64_t bytes, F work)
{
    const double copy = CopySeconds(bytes);
    double best = 1e9;
    work(); // its memory is touched for the first time
    for (auto _ : state)
    {
        const double start = GetSeconds();
        work();
        best = std::min(best, GetSeconds() - start);
    }
    // If the best run takes 30 ms and a plain copy 10 ms, this shows 3.
    state.counters["copies"] = best / copy;
}

void Convert(benchmark::State& state, TextureFormat from, TextureFormat to)
{
    // These three formats get random blocks instead of a converted picture; another format without
    // an encoder has to be added here before it can be a source.
    const auto encoded = from != TEXTURE_BC2 && from != TEXTURE_BC6H && from != TEXTURE_BC7;
    const auto source = encoded ? MakePicture(from) : MakeBlocks(from);
    const auto result = CreatePixmap(SIZE, to);
    // The uncompressed side sets the byte count, so both directions share a scale: RGBA to BC1 and
    // BC1 to RGBA both count 4096 * 4096 * 4 = 67,108,864 bytes.
    const auto& decoded = IsBlockFormat(to) ? source : result;
    Compare(state, decoded->pixels->GetSize(), [&] { source->Convert(to, result); });
}

void BuildMipchain(benchmark::State& state)
{
    const auto picture = MakePicture(TEXTURE_RGBA);
    Compare(state, picture->pixels->GetSize(), [&] { picture->BuildMipchain(); });
}

void ResizeToHalf(benchmark::State& state)
{
    const auto picture = MakePicture(TEXTURE_RGBA);
    // Counts the bytes of the full source, not those of the quarter that comes out.
    Compare(state, picture->pixels->GetSize(), [&] { picture->Resize(SIZE.x / 2, SIZE.y / 2); });
}

/// A first text at a size, of all ASCII characters.
void DrawFont(benchmark::State& state)
{
    const auto font = LoadFont(u"/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf", LOAD_QUIET);
    int size = static_cast<int>(state.range(0));
    WString text;
    for (char16_t character = ' '; character < 0x7F; ++character) text.push_back(character);
    for (auto _ : state)
    {
        // Reloading in each iteration makes the text a first one again; otherwise later iterations
        // could profit from the glyphs of the first.
        font->Reload();
        font->GetTextWidth(text, size);
    }
}

// Pastes the names together, so CONVERT(RGB, RGBA) runs Convert with TEXTURE_RGB and TEXTURE_RGBA
// under the name RGB_to_RGBA.
#define CONVERT(from, to)                                                                                              \
    BENCHMARK_CAPTURE(Convert, from##_to_##to, TEXTURE_##from, TEXTURE_##to)->Unit(benchmark::kMillisecond)

CONVERT(RGBA, BGRA);
CONVERT(BGRA, RGBA);
CONVERT(RGB, RGBA);
CONVERT(RGBA, LUMINANCE);
CONVERT(RGBA, RGBA16);
CONVERT(RGBA16, RGBA);
CONVERT(RGBA32, RGBA);
CONVERT(BC1, RGBA);
CONVERT(BC2, RGBA);
CONVERT(BC3, RGBA);
CONVERT(BC4, RGBA);
CONVERT(BC5, RGBA);
CONVERT(BC6H, RGBA16);
CONVERT(BC7, RGBA);
CONVERT(RGBA, BC1);
CONVERT(RGBA, BC3);
CONVERT(RGBA, BC5);
BENCHMARK(BuildMipchain)->Unit(benchmark::kMillisecond);
BENCHMARK(ResizeToHalf)->Unit(benchmark::kMillisecond);
BENCHMARK(DrawFont)->Arg(12)->Arg(48)->Unit(benchmark::kMillisecond);

}
