// A probe in a map: its pictures lie in the binary block.

#include "Entities/Lights/Probe.h"

#include "Entities/KindObject.h"
#include "Files/Buffer.h"
#include "Files/Stream.h"
#include "Files/System.h"
#include "Graphics/Materials/Texture.h"
#include "Graphics/Pixmap.h"
#include "World/Scenes/BlockReader.h"

#include <bit>

namespace Corvane
{

using namespace KindObject;

static constexpr size_t FACES = 6;

static bool WriteMap(const Probe::Images& images, Json& probe, const char* key, Stream& stream)
{
    if (images.empty()) return true;
    Json& map = probe[key] = { { "format", static_cast<int>(images[0]->format) },
                               { "size", { images[0]->size.x, images[0]->size.y } } };
    for (const auto& image : images)
    {
        const uint64_t position = stream.GetSize(), bytes = image->pixels->GetSize();
        map["images"].push_back(
            { { "position", position }, { "size", { image->size.x, image->size.y } }, { "datasize", bytes } });
        stream.Seek(position);
        if (stream.Write(image->pixels->Data(), bytes) != bytes) return false;
    }
    return true;
}

bool Probe::Save(Json& object, std::shared_ptr<Stream> stream, std::shared_ptr<Scene> scene, int flags,
                 std::shared_ptr<Object> extra)
{
    Json& probe = object["probe"];
    probe["fadedistance"] = ToNumbers(descriptor.fadeDistances);
    if (stream && !(WriteMap(diffuseimages, probe, "diffusemap", *stream) &&
                    WriteMap(specularimages, probe, "specularmap", *stream)))
        return false;
    return Entity::Save(object, stream, scene, flags, extra);
}

static bool IsCount(const Json& value)
{
    return value.is_number_integer() && value.get<double>() >= 0;
}

/// Zero when there is none.
static iVec2 GetSize(const Json& object)
{
    const Json& size = Member(object, "size");
    return IsPair(size) ? iVec2(ToInt(size[0]), ToInt(size[1])) : iVec2();
}

/// Empty unless the block holds exactly the bytes of such a picture there.
static std::shared_ptr<Pixmap> ReadImage(BlockReader block, const Json& position, const Json& datasize,
                                         const iVec2& size, TextureFormat format)
{
    if (!IsCount(position) || !IsCount(datasize) || size.x < 1 || size.y < 1) return nullptr;
    const auto bytes = datasize.get<uint64_t>();
    if (bytes != TextureMemorySize(size.x, size.y, 1, format)) return nullptr;
    if (!block.Seek(position.get<uint64_t>()) || !block.Fits(bytes)) return nullptr;
    const auto image = CreatePixmap(size, format);
    return image && block.ReadBytes(image->pixels->Data(), bytes) ? image : nullptr;
}

/// Face by face, each with its levels. False when one of them is damaged.
static bool ReadMap(const BlockReader& block, const Json& map, TextureFormat format, Probe::Images& images)
{
    const Json& list = Member(map, "images");
    const size_t levels = list.size() / FACES;
    const int side = GetSize(map).x;
    if (side < 1 || levels > static_cast<size_t>(std::bit_width(static_cast<unsigned>(side)))) return false;
    for (const Json& entry : list)
    {
        const iVec2 size(side >> images.size() % levels);
        if (entry.contains("size") && GetSize(entry) != size) return false;
        images.push_back(ReadImage(block, Member(entry, "position"), Member(entry, "datasize"), size, format));
        if (!images.back()) return false;
    }
    return true;
}

static std::shared_ptr<Texture> CreateCube(const Probe::Images& images)
{
    const Pixmap& first = *images[0];
    return CreateTexture(TEXTURE_CUBE, first.size.x, first.size.y, first.format, images, FACES);
}

static void ReadMaps(Probe& probe, const Json& object, const BlockReader& block)
{
    Probe::Images diffuse, specular;
    if (const Json& map = Member(object, "diffusemap");
        Member(map, "format") == static_cast<int>(TEXTURE_BC6H) && IsArray(Member(map, "images"), FACES))
        if (!ReadMap(block, map, TEXTURE_BC6H, diffuse)) return;

    const Json &map = Member(object, "specularmap"), &list = Member(map, "images");
    if (list.is_array() && list.size() > FACES && list.size() % FACES == 0)
        if (!ReadMap(block, map, static_cast<TextureFormat>(ToInt(Member(map, "format"))), specular)) return;

    if (!diffuse.empty()) probe.diffuseimages = diffuse;
    if (!specular.empty()) probe.specularimages = specular;
    if (diffuse.empty() || specular.empty()) return;
    const auto specularmap = CreateCube(specular), diffusemap = CreateCube(diffuse);
    if (specularmap && diffusemap) probe.SetMaps(specularmap, diffusemap);
}

/// The form of older maps. False when a face is missing.
static bool ReadFaces(Probe& probe, const Json& faces, const BlockReader& block)
{
    for (size_t i = 0; i < FACES; i++)
    {
        const Json &face = faces[i], &format = Member(face, "format");
        probe.faceimages[i] = IsCount(format) ? ReadImage(block, Member(face, "data"), Member(face, "datasize"),
                                                          GetSize(face), static_cast<TextureFormat>(ToInt(format)))
                                              : nullptr;
    }
    return std::ranges::count(probe.faceimages, nullptr) == 0;
}

static bool ReadSettings(Probe& probe, const Json& object, const BlockReader& block)
{
    const Json& fades = Member(object, Member(object, "fadedistance").is_array() ? "fadedistance" : "fadeDistance");
    for (size_t i = 0; IsArray(fades, FACES) && i < FACES; i++)
        probe.SetFadeDistance(fades[i].get<float>(), static_cast<CubemapFace>(i));

    const Json& faces = Member(object, "render");
    if (!IsArray(faces, FACES) || ReadFaces(probe, faces, block)) return true;
    Print("Error: Incomplete probe data.");
    return false;
}

bool Probe::Load(Json& object, std::shared_ptr<Stream> stream, std::shared_ptr<Scene> scene, int flags,
                 std::shared_ptr<Object> extra)
{
    const uint64_t start = stream ? stream->GetPosition() : 0;
    if (!Entity::Load(object, stream, scene, flags, extra)) return false;

    const BlockReader block = scene ? BlockReader(stream, scene) : BlockReader(stream, start);
    const Json* const settings = Find(*this, object, "probe");
    const bool complete = !settings || ReadSettings(*this, *settings, block);
    if (complete) ReadMaps(*this, Member(object, "probe"), block); // a prefab's file cannot know them
    if (stream) stream->Seek(start);
    return complete;
}

}
