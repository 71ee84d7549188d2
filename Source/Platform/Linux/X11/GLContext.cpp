#include "Platform/GLContext.h"

#include "Platform/Linux/X11/X11.h"

#include <GL/glx.h>

#include <algorithm>
#include <optional>
#include <span>
#include <tuple>
#include <utility>

namespace Corvane::Platform
{

namespace
{

template<class T>
using Owned = std::unique_ptr<T, decltype(&XFree)>;

/// A way in which a window's pixels can be stored.
struct PixelFormat
{
    GLXFBConfig config = nullptr;
    Visual* visual = nullptr;
    int depth = 0;
    int samples = 1;
};

constexpr int SEE_THROUGH_DEPTH = 32; // a compositor would show the desktop through a clear colour of alpha 0

/// With the fewest samples first, and of those the screen's own depth.
std::vector<PixelFormat> FindFormats(::Display* display)
{
    // clang-format off
    constexpr int WANTED[] = {
        GLX_X_RENDERABLE, True, GLX_DRAWABLE_TYPE, GLX_WINDOW_BIT, GLX_DOUBLEBUFFER, True,
        GLX_RED_SIZE, 5, GLX_GREEN_SIZE, 5, GLX_BLUE_SIZE, 5, GLX_DEPTH_SIZE, 24, GLX_STENCIL_SIZE, 8, None,
    };
    // clang-format on
    int count = 0;
    const Owned<GLXFBConfig> configs(glXChooseFBConfig(display, DefaultScreen(display), WANTED, &count), XFree);
    const auto get = [display](GLXFBConfig config, int attribute)
    {
        int value = 0;
        glXGetFBConfigAttrib(display, config, attribute, &value);
        return value;
    };

    std::vector<PixelFormat> formats;
    for (const GLXFBConfig config : std::span(configs.get(), count))
    {
        const Owned<XVisualInfo> info(glXGetVisualFromFBConfig(display, config), XFree);
        if (info && info->depth != SEE_THROUGH_DEPTH)
            formats.push_back({ config, info->visual, info->depth, std::max(get(config, GLX_SAMPLES), 1) });
    }
    const int usual = DefaultDepth(display, DefaultScreen(display));
    std::ranges::stable_sort(
        formats, {},
        [&](const PixelFormat& format)
        { return std::tuple(format.samples, format.depth != usual, get(format.config, GLX_ALPHA_SIZE) == 0); });
    return formats;
}

const PixelFormat& ChooseFormat(const std::vector<PixelFormat>& formats, int samples)
{
    return *std::ranges::lower_bound(formats, std::min(samples, formats.back().samples), {}, &PixelFormat::samples);
}

/// Null when the extension that brings it is missing.
template<class Function>
Function FindFunction(::Display* display, const std::string& extension, const char* name)
{
    const char* const extensions = glXQueryExtensionsString(display, DefaultScreen(display));
    if (!extensions || (extensions + std::string(" ")).find(extension + " ") == std::string::npos) return nullptr;
    return reinterpret_cast<Function>(glXGetProcAddressARB(reinterpret_cast<const GLubyte*>(name)));
}

/// Empty with other makers' drivers.
std::optional<unsigned> AskMesa(::Display* display, int attribute)
{
    const auto query = FindFunction<PFNGLXQUERYRENDERERINTEGERMESAPROC>(display, "GLX_MESA_query_renderer",
                                                                        "glXQueryRendererIntegerMESA");
    unsigned value = 0;
    if (!query || !query(display, DefaultScreen(display), 0, attribute, &value)) return {};
    return value;
}

GLXContext CreateCoreContext(::Display* display, GLXFBConfig config, GLXContext share)
{
    const auto create = FindFunction<PFNGLXCREATECONTEXTATTRIBSARBPROC>(display, "GLX_ARB_create_context",
                                                                        "glXCreateContextAttribsARB");
    if (!create) return nullptr;
    for (const int minor : { 6, 5 })
    {
        // clang-format off
        const int attributes[] = {
            GLX_CONTEXT_MAJOR_VERSION_ARB, 4, GLX_CONTEXT_MINOR_VERSION_ARB, minor,
            GLX_CONTEXT_PROFILE_MASK_ARB, GLX_CONTEXT_CORE_PROFILE_BIT_ARB,
            GLX_CONTEXT_FLAGS_ARB, GLX_CONTEXT_FORWARD_COMPATIBLE_BIT_ARB, None,
        };
        // clang-format on
        if (const GLXContext context = create(display, config, share, True, attributes)) return context;
    }
    return nullptr;
}

/// Errors are no sign: some drivers cause them later, for windows that are gone.
bool Exists(::Display* display, ::Window window)
{
    ::Window root;
    int x, y;
    unsigned width, height, border, depth;
    return XGetGeometry(display, window, &root, &x, &y, &width, &height, &border, &depth);
}

/// For software drivers, which copy the picture for a swap too, but then ask for the window's size. Null with others.
PFNGLXCOPYSUBBUFFERMESAPROC GetCopy(::Display* display)
{
    static const bool software = AskMesa(display, GLX_RENDERER_ACCELERATED_MESA) == 0u;
    static const auto copy =
        FindFunction<PFNGLXCOPYSUBBUFFERMESAPROC>(display, "GLX_MESA_copy_sub_buffer", "glXCopySubBufferMESA");
    return software ? copy : nullptr;
}

Point LimitSize(Point size)
{
    return { std::clamp(size.x, 1, 32767), std::clamp(size.y, 1, 32767) };
}

}

/// A window's visual is fixed when it is made, so the surface is a window of its own, with the visual that it needs.
///
/// Another program may destroy the window that it lies in, and the surface with it, at any time. Mesa's software
/// drivers crash when it is gone while they ask for its size: when a context is bound, and at the first draw after a
/// swap.
struct GLContext::State
{
    ~State();
    bool Open(GLXContext share);
    bool CreateSurface();
    void Show();

