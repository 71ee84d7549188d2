// A mesh in its base colour, whatever the light.

#include "../Include/MeshSurface.glsl"
#include "../Include/Output.glsl"

void main()
{
    Place place = GetPlace();
    Surface surface = ReadMeshSurface(place);
    WriteSurface(surface, place, In.node, surface.color.rgb);
}
