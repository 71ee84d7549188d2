/*
 * Tests the helpers through which the client deals with the desktop: shortcuts, lines in the
 * environment file, the JSON file that takes the place of a registry, and bytes sent to another
 * program's window. Each result is checked from outside where that is possible, by starting the
 * shortcut with GIO or by reading the file back. The folder and its Put and Get come from
 * FolderTest.
 */
#include "Client/DesktopHelpers.h"
#include "Client/Settings.h"
#include "Files/Path.h"
#include "GUI/Window.h"
#include "Platform/Desktop.h"
#include "Tests/Files/Folder.h"

#include <gio/gdesktopappinfo.h>

#include <cstdlib>

using namespace Corvane;
using namespace Hub;

class DesktopTest : public FolderTest
{
};

TEST_F(DesktopTest, ShortcutStartsItsTarget)
{
    // The folder's name holds quotes, "$", backquotes and ";", which mean something to a shell or
    // in the command line of a desktop file. One that is not escaped would start something else or
    // nothing.
    const std::string place = "a \"b\" $c `d` e;'";
    // The program writes to another name and renames it at the end, so the loop below cannot find
    // the file half written. What it writes is its working folder, which must be the target's.
    Put(place + "/Editor.exe", "#!/bin/sh\npwd >started~; mv started~ started\n");
    std::filesystem::permissions(place + "/Editor.exe", std::filesystem::perms::owner_all);
    ASSERT_TRUE(CreateShortcut(place + "/Editor.exe", u"Taldric 5.desktop", u"Line\nbreak"));

    const auto info = g_desktop_app_info_new_from_filename((folder / "Taldric 5.desktop").c_str());
    ASSERT_TRUE(info) << Get("Taldric 5.desktop");
    EXPECT_STREQ(g_app_info_get_name(G_APP_INFO(info)), "Taldric 5");
    EXPECT_STREQ(g_app_info_get_description(G_APP_INFO(info)), "Line\nbreak");
    EXPECT_TRUE(g_app_info_launch(G_APP_INFO(info), nullptr, nullptr, nullptr));
    g_object_unref(info);
    // Launching returns before the program has run, so its file is awaited for up to 500 times 10
    // ms, which is 5 seconds.
    for (int i = 0; i < 500 && FileType(place + "/started") == 0; ++i) Sleep(10);
    EXPECT_EQ(Get(place + "/started"), (folder / place).string() + "\n");
    EXPECT_FALSE(CreateShortcut(place + "/Editor.exe", u"missing/Taldric 5.desktop", u""));
}

TEST_F(DesktopTest, EnvironmentVariablesAreLinesOfOneFile)
{
    Put("environment", "LANG=C\nA=1\n");
    const WString file = (folder / "environment").string();
    // Without overwriting, an existing value stays and the call still succeeds. So A goes from 1
    // to 3 in its old place, B is added at the end, and C is refused because its line break would
    // make a second variable.
    EXPECT_TRUE(SetSystemEnvironmentVariable(u"A", u"2", false, file)); // has a value already
    EXPECT_TRUE(SetSystemEnvironmentVariable(u"A", u"3", true, file));
    EXPECT_TRUE(SetSystemEnvironmentVariable(u"B", u"x y", false, file));
    EXPECT_FALSE(SetSystemEnvironmentVariable(u"C", u"1\nLD_PRELOAD=x", true, file));
    EXPECT_EQ(Get("environment"), "LANG=C\nA=3\nB=x y\n");
    DeleteFile(file);
    // A file that does not exist is created with the one line.
    EXPECT_TRUE(SetSystemEnvironmentVariable(u"A", u"1", true, file));
    EXPECT_EQ(Get("environment"), "A=1\n");
}

TEST_F(DesktopTest, KeyFileHoldsTypedValues)
{
    const WString path = GetProductFolder() + u"/registry.json";
    CreateDir(GetProductFolder(), true);
    Put(path.ToUtf8(), R"({"HKEY_CURRENT_USER\\A\\Small": 7, "HKEY_CURRENT_USER\\A\\Large": 5000000000,
        "HKEY_CURRENT_USER\\A\\Text": "é", "HKCU\\A\\Text": "no root"})");
    uint32_t small = 1;
    uint64_t large = 1;
    WString text;
    EXPECT_TRUE(ReadRegistryDword(u"HKEY_CURRENT_USER\\A\\Small", small));
    // 5000000000 is more than the 4294967295 that 32 bits can hold. The call fails and leaves the
    // 7 from before in place.
    EXPECT_FALSE(ReadRegistryDword(u"HKEY_CURRENT_USER\\A\\Large", small));
    EXPECT_EQ(small, 7u);
    EXPECT_TRUE(ReadRegistryQword(u"HKEY_CURRENT_USER\\A\\Large", large));
    EXPECT_EQ(large, 5000000000u);
    EXPECT_TRUE(ReadRegistryString(u"HKEY_CURRENT_USER\\A\\Text", text));
    EXPECT_EQ(text, u"é");
    // An abbreviated root is not accepted even though the file has such a key. A root alone, a
    // missing value and an empty path fail as well.
    for (const char16_t* wrong : { u"HKCU\\A\\Text", u"HKEY_CURRENT_USER", u"HKEY_CURRENT_USER\\A\\None", u"" })
        EXPECT_FALSE(ReadRegistryString(wrong, text)) << WString(wrong).ToUtf8();
    DeleteFile(path);
}

TEST_F(DesktopTest, BytesReachOnlyTheNamedProgram)
{
    const auto window = CreateWindow(u"Receiver", 0, 0, 200, 100);
    const auto bytes = MakeBuffer("hello");
    // The window belongs to this process, so AppPath names the right program. Another program
    // fails in spite of the right title, and a title that differs in one capital fails in spite of
    // the right program.
    EXPECT_FALSE(SendToAppWindows(nullptr, u"Receiver", u"/usr/bin/other", 5, bytes));
    EXPECT_FALSE(SendToAppWindows(nullptr, u"receiver", AppPath(), 5, bytes));
    EXPECT_TRUE(SendToAppWindows(nullptr, u"Receiver", AppPath(), 5, bytes));
}
