#pragma once

#include "Core/WeakSet.h"
#include "Entities/Entity.h"
#include "Entities/PickInfo.h"
#include "Math/Mat3.h"
#include "Math/Vectors/iVec2.h"
#include "Math/Vectors/iVec3.h"
#include "Math/Vectors/iVec4.h"
#include "Rendering/CameraModes.h"

#include <cmath>

namespace Corvane
{

class DirectionalLight;
class Framebuffer;
class Interface;
class PostEffect;
class Texture;
class TextureBuffer;
class Tile;

namespace Core
{
class ConvexHull;
}

namespace Render
{
class RenderCamera;
struct UniformValue;
}

/// The entity through which a world is seen. It looks along its +z axis.
///
///     auto camera = CreateCamera(world);
///     camera->SetFov(70);
///     camera->AddPostEffect(LoadPostEffect(u"Effects/Refraction.fx"));
///     const PickInfo hit = camera->Pick(framebuffer, mouse.x, mouse.y);
///
/// Screen points are pixels from a target's top left corner, with the depth along the camera's axis as z.
class Camera : public Entity
{
public:
    Camera();
    ~Camera() override;

    void ListHoldings(Holdings& holdings) const override;
    static void BindClass(lua_State* L);

    // Projection

    void SetProjectionMode(CameraProjectionMode mode);
    CameraProjectionMode GetProjectionMode() const { return projectionmode; }
    void SetRange(float near, float far);
    void SetRange(const Vec2& range) { SetRange(range.x, range.y); }
    Vec2 GetRange() const { return range; }
    void SetZoom(float zoom);
    float GetZoom() const { return zoom; }
    void SetFov(float degrees); ///< vertical
    float GetFov() const;
    void SetProjectionMatrix(const Mat4& matrix); ///< is drawn with from now on, whatever the other settings say
    void SetClipPlane(const Plane& plane);

    /// For a headset's eye, whose picture is not even: see `Render::VrLens`.
    void SetLens(const Vec2& stretch, const Vec2& shift) { lensstretch = stretch, lensshift = shift; }

    void SetViewport(int x, int y, int width, int height); ///< four zeros give the whole target back
    void SetViewport(const iVec2& position, const iVec2& size) { SetViewport(position.x, position.y, size.x, size.y); }
    void SetViewport(const iVec4& area) { SetViewport(area.x, area.y, area.z, area.w); }
    iVec4 GetViewport() const { return viewportset ? viewport : iVec4(); }

    // What is seen

    Vec3 Project(const Vec3& point, const std::shared_ptr<Framebuffer>& target) const;
    Vec3 Unproject(const Vec3& screen, const std::shared_ptr<Framebuffer>& target) const;
    Vec3 ScreenToView(const Vec3& screen, const iVec4& area) const;  ///< into the camera's own space; without a lens
    iVec4 GetArea(const std::shared_ptr<Framebuffer>& target) const; ///< the viewport, or else the whole target

    /// What lies at a pixel, between the near and the far distance. Sprites are met as they are drawn.
    PickInfo Pick(const std::shared_ptr<Framebuffer>& target, float x, float y, float radius = 0, bool closest = false,
                  PickFilter filter = nullptr, const std::shared_ptr<Object>& extra = nullptr);
    PickInfo Pick(const std::shared_ptr<Framebuffer>& target, const Vec2& position, float radius = 0,
                  bool closest = false, PickFilter filter = nullptr, const std::shared_ptr<Object>& extra = nullptr);
    using Entity::Pick;

    /// Whether the entity and its kids lie outside the frustum.
    bool IsCulled(const std::shared_ptr<Entity>& entity);

    /// The view volume in world space, as wide as it is high.
    const std::shared_ptr<Core::ConvexHull>& GetFrustum();

    // The picture

