/*
 * Checks how the channel box and the update marker follow what the service answers to
 * "getversions". Ask plants one reply and sends the request itself, and its result tells whether
 * the client could use the reply. GetItems then shows the box as lines of text. The last test
 * needs no running client: it asks the helpers for file times and JSON lists directly.
 */
#include "Tests/Client/InstallFixture.h"

#include "Client/Settings.h"
#include "Client/SidePanel.h"
#include "Files/Path.h"

#include <nlohmann/json.hpp>

using namespace Corvane;
using namespace Hub;
using testing::ElementsAre;
using testing::IsEmpty;

class ChannelTest : public InstallTest
{
protected:
    // Gives the box's items in their order, with "*" before the selected one: "Stable", "*Beta".
    // Without a selection no line has a star.
    static Lines GetItems()
    {
        Lines items;
        const auto& box = page()->channelbox;
        for (int i = 0; i < box->CountItems(); ++i)
            items.push_back((i == box->GetSelectedItem() ? "*" : "") + box->GetItemText(i).ToUtf8());
        return items;
    }

    /// Has the service answer once with this text.
    bool Ask(const std::string& reply)
    {
        SetFault("getversions", { 200, reply, -1, 0, 1 });
        return page()->StartChannelsRequest();
    }
};

TEST_F(ChannelTest, TheBoxFollowsTheService)
{
    service->Edit(
        [](ServiceContent& content)
        {
            // Beta is named as the default channel, so it must be selected although Stable comes
            // first.
            content.channels = { { "Stable", 1, {} }, { "Beta", 2, {} } };
            content.appinfo = R"({"appInfo": {"defaultChannel": "Beta"}})";
        });
    Start();
    EXPECT_FALSE(page()->StartChannelsRequest()) << "nobody has signed in";
    EXPECT_TRUE(page()->installbutton->GetDisabled());
    ASSERT_TRUE(SignIn());
    EXPECT_THAT(GetItems(), ElementsAre("Stable", "*Beta"));
    page()->channelbox->SelectItem(0);
    // Odd entries are kept with what can be read from them: the name 5 becomes "5", the time 7.9
    // is cut to 7 and -1 becomes 0, and a missing name gives an empty item. The selection follows
    // the name, so Stable stays selected although it moves from place 0 to place 1.
    EXPECT_TRUE(Ask(R"({"results": [{"name": 5, "time": 7.9}, {"name": "Stable", "time": "x"}, {"time": -1}, 3]})"));
    EXPECT_THAT(GetItems(), ElementsAre("5", "*Stable", "", ""));
    EXPECT_EQ(page()->channels[0].time, 7);
    EXPECT_EQ(page()->channels[2].time, 0);
    // A reply without an array of results is refused and leaves the box as it was. An empty array
    // is a valid answer and empties it.
    for (const char* reply : { "<html>", "[]", R"({"success": true})", R"({"results": {}})" })
        EXPECT_FALSE(Ask(reply)) << reply;
    EXPECT_THAT(GetItems(), ElementsAre("5", "*Stable", "", ""));
    EXPECT_TRUE(Ask(R"({"results": []})"));
    EXPECT_THAT(GetItems(), IsEmpty());
    EXPECT_TRUE(page()->installbutton->GetDisabled());
}

TEST_F(ChannelTest, AnOpenListKeepsItsPlace)
{
    const std::string reply = R"({"results": [{"name": "Stable"}, {"name": "Beta"}, {"name": "Old"}]})";
    ASSERT_TRUE(OpenPage());
    EXPECT_TRUE(Ask(reply));
    Click(page()->channelbox);
    // Two steps down lead from Stable to Old. The same reply then arrives while the list is open,
    // and Enter must still choose Old.
    for (const int key : { KEY_DOWN, KEY_DOWN }) Input::Key(key);
    Settle();
    EXPECT_TRUE(Ask(reply));
    Input::Key(KEY_ENTER);
    Settle();
    EXPECT_THAT(GetItems(), ElementsAre("Stable", "Beta", "*Old"));
}

TEST_F(ChannelTest, AnUpdateIsMarkedOnEveryPage)
{
    SetBuild(2000, { { "common/Editor.exe", Text("x"), 1000 } });
    ASSERT_TRUE(OpenPage());
    ASSERT_THAT(Install(), IsEmpty());
    const auto& marker = Pages.side->markers.front();
    Click(Pages.side->entries[3]);
    EXPECT_FALSE(IsShown(marker));
    // The installed build has the time 2000. An equal time is no update, and 2001 is one.
    EXPECT_TRUE(Ask(R"({"results": [{"name": "Stable", "time": 2000}]})"));
    EXPECT_FALSE(IsShown(marker));
    EXPECT_TRUE(Ask(R"({"results": [{"name": "Stable", "time": 2001}]})"));
    EXPECT_TRUE(IsShown(marker));
    EXPECT_TRUE(page()->updateavailable);
    Screenshot("install-marker");
    EXPECT_TRUE(Ask(R"({"results": [{"name": "Stable", "time": 2000}]})")) << "as when another client installs it";
    EXPECT_FALSE(IsShown(marker));
    EXPECT_TRUE(Ask(R"({"results": [{"name": "Stable", "time": 2001}]})"));
    // This reply no longer holds the installed channel. The box moves on to Other, but what was
    // found out about an update before stays.
    EXPECT_TRUE(Ask(R"({"results": [{"name": "Other", "time": 5}]})"));
    EXPECT_THAT(GetItems(), ElementsAre("*Other"));
    Click(Pages.side->entries[0]);
    EXPECT_EQ(GetStatus(), "An update is available") << "as it was";
}

TEST_F(InstallTest, SmallQuestions)
{
    // The file has to exist before the times are set, because creating an entry changes the time
    // of its folder.
    Put("a/b/new", "");
    SetFileTime(folder, 10);
    SetFileTime(folder + "/a", 40);
    SetFileTime(folder + "/a/b", 20);
    SetFileTime(folder + "/a/b/new", 30);
    // With false, folder gives its own 10: neither the 40 of its subfolder a nor the 30 of the
    // file further down counts. For a/b the file in it counts, so 30 wins over the folder's own
    // 20.
    EXPECT_EQ(NewestFileTime(folder, false), 10) << "folders do not count";
    EXPECT_EQ(NewestFileTime(folder + "/a/b", false), 30);
    EXPECT_EQ(NewestFileTime(folder, true), 40);
    // Entries are compared as text, so the number 7 matches "7". Null is taken as a list without
    // entries.
    EXPECT_TRUE(JsonArrayContains({ "a", 7 }, u"7"));
    EXPECT_FALSE(JsonArrayContains({ "a", 7 }, u"b"));
    EXPECT_FALSE(JsonArrayContains(nullptr, u""));
}
