#pragma once

#include "Core/Asset.h"
#include "Math/Vectors/Vec4.h"
#include "Math/Vectors/iVec2.h"

namespace Corvane
{

class Pixmap;
class SvgDocument;

/// An SVG drawing that is sharp at every scale and whose shapes can be coloured.
///
///     auto icon = LoadIcon(u"Icons/save.svg");
///     icon->SetColor(Vec4(1, 1, 1, 1));
///     auto picture = icon->Rasterize(1.5f);
class Icon : public Asset
{
public:
    Icon();
    ~Icon() override;

    LuaObject Debug(lua_State* L) const override;
    static void BindClass(lua_State* L);

    void Clear() override;
    bool Reload(int flags = LOAD_DEFAULT) override;
    bool Load(std::shared_ptr<Stream> stream, int flags = LOAD_DEFAULT) override;
    std::shared_ptr<Asset> Copy() override;

    int CountShapes() const;
    Vec4 GetColor(int shape) const; ///< the fill, else the line's colour; all 0 for a gradient

    /// -1 colours every shape. What is not painted stays so.
    void SetColor(float r, float g, float b, float a, int shape);
    void SetColor(const Vec4& color, int shape = -1) { SetColor(color.x, color.y, color.z, color.w, shape); }

    /// The drawing in `TEXTURE_RGBA`. With `cache`, a picture of that scale which is still held is given again.
    std::shared_ptr<Pixmap> Rasterize(float scale, bool cache = true);

    /// Whether a cached picture still shows the icon: its colours or its file may have changed since. None will do for
    /// an icon that cannot be drawn.
    bool IsShownBy(const std::shared_ptr<Pixmap>& picture) const;

    iVec2 size; // pixels at scale 1

private:
    std::unique_ptr<SvgDocument> document;
    std::map<float, std::weak_ptr<Pixmap>> pictures; // by scale
};

std::shared_ptr<Icon> LoadIcon(const WString& path, int flags = LOAD_DEFAULT);
std::shared_ptr<Icon> LoadIcon(const std::shared_ptr<Stream>& stream, int flags = LOAD_DEFAULT); ///< silent, not cached

}
