#include "outside/libs/rtc/Voice.h"

#include <AL/alext.h>
#include <gmock/gmock.h>

#include <cmath>
#include <numbers>
#include <optional>

/// A voice and a mixer with a simulated clock. The speaker beeps at the beginning of each second.
class VoiceTest : public testing::Test {
protected:
    VoiceTest()
        : m_encoder(opus_encoder_create(Rate, 1, OPUS_APPLICATION_VOIP, nullptr), opus_encoder_destroy) {
        const auto open = reinterpret_cast<LPALCLOOPBACKOPENDEVICESOFT>(
            alcGetProcAddress(nullptr, "alcLoopbackOpenDeviceSOFT"));
        m_render =
            reinterpret_cast<LPALCRENDERSAMPLESSOFT>(alcGetProcAddress(nullptr, "alcRenderSamplesSOFT"));
        m_device = open(nullptr);
        const ALCint attributes[] = {
            ALC_FORMAT_CHANNELS_SOFT, ALC_MONO_SOFT, ALC_FORMAT_TYPE_SOFT, ALC_FLOAT_SOFT, ALC_FREQUENCY, Rate,
            0};
        m_context = alcCreateContext(m_device, attributes);
        alcMakeContextCurrent(m_context);
        voice.emplace();
        voice->Glide({0, 0, 1, 1});
    }
    ~VoiceTest() override {
        voice.reset();
        alcMakeContextCurrent(nullptr);
        alcDestroyContext(m_context);
        alcCloseDevice(m_device);
    }

    void Speak() {
        float samples[Rate / 50];
        for (float& sample : samples) {
            const double time = static_cast<double>(m_spoken++) / Rate;
            sample = std::fmod(time, 1) < 0.06
                         ? 0.3f * static_cast<float>(std::sin(2 * std::numbers::pi * 1000 * time))
                         : 0;
        }
        unsigned char packet[1500];
        const int size = opus_encode_float(m_encoder.get(), samples, Rate / 50, packet, sizeof packet);
        voice->Play({reinterpret_cast<char*>(packet), static_cast<size_t>(size)});
    }
    void Mix(double seconds) {
        std::vector<float> samples(static_cast<size_t>(std::lround(seconds * Rate)));
        m_render(m_device, samples.data(), static_cast<ALCsizei>(samples.size()));
        for (size_t i = 0; i < samples.size(); ++i) {
            if (std::abs(samples[i]) < 0.1f || now - m_heard < 0.5) continue;
            m_heard = now;
            late = std::fmod(now - seconds + static_cast<double>(i) / Rate, 1);
        }
    }
    /// Lets this many seconds pass. `stands`: the mixer is blocked during that time. Afterwards it plays only
    /// the last part of what it has missed.
    void Run(double seconds, bool stands = false) {
        for (const double end = now + seconds - 1e-6; now < end; now += 0.02) {
            Speak();
            for (int i = 0; i < 2; ++i) voice->Update(0.01f, m_context);
            if (!stands) Mix(0.02);
        }
        if (stands) Mix(0.2);
    }

    std::optional<Voice> voice;
    double now = 0;
    /// Delay of the last beep that was heard, in seconds.
    double late = 0;

private:
    static constexpr int Rate = 48000;

    std::unique_ptr<OpusEncoder, void (*)(OpusEncoder*)> m_encoder;
    ALCdevice* m_device;
    ALCcontext* m_context;
    LPALCRENDERSAMPLESSOFT m_render;
    int64_t m_spoken = 0;
    double m_heard = -1;
};

TEST_F(VoiceTest, AfterAHitchItIsSoonOnTimeAgain) {
    Run(10);
    const double usual = late;
    EXPECT_LT(usual, 0.1);
    Run(0.4, true);
    Run(1);
    EXPECT_GT(late, usual + 0.1);
    Run(15);
    EXPECT_LT(late, usual + 0.04);
}
