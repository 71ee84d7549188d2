#pragma once

#include "Loaders/Loader.h"

namespace Corvane::Core
{

/// Reads the older material file: lines of "key=value", below a header line or in a file that ends in ".mat". Every
/// pair is kept in the material's properties too.
class MATMaterialLoader : public Loader
{
public:
    MATMaterialLoader();

    bool Load(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Object>& asset, int flags) override;
};

}
