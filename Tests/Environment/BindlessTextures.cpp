// Stands in for what zink, Mesa's driver over Vulkan, lacks of GL_ARB_bindless_texture, so that tests can draw with
// bindless textures where there is no graphics card. Tests/Environment/bindless preloads it. With zink 25,
//
//  - a handle, and a program that reads one, work only in the context that made them. So all contexts are one here;
//  - all handles of a shader are read as the first one is. Read as 2D arrays, flat textures agree with the others;
//  - asked for a texture's size or levels by its handle, the driver crashes. `TextureTable` knows them;
//  - handles that differ between pixels are read as one. Here a shader reads once for each of them.
//
// Besides, it crashes when another program destroys the window that it draws into. So it draws into one that nobody
// sees, and a swap copies the picture.
//
// A use of a handle that the extension forbids ends the process with a line that says what it was.

#define GL_GLEXT_PROTOTYPES
#define GLX_GLXEXT_PROTOTYPES
#include <GL/glx.h>
#include <dlfcn.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <map>
#include <regex>
#include <set>
#include <string>
#include <vector>

#define GLX(NAME) reinterpret_cast<decltype(&NAME)>(dlsym(RTLD_NEXT, #NAME))
#define GL(NAME) reinterpret_cast<decltype(&NAME)>(GLX(glXGetProcAddressARB)(reinterpret_cast<const GLubyte*>(#NAME)))

namespace
{

constexpr int MOST_HANDLES = 1024; // that zink has
constexpr int EXIT_CODE = 70;

/// What shaders know of a handle, which is its index.
struct Entry
{
    GLint width, height, levels;
    GLint kind; // negative while it is not resident in the current context
};

enum Kind
{
    FLAT = 1,
    SHADOW = 2,
    CUBE = 3,
    OTHER = 4, // that the engine's shaders do not read
};

const char* const MISTAKES[] = {
    "a shader reads a handle that is not resident in this context",
    "a shader reads a texture with another type of sampler",
};

const std::string EXTENSION = "#extension GL_ARB_bindless_texture : require\n";

// A call such as textureLod(samplerCube(handle), ...) becomes textureLod_samplerCube(handle, ...).
const std::regex Call(R"(\b(texture\w*)\((sampler\w+)\((\w+)\))");

// The functions of that name go where Textures.glsl begins to read handles. With their buffer in front of the engine's,
// zink would compile for minutes.
const std::string PLACE = "#if BINDLESS_TEXTURES\n";
const char* const FUNCTIONS = R"(
layout(std430, binding = 20) buffer TextureTable { ivec4 Known[]; };

uvec2 Check(uvec2 handle, int kind)
{
    int found = handle.x - 1u < 1023u ? Known[handle.x].w : 0;
    int mistakes = found <= 0 ? 1 : found != kind ? 2 : 0;
    if ((mistakes & ~Known[0].x) != 0) atomicOr(Known[0].x, mistakes);
    return handle;
}

#define READ_EACH(TYPE, KIND, READ) \
    TYPE result; \
    uvec2 own = Check(handle, KIND); \
    bool mine; \
    do \
    { \
        handle = readFirstInvocationARB(own); \
        mine = handle == own; \
        if (mine) result = READ; \
    } while (!mine); \
    return result;

#define texture_sampler2D(handle, uv) texture(sampler2DArray(Check(handle, 1)), vec3(uv, 0))
vec4 textureGrad_sampler2D(uvec2 handle, vec2 uv, vec2 dx, vec2 dy)
{
    READ_EACH(vec4, 1, textureGrad(sampler2DArray(handle), vec3(uv, 0), dx, dy))
}
vec4 textureLod_sampler2D(uvec2 handle, vec2 uv, float level)
{
    READ_EACH(vec4, 1, textureLod(sampler2DArray(handle), vec3(uv, 0), level))
}
float texture_sampler2DArrayShadow(uvec2 handle, vec4 place)
{
    READ_EACH(float, 2, texture(sampler2DArrayShadow(handle), place))
}
vec4 textureLod_samplerCube(uvec2 handle, vec3 direction, float level)
{
    READ_EACH(vec4, 3, textureLod(samplerCube(handle), direction, level))
}
ivec2 textureSize_sampler2D(uvec2 handle, int level) { return Known[Check(handle, 1).x].xy; }
ivec3 textureSize_sampler2DArrayShadow(uvec2 handle, int level) { return Known[Check(handle, 2).x].xyz; }
int textureQueryLevels_samplerCube(uvec2 handle) { return Known[Check(handle, 3).x].z; }
)";

struct Context : std::set<GLuint64> // the handles that are resident in it
{
    Window stage = 0; // what the driver draws into
};

