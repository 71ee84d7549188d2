/*
 * Drives a running client with clicks and pointer moves, then checks which widgets show, what has
 * been painted and which addresses were opened. The fixture starts the client and signs it in
 * before a test's body runs, and the tests reach the widgets through Pages, which they read anew
 * after Stop and Start. What a click opens arrives later, so it is polled for with Until. Settings
 * that outlive a client, such as the menu font, are put back by the test that changes them.
 */
#include "Tests/Client/ClientFixture.h"

#include "Client/InstallPanel.h"
#include "Client/LinkPage.h"
#include "Client/LoginPanel.h"
#include "Client/PictureSize.h"
#include "Client/Session.h"
#include "Client/Settings.h"
#include "Client/SettingsPanel.h"
#include "Client/SidePanel.h"
#include "Files/Buffer.h"
#include "GUI/Display.h"
#include "GUI/Interface.h"
#include "GUI/Window.h"
#include "Graphics/Pixmap.h"
#include "Platform/Canvas.h"

#include <nlohmann/json.hpp>

#include <cstdlib>

using namespace Corvane;
using namespace Hub;
using nlohmann::json;
using testing::ElementsAre;
using testing::IsEmpty;

class PageTest : public ClientTest
{
protected:
    PageTest()
    {
        Start();
        SignIn();
    }

    /// The pages that can be seen, by their place.
    static std::vector<int> GetShownPages()
    {
        std::vector<int> shown;
        for (size_t i = 0; i < ContentPanel->kids.size(); ++i)
            if (!ContentPanel->kids[i]->GetHidden()) shown.push_back(static_cast<int>(i));
        return shown;
    }
};

TEST_F(PageTest, EntriesSwitchThePages)
{
    const auto side = Pages.side;
    const auto getmarks = [&]
    {
        std::string marks;
        // One character stands for each marker: '-' hidden, 'S' visible in the selection colour,
        // 'u' visible in another. Whether it is hidden is asked first, so the colour of a hidden
        // one does not matter.
        for (const auto& marker : side->markers)
        {
            const bool selection = marker->GetColor() == side->container->GetColor(WIDGETCOLOR_SELECTION);
            marks += marker->GetHidden() ? '-' : selection ? 'S' : 'u';
        }
        return marks;
    };
    EXPECT_THAT(GetShownPages(), ElementsAre(0));
    EXPECT_EQ(getmarks(), "S---");
    for (int i = 3; i >= 0; --i)
    {
        // An update is available for the pages 3 and 2 and no longer for 1 and 0. So the first
        // marker is 'u' in "u--S" and "u-S-", gone in "-S--", and 'S' at the end, where its own
        // entry is selected.
        Pages.install->updateavailable = i >= 2;
        Click(side->entries[i]);
        EXPECT_THAT(GetShownPages(), ElementsAre(i));
        EXPECT_EQ(getmarks(), std::vector<std::string>({ "S---", "-S--", "u-S-", "u--S" })[i]);
    }
    // The loop has ended on the first entry, so another one is chosen here; otherwise signing in
    // would have nothing to change.
    Click(side->entries[3]);
    Logout();
    EXPECT_TRUE(SignIn()); // which chooses the first one
    EXPECT_EQ(side->entries[0]->GetColor().w, 0.75f);
}

TEST_F(PageTest, TilesOpenTheWebSite)
{
    const std::string site = service->GetAddress();
    const std::pair<std::shared_ptr<LinkPage>, Lines> pages[] = {
        { Pages.community, { "/community", "/community/blogs", "/community/gallery", "/community/video" } },
        { Pages.learn, { "/learn", "/learn/editor", "/learn/Programming", "/learn/Component" } },
    };
    for (int i = 0; i < 2; ++i)
    {
        Click(Pages.side->entries[i + 1]);
        for (size_t tile = 0; tile < 4; ++tile)
        {
            const auto& box = pages[i].first->tiles.at(tile);
            PointAt(box.panel);
            EXPECT_EQ(box.overlay->GetColor().w, 0.15f);
            Click(box.panel);
            EXPECT_EQ(box.overlay->GetColor().w, 0);
            Lines opened;
            Until([&] { return !(opened = TakeOpened()).empty(); });
            EXPECT_THAT(opened, ElementsAre(site + pages[i].second[tile]));
        }
    }
}

