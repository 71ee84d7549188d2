#include "Files/System.h"
#include "Graphics/Icon.h"
#include "Tests/Support/PrintLog.h"
#include "Tests/Files/Folder.h"
#include "Tests/Graphics/Noise.h"

#include <ctime>

using namespace Corvane;

namespace
{

std::shared_ptr<Icon> MakeIcon(const std::string& attributes, const std::string& content)
{
    const std::string text = "<svg xmlns='http://www.w3.org/2000/svg' " + attributes + ">" + content + "</svg>";
    return LoadIcon(CreateBufferStream(MakeBuffer(text)));
}

unsigned int GetMiddle(const std::shared_ptr<Icon>& icon)
{
    const auto picture = icon->Rasterize(1);
    return picture->ReadPixel(picture->size.x / 2, picture->size.y / 2);
}

constexpr const char* SQUARE = "<rect width='100%' height='100%' fill='red'/>";

}

TEST(Icon, SizesFollowTheDocument)
{
    const std::tuple<const char*, const char*, iVec2> cases[] = {
        { "width='16' height='24'", SQUARE, iVec2(16, 24) },
        { "width='16px' height='0.2'", SQUARE, iVec2(16, 1) },
        { "width='10mm' height='1in'", SQUARE, iVec2(38, 96) },
        { "viewBox='0 0 32 16'", "<rect width='32' height='16' fill='red'/>", iVec2(32, 16) },
        { "width='100%' height='100%' viewBox='0 0 32 16'", "<rect width='32' height='16' fill='red'/>",
          iVec2(32, 16) },
        { "width='64' height='32' viewBox='-1 -1 2 2' preserveAspectRatio='none'",
          "<rect x='-1' y='-1' width='2' height='2' fill='red'/>", iVec2(64, 32) },
        { "", "<rect x='-5' y='7' width='20' height='10' fill='red'/>", iVec2(20, 10) },
    };
    for (const auto& [attributes, content, size] : cases)
    {
        const auto icon = MakeIcon(attributes, content);
        ASSERT_TRUE(icon) << attributes;
        EXPECT_EQ(icon->size, size) << attributes;
        const auto picture = icon->Rasterize(2);
        EXPECT_EQ(picture->size, size * 2) << attributes;
        for (const iVec2& corner : { iVec2(0, 0), picture->size - iVec2(1, 1) }) // drawn as large as the picture
            EXPECT_EQ(picture->ReadPixel(corner.x, corner.y), Rgba(255, 0, 0, 255)) << attributes;
    }
}

TEST(Icon, ColorsAreFoundAndReplaced)
{
    const std::string style = "<style>/* {} */ .a, .b { fill: #00f; } #c { fill: lime } rect { fill: black }</style>";
    struct Case
    {
        std::string content;
        Vec4 color;
        bool painted; // whether a new colour shows in the middle
    };
    const Case cases[] = {
        { "<rect width='16' height='16' fill='#FF0000' fill-opacity='0.2'/>", Vec4(1, 0, 0, 0.2f), true },
        { "<rect width='16' height='16'/>", Vec4(0, 0, 0, 1), true },
        { "<g fill='lime'><rect width='16' height='16' fill='inherit'/></g>", Vec4(0, 1, 0, 1), true },
        { style + "<rect class='x b' width='16' height='16' fill='red'/>", Vec4(0, 0, 1, 1), true },
        { style + "<rect class='a' id='c' width='16' height='16'/>", Vec4(0, 1, 0, 1), true },
        { style + "<rect class='a' width='16' height='16' style='fill : rgb(255, 0, 255) !important'/>",
          Vec4(1, 0, 1, 1), true },
        { "<circle cx='8' cy='8' r='7' fill='none' stroke='red'/>", Vec4(1, 0, 0, 1), false },
        { "<style>circle.a { fill: none; stroke: red } rect.a { fill: lime }</style><circle class='a' cx='8' cy='8' "
          "r='7'/>",
          Vec4(1, 0, 0, 1), false },
        { "<path d='M0 8H16' stroke='yellow' stroke-width='4' fill='none'/>", Vec4(1, 1, 0, 1), true },
        { "<defs><linearGradient id='g'><stop stop-color='red'/></linearGradient></defs><rect width='16' height='16' "
          "fill='url(#g)'/>",
          Vec4(), true },
        { "<defs><rect id='r' width='16' height='16'/></defs><use href='#r' fill='red'/>", Vec4(1, 0, 0, 1), true },
    };
    for (const Case& test : cases)
    {
        const auto icon = MakeIcon("width='16' height='16'", test.content);
        ASSERT_TRUE(icon) << test.content;
        ASSERT_EQ(icon->CountShapes(), 1) << test.content;
        const Vec4 color = icon->GetColor(0), difference = color - test.color;
        EXPECT_LT(difference.Length(), 0.01f) << test.content << " has " << color.ToString().ToUtf8();
        const unsigned int before = GetMiddle(icon);
        const auto copy = std::static_pointer_cast<Icon>(icon->Copy());
        icon->SetColor(0, 0.2f, 1, 1, -1);
        icon->SetColor(1, 0.6f, 0, 0.6f, 0);
        EXPECT_EQ(icon->GetColor(0), Vec4(1, 0.6f, 0, 0.6f));
        EXPECT_EQ(GetMiddle(icon), test.painted ? Rgba(255, 153, 0, 153) : before) << test.content;
        EXPECT_EQ(GetMiddle(std::static_pointer_cast<Icon>(icon->Copy())), GetMiddle(icon));
        EXPECT_EQ(GetMiddle(copy), before);
    }
}

