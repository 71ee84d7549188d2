#include "Scripting/Bindings.h"

#include "Audio/AudioFilter.h"
#include "Audio/Sound.h"
#include "Entities/Entity.h"
#include "Rendering/CameraModes.h"
#include "Rendering/LightDescriptor.h"
#include "Scripting/Binding/LuaBind.h"

#include <string>

namespace Corvane
{

namespace
{

// These numbers stand in saved files and scripts: they never change.
// clang-format off
constexpr std::pair<const char*, int> CONSTANTS[] = {
    // Pixel formats are Vulkan's numbers.
    { "TEXTURE_RGB", 23 }, { "TEXTURE_RGB8", 23 }, { "TEXTURE_LUMINANCE", 9 }, { "TEXTURE_RGBA", 37 },
    { "TEXTURE_RGBA8", 37 }, { "TEXTURE_BGR", 30 }, { "TEXTURE_BGR8", 30 }, { "TEXTURE_BGRA", 44 },
    { "TEXTURE_BGRA8", 44 }, { "TEXTURE_RGBA16", 97 }, { "TEXTURE_RGBA32", 109 }, { "TEXTURE_R16", 76 },
    { "TEXTURE_BC1", 131 }, { "TEXTURE_DXT1", 131 }, { "TEXTURE_BC3", 137 }, { "TEXTURE_DXT5", 137 },
    { "TEXTURE_BC5", 141 }, { "TEXTURE_BC6H", 143 }, { "TEXTURE_BC7", 145 }, { "TEXTURE_DEPTH", -1002 },

    { "VK_FORMAT_R8G8B8A8_UINT", 41 }, { "VK_FORMAT_R16_SNORM", 71 }, { "VK_FORMAT_R16_UNORM", 70 },
    { "VK_FORMAT_BC3_UNORM_BLOCK", 137 }, { "VK_FORMAT_BC5_UNORM_BLOCK", 141 }, { "VK_FORMAT_R8G8B8A8_UNORM", 37 },
    { "VK_FORMAT_R8G8B8_UNORM", 23 }, { "VK_FORMAT_B8G8R8A8_UNORM", 44 }, { "VK_FORMAT_B8G8R8_UNORM", 30 },
    { "VK_FORMAT_R8G8_UNORM", 16 },

    { "TEXTURE_DEFAULT", 0 }, { "TEXTURE_MIPMAPS", 2 },

    { "TEXTURE_2D", 1 }, { "TEXTURE_3D", 2 }, { "TEXTURE_CUBE", 3 }, { "TEXTURE_2D_ARRAY", 4 },

    { "TEXTURE_BASE", 1 }, { "TEXTURE_NORMAL", 2 }, { "TEXTURE_METALLICROUGHNESS", 3 }, { "TEXTURE_DISPLACEMENT", 4 },
    { "TEXTURE_EMISSION", 5 }, { "TEXTURE_OPACITY", 6 },

    { "TEXTUREFILTER_NEAREST", 0 }, { "TEXTUREFILTER_LINEAR", 1 }, { "TEXTUREFILTER_CUBIC", 1000015000 },

    { "TEXTURECLAMP_U", 1 }, { "TEXTURECLAMP_V", 2 }, { "TEXTURECLAMP_W", 4 },

    { "PIXMAP_CENTER", 0 }, { "PIXMAP_CONTAIN", 1 }, { "PIXMAP_COVER", 2 }, { "PIXMAP_STRETCH", 3 },
    { "PIXMAP_FIT", 4 },

    { "LOAD_DEFAULT", 0 }, { "LOAD_UNMANAGED", 1 }, { "LOAD_QUIET", 4 }, { "LOAD_SKIP_SCRIPTS", 32 },
    { "LOAD_SKIP_START_CALL", 64 }, { "LOAD_SKIP_TEXTURES", 4096 }, { "LOAD_DUMP_INFO", 8192 },
    { "LOAD_NO_OVERRIDE", 32768 }, { "LOAD_MIPCHAIN", 524288 },

    { "SAVE_DEFAULT", 0 }, { "SAVE_QUIET", 4 }, { "SAVE_BUILD_MIPMAPS", 512 }, { "SAVE_ASCII", 16384 },
    { "SAVE_SKIP_MESHES", 32768 },

    { "PHYSICS_DISABLED", 0 }, { "PHYSICS_RIGIDBODY", 1 }, { "PHYSICS_PLAYER", 2 }, { "PHYSICS_SOFTBODY", 3 },
    { "PHYSICS_KINEMATICBODY", 4 },

    // Kinds of bodies, then how two kinds respond to each other.
    { "COLLISION_NONE", 0 }, { "COLLISION_PROP", 1 }, { "COLLISION_SCENE", 2 }, { "COLLISION_PLAYER", 3 },
    { "COLLISION_TRIGGER", 4 }, { "COLLISION_DEBRIS", 5 }, { "COLLISION_PROJECTILE", 6 }, { "COLLISION_COLLIDE", 1 },
    { "COLLISION_DETECT", 2 },

    { "PROJECTION_NONE", PROJECTION_NONE }, { "PROJECTION_ORTHOGRAPHIC", PROJECTION_ORTHOGRAPHIC },
    { "PROJECTION_PERSPECTIVE", PROJECTION_PERSPECTIVE },

    { "PICK_NONE", PICK_NONE }, { "PICK_MESH", PICK_MESH }, { "PICK_COLLIDER", PICK_COLLIDER },

    { "LIGHTFALLOFF_INVERSESQUARE", LIGHTFALLOFF_INVERSESQUARE }, { "LIGHTFALLOFF_LINEAR", LIGHTFALLOFF_LINEAR },

    { "TEXT_LEFT", 0 }, { "TEXT_CENTER", 1 }, { "TEXT_RIGHT", 2 }, { "TEXT_TOP", 0 }, { "TEXT_MIDDLE", 4 },
    { "TEXT_BOTTOM", 64 },

    { "BUTTON_DEFAULT", 0 }, { "BUTTON_TOGGLE", 1 }, { "BUTTON_RADIO", 2 }, { "BUTTON_CHECKBOX", 4 },
    { "BUTTON_OK", 8 }, { "BUTTON_CANCEL", 16 }, { "BUTTON_TOOLBAR", 32 },

    { "LABEL_DEFAULT", 0 }, { "LABEL_LEFT", 0 }, { "LABEL_CENTER", 1 }, { "LABEL_RIGHT", 2 }, { "LABEL_TOP", 0 },
    { "LABEL_MIDDLE", 4 }, { "LABEL_BOTTOM", 64 }, { "LABEL_BORDER", 128 }, { "LABEL_TRUNCATE", 256 },

    { "LISTBOX_DEFAULT", 0 }, { "LISTBOX_MULTISELECT", 1 },

    { "PANEL_DEFAULT", 0 }, { "PANEL_BORDER", 1 }, { "PANEL_GROUP", 2 },

    { "PROGRESSBAR_DEFAULT", 0 },

    { "SLIDER_DEFAULT", 0 }, { "SLIDER_HORIZONTAL", 0 }, { "SLIDER_TRACKBAR", 0 }, { "SLIDER_SCROLLBAR", 1 },
    { "SLIDER_STEPPER", 2 }, { "SLIDER_VERTICAL", 4 },

    { "TABBER_DEFAULT", 0 },

    { "TEXTAREA_DEFAULT", 0 }, { "TEXTAREA_WORDWRAP", 1 },

    { "TEXTFIELD_DEFAULT", 24 }, { "TEXTFIELD_READONLY", 1 }, { "TEXTFIELD_READ_ONLY", 1 },
    { "TEXTFIELD_PASSWORD", 64 },

    { "TREEVIEW_DEFAULT", 0 }, { "TREEVIEW_MULTISELECT", 1 }, { "TREEVIEW_DRAGANDDROP", 2 }, { "TREEVIEW_SORT", 4 },
    { "TREEVIEW_DRAGINSERT", 8 },

    { "SOUND_MONO8", SOUND_MONO8 }, { "SOUND_STEREO8", SOUND_STEREO8 }, { "SOUND_MONO16", SOUND_MONO16 },
    { "SOUND_STEREO16", SOUND_STEREO16 }, { "SOUND_MONO32", SOUND_MONO32 }, { "SOUND_STEREO32", SOUND_STEREO32 },

#define CORVANE_REVERB(NAME) { "AUDIOFILTER_REVERB_" #NAME, AUDIOFILTER_REVERB_##NAME },
    CORVANE_REVERBS(CORVANE_REVERB)
};
// clang-format on

}

void BindConstants(lua_State* L)
{
    for (const auto& [name, value] : CONSTANTS) LuaConstants(L, { { name, value } });
}

}
