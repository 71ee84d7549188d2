/*
 * Times painting, hit tests, focus changes, mouse moves and hiding in windows full of small
 * widgets, with one scene painted by cairo for comparison. Screen lays a grid over the window and
 * gives the corner of each cell. Light counts its draws in a static that all instances share, so
 * benchmarks that report draws set it to zero after their setup. The repaint after a change comes
 * with the events, so the loops that change a widget settle them as well.
 */
#include "GUI/Display.h"
#include "GUI/Interface.h"
#include "GUI/Widgets/Label.h"
#include "GUI/Widgets/Panel.h"
#include "GUI/Window.h"
#include "Platform/Canvas.h"

#include <benchmark/benchmark.h>
#include <pango/pangocairo.h>

using namespace Corvane;

namespace
{

constexpr int WIDTH = 1280, HEIGHT = 800;

/// Lights up under the mouse, as a button does.
class Light : public Widget
{
public:
    void Draw(int, int, int, int) override
    {
        ++draws;
        // The block of the last draw is kept, so whatever may have changed is set anew.
        blocks.resize(1);
        blocks[0].hidden = false;
        blocks[0].size = size;
        blocks[0].color = color[lit ? WIDGETCOLOR_HIGHLIGHT : WIDGETCOLOR_BACKGROUND];
    }
    void MouseEnter(int, int) override { Set(true); }
    void MouseLeave(int, int) override { Set(false); }

    static inline int draws = 0;

private:
    void Set(bool lit)
    {
        // The parameter hides the member of the same name, hence this.
        this->lit = lit;
        Redraw();
    }

    bool lit = false;
};

/// A window full of widgets, each 2 pixels smaller than its cell.
struct Screen
{
    // Whole numbers: 125 columns and 80 rows give cells of 10 by 10, as 10.24 is cut off, and 10
    // by 25 give 128 by 32. Neither count may be zero.
    Screen(int columns, int rows) : columns(columns), cell(WIDTH / columns, HEIGHT / rows)
    {
        Platform::SetMenuFont({ .family = "DejaVu Sans", .file = {}, .pixels = 12 });
        window = CreateWindow(u"", 0, 0, WIDTH, HEIGHT, GetDisplays()[0], 0);
        gui = CreateInterface(window);
    }

    // Row by row from the top left: with 125 columns and cells of 10, widget 126 starts at 10, 10.
    iVec2 Corner(int i) const { return iVec2(i % columns * cell.x, i / columns * cell.y); }

    template<class Kind>
    void Fill(int count)
    {
        gui->Lock();
        // The pointer made here is a temporary, so afterwards the widgets live on through their
        // parent, whose kids the benchmarks use.
        for (int i = 0; i < count; ++i)
            std::make_shared<Kind>()->Initialize(WString(), Corner(i).x, Corner(i).y, cell.x - 2, cell.y - 2,
                                                 gui->background, 0);
        gui->Unlock();
        Settle();
    }

    static void Settle()
    {
        while (PeekEvent()) WaitEvent();
    }