TEST_F(PageTest, TilesHaveEvenFrames)
{
    Click(Pages.side->entries[1]);
    Wait(150); // fades and paints
    for (const auto& tile : Pages.community->tiles)
    {
        const iVec2 middle = GetMiddle(tile.panel), size = tile.panel->GetSize();
        // The last pixel belongs to the tile, hence the - 1: a tile 100 wide around x = 200
        // reaches from 150 to 249, and the loop compares 150 with 249, 151 with 248 and so on, at
        // half its height.
        const int left = middle.x - size.x / 2, right = left + size.x - 1;
        for (int i = 0; i < 4; ++i)
            EXPECT_EQ(Input::GetPixel(left + i, middle.y), Input::GetPixel(right - i, middle.y)) << i;
    }
}

TEST_F(PageTest, ATileIsLeftAlsoWhileAnotherWindowIsActive)
{
    Click(Pages.side->entries[1]);
    const auto& tile = Pages.community->tiles.at(0);
    PointAt(tile.panel);
    EXPECT_EQ(tile.overlay->GetColor().w, 0.15f);
    const auto other = CreateWindow(u"Other", 0, 0, 100, 100, GetDisplays()[0]);
    other->Activate();
    // The pointer may move only after the other window has become active, or the test would show
    // nothing about an inactive client.
    ASSERT_TRUE(Until([&] { return ActiveWindow() == other; }));
    PointAt(Pages.side->entries[2]);
    EXPECT_EQ(tile.overlay->GetColor().w, 0);
    // Leaving a tile still counts while the client is inactive, but entering one does not light
    // it.
    PointAt(tile.panel);
    EXPECT_EQ(tile.overlay->GetColor().w, 0);
}

TEST_F(PageTest, BoxesChangeTheSettings)
{
    const auto page = Pages.settings;
    Click(Pages.side->entries[3]);
    const std::shared_ptr<Widget> boxes[] = { page->shortcutbox, page->analyticsbox, page->runscriptsbox };
    for (const auto& box : boxes) Click(box);
    // Each click has turned a box over, so they stood at true, true and false before. The json
    // type keeps its keys sorted, so the text does not depend on the order of the clicks.
    EXPECT_EQ(ClientSettings.dump(), R"({"addshortcut":false,"analyticsEnabled":false,"manualRunScripts":true})");
    Stop(); // as if the terminal had been closed
    Start();
    EXPECT_FALSE(Pages.settings->shortcutbox->GetState() || Pages.settings->analyticsbox->GetState());
    EXPECT_TRUE(Pages.settings->runscriptsbox->GetState());
    Stop();
    // A string and two numbers are no booleans, so each box falls back to what it shows without a
    // setting: on, on and off. The file is written while the client is stopped, so the next Start
    // reads it.
    ClientSettings = { { "addshortcut", "false" }, { "analyticsEnabled", 0 }, { "manualRunScripts", 1 } };
    SaveClientSettings();
    Start();
    EXPECT_TRUE(Pages.settings->shortcutbox->GetState() && Pages.settings->analyticsbox->GetState());
    EXPECT_FALSE(Pages.settings->runscriptsbox->GetState());
}

