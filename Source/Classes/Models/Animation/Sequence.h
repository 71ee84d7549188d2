#pragma once

#include "Core/WString.h"
#include "Math/Quat.h"

#include <vector>

namespace Corvane
{

enum AnimationMode : int32_t
{
    ANIMATION_LOOP = 0,
    ANIMATION_ONCE = 1, // plays to its last frame and stays there
    ANIMATION_STOP = 2, // blends into one frame and stays there
};

/// A bone's pose in the space of its parent.
struct KeyFrame
{
    Vec3 position;
    float scale = 1;
    Quat rotation;

    bool operator==(const KeyFrame&) const = default;

    LuaObject Debug(lua_State* L) const;

    static void BindClass(lua_State* L);
};

/// One animation of one bone, with 60 key frames a second. All copies of a skeleton share it.
///
///     bone->AddAnimation(CreateSequence(u"walk", 1, keyframes));
///
/// The animation workers read key frames, length and flags: once a sequence may be playing, only `SetKeyFrames` changes
/// them.
class Sequence : public Object
{
public:
    static constexpr float FRAME_TIME = 0.016666668f; // seconds

    enum Channels
    {
        POSITION = 1,
        ROTATION = 2,
        SCALE = 4,
    };

    /// Waits for the animation step that is under way, and sets the length too.
    void SetKeyFrames(std::vector<KeyFrame> frames);

    LuaObject Debug(lua_State* L) const override;

    static void BindClass(lua_State* L);

    std::vector<KeyFrame> keyframes;
    float length = 0;                        // seconds: FRAME_TIME for each key frame
    int flags = POSITION | ROTATION | SCALE; // what playback applies
    float speed = 1;
    WString name;
};

std::shared_ptr<Sequence> CreateSequence(const WString& name, float speed, std::vector<KeyFrame> keyframes);

}
