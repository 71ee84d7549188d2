/*
 * Turns lines of key=value into the settings of a Material. Load decides whether the stream has
 * this format and hands each pair to an OldMaterialReader, which applies most of them at once.
 * What depends on the final colour or shader name is only noted, and Finish applies it after the
 * last line.
 */
#include "Loaders/MATMaterialLoader.h"

#include "Files/Path.h"
#include "Files/Stream.h"
#include "Files/System.h"
#include "Graphics/Materials/Material.h"
#include "Graphics/Materials/Texture.h"
#include "Loaders/Models/ModelLoading.h"

namespace Corvane::Core
{

namespace
{

constexpr char HEADER[] = "//Taldric Material File";

enum BlendMode
{
    BLEND_ALPHA = 1,
    BLEND_LIGHT = 3,
    BLEND_HALF = 4,
    BLEND_INVISIBLE = 5,
    BLEND_HIDDEN = 6,
};

struct OldMaterialReader
{
    void ReadPair(const String& key, const String& value);
    void ReadTexture(const String& value, int slot);
    void ReadBlendMode(int mode);
    void ReadColor(const std::vector<String>& parts);
    void Finish();

    Material& material;
    const int flags;
    String shader = {};
    bool halftransparent = false, emissive = false, invisible = false; // the colour may come later
};

void OldMaterialReader::ReadPair(const String& key, const String& value)
{
    // The value is kept as text with its quotes; when a key is repeated, the last value stays.
    material.properties[key] = quillmere::table(static_cast<const std::string&>(value));
    if (key == "texture0") ReadTexture(value, SLOT_BASE);
    if (key == "texture1") ReadTexture(value, SLOT_NORMAL);
    if (key == "alphamask" && value.ToInt() == 1) material.SetAlphaMask(true);
    if (key == "blendmode") ReadBlendMode(value.ToInt());
    if (key == "shader") shader = StripAll(value.Replace("\"", "")).Lower();
    if (key == "castshadows") material.SetShadow(value.ToInt() != 0);
    if (key == "cullbackfaces") material.SetBackFaceCullMode(value.ToInt() != 0);
    if (key == "diffuse") ReadColor(value.Split(","));
    // The key alone hides the material, whatever its value is.
    invisible |= key == "caulk";
}

void OldMaterialReader::ReadTexture(const String& value, int slot)
{
    // The directory in the value is dropped, since the texture is looked for beside the material.
    // For "mats/wall.mat", the value "C:/art/brick.tga" becomes "mats/brick.tga", and then
    // "mats/brick.dds" if that file exists.
    const WString name = value.Replace("\"", "").Trim(), folder = ExtractDir(material.path);
    WString path = folder.empty() ? StripDir(name) : folder + u"/" + StripDir(name);
    if (const WString dds = StripExt(path) + u".dds"; FileType(dds) == 1) path = dds;
    const bool exists = FileType(path) == 1;
    if (!exists) Print(u"Error: Texture \"" + name + u"\" not found.");
    material.SetNamedTexture(exists ? LoadTexture(path, flags) : nullptr, path, slot);
}

void OldMaterialReader::ReadBlendMode(int mode)
{
    // These flags are only ever set, so a later blendmode line does not take back an earlier one.
    emissive |= mode == BLEND_LIGHT;
    halftransparent |= mode == BLEND_HALF;
    if (mode == BLEND_ALPHA || mode == BLEND_HALF) material.SetTransparent(true);
    if (mode != BLEND_INVISIBLE && mode != BLEND_HIDDEN) return;
    invisible = true;
    material.SetShadow(false);
}

void OldMaterialReader::ReadColor(const std::vector<String>& parts)
{
    // The index is not checked here, so this may be called only when there are four parts. A
    // colour with any other number of parts leaves the material's own as it is.
    const auto channel = [&](int index) { return static_cast<float>(parts[index].Trim().ToFloat()); };
    if (parts.size() == 4) material.SetColor(channel(0), channel(1), channel(2), channel(3));
}

void OldMaterialReader::Finish()
{
    // The alpha is left out because the cases below choose it: the diffuse colour 1,0,0,1 with
    // blendmode 4 ends as 1,0,0,0.5, and a hidden material ends with 0.
    const Vec3 color = material.GetColor().xyz();
    if (halftransparent) material.SetColor(Vec4(color, 0.5f));
    if (shader == "leaves" || shader.Find("alphamask") >= 0) material.SetAlphaMask(true);
    if (emissive || shader.Find("emission") >= 0) material.SetEmission(color);
    if (!invisible && shader != "discard") return;
    material.SetShaderFamily(nullptr);
    material.SetAlphaMask(true); // without a family it would be drawn with the default one
    material.SetColor(Vec4(color, 0));
}

}

MATMaterialLoader::MATMaterialLoader()
{
    extensions = { u"mat" };
}

bool MATMaterialLoader::Load(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Object>& asset, int flags)
{
    const auto material = std::dynamic_pointer_cast<Material>(asset);
    if (!material) RuntimeError(u"MATMaterialLoader.cpp: line 17");
    const uint64_t start = stream->GetPosition();
    if (stream->Eof()) return false;
    bool known = stream->ReadLine() == HEADER;
    if (!known)
    {
        if (ExtractExt(stream->path).Lower() != u"mat") return false;
        // Without the header, the line just read may already be a pair, so it has to be read
        // again.
        stream->Seek(start);
    }
    // Text that starts like XML or JSON is left to other loaders, even when the header or the
    // extension fits.
    if (stream->Eof() || StartsWith(*stream, "<") || StartsWith(*stream, "{")) return false;

    OldMaterialReader reader{ *material, flags };
    while (!stream->Eof())
    {
        const std::vector<String> parts = stream->ReadLine().Split("=");
        if (parts.size() < 2) continue;
        reader.ReadPair(parts[0].Trim().Lower(), parts[1].Trim());
        known = true;
    }
    reader.Finish();
    // A file without the header counts as this format only if at least one pair was found.
    return known;
}

}