TEST(Icon, AbbreviatedTextsAreUnderstood)
{
    const std::string text = "<!DOCTYPE svg [ <!ENTITY ns 'http://www.w3.org/2000/svg'> <!ENTITY st0 \"fill:red;\"> ]>"
                             "<svg xmlns='&ns;' width='4' height='4'><rect width='4' height='4' style='&st0;'/></svg>";
    const auto icon = LoadIcon(CreateBufferStream(MakeBuffer(text)));
    ASSERT_TRUE(icon);
    EXPECT_EQ(icon->GetColor(0), Vec4(1, 0, 0, 1));
    icon->SetColor(Vec4(0, 1, 0, 1));
    EXPECT_EQ(GetMiddle(icon), Rgba(0, 255, 0, 255));
}

TEST(Icon, EdgesKeepTheirColor)
{
    const auto icon = MakeIcon("width='2' height='1'", "<rect width='0.5' height='1' fill='#FF8000'/>");
    EXPECT_NEAR(Alpha(icon->Rasterize(1)->ReadPixel(0, 0)), 128, 2);
    EXPECT_NEAR(Red(icon->Rasterize(1)->ReadPixel(0, 0)), 255, 2); // not darkened by what lies beside it
    EXPECT_NEAR(Green(icon->Rasterize(1)->ReadPixel(0, 0)), 128, 2);
}

TEST(Icon, PicturesAreSharedWhileHeld)
{
    const auto icon = MakeIcon("width='10' height='10'", SQUARE);
    const auto picture = icon->Rasterize(1.5f);
    EXPECT_EQ(icon->Rasterize(1.5f), picture);
    EXPECT_NE(icon->Rasterize(1.5f, false), picture);
    icon->SetColor(Vec4(0, 0, 1, 1));
    EXPECT_NE(icon->Rasterize(1.5f), picture);
    for (const float scale : { 0.0f, -1.0f, NAN, 1e30f, 1639.0f }) EXPECT_FALSE(icon->Rasterize(scale)) << scale;
    EXPECT_FALSE(std::make_shared<Icon>()->Rasterize(1));
    EXPECT_THROW(icon->GetColor(1), RuntimeException);
    EXPECT_THROW(icon->SetColor(Vec4(), -2), RuntimeException);
}

class IconFile : public FolderTest
{
};

TEST_F(IconFile, LoadsOnceAndTells)
{
    Put("a.svg", "<svg xmlns='http://www.w3.org/2000/svg' width='4' height='4'/>");
    PrintLog log;
    const auto icon = LoadIcon(u"a.svg");
    ASSERT_TRUE(icon);
    EXPECT_EQ(LoadIcon(u"A.svg"), icon);
    EXPECT_FALSE(LoadIcon(u"b.svg"));
    EXPECT_EQ(log.GetLines(), (std::vector<std::string>{ "Loading icon \"a.svg\"", "Loading icon \"b.svg\"",
                                                         "Failed to load icon \"b.svg\"" }));
}

