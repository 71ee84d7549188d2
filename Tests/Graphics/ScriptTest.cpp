/*
 * Runs short Lua scripts against the pixmap, texture, icon and font functions that scripts can
 * call. The scripts hold their own expectations as Lua asserts, so a false one ends the script and
 * the lines after it are not tried. Check turns that outcome into a test failure.
 */
#include "Scripting/VirtualMachine.h"
#include "Tests/Support/PrintLog.h"
#include "Tests/Files/Folder.h"

using namespace Corvane;

class GraphicsScript : public FolderTest
{
protected:
    /// Runs a script that returns true when all is well.
    static void Check(const char* script)
    {
        std::vector<LuaObject> results;
        // The verdict is what ExecuteString returns, not a value from the script. A failure prints
        // the script's text.
        EXPECT_TRUE(ExecuteString(script, &results)) << script;
    }
};

TEST_F(GraphicsScript, PixmapsDoWhatTheirMethodsSay)
{
    // Red is the lowest byte of a colour and alpha the highest: 255 + 255 * 2^24 = 4278190335. An
    // alpha of 0.2 reads back as 0.2 * 255 = 51, and copying channel 4 to channel 1 makes that the
    // red.
    Check(R"(
        assert(Rgba(255, 0, 0, 255) == 4278190335 and Rgba(256, 0, 0, 0) == 0)
        local p = CreatePixmap(4, 4)
        assert(p.format == 37 and p.blocksize == 1 and p.size == iVec2(4, 4) and p.pixels:GetSize() == 64)
        p:Fill(1, 0, 0)
        assert(p:ReadPixel(0, 0) == Rgba(255, 0, 0, 255))
        p:Fill(Vec4(0, 0, 1, 0.2))
        assert(Blue(p:ReadPixel(3, 3)) == 255 and Alpha(p:ReadPixel(3, 3)) == 51)
        assert(p:CopyChannel(4, p, 1) and Red(p:ReadPixel(1, 1)) == 51)
        p:WritePixel(0, 0, Rgba(1, 2, 3, 4))
        p:WritePixel(1, 0, Vec4(1, 1, 1, 1))
        assert(p:ReadPixel(0, 0) == Rgba(1, 2, 3, 4) and p:Sample(iVec2(1, 0)) == Vec4(1, 1, 1, 1))
        assert(p:Sample(0.9, 0.9) == p:Sample(Vec2(0.9, 0.9)))
        local big = CreatePixmap(iVec2(8, 8), TEXTURE_BGRA)
        p:Blit(0, 0, 4, 4, big, 2, 2, 4, 4)
        assert(big:ReadPixel(2, 2) == Rgba(1, 2, 3, 4) and #big:BuildMipchain() == 4)
        assert(p:Resize(2, 2).size == iVec2(2, 2) and p:Convert(TEXTURE_BC1).blocksize == 4)
        assert(Pixmap(p) == p and Pixmap(p.pixels) == nil)
        assert(SaveTexture("a.dds", TEXTURE_2D, { p }, 1, 4) and LoadPixmap("a.dds"):ReadPixel(0, 0) == Rgba(1, 2, 3, 4))
        assert(not SaveTexture("a.dds", TEXTURE_2D, {}) and LoadPixmap("b.dds", 4) == nil)
        assert(p:Save("b.dds", 4))
    )");
}

TEST_F(GraphicsScript, IconsAndFontsToo)
{
    // The path has no data but counts as a shape, which gives the script an index 1 to colour.
    Put("a.svg",
        "<svg xmlns='http://www.w3.org/2000/svg' width='4' height='6'><rect width='4' height='6'/><path/></svg>");
    // The font must be installed under this very path.
    Check(R"(
        local icon = LoadIcon("a.svg", 4)
        assert(icon.size == iVec2(4, 6) and icon:CountShapes() == 2)
        icon:SetColor(1, 0, 0)
        icon:SetColor(Vec4(0, 1, 0, 1), 1)
        assert(icon:GetColor(0) == Vec4(1, 0, 0, 1) and icon:GetColor(1) == Vec4(0, 1, 0, 1))
        assert(not pcall(icon.SetColor, icon, 1, 0, 0, 1))
        local picture = icon:Rasterize(2)
        assert(picture.size == iVec2(8, 12) and icon:Rasterize(2) == picture and icon:Rasterize(2, false) ~= picture)
        assert(picture:ReadPixel(1, 1) == Rgba(255, 0, 0, 255))
        local font = LoadFont("/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf", 4)
        assert(font:GetTextWidth("Äh", 20) == font:GetTextWidth("Ä", 20) + font:GetTextWidth("h", 20))
        assert(font:GetHeight(20) > 10 and font:GetGlyph(65, 20).size.x > 5)
    )");
}
