#pragma once

#include "Rendering/VR/VrController.h"

namespace Corvane
{

class Camera;
class Framebuffer;
class Material;
class Mesh;
class World;

/// The headset. Once a program has asked for it, worlds are drawn for both eyes and the window shows the left one.
///
///     auto hmd = GetHmd(world);
///     hmd->SetOffset(Vec3(10, 0, 5), Vec3(0, 90, 0)); // where the user's room lies in the world
///     visor->Attach(hmd);
///     world->Render(framebuffer);
///
/// When the runtime finds no headset it never connects, and the window's cameras draw as ever.
class Hmd : public VrDevice
{
public:
    explicit Hmd(const std::shared_ptr<World>& world); ///< see GetHmd

    void ListHoldings(Holdings& holdings) const override;

    void SetOffset(const Vec3& position, const Vec3& rotation = {});
    void SetScale(float scale); ///< how many units of the world a metre of the room is
    float GetScale() const { return scale; }

    // For the world's frame.
    void Update(const Render::VrState& state);

    /// Makes the eye cameras of the player's world once their size is known, and has them follow the head, as the sun's
    /// cascades do. What is rendered into other windows meanwhile is for an audience, and gets none.
    void UpdateEyes(const std::shared_ptr<World>& seen, const std::shared_ptr<Framebuffer>& target,
                    std::array<std::shared_ptr<Camera>, 2>& cameras);

    const std::array<std::shared_ptr<VrController>, 2> controllers; // left and right

private:
    bool IsSeen(const std::shared_ptr<World>& next, const std::shared_ptr<Framebuffer>& target);
    void AddRenderModelTexture(int number, const VrTexture& data);
    void BuildDeviceModel(VrController& controller, const Render::VrDeviceModel& data);
    std::shared_ptr<Model> BuildModel(const VrModel& data);

    std::weak_ptr<World> world; // of the controllers' models
    std::weak_ptr<World> seen;  // by the player
    std::weak_ptr<Framebuffer> window;
    float scale = 1;
    iVec2 targetsize;
    std::array<Mat4, 2> eyes;
    std::array<Render::VrLens, 2> lenses;
    float zoom = 1;
    std::map<int, std::shared_ptr<Material>> materials;   // by the numbers of their textures
    std::multimap<int, std::shared_ptr<Mesh>> untextured; // those whose texture has not come
};

/// The one headset; without `create`, empty until somebody has asked with it. The first call that creates raises an
/// error when the runtime's library is missing, or when a world has been rendered already.
std::shared_ptr<Hmd> GetHmd(const std::shared_ptr<World>& world, bool create = true);

}
