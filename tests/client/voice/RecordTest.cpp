#include <map>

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
    // Each of the 5000 samples takes two bytes.
    const std::vector<float> silence(5000);
    EXPECT_THAT(Resample(48000, /*channels=*/1, silence).blocks, ElementsAre(4096, 4096, 1808));
}

TEST(AudioResampler, StereoBecomesTheAverageOfBothChannels) {
    // The averages are 0.25, -1 and 0. A sample of 1 stands for 32768.
    const std::vector<float> stereo = {0.5f, 0, -1, -1, 0.25f, -0.25f};
    EXPECT_THAT(Resample(48000, /*channels=*/2, stereo).samples, ElementsAre(8192, -32768, 0));
}

TEST(AudioResampler, TooLoudAndInvalidSamplesStayWithin16Bits) {
    // NAN becomes the lowest value.
    EXPECT_THAT(Resample(48000, /*channels=*/1, {1, 2, -3, NAN}).samples,
                ElementsAre(32767, 32767, -32768, -32768));
}

TEST(AudioResampler, ConvertedToneKeepsItsLengthAndPitch) {
    constexpr int32_t Seconds = 2;
    const auto toneAt = [](double second) { return 0.5 * std::sin(second * 440 * 6.283185307); };
    for (const int32_t rate : {16000, 44100}) {
        SCOPED_TRACE(rate);
        std::vector<float> tone;
        for (int32_t i = 0; i < rate * Seconds; ++i)
            tone.push_back(static_cast<float>(toneAt(static_cast<double>(i) / rate)));
        const std::vector<int16_t> result = Resample(rate, /*channels=*/1, tone).samples;
        EXPECT_NEAR(static_cast<double>(result.size()), 48000 * Seconds, 20);

        // The result begins a little later than the tone. The conversion also smooths it, which may change it
        // by 3 percent.
        const double begin = 1.0 / rate + 1.0 / 48000;
        double difference = 0;
        for (size_t i = 10; i < 40000; ++i) {
            const double expected = toneAt(begin + static_cast<double>(i) / 48000);
            difference = std::max(difference, std::abs(result[i] / 32768.0 - expected));
        }
        EXPECT_LT(difference, 0.5 * 0.03);
    }
}

TEST(RingBuf, FullBufferDropsTheOldestBytes) {
    AudioRecordManager::RingBuf buffer(/*capacity=*/4);
    const auto write = [&](const std::string& text) { buffer.Write(Bytes(text.begin(), text.end())); };
    const auto read = [&](size_t count) {
        Bytes bytes(count);
        bytes.resize(static_cast<size_t>(buffer.Read(bytes)));
        return std::string(bytes.begin(), bytes.end());
    };
    write("abc");
    EXPECT_EQ(read(2), "ab");
    write("defg");
    EXPECT_EQ(buffer.DataLen(), 4);
    EXPECT_EQ(read(3), "def") << "there was no room for \"c\"";

    write("0123456789");
    EXPECT_EQ(read(3), "678");
    EXPECT_EQ(read(3), "9");
    EXPECT_EQ(read(3), "");
}

// ---- The microphone

struct Device : engine::MicrophoneDevice {
    std::string Name() const override { return "Device"; }
    int HighestRate() const override { return highestRate; }
    bool Begin(int rate) override {
        if (canOpen) rates.push_back(rate);
        return canOpen;
    }
    void End() override { rates.push_back(Closed); }
    void Read(double seconds, std::vector<float>& samples) override {
        if (deliversSound)
            samples.resize(
                static_cast<size_t>(seconds * (highestRate == AnyRate ? 48000 : highestRate) + 0.5), 0.5f);
    }

    static constexpr int AnyRate = 0;
    int highestRate = AnyRate;
    /// Whether Begin() succeeds, and whether Read() then gives samples.
    bool canOpen = true, deliversSound = true;
    /// The sample rate of each successful Begin(), and `Closed` for each End().
    std::vector<int> rates;
    static constexpr int Closed = 0;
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

    /// Runs frames of 0.02 seconds until this time has passed.
    void Run(double seconds) {
        const long frames = std::lround(seconds / 0.02);
        for (long i = 0; i < frames; ++i) app.RunFrame(0.02);
    }
    Lines TakeEvents() { return std::exchange(heard, {}); }

