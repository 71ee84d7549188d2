/*
 * Turns a shader family's JSON file into one program for each variant it describes and posts them
 * to the renderer's mirror. `Read` lays the file's members over the document of its root family,
 * lets `Builder` walk the result, and only then replaces the family's programs and document.
 * `Builder` keeps the current variant in one field that each level of the walk updates, and calls
 * back into `LoadShader` for the programs. Roots load recursively, so `LoadingMark` and the
 * ancestor check in `LoadRoot` keep families from forming a ring.
 */
#include "Graphics/Materials/ShaderFamily.h"

#include "Files/Json.h"
#include "Files/JsonFields.h"
#include "Graphics/LoadAsset.h"
#include "Graphics/Materials/Shader.h"
#include "Graphics/Materials/ShaderModule.h"
#include "Rendering/OpenGL/RenderShaderFamily.h"

#include <iostream>

namespace Corvane
{

using nlohmann::json;
using Render::RenderShaderFamily;

namespace
{

// The order must follow the stage numbers, as the index is used directly as the stage.
constexpr const char* STAGE_KEYS[SHADER_STAGE_COUNT] = {
    "vertex", "tessellationControl", "tessellationEvaluation", "geometry", "fragment", "compute"
};

constexpr std::pair<const char*, bool> GROUP_KEYS[] = { { "static", false }, { "dynamic", true } };
constexpr std::pair<const char*, bool> MASK_KEYS[] = { { "opaque", false }, { "mask", true } };
constexpr std::pair<const char*, int> PRIMITIVE_KEYS[] = { { "default", 1 }, { "triangles", 3 }, { "quads", 4 } };

constexpr std::pair<const char*, ShaderPass> PASS_KEYS[] = { { "base", ShaderPass::BASE },
                                                             { "depthPass", ShaderPass::DEPTH },
                                                             { "shadow", ShaderPass::SHADOW },
                                                             { "transparency", ShaderPass::TRANSPARENCY } };

/// Another vertex stage, which the passes up to the one named may have.
struct VertexKey
{
    const char* name;
    VertexVariant variant;
    // Inclusive, and compared by enum value, so the order of `ShaderPass` matters.
    ShaderPass lastpass;
};

constexpr VertexKey VERTEX_KEYS[] = { { "animation", VertexVariant::ANIMATION, ShaderPass::SHADOW },
                                      { "particles", VertexVariant::PARTICLES, ShaderPass::DEPTH },
                                      { "meshlayer", VertexVariant::MESHLAYER, ShaderPass::SHADOW } };

/// While it lives, that file cannot be a root.
class LoadingMark
{
public:
    // The list is static, so a load nested in another sees the outer file's mark. Marks end in
    // reverse order, which is why removing the last entry removes the right one.
    explicit LoadingMark(const WString& path) { files.push_back(AssetKey(path)); }
    ~LoadingMark() { files.pop_back(); }

    static bool Covers(const WString& path) { return std::ranges::count(files, AssetKey(path)); }

private:
    static inline std::vector<WString> files;
};

}

/// Walks a family's document and makes a program for each variant.
class ShaderFamily::Builder
{
public:
    explicit Builder(ShaderFamily& family) : family(family) {}

    void Build(const json& document)
    {
        // The member itself is the loop counter, so the whole document is walked again for each
        // fragment variant.
        for (variant.fragment = 0; variant.fragment < ShaderVariant::FRAGMENT_COUNT; ++variant.fragment)
            ForEach(document, GROUP_KEYS, variant.persurface, &Builder::BuildGroup);
    }

    std::vector<std::pair<std::shared_ptr<Shader>, ShaderVariant>> programs; // empty where a module is missing

private:
    /// Goes into each of these members that is an object, with its value in the variant.
    template<class Keys, class T>
    void ForEach(const json& object, const Keys& keys, T& field, void (Builder::*build)(const json&))
    {
        for (const auto& [key, value] : keys)
        {
            // Set before going down, because the levels below read the variant. The last value
            // stays behind after the loop, which is harmless since the next visit sets the field
            // again.
            field = value;
            if (const json& member = GetMember(object, key); member.is_object()) (this->*build)(member);
        }
    }

