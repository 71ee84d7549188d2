/*
 * Copies the shared object that holds libevdev_free under several names, adds text files that
 * cannot be loaded, and checks which names Library opens. Opening, the error text and the symbol
 * lookup must agree for each name.
 */
#include "Platform/Library.h"

#include <gtest/gtest.h>

#include <dlfcn.h>
#include <filesystem>
#include <fstream>
#include <libevdev/libevdev.h>

using namespace Corvane::Platform;
namespace fs = std::filesystem;

TEST(LibraryTest, FindsTheLibraryThatIsMeant)
{
    Dl_info some;
    ASSERT_TRUE(dladdr(reinterpret_cast<void*>(libevdev_free), &some));
    // The non-ASCII folder name puts the path conversion to the test as well.
    const fs::path folder = fs::temp_directory_path() / u"pl\u00FCgs";
    fs::create_directories(folder);
    fs::copy_file(some.dli_fname, folder / "Good.so");
    fs::copy_file(some.dli_fname, folder / "Named.dll");
    std::ofstream(folder / "Foreign.dll") << "MZ for another system";
    fs::copy_file(some.dli_fname, folder / "Foreign.so");
    std::ofstream(folder / "Bad.so") << "no library";

    // Good.dll opens through Good.so, and Foreign.dll through Foreign.so, because the .dll beside
    // it is plain text. Named.dll opens under its own name.
    const struct
    {
        const char16_t* name;
        bool opens;
    } cases[] = {
        { u"Good", true },        { u"Good.so", true }, { u"Good.dll", true },     { u"Named.dll", true },
        { u"Foreign.dll", true }, { u"Bad", false },    { u"Missing.dll", false }, { u"", false },
    };
    for (const auto& [name, opens] : cases)
    {
        Library library;
        const std::string shown = fs::path(name).string();
        EXPECT_EQ(library.Open(folder.u16string() + u"/" + name), opens) << shown;
        EXPECT_EQ(library.GetError().empty(), opens) << shown;
        EXPECT_EQ(library.Find("libevdev_new") != nullptr, opens) << shown;
        EXPECT_EQ(library.Find("no_such_thing"), nullptr);
    }
    fs::remove_all(folder);
}
