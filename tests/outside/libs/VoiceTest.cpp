#include "outside/libs/rtc/Voice.h"
#include "tests/outside/libs/LoopbackMixer.h"

#include <gmock/gmock.h>

#include <cmath>
#include <numbers>

/// Fixture with a voice and a mixer that share a simulated clock. The speaker beeps at the beginning of each
/// second, so a test can measure how late each beep is heard.
class VoiceTest : public testing::Test {
protected:
    VoiceTest() { voice.GlideTo({0, 0, 1, 1}); }

    /// Sends the next 20 ms of the speaker's sound.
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
        voice.Play({reinterpret_cast<char*>(packet), static_cast<size_t>(size)});
    }
    /// Lets the mixer play this many seconds. If a beep begins, measures its delay.
    void Mix(double seconds) {
        std::vector<float> samples(static_cast<size_t>(std::lround(seconds * Rate)));
        mixer.Render(samples.data(), static_cast<ALCsizei>(samples.size()));
        for (size_t i = 0; i < samples.size(); ++i) {
            if (std::abs(samples[i]) < 0.1f || now - m_heard < 0.5) continue;
            m_heard = now;
            beepDelay = std::fmod(now - seconds + static_cast<double>(i) / Rate, 1);
        }
    }
    void RunSeconds(double seconds) { Run(seconds, /*isMixerBlocked=*/false); }
    /// Blocks the mixer for this many seconds. Afterwards it plays only the last part of what it has missed.
    void RunWithBlockedMixer(double seconds) {
        Run(seconds, /*isMixerBlocked=*/true);
        Mix(0.2);
    }

    static constexpr int Rate = 48000;
    LoopbackMixer mixer{ALC_MONO_SOFT, Rate};
    Voice voice;
    double now = 0;
    /// Delay of the last beep that was heard, in seconds.
    double beepDelay = 0;

private:
    void Run(double seconds, bool isMixerBlocked) {
        for (const double end = now + seconds - 1e-6; now < end; now += 0.02) {
            Speak();
            for (int i = 0; i < 2; ++i) voice.Update(0.01f, mixer.context);
            if (!isMixerBlocked) Mix(0.02);
        }
    }

    std::unique_ptr<OpusEncoder, void (*)(OpusEncoder*)> m_encoder{
        opus_encoder_create(Rate, 1, OPUS_APPLICATION_VOIP, nullptr), opus_encoder_destroy};
    int64_t m_spoken = 0;
    double m_heard = -1;
};

TEST_F(VoiceTest, DelayAfterABlockedMixerShrinksAgain) {
    RunSeconds(10);
    const double usualDelay = beepDelay;
    EXPECT_LT(usualDelay, 0.1);

    RunWithBlockedMixer(/*seconds=*/0.4);
    RunSeconds(1);
    EXPECT_GT(beepDelay, usualDelay + 0.1);

    RunSeconds(15);
    EXPECT_LT(beepDelay, usualDelay + 0.04);
}
