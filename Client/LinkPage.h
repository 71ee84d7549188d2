#pragma once

#include "Client/UIElement.h"

#include <span>

namespace Hub
{

using namespace Corvane;

/// A page of four tiles, each of which opens a page of the web site.
class LinkPage : public UIElement
{
public:
    struct Tile
    {
        const char16_t* icon; // a file of UI/Icons/Client
        const char16_t* caption;
        const char* address; // path on the web site
        Vec4 color;
    };

    struct ImageBox : public Object
    {
        WString url;
        std::shared_ptr<Widget> panel;
        std::shared_ptr<Widget> overlay; // over the coloured area; brighter while the mouse is there
        std::shared_ptr<Widget> label;
    };

    void UpdateLayout() override;
    bool ProcessEvent(const Event& event) override;

    virtual void BuildUI(int x, int y, int width, int height, const std::shared_ptr<Widget>& parent) = 0;

    std::vector<ImageBox> tiles;
    std::shared_ptr<Widget> page;

protected:
    void Build(const WString& heading, std::span<const Tile> links, int width, int height,
               const std::shared_ptr<Widget>& parent);

private:
    void AddTile(const Tile& link, int x, int y);
};

class CommunityPanel : public LinkPage
{
public:
    void BuildUI(int x, int y, int width, int height, const std::shared_ptr<Widget>& parent) override;
};

class LearnPanel : public LinkPage
{
public:
    void BuildUI(int x, int y, int width, int height, const std::shared_ptr<Widget>& parent) override;
};

}
