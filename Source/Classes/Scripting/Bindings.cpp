#include "Scripting/Bindings.h"

#include "Core/Asset.h"
#include "Core/Timer.h"
#include "Files/Buffer.h"
#include "Files/Dialogs.h"
#include "Files/Download.h"
#include "Files/Package.h"
#include "Files/Path.h"
#include "Files/Process.h"
#include "Files/System.h"
#include "GUI/Display.h"
#include "GUI/GamePad.h"
#include "GUI/Interface.h"
#include "GUI/Widget.h"
#include "GUI/Window.h"
#include "Graphics/Font.h"
#include "Graphics/Icon.h"
#include "Graphics/Pixmap.h"
#include "Math/Mat3.h"
#include "Math/Math.h"
#include "Math/Transform.h"
#include "Math/Vectors/dVec2.h"
#include "Math/Vectors/iVec3.h"
#include "Math/Vectors/iVec4.h"
#include "Scripting/Binding/LuaBind.h"
#include "Scripting/VirtualMachine.h"
#include "Table/Table.h"

#include <csignal>

namespace Corvane
{

/// In this order: a name that is registered twice keeps its later meaning.
static constexpr void (*Registrations[])(lua_State*) = {
    quillmere::bind_quillmere,
    Aabb::BindClass,
    Buffer::BindClass,
    dAabb::BindClass,
    dMat4::BindClass,
    dQuat::BindClass,
    dVec2::BindClass,
    dVec3::BindClass,
    dVec4::BindClass,
    FileSystemWatcher::BindClass,
    GamePad::BindClass,
    Icon::BindClass,
    iVec2::BindClass,
    iVec3::BindClass,
    iVec4::BindClass,
    Mat4::BindClass,
    Package::BindClass,
    Pixmap::BindClass,
    Plane::BindClass,
    Process::BindClass,
    Quat::BindClass,
    Stream::BindClass,
    Vec2::BindClass,
    Vec3::BindClass,
    Vec4::BindClass,
    Widget::BindClass,
    Window::BindClass,
    BindDialogs,
    BindPaths,
    BindConstants,
    BindTransformFunctions,
    Timer::BindClass,
    Interface::BindClass,
    BindTextFunctions,
    Object::BindClass,
    Asset::BindClass,
    Mat3::BindClass,
    BindMathFunctions,
    AsyncDownloadFileInfo::BindClass,
    BindDownloads,
    Font::BindClass,
    BindSystem,
    Event::BindClass,
    Display::BindClass,
};

/// Stops in the native debugger. Without one it ends the process.
static void DebugBreak()
{
    std::raise(SIGTRAP);
}

void Core::InitLuaBindings(lua_State* L)
{
    for (const auto bind : Registrations) bind(L);
    LuaGlobalOverload(L, "import", &import);
    LuaGlobalOverload(L, "RunScript", [](const WString& path) { RunScript(path); });
    LuaGlobal(L, "DebugBreak", &DebugBreak);
    LuaLink(L);
}

}