TEST_F(IconFile, ReloadsReplaceAndFailuresChangeNothing)
{
    Put("a.svg", "<svg xmlns='http://www.w3.org/2000/svg' width='4' height='4'/>");
    const auto icon = LoadIcon(u"a.svg");
    Put("a.svg", Get("a.svg").substr(0, 30));
    EXPECT_FALSE(icon->Reload());
    EXPECT_TRUE(icon->size == iVec2(4, 4) && icon->Rasterize(1));
    Put("a.svg", "<svg xmlns='http://www.w3.org/2000/svg' width='8' height='8'/>");
    EXPECT_TRUE(icon->Reload() && icon->size == iVec2(8, 8) && icon->Rasterize(1)->size == iVec2(8, 8));
}

TEST_F(IconFile, OpensNoOtherFileAndSurvivesDamage)
{
    MakeNoise(iVec2(1, 1), TEXTURE_RGBA, 1)->SaveImage(u"secret.png");
    const std::string file = (folder / "secret.png").string();
    const auto icon = MakeIcon("width='4' height='4'", "<image width='4' height='4' href='file://" + file + "'/>");
    ASSERT_TRUE(icon);
    EXPECT_EQ(GetMiddle(icon), 0u);

    // What takes long does so elsewhere, where it has limits.
    std::string lines;
    for (int i = 0; i < 10; ++i) lines += "<path stroke='red' stroke-dasharray='1' d='M-8000000 2H8000000'/>";
    const auto getseconds = [] // of this thread: the renderer may be busy with the pictures of other tests
    {
        timespec time{};
        clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
        return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) / 1e9;
    };
    const double start = getseconds();
    EXPECT_TRUE(MakeIcon("width='4' height='4'", lines)->Rasterize(1));
    EXPECT_LT(getseconds() - start, 0.25);

    PrintLog log;
    std::string bomb = "<!DOCTYPE svg [<!ENTITY a 'aaaaaaaaaaaaaaaa'>";
    for (char name = 'b'; name < 'l'; ++name)
    {
        bomb += std::string("<!ENTITY ") + name + " '";
        for (int i = 0; i < 16; ++i) bomb += std::string("&") + static_cast<char>(name - 1) + ";";
        bomb += "'>";
    }
    bomb += "]><svg xmlns='http://www.w3.org/2000/svg' width='4' height='4'><text>&k;</text></svg>";
    EXPECT_FALSE(LoadIcon(CreateBufferStream(MakeBuffer(bomb))));
    bomb.replace(bomb.find("]>"), bomb.npos,
                 "--><!ENTITY k 'x'>]><svg xmlns='http://www.w3.org/2000/svg' width='4' height='4' id='&k;'/>");
    bomb.insert(bomb.find("<!ENTITY"), "<!--");
    EXPECT_FALSE(LoadIcon(CreateBufferStream(MakeBuffer(bomb))));

    std::string deep = "<svg xmlns='http://www.w3.org/2000/svg' width='4' height='4'>";
    for (int i = 0; i < 100000; ++i) deep += "<g>";
    EXPECT_FALSE(LoadIcon(CreateBufferStream(MakeBuffer(deep))));

    const std::string whole = "<svg xmlns='http://www.w3.org/2000/svg' viewBox='0 0 8 8'><style>.a{fill:red}</style>"
                              "<path class='a' d='M1 1L7 1 7 7Z' style='stroke:#00ff00;stroke-width:2'/></svg>";
    for (size_t i = 0; i < whole.size() * 8; ++i)
    {
        std::string damaged = i % 8 ? whole : whole.substr(0, i / 8);
        if (i % 8) damaged[i / 8] ^= static_cast<char>(1 << i % 8);
        const auto result = LoadIcon(CreateBufferStream(MakeBuffer(damaged)));
        if (!result) continue;
        result->SetColor(Vec4(0, 1, 0, 1));
        result->Rasterize(1);
    }
}
