#version 450
#include "Lit.glsl"
