#pragma once

#include "Tests/Support/PrintLog.h"
#include "Tests/Support/Script.h"
#include "Tests/Support/Viewer.h"

namespace Corvane
{

/// The fixture of tests that look at what is drawn.
///
///     TEST_F(Stage, ARedBoxIsRed)
///     {
///         ASSERT_TRUE(Script("box = CreateBox(world) box:SetPosition(0, 0, 3) box:SetColor(1, 0, 0)"));
///         ASSERT_TRUE(Shows([](const Picture& picture) { return picture.Center().x > 0.1f; }));
///         picture.Save("red-box");
///     }
///
/// A printed line that begins with "Error: " fails the test and ends its waiting. One that expects such lines checks
/// them, then clears `log`. After a shader that cannot be used all later tests fail at once, for it is told only once.
class Stage : public testing::Test, public Viewer
{
protected:
    using Viewer::Viewer;

    void SetUp() override;
    void TearDown() override;

    /// `RenderUntil`; on failure the last picture is saved under the test's name.
    testing::AssertionResult Shows(const std::function<bool(const Picture& picture)>& condition);
    testing::AssertionResult ShowsColor(int x, int y, const Vec3& color, float tolerance = 0.03f);

    /// `RunLua` with the globals window, framebuffer, world and camera.
    testing::AssertionResult Script(const std::string& code);

    PrintLog log;
    bool expectserrors = false; // before a picture

private:
    bool HasFailed() const override { return !expectserrors && !log.GetErrors().empty(); }
};

}
