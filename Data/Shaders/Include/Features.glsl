// What a draw may need; "Rendering/ShaderFeatures.h" has the same bits. A software driver pays for every branch, taken
// or not, so there the renderer defines FEATURES and all that stands behind a missing bit is compiled away.

#ifndef FEATURES_GLSL
#define FEATURES_GLSL

#ifndef FEATURES
#define FEATURES 0xFFFFFF
#endif

#define FEATURE_MAPS 0x7F // a bit for each texture slot
#define FEATURE_BLENDED 0x80
#define FEATURE_SUNS 0x100
#define FEATURE_SUN_SHADOWS 0x200
#define FEATURE_LAMPS 0x400
#define FEATURE_LAMP_SHADOWS 0x800
#define FEATURE_DECALS 0x1000
#define FEATURE_PROBES 0x2000
#define FEATURE_ENVIRONMENT 0x4000
#define FEATURE_REFLECTION 0x8000
#define FEATURE_FOG 0x10000
#define FEATURE_EXTRA_IMAGES 0x20000
#define FEATURE_CLIPPING 0x40000
#define FEATURE_TURNING_SPRITES 0x80000
#define FEATURE_HOLES 0x100000
#define FEATURE_ORTHOGRAPHIC 0x200000
#define FEATURE_AIMED_LAMPS 0x400000
#define FEATURE_FINISH 0x800000
#define FEATURE_MATERIAL (FEATURE_MAPS | FEATURE_FINISH)

#define USES(FEATURE) ((FEATURES & (FEATURE)) != 0)

#endif