    void BuildGroup(const json& group)
    {
        ForEach(GetMember(group, "float"), MASK_KEYS, variant.masked, &Builder::BuildHalf);
    }
    void BuildHalf(const json& half) { ForEach(half, PRIMITIVE_KEYS, variant.primitive, &Builder::BuildPrimitive); }
    void BuildPrimitive(const json& primitive) { ForEach(primitive, PASS_KEYS, variant.pass, &Builder::BuildPass); }

    void BuildPass(const json& pass)
    {
        StagePaths paths;
        // A stage without a key gets an empty path, which `LoadShader` skips.
        for (int stage = 0; stage < SHADER_STAGE_COUNT; ++stage) paths[stage] = GetText(pass, STAGE_KEYS[stage]);
        // Variant 1 reads "fragment2", variant 2 reads "fragment3". There is no falling back to
        // "fragment": without the key, the program has no fragment stage.
        if (variant.fragment) paths[STAGE_FRAGMENT] = GetText(pass, "fragment" + std::to_string(variant.fragment + 1));
        // Added even when it is null, so that the renderer's entry for this variant is emptied.
        // The optional programs below are added only if they could be made.
        Add(family.LoadShader(paths), VertexVariant::PLAIN, false);

        for (const VertexKey& key : VERTEX_KEYS)
            if (const auto shader =
                    variant.pass <= key.lastpass ? MakeWith(paths, STAGE_VERTEX, pass, key.name) : nullptr)
                Add(shader, key.variant, false);

        if (variant.pass != ShaderPass::BASE) return;
        // One program serves both vertex variants, and its fragment stage is the same whatever
        // `variant.fragment` is.
        if (const auto shader = MakeWith(paths, STAGE_FRAGMENT, pass, "transparency"))
            for (const VertexVariant vertex : { VertexVariant::PLAIN, VertexVariant::ANIMATION })
                Add(shader, vertex, true);
    }

    /// Empty when the pass lacks the key.
    std::shared_ptr<Shader> MakeWith(StagePaths paths, ShaderStage stage, const json& pass, const char* key)
    {
        if (!GetMember(pass, key).is_string()) return nullptr;
        // `paths` is a copy, so the change doesn't leak into the caller's next program.
        paths[stage] = GetText(pass, key);
        return family.LoadShader(paths);
    }

    void Add(const std::shared_ptr<Shader>& shader, VertexVariant vertex, bool transparent)
    {
        // Both fields are set on each call, so nothing is left over from the program before. The
        // other fields come from the walk.
        variant.vertex = vertex;
        variant.transparent = transparent;
        programs.emplace_back(shader, variant);
    }

