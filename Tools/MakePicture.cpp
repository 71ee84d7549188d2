#include "Graphics/Icon.h"
#include "Graphics/Pixmap.h"

#include <cstdio>

using namespace Corvane;

/// MakePicture SOURCE.svg TARGET: draws the raster files that programs load by name; the target's ending says how.
int main(int count, char** arguments)
{
    if (count != 3) return std::puts("Usage: MakePicture SOURCE.svg TARGET"), 2;
    const WString target(arguments[2]);
    const auto icon = LoadIcon(WString(arguments[1]), LOAD_QUIET);
    const auto picture = icon ? icon->Rasterize(1) : nullptr;
    if (!picture) return 1;
    const bool dds = target.ends_with(u".dds");
    return (dds ? picture->Save(target, SAVE_QUIET) : picture->SaveImage(target, SAVE_QUIET)) ? 0 : 1;
}
