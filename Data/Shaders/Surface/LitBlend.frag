#version 450
#define SEVERAL_MATERIALS
#include "Lit.glsl"
