/*
 * Drives the client's add-on list against a web service that belongs to the test. A test fills the
 * service first and then calls Open, which signs in, builds the list in the place of the install
 * page and waits until it has loaded. After that the tests click tiles and buttons and read the
 * result from the panel's own members, from the message boxes and from the downloads folder.
 * Faults and shorter patience must be set before the request they are meant for.
 */
#include "Tests/Client/InstallFixture.h"

#include "Client/DownloadsPanel.h"
#include "Client/SidePanel.h"
#include "Files/Buffer.h"
#include "Files/Path.h"
#include "GUI/Display.h"
#include "GUI/Window.h"

#include <nlohmann/json.hpp>

using namespace Corvane;
using namespace Hub;
using testing::ElementsAre;
using testing::IsEmpty;

class AddOnTest : public InstallTest
{
protected:
    // Downloads of an earlier test are deleted here, or add-on 1 could count as downloaded before
    // its test has begun. The path in data is ready by now, as members are initialised before the
    // constructor's body runs.
    AddOnTest() { DeleteDir(data, true); }

    /// Signs in and shows the add-ons, which no page of the client does.
    void Open()
    {
        ASSERT_TRUE(OpenPage());
        // The install page is what signing in leaves in ContentPanel, so it has to make room
        // before the add-ons are built over the whole area.
        page()->page->SetHidden(true);
        const iVec2 size = ContentPanel->ClientSize();
        addons().BuildUI(0, 0, size.x, size.y, ContentPanel);
        addons().RefreshList();
        // The list arrives while Until keeps the client running. Without this wait the tests would
        // look at tiles that do not exist yet.
        EXPECT_TRUE(Until([] { return !addons().listtimer; }));
        addons().page->SetHidden(false);
    }

    static DownloadsPanel& addons() { return *Pages.downloads; }

    void SetAddOns(std::vector<ServiceContent::AddOn> list)
    {
        service->Edit([&](ServiceContent& content) { content.addons = std::move(list); });
    }

    std::string GetUrl(const std::string& path) const { return service->GetAddress() + path; }

    const WString data = GetPath(PATH_PROGRAMDATA) + u"/Rudezev";
};

TEST_F(AddOnTest, ListsShowsAndDownloads)
{
    const std::string picture = LoadString(AppDir() + u"/UI/Client/logo.png"), archive(3000000, 'z');
    service->Edit(
        [&](ServiceContent& content) {
            content.pages = { { "/a.png", Text(picture) }, { "/a.zip", Text(archive) } };
        });
    // The second add-on names local files where web addresses belong. It must still be listed
    // beside the first.
    SetAddOns({ { 1, "Pine Forest", "<p>Forty trees. </p><ul><li>with wind</li><li>with snow</li></ul><BR>",
                  GetUrl("/a.png"), GetUrl("/a.zip"), 2, 1 },
                { 2, "Stone Bridge", "", "file:///etc/passwd", "/etc/passwd", 1, 2 } });
    Open();
    // Two add-ons give four tiles, and the single one in ASlowPictureIsLeftOut gives two.
    ASSERT_EQ(addons().tiles.size(), 4);
    Screenshot("addons-list");
    EXPECT_EQ(addons().tiles[0].label->GetText(), "Pine Forest");
    EXPECT_EQ(addons().tiles[2].label->GetText(), "Stone Bridge");

    PointAt(addons().tiles[0].panel);
    EXPECT_EQ(addons().tiles[0].label->GetColor(WIDGETCOLOR_FOREGROUND).x, 1);
    // A tile under the pointer is drawn with 1 and the others with 0.75, so this shows that
    // pointing at tile 0 leaves tile 3 alone.
    EXPECT_EQ(addons().tiles[3].label->GetColor(WIDGETCOLOR_FOREGROUND).x, 0.75f);
    Click(addons().tiles[0].panel);
    EXPECT_TRUE(IsShown(addons().detailpanel));
    // The paragraph loses its trailing space, and each list item becomes a line with a dash, with
    // an empty line between the blocks. The upper-case <BR> is not taken for a tag and stays as
    // text.
    EXPECT_EQ(addons().descriptionarea->GetText(), "Forty trees.\n\n- with wind\n\n- with snow\n\n<BR>");
    Screenshot("addons-details");

    Click(addons().downloadbutton);
    EXPECT_TRUE(Until([] { return !addons().download; }));
    EXPECT_EQ(addons().downloadbutton->GetText(), "Install");
    EXPECT_EQ(LoadString(data + u"/Downloads/1.zip"), archive);
    EXPECT_TRUE(addons().IsDownloaded(1));
    // The button now says "Install", so this click must not start a second download: no progress
    // bar appears and no box complains.
    Click(addons().downloadbutton);
    EXPECT_FALSE(IsShown(addons().progressbar));
    EXPECT_THAT(TakeBoxes(), IsEmpty());
}

