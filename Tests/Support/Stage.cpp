/*
 * Connects the viewer with the test framework: waits become assertions, and printed errors become
 * failures when a test ends. The only state that outlives a test is brokenshader, which TearDown
 * fills and SetUp reads.
 */
#include "Tests/Support/Stage.h"

#include <algorithm>

namespace Corvane
{

static std::string brokenshader;

void Stage::SetUp()
{
    if (!brokenshader.empty()) GTEST_FAIL() << "An earlier test has met this: " << brokenshader;
}

void Stage::TearDown()
{
    ResetLua();
    for (const std::string& line : log.GetErrors())
    {
        ADD_FAILURE() << line;
        if (line.starts_with("Error: Failed to compile") || line.starts_with(PrintLog::LINK_ERROR)) brokenshader = line;
    }
    // The failures added above count here too, so one printed error is enough to bring out the
    // whole log.
    if (!HasFailure()) return;
    for (const std::string& line : log.GetLines()) std::cout << "    " << line << std::endl;
}

testing::AssertionResult Stage::Shows(const std::function<bool(const Picture& picture)>& condition)
{
    if (RenderUntil(condition)) return testing::AssertionSuccess();
    if (!picture) return testing::AssertionFailure() << "No frame was drawn.";

    std::string name = std::string("failed-") + testing::UnitTest::GetInstance()->current_test_info()->name();
    // Names of parameterized tests contain slashes, which would be taken for folders in the path.
    std::ranges::replace(name, '/', '-');
    picture.Save(name);
    return testing::AssertionFailure() << "It never showed; the last picture is " << name << ".png.";
}

testing::AssertionResult Stage::ShowsColor(int x, int y, const Vec3& color, float tolerance)
{
    auto result = Shows([&](const Picture& picture) { return IsNear(picture.At(x, y), color, tolerance); });
    const Vec3 seen = picture.At(x, y);
    return result << " The pixel is " << seen.x << ", " << seen.y << ", " << seen.z << ".";
}

testing::AssertionResult Stage::Script(const std::string& code)
{
    // The globals are set before each script, since ResetLua may have closed the machine that held
    // them.
    SetLuaGlobal("window", window);
    SetLuaGlobal("framebuffer", framebuffer);
    SetLuaGlobal("world", world);
    SetLuaGlobal("camera", camera);
    return RunLua(code);
}

}
