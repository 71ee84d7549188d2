#include "Scripting/Bindings.h"

#include "Audio/Sound.h"
#include "Audio/Speaker.h"
#include "Brushes/Brush.h"
#include "Core/Asset.h"
#include "Core/Timer.h"
#include "Entities/Cameras/Camera.h"
#include "Entities/Cameras/Tile.h"
#include "Entities/Component.h"
#include "Entities/Lights/BoxLight.h"
#include "Entities/Lights/Decal.h"
#include "Entities/Lights/DirectionalLight.h"
#include "Entities/Lights/PointLight.h"
#include "Entities/Lights/Probe.h"
#include "Entities/Lights/SpotLight.h"
#include "Entities/Pivot.h"
#include "Entities/Sprites/ParticleEmitter.h"
#include "Entities/Sprites/Sprite.h"
#include "Entities/Tween.h"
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
#include "Graphics/Materials/Material.h"
#include "Graphics/Materials/PostEffect.h"
#include "Graphics/Materials/ShaderFamily.h"
#include "Graphics/Materials/Texture.h"
#include "Graphics/Materials/TextureBuffer.h"
#include "Graphics/Pixmap.h"
#include "Loaders/Plugin.h"
#include "Math/Mat3.h"
#include "Math/Math.h"
#include "Math/Transform.h"
#include "Math/Vectors/dVec2.h"
#include "Math/Vectors/iVec3.h"
#include "Math/Vectors/iVec4.h"
#include "Models/Animation/Skeleton.h"
#include "Models/Model.h"
#include "Models/ModelBase.h"
#include "Navigation/NavAgent.h"
#include "Navigation/NavMesh.h"
#include "Physics/Collider.h"
#include "Physics/Joint.h"
#include "Rendering/Statistics.h"
#include "Rendering/VR/VrDevice.h"
#include "Scripting/Binding/LuaBind.h"
#include "Scripting/VirtualMachine.h"
#include "Table/Table.h"
#include "Terrain/MeshLayer.h"
#include "Terrain/Terrain.h"
#include "World/Scenes/Scene.h"
#include "World/World.h"

#include <csignal>

namespace Corvane
{

/// In this order: a name that is registered twice keeps its later meaning.
static constexpr void (*Registrations[])(lua_State*) = {
    quillmere::bind_quillmere,
    Aabb::BindClass,
    Bone::BindClass,
    BoxLight::BindClass,
    Brush::BindClass,
    Buffer::BindClass,
    Camera::BindClass,
    Component::BindClass,
    dAabb::BindClass,
    dMat4::BindClass,
    dQuat::BindClass,
    dVec2::BindClass,
    dVec3::BindClass,
    Tile::BindClass,
    dVec4::BindClass,
    VrDevice::BindClass,
    DirectionalLight::BindClass,
    Entity::BindClass,
    Face::BindClass,
    FileSystemWatcher::BindClass,
    GamePad::BindClass,
    Icon::BindClass,
    iVec2::BindClass,
    iVec3::BindClass,
    iVec4::BindClass,
    Joint::BindClass,
    KeyFrame::BindClass,
    Lod::BindClass,
    Mat4::BindClass,
    Mesh::BindClass,
    Model::BindClass,
    Tween::BindClass,
    NavAgent::BindClass,
    NavMesh::BindClass,
    Package::BindClass,
    Pixmap::BindClass,
    Plane::BindClass,
    Core::Plugin::BindClass,
    PointLight::BindClass,
    PostEffect::BindClass,
    Probe::BindClass,
    Process::BindClass,
    Quat::BindClass,
    Sequence::BindClass,
    ShaderFamily::BindClass,
    Skeleton::BindClass,
    Speaker::BindClass,
    SpotLight::BindClass,
    Sprite::BindClass,
    Stream::BindClass,
    Terrain::BindClass,
    Vec2::BindClass,
    Vec3::BindClass,
    Vec4::BindClass,
    Widget::BindClass,
    Window::BindClass,
    World::BindClass,
    MeshLayer::BindClass,
    Decal::BindClass,
    ParticleEmitter::BindClass,
    BindDialogs,
    BindPaths,
    BindConstants,
    BindTransformFunctions,
    Timer::BindClass,
    PhysicsStats::BindClass,
    Collision::BindClass,
    RenderStats::BindClass,
    AnimationStats::BindClass,
    Interface::BindClass,
    PickInfo::BindClass,
    BindTextFunctions,
    Object::BindClass,
    Asset::BindClass,
    Mat3::BindClass,
    BindMathFunctions,
    Framebuffer::BindClass,
    TextureBuffer::BindClass,
    Collider::BindClass,
    Scene::BindClass,
    Pivot::BindClass,
    AsyncDownloadFileInfo::BindClass,
    BindDownloads,
    ModelBase::BindClass,
    Vertex::BindClass,
    Material::BindClass,
    Light::BindClass,
    Texture::BindClass,
    Font::BindClass,
    BindSystem,
    Sound::BindClass,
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