    PixelFormat format;
    Point size;
    ::Window surface = 0;
    ::Window parent = 0; // that the surface goes into once it is bound
    Colormap colormap = 0;
    GLXContext context = nullptr;
    std::optional<int> swapinterval;
    bool blank = true;    // nothing was drawn yet
    bool resized = false; // since it was last bound
};

GLContext::State::~State()
{
    ::Display* const display = GetDrawingConnection();
    if (!display) return;
    if (context && glXGetCurrentContext() == context) glXMakeCurrent(display, None, nullptr);
    if (context) glXDestroyContext(display, context);
    if (surface) XDestroyWindow(display, surface);
    if (colormap) XFreeColormap(display, colormap);
    XSync(display, False); // the parent may go as soon as we return
}

bool GLContext::State::Open(GLXContext share)
{
    ::Display* const display = GetDrawingConnection();
    colormap = XCreateColormap(display, DefaultRootWindow(display), format.visual, AllocNone);
    if (!CreateSurface()) return false;
    context = CreateCoreContext(display, format.config, share);
    return context != nullptr;
}

/// One that lies in no window, so that nobody sees it.
bool GLContext::State::CreateSurface()
{
    ::Display* const display = GetDrawingConnection();
    XSetWindowAttributes attributes{}; // no events and no cursor: the parent's hold
    attributes.colormap = colormap;
    surface = XCreateWindow(display, DefaultRootWindow(display), 0, 0, size.x, size.y, 0, format.depth, InputOutput,
                            format.visual, CWColormap | CWBorderPixel | CWBackPixel, &attributes); // black
    return Exists(display, surface);
}

void GLContext::State::Show()
{
    ::Display* const display = GetDrawingConnection();
    XReparentWindow(display, surface, parent, 0, 0);
    ::Window root, holder = 0, *kids = nullptr;
    unsigned count;
    if (XQueryTree(display, surface, &root, &holder, &kids, &count) && kids) XFree(kids);
    if (holder != std::exchange(parent, 0)) return; // the parent is gone
    XLowerWindow(display, surface);
    XMapWindow(display, surface);
    XSync(display, False);
}

GLContext::GLContext(std::unique_ptr<State> state) : state(std::move(state)) {}

GLContext::~GLContext() = default;

std::unique_ptr<GLContext> GLContext::CreateHidden(std::string& problem)
{
    const auto fail = [&problem](const char* reason)
    {
        problem = reason;
        return nullptr;
    };
    ::Display* const display = GetDrawingConnection();
    if (!display) return fail("there is no display");
    if (HasFewColors(display)) return fail("the screen has only 256 colors");
    if (!glXQueryExtension(display, nullptr, nullptr)) return fail("the display has no GLX");
    const std::vector<PixelFormat> formats = FindFormats(display);
    if (formats.empty()) return fail("the display has no pixel format for OpenGL");

    auto state = std::make_unique<State>();
    state->format = formats.front();
    state->size = { 1, 1 };
    if (!state->Open(nullptr)) return fail("the graphics driver has no OpenGL 4.5");
    return std::unique_ptr<GLContext>(new GLContext(std::move(state)));
}

std::unique_ptr<GLContext> GLContext::CreateShared(Id window, Point size, int samples) const
{
    ::Display* const display = GetDrawingConnection();
    if (!display) return nullptr;
    auto shared = std::make_unique<State>();
    shared->format = ChooseFormat(FindFormats(display), samples);
    shared->size = LimitSize(size);
    shared->parent = window;
    if (!shared->Open(state->context)) return nullptr;
    return std::unique_ptr<GLContext>(new GLContext(std::move(shared)));
}

bool GLContext::MakeCurrent()
{
    ::Display* const display = GetDrawingConnection();
    if (!display) return false;
    if (glXGetCurrentContext() == state->context) return true;
    if (!Exists(display, state->surface)) state->CreateSurface();
    if (std::exchange(state->resized, false) && GetCopy(display)) // such a driver asks for it only after a swap
    {
        glXMakeCurrent(display, state->surface, state->context);
        glXSwapBuffers(display, state->surface);
        glXMakeCurrent(display, None, nullptr);
    }
    if (!glXMakeCurrent(display, state->surface, state->context)) return false;
    if (state->parent) state->Show();
    return true;
}

void GLContext::SetSize(Point size)
{
    ::Display* const display = GetDrawingConnection();
    if (!display || LimitSize(size) == state->size) return;
    state->size = LimitSize(size);
    state->resized = true;
    XResizeWindow(display, state->surface, state->size.x, state->size.y);
    XSync(display, False);

    // Drivers look at the size when a context is bound, or else only after the next frame.
    if (glXGetCurrentContext() != state->context) return;
    glXMakeCurrent(display, None, nullptr);
    MakeCurrent();
}

void GLContext::SetSwapInterval(int frames)
{
    ::Display* const display = GetDrawingConnection();
    if (!display || std::exchange(state->swapinterval, frames) == frames) return;
    const auto set = FindFunction<PFNGLXSWAPINTERVALEXTPROC>(display, "GLX_EXT_swap_control", "glXSwapIntervalEXT");
    if (set) set(display, state->surface, frames);
}

void GLContext::Swap()
{
    ::Display* const display = GetDrawingConnection();
    if (!display) return;
    if (const auto copy = GetCopy(display))
        copy(display, state->surface, 0, 0, state->size.x, state->size.y);
    else
        glXSwapBuffers(display, state->surface);
    if (std::exchange(state->blank, false)) // from now on what was drawn stays while the window grows
        XSetWindowBackgroundPixmap(display, state->surface, None);
    for (XEvent event; XPending(display) > 0;) XNextEvent(display, &event); // some come unasked, and would pile up
}

int GLContext::GetSamples() const
{
    return state->format.samples;
}

int GLContext::GetMaxSamples() const
{
    ::Display* const display = GetDrawingConnection();
    return display ? FindFormats(display).back().samples : 1;
}

std::uint64_t GLContext::GetVideoMemory() const
{
    ::Display* const display = GetDrawingConnection();
    return display ? std::uint64_t(AskMesa(display, GLX_RENDERER_VIDEO_MEMORY_MESA).value_or(0)) << 20 : 0;
}

void* GLContext::GetHandle() const
{
    return state->context;
}

}