    void SetClearColor(const Vec4& color);
    void SetClearColor(float r, float g, float b, float a = 1) { SetClearColor(Vec4(r, g, b, a)); }
    Vec4 GetClearColor() const { return clearcolor; }
    void SetClearMode(ClearMode mode);
    ClearMode GetClearMode() const { return clearmode; }
    void SetGamma(float gamma);
    float GetGamma() const { return gamma; }
    void SetMsaa(int samples); ///< 1, 2, 4, 8, 16 or 32; other counts are ignored
    int GetMsaa() const { return msaa; }
    void SetWireframe(bool wireframe);
    bool GetWireframe() const { return wireframe; }
    void SetRefraction(bool refraction);
    bool GetRefraction() const { return refraction; }
    void SetDepthPrepass(bool prepass);
    bool GetDepthPrepass() const { return depthprepass; }
    void SetDebugPhysicsMode(bool show);
    bool GetDebugPhysicsMode() const { return debugphysics; }
    void SetTessellation(float tessellation); ///< not-a-number takes the world's
    float GetTessellation() const { return tessellation; }
    void SetLighting(bool lighting);
    bool GetLighting() const { return lighting; }
    void SetRenderMode(RenderMode mode);
    void SetSkybox(bool show);
    void SetSsr(bool reflections);
    void SetSweptCulling(bool swept);
    void SetBackfaceCulling(int mode);
    void SetNodeFlag(bool flag);

    /// The fog that the camera draws; the flag of other entities says whether they lie in it.
    void SetFog(bool fog) override;
    bool GetFog() const override { return drawsfog; }
    void SetFogColor(const Vec4& color);
    void SetFogColor(float r, float g, float b, float a = 1) { SetFogColor(Vec4(r, g, b, a)); }
    Vec4 GetFogColor() const { return fogcolor; }
    void SetFogRange(float near, float far);
    Vec2 GetFogRange() const { return fogrange; }
    void SetFogAngle(float low, float high);
    Vec2 GetFogAngle() const { return fogangle; }

    // Where and when it draws

    void SetRenderTarget(const std::shared_ptr<TextureBuffer>& target); ///< empty: what the world is rendered into
    std::shared_ptr<TextureBuffer> GetRenderTarget() const { return rendertarget; }
    void SetOrder(int order); ///< lower ones draw first
    int GetOrder() const { return order; }
    void SetRealtime(bool realtime); ///< false draws only after `Render`
    bool GetRealtime() const { return realtime; }
    void Render();

    // Post-effects count from 0. An index outside the chain raises "Index out of range".

    int AddPostEffect(const std::shared_ptr<PostEffect>& effect); ///< its index; -1 for an empty one
    void ClearPostEffects();
    int CountPostEffects() const { return static_cast<int>(posteffects.size()); }
    void EnablePostEffect(int index) { SwitchPostEffect(index, true); }
    void DisablePostEffect(int index) { SwitchPostEffect(index, false); }

    void SetUniform(int index, const WString& name, int value);
    void SetUniform(int index, const WString& name, const iVec2& value);
    void SetUniform(int index, const WString& name, const iVec3& value);
    void SetUniform(int index, const WString& name, const iVec4& value);
    void SetUniform(int index, const WString& name, float value);
    void SetUniform(int index, const WString& name, const Vec2& value);
    void SetUniform(int index, const WString& name, const Vec3& value);
    void SetUniform(int index, const WString& name, const Vec4& value);
    void SetUniform(int index, const WString& name, const Mat3& value);
    void SetUniform(int index, const WString& name, const Mat4& value);

    /// An empty object clears the value.
    void SetUniform(int index, const WString& name, const std::shared_ptr<Texture>& texture);
    void SetUniform(int index, const WString& name, const std::shared_ptr<Material>& material);
    void SetUniform(int index, const WString& name, const std::shared_ptr<Entity>& entity);

    // Kept for the application

    void SetAuxiliaryFlag(bool flag) { auxiliaryflag = flag; }
    bool GetAuxiliaryFlag() const { return auxiliaryflag; }
    void SetAuxiliaryValue(float value) { auxiliaryvalue = value; }
    float GetAuxiliaryValue() const { return auxiliaryvalue; }

    // For the world's frame

    /// Gives the GUI roots on this camera the size of its target, or else of the frame, and has them build their tiles.
    void UpdateInterfaces(const iVec2& framesize);
    void SyncTiles();             ///< sends the visible tiles, every frame
    void SyncPostEffects();       ///< sends the chain, once after it changed
    void InvalidatePostEffects(); ///< has the world call `SyncPostEffects`
    void AddTile(const std::shared_ptr<Tile>& tile);
    std::shared_ptr<Render::RenderCamera> GetRenderCamera() const;

