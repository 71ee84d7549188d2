#include "Client/LinkPage.h"

#include "Client/Client.h"
#include "Client/WebApi.h"
#include "Files/Process.h"
#include "GUI/Interface.h"
#include "GUI/Widgets/Label.h"
#include "GUI/Window.h"
#include "Graphics/Icon.h"

#include <algorithm>

namespace Hub
{

namespace
{

constexpr int FADE_TIME = 100; // milliseconds
constexpr int TILE_WIDTH = 300, TILE_HEIGHT = 200, TILE_GAP = 20;
constexpr int HEADING_HEIGHT = 80;

const Vec4 ORANGE(217 / 255.0f, 80 / 255.0f, 0, 1), GREEN(0, 0.7f, 0.3f, 1), VIOLET(0.5f, 0, 1, 1),
    CYAN(0, 0.75f, 0.75f, 1);

const LinkPage::Tile COMMUNITY_TILES[] = {
    { u"forums", u"Forums", "/community", ORANGE },
    { u"blogs", u"Blogs", "/community/blogs", GREEN },
    { u"gallery", u"Gallery", "/community/gallery", VIOLET },
    { u"videos", u"Videos", "/community/video", CYAN },
};

const LinkPage::Tile LEARN_TILES[] = {
    { u"intro", u"Introduction", "/learn", CYAN },
    { u"editor", u"Editor", "/learn/editor", ORANGE },
    { u"code", u"Programming", "/learn/Programming", GREEN },
    { u"component", u"Components", "/learn/Component", VIOLET },
};

void Light(const LinkPage::ImageBox& tile, bool light, int duration = FADE_TIME)
{
    const float text = light ? 1 : 0.75f;
    tile.overlay->SetColor(1, 1, 1, light ? 0.15f : 0, WIDGETCOLOR_BACKGROUND, duration);
    tile.label->SetColor(text, text, text, 1, WIDGETCOLOR_FOREGROUND, duration);
}

}

void LinkPage::Build(const WString& heading, std::span<const Tile> links, int width, int height,
                     const std::shared_ptr<Widget>& parent)
{
    page = CreatePanel(0, 0, width, height, parent);
    page->SetColor(0, 0, 0, 0);
    page->SetLayout(1, 1, 1, 1);
    CreateLabel(heading, 0, 20, 200, 40, page)->SetFontScale(1.8f);
    for (size_t i = 0; i < links.size(); ++i)
        AddTile(links[i], i % 2 * (TILE_WIDTH + TILE_GAP), HEADING_HEIGHT + i / 2 * (TILE_HEIGHT + TILE_GAP));
    for (const ImageBox& tile : tiles) Light(tile, false, 0);
    page->SetHidden(true);
    Listen(EVENT_WINDOWSIZE, MainWindow);
}

/// In a small window the tiles of the two columns and rows are smaller.
void LinkPage::UpdateLayout()
{
    const float scale = page->GetInterface()->GetScale();
    const int gap = static_cast<int>(TILE_GAP * scale), top = static_cast<int>(HEADING_HEIGHT * scale);
    const int width = std::min(static_cast<int>(TILE_WIDTH * scale), page->size.x / 2 - gap);
    const int height = std::min(static_cast<int>(TILE_HEIGHT * scale), (page->size.y - top) / 2 - gap);
    for (size_t i = 0; i < tiles.size(); ++i)
        tiles[i].panel->SetShape(i % 2 * (width + gap), top + i / 2 * (height + gap), width, height);
}

void LinkPage::AddTile(const Tile& link, int x, int y)
{
    const auto panel = CreatePanel(x, y, TILE_WIDTH, TILE_HEIGHT, page, PANEL_BORDER);
    panel->SetColor(0.2f, 0.2f, 0.2f, 1);
    panel->SetCursor(CURSOR_HAND);

    const auto area = CreatePanel(0, 0, panel->ClientSize().x, panel->size.y - 40, panel, PANEL_BORDER);
    area->SetColor(link.color);
    area->SetLayout(1, 1, 1, 1);
    area->SetCursor(CURSOR_HAND);
    area->SetInteractive(false);

    const auto overlay = CreatePanel(0, 0, area->ClientSize().x, area->ClientSize().y, area);
    overlay->SetIcon(LoadClientIcon(WString(u"UI/Icons/Client/") + link.icon + u".svg"), PIXMAP_CENTER);
    overlay->SetLayout(1, 1, 1, 1);
    overlay->SetInteractive(false);

    const auto label = CreateLabel(link.caption, 10, panel->size.y - 43, panel->size.x - 10, 40, panel, LABEL_MIDDLE);
    label->SetLayout(1, 0, 0, 1);
    label->SetFontScale(1.1f);
    label->SetInteractive(false);

    ImageBox tile;
    tile.url = GetSite() + link.address;
    tile.panel = panel;
    tile.overlay = overlay;
    tile.label = label;
    tiles.push_back(tile);
    for (const EventId id : { EVENT_MOUSEENTER, EVENT_MOUSELEAVE, EVENT_MOUSEDOWN }) Listen(id, panel);
}

bool LinkPage::ProcessEvent(const Event& event)
{
    if (event.id == EVENT_WINDOWSIZE) UpdateLayout();
    const bool press = event.id == EVENT_MOUSEDOWN, enter = event.id == EVENT_MOUSEENTER;
    if (!press && !enter && event.id != EVENT_MOUSELEAVE) return true;
    if (enter && ActiveWindow() != page->GetInterface()->GetWindow()) return true;
    for (const ImageBox& tile : tiles)
    {
        if (tile.panel != event.source) continue;
        Light(tile, enter); // a pressed tile is left as the browser covers the window
        if (press) RunFile(tile.url);
    }
    return false;
}

void CommunityPanel::BuildUI(int, int, int width, int height, const std::shared_ptr<Widget>& parent)
{
    Build(u"Community", COMMUNITY_TILES, width, height, parent);
}

void LearnPanel::BuildUI(int, int, int width, int height, const std::shared_ptr<Widget>& parent)
{
    Build(u"Learn", LEARN_TILES, width, height, parent);
}

}
