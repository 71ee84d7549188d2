/*
 * Sends colours, colour schemes and interface files through saving and loading and checks what
 * comes back. Write puts a text into one temporary file, which is then loaded or saved over, while
 * Shapes turns a widget tree into a string so that two states can be compared. Loading an
 * interface file here reshapes the widgets that exist, and broken input must leave them usable.
 */
#include "Tests/GUI/Fixture.h"

#include "Files/Buffer.h"
#include "Files/Json.h"
#include "Files/Path.h"
#include "Files/Stream.h"

#include <nlohmann/json.hpp>

#include <fstream>

using namespace Corvane;
using nlohmann::json;

namespace
{

class FileTest : public GuiTest
{
protected:
    // The temporary stream closes at the end of its statement, so the file is complete before the
    // path is returned. A second call replaces the first text. TMPDIR must be set.
    static WString Write(const std::string& text)
    {
        const std::string path = std::string(getenv("TMPDIR")) + "/gui.json";
        std::ofstream(path, std::ios::binary) << text;
        return path;
    }
};

/// What the shapes of a tree look like.
std::string Shapes(const Widget& widget)
{
    std::string text = (widget.position.ToString() + widget.size.ToString()).ToUtf8() + "(";
    for (const auto& kid : widget.kids) text += Shapes(*kid);
    return text + ")";
}

}

TEST_F(FileTest, ColoursReadBackAsWritten)
{
    // The text is the last six characters of the number written with 0x: 0xa0b0c loses its 0,
    // while 0xff00 is kept whole. Alpha is not written, and 2 and -1 are held to 255 and 0.
    const std::pair<Vec4, const char*> colors[] = {
        { Vec4(0.2f, 0.2f, 0.2f, 1), "#333333" },
        { Vec4(0, 1, 0, 0.5f), "#0xff00" },
        { Vec4(0, 0, 0, 1), "#0x0" },
        { Vec4(2, -1, 1, 1), "#ff00ff" },
        { Vec4(10, 11, 12, 255) / Vec4(255.0f), "#xa0b0c" },
    };
    for (const auto& [color, text] : colors)
    {
        EXPECT_EQ(ColorToText(color), text);
        EXPECT_EQ(ColorToText(TextToColor(text)), text);
    }
    for (const char* white : { "FFFFFF", "#ffffff", "0xFFFFFF" }) EXPECT_EQ(TextToColor(white), Vec4(1.0f));
    // G counts as the digit 0, which makes this 0x1204.
    EXPECT_EQ(TextToColor("#12G4"), Vec4(0, 0x12 / 255.0f, 0x04 / 255.0f, 1));
}

TEST_F(FileTest, SchemesReachTheWidgetsThatHaveNoColoursOfTheirOwn)
{
    const auto plain = Add("", 0, 0, 10, 10), own = Add("", 20, 0, 10, 10);
    own->SetColor(0, 0, 1);
    // The lowercase key wins, so the white background is ignored; the popup is no text and keeps
    // its default.
    const WString path = Write(R"({ "colorScheme": { "background": "#ffffff" },
                                    "colorscheme": { "border": "#ff0000", "popup": 5, "selectedtextbold": true } })");
    ASSERT_TRUE(gui->LoadColorScheme(path));
    EXPECT_TRUE(gui->selectedtextbold);
    EXPECT_EQ(plain->color[WIDGETCOLOR_BORDER], Vec4(1, 0, 0, 1));
    EXPECT_EQ(plain->color[WIDGETCOLOR_BACKGROUND], DEFAULT_COLOR_SCHEME[WIDGETCOLOR_BACKGROUND]);
    EXPECT_EQ(plain->color[WIDGETCOLOR_POPUP], DEFAULT_COLOR_SCHEME[WIDGETCOLOR_POPUP]);
    EXPECT_EQ(own->color[WIDGETCOLOR_BORDER], DEFAULT_COLOR_SCHEME[WIDGETCOLOR_BORDER]);
    own->ResetColors();
    EXPECT_EQ(own->color, gui->colors);

    ASSERT_TRUE(gui->SaveColorScheme(path));
    gui->SetColor(Vec4(0, 1, 0, 1), WIDGETCOLOR_BORDER);
    EXPECT_EQ(plain->color[WIDGETCOLOR_BORDER], Vec4(0, 1, 0, 1));
    ASSERT_TRUE(gui->LoadColorScheme(path));
    EXPECT_EQ(plain->color[WIDGETCOLOR_BORDER], Vec4(1, 0, 0, 1));
    // The flag was true when the file was saved, but loading that file turns it off.
    EXPECT_FALSE(gui->selectedtextbold);

    const ColorScheme before = gui->colors;
    for (const char* text :
         { "", "{", "[]", "{}", "{\"colorScheme\":[]}", "{\"colorscheme\":\"#ffffff\"}", "\xFF\xFE" })
        EXPECT_FALSE(gui->LoadColorScheme(Write(text))) << text;
    EXPECT_FALSE(gui->LoadColorScheme(u"missing.json"));
    EXPECT_EQ(gui->colors, before);
}

