#version 450
#define MASKED
#include "Depth.glsl"
