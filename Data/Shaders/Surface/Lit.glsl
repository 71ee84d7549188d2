// A mesh under the scene's lights.

#include "../Include/Lighting.glsl"
#include "../Include/MeshSurface.glsl"
#include "../Include/Output.glsl"

void main()
{
    Place place = GetPlace();
    Surface surface = ReadMeshSurface(place);
    vec3 light = Shade(surface, place, In.node);
    WriteSurface(surface, place, In.node, light);
}