    std::shared_ptr<Device> device = std::make_shared<Device>();
    AudioRecordManager* manager;
    AudioRecord* record;
    /// A line for each time when the recording was started or stopped: "start" or "stop".
    Lines heard;
};

TEST_F(RecordTest, MostImportantUserOfTheMicrophoneSilencesTheOthers) {
    using Listeners = RecordDataType;
    constexpr auto WakeWord = Listeners::RecordTypeWakeup, Assistant = Listeners::RecordTypeAssistant,
                   VoiceRooms = Listeners::RecordTypeRtc, SpeechInput = Listeners::RecordTypeOneWord,
                   VoiceMessages = Listeners::RecordTypeAudioMsg;
    constexpr Listeners All[] = {WakeWord, Assistant, VoiceRooms, SpeechInput, VoiceMessages};
    // Calls come first, then voice messages, then the assistant and speech input. The near room and the wake
    // word come last.
    const struct {
        const char* what;
        std::vector<RecordSourceType> requests;
        std::vector<Listeners> getSound;
    } cases[] = {
        {"the wake word alone", {RecordTypeWakeup}, {WakeWord}},
        {"the near room and the wake word share the sound",
         {RecordTypeRtcNearby, RecordTypeWakeup},
         {VoiceRooms, WakeWord}},
        {"the assistant's window silences the near room",
         {RecordTypeRtcNearby, RecordTypeWakeup, RecordTypeAssistantUI},
         {WakeWord}},
        {"a call silences a voice message",
         {RecordTypeRtcNearby, RecordTypeRtcCall, RecordTypeAudioMsg},
         {VoiceRooms}},
        {"a voice message silences the near room and the wake word",
         {RecordTypeRtcNearby, RecordTypeWakeup, RecordTypeAudioMsg},
         {VoiceMessages}},
        {"the assistant and speech input share the sound, and silence the wake word",
         {RecordTypeAssistantTalk, RecordTypeOneWord, RecordTypeWakeup},
         {Assistant, SpeechInput}},
        {"a voice message silences the assistant",
         {RecordTypeAssistantTalk, RecordTypeAudioMsg},
         {VoiceMessages}},
    };

    std::map<Listeners, int> frames;
    std::map<Listeners, bool> hasSound;
    for (const Listeners each : All) {
        manager->Subscribe(each, [&, each](std::span<const uint8_t> frame) {
            ++frames[each];
            hasSound[each] = std::ranges::any_of(frame, [](uint8_t byte) { return byte != 0; });
            EXPECT_EQ(frame.size(), each == VoiceRooms ? 960u : 320u) << "10 ms at 48 kHz, or else at 16 kHz";
        });
    }
    for (const auto& [what, requests, getSound] : cases) {
        SCOPED_TRACE(what);
        for (const RecordSourceType source : requests) manager->StartRecord(source);
        // Wait until the microphone is open, and count from then on.
        Run(0.2);
        frames.clear();
        Run(0.2);
        for (const Listeners each : All) {
            SCOPED_TRACE("listeners " + engine::ToText(static_cast<int>(each)));
            EXPECT_EQ(hasSound[each], std::ranges::count(getSound, each) == 1);
            EXPECT_EQ(frames[each], 20) << "there must be a frame every 10 ms, even if it's silent";
        }

        for (const RecordSourceType source : requests) manager->StopRecord(source);
        Run(0.1);
        frames.clear();
        Run(0.1);
        EXPECT_TRUE(frames.empty()) << "the microphone must be closed";
    }
}

