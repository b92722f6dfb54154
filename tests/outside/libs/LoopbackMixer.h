#pragma once

#include <AL/alc.h>
#include <AL/alext.h>

/// The current OpenAL context. Its sound isn't played, but returned by Render().
class LoopbackMixer {
public:
    /// `channels`: ALC_MONO_SOFT or ALC_STEREO_SOFT. `rate`: samples per second.
    LoopbackMixer(ALCint channels, ALCint rate) {
        const ALCint attributes[] = {
            ALC_FORMAT_CHANNELS_SOFT, channels, ALC_FORMAT_TYPE_SOFT, ALC_FLOAT_SOFT, ALC_FREQUENCY, rate, 0};
        context = alcCreateContext(m_device, attributes);
        alcMakeContextCurrent(context);
    }
    ~LoopbackMixer() {
        alcMakeContextCurrent(nullptr);
        alcDestroyContext(context);
        alcCloseDevice(m_device);
    }
    LoopbackMixer(const LoopbackMixer&) = delete;
    LoopbackMixer& operator=(const LoopbackMixer&) = delete;

    /// Writes the next samples, `count` for each channel.
    void Render(float* samples, ALCsizei count) {
        Find<LPALCRENDERSAMPLESSOFT>("alcRenderSamplesSOFT")(m_device, samples, count);
    }

    ALCcontext* context;

private:
    template <typename Function>
    static Function Find(const char* name) {
        return reinterpret_cast<Function>(alcGetProcAddress(nullptr, name));
    }

    ALCdevice* m_device = Find<LPALCLOOPBACKOPENDEVICESOFT>("alcLoopbackOpenDeviceSOFT")(nullptr);
};