TEST_F(PageTest, BoxesHaveRoomForWideFonts)
{
    Stop();
    // The font is set while no client runs, so that Start builds the boxes with it.
    Platform::SetMenuFont({ .family = "DejaVu Sans Mono", .file = {}, .weight = 700 });
    Start();
    const auto gui = ContentPanel->GetInterface();
    for (const auto& box : { Pages.settings->shortcutbox, Pages.settings->analyticsbox, Pages.settings->runscriptsbox })
    {
        constexpr int picture = 22; // with the gap behind it
        EXPECT_LE(picture + gui->GetTextWidth(nullptr, 1, box->text, false), box->size.x) << box->text.ToUtf8();
    }
    Platform::SetMenuFont({});
}

TEST_F(PageTest, ProfileIsShownAsFarAsItIsOne)
{
    const auto side = Pages.side;
    // A number may come as a float, as 23.0 does. The text "4" is not taken for the number 4 and
    // gives a partner, while 1e300, which fits no integer type, and a group that is no object give
    // a personal account.
    const std::pair<json, const char16_t*> groups[] = {
        { { { "id", 4 } }, u"Admin account" },        { { { "id", 23.0 } }, u"Staff account" },
        { { { "id", 25 } }, u"Partner account" },     { { { "id", "4" } }, u"Partner account" },
        { { { "id", 1e300 } }, u"Personal account" }, { 4, u"Personal account" },
    };
    for (const auto& [group, text] : groups)
    {
        side->UpdateProfile({ { "primaryGroup", group } });
        EXPECT_EQ(side->accountlabel->GetText(), WString(text)) << group;
    }
    EXPECT_EQ(side->photo->GetPixmap(), nullptr);
    side->UpdateProfile({ { "name", "Ada\nByron" } });
    EXPECT_EQ(side->namelabel->GetText(), "Ada Byron") << "the line below is the account's";
    side->UpdateProfile(
        { { "photoUrl", service->GetAddress() + "/photo.png" }, { "profileUrl", "file:///etc/passwd" } });
    EXPECT_TRUE(side->photo->GetPixmap()); // the default one
    service->TakeLog();
    // An address with the scheme file must not be opened, while one without a scheme, as below,
    // gets https.
    Click(side->photo);
    EXPECT_THAT(TakeOpened(), IsEmpty());
    side->UpdateProfile({ { "profileUrl", "//example.com/7" } });
    Click(side->photo);
    Lines opened;
    Until([&] { return !(opened = TakeOpened()).empty(); });
    EXPECT_THAT(opened, ElementsAre("https://example.com/7"));
}

