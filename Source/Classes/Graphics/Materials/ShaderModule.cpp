/*
 * Turns a shader file into the bytes that the renderer gets, and posts them to the module's
 * mirror. Reload opens the file and Load does the work: the name in `path` gives the stage, GLSL
 * text goes through the preprocessor, and SPIR-V goes on as it is. Load therefore needs `path` to
 * be set, wherever its stream comes from. A load that fails posts nothing, so the mirror keeps its
 * former source.
 */
#include "Graphics/Materials/ShaderModule.h"

#include "Files/Buffer.h"
#include "Graphics/LoadAsset.h"
#include "Rendering/OpenGL/RenderShaderModule.h"

#include <algorithm>
#include <optional>
#include <set>

namespace Corvane
{

using Render::RenderShaderModule;

namespace
{

constexpr std::u16string_view STAGE_EXTENSIONS[SHADER_STAGE_COUNT] = { u"vert", u"tesc", u"tese",
                                                                       u"geom", u"frag", u"comp" };

/// -1 when the name tells none.
int FindStage(const WString& path, bool spirv)
{
    // SPIR-V has its stage in front of the last extension: "Sky.Frag.spv" is stripped to
    // "Sky.Frag", whose last four letters in lower case are "frag". This relies on the names in
    // the table being four letters long.
    const WString name = (spirv ? StripExt(path).Right(4) : ExtractExt(path)).Lower();
    const auto known = std::ranges::find(STAGE_EXTENSIONS, std::u16string_view(name));
    return known == std::end(STAGE_EXTENSIONS) ? -1 : static_cast<int>(known - STAGE_EXTENSIONS);
}

/// Puts the files in the place of their "#include" lines, and marks each line with its file's number and its own.
class Preprocessor
{
public:
    explicit Preprocessor(std::vector<WString>& files) : files(files) {}

    /// Nothing when a file that it includes is missing, empty or nested too deeply.
    std::optional<std::string> Expand(Stream& stream, const WString& path)
    {
        // Taken before the file joins the list, so it is the file's index there, and 0 for the top
        // file. Nested files append themselves while this one is read, so the size cannot be asked
        // for later.
        const size_t number = files.size();
        files.push_back(path);
        expanded.insert(AssetKey(path));

        std::string text;
        for (int count = 1; !stream.Eof(); ++count)
        {
            const std::optional<std::string> line = ExpandLine(stream.ReadLine(), path, number == 0);
            if (!line) return std::nullopt;
            if (number > 0 || count > 1) text += "#line " + std::to_string(count) + " " + std::to_string(number) + "\n";
            text.append(*line) += '\n';
        }
        return text;
    }

private:
    /// An included file comes only once, unless the top file names it itself.
    std::optional<std::string> ExpandLine(const String& line, const WString& path, bool top)
    {
        constexpr std::string_view keyword = "#include";
        const String trimmed = line.Trim();
        if (!trimmed.starts_with(keyword)) return line;
        const String rest = String(trimmed.substr(keyword.size())).Trim();
        const std::vector<WString> parts = WString(rest).Split(u"\"");
        if (parts.size() < 2) return rest;

        const WString target = FindIncluded(parts[1], ExtractDir(RealPath(path)));
        // An empty line stands in for the repeated file, which also ends circles of files that
        // include each other.
        if (!top && expanded.contains(AssetKey(target))) return "";
        // At the deepest level the file is not even opened, and fails as a missing one does.
        const std::shared_ptr<Stream> stream = depth < DEEPEST ? ReadFile(target) : nullptr;
        if (stream && !stream->Eof())
        {
            ++depth;
            auto text = Expand(*stream, target);
            --depth;
            return text;
        }
        Print(u"Error: Failed to load file " + QuotePath(target) + u", which " + QuotePath(path) + u" includes.");
        return std::nullopt;
    }

    /// Beside the file that names it, else at the same place among the engine's files, else by its name from there.
    static WString FindIncluded(const WString& name, const WString& folder)
    {
        const WString beside = RealPath(folder + u"/" + name);
        for (const WString& file : { FindEngineFile(RelativePath(beside)), FindEngineFile(name) })
            if (FileType(file) == 1) return RealPath(file);
        // When neither is found, this path goes into the error line.
        return beside;
    }

    static constexpr int DEEPEST = 100; // files in one another

    std::vector<WString>& files;
    std::set<std::u16string> expanded;
    int depth = 0;
};

}

std::shared_ptr<ShaderModule> LoadShaderModule(const WString& path, int flags)
{
    return LoadAsset<ShaderModule>(FindEngineFile(path), flags,
                                   { nullptr, "Error: Failed to load shader module", CurrentDir });
}

ShaderModule::ShaderModule() : render(std::make_shared<RenderShaderModule>()) {}

void ShaderModule::Clear()
{
    sourcefiles.clear();
    // The mirror stays the same object, since programs may hold it, and gets an empty source.
    Post(render, &RenderShaderModule::SetSource, std::shared_ptr<Buffer>(), STAGE_VERTEX);
}

bool ShaderModule::Reload(int flags)
{
    const bool quiet = flags & LOAD_QUIET;
    if (!quiet) PrintAssetLine("Loading shader module", path, CurrentDir());
    const std::shared_ptr<Stream> stream = ReadFile(path);
    const uint64_t time = FileTime(path);
    if (!stream && !quiet) Print(u"Error: Failed to load file " + QuotePath(path) + u".");
    if (!stream || !Load(stream, flags)) return false;
    // Set once the load has succeeded, so a failed one leaves the former time.
    filetime = time;
    return true;
}

bool ShaderModule::Load(std::shared_ptr<Stream> stream, int)
{
    const bool spirv = ExtractExt(path).Lower() == "spv";
    const int stage = FindStage(path, spirv);
    if (!stream || stage < 0) return false;

    std::shared_ptr<Buffer> source;
    if (spirv)
    {
        source = CreateUnfilledBuffer(stream->GetSize() - stream->GetPosition());
        stream->Read(source->Data(), source->GetSize());
    }
    else
    {
        // Collected apart, so that a failed include leaves the former list in place.
        std::vector<WString> files;
        const auto text = Preprocessor(files).Expand(*stream, stream->path.empty() ? path : stream->path);
        if (!text) return false;
        sourcefiles = std::move(files);
        // One byte more than the text, for the zero that ends it.
        source = CreateUnfilledBuffer(text->size() + 1);
        source->Poke(0, text->c_str(), text->size() + 1);
    }
    Post(render, &RenderShaderModule::SetIncludes, sourcefiles);
    Post(render, &RenderShaderModule::SetSource, source, stage);
    Post(render, &RenderShaderModule::SetPath, path);
    return true;
}

std::shared_ptr<Asset> ShaderModule::Copy()
{
    RuntimeError(u"Shader module cannot be copied");
}

}
