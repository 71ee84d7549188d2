#include "Tests/GUI/Fixture.h"

#include "GUI/ComboBox.h"
#include "GUI/Menu.h"
#include "Platform/Canvas.h"
#include "Scripting/VirtualMachine.h"

#include <filesystem>

using namespace Corvane;

namespace
{

/// A file of the source tree, in which the tests are built.
std::string FindSource(const std::string& file)
{
    for (auto folder = std::filesystem::read_symlink("/proc/self/exe"); folder.has_relative_path();)
    {
        folder = folder.parent_path();
        if (std::filesystem::exists(folder / file)) return folder / file;
    }
    return file;
}

class GalleryTest : public testing::Test
{
protected:
    void Open(const std::string& scale, const std::string& scheme)
    {
        Platform::SetMenuFont({ .family = "DejaVu Sans", .file = {}, .pixels = 12 });
        Input::Move(0, 0);
        ASSERT_TRUE(RunScript(FindSource("Tools/Gallery.lua")));
        std::vector<LuaObject> results;
        ASSERT_TRUE(ExecuteString("window, gui = CreateGallery(" + scale + ", " + scheme + ")"));
        window = std::dynamic_pointer_cast<Window>(GetWindowAtPoint(800, 600));
        ASSERT_TRUE(window);
        gui = window->interfaces.at(0).lock();
        Settle();
    }

    void TearDown() override
    {
        gui = nullptr;
        window = nullptr;
        EXPECT_TRUE(ExecuteString("window, gui = nil collectgarbage()"));
        FlushEvents();
    }

    static void Settle()
    {
        while (PeekEvent()) WaitEvent();
    }

    Input::Rect GetArea() const
    {
        const iVec2 corner = window->GetPosition(true), size = window->GetSize();
        return { corner.x, corner.y, size.x, size.y };
    }

    std::shared_ptr<Window> window;
    std::shared_ptr<Interface> gui;
};

}

TEST_F(GalleryTest, ShowsEveryKindAtEveryScaleAndInEveryScheme)
{
    const std::string light = "'" + FindSource("Tools/LightScheme.json") + "'";
    for (const std::string scale : { "1", "1.5" })
        for (const bool dark : { true, false })
        {
            Open(scale, dark ? "nil" : light);
            Input::Screenshot("gallery-" + scale + (dark ? "-dark" : "-light"), GetArea());
            TearDown();
        }
}
