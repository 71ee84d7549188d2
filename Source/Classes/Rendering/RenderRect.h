#pragma once

#include "Math/Mat4.h"

#include <memory>

namespace Corvane::Render
{

class RenderMaterial;
class RenderMesh;

/// One tile as a camera draws it over its picture.
struct RenderRect
{
    Mat4 matrix; // from the mesh to pixels; i.w, j.w, k.w and t.w carry the colour instead
    std::shared_ptr<RenderMesh> mesh;
    std::shared_ptr<RenderMaterial> material; // may be empty
    Vec4 clipregion;                          // x, y, width, height in pixels; not-a-number for none
};

}
