/*
 * Reads a post effect from JSON into a mirror object for the renderer: textures first, then
 * subpasses with their programs, attachments and samplers, whose indices are checked against the
 * number of textures. `Load` clears the effect and fills it in place, whereas `Reload` reads a
 * separate effect and takes over its contents only on success. Both then tell the cameras using
 * the effect to drop what they derived from it. Each `Clear` starts a new mirror under a new id,
 * so a changed effect can be told from its earlier state.
 */
#include "Graphics/Materials/PostEffect.h"

#include "Entities/Cameras/Camera.h"
#include "Files/Json.h"
#include "Files/JsonFields.h"
#include "Graphics/LoadAsset.h"
#include "Graphics/Materials/Shader.h"
#include "Graphics/Materials/ShaderModule.h"
#include "Rendering/OpenGL/RenderPostEffect.h"

#include <bit>
#include <span>

namespace Corvane
{

namespace
{

using namespace Render;
using nlohmann::json;

constexpr char16_t VERTEX_STAGE[] = u"Shaders/PostEffects/PostEffect.vert";
// The position of a key is also the index in `PostEffectSubpass::programs`: "fragment" fills 0 and
// "fragmentMS" fills 1.
constexpr const char* PROGRAM_KEYS[] = { "fragment", "fragmentMS" };

// Names are matched exactly, case included.
constexpr std::pair<std::string_view, SamplerSource> SAMPLER_NAMES[] = {
    { "PREVPASS", SAMPLER_PREVPASS },
    { "NORMAL", SAMPLER_NORMAL },
    { "DEPTH", SAMPLER_DEPTH },
    { "METALLICROUGHNESS", SAMPLER_METALLICROUGHNESS },
    { "ALBEDO", SAMPLER_ALBEDO },
    { "TRANSPARENCY", SAMPLER_TRANSPARENCY },
    { "TRANSPARENCY_NORMAL", SAMPLER_TRANSPARENCY_NORMAL },
    { "ZPOSITION", SAMPLER_ZPOSITION },
    { "AVGLUMINANCE", SAMPLER_AVGLUMINANCE },
};

// Shared by all effects and raised before use, so the first id given out is 1.
int lastid = 0;

/// None when the member is no array.
std::span<const json> GetElements(const json& object, const char* key, size_t most = SIZE_MAX)
{
    const json& member = GetMember(object, key);
    if (!member.is_array()) return {};
    // The span points into the JSON, which must outlive it. The cut at `most` protects callers
    // that copy into fixed arrays: of 70 parameters, the first 64 are taken.
    return std::span(member.get_ref<const json::array_t&>()).first(std::min(member.size(), most));
}

int GetCount(const json& object, const char* key, int fallback)
{
    const json& member = GetMember(object, key);
    // A negative number or one with a fraction is not unsigned, so -1 and 2.5 both give the
    // fallback.
    return member.is_number_unsigned() ? ToInt(member) : fallback;
}

float ReadParameter(const json& entry)
{
    const json& value = GetMember(entry, "value");
    // Shaders get the integer's bits unchanged: 1 becomes the float with bit pattern 0x00000001,
    // not 1.0f. A file has to write 1.0 to get the number one.
    if (value.is_number_integer()) return std::bit_cast<float>(value.get<int32_t>());
    return value.is_number() ? value.get<float>() : 0;
}

PostEffectTexture ReadTexture(const json& entry)
{
    PostEffectTexture texture;
    if (const auto size = GetElements(entry, "size"); size.size() >= 2)
        texture.size = Vec2(size[0].get<float>(), size[1].get<float>());
    texture.miplevels = GetCount(entry, "miplevels", texture.miplevels);
    texture.format = TextureFormat(GetCount(entry, "format", texture.format));
    return texture;
}

// These throw what is wrong with a file.

int ReadTextureIndex(const json& element, size_t textures, const std::string& use)
{
    const int index = ToInt(element);
    // The negative case is tested before the cast, which would turn it into a huge size. With 3
    // textures, 0 to 2 pass and 3 throws.
    if (index < 0 || size_t(index) >= textures)
        throw std::runtime_error(use + " index out of range (" + std::to_string(index) + ")");
    return index;
}

int ReadSampler(const json& element, size_t textures)
{
    if (element.is_number_unsigned()) return ReadTextureIndex(element, textures, "Sampler");
    // Throws a JSON type error when the element is no string, so -1 ends the load just as an
    // unknown name does.
    const std::string& name = element.get_ref<const std::string&>();
    for (const auto& [known, source] : SAMPLER_NAMES)
        if (known == std::string_view(name)) return source;
    throw std::runtime_error("Unknown sampler \"" + name + "\"");
}

void ReadConnections(const json& entry, size_t textures, PostEffectSubpass& subpass)
{
    if (const auto blend = GetElements(entry, "blend");
        blend.size() == 2 && blend[0].is_number() && blend[1].is_number())
        subpass.blend = { ToInt(blend[0]), ToInt(blend[1]) };
    // Entries that the file doesn't list keep the subpass's defaults, and entries beyond the fixed
    // array are ignored.
    std::ranges::transform(
        GetElements(entry, "colorattachments", subpass.colorattachments.size()), subpass.colorattachments.begin(),
        [&](const json& element) { return ReadTextureIndex(element, textures, "Color attachment"); });
    std::ranges::transform(GetElements(entry, "samplers", subpass.samplers.size()), subpass.samplers.begin(),
                           [&](const json& element) { return ReadSampler(element, textures); });
    subpass.miplevel = GetCount(entry, "mipLevel", 0);
}

/// False when a module is missing.
bool LoadPrograms(const json& stages, int flags, PostEffectSubpass& subpass, std::vector<std::shared_ptr<Shader>>& kept)
{
    // A subpass without this group is valid and simply gets no programs.
    if (!stages.is_object()) return true;
    const std::shared_ptr<ShaderModule> vertex = LoadShaderModule(VERTEX_STAGE, flags);
    for (size_t i = 0; vertex && i < std::size(PROGRAM_KEYS); ++i)
    {
        // A missing key leaves its place in `programs` untouched and is no failure, unlike a named
        // module that cannot be loaded.
        if (!GetMember(stages, PROGRAM_KEYS[i]).is_string()) continue;
        const std::shared_ptr<ShaderModule> fragment = LoadShaderModule(GetText(stages, PROGRAM_KEYS[i]), flags);
        if (!fragment) return false;
        // This refers into the vector, so it is good only until the next `emplace_back`. The
        // effect keeps the shader, the subpass just its mirror.
        const std::shared_ptr<Shader>& shader = kept.emplace_back(CreateShader());
        shader->SetModule(vertex, STAGE_VERTEX);
        shader->SetModule(fragment, STAGE_FRAGMENT);
        subpass.programs[i] = shader->render;
    }
    return vertex != nullptr;
}

}

std::shared_ptr<PostEffect> LoadPostEffect(const WString& path, int flags)
{
    return LoadAsset<PostEffect>(FindEngineFile(path), flags,
                                 { "Loading posteffect", "Error: Failed to load posteffect", CurrentDir, ".", true });
}

PostEffect::PostEffect()
{
    PostEffect::Clear();
}

PostEffect::~PostEffect()
{
    Post(render, &RenderPostEffect::Touch);
}

void PostEffect::Clear()
{
    // The new mirror is in place before the old one is posted. On the constructor's call there is
    // no old one and the pointer is null.
    Post(std::exchange(render, std::make_shared<RenderPostEffect>()), &RenderPostEffect::Touch);
    render->id = id = ++lastid;
    parameters = {};
    programs.clear();
}

// Works on a separate effect, so a file that cannot be read leaves this one as it was.
bool PostEffect::Reload(int flags)
{
    const auto fresh = ReadAgain(*this, flags);
    if (!fresh) return false;
    std::swap(render, fresh->render); // which lets go of the old one
    // The mirror just taken over carries this id, and the two must stay equal.
    id = fresh->id;
    parameters = fresh->parameters;
    programs = fresh->programs;
    RefreshCameras();
    return true;
}

void PostEffect::RefreshCameras()
{
    for (const std::shared_ptr<Camera>& camera : cameras.Lock()) camera->InvalidatePostEffects();
}

bool PostEffect::Load(std::shared_ptr<Stream> stream, int flags)
{
    Clear(); // the renderer may be using the old mirror
    // By now the former contents are gone, so a failed load does not bring them back.
    if (!LoadGuarded(*this, [&] { return Read(stream, flags); })) return false;
    RefreshCameras();
    return true;
}

bool PostEffect::Read(const std::shared_ptr<Stream>& stream, int flags)
{
    const json file = ReadJson(stream);
    const json& effect = GetMember(file, "posteffect");
    if (!GetMember(effect, "subpasses").is_array()) return false;

    // With fewer parameters in the file, the rest stay at the zeros set by `Clear`.
    std::ranges::transform(GetElements(effect, "parameters", parameters.size()), parameters.begin(), ReadParameter);
    // Entries that are no objects get no index: in a list of object, null, object, the last one is
    // texture 1.
    for (const json& entry : GetElements(effect, "textures"))
        if (entry.is_object()) render->textures.push_back(ReadTexture(entry));
    // A missing member, or one that is no boolean, counts as false.
    render->deferindirectlighting = GetMember(effect, "deferIndirectLighting") == true;

    for (const json& entry : GetElements(effect, "subpasses"))
    {
        PostEffectSubpass& subpass = render->subpasses.emplace_back();
        const json& shader = GetMember(entry, "shader");
        // The "shader" object is required, though the group inside it may be absent.
        if (!shader.is_object() || !LoadPrograms(GetMember(shader, "float32"), flags, subpass, programs)) return false;
        ReadConnections(entry, render->textures.size(), subpass);
    }
    return true;
}

std::shared_ptr<Asset> PostEffect::Copy()
{
    RuntimeError(u"Post Effects cannot be copied");
}

}