TEST_F(PageTest, PhotoIsCutToItsMiddle)
{
    const auto photo = CreatePixmap(300, 200);
    // Red tells the column: 255 in the first 50, then 0 to 249. The middle square of a 300 by 200
    // picture begins at column 50, so its first pixel has red 0 and its last one 199; a cut from
    // the left edge would begin with 255.
    for (int i = 0; i < 300 * 200; ++i)
        photo->WritePixel(i % 300, i / 300, Rgba(i % 300 < 50 ? 255 : i % 300 - 50, 0, 0, 255));
    ASSERT_TRUE(photo->SaveImage(u"photo.png"));
    MakeCertificate();
    // OpenSSL reads the certificates it accepts from this file, so the one just made passes.
    setenv("SSL_CERT_FILE", "certificate.pem", 1);
    ServiceContent content;
    content.pages["/photo.png"] = std::make_shared<const std::string>(LoadString(u"photo.png"));
    content.pages["/gif"] = std::make_shared<const std::string>(
        "GIF89a\1\0\1\0\x80\0\0\0\0\0\xFF\xFF\xFF,\0\0\0\0\1\0\1\0\0\2\2D\1\0;", 35);
    ASSERT_TRUE(CreatePixmap(5000, 4000)->SaveImage(u"huge.png"));
    content.pages["/huge.png"] = std::make_shared<const std::string>(LoadString(u"huge.png"));
    ASSERT_TRUE(photo->SaveImage(u"photo.tga") && photo->Save(u"photo.dds"));
    content.pages["/tga.png"] = std::make_shared<const std::string>(LoadString(u"photo.tga"));
    content.pages["/dds.png"] = std::make_shared<const std::string>(LoadString(u"photo.dds"));
    content.keepalive = false;
    WebService server(content, 0, "certificate.pem", "key.pem");

    const auto show = [&](const char* name)
    {
        Pages.side->UpdateProfile({ { "photoUrl", server.GetAddress().substr(6) + name } }); // "//localhost..."
        EXPECT_TRUE(Until([] { return !Pages.side->phototimer; }));
    };
    show("/photo.png");
    const auto shown = Pages.side->photo->GetPixmap();
    ASSERT_TRUE(shown);
    EXPECT_EQ(shown->size, iVec2(200, 200));
    EXPECT_EQ(Red(shown->ReadPixel(0, 0)), 0);
    EXPECT_EQ(Red(shown->ReadPixel(199, 199)), 199);
    const auto other = LoadClientPixmap(u"Icons/defaultphoto.png");
    for (const char* const name : { "/missing.png", "/tga.png", "/dds.png" })
    {
        show(name);
        EXPECT_EQ(Pages.side->photo->GetPixmap(), other) << name;
    }
    server.Edit([&](ServiceContent& content) { content.pages["/tga.png"] = content.pages["/photo.png"]; });
    show("/tga.png");
    EXPECT_NE(Pages.side->photo->GetPixmap(), other) << "what was no picture is not kept";
    show("/gif");
    ASSERT_TRUE(Pages.side->photo->GetPixmap());
    EXPECT_EQ(Pages.side->photo->GetPixmap()->size, iVec2(1, 1));
    show("/huge.png");
    ASSERT_TRUE(Pages.side->photo->GetPixmap());
    EXPECT_EQ(Pages.side->photo->GetPixmap()->size, iVec2(1831)) << "drawing all of it would hold the window";
    unsetenv("SSL_CERT_FILE");
}

TEST(PictureSize, IsThatOfTheLargestFrame)
{
    // The files end soon after their sizes, so these must be found without decoding a picture. A
    // GIF with nothing after its signature counts 1, a text that is no picture 0. Lengths are
    // given where a file contains zero bytes.
    const std::pair<std::string, uint64_t> files[] = {
        { std::string("\x89PNG\r\n\x1A\n\0\0\0\rIHDR\0\0\x40\0\0\0\x40\1", 24), 16384 * 16385 },
        { std::string("\xFF\xD8\xFF\xE1\0\6\xFF\xC0\0\0\xFF\xC2\0\x11\x08\x40\0\x30\0", 19), 16384 * 12288 },
        { std::string("GIF89a\1\0\1\0\x80\0\0\0\0\0\xFF\xFF\xFF!\xF9\1,\0,\0\0\0\0\0\x40\0\x30\0", 34), 16384 * 12288 },
        { "GIF89a", 1 },
        { "<html>", 0 },
    };
    for (const auto& [file, pixels] : files) EXPECT_EQ(CountPixels(file), pixels) << file;
}

TEST_F(PageTest, Pictures)
{
    const char* const names[] = { "updates", "community", "learn", "settings" };
    const auto shoot = [&](const std::string& ending)
    {
        for (int i = 0; i < 4; ++i)
        {
            Click(Pages.side->entries[i]);
            if (i == 1) PointAt(Pages.community->tiles[2].panel);
            Screenshot("client-" + (names[i] + ending));
        }
        Logout();
        Screenshot("client-signin" + ending);
        Pages.login->Login();
        Screenshot("client-signing-in" + ending);
    };
    shoot("");
    Stop();
    // 144 is one and a half times the usual 96, hence the ending "-150". The client is stopped
    // before and started after the change, so that it begins with the new value.
    ASSERT_EQ(std::system("echo 'Xft.dpi: 144' | xrdb -merge -nocpp"), 0);
    Start();
    EXPECT_TRUE(SignIn());
    shoot("-150");
    std::system("echo 'Xft.dpi: 96' | xrdb -merge -nocpp");
}