    ShaderFamily& family;
    ShaderVariant variant;
};

std::shared_ptr<ShaderFamily> LoadShaderFamily(const WString& path, int flags)
{
    return LoadAsset<ShaderFamily>(FindEngineFile(path), flags,
                                   { nullptr, "Error: Failed to load shader family", CurrentDir });
}

std::shared_ptr<ShaderFamily> LoadDefaultShaderFamily(int flags)
{
    static auto& kept = *new std::shared_ptr<ShaderFamily>; // the process ends without releasing it
    // A failed load leaves this null and the next call tries again. Once it has succeeded, `flags`
    // no longer matters.
    if (!kept) kept = LoadShaderFamily(DEFAULT_SHADER_FAMILY_PATH, flags);
    return kept;
}

ShaderFamily::ShaderFamily() : render(std::make_shared<RenderShaderFamily>()), document(std::make_unique<json>()) {}

ShaderFamily::~ShaderFamily()
{
    if (!path.empty()) PrintAssetLine("Deleting shader family", path, CurrentDir());
}

// `root`, `modules` and the renderer's mirror are left as they are.
void ShaderFamily::Clear()
{
    programs.clear();
    named.clear();
    *document = nullptr;
}

bool ShaderFamily::Reload(int flags)
{
    PrintAssetLine("Loading shader family", path, CurrentDir());
    return ReloadAsset(*this, flags);
}

bool ShaderFamily::Load(std::shared_ptr<Stream> stream, int)
{
    // Has to cover the whole read, since the root is loaded inside it.
    const LoadingMark mark(path);
    return stream && ReadGuarded([&] { return Read(stream); });
}

/// What is wrong with the file shows before anything changes.
bool ShaderFamily::Read(const std::shared_ptr<Stream>& stream)
{
    json file;
    try
    {
        file = ReadJson(stream);
    }
    catch (const json::exception& error)
    {
        // `file` is still null here, so the object test below makes the load fail.
        std::cout << error.what() << std::endl;
    }
    const json& own = GetMember(file, "shaderfamily");
    if (!own.is_object()) return false;
    // Kept apart from `parent` so that a root that failed to load is not taken for a family
    // without one.
    const bool derived = GetMember(own, "root").is_string();
    const auto parent = derived ? LoadRoot(GetText(own, "root"), ExtractDir(RealPath(stream->path))) : nullptr;
    if (derived && !parent) return false;
    json merged = parent ? *parent->document : json::object();
    // The parent's document already includes its own ancestors. The update is shallow: if this
    // file has a "static" member, it replaces the parent's whole "static" group.
    merged.update(own);
    // Must come before the build, so that modules are looked up afresh, including those that
    // failed last time.
    named.clear();
    Builder builder(*this);
    builder.Build(merged);

    root = parent;
    // Taken from this file alone, without the root's members, as is the bindless setting below.
    properties = quillmere::table::FromJson(own);
    *document = std::move(merged);
    if (const json& bindless = GetMember(own, "bindlesstextures"); bindless.is_boolean())
        Post(render, &RenderShaderFamily::SetBindlessTextures, bindless.get<bool>());
    programs.clear();
    for (const auto& [shader, variant] : builder.programs)
    {
        // The two transparent variants arrive one after the other with the same program. It is
        // kept once but posted for both.
        if (shader && (programs.empty() || programs.back() != shader)) programs.push_back(shader);
        Post(render, &RenderShaderFamily::SetShader, shader ? shader->render : nullptr, variant);
    }
    return true;
}

/// Empty also when a reload would close a ring.
std::shared_ptr<ShaderFamily> ShaderFamily::LoadRoot(WString name, const WString& folder) const
{
    // With the folder "a/b", "./c.json" becomes "a/b/c.json": the dot is dropped and the slash
    // stays.
    if (name.starts_with(u"./")) name = folder + WString(name.substr(1));
    // Has to precede the load: if A names B and B names A, loading would otherwise recurse without
    // end.
    if (LoadingMark::Covers(FindEngineFile(name))) return nullptr;
    std::shared_ptr<ShaderFamily> family = LoadShaderFamily(name);
    // Catches a root that was already loaded and so is under no mark, such as B with root A when A
    // now names B.
    for (const ShaderFamily* ancestor = family.get(); ancestor; ancestor = ancestor->root.get())
        if (ancestor == this) return nullptr;
    return family;
}

std::shared_ptr<Shader> ShaderFamily::LoadShader(const StagePaths& paths)
{
    const auto shader = CreateShader();
    for (int stage = 0; stage < SHADER_STAGE_COUNT; ++stage)
    {
        if (paths[stage].empty()) continue;
        const auto [entry, isnew] = named.try_emplace(paths[stage]); // hundreds of programs name the same few files
        if (isnew) entry->second = LoadShaderModule(paths[stage], LOAD_QUIET);
        // A failed module stays in `named` as null, so its message is printed once per build,
        // while each program that names it comes back empty.
        if (!entry->second)
        {
            if (isnew) Print("Error: Failed to load shader module \"" + paths[stage] + "\"");
            return nullptr;
        }
        modules.insert(entry->second);
        shader->SetModule(entry->second, stage);
    }
    return shader;
}

std::shared_ptr<Asset> ShaderFamily::Copy()
{
    RuntimeError(u"Shader families cannot be copied");
}

}