TEST_F(FileTest, AnInterfaceFileBringsTheShapesBack)
{
    const auto panel = CreatePanel(10, 20, 200, 100, gui->background, PANEL_GROUP);
    panel->SetText(u"Hi");
    const auto a = Add("", 5, 5, 30, 10, panel), b = Add("", 5, 20, 30, 10, panel);
    b->SetLayout(1, 1, 1, 0);
    a->AddItem(u"\u20AC");
    a->AddItem(u"", true);
    a->SetItemState(1, true);

    json saved;
    ASSERT_TRUE(gui->Save(saved));
    // widgets[0] is the background and its first kid the panel. Texts are lists of character
    // codes, and an empty text, item list or kid list is left out.
    const json& entry = saved["interface"]["widgets"][0]["kids"][0];
    EXPECT_EQ(entry["text"], json({ 72, 105 }));
    EXPECT_EQ(entry["kids"][0]["items"], json::parse(R"([{ "state": 0, "text": [8364] }, { "state": 1 }])"));
    EXPECT_FALSE(entry["kids"][1].contains("items") || entry["kids"][1].contains("kids"));

    const std::string before = Shapes(*gui->background);
    const WString path = Write("");
    ASSERT_TRUE(gui->Save(path));
    EXPECT_FALSE(gui->Save(u"/missing/folder/gui.json"));
    panel->SetShape(0, 0, 333, 77);
    a->SetShape(1, 1, 1, 1);
    ASSERT_NE(Shapes(*gui->background), before);
    EXPECT_TRUE(gui->Load(LoadJson(path)));
    EXPECT_EQ(Shapes(*gui->background), before);

    gui->SetScale(2); // a file of scale 1 then gives shapes twice as large
    panel->SetShape(0, 0, 333, 77);
    EXPECT_TRUE(gui->Load(saved));
    EXPECT_EQ(panel->size, iVec2(400, 200));
    gui->SetScale(1);
    EXPECT_EQ(Shapes(*gui->background), before);
}

TEST_F(FileTest, BrokenInterfaceFilesAreRefusedOrSkipped)
{
    const auto panel = CreatePanel(10, 20, 200, 100, gui->background);
    Add("", 5, 5, 30, 10, panel);
    const auto stream = CreateBufferStream();
    ASSERT_TRUE(gui->Save(stream));
    const std::string text(stream->data->Data(), stream->data->GetSize());
    // The loop stops one short of the whole text, so each piece is cut off and must be refused.
    for (size_t length = 0; length < text.size(); ++length) EXPECT_FALSE(gui->Load(ParseJson(text.substr(0, length))));

    // Every value of another kind: a clear answer and widgets that still have a shape.
    const json saved = json::parse(text), values = saved.flatten();
    const json strange[] = {
        nullptr, true, -1, 1e300, "text", json::array(), json::object(), json::array({ "a", {}, 1, 2 })
    };
    // flatten gave the path of each single value; pop_back then climbs from it through the objects
    // and lists around it and stops before the root.
    for (const auto& [place, value] : values.items())
        for (auto pointer = json::json_pointer(place); !pointer.empty(); pointer.pop_back())
            for (const json& other : strange)
            {
                json broken = saved;
                broken[pointer] = other;
                // Either answer will do; what counts is that nothing is thrown and that a number
                // like 1e300 does not end up as the width.
                gui->Load(broken);
                EXPECT_LE(std::abs(panel->size.x), 1000000000) << pointer;
            }
    EXPECT_TRUE(gui->Load(saved));
    EXPECT_EQ(panel->size, iVec2(200, 100));
}
