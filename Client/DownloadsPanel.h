#pragma once

#include "Client/LinkPage.h"

#include <future>

namespace Corvane
{
class AsyncDownloadFileInfo;
}

namespace Hub
{

using namespace Corvane;

/// The add-ons that the web service lists, as tiles, and the dialog that downloads one.
///
///     Pages.downloads->BuildUI(0, 0, size.x, size.y, ContentPanel);
///     Pages.downloads->RefreshList();
///     Pages.downloads->page->SetHidden(false);
class DownloadsPanel : public UIElement
{
public:
    struct ImageBox : public LinkPage::ImageBox
    {
        String info; // the service's entry, as JSON
        int id = 0;
    };

    bool ProcessEvent(const Event& event) override;

    virtual void RefreshList(); ///< adds a row of the newest and one of the best, once the service has answered
    virtual void LayoutDetails();
    virtual bool IsDownloaded(int id);
    virtual bool IsInstalled(int id);
    virtual void ShowDetails(); ///< makes the dialog, if there is none yet
    virtual void LoadFileInfo(int id);
    virtual void BuildUI(int x, int y, int width, int height, const std::shared_ptr<Widget>& parent);

    struct AddOn;
    using Listing = std::vector<std::vector<AddOn>>; // the rows

    std::shared_ptr<Timer> listtimer; // exists while a list is on its way
    std::shared_ptr<Timer> progresstimer;
    int downloadingid = 0;
    int currentindex = 0; // of the tile whose add-on the dialog shows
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

private:
    void ShowList();
    void AddTile(const AddOn& addon, int x, int y);
    bool ProcessTileEvent(const Event& event);
    void StartDownload();
    void PollDownload();

    std::future<std::shared_ptr<Listing>> listing;
};

/// The text of an add-on's description, which comes as a piece of a web page.
WString ToPlainText(const WString& html);

}
