/*
 * Keeps the text of an SVG drawing with its measured size and draws it at the scale that is asked
 * for. Load reads and measures, SetColor changes the document, and Rasterize draws it and
 * remembers the picture by a weak pointer under its scale. Load, SetColor and Clear empty that
 * memory, so IsShownBy denies pictures from before and their holder can ask Rasterize for a new
 * one.
 */
#include "Graphics/Icon.h"

#include "Files/Buffer.h"
#include "Graphics/LoadAsset.h"
#include "Graphics/Pixmap.h"
#include "Graphics/SvgDocument.h"
#include "Graphics/SvgDrawing.h"

#include <algorithm>
#include <cmath>

namespace Corvane
{

namespace
{

constexpr int LARGEST_SIDE = 16384;

int RoundSide(double pixels)
{
    // The upper bound is one past the limit, so that Rasterize can still tell a side that is too
    // large: 0.3 becomes 1, 24.5 becomes 25 and a million becomes 16385.
    return static_cast<int>(std::clamp(std::round(pixels), 1.0, LARGEST_SIDE + 1.0));
}

}

Icon::Icon() = default;
Icon::~Icon() = default;

std::shared_ptr<Icon> LoadIcon(const WString& path, int flags)
{
    return LoadAsset<Icon>(path, flags, { "Loading icon", "Failed to load icon", CurrentDir });
}

std::shared_ptr<Icon> LoadIcon(const std::shared_ptr<Stream>& stream, int flags)
{
    auto icon = std::make_shared<Icon>();
    return stream && icon->Load(stream, flags) ? icon : nullptr;
}

void Icon::Clear()
{
    document.reset();
    pictures.clear();
    size = iVec2();
}

bool Icon::Reload(int flags)
{
    const auto fresh = ReadAgain(*this, flags);
    if (!fresh) return false;
    // Colours that were set on the old document end with it; the fresh one has those of the file.
    Clear();
    document = std::move(fresh->document);
    size = fresh->size;
    return true;
}

bool Icon::Load(std::shared_ptr<Stream> stream, int)
{
    return LoadGuarded(*this,
                       [&]
                       {
                           std::string text(stream->GetSize() - stream->GetPosition(), '\0');
                           stream->Read(text.data(), text.size());
                           // Measured before anything is stored. On false LoadGuarded clears the
                           // icon, so a bad drawing leaves it empty and not with its former
                           // content.
                           const auto measured = Core::MeasureSvg(text);
                           if (!measured) return false;
                           document = std::make_unique<SvgDocument>(std::move(text));
                           size = iVec2(RoundSide(measured->width), RoundSide(measured->height));
                           pictures.clear();
                           return true;
                       });
}

std::shared_ptr<Asset> Icon::Copy()
{
    auto copy = std::make_shared<Icon>();
    // A document of its own, so that the two can be coloured apart. Cached pictures and the path
    // are not taken along.
    if (document) copy->document = std::make_unique<SvgDocument>(*document);
    copy->size = size;
    return copy;
}

int Icon::CountShapes() const
{
    return document ? document->CountShapes() : 0;
}

Vec4 Icon::GetColor(int shape) const
{
    // Without a document there are no shapes, so every index ends here before the document is
    // touched.
    if (shape < 0 || shape >= CountShapes()) RuntimeError(u"Index out of range.");
    return document->GetColor(shape);
}

void Icon::SetColor(float r, float g, float b, float a, int shape)
{
    if (shape < -1 || shape >= CountShapes()) RuntimeError(u"Index out of range.");
    // For -1 and three shapes the range is 0 to 2. With no shapes it is 0 to -1, and the loop
    // never touches the document.
    const int first = shape < 0 ? 0 : shape, last = shape < 0 ? CountShapes() - 1 : shape;
    for (int i = first; i <= last; ++i) document->SetColor(i, Vec4(r, g, b, a));
    pictures.clear();
}

std::shared_ptr<Pixmap> Icon::Rasterize(float scale, bool cache)
{
    // Written as a negation so that not-a-number fails too; as a key it would upset the order of
    // the map.
    if (!(scale > 0) || !document) return nullptr;
    const auto known = cache ? pictures.find(scale) : pictures.end();
    if (known != pictures.end() && !known->second.expired()) return known->second.lock();
    const int width = RoundSide(size.x * double(scale)), height = RoundSide(size.y * double(scale));
    if (std::max(width, height) > LARGEST_SIDE) return nullptr;
    auto picture = CreatePixmap(width, height);
    const auto texels = reinterpret_cast<uint8_t*>(picture->pixels->Data());
    if (!Core::DrawSvg(document->GetText(), width, height, { texels, picture->pixels->GetSize() })) return nullptr;
    if (cache)
    {
        // Pictures that nobody holds any more leave their entries behind, which would pile up with
        // every new scale.
        std::erase_if(pictures, [](const auto& known) { return known.second.expired(); });
        pictures[scale] = picture;
    }
    return picture;
}

bool Icon::IsShownBy(const std::shared_ptr<Pixmap>& picture) const
{
    // A picture that was drawn without the cache is not in the map and gets false, even if nothing
    // has changed.
    return !picture || std::ranges::any_of(pictures, [&](const auto& known) { return known.second.lock() == picture; });
}

}
