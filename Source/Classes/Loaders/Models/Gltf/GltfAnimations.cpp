/*
 * Samples the file's animation curves into key frames for the skeleton's bones. For each
 * animation, `ReadTracks` gathers the curves by bone and `AddSequences` samples them, giving bones
 * without curves their rest pose. A `Curve` remembers the key it has reached, so its samples must
 * be taken in order of time, and a set of tracks serves for one pass.
 */
#include "Loaders/Models/Gltf/GltfAnimations.h"

#include "Math/Math.h"
#include "Models/Animation/Skeleton.h"

namespace Corvane::Gltf
{

namespace
{

constexpr double FRAME_RATE = 60;
constexpr double MOST_KEY_FRAMES = 1 << 25; // in a file

Quat ToQuat(const Vec4& v)
{
    return { v.x, v.y, v.z, v.w };
}

// A missing accessor yields no values and so is refused like an empty one.
std::vector<float> ReadFinite(File& file, const json& sampler, const char* key, int width)
{
    const std::vector<float> values = file.GetAccessor(sampler, key, width, width).GetFloats();
    file.Charge(values.size());
    if (values.empty()) RefuseModel("an animation has no \"" + std::string(key) + "\"");
    if (!std::ranges::all_of(values, IsFinite<float>)) RefuseModel("an animation is not finite");
    return values;
}

/// A value over time, in the file's space. Those of four components are rotations.
class Curve
{
public:
    Curve(File& file, const json& sampler, int width)
        : times(ReadFinite(file, sampler, "input", 1)), values(ReadFinite(file, sampler, "output", width)),
          width(width), step(GetString(sampler, "interpolation") == "STEP"),
          cubic(GetString(sampler, "interpolation") == "CUBICSPLINE")
    {
        // A cubic key takes three elements: two keys of a translation need 2 * 3 * 3 = 18 numbers,
        // against 6 for the other kinds.
        if (values.size() < times.size() * width * (cubic ? 3 : 1)) RefuseModel("an animation has too few values");
    }

    /// The times of the calls must not decrease.
    Vec4 Sample(double time)
    {
        constexpr double ROUNDING = 1e-5; // a frame that falls on a key belongs behind it
        while (key + 1 < times.size() && times[key + 1] <= time + ROUNDING) key++;
        // Holds the first value before the first key and the last one behind the last. Beyond this
        // line `times[key] < time < times[key + 1]`, so the span is above 0 even where keys share
        // a time.
        if (step || key + 1 == times.size() || time <= times[key]) return GetValue(key);

        const float span = times[key + 1] - times[key], t = static_cast<float>(time - times[key]) / span;
        const Vec4 a = GetValue(key), b = GetValue(key + 1);
        // A Hermite spline, with the tangent leaving this key at `key * 3 + 2` and the one
        // entering the next at `key * 3 + 3`. Halfway, both values weigh 0.5 and the tangents
        // 0.125 and -0.125 times the span.
        if (cubic)
            return a * ((2 * t - 3) * t * t + 1) + GetElement(key * 3 + 2) * (span * t * (t - 1) * (t - 1)) +
                   b * ((3 - 2 * t) * t * t) + GetElement(key * 3 + 3) * (span * t * t * (t - 1));
        if (width < 4) return a + (b - a) * t;
        const Quat turn = ToQuat(a).Slerp(ToQuat(b), t);
        return { turn.x, turn.y, turn.z, turn.w };
    }

private:
    Vec4 GetElement(size_t index) const
    {
        const float* const v = &values[index * width];
        return { v[0], v[1], v[2], width == 4 ? v[3] : 0 };
    }

    /// A cubic key stands between its two tangents.
    Vec4 GetValue(size_t index) const { return GetElement(cubic ? index * 3 + 1 : index); }

    const std::vector<float> times, values;
    const int width;
    const bool step, cubic;
    size_t key = 0;
};

/// What an animation does with one bone.
struct Track
{
    // Starts from the pose passed in, so a property without a curve keeps its value there.
    // Position and rotation are converted from the file's space; scale is taken as it is.
    Pose Sample(Pose pose, double time)
    {
        if (translation) pose.position = Mirror(translation->Sample(time).xyz());
        if (rotation) pose.rotation = ReadRotation(ToQuat(rotation->Sample(time)));
        if (scale) pose.scale = scale->Sample(time).xyz();
        return pose;
    }

    std::optional<Curve> translation, rotation, scale;
};

class AnimationReader
{
public:
    AnimationReader(File& file, Nodes& nodes, Rig& rig) : file(file), nodes(nodes), rig(rig) {}

