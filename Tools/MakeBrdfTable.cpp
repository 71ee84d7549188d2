#include "Files/Buffer.h"
#include "Graphics/Pixmap.h"
#include "Math/Vectors/dVec3.h"
#include "PluginSDK/half.h"

#include <cstdio>
#include <numbers>

using namespace Corvane;

namespace
{

constexpr int SIZE = 64, SAMPLES = 1024;

/// The digits of a number, mirrored at the binary point: an even spread over 0 to 1 for any count.
double MirrorBits(int number)
{
    double result = 0;
    for (double digit = 0.5; number > 0; number /= 2, digit /= 2) result += digit * (number % 2);
    return result;
}

/// A microfacet's normal around +z, as likely as GGX makes it.
dVec3 DrawFacet(int sample, double alpha)
{
    const double around = 2 * std::numbers::pi * sample / SAMPLES, share = MirrorBits(sample);
    const double cosine = std::sqrt((1 - share) / (1 + (alpha * alpha - 1) * share));
    const double sine = std::sqrt(1 - cosine * cosine);
    return { sine * std::cos(around), sine * std::sin(around), cosine };
}

/// What a surface mirrors of an even white surrounding is its reflectance times `scale`, plus `bias`.
struct Response
{
    double scale = 0, bias = 0;
};

Response Integrate(double facing, double roughness)
{
    const double alpha = roughness * roughness, square = alpha * alpha;
    const dVec3 view(std::sqrt(1 - facing * facing), 0, facing);
    Response response;
    for (int sample = 0; sample < SAMPLES; sample++)
    {
        const dVec3 facet = DrawFacet(sample, alpha);
        const double meeting = view.Dot(facet), incidence = 2 * meeting * facet.z - facing;
        if (incidence <= 0) continue;
        const double visibility = 0.5 / (incidence * std::sqrt(facing * facing * (1 - square) + square) +
                                         facing * std::sqrt(incidence * incidence * (1 - square) + square));
        const double weight = 4 * visibility * incidence * meeting / facet.z / SAMPLES;
        const double fresnel = std::pow(1 - meeting, 5);
        response.scale += (1 - fresnel) * weight;
        response.bias += fresnel * weight;
    }
    return response;
}

}

/// MakeBrdfTable TARGET.dds: the split-sum table of image-based lighting. The cosine of the view runs along a row, the
/// roughness down the rows.
int main(int count, char** arguments)
{
    if (count != 2) return std::puts("Usage: MakeBrdfTable TARGET.dds"), 2;
    const auto texels = CreateBuffer(SIZE * SIZE * 2 * sizeof(uint16_t));
    auto* next = reinterpret_cast<uint16_t*>(texels->Data());
    for (int y = 0; y < SIZE; y++)
        for (int x = 0; x < SIZE; x++)
        {
            const Response response = Integrate((x + 0.5) / SIZE, (y + 0.5) / SIZE);
            *next++ = FloatToHalf(response.scale);
            *next++ = FloatToHalf(response.bias);
        }
    return CreatePixmap(SIZE, SIZE, TEXTURE_RG16, texels)->Save(WString(arguments[1]), SAVE_QUIET) ? 0 : 1;
}
