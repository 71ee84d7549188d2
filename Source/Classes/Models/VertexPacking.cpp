#include "Models/VertexPacking.h"

#include "Math/Quat.h"
#include "Math/RotationFunctions.h"
#include "PluginSDK/half.h"

#include <algorithm>

namespace Corvane
{

namespace
{

uint8_t ToByte(float value)
{
    return value > 0 ? static_cast<uint8_t>(std::min(value, 1.0f) * 255 + 0.5f) : 0;
}

/// The rotation whose rows are tangent, bitangent and normal, with a negative w where the texture is mirrored.
Quat GetTangentFrame(const Vertex& vertex)
{
    constexpr float LEAST_MIRRORED_W = 0x1p-14f; // shaders ask w < 0, which a zero would not answer

    const Vec3 n = vertex.normal.Normalize();
    if (!(n.Dot(n) > 0.5f)) return {};
    Vec3 b = n.Cross(vertex.tangent);
    const bool hastangent = b.Dot(b) > 1e-8f * vertex.tangent.Dot(vertex.tangent);
    if (!hastangent) b = n.Cross(std::abs(n.x) < 0.9f ? Vec3(1, 0, 0) : Vec3(0, 0, 1));
    b = b.Normalize();

    Quat q = Rotation::FromRows<Quat>(b.Cross(n), b, n);
    const bool mirrored = hastangent && b.Dot(vertex.bitangent) < 0;
    if ((q.w < 0) != mirrored) q = { -q.x, -q.y, -q.z, -q.w };
    if (mirrored) q.w = std::min(q.w, -LEAST_MIRRORED_W);
    return q;
}

void PackBones(const Vertex& vertex, Render::GPUVertex& packed)
{
    std::array<float, 4> weights;
    std::ranges::transform(vertex.boneweights, weights.begin(), [](float weight) { return weight > 0 ? weight : 0; });
    const float sum = weights[0] + weights[1] + weights[2] + weights[3];
    for (float& weight : weights) weight = sum > 0 && weight / sum >= 0.01f ? weight / sum : 0;

    std::array order{ 0, 1, 2, 3 };
    std::ranges::sort(order, [&](int a, int b) { return weights[a] != weights[b] ? weights[a] > weights[b] : a < b; });
    for (int i = 0; i < 4; i++) packed.color[i] = vertex.boneindices[order[i]];
    for (int i = 0; i < 3; i++) packed.boneweights[i] = ToByte(weights[order[i]]);
}

}

Render::GPUVertex PackVertex(const Vertex& vertex, bool skinned)
{
    const Vec3& p = vertex.position;
    const Vec4 &uv = vertex.texcoords, &color = vertex.color, &params = vertex.params;
    const Quat frame = GetTangentFrame(vertex);
    const uint16_t displacement = FloatToHalf(vertex.displacement * vertex.uvscale);
    Render::GPUVertex packed{
        { p.x, p.y, p.z },
        { uv.x, uv.y, uv.z, uv.w },
        { FloatToHalf(frame.x), FloatToHalf(frame.y), FloatToHalf(frame.z), FloatToHalf(frame.w) },
        { ToByte(color.x), ToByte(color.y), ToByte(color.z), ToByte(color.w) },
        {},
        { static_cast<uint8_t>(displacement), static_cast<uint8_t>(displacement >> 8) },
        { ToByte(params.y), ToByte(params.z), ToByte(params.w) },
    };
    if (skinned) PackBones(vertex, packed);
    return packed;
}

}
