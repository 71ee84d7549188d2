/*
 * Links shader modules, at most one for each stage, into an OpenGL program when it is first
 * needed, and sends values to its uniforms. SetModule and Unlink put the shader back to waiting;
 * Link, which Use and the uniform lookups call, then makes one attempt and fills the tables of
 * uniforms and locations. The setters pass through Send, which checks the type, converts the
 * numbers to 32-bit words and calls OpenGL only when a word differs from the one stored last.
 * GetVariant keeps further shaders, built from variants of the same modules, which are linked in
 * the same way.
 */
#include "Rendering/OpenGL/RenderShader.h"

#include "Files/Path.h"
#include "Rendering/OpenGL/GL.h"
#include "Rendering/OpenGL/RenderMaterial.h"
#include "Rendering/OpenGL/RenderTexture.h"
#include "Rendering/OpenGL/RenderingThreadManager.h"
#include "Rendering/OpenGL/TexturePools.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <string_view>

namespace Corvane::Render
{

namespace
{

enum class Number
{
    FLOAT,
    INT,
    UINT,
    SAMPLER,
};

struct UniformType
{
    GLenum type;
    Number number;
    int components;
    int bytes; // that it counts for in a block
};

using enum Number;

// A mat3 is sent as 9 numbers but counts for 48 bytes in a block, where its three columns take 16
// bytes each.
constexpr UniformType TYPES[] = {
    { GL_FLOAT, FLOAT, 1, 4 },
    { GL_FLOAT_VEC2, FLOAT, 2, 8 },
    { GL_FLOAT_VEC3, FLOAT, 3, 12 },
    { GL_FLOAT_VEC4, FLOAT, 4, 16 },
    { GL_FLOAT_MAT2, FLOAT, 0, 16 },
    { GL_FLOAT_MAT3, FLOAT, 9, 48 },
    { GL_FLOAT_MAT4, FLOAT, 16, 64 },
    { GL_INT, INT, 1, 4 },
    { GL_INT_VEC2, INT, 2, 8 },
    { GL_INT_VEC3, INT, 3, 12 },
    { GL_INT_VEC4, INT, 4, 16 },
    { GL_UNSIGNED_INT, UINT, 1, 4 },
    { GL_UNSIGNED_INT_VEC2, UINT, 2, 8 },
    { GL_UNSIGNED_INT_VEC3, UINT, 3, 12 },
    { GL_UNSIGNED_INT_VEC4, UINT, 4, 16 },
    { GL_BOOL, INT, 1, 0 },
};

bool IsForeignModule(const std::shared_ptr<RenderShaderModule>& module)
{
    return module && !module->GetPath().StartsWith(AppDir() + u"/Shaders/");
}

constexpr GLenum SAMPLERS[] = {
    GL_SAMPLER_1D,
    GL_SAMPLER_2D,
    GL_SAMPLER_3D,
    GL_SAMPLER_CUBE,
    GL_SAMPLER_1D_ARRAY,
    GL_SAMPLER_2D_ARRAY,
    GL_SAMPLER_CUBE_MAP_ARRAY,
    GL_SAMPLER_2D_MULTISAMPLE,
    GL_SAMPLER_2D_SHADOW,
    GL_SAMPLER_2D_ARRAY_SHADOW,
    GL_SAMPLER_CUBE_SHADOW,
    GL_SAMPLER_BUFFER,
    GL_INT_SAMPLER_2D,
    GL_INT_SAMPLER_2D_RECT,
    GL_INT_SAMPLER_BUFFER,
    GL_UNSIGNED_INT_SAMPLER_2D,
    GL_UNSIGNED_INT_SAMPLER_2D_RECT,
    GL_UNSIGNED_INT_SAMPLER_BUFFER,
};

/// Without components when no setter can fill it.
UniformType FindType(GLenum type)
{
    if (const auto known = std::ranges::find(TYPES, type, &UniformType::type); known != std::end(TYPES)) return *known;
    return { type, SAMPLER, std::ranges::count(SAMPLERS, type) ? 1 : 0, 0 };
}

// Clamps before the cast, since converting a double outside the range of T is undefined; NaN
// becomes 0 for the same reason. For uint32_t, 2.5 gives 3 and -3 gives 0.
template<class T>
T RoundTo(double value)
{
    constexpr double lowest = std::numeric_limits<T>::min(), highest = std::numeric_limits<T>::max();
    return std::isnan(value) ? 0 : static_cast<T>(std::clamp(std::round(value), lowest, highest));
}

// Gives the bits that are sent, so that Send can store and compare all types alike: 1.0 as a float
// is 0x3F800000, -1 as an int is 0xFFFFFFFF.
uint32_t ToWord(double value, Number number)
{
    if (number == FLOAT) return std::bit_cast<uint32_t>(static_cast<float>(value));
    return number == UINT ? RoundTo<uint32_t>(value) : RoundTo<int32_t>(value);
}

// Needs a type with at least one component, which Send makes sure of. The matrices are tested
// first, since their 9 or 16 components would lie outside the arrays of four functions.
void SendWords(GLuint program, int location, const UniformType& type, int count, const void* words)
{
    const auto floats = static_cast<const GLfloat*>(words);
    const int index = type.components - 1;
    if (type.components == 16)
        glProgramUniformMatrix4fv(program, location, count, GL_FALSE, floats);
    else if (type.components == 9)
        glProgramUniformMatrix3fv(program, location, count, GL_FALSE, floats);
    else if (type.number == FLOAT)
        std::array{ glProgramUniform1fv, glProgramUniform2fv, glProgramUniform3fv,
                    glProgramUniform4fv }[index](program, location, count, floats);
    else if (type.number == UINT)
        std::array{ glProgramUniform1uiv, glProgramUniform2uiv, glProgramUniform3uiv,
                    glProgramUniform4uiv }[index](program, location, count, static_cast<const GLuint*>(words));
    else
        std::array{ glProgramUniform1iv, glProgramUniform2iv, glProgramUniform3iv,
                    glProgramUniform4iv }[index](program, location, count, static_cast<const GLint*>(words));
}

std::vector<uint32_t> ReadWords(GLuint program, int location, const UniformType& type, int count)
{
    std::vector<uint32_t> words(size_t(count) * type.components);
    const GLsizei bytes = type.components * sizeof(uint32_t);
    for (int i = 0; i < count; ++i)
    {
        uint32_t* const element = words.data() + size_t(i) * type.components;
        if (type.number == FLOAT)
            glGetnUniformfv(program, location + i, bytes, reinterpret_cast<GLfloat*>(element));
        else if (type.number == UINT)
            glGetnUniformuiv(program, location + i, bytes, element);
        else
            glGetnUniformiv(program, location + i, bytes, reinterpret_cast<GLint*>(element));
    }
    return words;
}

bool IsSpirv(const std::shared_ptr<RenderShaderModule>& module)
{
    return module && module->IsSpirv();
}

bool IsText(const std::shared_ptr<RenderShaderModule>& module)
{
    return module && !module->IsSpirv();
}

GLint GetProgramInteger(GLuint program, GLenum name)
{
    GLint value = 0;
    glGetProgramiv(program, name, &value);
    return value;
}

GLint GetResourceInteger(GLuint program, GLenum kind, GLuint index, GLenum property)
{
    GLint value = 0;
    glGetProgramResourceiv(program, kind, index, 1, &property, 1, nullptr, &value);
    return value;
}

WString GetLog(GLuint program)
{
    std::string log(10240, '\0');
    GLsizei length = 0;
    glGetProgramInfoLog(program, static_cast<GLsizei>(log.size()), &length, log.data());
    return WString(log.substr(0, length)).Trim();
}

/// Whether nothing but the attribute at location 0 tells the vertices of an instance apart.
bool HasOnlyPositionInput(GLuint program)
{
    GLint count = 0;
    glGetProgramInterfaceiv(program, GL_PROGRAM_INPUT, GL_ACTIVE_RESOURCES, &count);
    for (int i = 0; i < count; ++i)
    {
        char text[32] = {};
        glGetProgramResourceName(program, GL_PROGRAM_INPUT, i, sizeof text, nullptr, text);
        const std::string_view name = text;
        // These built-in inputs are the same for all vertices of an instance. gl_VertexID is not,
        // and it fails the test below because its location is -1.
        if (name.starts_with("gl_InstanceID") || name.starts_with("gl_BaseInstance")) continue;
        if (GetResourceInteger(program, GL_PROGRAM_INPUT, i, GL_LOCATION) != 0) return false;
    }
    return true;
}

// Adds up the sizes of the active members without any padding between them: a mat4 and a vec4[3]
// give 64 + 48 = 112. Gives -1 when the program has no such block or the block has no active
// member.
int MeasureBlock(GLuint program, const char* name)
{
    const GLuint block = glGetProgramResourceIndex(program, GL_UNIFORM_BLOCK, name);
    const GLint count =
        block == GL_INVALID_INDEX ? 0 : GetResourceInteger(program, GL_UNIFORM_BLOCK, block, GL_NUM_ACTIVE_VARIABLES);
    if (count < 1) return -1;
    std::vector<GLint> members(count);
    const GLenum property = GL_ACTIVE_VARIABLES;
    glGetProgramResourceiv(program, GL_UNIFORM_BLOCK, block, 1, &property, count, nullptr, members.data());
    int bytes = 0;
    for (const GLint member : members)
        bytes += FindType(GetResourceInteger(program, GL_UNIFORM, member, GL_TYPE)).bytes *
                 GetResourceInteger(program, GL_UNIFORM, member, GL_ARRAY_SIZE);
    return bytes;
}

}

RenderShader::~RenderShader()
{
    if (program) RenderingThreadManager::Get().released.Add(ReleasedObjects::PROGRAM, program);
}

void RenderShader::SetModule(const std::shared_ptr<RenderShaderModule>& module, int stage)
{
    if (stage < 0 || stage >= SHADER_STAGE_COUNT || modules[stage] == module) return;
    const auto old = std::exchange(modules[stage], module);
    // The old module may still serve another stage, so the shader leaves its users only when no
    // stage names it. The exchange has to come first, or the stage being changed would be counted
    // too.
    if (old && !std::ranges::count(modules, old)) old->users.Erase(this);
    if (module) module->users.Insert(std::static_pointer_cast<RenderShader>(Self()));
    Unlink();
}

// Returns the shader to its state before linking, so that the next Link starts afresh. Locations
// and references from GetVariant that were obtained earlier are no longer valid afterwards.
void RenderShader::Unlink()
{
    if (program) RenderingThreadManager::Get().released.Add(ReleasedObjects::PROGRAM, std::exchange(program, 0));
    state = State::WAITING;
    *reported = false;
    workgroupsize = iVec3(0, 0, 0);
    uniforms.clear();
    locations.clear();
    variants.clear();
}

// Gives the shader itself unless the texture pools work in software and a module has variants.
// Otherwise one shader is kept for each value of `features`, and it is linked when first used.
RenderShader& RenderShader::GetVariant(uint32_t features)
{
    const auto varies = [](const auto& module) { return module && module->HasVariants(); };
    if (!TexturePools::Get().IsSoftware() || std::ranges::none_of(modules, varies)) return *this;
    std::shared_ptr<RenderShader>& variant = variants[features];
    if (variant) return *variant;
    variant = std::make_shared<RenderShader>();
    variant->reported = reported;
    // The modules are set directly and not through SetModule, so the variant is not entered among
    // their users here; Unlink of this shader discards it.
    for (int stage = 0; stage < SHADER_STAGE_COUNT; ++stage)
        if (modules[stage]) variant->modules[stage] = modules[stage]->GetVariant(features);
    return *variant;
}

bool RenderShader::Link()
{
    // A failed shader is not tried again until Unlink, which spares a new attempt at every use.
    // Without a vertex or compute module nothing is tried and the state stays WAITING.
    if (state == State::WAITING && (modules[STAGE_VERTEX] || modules[STAGE_COMPUTE]))
        state = LinkProgram() ? State::LINKED : State::FAILED;
    return state == State::LINKED;
}

bool RenderShader::Use()
{
    if (!Link()) return false;
    glUseProgram(program);
    return true;
}

bool RenderShader::LinkProgram()
{
    if (!std::ranges::all_of(modules, [](const auto& module) { return !module || module->Compile(); })) return false;
    std::vector<WString> failure = { u"Failed to link shader:" };
    for (const auto& module : modules)
        if (module) failure.push_back(module->GetPath());
    if (std::ranges::any_of(modules, IsSpirv) && std::ranges::any_of(modules, IsText)) // drivers do not check this
    {
        failure.push_back(u"Error: OpenGL cannot link SPIR-V stages with GLSL ones.");
        Report(failure);
        return false;
    }

    // After a failure below, the program stays in `program` until Unlink or the destructor hands
    // it over.
    program = glCreateProgram();
    for (const auto& module : modules)
        if (module) glAttachShader(program, module->GetName());
    glLinkProgram(program);
    if (!GetProgramInteger(program, GL_LINK_STATUS))
    {
        failure.push_back(GetLog(program));
        Report(failure);
        return false;
    }
    glValidateProgram(program);
    if (!GetProgramInteger(program, GL_VALIDATE_STATUS))
    {
        Report({ GetLog(program) });
        return false;
    }

    ReadUniforms();
    onlypositions = std::ranges::none_of(modules, IsSpirv) && HasOnlyPositionInput(program);
    foreign = std::ranges::any_of(modules, IsForeignModule);
    if (modules[STAGE_COMPUTE])
    {
        GLint size[3] = {};
        glGetProgramiv(program, GL_COMPUTE_WORK_GROUP_SIZE, size);
        workgroupsize = iVec3(size[0], size[1], size[2]);
    }
    return CheckMaterialBlock();
}

void RenderShader::Report(const std::vector<WString>& lines)
{
    // Variants share this flag with the shader they came from, so only the first failure among
    // them is reported until an Unlink clears it.
    if (std::exchange(*reported, true)) return;
    for (const WString& line : lines)
        if (!line.empty()) RenderingThreadManager::Get().AddError(line);
}

void RenderShader::ReadUniforms()
{
    if (std::ranges::any_of(modules, IsSpirv))
    {
        // The linker may have dropped what a module still reads, and GL refuses such a location.
        std::set<int> kept;
        for (int i = 0; i < GetProgramInteger(program, GL_ACTIVE_UNIFORMS); ++i)
            kept.insert(GetResourceInteger(program, GL_UNIFORM, i, GL_LOCATION));
        // The names come from the modules, as OpenGL need not have them for SPIR-V. A uniform that
        // two stages use at one location merely has its entry written twice.
        for (const auto& module : modules)
            for (const UniformInfo& info : module ? module->GetUniforms() : std::vector<UniformInfo>())
                if (kept.contains(info.location)) AddUniform(info);
        return;
    }

    std::string name(GetProgramInteger(program, GL_ACTIVE_UNIFORM_MAX_LENGTH) + 1, '\0');
    for (int i = 0, count = GetProgramInteger(program, GL_ACTIVE_UNIFORMS); i < count; ++i)
    {
        UniformInfo info;
        glGetActiveUniform(program, i, static_cast<GLsizei>(name.size()), nullptr, &info.count, &info.type,
                           name.data());
        info.name = name.c_str();
        info.location = glGetUniformLocation(program, name.c_str());
        AddUniform(info);
    }
}

void RenderShader::AddUniform(const UniformInfo& info)
{
    if (info.location < 0) return;
    // The vector is indexed by location: a first uniform at 5 makes six entries, and FindUniform
    // takes those with type 0 as unknown.
    if (uniforms.size() <= size_t(info.location)) uniforms.resize(info.location + 1);
    uniforms[info.location] = { info.type, info.count, {}, {} };
    locations[info.name] = info.location;
    // OpenGL names an array by its first element, so `lights[0]` is also entered as `lights`.
    if (info.name.ends_with("[0]")) locations[info.name.substr(0, info.name.size() - 3)] = info.location;
}

// A program without the block passes; another size makes the link count as failed although OpenGL
// accepted it. MeasureBlock is called directly, since GetUniformBlockSize would enter Link again
// while the state is still WAITING.
bool RenderShader::CheckMaterialBlock()
{
    const int bytes = MeasureBlock(program, "MaterialBlock");
    if (bytes < 1 || bytes == sizeof(MaterialBlock)) return true;
    Report({ u"Material data structure in shader (" + WString(bytes) + u") does not match engine structure size (" +
             WString(sizeof(MaterialBlock)) + u")" });
    return false;
}

int RenderShader::GetUniformBlockSize(const std::string& name)
{
    return Link() ? MeasureBlock(program, name.c_str()) : -1;
}

int RenderShader::GetUniformLocation(std::string_view name)
{
    if (!Link()) return -1;
    const auto known = locations.find(name);
    return known == locations.end() ? -1 : known->second;
}

RenderShader::Uniform* RenderShader::FindUniform(int location)
{
    // Link comes first, since it fills `uniforms`. An array has an entry only at its first
    // location, so its later elements cannot be set by their own.
    const bool known = Link() && location >= 0 && size_t(location) < uniforms.size() && uniforms[location].type;
    return known ? &uniforms[location] : nullptr;
}

uint32_t RenderShader::GetUniformType(int location)
{
    const Uniform* const uniform = FindUniform(location);
    return uniform ? uniform->type : 0;
}

// Sends whole elements, and no more than the uniform has: 10 numbers for an array of four vec4
// give 2 elements, and the last 2 numbers are ignored. Components that do not match the type, like
// 3 for a vec4, send nothing.
template<class T>
void RenderShader::Send(int location, std::span<const T> numbers, int components)
{
    Uniform* const uniform = FindUniform(location);
    if (!uniform) return;
    const UniformType type = FindType(uniform->type);
    if (components < 1 || type.components != components) return;
    const size_t count = std::min<size_t>(numbers.size() / components, uniform->count);
    if (!count) return;

    // Read before the first change, while the program still holds the values it was linked with,
    // which ResetUniform restores.
    if (uniform->initial.empty()) uniform->initial = ReadWords(program, location, type, uniform->count);
    bool changed = uniform->value.size() < count * components;
    if (changed) uniform->value.resize(count * components);
    for (size_t i = 0; i < count * components; ++i)
    {
        const uint32_t word = ToWord(numbers[i], type.number);
        changed |= std::exchange(uniform->value[i], word) != word;
    }
    if (changed) SendWords(program, location, type, static_cast<int>(count), uniform->value.data());
}

void RenderShader::ResetUniform(int location)
{
    Uniform* const uniform = FindUniform(location);
    if (!uniform || uniform->value.empty()) return;
    // `value` takes the initial words too, so that the next Send compares with what the program
    // really holds. All elements are sent, not just those that were set.
    uniform->value = uniform->initial;
    SendWords(program, location, FindType(uniform->type), uniform->count, uniform->value.data());
}

// For single values, as arrays are ignored. A double holds every 32-bit integer exactly, so those
// of the overloads below arrive unchanged.
void RenderShader::SetNumbers(int location, std::initializer_list<double> numbers)
{
    const Uniform* const uniform = FindUniform(location);
    if (uniform && uniform->count == 1) Send<double>(location, numbers, static_cast<int>(numbers.size()));
}

void RenderShader::SetUniform(int location, std::span<const float> values, int components)
{
    Send(location, values, components);
}

void RenderShader::SetUniform(int location, std::span<const double> values, int components)
{
    Send(location, values, components);
}

void RenderShader::SetUniform(int location, std::span<const int32_t> values, int components)
{
    Send(location, values, components);
}

void RenderShader::SetUniform(int location, const iVec2& v)
{
    SetNumbers(location, { double(v.x), double(v.y) });
}

void RenderShader::SetUniform(int location, const iVec3& v)
{
    SetNumbers(location, { double(v.x), double(v.y), double(v.z) });
}

void RenderShader::SetUniform(int location, const iVec4& v)
{
    SetNumbers(location, { double(v.x), double(v.y), double(v.z), double(v.w) });
}

// The numbers go column by column, i first, which suits the GL_FALSE for transposing in SendWords.
void RenderShader::SetUniform(int location, const Mat3& m)
{
    SetNumbers(location, { m.i.x, m.i.y, m.i.z, m.j.x, m.j.y, m.j.z, m.k.x, m.k.y, m.k.z });
}

void RenderShader::SetUniform(int location, const Mat4& m)
{
    SetNumbers(location, { m.i.x, m.i.y, m.i.z, m.i.w, m.j.x, m.j.y, m.j.z, m.j.w, m.k.x, m.k.y, m.k.z, m.k.w, m.t.x,
                           m.t.y, m.t.z, m.t.w });
}

void RenderShader::SetUniform(int location, const RenderMaterial& material)
{
    const GLenum type = GetUniformType(location);
    // An index of -1, from before the material's Initialize, is sent as 0.
    if (type == GL_INT || type == GL_UNSIGNED_INT) SetUniform(location, std::max(material.GetIndex(), 0));
}

// The low word goes into x and the high word into y: 0x500000003 is sent as (3, 5).
void RenderShader::SetHandle(int location, uint64_t handle)
{
    if (GetUniformType(location) == GL_UNSIGNED_INT_VEC2)
        SetNumbers(location, { double(uint32_t(handle)), double(handle >> 32) });
}

// True tells that `unit` was used. A uvec2 takes the texture's handle, or 0 without a texture, and
// then gives false because its type is no sampler.
bool RenderShader::SetTexture(int location, RenderTexture* texture, int unit)
{
    const UniformType type = FindType(GetUniformType(location));
    if (type.type == GL_UNSIGNED_INT_VEC2)
    {
        const uint64_t handle = texture ? texture->GetHandle() : 0;
        TexturePools::Get().Add(handle);
        SetHandle(location, handle);
    }
    if (type.number != SAMPLER || !type.components) return false;
    if (!texture)
        RenderTexture::Unbind(unit);
    else
        (type.type == GL_SAMPLER_2D_MULTISAMPLE ? *texture : *texture->GetPlain()).Bind(unit);
    SetUniform(location, unit);
    return true;
}

}
