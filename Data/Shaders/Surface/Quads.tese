#version 450
#define CORNERS 4
#define CONTROL_STAGE 0
#include "../Include/Tessellation.glsl"
