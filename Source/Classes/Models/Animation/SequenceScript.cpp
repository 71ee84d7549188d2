#include "Models/Animation/Sequence.h"

#include "Scripting/Binding/LuaBind.h"

namespace Corvane
{

namespace
{

using KeyFrameList = LuaConvert<std::vector<KeyFrame>>;

std::vector<KeyFrame>& GetKeyFrames(void* sequence)
{
    return static_cast<Sequence*>(sequence)->keyframes;
}

bool SetKeyFrame(lua_State* L, void* pointer, size_t position, int value)
{
    std::vector<KeyFrame> frames = GetKeyFrames(pointer);
    if (!KeyFrameList::SetItem(L, &frames, position, value)) return false;
    static_cast<Sequence*>(pointer)->SetKeyFrames(std::move(frames));
    return true;
}

void DropKeyFrame(void* pointer)
{
    std::vector<KeyFrame> frames = GetKeyFrames(pointer);
    frames.pop_back();
    static_cast<Sequence*>(pointer)->SetKeyFrames(std::move(frames));
}

/// A view of a sequence's key frames through which no write gets past `SetKeyFrames`.
constexpr LuaListType KEYFRAME_VIEW{
    .size = [](const void* sequence) { return static_cast<const Sequence*>(sequence)->keyframes.size(); },
    .push = [](lua_State* L, void* sequence, size_t position)
    { return LuaPushValue(L, GetKeyFrames(sequence)[position]); },
    .set = SetKeyFrame,
    .drop = DropKeyFrame,
};

LuaObject ViewKeyFrames(std::shared_ptr<Sequence> sequence, lua_State* L)
{
    const LuaStack stack(L);
    LuaPushList(L, KEYFRAME_VIEW, sequence.get(), true, sequence);
    return LuaObject(L, -1);
}

}

LuaObject KeyFrame::Debug(lua_State* L) const
{
    return LuaTable(L).Set("position", position).Set("rotation", rotation).Set("scale", scale);
}

void KeyFrame::BindClass(lua_State* L)
{
    LuaClass<KeyFrame>(L, "KeyFrame").Debug(&KeyFrame::Debug);
}

LuaObject Sequence::Debug(lua_State* L) const
{
    LuaTable list(L);
    for (const KeyFrame& keyframe : keyframes) list.Add(keyframe);
    return LuaTable(L, Object::Debug(L)).Set("keyframes", list).Set("name", name).Set("speed", speed);
}

void Sequence::BindClass(lua_State* L)
{
    LuaClass<Sequence>(L, "Sequence")
        .Property("keyframes", ViewKeyFrames, &Sequence::SetKeyFrames)
        .Field("speed", &Sequence::speed)
        .Debug(&Sequence::Debug);
}

}
