// The records as a software driver reads them fastest: row by row of 16 bytes, from textures that lie over the storage
// buffers. Rows that hold no member which is used are compiled away. Include Records.glsl, not this.

layout(binding = 32) uniform usamplerBuffer InstanceRows;
layout(binding = 33) uniform usamplerBuffer NodeRows;
layout(binding = 34) uniform usamplerBuffer MaterialRows;
layout(binding = 35) uniform usamplerBuffer LightGridRows;
layout(binding = 36) uniform usamplerBuffer BoneRows;

#define ROW(row) texelFetch(NodeRows, int(row))
#define FLOAT_ROW(row) uintBitsToFloat(ROW(row))
#define MATERIAL_ROW(id, row) texelFetch(MaterialRows, int(id) * 14 + (row))

WorldRecord FetchWorld()
{
    WorldRecord world;
    world.time = int(ROW(0).x);
    world.interpolation = FLOAT_ROW(0).y;
    world.ambientLight = FLOAT_ROW(1).xyz;
    world.frame = int(ROW(1).w);
    world.iblIntensity = FLOAT_ROW(3).w;
    return world;
}

NodeRecord FetchNode(uint row)
{
    uvec4 i = ROW(row), j = ROW(row + 1u), k = ROW(row + 2u), t = ROW(row + 3u);
    return NodeRecord(uintBitsToFloat(i.xyz), i.w, uintBitsToFloat(j.xyz), j.w, uintBitsToFloat(k.xyz), int(k.w),
                      uintBitsToFloat(t.xyz), t.w, vec2(0.0), ROW(row + 4u).zw, ROW(row + 5u).xy, ROW(row + 5u).zw,
                      uvec2[](uvec2(0u), uvec2(0u)), ROW(row + 7u).xy, uvec2(0u));
}

CameraRecord FetchCamera(uint row)
{
    vec4 lens = FLOAT_ROW(row + 2u), fog = FLOAT_ROW(row + 5u);
    return CameraRecord(uvec4(0u), FLOAT_ROW(row + 1u), lens.xy, lens.z, lens.w, uvec4(0u), FLOAT_ROW(row + 4u), fog.xy,
                        fog.zw, uvec4[](uvec4(0u), uvec4(0u)));
}

mat4 FetchMatrix(uint row)
{
    return mat4(FLOAT_ROW(row), FLOAT_ROW(row + 1u), FLOAT_ROW(row + 2u), FLOAT_ROW(row + 3u));
}

LightRecord FetchLight(uint row)
{
    vec4 reach = FLOAT_ROW(row);
    uvec4 kind = ROW(row + 1u), map = ROW(row + 2u);
    return LightRecord(reach.xy, reach.zw, 0, int(kind.y), uintBitsToFloat(kind.z), int(kind.w), map.xy,
                       uintBitsToFloat(map.zw), ROW(row + 3u).x, uint[](0u, 0u, 0u), FetchMatrix(row + 4u));
}

ProbeRecord FetchProbe(uint row)
{
    ProbeRecord probe;
    probe.fadePositive = FLOAT_ROW(row).xyz;
    probe.fadeNegative = FLOAT_ROW(row + 1u).xyz;
    probe.diffuseMap = ROW(row + 2u).xy;
    probe.specularMap = ROW(row + 2u).zw;
    return probe;
}

// Without its textures.
MaterialRecord FetchMaterial(uint id)
{
    vec4 factors = uintBitsToFloat(MATERIAL_ROW(id, 1)), scroll = uintBitsToFloat(MATERIAL_ROW(id, 3));
    uvec4 emission = MATERIAL_ROW(id, 2), rest = MATERIAL_ROW(id, 5);

    MaterialRecord material;
    material.color = uintBitsToFloat(MATERIAL_ROW(id, 0));
    material.metalness = factors.x;
    material.roughness = factors.y;
    material.displacement = factors.zw;
    material.emission = uintBitsToFloat(emission.xyz);
    material.flags = emission.w;
    material.scrollSpeed = scroll.xyz;
    material.alphaCutoff = scroll.w;
    material.specular = uintBitsToFloat(MATERIAL_ROW(id, 4));
    material.saturation = uintBitsToFloat(rest.x);
    material.blendSmoothing = uintBitsToFloat(rest.y);
    material.thickness = uintBitsToFloat(rest.z);
    material.occlusionNormalScale = rest.w;
    return material;
}

uvec2 FetchMaterialTexture(uint id, int slot)
{
    uvec4 pair = MATERIAL_ROW(id, 6 + slot / 2);
    return slot % 2 == 0 ? pair.xy : pair.zw;
}

uint PickWord(uvec4 row, uint word)
{
    uvec2 pair = (word & 2u) == 0u ? row.xy : row.zw;
    return (word & 1u) == 0u ? pair.x : pair.y;
}

#define WORLD FetchWorld()
#define NODE(id) FetchNode((id) * 4u)
#define CAMERA(id) FetchCamera((id) * 4u + 8u)
#define LIGHT(id) FetchLight((id) * 4u + 48u)
#define PROBE(id) FetchProbe((id) * 4u + 88u)
#define MATRIX(slot) FetchMatrix((slot) * 4u)
#define MATERIAL(id) FetchMaterial(id)
#define MATERIAL_TEXTURE(id, slot) FetchMaterialTexture(id, slot)
#define INSTANCE_ROW(row) texelFetch(InstanceRows, int(row))
#define INSTANCE_WORD(word) PickWord(INSTANCE_ROW((word) >> 2), word)
#define LIGHT_GRID(word) PickWord(texelFetch(LightGridRows, int((word) >> 2)), word)
#define BONE(index) texelFetch(BoneRows, int(index))
