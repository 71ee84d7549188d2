// Leaves the holes of an alpha mask out of the pre-pass and the shadows.

#include "../Include/MeshSurface.glsl"

void main()
{
    ReadMeshSurface(GetPlace());
}
