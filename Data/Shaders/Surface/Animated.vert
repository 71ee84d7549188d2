#version 450
// A mesh that follows four bones a vertex. Its bones lie where others have their colour.

#include "../Include/Vertex.glsl"

const int BONES_PER_SKELETON = 256;

Corner Skin(Corner rest, int skeleton)
{
    vec3 first = vec3(VertexWeights.xyz) / 255.0;
    if (skeleton < 0 || first.x == 0.0) return rest;
    vec4 weights = vec4(first, 1.0 - dot(first, vec3(1.0)));

    Corner posed = Corner(vec3(0.0), vec3(0.0), vec4(0.0, 0.0, 0.0, rest.tangent.w));
    for (int i = 0; i < 4; i++)
    {
        uvec4 bone = BONE(skeleton * BONES_PER_SKELETON + int(VertexColor[i]));
        vec4 placement = UnpackHalves(bone.xy), rotation = UnpackHalves(bone.zw); // the scale stands in w
        rotation *= inversesqrt(max(dot(rotation, rotation), 1e-8));
        posed.position += (Rotate(rotation, rest.position) * placement.w + placement.xyz) * weights[i];
        posed.normal += Rotate(rotation, rest.normal) * weights[i];
        posed.tangent.xyz += Rotate(rotation, rest.tangent.xyz) * weights[i];
    }
    return posed;
}

void main()
{
    uint node = GetInstanceNode();
    Corner corner = Skin(ReadCorner(), NODE(node).index);
    EmitCorner(TransformCorner(corner, GetNodeAxes(node), NODE(node).position), node, vec4(1.0));
}