TEST_F(RecordTest, ListenerThatThrowsDoesNotDisturbTheOthers) {
    const auto fail = [](std::span<const uint8_t>) { throw std::runtime_error("on purpose"); };
    int callsOfFirst = 0;
    const AudioRecordManager::Listener leavesAndFails = [&](std::span<const uint8_t> frame) {
        ++callsOfFirst;
        manager->Unsubscribe(RecordDataType::RecordTypeWakeup, leavesAndFails);
        fail(frame);
    };
    manager->Subscribe(RecordDataType::RecordTypeWakeup, leavesAndFails);

    // In both groups of listeners, one fails and the next one counts its calls.
    int wakeWordCalls = 0, voiceRoomCalls = 0;
    manager->Subscribe(RecordDataType::RecordTypeWakeup, fail);
    manager->Subscribe(RecordDataType::RecordTypeWakeup, [&](auto) { ++wakeWordCalls; });
    manager->Subscribe(RecordDataType::RecordTypeRtc, fail);
    manager->Subscribe(RecordDataType::RecordTypeRtc, [&](auto) { ++voiceRoomCalls; });
    // There is a call every 10 ms. The first ones are missing, because the microphone isn't open yet.
    manager->StartRecord(RecordTypeWakeup);
    Run(0.24);

    EXPECT_EQ(callsOfFirst, 1);
    EXPECT_GE(wakeWordCalls, 20);
    EXPECT_EQ(voiceRoomCalls, wakeWordCalls);
    EXPECT_EQ(log.size(), 3u) << "only the first error of each of the three listeners must be logged";
}

TEST_F(RecordTest, MicrophoneOpensAtItsHighestRateUpTo48kHz) {
    for (const auto& [highestRate, openedAt] :
         {std::pair{Device::AnyRate, 48000}, {96000, 48000}, {44100, 44100}, {16000, 16000}}) {
        device->highestRate = highestRate;
        device->rates.clear();
        manager->StartRecord(RecordTypeRtcCall);
        Run(0.1);
        manager->StopRecord(RecordTypeRtcCall);
        Run(0.1);
        EXPECT_THAT(device->rates, ElementsAre(openedAt, Device::Closed)) << highestRate;
    }
}

TEST_F(RecordTest, MicrophoneThatCannotBeOpenedIsTriedAgain) {
    // There is an attempt every second.
    device->canOpen = false;
    manager->StartRecord(RecordTypeRtcCall);
    Run(3.2);
    EXPECT_EQ(TakeEvents(), Lines{});
    EXPECT_EQ(log.size(), 1u) << "only the first of the failed attempts must be logged";

    device->canOpen = true;
    Run(1.1);
    EXPECT_EQ(TakeEvents(), Lines{"start"});
    Run(4);
    EXPECT_EQ(TakeEvents(), Lines{}) << "a working microphone must stay open";
}

/// Fixture in which the microphone is open for a call.
class OpenMicrophoneTest : public RecordTest {
protected:
    OpenMicrophoneTest() {
        manager->StartRecord(RecordTypeRtcCall);
        Run(1.1);
        TakeEvents();
    }
};

TEST_F(OpenMicrophoneTest, MicrophoneIsOpenedAgainAfterASecondWithoutSound) {
    device->deliversSound = false;
    Run(0.96);
    EXPECT_EQ(TakeEvents(), Lines{});
    Run(0.12);
    EXPECT_EQ(TakeEvents(), (Lines{"stop", "start"}));
}

TEST_F(OpenMicrophoneTest, MicrophoneIsClosedWhileTheApplicationIsPaused) {
    app.SetPaused(true);
    EXPECT_EQ(TakeEvents(), Lines{"stop"});
    Run(2);
    EXPECT_EQ(TakeEvents(), Lines{});

    app.SetPaused(false);
    Run(0.02);
    EXPECT_EQ(TakeEvents(), Lines{"start"});
}

TEST_F(OpenMicrophoneTest, MicrophoneStaysOpenUntilNobodyRequestsIt) {
    // The call ends, and in the same frame the near room requests the microphone.
    manager->StopRecord(RecordTypeRtcCall);
    manager->StartRecord(RecordTypeRtcNearby);
    Run(0.06);
    EXPECT_EQ(TakeEvents(), Lines{});

    manager->StopRecord(RecordTypeRtcNearby);
    Run(0.06);
    EXPECT_EQ(TakeEvents(), Lines{"stop"});
}

TEST_F(RecordTest, SilentMicrophoneStaysClosedAfterItWasReleased) {
    // After a second without sound, the microphone is closed and opened again. Release it shortly before
    // that, in the same frame, and shortly afterwards.
    device->deliversSound = false;
    for (double seconds = 0.9; seconds < 1.15; seconds += 0.02) {
        manager->StartRecord(RecordTypeRtcNearby);
        Run(seconds);
        manager->StopRecord(RecordTypeRtcNearby);
        Run(0.1);
        EXPECT_EQ(device->rates.back(), Device::Closed) << "after " << seconds << " seconds";
    }
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::Rtc
