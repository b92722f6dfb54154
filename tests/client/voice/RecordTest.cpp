#include <map>
#include <numeric>

#include "client/voice/record/AudioRecordManager.h"
#include "tests/engine/scene/Recorder.h"

namespace Telvo::Zuzi::QEL::Rtc {
namespace {

using engine::Microphone;
using testing::ElementsAre;
using enum RecordSourceType;
using Bytes = std::vector<uint8_t>;
using engine::test::Lines;

std::vector<int16_t> Samples(std::span<const uint8_t> bytes) {
    std::vector<int16_t> samples;
    for (size_t i = 0; i + 1 < bytes.size(); i += 2)
        samples.push_back(static_cast<int16_t>(bytes[i] | bytes[i + 1] << 8));
    return samples;
}

// ---- The resampler

struct Resampled {
    /// The size of each block, in bytes.
    std::vector<size_t> blocks;
    std::vector<int16_t> samples;
};
/// Converts sound with this sample rate and number of channels to 48 kHz and one channel.
Resampled Resample(int32_t rate, int32_t channels, const std::vector<float>& samples) {
    Resampled result;
    AudioResampler resampler(rate, channels, 48000);
    resampler.ResampleData += [&](std::span<const uint8_t> block) {
        result.blocks.push_back(block.size());
        for (const int16_t sample : Samples(block)) result.samples.push_back(sample);
    };
    resampler.Offer(samples);
    return result;
}

TEST(AudioResampler, OutputComesInBlocksOfAtMost4096Bytes) {
    // Each sample takes two bytes.
    EXPECT_THAT(Resample(48000, 1, std::vector<float>(5000)).blocks, ElementsAre(4096, 4096, 1808));
}

TEST(AudioResampler, StereoBecomesTheAverageOfBothChannels) {
    // The full scale is 32768, so 0.25 becomes 8192.
    EXPECT_THAT(Resample(48000, 2, {0.5f, 0, -1, -1, 0.25f, -0.25f}).samples, ElementsAre(8192, -32768, 0));
}

TEST(AudioResampler, TooLoudAndInvalidSamplesStayWithin16Bits) {
    EXPECT_THAT(Resample(48000, 1, {1, 2, -3, NAN}).samples, ElementsAre(32767, 32767, -32768, -32768));
}

TEST(AudioResampler, ConvertedToneKeepsItsLengthAndPitch) {
    for (const int32_t rate : {16000, 44100}) {
        SCOPED_TRACE(rate);
        // Two seconds of a 440 Hz tone
        std::vector<float> tone(static_cast<size_t>(rate) * 2);
        for (size_t i = 0; i < tone.size(); ++i)
            tone[i] = 0.5f * std::sin(static_cast<float>(i % static_cast<size_t>(rate)) * 440 * 6.2831853f /
                                      static_cast<float>(rate));
        const Resampled result = Resample(rate, 1, tone);

        // Two seconds at 48 kHz. The last few samples may be missing.
        EXPECT_NEAR(static_cast<double>(result.samples.size()), 96000, 20);

        // The resampled tone is one sample late, and the interpolation smooths it a little.
        double difference = 0;
        for (size_t i = 10; i < 40000; ++i) {
            const double place = static_cast<double>(i + 1) / 48000;
            difference = std::max(
                difference,
                std::abs(result.samples[i] - 16384 * std::sin((place + 1.0 / rate) * 440 * 6.2831853)));
        }
        EXPECT_LT(difference, 16384 * 0.03);
    }
}

TEST(RingBuf, FullBufferDropsTheOldestBytes) {
    AudioRecordManager::RingBuf ring(10);
    Bytes bytes(25), read(8);
    std::iota(bytes.begin(), bytes.end(), 0);

    // Write the bytes 0 to 6 and read five of them. Two are left.
    ring.Write(std::span(bytes).first(7));
    EXPECT_EQ(ring.Read(std::span(read).first(5)), 5);

    // Write nine more. There is only room for eight, so byte 5 is dropped.
    ring.Write(std::span(bytes).subspan(7, 9));
    EXPECT_EQ(ring.DataLen(), 10);
    EXPECT_EQ(ring.Read(read), 8);
    EXPECT_THAT(read, ElementsAre(6, 7, 8, 9, 10, 11, 12, 13));

    // Write all 25 bytes at once. The last ten stay.
    ring.Write(bytes);
    EXPECT_EQ(ring.Read(read), 8);
    EXPECT_EQ(read.front(), 15);
    EXPECT_EQ(ring.Read(read), 2);
    EXPECT_EQ(ring.Read(read), 0);
}

// ---- The microphone

struct Device : engine::MicrophoneDevice {
    std::string Name() const override { return "Device"; }
    int HighestRate() const override { return highest; }
    bool Begin(int rate) override {
        if (canOpen) opened.push_back(rate);
        return canOpen;
    }
    void End() override { opened.push_back(0); }
    void Read(double seconds, std::vector<float>& samples) override {
        if (deliversSound)
            samples.resize(static_cast<size_t>(seconds * (highest ? highest : 48000) + 0.5), 0.5f);
    }

