// Screen-space reflection: follows a ray through the depth of the last frame.

#ifndef REFLECTION_GLSL
#define REFLECTION_GLSL

#include "View.glsl"

uniform uvec4 ReflectionMapHandles; // 0 while there is no last frame
layout(binding = 8) uniform sampler2D LastColors;
layout(binding = 9) uniform sampler2D LastDepths;

const int RAY_STEPS = 32, RAY_REFINEMENTS = 6;
const float RAY_LENGTH = 10000.0; // all the way through the view
const float THICKEST = 0.08; // that a thing is taken to be, as a share of its distance or an orthographic view's height
const float LIFT = 0.005; // how far off its surface a ray starts, as a share of the view's height there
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

// Walks from `start` along `span` until it is inside something. Gives the shares of the way before and behind that.
// A thing's back lies at its depth, times `back.x`, plus `back.y`.
bool FindCrossing(vec3 start, vec3 span, vec2 back, out vec2 crossing)
{
    // One step can go into a thing and out of its outline. Then the ray has passed the depth that the last step saw.
    // A ceiling comes nearer at each step and may be entered far behind its surface: that counts if nothing else does.
    vec2 skipped = vec2(0.0), entered = vec2(0.0);
    float seen = 2.0;
    bool met = false;
    crossing = vec2(0.0);
    for (int i = 1; i <= RAY_STEPS && !met; i++)
    {
        crossing = vec2(crossing.y, pow(float(i) / float(RAY_STEPS), 1.5));
        vec3 point = start + span * crossing.y;
        float depth = ReadLastDepth(point) * 2.0 - 1.0, last = start.z + span.z * crossing.x;
        bool within = depth < 1.0 && point.z > depth;
        met = within && last <= depth * back.x + back.y;
        if (skipped.y == 0.0 && point.z <= depth && point.z > seen && last <= seen)
            skipped = vec2(crossing.x, mix((seen - start.z) / span.z, crossing.y, 0.1));
        if (entered.y == 0.0 && within && last <= seen) entered = crossing;
        seen = depth;
    }
    if (skipped.y != 0.0 && IsHidden(start + span * skipped.y))
        crossing = skipped;
    else if (!met)
        crossing = entered;
    return crossing.y != 0.0;
}

// The linear colour of what the ray meets; alpha says how far it can be trusted.
vec4 TraceReflection(vec3 position, vec3 normal, vec3 direction, float roughness)
{
    if (!USES(FEATURE_REFLECTION) || !HasRenderFlag(RENDER_REFLECTION)) return vec4(0.0);
    if (ReflectionMapHandles.xy == uvec2(0u) || roughness >= ROUGHEST_MIRROR) return vec4(0.0);

    // A straight line stays one when it is projected, depth included. It is cut where it leaves the view.
    mat4 projection = MATRIX(CameraID + MATRIX_LAST_PROJECTION_VIEW);
    vec3 up = vec3(projection[0].y, projection[1].y, projection[2].y);
    float height = 2.0 / length(up); // of the view, where w is 1
    vec4 first = projection * vec4(position, 1.0);
    first += projection * vec4(normal * LIFT * height * first.w, 0.0);
    vec4 way = projection * vec4(direction * RAY_LENGTH, 0.0);
    vec4 last = first + way * (way.w < 0.0 ? min(-0.9 * first.w / way.w, 1.0) : 1.0);
    vec3 start = first.xyz / first.w, span = last.xyz / last.w - start;
    vec3 room = mix((sign(span) - start) / span, vec3(1.0), equal(span, vec3(0.0)));
    span *= clamp(min(min(room.x, room.y), room.z), 0.0, 1.0);

    vec2 crossing, back = vec2(1.0 - THICKEST, THICKEST);
    vec3 ahead = vec3(projection[0].z, projection[1].z, projection[2].z);
    if (IsOrthographic()) back = vec2(1.0, THICKEST * height * length(ahead));
    if (!FindCrossing(start, span, back, crossing)) return vec4(0.0);
    float before = crossing.x, behind = crossing.y;
    for (int i = 0; i < RAY_REFINEMENTS; i++)
    {
        float middle = (before + behind) * 0.5;
        if (IsHidden(start + span * middle))
            behind = middle;
        else
            before = middle;
    }

    // A ray that only passes behind something has not met it. What leans away is deeper than its pixel says.
    vec3 hit = start + span * behind;
    float depth = GetViewDepth(ReadLastDepth(hit)), gap = GetViewDepth(hit.z * 0.5 + 0.5) - depth;
    vec3 pixel = span / max(length(span.xy * vec2(DrawViewport.zw) * 0.5), 1.0);
    float lean = min(abs(GetViewDepth(ReadLastDepth(hit + pixel)) - depth),
                     abs(GetViewDepth(ReadLastDepth(hit - pixel)) - depth));
    float size = IsOrthographic() ? height : depth;
    float trust = 1.0 - smoothstep(0.02, THICKEST, gap / size - min(lean / size, THICKEST));
    trust *= 1.0 - smoothstep(0.8, 1.0, max(abs(hit.x), abs(hit.y)));
    trust *= 1.0 - smoothstep(ROUGHEST_MIRROR - 0.25, ROUGHEST_MIRROR, roughness);

    float blur = roughness * roughness * length(span.xy * behind * vec2(DrawViewport.zw)); // in pixels
    return vec4(textureLod(LastColors, hit.xy * 0.5 + 0.5, log2(max(blur, 1.0))).rgb, trust);
}

#endif
