#pragma once

#include "Core/WString.h"
#include "Core/WeakSet.h"
#include "Rendering/Mirror.h"
#include "Rendering/ShaderVariant.h"

namespace Corvane
{
class Buffer;
}

namespace Corvane::Render
{

class RenderShader;

/// A uniform that stands outside of any block.
struct UniformInfo
{
    std::string name;
    int location = -1;
    uint32_t type = 0; // GL_FLOAT_VEC4 and the like
    int count = 1;
};

/// One stage on the rendering thread. It is compiled when the first program that holds it is linked.
class RenderShaderModule : public Mirror
{
public:
    ~RenderShaderModule() override;

    void SetIncludes(std::vector<WString> files) { includes = std::move(files); }
    void SetSource(std::shared_ptr<Buffer> source, int stage); ///< GLSL text or SPIR-V; its programs link anew
    void SetPath(WString path) { this->path = std::move(path); }

    bool Compile(); ///< a failure is reported once, and holds until the next source

    /// The same text with `FEATURES` defined as this number. The module itself when its text lacks the word.
    std::shared_ptr<RenderShaderModule> GetVariant(uint32_t features);
    bool HasVariants() const { return hasvariants; }

    uint32_t GetName() const { return name; }
    const WString& GetPath() const { return path; }
    const std::shared_ptr<Buffer>& GetSource() const { return source; }
    bool IsSpirv() const { return spirv; }
    const std::vector<UniformInfo>& GetUniforms() const { return uniforms; } ///< of SPIR-V, where GL knows no names

    Core::WeakSet<RenderShader> users;

private:
    enum class State
    {
        WAITING,
        COMPILED,
        FAILED,
    };

    bool LoadSpirv();
    void LoadText();
    void ReportFailure(const std::string& log) const;

    std::shared_ptr<Buffer> source;
    int stage = -1;
    WString path;
    std::vector<WString> includes;
    uint32_t name = 0;
    State state = State::WAITING;
    bool spirv = false, hasvariants = false;
    std::shared_ptr<bool> reported; // shared with its variants, which would all fail alike
    std::string defines;            // of a variant
    std::unordered_map<uint32_t, std::shared_ptr<RenderShaderModule>> variants;
    std::vector<UniformInfo> uniforms;
};

/// The text as the driver gets it: with the definitions behind its version line, and without 4.6 where there is none.
std::string PrepareShaderSource(std::string_view text, const std::string& defines, bool has460);

}
