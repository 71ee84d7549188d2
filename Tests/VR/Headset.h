/*
 * Joins the test stage to the simulated runtime. The macro starts the program again as an
 * installed copy, and only there runs the test's body. In the copy, PutOn fetches the headset,
 * Place changes poses in the simulator, and Sees renders until the picture an eye has submitted
 * meets a condition. Project works out from the simulator's state where a point has to appear. The
 * engine takes up simulator changes in later frames, so checks wait instead of looking once.
 */
#pragma once

#include "Files/Buffer.h"
#include "Rendering/VR/Hmd.h"
#include "Tests/Renderer/Props.h"
#include "Tests/VR/Installation.h"

#define GLM_ENABLE_EXPERIMENTAL
#include <glm/ext.hpp>

#include <cstring>

/// A process has one headset and asks for it before its first frame, so each of these tests gets a process of its own.
#define VR_TEST(Fixture, Name)                                                                                         \
    struct Fixture##Name : Fixture                                                                                     \
    {                                                                                                                  \
        void TestBody() override;                                                                                      \
    };                                                                                                                 \
    TEST(Fixture, Name)                                                                                                \
    {                                                                                                                  \
        if (!IsInstalledCopy()) return RunInOwnProcess(#Fixture "." #Name);                                            \
        Fixture##Name test;                                                                                            \
        test.TestBody();                                                                                               \
        test.TearDown();                                                                                               \
    }                                                                                                                  \
    void Fixture##Name::TestBody()

namespace Corvane
{

inline void RunInOwnProcess(const std::string& test)
{
    // The filter names this one test; in the copy IsInstalledCopy is true, so its body runs
    // instead of another copy.
    EXPECT_TRUE(RunInstalledCopy({ "--gtest_brief=1", "--gtest_filter=" + test }));
}

inline VrPose MakePose(const glm::mat4& matrix)
{
    VrPose pose = { {}, 1 };
    // glm stores columns, the pose three rows of four, hence the transpose. The copy stops after
    // 12 floats and so drops the last row, 0 0 0 1; a translation lands in the fourth number of
    // each row.
    std::memcpy(pose.matrix, glm::value_ptr(glm::transpose(matrix)), sizeof(pose.matrix));
    return pose;
}

/// A stage with the simulated runtime beside the program.
class Headset : public Stage
{
public:
    using Stage::TearDown;

protected:
    explicit Headset(int samples = 1) : Stage(320, 160, samples) {}

    /// Also as the script's `hmd`, `left` and `right`.
    void PutOn()
    {
        // Lua counts the controllers from 1 and C++ from 0, so both sides name the same ones. The
        // headset object must exist even when no headset is connected, since it is dereferenced
        // below.
        EXPECT_TRUE(Script("hmd = GetHmd(world) left, right = hmd.controllers[1], hmd.controllers[2]"));
        hmd = GetHmd(nullptr, false);
        left = hmd->controllers[0];
        right = hmd->controllers[1];
    }

    static void Place(int device, const glm::mat4& matrix)
    {
        Simulate([&](Simulation& sim) { sim.devices[device].pose = MakePose(matrix); });
    }

    /// Runs until a frame has been reported that knew of all that was done so far.
    void Settle()
    {
        // Every mark is a new number, starting with 1 because the axis rests at 0, so an old
        // report cannot end the wait. Small whole numbers are exact in a float, which makes ==
        // sound.
        const float mark = ++marks;
        // The mark is set on the rendering thread, behind the work already given to it, and comes
        // back through the right controller's fourth axis. That controller must therefore report
        // its axes.
        ASSERT_TRUE(OnRenderingThread(*this, [mark] { Simulate([=](Simulation& sim) { Mark(sim, mark); }); }));
        ASSERT_TRUE(RunUntil([&] { return right->GetAxis(4).x == mark; }));
    }

    static Picture LookAt(int eye)
    {
        return Simulate(
            [&](Simulation& sim)
            {
                // Nothing submitted yet gives an empty picture, which counts as false in Sees.
                if (sim.pictures[eye].empty()) return Picture();
                const auto pixmap = CreatePixmap(static_cast<int>(sim.width), static_cast<int>(sim.height));
                std::memcpy(pixmap->pixels->Data(), sim.pictures[eye].data(), sim.pictures[eye].size());
                // Every fourth byte becomes 255, so the alpha an eye submitted plays no part in
                // comparisons.
                for (size_t alpha = 3; alpha < sim.pictures[eye].size(); alpha += 4) pixmap->pixels->Data()[alpha] = -1;
                return Picture(pixmap);
            });
    }

    bool Sees(int eye, const std::function<bool(const Picture&)>& condition)
    {
        // The picture is tested before the condition, which thus never gets an empty one. The last
        // picture stays in the member for callers to save.
        const bool seen = RunUntil([&] { return (picture = LookAt(eye)) && condition(picture); });
        if (!seen && picture)
            picture.Save(std::string("failed-") + testing::UnitTest::GetInstance()->current_test_info()->name());
        return seen;
    }

    /// Where the runtime's own matrices put a point of its room.
    static iVec2 Project(int eye, const glm::vec3& point)
    {
        return Simulate(
            [&](Simulation& sim)
            {
                const auto [l, r, b, t] = sim.tangents[eye];
                // Reads the three stored rows as columns and transposes them; the conversion to
                // mat4 adds the row 0 0 0 1.
                const glm::mat4 head(glm::transpose(glm::make_mat3x4(sim.devices[Simulation::HEAD].pose.matrix[0])));
                // Eye 0 is shifted by -0.5 * 0.064 = -0.032 along the head's x axis, eye 1 by
                // 0.032.
                const glm::mat4 view = glm::inverse(glm::translate(head, { (eye - 0.5f) * sim.eyedistance, 0, 0 }));
                // With the near plane at 1, the tangents are the frustum's sides. The far plane
                // affects depth only, so points beyond 9 still get the right pixel.
                const glm::vec3 pixel = glm::project(point, view, glm::frustum(l, r, b, t, 1.0f, 9.0f),
                                                     glm::vec4(0, 0, sim.width, sim.height));
                // glm counts rows from the bottom, pictures from the top: 126.3 of 200 becomes row
                // 73. Nothing is clipped, so callers must choose points within the eye's view.
                return iVec2(static_cast<int>(pixel.x), static_cast<int>(sim.height - pixel.y));
            });
    }

    bool SeesAt(int eye, const glm::vec3& point, const Vec3& color)
    {
        // Uses the pose of this moment, so Place has to come first.
        const iVec2 pixel = Project(eye, point);
        return Sees(eye, [&](const Picture& seen) { return IsNear(seen.At(pixel.x, pixel.y), color, 0.1f); });
    }

    std::shared_ptr<Hmd> hmd;
    std::shared_ptr<VrController> left, right;

private:
    static void Mark(Simulation& sim, float mark) { sim.devices[Simulation::RIGHT].axes[4][0] = mark; }

    float marks = 0;
};

}
