#pragma once

#include "Rendering/Culling/Lens.h"
#include "Rendering/LightDescriptor.h"

#include <span>
#include <vector>

namespace Corvane::Culling
{

/// A camera's view cut into cells, and the lights that reach each: a pixel is shaded only by those of its cell.
///
///     LightGrid grid(lens, matrix, false);
///     for (CullingLight* light : lights) grid.AssignToClusters(light->descriptor, light->GetVolume());
///     const auto words = grid.GetIndices(directionallights);
///
/// COLUMNS count from the left of the picture, rows from its bottom. A depth lies in slice SLICES * (depth / far) ^
/// DEPTH_WARP, so slices are thin near the camera. The shaders use the same numbers.
class LightGrid
{
public:
    static constexpr int COLUMNS = 16, ROWS = 8, SLICES = 24, CELLS = COLUMNS * ROWS * SLICES;
    static constexpr float DEPTH_WARP = 0.55f;
    static constexpr uint32_t NO_LIGHTS = 0xFFFFFFFF;

    /// The shaders give what lies beside the grid to the cells on its border. With `open`, for a camera that will soon
    /// look there, those cells get the lights from out there too.
    LightGrid(const Lens& lens, const Mat4& matrix, bool open);

    /// Enters the light's index where its sphere, its volume or both reach. A cell keeps the order of these calls.
    void AssignToClusters(const Core::LightDescriptor& light, const Volume* volume);

    /// Enters the last light also where it will be in a moment.
    void AssignNextPlaces(const Core::LightDescriptor& light, std::span<const Mat4> places);

    /// From the world to the grid: x and y over w are -0.5 to 0.5 across it, and z is a share of the far distance.
    Mat4 GetProjection() const;

    /// As `CameraVisibilityList::lightIndices` has them, padded to a multiple of four words.
    std::vector<uint32_t> GetIndices(std::span<const uint32_t> directional) const;

private:
    /// CELLS by their axes: a bit for each column and each row.
    struct Mask
    {
        uint32_t columns, rows;
    };

    struct Entry
    {
        uint32_t cell, light;
    };

    Mask GetSphereMask(const Vec3& center, float radius, int slice) const;
    void AssignToSlice(uint32_t light, int slice, Mask mask, const Volume* volume);
    bool MayTouch(const Volume& volume, int column, int row, int slice) const;

    const Lens lens;
    const Mat4 matrix;
    const bool open;

    // The walls between the cells, in the world; each is positive towards the higher numbers.
    std::array<Plane, COLUMNS + 1> columnWalls;
    std::array<Plane, ROWS + 1> rowWalls;
    std::array<Plane, SLICES + 1> sliceWalls;
    std::array<float, SLICES + 1> depths;

    std::vector<Entry> entries;
    std::array<uint32_t, CELLS> latest; // the last light that was entered in each cell, which holds it once
};

}
