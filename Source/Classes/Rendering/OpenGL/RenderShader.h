#pragma once

#include "Math/Mat3.h"
#include "Math/Mat4.h"
#include "Math/Vectors/iVec2.h"
#include "Math/Vectors/iVec3.h"
#include "Math/Vectors/iVec4.h"
#include "Rendering/OpenGL/RenderShaderModule.h"

#include <array>
#include <span>

namespace Corvane::Render
{

class RenderMaterial;
class RenderTexture;

/// A GL program with its uniforms.
///
///     if (!shader->Use()) return;
///     shader->SetUniform("CameraID", camera->slot);
///
/// A uniform is named by its name or its location. Numbers are converted to the type that the shader declares; a value
/// with another number of components, an unknown uniform and an unchanged value send nothing.
class RenderShader : public Mirror
{
public:
    ~RenderShader() override;

    void SetModule(const std::shared_ptr<RenderShaderModule>& module, int stage);
    bool HasModule(int stage) const { return modules[stage] != nullptr; }
    void Unlink(); ///< a module has changed

    bool Link(); ///< a failure is reported once, and holds until a module changes
    bool Use();  ///< links it and makes it the current program
    bool ReadsOnlyPositions() const { return onlypositions; } ///< of its vertices; once it is linked
    bool IsForeign() const { return foreign; } ///< a stage is not the engine's, and may read a clock; likewise

    /// A program of its own, compiled with `FEATURES` defined as this number, where that pays: a software driver runs
    /// every branch of a shader. Else this one. It holds until a module changes.
    RenderShader& GetVariant(uint32_t features);

    uint32_t GetName() const { return program; }
    iVec3 GetWorkGroupSize() const { return workgroupsize; }

    int GetUniformLocation(std::string_view name);    ///< -1 when it has none
    uint32_t GetUniformType(int location);            ///< 0 when it has none
    int GetUniformBlockSize(const std::string& name); ///< the sum of its members; -1 when it has none

    void SetUniform(int location, int32_t value) { SetNumbers(location, { double(value) }); }
    void SetUniform(int location, uint32_t value) { SetNumbers(location, { double(value) }); }
    void SetUniform(int location, float value) { SetNumbers(location, { value }); }
    void SetUniform(int location, const Vec2& v) { SetNumbers(location, { v.x, v.y }); }
    void SetUniform(int location, const Vec3& v) { SetNumbers(location, { v.x, v.y, v.z }); }
    void SetUniform(int location, const Vec4& v) { SetNumbers(location, { v.x, v.y, v.z, v.w }); }
    void SetUniform(int location, const iVec2& v);
    void SetUniform(int location, const iVec3& v);
    void SetUniform(int location, const iVec4& v);
    void SetUniform(int location, const Mat3& matrix);
    void SetUniform(int location, const Mat4& matrix);
    void SetUniform(int location, const RenderMaterial& material); ///< its index

    void ResetUniform(int location); ///< to the value that the shader itself gives it

    /// Any uniform, arrays too: whole elements of `components` numbers each (9 and 16 for matrices).
    void SetUniform(int location, std::span<const float> values, int components);
    void SetUniform(int location, std::span<const double> values, int components);
    void SetUniform(int location, std::span<const int32_t> values, int components);

    void SetHandle(int location, uint64_t handle); ///< a uvec2

    /// A uvec2 gets the handle, and the next draw its pool (`TexturePools::Add`). A sampler gets `unit`, to which the
    /// texture is bound; then the result is true. A null texture is none.
    bool SetTexture(int location, RenderTexture* texture, int unit);

    template<class... T>
    void SetUniform(std::string_view name, const T&... value)
    {
        SetUniform(GetUniformLocation(name), value...);
    }

private:
    enum class State
    {
        WAITING,
        LINKED,
        FAILED,
    };

    struct Uniform
    {
        uint32_t type = 0;
        int count = 0;
        std::vector<uint32_t> value;   // as it was last sent
        std::vector<uint32_t> initial; // before that
    };

    struct NameHash : std::hash<std::string_view>
    {
        using is_transparent = void;
    };

    bool LinkProgram();
    void Report(const std::vector<WString>& lines);
    void ReadUniforms();
    void AddUniform(const UniformInfo& info);
    bool CheckMaterialBlock();
    Uniform* FindUniform(int location);
    void SetNumbers(int location, std::initializer_list<double> numbers);

    template<class T>
    void Send(int location, std::span<const T> numbers, int components);

    std::array<std::shared_ptr<RenderShaderModule>, SHADER_STAGE_COUNT> modules;
    uint32_t program = 0;
    State state = State::WAITING;
    bool onlypositions = false, foreign = false;
    std::shared_ptr<bool> reported = std::make_shared<bool>(); // shared with its variants
    iVec3 workgroupsize;
    std::unordered_map<uint32_t, std::shared_ptr<RenderShader>> variants;
    std::vector<Uniform> uniforms; // by location
    std::unordered_map<std::string, int, NameHash, std::equal_to<>> locations;
};

}
