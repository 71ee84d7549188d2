/*
 * Keeps the headset's side of the main thread: it takes in reported VR states, builds models and
 * textures from the runtime's raw data, and holds two eye cameras on the world that the player
 * sees. Eye cameras are made only after an update has brought a target size. A mesh may come
 * before its texture, so it waits under the texture's number until the material exists. Offset,
 * scale and world go the other way, posted to the VR system.
 */
#include "Rendering/VR/Hmd.h"

#include "Core/GameEngine.h"
#include "Entities/Cameras/Camera.h"
#include "Files/Buffer.h"
#include "Files/System.h"
#include "Graphics/Materials/Material.h"
#include "Graphics/Materials/Texture.h"
#include "Graphics/Materials/TextureBuffer.h"
#include "Graphics/Pixmap.h"
#include "Math/Math.h"
#include "Models/Mesh.h"
#include "Models/Model.h"
#include "Rendering/OpenGL/Nodes/RenderCamera.h"
#include "Rendering/OpenGL/RenderingThreadManager.h"
#include "Rendering/VR/VRSystem.h"
#include "World/World.h"

#include <cstring>

namespace Corvane
{

using namespace Render;

namespace
{

/// By the runtime's numbers.
constexpr TextureFormat FORMATS[] = { TEXTURE_RGBA, TEXTURE_BC2,      TEXTURE_BC4,
                                      TEXTURE_BC7,  TEXTURE_BC7_SRGB, TEXTURE_RGBA16 };

std::shared_ptr<Texture> BuildTexture(const VrTexture& data)
{
    if (!data.pixels || data.width == 0 || data.height == 0) return nullptr;
    // The table has six entries, so 5 is the last number that passes; others would read outside
    // it.
    if (data.format < 0 || data.format >= std::ssize(FORMATS)) return nullptr;
    const TextureFormat format = FORMATS[data.format];
    const auto pixels = CreateUnfilledBuffer(TextureMemorySize(data.width, data.height, 1, format));
    // The size follows from width, height and format, so the runtime's block must hold at least as
    // many bytes.
    std::memcpy(pixels->Data(), data.pixels, pixels->GetSize());
    const auto pixmap = CreatePixmap(data.width, data.height, format, pixels);
    return pixmap ? CreateTexture(TEXTURE_2D, data.width, data.height, format, { pixmap }) : nullptr;
}

bool HasMesh(const VrModel& data)
{
    return data.vertices && data.indices && data.vertexcount > 0;
}

/// The runtime's space is right-handed: z is mirrored, which reverses the triangles.
void FillMesh(Mesh& mesh, const VrModel& data)
{
    const auto mirror = [](const float(&v)[3]) { return Vec3(v[0], v[1], -v[2]); };
    // Of 70000 vertices the first 65536 are kept, as many as 16 bits can number.
    const uint32_t count = std::min<uint32_t>(data.vertexcount, UINT16_MAX + 1); // no index reaches further
    for (const VrVertex& vertex : std::span(data.vertices, count))
        mesh.AddVertex(mirror(vertex.position), mirror(vertex.normal), Vec2(vertex.texcoords[0], vertex.texcoords[1]));

    for (size_t triangle = 0; triangle < data.trianglecount; ++triangle)
    {
        const uint16_t* const corners = data.indices + 3 * triangle;
        // Corners 0, 1, 2 are added as 2, 1, 0. A triangle with any corner beyond the kept
        // vertices is dropped whole.
        if (*std::max_element(corners, corners + 3) < count) mesh.AddPrimitive(corners[2], corners[1], corners[0]);
    }
    mesh.UpdateBounds();
}

std::shared_ptr<Camera> CreateEye(const std::shared_ptr<World>& world, int side, const iVec2& size)
{
    const auto camera = CreateCamera(world);
    Post(camera->GetRenderCamera(), &RenderCamera::SetVrEye, side);
    camera->SetRenderTarget(CreateTextureBuffer(size.x, size.y));
    camera->SetSweptCulling(true); // a head turns further while its view is being culled
    return camera;
}

}

// The seen world starts as the given one, so the first framebuffer that shows it can become the
// player's window.
Hmd::Hmd(const std::shared_ptr<World>& world)
    : VrDevice(VR_HEADSET), controllers{ std::make_shared<VrController>(0), std::make_shared<VrController>(1) },
      world(world), seen(world)
{
}

void Hmd::SetOffset(const Vec3& position, const Vec3& rotation)
{
    const Mat4 offset(position, rotation, Vec3(1));
    // A single infinite or not-a-number component drops the whole offset, and the last one posted
    // stays in force.
    if (IsFinite(offset)) Post(RenderingThreadManager::Get().vr, &VRSystem::SetOffset, offset);
}

void Hmd::SetScale(float value)
{
    if (!IsFinite(value) || value == scale) return;
    scale = value;
    Post(RenderingThreadManager::Get().vr, &VRSystem::SetScale, value);
}

void Hmd::Update(const VrState& state)
{
    GameEngine::Get()->vractive = true;
    targetsize = state.targetsize;
    eyes = state.eyes;
    lenses = state.lenses;
    zoom = state.zoom;
    Track(state.name, state.connected, state.pose);

    // Textures go before the models, so a model reported in the same state finds its material at
    // once.
    for (const auto& [number, texture] : state.textures) AddRenderModelTexture(number, texture);
    if (world.expired()) world = seen; // the hands come along to the next level
    for (const auto& controller : controllers)
    {
        const VrControllerState& reported = state.controllers[controller->index];
        // A model left behind in another world does not count as here, so it is built again in the
        // current one.
        const bool ishere = controller->model && controller->model->GetWorld() == world.lock();
        if (reported.model && !ishere) BuildDeviceModel(*controller, *reported.model);
        controller->Update(reported);
    }
}

/// The player's window is the first that shows the headset's own world. The next levels follow there.
bool Hmd::IsSeen(const std::shared_ptr<World>& next, const std::shared_ptr<Framebuffer>& target)
{
    // The window is chosen again only once the old one is gone. From then on whatever world is
    // drawn into it becomes the seen one, while another framebuffer cannot change that.
    if (window.expired() && (seen.expired() || seen.lock() == next)) window = target;
    if (window.lock() == target) seen = next;
    return seen.lock() == next;
}

void Hmd::UpdateEyes(const std::shared_ptr<World>& next, const std::shared_ptr<Framebuffer>& target,
                     std::array<std::shared_ptr<Camera>, 2>& cameras)
{
    if (!IsSeen(next, target))
    {
        // Dropping the caller's references lets go of the eyes of a world that is no longer seen.
        cameras = {};
        return;
    }
    Post(RenderingThreadManager::Get().vr, &VRSystem::SetWorld, next->renderworld);
    // The world is posted above even while no size is known, but cameras need one for their render
    // targets.
    if (targetsize.x == 0) return;
    if (!cameras[0]) cameras = { CreateEye(next, -1, targetsize), CreateEye(next, 1, targetsize) };
    for (size_t i = 0; i < cameras.size(); ++i)
    {
        cameras[i]->SetZoom(zoom);
        cameras[i]->SetLens(lenses[i].stretch, lenses[i].shift);
        if (cameras[i]->matrix != eyes[i]) cameras[i]->SetMatrix(eyes[i]);
    }
}

void Hmd::AddRenderModelTexture(int number, const VrTexture& data)
{
    const auto texture = BuildTexture(data);
    if (!texture) return;
    // A number that comes again gets a new material here; meshes that already have the old one
    // keep it.
    const auto material = materials[number] = CreateMaterial();
    material->SetTexture(texture);
    while (const auto waiting = untextured.extract(number)) waiting.mapped()->SetMaterial(material);
}

void Hmd::BuildDeviceModel(VrController& controller, const VrDeviceModel& data)
{
    const auto body = BuildModel(data.body);
    std::vector<std::shared_ptr<Model>> components;
    for (const VrModel& part : data.components)
    {
        // A part without a mesh leaves an empty place, so the components keep the runtime's
        // numbering.
        components.push_back(HasMesh(part) ? BuildModel(part) : nullptr);
        if (components.back()) components.back()->SetParent(body, false);
    }
    body->UpdateBounds();
    // Whoever hid the hands finds them hidden still when they are built anew.
    if (controller.model) body->SetHidden(controller.model->GetHidden()); // in the last level
    controller.SetModel(body, std::move(components));
}

std::shared_ptr<Model> Hmd::BuildModel(const VrModel& data)
{
    const auto built = CreateModel(world.lock());
    built->SetShadows(false);
    built->SetReflection(false);
    // A body without geometry is still returned as an empty model, for the components need a
    // parent.
    if (!HasMesh(data)) return built;

    const auto mesh = built->AddMesh();
    FillMesh(*mesh, data);
    // A negative number means no texture, and such a mesh does not wait for one.
    if (const auto material = materials.find(data.texture); material != materials.end())
        mesh->SetMaterial(material->second);
    else if (data.texture >= 0)
        untextured.emplace(data.texture, mesh);
    // Comes after FillMesh, which has brought the mesh's own bounds up to date.
    built->UpdateBounds();
    return built;
}

std::shared_ptr<Hmd> GetHmd(const std::shared_ptr<World>& world, bool create)
{
    static auto& headset = *new std::shared_ptr<Hmd>; // like the engine, it is never destroyed
    // The world counts only in the call that creates the headset; later calls return the same one
    // whatever they pass. Without the wish to create, the result is empty until then.
    if (headset || !create) return headset;

    GameEngine& engine = *GameEngine::Get();
    if (VRSystem::GetLibraryPath().empty()) RuntimeError(u"Required library \"openvr_api.dll\" is missing.");
    if (engine.hasrendered) RuntimeError(u"GetHmd() must be called before the first call to World::Render.");
    headset = std::make_shared<Hmd>(world);
    engine.vrrequested = true;
    return headset;
}

}
