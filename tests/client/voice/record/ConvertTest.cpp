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

constexpr int Mono = 1, Rate = 16000;

TEST(AudioClipConvert, SamplesBecome16BitLittleEndianBytes) {
    // 0.5 becomes 0x3FFF, and 1 becomes 0x7FFF. 7 is too loud, so it's treated like 1.
    const std::vector<float> samples = {0.5f, 1, 7, -1, -7};
    const auto clip = AudioClipConvert::ToAudioClip(samples, "", Mono, Rate);
    EXPECT_EQ(AudioClipConvert::ToBytesPCM(*clip), "\xFF\x3F\xFF\x7F\xFF\x7F\x01\x80\x01\x80"s);
    EXPECT_EQ(AudioClipConvert::ToBytesPCM(*clip, /*frames=*/1), "\xFF\x3F"s) << "only the first sample";
}

TEST(AudioClipConvert, BytesBecomeSamplesAndAHalfSampleIsDropped) {
    // The lowest sample (-32768), the highest one (32767), and one more byte.
    const std::string bytes = "\x00\x80\xFF\x7F!"s;
    EXPECT_THAT(Samples(AudioClipConvert::ToAudioClipPCM(bytes, "", Mono, Rate)),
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

TEST(AudioClipConvert, EachChannelOfAStereoFileBecomesAClip) {
    // The samples 0.5, 0.25, -0.5 and -0.25 belong to the left and the right channel in turn.
    const std::string sound = "data" + Number(8) + FourSamples;
    const std::string file = WavFile(/*channels=*/2, OtherChunk + sound + OtherChunk);
    const auto clips = AudioClipConvert::ToAudioClipWAV(file, "clip");
    ASSERT_EQ(clips.size(), 2u);
    EXPECT_THAT(Samples(clips[0]), ElementsAre(0.5f, -0.5f));
    EXPECT_THAT(Samples(clips[1]), ElementsAre(0.25f, -0.25f));
    EXPECT_EQ(clips[1]->name, "clip1");
    EXPECT_EQ(clips[1]->Rate(), 8000);
}

TEST(AudioClipConvert, FileWithFourChannelsIsReadAsMono) {
    const std::string file = WavFile(/*channels=*/4, "data" + Number(8) + FourSamples);
    const auto clips = AudioClipConvert::ToAudioClipWAV(file, "clip");
    ASSERT_EQ(clips.size(), 1u);
    EXPECT_EQ(clips[0]->Frames(), 4u);
}

TEST(AudioClipConvert, StreamedWavFileIsReadToItsEnd) {
    // The header of a streamed file doesn't tell how long the sound is.
    for (const uint32_t unknownSize : {~0u, 0u}) {
        const std::string file = WavFile(Mono, "data" + Number(unknownSize) + FourSamples);
        const auto clips = AudioClipConvert::ToAudioClipWAV(file, "clip");
        ASSERT_EQ(clips.size(), 1u);
        EXPECT_EQ(clips[0]->Frames(), 4u);
    }
}

TEST(AudioClipConvert, DamagedWavFileGivesNoClips) {
    const std::pair<const char*, std::string> cases[] = {
        {"empty", ""},
        {"only the beginning", "RIFF"},
        {"no chunk after the format", WavFile(Mono, "")},
        {"no sound", WavFile(Mono, OtherChunk)},
        {"a chunk that is longer than the file", WavFile(Mono, "LIST" + Number(~0u))},
        {"sound without a size", WavFile(Mono, "data")},
        {"sound without a format", "RIFF....WAVEdata" + Number(0)},
    };
    for (const auto& [damage, file] : cases)
        EXPECT_TRUE(AudioClipConvert::ToAudioClipWAV(file, "a").empty()) << damage;
}

class RecordVoiceTest : public engine::test::SceneTest {
protected:
    ~RecordVoiceTest() override { engine::Microphone::SetDevices({}); }

    /// Returns a microphone that plays a tone with half of the highest volume again and again.
    static std::shared_ptr<engine::MicrophoneDevice> MakeMicrophone(const char* name) {
        const auto tone = engine::Asset<engine::AudioClip>::Make(name, /*frames=*/100, Mono, Rate);
        tone->Write(/*frame=*/0, std::vector<float>(100, 0.5f));
        return engine::MicrophoneFromClip(tone);
    }

    engine::Component& host = *engine::SceneObject::Create("Host")->AddComponent<engine::test::Recorder>();
};

TEST_F(RecordVoiceTest, RecordingHasAVolumeAndEndsAfterAMinute) {
    engine::Microphone::SetDevices({MakeMicrophone("Tone")});
    app.AddStep(engine::FrameMoment::Devices,
                [this] { engine::Microphone::Update(app.clock.UnscaledFrameTime()); });
    RecordVoice record(host);
    EXPECT_FALSE(record.KeepTime()) << "nothing is being recorded yet";

    record.Start();
    EXPECT_EQ(record.GetVolume(), 0);
    app.RunFrame(1);
    // The highest volume is 99.
    EXPECT_NEAR(record.GetVolume(), 99 * 0.5f, 0.1f);
    EXPECT_EQ(record.SampleCount(), size_t{Rate});

    // KeepTime() returns whether the recording goes on.
    app.RunFrame(58.9);
    EXPECT_TRUE(record.KeepTime());
    app.RunFrame(0.1);
    EXPECT_FALSE(record.KeepTime());
    EXPECT_NEAR(static_cast<double>(record.SampleCount()), 60 * Rate, 2);
}

TEST_F(RecordVoiceTest, ChosenMicrophoneIsUsedUntilItIsDisconnected) {
    const auto first = MakeMicrophone("first"), second = MakeMicrophone("second");
    engine::Microphone::SetDevices({first, second});
    RecordVoice record(host);
    EXPECT_EQ(record.DeviceNameMIC, "first");

    record.DeviceNameMIC = "second";
    record.Start();
    EXPECT_EQ(record.DeviceNameMIC, "second");

    engine::Microphone::SetDevices({first});
    record.Start();
    EXPECT_EQ(record.DeviceNameMIC, "first");
}

}  // namespace
}  // namespace LOM::Moxel
