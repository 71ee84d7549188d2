/*
 * Turns the source of one shader stage, GLSL text or SPIR-V, into a GL shader object. SetSource
 * only stores the source, resets what was derived from the old one and unlinks the programs that
 * use it; Compile does the work later and keeps its result until the next source. Text is
 * rewritten by PrepareShaderSource, which packs file and line into one number that RestorePlaces
 * unpacks from the driver's log. SPIR-V is validated and reflected before the driver sees it.
 * Either way a failure ends in ReportFailure, whose flag a module shares with its variants.
 */
#include "Rendering/OpenGL/RenderShaderModule.h"

#include "Files/Buffer.h"
#include "Rendering/OpenGL/GL.h"
#include "Rendering/OpenGL/RenderShader.h"
#include "Rendering/OpenGL/RenderingThreadManager.h"
#include "Rendering/OpenGL/TexturePools.h"

#include <spirv-tools/libspirv.hpp>
#include <spirv_cross/spirv_cross.hpp>

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <cstring>

namespace Corvane::Render
{

namespace
{

// Indexed by the stage number. The order is also that of spv::ExecutionModel, to which Reflect
// casts the same number, so the two must stay in step.
constexpr GLenum STAGE_TYPES[SHADER_STAGE_COUNT] = { GL_VERTEX_SHADER,          GL_TESS_CONTROL_SHADER,
                                                     GL_TESS_EVALUATION_SHADER, GL_GEOMETRY_SHADER,
                                                     GL_FRAGMENT_SHADER,        GL_COMPUTE_SHADER };

/// What 4.6 has built in.
constexpr char DRAW_PARAMETERS[] = "#extension GL_ARB_shader_draw_parameters : enable\n"
                                   "#define gl_BaseInstance gl_BaseInstanceARB\n"
                                   "#define gl_BaseVertex gl_BaseVertexARB\n"
                                   "#define gl_DrawID gl_DrawIDARB\n";

bool IsSpirvCode(Buffer& source)
{
    // The size is tested first, so a source of under four bytes counts as text and is not peeked
    // into.
    return source.GetSize() >= 4 && source.PeekInt(0) == 0x07230203;
}

// The text ends at the first null byte, or at the end of the buffer when there is none. The view
// points into the buffer and must not outlive it.
std::string_view GetText(Buffer& source)
{
    return { source.Data(), source.GetSize() ? strnlen(source.Data(), source.GetSize()) : 0 };
}

/// Where "#version" begins a line.
size_t FindVersion(std::string_view text)
{
    for (size_t at = text.find("#version"); at != text.npos; at = text.find("#version", at + 1))
    {
        // Only blanks may stand between the start of the line and the directive, so one behind
        // "//" is passed over. At position 0 there is nothing to search, and `at - 1` would wrap
        // around.
        const size_t before = at ? text.find_last_not_of(" \t", at - 1) : text.npos;
        if (before == text.npos || text[before] == '\n') return at;
    }
    return text.npos;
}

/// Mesa tells the line of every error, but often forgets its file. So the line tells both.
constexpr int LINES_OF_FILE = 100000;

/// Such as "0:200012(5)" and "0(200012)": both stand for line 12 of file 2.
std::string RestorePlaces(const std::string& log)
{
    constexpr char digits[] = "0123456789";
    std::string result;
    for (size_t start = 0, end = 0; start < log.size(); start = end)
    {
        const size_t number = std::min(log.find_first_of(digits, start), log.size());
        end = std::min(log.find_first_not_of(digits, number), log.size());
        result.append(log, start, number - start);
        int line = 0;
        // A number too large for an int leaves `line` at 0, and so is copied unchanged.
        std::from_chars(log.data() + number, log.data() + end, line);
        // Finds where the driver's own file number begins in the result: it steps over the ':' or
        // '(' at the end and back over the digits before it. In "0:" that is position 0, for npos
        // + 1 wraps to 0.
        const size_t file = result.size() < 2 ? result.npos : result.find_last_not_of(digits, result.size() - 2) + 1;
        if (line > LINES_OF_FILE && number > start && (log[number - 1] == ':' || log[number - 1] == '('))
            result = result.substr(0, file) + std::to_string(line / LINES_OF_FILE) + log[number - 1] +
                     std::to_string(line % LINES_OF_FILE);
        else
            result.append(log, number, end - number);
    }
    return result;
}

/// A module has a "#line" before every line, which would break a macro or its call that goes over several. Those stay
/// that tell something new, and those behind #else and #endif, for the ones before may have been skipped.
void AppendWithFewerMarks(std::string& result, std::string_view text)
{
    std::string needless;
    bool skipping = false;
    while (!text.empty())
    {
        // The line keeps its newline. When the last one has none, the minimum makes it reach to
        // the end of the text.
        const std::string_view line = text.substr(0, std::min(text.find('\n'), text.size() - 1) + 1);
        text.remove_prefix(line.size());
        int number = 0, file = 0;
        if (!line.starts_with("#line ") || std::sscanf(std::string(line).c_str(), "#line %d %d", &number, &file) != 2)
        {
            const std::string_view words = line.substr(std::min(line.find_first_not_of(" \t"), line.size()));
            // "#el" covers #elif as well as #else. The flag holds over the marks that follow,
            // until the next line that is not a mark.
            skipping = words.starts_with("#el") || words.starts_with("#endif");
            result.append(line);
            continue;
        }
        if (skipping || line != std::string_view(needless))
            result += "#line " + std::to_string(number + file * LINES_OF_FILE) + " " + std::to_string(file) + "\n";
        // Updated for dropped marks too, so a long run of consecutive lines needs only its first
        // mark.
        needless = "#line " + std::to_string(number + 1) + " " + std::to_string(file) + "\n";
    }
}

/// 0 for one that no setter can fill.
GLenum GetGLType(const spirv_cross::SPIRType& type)
{
    using Type = spirv_cross::SPIRType;
    constexpr GLenum ints[] = { GL_INT, GL_INT_VEC2, GL_INT_VEC3, GL_INT_VEC4 };
    constexpr GLenum uints[] = { GL_UNSIGNED_INT, GL_UNSIGNED_INT_VEC2, GL_UNSIGNED_INT_VEC3, GL_UNSIGNED_INT_VEC4 };
    constexpr GLenum floats[] = { GL_FLOAT, GL_FLOAT_VEC2, GL_FLOAT_VEC3, GL_FLOAT_VEC4 };
    if (type.vecsize < 1 || type.vecsize > 4) return 0;
    // Of the matrices only square float ones of 3 or 4 columns pass; a mat2 or a mat4x3 gives 0,
    // and Reflect then leaves the uniform out.
    if (type.columns > 1)
    {
        const bool square = type.basetype == Type::Float && type.columns == type.vecsize && type.columns >= 3;
        return !square ? 0 : type.columns == 3 ? GL_FLOAT_MAT3 : GL_FLOAT_MAT4;
    }
    const GLenum* const types = type.basetype == Type::Int     ? ints
                                : type.basetype == Type::UInt  ? uints
                                : type.basetype == Type::Float ? floats
                                                               : nullptr;
    return types ? types[type.vecsize - 1] : 0;
}

/// Throws for code that is damaged: neither the reflection nor the driver checks what it is given.
std::vector<uint32_t> ReadSpirv(Buffer& source)
{
    constexpr uint32_t MOST_IDS = 1 << 18; // each costs memory and time, used or not
    // SPIR-V consists of whole 32-bit words, so a source of 10 bytes, for example, is refused
    // before the copy.
    if (source.GetSize() % sizeof(uint32_t)) throw std::runtime_error("The module is cut off.");
    std::vector<uint32_t> words(source.GetSize() / sizeof(uint32_t));
    std::memcpy(words.data(), source.Data(), source.GetSize());

    std::string fault;
    spvtools::ValidatorOptions options;
    options.SetUniversalLimit(spv_validator_limit_max_id_bound, MOST_IDS);
    spvtools::SpirvTools tools(SPV_ENV_UNIVERSAL_1_6);
    // The consumer writes into `fault` by reference, so `fault` has to outlive the call to
    // Validate. With several messages the last one is thrown.
    tools.SetMessageConsumer([&](spv_message_level_t, const char*, const spv_position_t&, const char* message)
                             { fault = message; });
    if (!tools.Validate(words.data(), words.size(), options)) throw std::runtime_error(fault);
    return words;
}

/// Built-in variables that stages write, and whether the fragment stage does.
constexpr std::pair<spv::BuiltIn, bool> RESULTS[] = {
    { spv::BuiltInFragDepth, true },       { spv::BuiltInSampleMask, true },     { spv::BuiltInPosition, false },
    { spv::BuiltInPointSize, false },      { spv::BuiltInClipDistance, false },  { spv::BuiltInCullDistance, false },
    { spv::BuiltInPrimitiveId, false },    { spv::BuiltInLayer, false },         { spv::BuiltInViewportIndex, false },
    { spv::BuiltInTessLevelOuter, false }, { spv::BuiltInTessLevelInner, false }
};
// Built-ins from this number on are not looked up in RESULTS and pass unchecked.
constexpr uint32_t FIRST_OF_EXTENSIONS = 4096;

GLenum GetLocationLimit(spv::StorageClass storage, int stage)
{
    // What is left after the three special cases are variables passed between stages, which share
    // one limit.
    if (storage == spv::StorageClassUniformConstant) return GL_MAX_UNIFORM_LOCATIONS;
    if (storage == spv::StorageClassInput && stage == STAGE_VERTEX) return GL_MAX_VERTEX_ATTRIBS;
    if (storage == spv::StorageClassOutput && stage == STAGE_FRAGMENT) return GL_MAX_DRAW_BUFFERS;
    return GL_MAX_VARYING_VECTORS;
}

/// Throws for what the validator leaves to OpenGL and some drivers take unchecked.
void CheckVariable(const spirv_cross::Compiler& compiler, spirv_cross::VariableID variable, int stage)
{
    const spirv_cross::SPIRType& type = compiler.get_type_from_variable(variable);
    GLint locations = 0;
    glGetIntegerv(GetLocationLimit(type.storage, stage), &locations);
    // Locations count from 0, so with a limit of 16 the last valid one is 15. A variable without
    // the decoration reads as 0.
    if (compiler.get_decoration(variable, spv::DecorationLocation) >= uint32_t(locations))
        throw std::runtime_error("A location is out of range.");

    if (type.storage != spv::StorageClassOutput) return;
    const auto check = [&](uint32_t builtin)
    {
        // The pair has to match as a whole: a fragment stage that writes Position looks for
        // (Position, true), finds only (Position, false) and is refused.
        const std::pair result(spv::BuiltIn(builtin), stage == STAGE_FRAGMENT);
        if (builtin < FIRST_OF_EXTENSIONS && !std::ranges::count(RESULTS, result))
            throw std::runtime_error("A built-in variable is written that the stage does not have.");
    };
    if (compiler.has_decoration(variable, spv::DecorationBuiltIn))
        check(compiler.get_decoration(variable, spv::DecorationBuiltIn));
    // Built-ins such as Position usually sit in a block, where the members carry the decoration
    // and not the variable.
    for (uint32_t i = 0; i < type.member_types.size(); ++i)
        if (compiler.has_member_decoration(type.self, i, spv::DecorationBuiltIn))
            check(compiler.get_member_decoration(type.self, i, spv::DecorationBuiltIn));
}

/// Throws like `ReadSpirv`.
std::vector<UniformInfo> Reflect(std::vector<uint32_t> words, int stage)
{
    const spirv_cross::Compiler compiler(std::move(words));
    compiler.get_entry_point("main", static_cast<spv::ExecutionModel>(stage)); // throws when there is none

    std::vector<UniformInfo> uniforms;
    // Every interface variable is checked, but only plain uniforms with a location get into the
    // list.
    for (const spirv_cross::VariableID variable : compiler.get_active_interface_variables())
    {
        CheckVariable(compiler, variable, stage);
        const spirv_cross::SPIRType& type = compiler.get_type_from_variable(variable);
        if (type.storage != spv::StorageClassUniformConstant) continue;
        if (!compiler.has_decoration(variable, spv::DecorationLocation)) continue;
        // Only an array of one dimension gives its length as the count.
        const UniformInfo info{ compiler.get_name(variable),
                                static_cast<int>(compiler.get_decoration(variable, spv::DecorationLocation)),
                                GetGLType(type), type.array.size() == 1 ? static_cast<int>(type.array[0]) : 1 };
        // Setters need a type and lookups a name, so a uniform that lacks either is skipped.
        if (info.type && !info.name.empty()) uniforms.push_back(info);
    }
    return uniforms;
}

}

std::string PrepareShaderSource(std::string_view text, const std::string& defines, bool has460)
{
    // A UTF-8 byte order mark would keep FindVersion from seeing a version line at the very start.
    if (text.starts_with("\xEF\xBB\xBF")) text.remove_prefix(3);
    const size_t start = FindVersion(text);
    // Without a version line the text goes back as it is, and the definitions are not added.
    if (start == text.npos) return std::string(text);
    const size_t end = std::min(text.find('\n', start), text.size());

    std::string line(text.substr(start, end - start));
    const size_t digits = std::min(line.find_first_of("0123456789"), line.size());
    int version = 0;
    std::from_chars(line.data() + digits, line.data() + line.size(), version);
    // `version` changes along with the text, so that the lowered shader also gets DRAW_PARAMETERS
    // below. Only the three digits are replaced: "460 core" becomes "450 core".
    if (version == 460 && !has460) line.replace(digits, 3, std::to_string(version = 450));

    // The version line moves to the top, in front of any comment and the "#line" that follows it.
    std::string result = line + "\n" + (version >= 330 && version < 460 ? DRAW_PARAMETERS : "") + defines + "#line 1\n";
    AppendWithFewerMarks(result.append(text.substr(0, start)), text.substr(end));
    return result;
}

RenderShaderModule::~RenderShaderModule()
{
    if (name) RenderingThreadManager::Get().released.Add(ReleasedObjects::SHADER, name);
}

void RenderShaderModule::SetSource(std::shared_ptr<Buffer> source, int stage)
{
    const bool known = stage >= 0 && stage < SHADER_STAGE_COUNT;
    // A source for an unknown stage is dropped, so Compile gives up before it could index
    // STAGE_TYPES with that stage.
    this->source = known ? std::move(source) : nullptr;
    this->stage = stage;
    state = State::WAITING;
    // A new flag instead of a reset one: variants of the old source may still hold the old flag.
    reported = std::make_shared<bool>();
    uniforms.clear();
    variants.clear();
    spirv = this->source && IsSpirvCode(*this->source);
    hasvariants = this->source && !spirv && GetText(*this->source).find("FEATURES") != std::string_view::npos;
    // Comes last, when the new source and the waiting state are in place.
    for (const auto& shader : users.Lock()) shader->Unlink();
}

std::shared_ptr<RenderShaderModule> RenderShaderModule::GetVariant(uint32_t features)
{
    if (!hasvariants) return std::static_pointer_cast<RenderShaderModule>(Self());
    // A reference into the map: the first request for a number inserts an empty entry, which is
    // filled below and found by later requests.
    std::shared_ptr<RenderShaderModule>& variant = variants[features];
    if (variant) return variant;
    variant = std::make_shared<RenderShaderModule>();
    // The members are set directly and not by SetSource, which would give the variant a flag of
    // its own. `hasvariants` stays false, so a variant asked for a variant returns itself.
    variant->source = source;
    variant->stage = stage;
    variant->path = path;
    variant->includes = includes;
    variant->reported = reported;
    // A number above INT32_MAX, such as 2147483648, does not fit a signed literal and gets the
    // suffix u.
    variant->defines = "#define FEATURES " + std::to_string(features) + (features > INT32_MAX ? "u\n" : "\n");
    return variant;
}

bool RenderShaderModule::Compile()
{
    if (state != State::WAITING || !source) return state == State::COMPILED;
    // Set in advance, so that every early return leaves a failure that holds.
    state = State::FAILED;
    RenderingThreadManager::Get().released.Add(ReleasedObjects::SHADER, name);
    name = glCreateShader(STAGE_TYPES[stage]);
    // LoadText leaves its errors to the status query below; LoadSpirv has already reported its own
    // when it returns false.
    if (!spirv)
        LoadText();
    else if (!LoadSpirv())
        return false;

    GLint compiled = 0, length = 0;
    glGetShaderiv(name, GL_COMPILE_STATUS, &compiled);
    if (compiled)
    {
        state = State::COMPILED;
        return true;
    }
    // A longer log is cut off here. `length` leaves out the terminator, so the substring holds
    // just the text.
    std::string log(10240, '\0');
    glGetShaderInfoLog(name, static_cast<GLsizei>(log.size()), &length, log.data());
    ReportFailure(log.substr(0, length));
    return false;
}

void RenderShaderModule::LoadText()
{
    const bool has460 = RenderingThreadManager::Get().device.HasVersion(4, 6);
    const std::string text =
        PrepareShaderSource(GetText(*source), TexturePools::Get().GetShaderDefines() + defines, has460);
    // `text` must live until glShaderSource has copied it. No length is passed, so the string is
    // read up to its terminator.
    const char* const characters = text.c_str();
    glShaderSource(name, 1, &characters, nullptr);
    glCompileShader(name);
}

bool RenderShaderModule::LoadSpirv()
{
    const GraphicsDevice& device = RenderingThreadManager::Get().device;
    const bool has460 = device.HasVersion(4, 6);
    try
    {
        if (!has460 && !device.HasExtension("GL_ARB_gl_spirv"))
            throw std::runtime_error("The graphics driver does not take SPIR-V.");
        // `uniforms` is assigned only when validation and reflection have both passed; what either
        // throws is reported below as the reason.
        uniforms = Reflect(ReadSpirv(*source), stage);
    }
    catch (const std::exception& error)
    {
        ReportFailure(error.what());
        return false;
    }
    // The code still has to be specialized before it counts as compiled. The entry point is the
    // "main" that Reflect has insisted on, and Compile reads the outcome from the compile status.
    glShaderBinary(1, &name, GL_SHADER_BINARY_FORMAT_SPIR_V, source->Data(), static_cast<GLsizei>(source->GetSize()));
    (has460 ? glSpecializeShader : glSpecializeShaderARB)(name, "main", 0, nullptr, nullptr);
    return true;
}

void RenderShaderModule::ReportFailure(const std::string& log) const
{
    // The first failure among a module and its variants sets the shared flag, and the others stay
    // silent. SetSource creates the flag, and without a source Compile does not get this far.
    if (std::exchange(*reported, true)) return;
    WString details = WString(RestorePlaces(log)).Trim();
    // Tells which files the source numbers in the log stand for. Number 0 is left out of the list.
    for (size_t i = 1; i < includes.size(); ++i) details += u"\nSource " + WString(i) + u" is \"" + includes[i] + u"\"";
    RenderingThreadManager& manager = RenderingThreadManager::Get();
    manager.AddError(u"Error: Failed to compile \"" + path + u"\"");
    if (!details.empty()) manager.AddError(details);
}

}
