#pragma once

#include "Navigation/NavTile.h"

#include <recastnavigation/DebugDraw.h>

/// For the source files of this folder only.
namespace Corvane::Navigation
{

/// Records what the library draws, as one list of lines and one of triangles. Any thread.
///
///     NavMeshDebugger recorder;
///     duDebugDrawPolyMesh(&recorder, polygons);
///     shapes = recorder.Take();
///
/// Points, colours and texture coordinates are dropped. Coloured vertices are lifted clear of the ground.
class NavMeshDebugger : public duDebugDraw
{
public:
    void depthMask(bool) override {}
    void texture(bool) override {}
    void begin(duDebugDrawPrimitives kind, float size = 1) override;
    void vertex(float x, float y, float z, unsigned color) override;
    void vertex(const float* position, unsigned color) override;
    void vertex(float x, float y, float z, unsigned color, float u, float v) override;
    void vertex(const float* position, unsigned color, const float* uv) override;
    void end() override;

    std::vector<DebugShape> Take(); ///< the lines, then the triangles; the recorder is empty afterwards

private:
    duDebugDrawPrimitives kind = DU_DRAW_POINTS;
    std::vector<Vec3> current;
    DebugShape lines, triangles;
};

}
