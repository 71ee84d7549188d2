#include "Loaders/DDSTextureLoader.h"

#include "Graphics/Dds.h"
#include "Graphics/Pixmap.h"

namespace Corvane::Core
{

DDSTextureLoader::DDSTextureLoader()
{
    extensions = { u"dds" };
}

bool DDSTextureLoader::Load(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Object>& asset, int)
{
    const auto pixmap = std::dynamic_pointer_cast<Pixmap>(asset);
    DdsImage image;
    if (!pixmap || !ReadDds(stream, image, true)) return false;
    pixmap->SetContent(*image.mipchain[0]);
    return true;
}

}
