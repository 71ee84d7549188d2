#version 450

#include "../Include/Output.glsl"

in vec3 Direction;
flat in uint Material;

void main()
{
    uvec2 map = MATERIAL_TEXTURE(Material, SLOT_BASE);
    vec3 light = HasCube(map) ? DecodeColor(SampleCube(map, Direction, 0.0).rgb, CubeHoldsFloats(map)) : vec3(0.0);
    vec3 encoded = EncodeColor(light);
    if (USES(FEATURE_FOG))
    {
        vec2 angles = CAMERA(CameraID).fogAngle;
        float elevation = degrees(asin(clamp(normalize(Direction).y, -1.0, 1.0)));
        encoded = MixFog(encoded, (angles.y - elevation) / max(angles.y - angles.x, 1e-6));
    }
    WriteImages(encoded, 1.0, vec4(0.0), vec2(0.0), vec3(0.0), CAMERA(CameraID).range.y);
}
