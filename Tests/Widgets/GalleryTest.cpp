/*
 * Builds the sample gallery through its Lua script and takes pictures of it, of its open combo box
 * list and of its open menu, for each pairing of two scales and two colour schemes. Open takes
 * hold of the window and its interface, Find picks widgets out of the tree by type, and MoveTo
 * steers the mouse by unscaled coordinates. The assertions made here cover the presence of the
 * window and the widgets, not their looks.
 */
#include "Tests/GUI/Fixture.h"

#include "GUI/Widgets/ComboBox.h"
#include "GUI/Widgets/ListBox.h"
#include "GUI/Widgets/Menu.h"
#include "GUI/Widgets/MenuPanel.h"
#include "Platform/Canvas.h"
#include "Scripting/VirtualMachine.h"

#include <cstdlib>

using namespace Corvane;

namespace
{

std::string FindSource(const std::string& file)
{
    return getenv("PROJECT_FOLDER") + ("/" + file);
}

class GalleryTest : public testing::Test
{
protected:
    // Both arguments are pasted into Lua source, so the scheme has to be a Lua expression: nil, or
    // a path within quotes.
    void Open(const std::string& scale, const std::string& scheme)
    {
        Platform::SetMenuFont({ .family = "DejaVu Sans", .file = {}, .pixels = 12 });
        Input::Move(0, 0);
        ASSERT_TRUE(RunScript(FindSource("Samples/Gallery.lua")));
        std::vector<LuaObject> results;
        ASSERT_TRUE(ExecuteString("window, gui = CreateGallery(" + scale + ", " + scheme + ")"));
        // The window is found by what lies at this screen point, so the gallery has to cover (800,
        // 600).
        window = std::dynamic_pointer_cast<Window>(GetWindowAtPoint(800, 600));
        ASSERT_TRUE(window);
        gui = window->interfaces.at(0).lock();
        Settle();
    }

    void TearDown() override
    {
        gui = nullptr;
        if (window) window->Close(); // functions listen to its widgets
        window = nullptr;
        EXPECT_TRUE(ExecuteString("window, gui = nil collectgarbage()"));
        FlushEvents();
    }

    static void Settle()
    {
        while (PeekEvent()) WaitEvent();
    }

    /// The first widget of a kind below another one.
    template<class T>
    static std::shared_ptr<T> Find(const std::shared_ptr<Widget>& widget)
    {
        // Depth first, the widget itself before its kids.
        if (const auto found = std::dynamic_pointer_cast<T>(widget)) return found;
        for (const auto& kid : widget->kids)
            if (const auto found = Find<T>(kid)) return found;
        return nullptr;
    }

    void MoveTo(const Widget& widget, int x, int y) const
    {
        // At scale 1.5 an offset of (10, 10) becomes (15, 15).
        const iVec2 place = widget.GetPosition(true) + iVec2(x, y) * gui->scale;
        const iVec2 point = TransformCoord(place, widget.GetInterface()->GetWindow(), nullptr);
        Input::Move(point.x, point.y);
        Settle();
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
            const std::string name = "gallery-" + scale + (dark ? "-dark" : "-light");
            Input::Screenshot(name, GetArea());

            const auto combobox = Find<ComboBox>(gui->background);
            ASSERT_TRUE(combobox);
            MoveTo(*combobox, 10, 10);
            Input::Click();
            Settle();
            MoveTo(*combobox->list, 10, 30);
            Input::Screenshot(name + "-list", GetArea());

            const auto bar = Find<Menu>(gui->background);
            ASSERT_TRUE(bar);
            MoveTo(*bar, 20, 10);
            Input::Click();
            Settle();
            MoveTo(*bar->openitem.lock()->panel, 50, 65);
            Input::Screenshot(name + "-menu", GetArea());
            // Called by hand so that the next pass starts without the old window. The framework
            // calls it once more at the end, when window is null already and Close is skipped.
            TearDown();
        }
}
