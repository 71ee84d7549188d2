// Screen-space reflection: follows a ray through the depth of the last frame.

#ifndef REFLECTION_GLSL
#define REFLECTION_GLSL

#include "View.glsl"

uniform uvec4 ReflectionMapHandles; // 0 while there is no last frame
layout(binding = 8) uniform sampler2D LastColors;
layout(binding = 9) uniform sampler2D LastDepths;

const int RAY_STEPS = 32, RAY_REFINEMENTS = 6;
const float RAY_LENGTH = 64.0;
const float ROUGHEST_MIRROR = 0.7;

float ReadLastDepth(vec3 projected)
{
    ivec2 size = textureSize(LastDepths, 0);
    return texelFetch(LastDepths, min(ivec2((projected.xy * 0.5 + 0.5) * vec2(size)), size - 1), 0).r;
}

bool IsHidden(vec3 projected)
{
    return projected.z * 0.5 + 0.5 > ReadLastDepth(projected);
}

// The linear colour of what the ray meets; alpha says how far it can be trusted.
vec4 TraceReflection(vec3 position, vec3 normal, vec3 direction, float roughness)
{
    if (!USES(FEATURE_REFLECTION) || !HasRenderFlag(RENDER_REFLECTION)) return vec4(0.0);
    if (ReflectionMapHandles.xy == uvec2(0u) || roughness >= ROUGHEST_MIRROR) return vec4(0.0);

    // A straight line stays one when it is projected, depth included. It is cut where it leaves the view.
    mat4 projection = MATRIX(CameraID + MATRIX_LAST_PROJECTION_VIEW);
    vec4 first = projection * vec4(position + normal * 0.01 * GetViewDepth(position), 1.0);
    vec4 way = projection * vec4(direction * RAY_LENGTH, 0.0);
    vec4 last = first + way * (way.w < 0.0 ? min(-0.9 * first.w / way.w, 1.0) : 1.0);
    vec3 start = first.xyz / first.w, span = last.xyz / last.w - start;
    vec2 room = (sign(span.xy) - start.xy) / span.xy;
    span *= clamp(min(span.x == 0.0 ? 1.0 : room.x, span.y == 0.0 ? 1.0 : room.y), 0.0, 1.0);

    float before = 0.0, behind = 0.0;
    bool met = false;
    for (int i = 1; i <= RAY_STEPS && !met; i++)
    {
        before = behind;
        behind = pow(float(i) / float(RAY_STEPS), 1.5);
        met = IsHidden(start + span * behind);
    }
    if (!met) return vec4(0.0);
    for (int i = 0; i < RAY_REFINEMENTS; i++)
    {
        float middle = (before + behind) * 0.5;
        if (IsHidden(start + span * middle))
            behind = middle;
        else
            before = middle;
    }

    // A ray that only passes behind something has not met it.
    vec3 hit = start + span * behind;
    float depth = GetViewDepth(ReadLastDepth(hit)), gap = GetViewDepth(hit.z * 0.5 + 0.5) - depth;
    float trust = 1.0 - smoothstep(0.02, 0.08, gap / depth);
    trust *= 1.0 - smoothstep(0.8, 1.0, max(max(abs(hit.x), abs(hit.y)), behind));
    trust *= 1.0 - smoothstep(ROUGHEST_MIRROR - 0.25, ROUGHEST_MIRROR, roughness);

    float blur = roughness * roughness * length(span.xy * behind * vec2(DrawViewport.zw)); // in pixels
    return vec4(textureLod(LastColors, hit.xy * 0.5 + 0.5, log2(max(blur, 1.0))).rgb, trust);
}

#endif
