#version 450
#define MASKED
#define SEVERAL_MATERIALS
#include "Lit.glsl"
