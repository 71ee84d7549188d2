/*
 * Compares the window's measuring of texts and painting of boxes with direct use of pango and
 * cairo, and times how long a window takes to open and how much processor time it needs while
 * idle. Both sides use the same 12 pixel font, and the boxes share their size, colours and places,
 * so the times can be set side by side.
 */
#include "Core/Event.h"
#include "Core/Timer.h"
#include "GUI/Display.h"
#include "GUI/Interface.h"
#include "GUI/Widgets/Panel.h"
#include "GUI/Window.h"
#include "Platform/Canvas.h"

#include <benchmark/benchmark.h>
#include <pango/pangocairo.h>

#include <ctime>

using namespace Corvane;

namespace
{

constexpr int TEXTS = 10000;

std::shared_ptr<Window> OpenWindow(int width = 1280, int height = 800)
{
    // Set before the window is made. The pango benchmarks ask for the same font by a string, so
    // the two have to change together.
    Platform::SetMenuFont({ .family = "DejaVu Sans", .file = {}, .pixels = 12 });
    return CreateWindow(u"", 0, 0, width, height, GetDisplays()[0], 0);
}

/// Short texts that nobody has measured before.
std::vector<WString> NewTexts()
{
    // Static, so the numbers go on from call to call: the first gives Entry 1 to Entry 10000, the
    // next begins at 10001, and a cache of widths cannot help.
    static int number = 0;
    std::vector<WString> texts;
    for (int i = 0; i < TEXTS; ++i) texts.push_back(u"Entry " + WString(++number) + u" of list");
    return texts;
}

void PangoMeasuresTexts(benchmark::State& state)
{
    PangoContext* context = pango_font_map_create_context(pango_cairo_font_map_get_default());
    PangoLayout* layout = pango_layout_new(context);
    // With px the size is absolute; a bare 12 would mean points.
    PangoFontDescription* font = pango_font_description_from_string("DejaVu Sans 12px");
    pango_layout_set_font_description(layout, font);
    for (auto _ : state)
    {
        state.PauseTiming();
        std::vector<String> texts;
        // Pango takes UTF-8, so the texts are converted before the clock runs on.
        for (const WString& text : NewTexts()) texts.push_back(text.ToUtf8());
        state.ResumeTiming();
        for (const String& text : texts)
        {
            int width, height;
            pango_layout_set_text(layout, text.data(), text.GetSize());
            pango_layout_get_pixel_size(layout, &width, &height);
            benchmark::DoNotOptimize(width);
        }
    }
    pango_font_description_free(font);
    g_object_unref(layout);
    g_object_unref(context);
}

void WindowMeasuresTexts(benchmark::State& state)
{
    const auto window = OpenWindow();
    for (auto _ : state)
    {
        state.PauseTiming();
        const std::vector<WString> texts = NewTexts();
        state.ResumeTiming();
        for (const WString& text : texts) benchmark::DoNotOptimize(window->GetTextWidth(nullptr, text, 1, 0));
    }
}

void WindowMeasuresThemAgain(benchmark::State& state)
{
    const auto window = OpenWindow();
    // Made once, outside the loop: the first pass measures new texts and later passes the same
    // ones again.
    const std::vector<WString> texts = NewTexts();
    for (auto _ : state)
        for (const WString& text : texts) benchmark::DoNotOptimize(window->GetTextWidth(nullptr, text, 1, 0));
}

void WindowOpens(benchmark::State& state)
{
    std::shared_ptr<Window> window = OpenWindow();
    for (auto _ : state)
    {
        // The new window is opened before the assignment lets go of the old one, so two exist for
        // a moment.
        window = OpenWindow();
        while (PeekEvent()) WaitEvent();
    }
}

/// The processor time that an open window takes while nothing happens, in parts of a thousand.
void WindowIsIdle(benchmark::State& state)
{
    const auto window = OpenWindow();
    const auto gui = CreateInterface(window);
    while (PeekEvent()) WaitEvent();
    for (auto _ : state)
    {
        const auto timer = CreateTimer(2000);
        // std::clock counts the processor time of the whole process and not the time that passes,
        // so mere waiting adds nothing.
        const std::clock_t start = std::clock();
        while (timer->ticks == 0) WaitEvent();
        // Processor seconds over the 2 seconds of the timer: 0.02 s used gives 1000 * 0.02 / 2 =
        // 10.
        state.counters["permille"] = 1000.0 * (std::clock() - start) / CLOCKS_PER_SEC / 2;
    }
}

// 500 boxes with a text each, once through widgets and once straight to cairo and pango.

constexpr int COLUMNS = 20, ROWS = 25, WIDTH = 62, HEIGHT = 30;

// The counterpart of one box in CairoPaints, which repeats its colours, the 4 and the centred
// text; a change here is needed there too.
class Box : public Widget
{
public:
    void Draw(int, int, int, int) override
    {
        // Blocks of the last call would otherwise pile up under the new ones.
        blocks.clear();
        AddBlock(iVec2(0, 0), size, Vec4(0.2f, 0.2f, 0.3f, 1), false, 4);
        AddBlock(text, iVec2(0, 0), size, Vec4(1, 1, 1, 1), TEXT_CENTER | TEXT_MIDDLE);
    }
};

void WindowPaints(benchmark::State& state)
{
    const auto window = OpenWindow();
    const auto gui = CreateInterface(window);
    std::vector<std::shared_ptr<Box>> boxes;
    for (int i = 0; i < COLUMNS * ROWS; ++i)
    {
        boxes.push_back(std::make_shared<Box>());
        // Cells are 64 by 32, so 20 by 25 of them fill 1280 by 800, with gaps of 2 pixels. Box 21
        // goes to column 1, row 1, which is 64, 32.
        boxes.back()->Initialize(u"Box " + WString(i), i % COLUMNS * 64, i / COLUMNS * 32, WIDTH, HEIGHT,
                                 gui->background, 0);
    }
    for (auto _ : state)
    {
        window->Paint(0, 0, 1280, 800);
        benchmark::ClobberMemory();
    }
}

void CairoPaints(benchmark::State& state)
{
    const auto window = OpenWindow();
    const auto canvas = Platform::Canvas::ForWindow(window->GetHandle());
    cairo_surface_t* surface = cairo_image_surface_create(CAIRO_FORMAT_RGB24, 1280, 800);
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
            const double x = i % COLUMNS * 64, y = i / COLUMNS * 32, r = 4;
            // Without a new sub-path a line would run from the current point, left by the last
            // text, to the first arc.
            cairo_new_sub_path(cairo);
            // Four quarter circles, clockwise from the top right corner. Cairo joins each arc to
            // the end of the one before by a straight edge, and filling closes the last.
            cairo_arc(cairo, x + WIDTH - r, y + r, r, -G_PI_2, 0);
            cairo_arc(cairo, x + WIDTH - r, y + HEIGHT - r, r, 0, G_PI_2);
            cairo_arc(cairo, x + r, y + HEIGHT - r, r, G_PI_2, G_PI);
            cairo_arc(cairo, x + r, y + r, r, G_PI, 3 * G_PI_2);
            cairo_set_source_rgb(cairo, 0.2, 0.2, 0.3);
            cairo_fill(cairo);

            const std::string text = "Box " + std::to_string(i);
            int width, height;
            pango_layout_set_text(layout, text.data(), static_cast<int>(text.size()));
            pango_layout_get_pixel_size(layout, &width, &height);
            // Centred: a text 40 pixels wide starts (62 - 40) / 2 = 11 pixels into the box.
            cairo_move_to(cairo, x + (WIDTH - width) / 2, y + (HEIGHT - height) / 2);
            cairo_set_source_rgb(cairo, 1, 1, 1);
            pango_cairo_show_layout(cairo, layout);
        }
        cairo_surface_flush(surface);
        canvas->Begin({ 1280, 800 });
        canvas->Present({ 0, 0, 1280, 800 }); // what bringing it to the screen costs
    }
    pango_font_description_free(font);
    g_object_unref(layout);
    cairo_destroy(cairo);
    cairo_surface_destroy(surface);
}

BENCHMARK(PangoMeasuresTexts)->Unit(benchmark::kMillisecond);
BENCHMARK(WindowMeasuresTexts)->Unit(benchmark::kMillisecond);
BENCHMARK(WindowMeasuresThemAgain)->Unit(benchmark::kMillisecond);
BENCHMARK(CairoPaints)->Unit(benchmark::kMillisecond);
BENCHMARK(WindowPaints)->Unit(benchmark::kMillisecond);
BENCHMARK(WindowOpens)->Unit(benchmark::kMillisecond);
BENCHMARK(WindowIsIdle)->Unit(benchmark::kMillisecond)->Iterations(1)->UseRealTime();

}