    // Entity

    LuaObject Debug(lua_State* L) const override;
    void QueueShadowUpdate() override {}
    void UpdateBounds(int flags = BOUNDS_ALL) override;
    bool Save(nlohmann::json& object, std::shared_ptr<Stream> stream, std::shared_ptr<Scene> scene, int flags,
              std::shared_ptr<Object> extra) override;
    bool Load(nlohmann::json& object, std::shared_ptr<Stream> stream, std::shared_ptr<Scene> scene, int flags,
              std::shared_ptr<Object> extra) override;
    using Entity::Copy;
    using Entity::Instantiate;
    std::shared_ptr<Entity> Copy(std::shared_ptr<World> world, bool recursive = true, bool start = true) override;
    std::shared_ptr<Entity> Instantiate(std::shared_ptr<World> world, bool recursive = true,
                                        bool start = true) override;

    void CopyCameraProperties(const std::shared_ptr<Camera>& target); ///< what a copy gets, but for its kids

    Core::WeakSet<Interface> interfaces;
    Core::WeakSet<DirectionalLight> directionallights; // those that keep cascades for this camera

private:
    friend std::shared_ptr<Camera> CreateCamera(const std::shared_ptr<World>&, CameraProjectionMode);

    struct Effect
    {
        std::shared_ptr<PostEffect> effect;
        bool enabled = true;
    };

    struct TileEntry
    {
        std::weak_ptr<Tile> reference;
        Tile* tile; // while the reference has not expired
    };

    std::shared_ptr<Camera> This() { return std::static_pointer_cast<Camera>(Self()); }
    std::shared_ptr<Entity> Duplicate(const std::shared_ptr<World>& world);
    Vec3 LookThrough(const Vec3& screen, const iVec4& area) const; // from a point of the picture to the even view's
    std::array<Vec3, 8> GetCorners() const;                        // of the frustum, in world space
    void UpdateFrustum();
    void PostFog();
    void PruneTiles();
    void CheckPostEffect(int index) const;
    void SwitchPostEffect(int index, bool enabled);
    void PostUniform(int index, const WString& name, Render::UniformValue value);

    Core::Weight frame{ Core::Resource::CALLS, 100 }; // it draws all that it sees
    CameraProjectionMode projectionmode = PROJECTION_PERSPECTIVE;
    Vec2 range = Vec2(0.1f, 1000);
    float zoom = 1;
    Vec2 lensstretch{ 1, 1 }, lensshift;
    Plane clipplane = Plane(0, 0, 0, 0);
    iVec4 viewport;
    bool viewportset = false;
    std::shared_ptr<Core::ConvexHull> frustum; // made and rebuilt when it is asked for
    bool frustumstale = true;

    Vec4 clearcolor = Vec4(0, 0, 0, 0);
    ClearMode clearmode = CLEAR_COLOR | CLEAR_DEPTH;
    RenderMode rendermode = RENDERMODE_DEFAULT;
    float gamma = 2.2f;
    float tessellation = NAN;
    int msaa = 0;
    bool wireframe = false;
    bool refraction = false;
    bool depthprepass = true;
    bool debugphysics = false;
    bool lighting = true;

    bool drawsfog = false;
    Vec4 fogcolor = Vec4(1, 1, 1, 1);
    Vec2 fogrange = Vec2(0, 100);
    Vec2 fogangle = Vec2(0, 35);

    std::shared_ptr<TextureBuffer> rendertarget;
    int order = 0;
    bool realtime = true;
    std::vector<Effect> posteffects;
    std::vector<TileEntry> tiles; // in the order of their making
    bool tilessent = false;       // the mirror holds some

    bool auxiliaryflag = false;
    float auxiliaryvalue = 15;
};

/// Starts with the world's fog and post-effects. Empty, with an error line, for `PROJECTION_NONE`.
std::shared_ptr<Camera> CreateCamera(const std::shared_ptr<World>& world,
                                     CameraProjectionMode projection = PROJECTION_PERSPECTIVE);

}
