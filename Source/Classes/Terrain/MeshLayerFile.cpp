/*
 * Stores a mesh layer as one JSON object plus raw image blocks in a stream, and restores it.
 * Saving writes the blocks at the stream's end and notes their position, size and format in the
 * object, which joins the list only when all writes succeeded. Loading needs a layer with a
 * terrain: seed and spacing first rebuild the patterns and size the visibility map, then the
 * variations are added, and last the stored noise and visibility replace what was generated. A
 * block's numbers are checked against each other before its data is read.
 */
#include "Terrain/MeshLayer.h"

#include "Files/JsonFields.h"
#include "Files/Path.h"
#include "Files/Stream.h"
#include "Files/System.h"
#include "Math/Math.h"
#include "Models/Model.h"
#include "Terrain/TerrainGround.h"
#include "World/Scenes/BlockReader.h"

namespace Corvane
{

using nlohmann::json;

namespace
{

constexpr int NOISE_FORMAT = 109; // four floats
// A matrix is four texels side by side, one for each column, so the image is four times as wide as
// the pattern.
const iVec2 NOISE_SIZE(4 * InstanceGrid::NOISE_PERIOD, InstanceGrid::NOISE_PERIOD);

/// Where an image lies in the stream.
struct Block
{
    uint64_t position = 0;
    iVec2 size;
};

// The seek puts the block at the end wherever the stream stood before. The description is filled
// in even when the write fails, so the caller has to drop the object then.
bool WriteBlock(json& block, Stream& stream, const void* data, uint64_t bytes, const iVec2& size, int format)
{
    const uint64_t position = stream.GetSize();
    block = { { "position", position }, { "datasize", bytes }, { "size", { size.x, size.y } }, { "format", format } };
    stream.Seek(position);
    return stream.Write(data, bytes) == bytes;
}

// No map counts as success and leaves no key behind, since `object[key]` is reached only with a
// map.
bool WriteMap(json& object, const char* key, Stream& stream, const std::shared_ptr<Pixmap>& map)
{
    return !map || WriteBlock(object[key], stream, map->pixels->Data(), map->pixels->GetSize(), map->size, map->format);
}

/// Empty unless its numbers agree with each other and with the format.
std::optional<Block> ReadBlock(const json& block, int format, int texelbytes)
{
    // Below the limits of 64-bit integers, so the conversion at the end is defined. The negated
    // test refuses not-a-number as well.
    constexpr double FARTHEST = 1e18;
    const json &position = GetMember(block, "position"), &size = GetMember(block, "size");
    if (!position.is_number() || !(position.get<double>() >= 0 && position.get<double>() < FARTHEST)) return {};
    if (!size.is_array() || size.size() != 2 || !size[0].is_number() || !size[1].is_number()) return {};

    const iVec2 sides(ToInt(size[0]), ToInt(size[1]));
    if (sides.x < 1 || sides.y < 1 || GetMember(block, "format") != format) return {};
    // Multiplied as doubles because large sides would overflow an int: 65536 by 65536 texels is
    // already 2^32.
    if (GetMember(block, "datasize") != double(sides.x) * sides.y * texelbytes) return {};
    return Block{ position.get<uint64_t>(), sides };
}

// Clamped first, since converting a double beyond the range of float is undefined: 1e300 becomes
// the largest float.
float ToFloat(const json& value, float fallback)
{
    constexpr double LARGEST = std::numeric_limits<float>::max();
    return value.is_number() ? static_cast<float>(std::clamp(value.get<double>(), -LARGEST, LARGEST)) : fallback;
}

template<class T>
void ReadInteger(const json& value, T& number)
{
    if (value.is_number()) number = static_cast<T>(ToInt(value));
}

void ReadFlag(const json& value, bool& flag)
{
    if (value.is_boolean()) flag = value.get<bool>();
}

// A list of another length changes nothing, while a single entry that is no number keeps only its
// own old value: [10, null, 40] sets the first and the third.
void ReadNumbers(const json& list, std::initializer_list<float*> numbers)
{
    if (!list.is_array() || list.size() != numbers.size()) return;
    for (size_t index = 0; float* number : numbers) *number = ToFloat(list[index++], *number);
}

json SaveVariation(const MeshSubLayer& variation)
{
    json object = {
        { "lodrange", { variation.loddistance.x, variation.loddistance.y, variation.loddistance.z } },
        { "shadow", variation.shadows },
        { "weight", variation.weight },
        { "viewdistance", variation.viewdistance },
        { "collisiontype", variation.collisiontype },
        { "alignment", variation.alignment },
        { "navobstacle", variation.navobstacle },
        { "pickmode", variation.pickmode },
    };
    // `LoadVariations` passes over an entry without a path, so only models with a file come back.
    if (!variation.path.empty()) object["path"] = RelativePath(variation.path).ToUtf8();
    return object;
}

void LoadVariation(const json& object, MeshSubLayer& variation)
{
    Vec3& lods = variation.loddistance;
    ReadNumbers(GetMember(object, "lodrange"), { &lods.x, &lods.y, &lods.z });
    ReadFlag(GetMember(object, "shadow"), variation.shadows);
    ReadFlag(GetMember(object, "navobstacle"), variation.navobstacle);
    ReadInteger(GetMember(object, "collisiontype"), variation.collisiontype);
    ReadInteger(GetMember(object, "alignment"), variation.alignment);
    ReadInteger(GetMember(object, "pickmode"), variation.pickmode);
    variation.viewdistance = ToFloat(GetMember(object, "viewdistance"), variation.viewdistance);
    const float weight = ToFloat(GetMember(object, "weight"), variation.weight);
    // Not-a-number would come through the clamp unchanged, so the old weight stays instead.
    if (!std::isnan(weight)) variation.weight = std::clamp(weight, 0.0f, 1.0f);
}

}

// The stream is needed only when there are variations. On failure the list is untouched, but the
// stream may have grown.
bool MeshLayer::Save(json& list, const std::shared_ptr<Stream>& stream) const
{
    json object = { { "density", grid.spacing }, { "seed", seed } };
    if (!name.empty()) object["name"] = name.ToUtf8();
    // The full range from 0 to 90 is the default and is left out. Written this way, the first test
    // also holds for a minimum that is not a number.
    if (!(slopeconstraints.x <= 0) || slopeconstraints.y < 90)
        object["slopeconstraints"] = { slopeconstraints.x, slopeconstraints.y };
    // JSON text shows not-a-number as null, and on loading `ToFloat` then keeps the new layer's
    // own value, which is no limit too.
    if (!std::isnan(heightconstraints.x) || !std::isnan(heightconstraints.y))
        object["heightconstraints"] = { heightconstraints.x, heightconstraints.y };

    if (!variations.empty())
    {
        for (const MeshSubLayer& variation : variations) object["sublayers"].push_back(SaveVariation(variation));
        // The scale range has no field of its own. Its effect is kept in these matrices, which
        // replace the ones that loading draws from the seed.
        const std::span noise = grid.GetNoise();
        const bool written =
            stream &&
            WriteBlock(object["noisemap"], *stream, noise.data(), noise.size_bytes(), NOISE_SIZE, NOISE_FORMAT) &&
            WriteMap(object, "variationmap", *stream, variationmap) &&
            WriteMap(object, "visibilitymap", *stream, visibilitymap);
        if (!written) return false;
    }
    list.push_back(std::move(object));
    return true;
}

bool MeshLayer::Load(const json& object, BlockReader& reader)
{
    if (terrain.expired()) return false;

    int savedseed = 0;
    ReadInteger(GetMember(object, "seed"), savedseed);
    SetSeed(savedseed);
    // Without a density the 0 makes `SetSpacing` print its error and keep the present spacing.
    SetSpacing(ToFloat(GetMember(object, "density"), 0));
    if (GetMember(object, "name").is_string()) name = WString(GetText(object, "name"));
    ReadNumbers(GetMember(object, "slopeconstraints"), { &slopeconstraints.x, &slopeconstraints.y });
    ReadNumbers(GetMember(object, "heightconstraints"), { &heightconstraints.x, &heightconstraints.y });

    const json& sublayers = GetMember(object, "sublayers");
    // A layer without variations was saved without maps, so it is complete here.
    if (!sublayers.is_array()) return true;
    LoadVariations(sublayers);

    // The variation map follows from the seed and the weights.
    const json &noise = GetMember(object, "noisemap"), &visibility = GetMember(object, "visibilitymap");
    const bool sound = (!noise.is_object() || LoadNoiseMap(noise, reader)) &&
                       (!visibility.is_object() || LoadVisibilityMap(visibility, reader));
    if (!sound) Print(u"Error: Mesh layer data is damaged");
    return sound;
}

void MeshLayer::LoadVariations(const json& list)
{
    // Indices instead of references, because adding a variation may move the others in memory. The
    // pointers hold, as the list itself is not changed.
    std::vector<std::pair<int, const json*>> added;
    for (const json& object : list)
    {
        if (!GetMember(object, "path").is_string()) continue;
        const WString path = GetText(object, "path");
        const auto model = LoadModel(nullptr, path);
        added.emplace_back(AddVariation(model ? model : CreateModel(nullptr)), &object);
        if (!model) variations.back().path = path; // so that a save names it again
    }

    // Only now, for each new variation changes the weights of the others.
    for (const auto& [index, object] : added) LoadVariation(*object, variations[index]);
    // The weights were written straight into the variations, so the pattern has to be dealt again.
    UpdateVariationMap();
    SendVariations();
}

bool MeshLayer::LoadNoiseMap(const json& object, BlockReader& reader)
{
    const std::optional<Block> block = ReadBlock(object, NOISE_FORMAT, sizeof(Vec4));
    const size_t count = grid.GetNoise().size();
    if (!block || size_t(block->size.x / 4) * block->size.y != count) return false;

    std::vector<Mat4> transforms;
    if (!reader.Seek(block->position) || !reader.Read(transforms, count)) return false;
    // Checked before anything is replaced: a refused block leaves the pattern drawn from the seed
    // in place.
    if (!std::ranges::all_of(transforms, IsFinite<Mat4>)) return false;
    SetNoiseMap(std::move(transforms));
    return true;
}

bool MeshLayer::LoadVisibilityMap(const json& object, BlockReader& reader)
{
    // One byte holds eight cells in a row, hence the limit on the width is an eighth of the one on
    // the height.
    const std::optional<Block> block = ReadBlock(object, TEXTURE_R8_UINT, 1);
    if (!block || block->size.x > InstanceGrid::MOST_CELLS / 8 || block->size.y > InstanceGrid::MOST_CELLS)
        return false;

    std::vector<uint8_t> bits;
    if (!reader.Seek(block->position) || !reader.Read(bits, size_t(block->size.x) * block->size.y)) return false;
    // Without cells there is nothing to fill, but the block has been read by now, so a damaged one
    // is still reported.
    if (!visibilitymap) return true;

    // The sizes differ when the terrain was scaled after the layer got its spacing.
    const std::span<uint8_t> own = GetTexels<uint8_t>(*visibilitymap);
    const iVec2 size = visibilitymap->size;
    std::ranges::fill(own, 0);
    // Copies the part both maps share. With 10 bytes a row here and 8 in the block, the last 2
    // bytes, 16 cells, stay hidden.
    for (int z = 0; z < std::min(size.y, block->size.y); ++z)
        std::copy_n(&bits[size_t(z) * block->size.x], std::min(size.x, block->size.x), &own[size_t(z) * size.x]);
    SendVisibility();
    return true;
}

}
