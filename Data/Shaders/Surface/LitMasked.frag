#version 450
#define MASKED
#include "Lit.glsl"