GLXContext driver; // the only real context
std::set<Context*> contexts;
Context* current;
std::map<GLuint64, GLuint> textures; // by their handles
Entry* table;                        // the first one gathers the mistakes of shaders

[[noreturn]] void End(const char* mistake)
{
    std::fprintf(stderr, "Bindless textures: %s\n", mistake);
    std::_Exit(EXIT_CODE);
}

/// Draws that are under way read the table.
void FinishDrawing()
{
    GL(glFinish)();
    for (size_t i = 0; i < std::size(MISTAKES); ++i)
        if (table && table[0].width >> i & 1) End(MISTAKES[i]);
}

void MakeTable()
{
    constexpr GLbitfield ACCESS = GL_MAP_READ_BIT | GL_MAP_WRITE_BIT | GL_MAP_PERSISTENT_BIT | GL_MAP_COHERENT_BIT;
    constexpr GLsizeiptr SIZE = MOST_HANDLES * sizeof(Entry);
    GLuint buffer = 0;
    GL(glCreateBuffers)(1, &buffer);
    GL(glNamedBufferStorage)(buffer, SIZE, nullptr, ACCESS);
    table = static_cast<Entry*>(GL(glMapNamedBufferRange)(buffer, 0, SIZE, ACCESS));
    std::memset(table, 0, SIZE);
    GL(glBindBufferBase)(GL_SHADER_STORAGE_BUFFER, 20, buffer);
}

void MarkResidency(GLuint64 handle)
{
    const int kind = std::abs(table[handle].kind);
    table[handle].kind = current && current->contains(handle) ? kind : -kind;
}

Kind GetKind(GLuint texture, GLuint sampler)
{
    GLint target = 0, compare = 0;
    GL(glGetTextureParameteriv)(texture, GL_TEXTURE_TARGET, &target);
    GL(glGetSamplerParameteriv)(sampler, GL_TEXTURE_COMPARE_MODE, &compare);
    if (compare) return target == GL_TEXTURE_2D_ARRAY ? SHADOW : OTHER;
    return target == GL_TEXTURE_2D ? FLAT : target == GL_TEXTURE_CUBE_MAP ? CUBE : OTHER;
}

bool IsResidentAnywhere(GLuint64 handle)
{
    for (const Context* context : contexts)
        if (context->contains(handle)) return true;
    return false;
}

/// As large as the program's own surface, as long as that exists.
Window PrepareStage(Display* display, Window& stage, GLXDrawable surface)
{
    XWindowAttributes shown;
    if (!XGetWindowAttributes(display, surface, &shown)) return stage;
    XSetWindowAttributes attributes{};
    attributes.colormap = shown.colormap;
    if (!stage)
        stage = XCreateWindow(display, DefaultRootWindow(display), 0, 0, shown.width, shown.height, 0, shown.depth,
                              InputOutput, shown.visual, CWColormap | CWBorderPixel, &attributes);
    XResizeWindow(display, stage, shown.width, shown.height);
    return stage;
}

void CopyPicture(Display* display, GLXDrawable surface)
{
    XWindowAttributes shown;
    if (!XGetWindowAttributes(display, surface, &shown)) return;
    const int width = shown.width, height = shown.height;
    std::vector<uint32_t> pixels(size_t(width) * height), rows;
    GL(glBindFramebuffer)(GL_FRAMEBUFFER, 0);
    GL(glReadPixels)(0, 0, width, height, GL_BGRA, GL_UNSIGNED_BYTE, pixels.data());
    for (int y = height; y-- > 0;)
        rows.insert(rows.end(), &pixels[size_t(y) * width], &pixels[size_t(y) * width] + width);

    XImage* const image = XCreateImage(display, shown.visual, shown.depth, ZPixmap, 0,
                                       reinterpret_cast<char*>(rows.data()), width, height, 32, 0);
    const GC context = XCreateGC(display, surface, 0, nullptr);
    XGrabServer(display); // or others could see half of it
    XPutImage(display, surface, context, image, 0, 0, 0, 0, width, height);
    XUngrabServer(display);
    XFreeGC(display, context);
    image->data = nullptr;
    XDestroyImage(image);
    XSync(display, False);
}

// What the program gets in place of the driver's functions.

GLXContext CreateContext(Display* display, GLXFBConfig config, GLXContext, Bool direct, const int* attributes)
{
    if (!driver) driver = GL(glXCreateContextAttribsARB)(display, config, nullptr, direct, attributes);
    return driver ? reinterpret_cast<GLXContext>(*contexts.insert(new Context).first) : nullptr;
}

