/*
 * Opens a loopback device that renders into memory, so that tests can measure sound without a
 * sound card or a wait. A test starts speakers and then calls Hear, which moves the mixer forward
 * and sums up the samples as loudness per ear and pitch. The constructor opens the device before
 * the members of derived fixtures are made, and the destructor drains and closes it.
 */
#pragma once

#include "Audio/OpenAL.h"
#include "Audio/Sound.h"
#include "Audio/SoundDevice.h"
#include "Audio/Speaker.h"
#include "Tests/Audio/Recordings.h"
#include "Tests/Files/Folder.h"
#include "Tests/Support/PrintLog.h"
#include "Tests/Support/Script.h"

namespace Corvane
{

/// What reached the two ears for a while.
struct Heard
{
    float GetLoudness() const { return std::hypot(left, right); }

    float left = 0, right = 0; // root mean squares
    // Upward zero crossings of both channels together, per second; in 0.1 s one crossing more or
    // less shifts this by 10.
    float hertz = 0;
};

/// Mixes into memory, and only when it is asked to: time stands still between two calls of `Hear`.
class Listening : public FolderTest
{
protected:
    static constexpr int RATE = 44100;
    static constexpr float SILENCE = 1e-4f;

    Listening() { OpenDevice(); }

    static void OpenDevice()
    {
        InitSoundDevice(
            alcLoopbackOpenDeviceSOFT(nullptr),
            { ALC_FORMAT_CHANNELS_SOFT, ALC_STEREO_SOFT, ALC_FORMAT_TYPE_SOFT, ALC_FLOAT_SOFT, ALC_FREQUENCY, RATE });
    }

    ~Listening() override
    {
        // The order matters: scripts let go of their objects, two seconds let short sounds run
        // out, and finished speakers are pruned while the device is still open.
        ResetLua();
        Hear(2);
        PrunePlayingSpeakers();
        CloseSoundDevice();
    }

    /// After the moment in which the mixer glides to new settings.
    static Heard Hear(float seconds = 0.1f)
    {
        Mix(1024);
        const std::vector<float> mix = Mix(static_cast<int>(seconds * RATE));
        double left = 0, right = 0, crossings = 0;
        // Starts at the second frame because each crossing is found by comparing with the frame
        // before.
        for (size_t i = 2; i < mix.size(); i += 2)
        {
            left += mix[i] * mix[i];
            right += mix[i + 1] * mix[i + 1];
            crossings += mix[i - 2] + mix[i - 1] < 0 && mix[i] + mix[i + 1] >= 0;
        }
        // The samples are interleaved, so half the size is the number of frames to average over.
        return { static_cast<float>(std::sqrt(2 * left / mix.size())),
                 static_cast<float>(std::sqrt(2 * right / mix.size())), static_cast<float>(crossings / seconds) };
    }

    static std::shared_ptr<Sound> Load(const std::string& file)
    {
        const auto stream = CreateBufferStream();
        if (!file.empty()) stream->Write(file.data(), file.size());
        stream->Seek(0);
        return LoadSound(stream);
    }

    PrintLog log;

private:
    static std::vector<float> Mix(int frames)
    {
        std::vector<float> mix(2 * frames);
        alcRenderSamplesSOFT(Audio::GetDevice(), mix.data(), frames);
        return mix;
    }
};

}
