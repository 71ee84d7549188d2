#version 450
#include "Unlit.glsl"
