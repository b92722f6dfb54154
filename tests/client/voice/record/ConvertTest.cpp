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

TEST(AudioClipConvert, SamplesBecome16BitLittleEndianBytes) {
    // 1 becomes 0x7FFF, and -1 becomes 0x8001. Louder samples are clamped.
    const auto clip = AudioClipConvert::ToAudioClip(std::vector<float>{1, -1, 0.5f, 7, -7}, "", 1, 16000);
    EXPECT_EQ(AudioClipConvert::ToBytesPCM(*clip), "\xFF\x7F\x01\x80\xFF\x3F\xFF\x7F\x01\x80"s);

    constexpr size_t FirstSampleOnly = 1;
    EXPECT_EQ(AudioClipConvert::ToBytesPCM(*clip, FirstSampleOnly), "\xFF\x7F"s);
}

TEST(AudioClipConvert, BytesBecomeSamplesAndAHalfSampleIsDropped) {
    // 0x8000, 0x7FFF, and one more byte
    EXPECT_THAT(Samples(AudioClipConvert::ToAudioClipPCM("\0\x80\xFF\x7F!"s, "", 1, 16000)),
                ElementsAre(-32768 / 32767.0f, 1));
}

std::string Number(uint32_t value) { return {reinterpret_cast<const char*>(&value), 4}; }

/// Returns a WAV file with 16-bit samples at 8 kHz. `chunks`: all that follows the description of the format.
std::string WavFile(char channels, const std::string& chunks) {
    return "RIFF....WAVEfmt "s + Number(16) + "\1\0"s + channels + "\0"s + Number(8000) + "........" + chunks;
}

/// The samples 0.5, 0.25, -0.5 and -0.25.
const std::string FourSamples = "\0\x40\0\x20\0\xC0\0\xE0"s;
/// A chunk that has nothing to do with the sound.
const std::string OtherChunk = "LIST" + Number(4) + "data";

TEST(AudioClipConvert, EachChannelOfAWavFileBecomesAClip) {
    const std::string sound = "data" + Number(8) + FourSamples;
    const auto stereo = AudioClipConvert::ToAudioClipWAV(WavFile(2, OtherChunk + sound + OtherChunk), "a");
    ASSERT_EQ(stereo.size(), 2u);
    EXPECT_EQ(stereo[1]->name, "a1");
    EXPECT_EQ(stereo[1]->Rate(), 8000);
    EXPECT_THAT(Samples(stereo[0]), ElementsAre(0.5f, -0.5f));
    EXPECT_THAT(Samples(stereo[1]), ElementsAre(0.25f, -0.25f));
}

TEST(AudioClipConvert, StreamedWavFileIsReadToItsEnd) {
    // The header of a streamed WAV file doesn't tell the length: the size is 0 or the largest possible
    // number. The file says that it has four channels, but any number except 2 counts as one.
    for (const uint32_t size : {~0u, 0u}) {
        const auto clips =
            AudioClipConvert::ToAudioClipWAV(WavFile(4, "data" + Number(size) + FourSamples), "a");
        ASSERT_EQ(clips.size(), 1u);
        EXPECT_EQ(clips[0]->Frames(), 4u);
    }
}

TEST(AudioClipConvert, DamagedWavFileGivesNoClips) {
    const std::pair<const char*, std::string> cases[] = {
        {"empty", ""},
        {"only the beginning", "RIFF"},
        {"no chunk after the format", WavFile(1, "")},
        {"no sound", WavFile(1, OtherChunk)},
        {"a chunk that is longer than the file", WavFile(1, "LIST" + Number(~0u))},
        {"sound without a size", WavFile(1, "data")},
        {"sound without a format", "RIFF....WAVEdata" + Number(0)},
    };
    for (const auto& [damage, file] : cases)
        EXPECT_TRUE(AudioClipConvert::ToAudioClipWAV(file, "a").empty()) << damage;
}

using RecordVoiceTest = engine::test::SceneTest;

TEST_F(RecordVoiceTest, RecordingEndsAfterAMinute) {
    // The microphone plays this tone again and again.
    const auto tone = engine::Asset<engine::AudioClip>::Make("Tone", 100, 1, 16000);
    tone->Write(0, std::vector<float>(100, 0.5f));
    engine::Microphone::SetDevices({engine::MicrophoneFromClip(tone)});
    app.AddStep(engine::FrameMoment::Devices,
                [this] { engine::Microphone::Update(app.clock.UnscaledFrameTime()); });
    {
        RecordVoice record(*engine::SceneObject::Create("Host")->AddComponent<engine::test::Recorder>());
        // Nothing is being recorded yet.
        EXPECT_FALSE(record.KeepTime());

        record.Start();
        EXPECT_EQ(record.GetVolume(), 0);
        app.RunFrame(1);
        // Half of the highest volume, which is 99
        EXPECT_NEAR(record.GetVolume(), 49.5f, 0.1f);
        // One second at 16 kHz
        EXPECT_EQ(record.SampleCount(), 16000u);

        app.RunFrame(58.9);
        EXPECT_TRUE(record.KeepTime());
        app.RunFrame(0.1);
        EXPECT_FALSE(record.KeepTime());
        EXPECT_NEAR(static_cast<double>(record.SampleCount()), 960000, 2);
    }
    engine::Microphone::SetDevices({});
}

TEST_F(RecordVoiceTest, ChosenMicrophoneIsUsedUntilItIsDisconnected) {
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

        // The second microphone is disconnected.
        engine::Microphone::SetDevices({first});
        record.Start();
        EXPECT_EQ(record.DeviceNameMIC, "first");
    }
    engine::Microphone::SetDevices({});
}

}  // namespace
}  // namespace LOM::Moxel
