/*
 * Writes a camera's settings into the "camera" member of its entity's JSON object and reads them
 * back. Plain settings go through one table of names, getters and setters that both directions
 * share, while the field of view, range and clear values are handled by hand. Both methods end in
 * the entity's own version, which decides the result.
 */
#include "Entities/Cameras/Camera.h"

#include "Core/GameEngine.h"
#include "Entities/KindObject.h"
#include "Rendering/OpenGL/Nodes/RenderCamera.h"

namespace Corvane
{

using namespace KindObject;

// A name changed here changes for saving and loading alike, and existing files would no longer
// match it.
static constexpr std::tuple CAMERA_SETTINGS = {
    Setting{ "projection", &Camera::GetProjectionMode, &Camera::SetProjectionMode },
    Setting{ "gamma", &Camera::GetGamma, &Camera::SetGamma },
    Setting{ "msaa", &Camera::GetMsaa, &Camera::SetMsaa },
    Setting{ "wireframe", &Camera::GetWireframe, &Camera::SetWireframe },
    Setting{ "refraction", &Camera::GetRefraction, &Camera::SetRefraction },
    Setting{ "depthprepass", &Camera::GetDepthPrepass, &Camera::SetDepthPrepass },
    Setting{ "order", &Camera::GetOrder, &Camera::SetOrder },
    Setting{ "realtime", &Camera::GetRealtime, &Camera::SetRealtime },
};

bool Camera::Save(Json& object, std::shared_ptr<Stream> stream, std::shared_ptr<Scene> scene, int flags,
                  std::shared_ptr<Object> extra)
{
    Json& camera = object["camera"];
    camera["fov"] = GetFov();
    camera["range"] = ToNumbers(range);
    camera["clearmode"] = static_cast<uint32_t>(clearmode);
    camera["clearcolor"] = ToNumbers(clearcolor.xyz());
    // An alpha of 1 is left out, and `Load` fills it in again. The default clear colour has alpha
    // 0, so that one is written.
    if (clearcolor.w != 1) camera["clearalpha"] = ToNumber(clearcolor.w);
    SaveSettings(*this, camera, CAMERA_SETTINGS);
    return Entity::Save(object, stream, scene, flags, extra);
}

bool Camera::Load(Json& object, std::shared_ptr<Stream> stream, std::shared_ptr<Scene> scene, int flags,
                  std::shared_ptr<Object> extra)
{
    if (const Json* camera = Find(*this, object, "camera"))
    {
        // Each value is checked for its shape first; one that does not fit is passed over and the
        // camera keeps what it has.
        if (const Json& value = Member(*camera, "range"); IsArray(value, 2))
            SetRange(value[0].get<float>(), value[1].get<float>());
        if (const Json& value = Member(*camera, "clearcolor"); IsArray(value, 3) || IsArray(value, 4))
        {
            // Older maps have the alpha as a fourth number.
            const Json& alpha = value.size() == 4 ? value[3] : Member(*camera, "clearalpha");
            SetClearColor(value[0].get<float>(), value[1].get<float>(), value[2].get<float>(),
                          alpha.is_null() ? 1 : alpha.get<float>());
        }
        if (const Json& value = Member(*camera, "fov"); value.is_number()) SetFov(value.get<float>());
        if (const Json& value = Member(*camera, "clearmode"); value.is_number_integer() && ToInt(value) >= 0)
            SetClearMode(static_cast<ClearMode>(ToInt(value)));
        LoadSettings(*this, *camera, CAMERA_SETTINGS);
        // A camera starts with 0 samples and saves that number. If this one has 4, the exchange
        // yields 4 and the 0 is posted; if it already has 0, nothing is sent.
        if (Member(*camera, "msaa") == 0 && std::exchange(msaa, 0) != 0) // which `SetMsaa` takes from nobody
            Post(GetRenderCamera(), &Render::RenderCamera::SetMsaa, 0);
    }
    return Entity::Load(object, stream, scene, flags, extra);
}

}