    /// The highest sample rate that the device has; 0 if it has all.
    int highest = 0;
    /// Whether Begin() succeeds, and whether Read() then gives samples.
    bool canOpen = true, deliversSound = true;
    /// The sample rate of each successful Begin(), and 0 for each End().
    std::vector<int> opened;
};

/// Fixture with one microphone, which nobody has requested yet.
class RecordTest : public engine::test::SceneTest {
protected:
    RecordTest() {
        // Read the microphone at the beginning of each frame, as the client does.
        app.AddStep(engine::FrameMoment::Devices,
                    [this] { Microphone::Update(app.clock.UnscaledFrameTime()); });
        Microphone::SetDevices({device});
        manager = AudioRecordManager::Instance().Get();
        record = manager->GetComponent<AudioRecord>().Get();
        record->AudioStart += [this] { heard.emplace_back("start"); };
        record->AudioStop += [this] { heard.emplace_back("stop"); };
    }
    ~RecordTest() override { Microphone::SetDevices({}); }

    /// Runs frames of 0.02 seconds, so 50 frames take a second.
    void RunFrames(int frames) {
        for (int i = 0; i < frames; ++i) app.RunFrame(0.02);
    }
    Lines TakeEvents() { return std::exchange(heard, {}); }

    std::shared_ptr<Device> device = std::make_shared<Device>();
    AudioRecordManager* manager;
    AudioRecord* record;
    /// A line for each time when the recording was started or stopped: "start" or "stop".
    Lines heard;
};

TEST_F(RecordTest, MostImportantSourceSilencesTheOthers) {
    using Group = RecordDataType;
    constexpr Group Groups[] = {Group::RecordTypeWakeup, Group::RecordTypeAssistant, Group::RecordTypeRtc,
                                Group::RecordTypeOneWord, Group::RecordTypeAudioMsg};
    const struct {
        const char* what;
        std::vector<RecordSourceType> sources;
        /// The groups that get sound. All others get silence.
        std::vector<Group> groupsWithSound;
    } cases[] = {
        {"the wake word alone", {RecordTypeWakeup}, {Group::RecordTypeWakeup}},
        {"the near room and the wake word share the sound",
         {RecordTypeRtcNearby, RecordTypeWakeup},
         {Group::RecordTypeWakeup, Group::RecordTypeRtc}},
        {"the assistant's window silences the near room",
         {RecordTypeRtcNearby, RecordTypeWakeup, RecordTypeAssistantUI},
         {Group::RecordTypeWakeup}},
        {"a call silences a voice message",
         {RecordTypeRtcNearby, RecordTypeRtcCall, RecordTypeAudioMsg},
         {Group::RecordTypeRtc}},
        {"a voice message silences the near room and the wake word",
         {RecordTypeRtcNearby, RecordTypeWakeup, RecordTypeAudioMsg},
         {Group::RecordTypeAudioMsg}},
        {"the assistant and speech input share the sound, and silence the wake word",
         {RecordTypeAssistantTalk, RecordTypeOneWord, RecordTypeWakeup},
         {Group::RecordTypeAssistant, Group::RecordTypeOneWord}},
        {"a voice message silences the assistant",
         {RecordTypeAssistantTalk, RecordTypeAudioMsg},
         {Group::RecordTypeAudioMsg}},
    };

    // For each group, the number of frames, and whether the last one had sound.
    std::map<Group, int> frames;
    std::map<Group, bool> hasSound;
    for (const Group group : Groups) {
        manager->Subscribe(group, [&, group](std::span<const uint8_t> frame) {
            ++frames[group];
            hasSound[group] = std::ranges::any_of(frame, [](uint8_t byte) { return byte != 0; });
            // 10 ms of 16-bit samples, at 48 kHz for voice rooms and at 16 kHz for the others
            EXPECT_EQ(frame.size(), group == Group::RecordTypeRtc ? 960u : 320u);
        });
    }
    for (const auto& each : cases) {
        SCOPED_TRACE(each.what);
        for (const RecordSourceType source : each.sources) manager->StartRecord(source);
        RunFrames(10);
        frames.clear();
        RunFrames(10);
        for (const Group group : Groups) {
            SCOPED_TRACE("group " + engine::ToText(static_cast<int>(group)));
            EXPECT_EQ(hasSound[group], std::ranges::count(each.groupsWithSound, group) == 1);
            // Also a silent group gets a frame every 10 ms. The test has run for 0.2 seconds.
            EXPECT_EQ(frames[group], 20);
        }

        // Once no source requests the microphone, no frames arrive.
        for (const RecordSourceType source : each.sources) manager->StopRecord(source);
        RunFrames(5);
        frames.clear();
        RunFrames(5);
        EXPECT_TRUE(frames.empty());
    }
}

TEST_F(RecordTest, ListenerThatThrowsDoesNotDisturbTheOthers) {
    // The first listener unsubscribes during its first call, and then throws.
    int callsOfFirst = 0;
    const AudioRecordManager::Listener leavesAndThrows = [&](std::span<const uint8_t>) {
        ++callsOfFirst;
        manager->Unsubscribe(RecordDataType::RecordTypeWakeup, leavesAndThrows);
        throw std::runtime_error("on purpose");
    };
    manager->Subscribe(RecordDataType::RecordTypeWakeup, leavesAndThrows);

    // In two groups, a listener throws in each frame, and the next one only counts its calls.
    std::map<RecordDataType, int> calls;
    for (const RecordDataType type : {RecordDataType::RecordTypeWakeup, RecordDataType::RecordTypeRtc}) {
        manager->Subscribe(type, [](std::span<const uint8_t>) { throw std::runtime_error("on purpose"); });
        manager->Subscribe(type, [&, type](std::span<const uint8_t>) { ++calls[type]; });
    }
    manager->StartRecord(RecordTypeWakeup);
    RunFrames(12);

    EXPECT_EQ(callsOfFirst, 1);
    EXPECT_GE(calls[RecordDataType::RecordTypeWakeup], 20);
    EXPECT_EQ(calls[RecordDataType::RecordTypeWakeup], calls[RecordDataType::RecordTypeRtc]);
    EXPECT_EQ(log.size(), 3u) << "only the first error of each of the three listeners must be logged";
}

TEST_F(RecordTest, MicrophoneOpensAt48kHzOrAtItsHighestRateBelow) {
    // The device's highest rate (0 if it has all rates), and the rate at which it must be opened
    for (const auto& [highest, rate] :
         {std::pair{0, 48000}, {96000, 48000}, {44100, 44100}, {16000, 16000}}) {
        device->highest = highest;
        device->opened.clear();
        manager->StartRecord(RecordTypeRtcCall);
        RunFrames(5);
        manager->StopRecord(RecordTypeRtcCall);
        RunFrames(5);
        EXPECT_THAT(device->opened, ElementsAre(rate, 0)) << highest;
    }
}

TEST_F(RecordTest, MicrophoneThatCannotBeOpenedIsTriedAgain) {
    device->canOpen = false;
    manager->StartRecord(RecordTypeRtcCall);
    RunFrames(160);
    EXPECT_EQ(TakeEvents(), Lines{});
    EXPECT_EQ(log.size(), 1u) << "only the first of the failed attempts must be logged";

    // There is an attempt every second.
    device->canOpen = true;
    RunFrames(55);
    EXPECT_EQ(TakeEvents(), Lines{"start"});
    RunFrames(200);
    EXPECT_EQ(TakeEvents(), Lines{}) << "a working microphone must stay open";
}

/// Fixture in which the microphone is open for a call.
class OpenMicrophoneTest : public RecordTest {
protected:
    OpenMicrophoneTest() {
        manager->StartRecord(RecordTypeRtcCall);
        RunFrames(55);
        TakeEvents();
    }
};

TEST_F(OpenMicrophoneTest, MicrophoneIsOpenedAgainAfterASecondWithoutSound) {
    device->deliversSound = false;
    RunFrames(48);
    EXPECT_EQ(TakeEvents(), Lines{});
    RunFrames(6);
    EXPECT_EQ(TakeEvents(), (Lines{"stop", "start"}));
}

TEST_F(OpenMicrophoneTest, MicrophoneIsClosedWhileTheApplicationIsPaused) {
    app.SetPaused(true);
    EXPECT_EQ(TakeEvents(), Lines{"stop"});
    RunFrames(100);
    EXPECT_EQ(TakeEvents(), Lines{});

    app.SetPaused(false);
    RunFrames(1);
    EXPECT_EQ(TakeEvents(), Lines{"start"});
}

TEST_F(OpenMicrophoneTest, MicrophoneStaysOpenUntilNobodyRequestsIt) {
    // The call ends, and in the same frame the near room requests the microphone.
    manager->StopRecord(RecordTypeRtcCall);
    manager->StartRecord(RecordTypeRtcNearby);
    RunFrames(3);
    EXPECT_EQ(TakeEvents(), Lines{});

    manager->StopRecord(RecordTypeRtcNearby);
    RunFrames(3);
    EXPECT_EQ(TakeEvents(), Lines{"stop"});
}

TEST_F(RecordTest, SilentMicrophoneStaysClosedAfterItsLastUserHasLeft) {
    // After a second without sound, which is 50 frames, the microphone is closed and opened again. The user
    // may leave shortly before that, at the same time, or shortly after.
    device->deliversSound = false;
    for (int frames = 45; frames < 58; ++frames) {
        manager->StartRecord(RecordTypeRtcNearby);
        RunFrames(frames);
        manager->StopRecord(RecordTypeRtcNearby);
        RunFrames(5);
        EXPECT_EQ(device->opened.back(), 0) << "after " << frames << " frames";
    }
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::Rtc