    std::map<int, Track> ReadTracks(const json& animation);
    void AddSequences(const json& animation, std::map<int, Track> tracks, Skeleton& skeleton);

private:
    double GetDuration(const json& animation);
    std::vector<KeyFrame> SampleTrack(Track& track, int bone, double duration, size_t count);

    File& file;
    Nodes& nodes;
    Rig& rig;
    double keyframes = 0; // so far
};

std::map<int, Track> AnimationReader::ReadTracks(const json& animation)
{
    std::map<int, Track> tracks;
    const json& samplers = GetList(animation, "samplers");
    for (const json& channel : GetList(animation, "channels"))
    {
        const json& target = GetObject(channel, "target");
        const json& node = GetValue(target, "node");
        const std::string& property = GetString(target, "path");
        const std::optional<int> bone = node.is_null() ? std::nullopt : rig.FindBone(nodes.Get(node, "node"));
        if (property == "weights" || !bone)
        {
            file.Omit(property == "weights" ? "morph targets" : "animations of nodes that are no bones");
            continue;
        }
        const json& sampler = samplers[RequireIndex(channel, "sampler", samplers.size())];
        if (property == "translation") tracks[*bone].translation.emplace(file, sampler, 3);
        if (property == "rotation") tracks[*bone].rotation.emplace(file, sampler, 4);
        if (property == "scale") tracks[*bone].scale.emplace(file, sampler, 3);
    }
    return tracks;
}

// Covers all samplers, also those of channels left out, so the sampled bones share one length.
double AnimationReader::GetDuration(const json& animation)
{
    float duration = 0;
    for (const json& sampler : GetList(animation, "samplers"))
        duration = std::max(duration, std::ranges::max(ReadFinite(file, sampler, "input", 1)));
    return duration;
}

std::vector<KeyFrame> AnimationReader::SampleTrack(Track& track, int bone, double duration, size_t count)
{
    std::vector<KeyFrame> frames(count);
    for (size_t k = 0; k < count; k++)
    {
        // Both ends are included: 2 seconds in 120 frames give steps of 2/119 seconds, with the
        // last frame at 2. The count is at least 2, so nothing is divided by 0.
        frames[k] =
            rig.ToKeyFrame(track.Sample(rig.bones[bone].node->pose, double(k) * duration / double(count - 1)), bone);
        if (!IsFinite(frames[k].position) || !IsFinite(frames[k].scale)) RefuseModel("an animation is not finite");
    }
    return frames;
}

void AnimationReader::AddSequences(const json& animation, std::map<int, Track> tracks, Skeleton& skeleton)
{
    // Kept as a double until the limit is checked, as a huge duration would not fit an integer.
    // Half a second gives 30 frames, a duration of 0 gives 2.
    const double duration = GetDuration(animation), frames = std::max(2.0, std::round(duration * FRAME_RATE));
    // Sampled bones and the root's placeholder take all the frames, other bones one: 120 frames, 3
    // tracks and 20 bones add 120 * 4 + 17 = 497.
    keyframes += frames * double(tracks.size() + 1) + double(skeleton.bones.size() - tracks.size());
    if (keyframes > MOST_KEY_FRAMES) RefuseModel("its animations have too many key frames");

    const WString name = GetString(animation, "name");
    const auto count = static_cast<size_t>(frames);
    const auto placeholder = CreateSequence(name, 1, std::vector<KeyFrame>(count));
    placeholder->flags = 0;
    skeleton.root->AddAnimation(placeholder);
    for (const auto& bone : skeleton.bones)
    {
        const auto track = tracks.find(bone->id);
        const KeyFrame rest{ bone->position, bone->scale, bone->quaternion };
        bone->AddAnimation(CreateSequence(
            name, 1,
            track == tracks.end() ? std::vector{ rest } : SampleTrack(track->second, bone->id, duration, count)));
    }
}

}

// One reader serves all animations, so the limit on key frames holds for the whole file. Tracks
// are read even without a skeleton, so that omissions are still noted.
void ReadAnimations(File& file, Nodes& nodes, Rig& rig, Skeleton* skeleton)
{
    AnimationReader reader(file, nodes, rig);
    for (const json& animation : file.GetAll("animations"))
    {
        std::map<int, Track> tracks = reader.ReadTracks(animation);
        if (skeleton) reader.AddSequences(animation, std::move(tracks), *skeleton);
    }
}

}
