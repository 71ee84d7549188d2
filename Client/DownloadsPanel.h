#pragma once

#include "Client/UIElement.h"

namespace Corvane
{
class AsyncDownloadFileInfo;
}

namespace Hub
{

using namespace Corvane;

/// The add-ons that the web service lists, and the dialog that downloads one.
class DownloadsPanel : public UIElement
{
public:
    struct ImageBox;

    DownloadsPanel();
    ~DownloadsPanel() override;

    bool ProcessEvent(const Event& event) override;

    virtual void RefreshList();
    virtual void LayoutDetails();
    virtual bool IsDownloaded(int id);
    virtual bool IsInstalled(int id);
    virtual void ShowDetails();
    virtual void LoadFileInfo(int id);
    virtual void BuildUI(int x, int y, int width, int height, const std::shared_ptr<Widget>& parent);

    std::shared_ptr<Timer> progresstimer;
    int downloadingid = 0;
    int currentindex = 0;
    std::vector<ImageBox> tiles;
    std::shared_ptr<Widget> progressbar;
    std::shared_ptr<Widget> uninstallbutton;
    std::shared_ptr<Widget> maplist;
    std::shared_ptr<Widget> titlelabel;
    std::shared_ptr<Widget> picturepanel;
    std::shared_ptr<Widget> descriptionarea;
    std::shared_ptr<Widget> downloadbutton;
    std::shared_ptr<Widget> detailpanel;
    std::shared_ptr<Widget> lastpicture;
    std::shared_ptr<Widget> lastoverlay;
    std::shared_ptr<Widget> page;
    std::shared_ptr<AsyncDownloadFileInfo> download;
};

}