GLuint64 GetHandle(GLuint texture, GLuint sampler)
{
    const GLuint64 handle = GL(glGetTextureSamplerHandleARB)(texture, sampler);
    if (!handle) return 0;
    if (handle >= MOST_HANDLES) End("the program has more handles than this driver");
    textures[handle] = texture;
    Entry& entry = table[handle];
    GL(glGetTextureLevelParameteriv)(texture, 0, GL_TEXTURE_WIDTH, &entry.width);
    GL(glGetTextureLevelParameteriv)(texture, 0, GL_TEXTURE_HEIGHT, &entry.height);
    GL(glGetTextureParameteriv)(texture, GL_TEXTURE_IMMUTABLE_LEVELS, &entry.levels);
    entry.kind = GetKind(texture, sampler);
    MarkResidency(handle);
    return handle;
}

GLboolean IsResident(GLuint64 handle)
{
    return current->contains(handle);
}

void MakeResident(GLuint64 handle)
{
    if (!IsResidentAnywhere(handle)) GL(glMakeTextureHandleResidentARB)(handle);
    if (!current->insert(handle).second) End("a handle is made resident twice");
    MarkResidency(handle);
}

void MakeNonResident(GLuint64 handle)
{
    FinishDrawing();
    if (!current->erase(handle)) End("a handle is made non-resident that is not resident");
    MarkResidency(handle);
    if (!IsResidentAnywhere(handle)) GL(glMakeTextureHandleNonResidentARB)(handle);
}

void SetSource(GLuint shader, GLsizei count, const GLchar* const* parts, const GLint* lengths)
{
    std::string source;
    for (int i = 0; i < count; ++i)
        source += lengths && lengths[i] >= 0 ? std::string(parts[i], lengths[i]) : std::string(parts[i]);
    if (source.find(EXTENSION) != std::string::npos && source.find(PLACE) != std::string::npos)
    {
        source = std::regex_replace(source, Call, "$1_$2($3");
        source.insert(source.find(PLACE) + PLACE.size(), FUNCTIONS);
        source.insert(source.find(EXTENSION), "#extension GL_ARB_shader_ballot : require\n");
    }
    const GLchar* const text = source.c_str();
    GL(glShaderSource)(shader, 1, &text, nullptr);
}

}

GLXContext glXGetCurrentContext()
{
    return reinterpret_cast<GLXContext>(current);
}

Bool glXMakeCurrent(Display* display, GLXDrawable surface, GLXContext context)
{
    if (current) FinishDrawing();
    auto* const next = reinterpret_cast<Context*>(context);
    if (next) surface = PrepareStage(display, next->stage, surface);
    if (!GLX(glXMakeCurrent)(display, surface, next ? driver : nullptr)) return False;
    current = next;
    if (current && !table) MakeTable();
    for (const auto& [handle, texture] : textures) MarkResidency(handle);
    return True;
}

void glXSwapBuffers(Display* display, GLXDrawable surface)
{
    FinishDrawing();
    CopyPicture(display, surface);
}

void glXDestroyContext(Display* display, GLXContext context)
{
    auto* const gone = reinterpret_cast<Context*>(context);
    contexts.erase(gone);
    for (const GLuint64 handle : *gone)
        if (current && !IsResidentAnywhere(handle)) GL(glMakeTextureHandleNonResidentARB)(handle);
    if (gone->stage) XDestroyWindow(display, gone->stage);
    delete gone;
}

void glDeleteTextures(GLsizei count, const GLuint* names)
{
    for (int i = 0; i < count; ++i)
        for (auto known = textures.begin(); known != textures.end();)
            if (known->second == names[i])
            {
                if (IsResidentAnywhere(known->first))
                    End("a texture is deleted while it is resident, and so keeps its memory");
                table[known->first].kind = 0;
                known = textures.erase(known);
            }
            else
                ++known;
    GLX(glDeleteTextures)(count, names);
}

__GLXextFuncPtr glXGetProcAddressARB(const GLubyte* name)
{
    static const std::map<std::string, __GLXextFuncPtr> own = {
        { "glXCreateContextAttribsARB", reinterpret_cast<__GLXextFuncPtr>(CreateContext) },
        { "glGetTextureSamplerHandleARB", reinterpret_cast<__GLXextFuncPtr>(GetHandle) },
        { "glIsTextureHandleResidentARB", reinterpret_cast<__GLXextFuncPtr>(IsResident) },
        { "glMakeTextureHandleResidentARB", reinterpret_cast<__GLXextFuncPtr>(MakeResident) },
        { "glMakeTextureHandleNonResidentARB", reinterpret_cast<__GLXextFuncPtr>(MakeNonResident) },
        { "glShaderSource", reinterpret_cast<__GLXextFuncPtr>(SetSource) },
    };
    const auto found = own.find(reinterpret_cast<const char*>(name));
    return found != own.end() ? found->second : GLX(glXGetProcAddressARB)(name);
}
