#version 450
#define MASKED
#include "Unlit.glsl"