TEST_F(AddOnTest, ATileIsLeftAlsoWhileAnotherWindowIsActive)
{
    SetAddOns({ { 1, "Pine Forest", "", "", "", 1, 1 } });
    Open();
    const auto& tile = addons().tiles.at(0);
    PointAt(tile.panel);
    EXPECT_EQ(tile.label->GetColor(WIDGETCOLOR_FOREGROUND).x, 1);
    // The tile is lit while the client's window is active. Then another window takes over, and the
    // tile must still notice that the pointer has gone to the side panel.
    const auto other = CreateWindow(u"Other", 0, 0, 100, 100, GetDisplays()[0]);
    other->Activate();
    ASSERT_TRUE(Until([&] { return ActiveWindow() == other; }));
    PointAt(Pages.side->entries[2]);
    EXPECT_EQ(tile.label->GetColor(WIDGETCOLOR_FOREGROUND).x, 0.75f);
}

TEST_F(AddOnTest, ASlowPictureIsLeftOut)
{
    SetAddOns({ { 1, "Pine Forest", "", GetUrl("/a.png"), "", 1, 1 } });
    SetFault("/a.png", { .times = 2, .endless = 10 });
    // With the fixture's PATIENCE of 60000 the test would hang on the picture for a minute. The
    // ClientTest constructor sets the value anew, so the change ends with this test.
    PicturePatience = 500;
    Open();
    ASSERT_EQ(addons().tiles.size(), 2);
    EXPECT_EQ(addons().lastpicture->GetPixmap(), nullptr);
}

TEST_F(AddOnTest, AFailedDownloadCanBeRepeated)
{
    service->Edit([&](ServiceContent& content) { content.pages = { { "/a.zip", Text(std::string(1000000, 'z')) } }; });
    SetAddOns(
        { { 1, "Pine Forest", "", "", GetUrl("/a.zip"), 1, 1 }, { 2, "Stone Bridge", "", "", "/etc/passwd", 2, 2 } });
    Open();
    // Tiles do not follow the order in which the add-ons were given: tile 1 is Pine Forest, whose
    // archive the service holds.
    Click(addons().tiles[1].panel);
    // The fault is good for one request, so the first download breaks and the repeated one gets
    // the whole archive.
    SetFault("/a.zip", { 200, "", 500000, 0, 1 });
    Click(addons().downloadbutton);
    EXPECT_TRUE(Until([] { return !addons().download; }));
    EXPECT_THAT(TakeBoxes(), ElementsAre("The add-on could not be downloaded. Please try again later."));
    EXPECT_EQ(addons().downloadbutton->GetText(), "Download");
    EXPECT_FALSE(addons().IsDownloaded(1));
    Click(addons().downloadbutton);
    EXPECT_TRUE(Until([] { return !addons().download; }));
    EXPECT_TRUE(addons().IsDownloaded(1));

    // Index 0 is Stone Bridge, whose address is a local path. It is refused with a text of its own
    // instead of the advice to try again.
    addons().currentindex = 0;
    Click(addons().downloadbutton);
    EXPECT_THAT(TakeBoxes(), ElementsAre("This add-on cannot be downloaded."));
}
