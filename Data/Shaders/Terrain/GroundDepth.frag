#version 450
// Leaves a terrain's holes out of the pre-pass and the shadows.

#include "Ground.glsl"

in Ground { GROUND_MEMBERS } In;

void main()
{
    if (IsHole(In.grid.xz)) discard;
}
