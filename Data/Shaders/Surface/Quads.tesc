#version 450
#define CORNERS 4
#define CONTROL_STAGE 1
#include "../Include/Tessellation.glsl"