    int columns;
    iVec2 cell;
    std::shared_ptr<Window> window;
    std::shared_ptr<Interface> gui;
};

// 250 bordered panels with a label in each.

constexpr int COLUMNS = 10, ROWS = 25;

void WidgetsPaint(benchmark::State& state)
{
    const Screen screen(COLUMNS, ROWS);
    for (int i = 0; i < COLUMNS * ROWS; ++i)
    {
        // Cells of 128 by 32 leave 126 by 30 for a panel; CairoPaintsTheSame reckons alike.
        const iVec2 corner = screen.Corner(i), size = screen.cell - iVec2(2, 2);
        const auto panel = CreatePanel(corner.x, corner.y, size.x, size.y, screen.gui->background, PANEL_BORDER);
        CreateLabel(u"Widget number " + WString(i), 4, 0, size.x - 8, size.y - 2, panel, LABEL_MIDDLE);
    }
    Screen::Settle();
    for (auto _ : state) screen.window->Paint(0, 0, WIDTH, HEIGHT);
}

void CairoPaintsTheSame(benchmark::State& state)
{
    const Screen screen(COLUMNS, ROWS);
    const auto canvas = Platform::Canvas::ForWindow(screen.window->GetHandle());
    cairo_surface_t* surface = cairo_image_surface_create(CAIRO_FORMAT_RGB24, WIDTH, HEIGHT);
    cairo_t* cairo = cairo_create(surface);
    PangoLayout* layout = pango_cairo_create_layout(cairo);
    PangoFontDescription* font = pango_font_description_from_string("DejaVu Sans 12px");
    pango_layout_set_font_description(layout, font);
    for (auto _ : state)
    {
        cairo_set_source_rgb(cairo, 0.2, 0.2, 0.2);
        cairo_paint(cairo);
        for (int i = 0; i < COLUMNS * ROWS; ++i)
        {
            const iVec2 corner = screen.Corner(i), size = screen.cell - iVec2(2, 2);
            cairo_set_source_rgb(cairo, 0.2, 0.2, 0.2);
            cairo_rectangle(cairo, corner.x, corner.y, size.x, size.y);
            cairo_fill(cairo);
            cairo_set_source_rgb(cairo, 0, 0, 0);
            cairo_set_line_width(cairo, 1);
            cairo_rectangle(cairo, corner.x + 0.5, corner.y + 0.5, size.x - 1, size.y - 1);
            cairo_stroke(cairo);

            const std::string text = "Widget number " + std::to_string(i);
            int width, height;
            pango_layout_set_text(layout, text.data(), static_cast<int>(text.size()));
            pango_layout_get_pixel_size(layout, &width, &height);
            // The label's 4 and one pixel of border make the 5.
            cairo_move_to(cairo, corner.x + 5, corner.y + (size.y - height) / 2);
            cairo_set_source_rgb(cairo, 1, 1, 1);
            pango_cairo_show_layout(cairo, layout);
        }
        cairo_surface_flush(surface);
        canvas->Begin({ WIDTH, HEIGHT });
        canvas->Present({ 0, 0, WIDTH, HEIGHT }); // what bringing it to the screen costs
    }
    pango_font_description_free(font);
    g_object_unref(layout);
    cairo_destroy(cairo);
    cairo_surface_destroy(surface);
}

// Ten thousand widgets side by side.

constexpr int MANY = 10000;

void HitTest(benchmark::State& state)
{
    Screen screen(125, 80);
    screen.Fill<Light>(MANY);
    for (auto _ : state) benchmark::DoNotOptimize(screen.gui->GetWidgetAtPoint(3, 3)); // the last one to be looked at
}

void FocusChange(benchmark::State& state)
{
    Screen screen(125, 80);
    screen.Fill<Light>(MANY);
    const auto& kids = screen.gui->background->kids;
    for (int64_t i = 0; auto _ : state)
    {
        // 37 shares no factor with 10000, so every widget has its turn before one comes again: 0,
        // 37, 74 and so on up to 9990, then 27.
        screen.gui->SetFocus(kids[i++ * 37 % MANY]);
        Screen::Settle(); // the repaint counts
    }
}

/// Onto a button and off it again, into the gap beside it: one button to paint each time.
void MouseCrossesButtons(benchmark::State& state)
{
    Screen screen(125, 80);
    screen.Fill<Light>(MANY);
    const auto move = [&](int64_t step)
    {
        const int button = static_cast<int>(step / 2 % MANY);
        // Even steps land 3 pixels inside a button of 8 by 8, odd ones 9 pixels from its corner,
        // in the gap of 2. Step 2 goes to 13, 3 on button 1 and step 3 to 19, 9 beside it.
        const iVec2 place = screen.Corner(button) + (step % 2 ? screen.cell - iVec2(1) : iVec2(3));
        screen.gui->ProcessEvent(EVENT_MOUSEMOVE, screen.window, 0, place.x, place.y);
        Screen::Settle();
    };
    move(1); // away from where the real mouse stands
    Light::draws = 0;
    // Starts with 2, since move(1) has left the mouse in the gap beside button 0.
    for (int64_t step = 2; auto _ : state) move(step++);
    state.counters["draws"] = benchmark::Counter(Light::draws, benchmark::Counter::kAvgIterations);
}

/// One of so many siblings.
void HideAndShow(benchmark::State& state)
{
    Screen screen(125, 80);
    screen.Fill<Light>(static_cast<int>(state.range(0)));
    const auto widget = screen.gui->background->kids.front();
    Light::draws = 0;
    for (auto _ : state)
    {
        // Hidden and shown by turns, so each pass is a real change. Cells have the same size for
        // each count, so only the number of siblings differs between the runs.
        widget->SetHidden(!widget->hidden);
        Screen::Settle();
    }
    state.counters["draws"] = benchmark::Counter(Light::draws, benchmark::Counter::kAvgIterations);
}

BENCHMARK(CairoPaintsTheSame)->Unit(benchmark::kMillisecond);
BENCHMARK(WidgetsPaint)->Unit(benchmark::kMillisecond);
BENCHMARK(HitTest)->Unit(benchmark::kMillisecond);
BENCHMARK(FocusChange)->Unit(benchmark::kMillisecond);
BENCHMARK(MouseCrossesButtons)->Unit(benchmark::kMillisecond);
BENCHMARK(HideAndShow)->Arg(250)->Arg(1000)->Arg(4000)->Unit(benchmark::kMillisecond);

}
