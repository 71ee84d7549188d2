#version 450
// The ground of a terrain under the scene's lights.

#include "../Include/Lighting.glsl"
#include "../Include/Output.glsl"
#include "Layers.glsl"

in Ground { GROUND_MEMBERS } In;

// The layers are read in the terrain's frame; only their mixed normal is turned into the world.
Surface ReadGround(TerrainFrame frame, vec3 normal)
{
    vec3 place = GetTextureSpace(In.grid, frame), dx = dFdx(place), dy = dFdy(place);
    vec4 tint = GetNodeColor(In.terrain);
    Paint paint = ReadPaint(In.grid.xz);

    Surface surface = Surface(vec4(0.0), vec3(0.0), vec3(0.0), vec3(0.0), 0.0, 0.0, 0.0, 0.0, 0u);
    float sum = 0.0;
    do
    {
        Coat coat = TakeCoat(paint, In.terrain, normal);
        Lookup lookup = Lookup(ProjectCoat(coat, place), ProjectCoat(coat, dx), ProjectCoat(coat, dy), true,
                               FEATURES & FEATURE_MATERIAL);
        Place onto = Place(place, normal, coat.tangent - normal * dot(normal, coat.tangent),
                           coat.bitangent - normal * dot(normal, coat.bitangent), lookup.uv);
        sum += coat.share;
        surface = MixSurfaces(surface, ReadSurface(coat.material, lookup, onto, tint), coat.share / sum);
    } while (HasCoat(paint));

    if (!USES(FEATURE_FINISH)) DropFinish(surface);
    surface.normal = TransformNormal(frame.rotation, surface.normal);
    if (USES(FEATURE_FINISH)) surface.emission *= GetNodeEmission(In.terrain);
    return surface;
}

void main()
{
    TerrainFrame frame = GetTerrainFrame(In.terrain);
    vec3 normal = GetFrameNormal(In.grid.xz, frame);
    Surface surface = ReadGround(frame, normal);
    Place place = Place(In.position, TransformNormal(frame.rotation, normal), frame.rotation[0], -frame.rotation[2],
                        In.grid.xz);
    vec3 light = Shade(surface, place, In.terrain);
    if (IsHole(In.grid.xz)) discard; // only now: the neighbours need this pixel for their gradients
    WriteSurface(surface, place, In.terrain, light);
}
