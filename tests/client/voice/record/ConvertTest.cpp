#include "client/voice/record/AudioClipConvert.h"
#include "client/voice/record/RecordVoice.h"
#include "tests/engine/scene/Recorder.h"

namespace LOM::Moxel {
namespace {

using testing::ElementsAre;
using namespace std::string_literals;

std::vector<float> Samples(const AudioClipConvert::Clip& clip) {
    return {clip->Samples().begin(), clip->Samples().end()};
}

TEST(AudioClipConvert, SamplesKeepTheirValue) {
    const auto clip = AudioClipConvert::ToAudioClip(std::vector<float>{1, -1, 0.5f, 7, -7}, "", 1, 16000);
    EXPECT_EQ(AudioClipConvert::ToBytesPCM(*clip), "\xFF\x7F\x01\x80\xFF\x3F\xFF\x7F\x01\x80"s);
    EXPECT_EQ(AudioClipConvert::ToBytesPCM(*clip, 1), "\xFF\x7F"s);
    EXPECT_THAT(Samples(AudioClipConvert::ToAudioClipPCM("\0\x80\xFF\x7F!"s, "", 1, 16000)),
                ElementsAre(-32768 / 32767.0f, 1));
}

std::string Number(uint32_t value) { return {reinterpret_cast<const char*>(&value), 4}; }

TEST(AudioClipConvert, AWavFileGivesItsChannels) {
    const auto wav = [](char channels, const std::string& chunks) {
        return "RIFF....WAVEfmt "s + Number(16) + "\1\0"s + channels + "\0"s + Number(8000) + "........" +
               chunks;
    };
    const std::string sound = "\0\x40\0\x20\0\xC0\0\xE0"s;
    const std::string other = "LIST" + Number(4) + "data";
    const auto stereo =
        AudioClipConvert::ToAudioClipWAV(wav(2, other + "data" + Number(8) + sound + other), "a");
    ASSERT_EQ(stereo.size(), 2u);
    EXPECT_EQ(stereo[1]->name, "a1");
    EXPECT_EQ(stereo[1]->Rate(), 8000);
    EXPECT_THAT(Samples(stereo[0]), ElementsAre(0.5f, -0.5f));
    EXPECT_THAT(Samples(stereo[1]), ElementsAre(0.25f, -0.25f));
    // The header of a streamed WAV file doesn't tell the length: the size is 0 or the largest possible
    // number.
    for (const uint32_t size : {~0u, 0u}) {
        const auto open = AudioClipConvert::ToAudioClipWAV(wav(4, "data" + Number(size) + sound), "a");
        ASSERT_EQ(open.size(), 1u);
        EXPECT_EQ(open[0]->Frames(), 4u);
    }
    for (const std::string& damaged : {""s, "RIFF"s, wav(1, ""), wav(1, other), wav(1, "LIST" + Number(~0u)),
                                       wav(1, "data"), "RIFF....WAVEdata" + Number(0)})
        EXPECT_TRUE(AudioClipConvert::ToAudioClipWAV(damaged, "a").empty());
}

using RecordVoiceTest = engine::test::SceneTest;

TEST_F(RecordVoiceTest, AMinuteIsTheLongest) {
    const auto tone = engine::Asset<engine::AudioClip>::Make("Tone", 100, 1, 16000);
    tone->Write(0, std::vector<float>(100, 0.5f));
    engine::Microphone::SetDevices({engine::MicrophoneFromClip(tone)});
    app.AddStep(engine::FrameMoment::Devices,
                [this] { engine::Microphone::Update(app.clock.UnscaledFrameTime()); });
    {
        RecordVoice record(*engine::SceneObject::Create("Host")->AddComponent<engine::test::Recorder>());
        EXPECT_FALSE(record.KeepTime());
        record.Start();
        EXPECT_EQ(record.GetVolume(), 0);
        app.RunFrame(1);
        EXPECT_NEAR(record.GetVolume(), 49.5f, 0.1f);
        EXPECT_EQ(record.SampleCount(), 16000u);
        app.RunFrame(58.9);
        EXPECT_TRUE(record.KeepTime());
        app.RunFrame(0.1);
        EXPECT_FALSE(record.KeepTime());
        EXPECT_NEAR(static_cast<double>(record.SampleCount()), 960000, 2);
    }
    engine::Microphone::SetDevices({});
}

TEST_F(RecordVoiceTest, TheChosenMicrophoneCountsWhileItIsThere) {
    struct Device : engine::MicrophoneDevice {
        explicit Device(std::string name) : name(std::move(name)) {}
        std::string Name() const override { return name; }
        bool Begin(int) override { return true; }
        void End() override {}
        void Read(double, std::vector<float>&) override {}
        const std::string name;
    };
    const auto first = std::make_shared<Device>("first"), second = std::make_shared<Device>("second");
    engine::Microphone::SetDevices({first, second});
    {
        RecordVoice record(*engine::SceneObject::Create("Host")->AddComponent<engine::test::Recorder>());
        EXPECT_EQ(record.DeviceNameMIC, "first");
        record.DeviceNameMIC = "second";
        record.Start();
        EXPECT_EQ(record.DeviceNameMIC, "second");
        engine::Microphone::SetDevices({first});
        record.Start();
        EXPECT_EQ(record.DeviceNameMIC, "first");
    }
    engine::Microphone::SetDevices({});
}

}  // namespace
}  // namespace LOM::Moxel
