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
    std::vector<size_t> blocks;
    std::vector<int16_t> samples;
};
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

TEST(AudioResampler, EqualRatesOnlyMixAndStayWithinTheirRange) {
    EXPECT_THAT(Resample(48000, 1, std::vector<float>(5000)).blocks, ElementsAre(4096, 4096, 1808));
    EXPECT_THAT(Resample(48000, 2, {0.5f, 0, -1, -1, 0.25f, -0.25f}).samples, ElementsAre(8192, -32768, 0));
    EXPECT_THAT(Resample(48000, 1, {1, 2, -3, NAN}).samples, ElementsAre(32767, 32767, -32768, -32768));
}

TEST(AudioResampler, ASecondStaysASecondAndATone) {
    for (const int32_t rate : {16000, 44100}) {
        SCOPED_TRACE(rate);
        std::vector<float> tone(static_cast<size_t>(rate) * 2);
        for (size_t i = 0; i < tone.size(); ++i)
            tone[i] = 0.5f * std::sin(static_cast<float>(i % static_cast<size_t>(rate)) * 440 * 6.2831853f /
                                      static_cast<float>(rate));
        const Resampled result = Resample(rate, 1, tone);
        EXPECT_NEAR(static_cast<double>(result.samples.size()), 96000, 20) << "but for the last few";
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

TEST(RingBuf, KeepsTheLastBytes) {
    AudioRecordManager::RingBuf ring(10);
    Bytes bytes(25), read(8);
    std::iota(bytes.begin(), bytes.end(), 0);
    ring.Write(std::span(bytes).first(7));
    EXPECT_EQ(ring.Read(std::span(read).first(5)), 5);
    ring.Write(std::span(bytes).subspan(7, 9));
    EXPECT_EQ(ring.DataLen(), 10) << "the oldest one went";
    EXPECT_EQ(ring.Read(read), 8);
    EXPECT_THAT(read, ElementsAre(6, 7, 8, 9, 10, 11, 12, 13));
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
        if (works) opened.push_back(rate);
        return works;
    }
    void End() override { opened.push_back(0); }
    void Read(double seconds, std::vector<float>& samples) override {
        if (speaks) samples.resize(static_cast<size_t>(seconds * (highest ? highest : 48000) + 0.5), 0.5f);
    }

    int highest = 0;
    bool works = true, speaks = true;
    /// The sample rate of each successful Begin(), and 0 for each End().
    std::vector<int> opened;
};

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

    void Run(int frames) {
        for (int i = 0; i < frames; ++i) app.RunFrame(0.02);
    }
    Lines Take() { return std::exchange(heard, {}); }

    std::shared_ptr<Device> device = std::make_shared<Device>();
    AudioRecordManager* manager;
    AudioRecord* record;
    Lines heard;
};

TEST_F(RecordTest, EachSourceSilencesThoseBelowIt) {
    struct Case {
        std::vector<RecordSourceType> sources;
        /// For each RecordDataType, in the order of their numbers: "live" if it gets the microphone's sound,
        /// or "-" if it gets silence.
        const char* live;
    };
    const Case cases[] = {
        {{RecordTypeWakeup}, "live - - - -"},
        {{RecordTypeRtcNearby, RecordTypeWakeup}, "live - live - -"},
        {{RecordTypeRtcNearby, RecordTypeWakeup, RecordTypeAssistantUI}, "live - - - -"},
        {{RecordTypeRtcNearby, RecordTypeRtcCall, RecordTypeAudioMsg}, "- - live - -"},
        {{RecordTypeRtcNearby, RecordTypeWakeup, RecordTypeAudioMsg}, "- - - - live"},
        {{RecordTypeAssistantTalk, RecordTypeOneWord, RecordTypeWakeup}, "- live - live -"},
        {{RecordTypeAssistantTalk, RecordTypeAudioMsg}, "- - - - live"},
    };
    std::array<std::string, 6> state;
    std::array<int, 6> frames{};
    for (int type = 1; type <= 5; ++type) {
        manager->Subscribe(RecordDataType(type), [&, type](std::span<const uint8_t> frame) {
            const bool silent = std::ranges::all_of(frame, [](uint8_t byte) { return byte == 0; });
            state[static_cast<size_t>(type)] = silent ? "-" : "live";
            ++frames[static_cast<size_t>(type)];
            EXPECT_EQ(frame.size(), type == 3 ? 960u : 320u);
        });
    }
    for (const Case& each : cases) {
        for (const RecordSourceType source : each.sources) manager->StartRecord(source);
        Run(10);
        frames = {};
        Run(10);
        EXPECT_EQ(engine::Join(std::vector(state.begin() + 1, state.end()), " "), each.live);
        for (int type = 1; type <= 5; ++type) EXPECT_EQ(frames[static_cast<size_t>(type)], 20) << "in 0.2 s";
        for (const RecordSourceType source : each.sources) manager->StopRecord(source);
        Run(5);
        frames = {};
        Run(5);
        EXPECT_EQ(frames[1], 0) << "nobody wants it";
    }
}

TEST_F(RecordTest, OneListenersErrorConcernsNobodyElse) {
    int once = 0;
    std::map<RecordDataType, int> called;
    const AudioRecordManager::Listener leaves = [&](std::span<const uint8_t>) {
        ++once;
        manager->Unsubscribe(RecordDataType::RecordTypeWakeup, leaves);
        throw std::runtime_error("on purpose");
    };
    manager->Subscribe(RecordDataType::RecordTypeWakeup, leaves);
    for (const RecordDataType type : {RecordDataType::RecordTypeWakeup, RecordDataType::RecordTypeRtc}) {
        manager->Subscribe(type, [](std::span<const uint8_t>) { throw std::runtime_error("on purpose"); });
        manager->Subscribe(type, [&, type](std::span<const uint8_t>) { ++called[type]; });
    }
    manager->StartRecord(RecordTypeWakeup);
    Run(12);
    EXPECT_EQ(once, 1);
    EXPECT_GE(called[RecordDataType::RecordTypeWakeup], 20);
    EXPECT_EQ(called[RecordDataType::RecordTypeWakeup], called[RecordDataType::RecordTypeRtc]);
    EXPECT_EQ(log.size(), 3u) << "each is said once";
}

TEST_F(RecordTest, OpensAtTheRateThatTheDeviceHas) {
    for (const auto& [highest, rate] :
         {std::pair{0, 48000}, {96000, 48000}, {44100, 44100}, {16000, 16000}}) {
        device->highest = highest;
        device->opened.clear();
        manager->StartRecord(RecordTypeRtcCall);
        Run(5);
        manager->StopRecord(RecordTypeRtcCall);
        Run(5);
        EXPECT_THAT(device->opened, ElementsAre(rate, 0)) << highest;
    }
}

TEST_F(RecordTest, TriesAgainUntilItIsHeard) {
    device->works = false;
    manager->StartRecord(RecordTypeRtcCall);
    Run(160);
    EXPECT_EQ(Take(), Lines{});
    EXPECT_EQ(log.size(), 1u) << "it is said once";
    device->works = true;
    Run(55);
    EXPECT_EQ(Take(), Lines{"start"});
    Run(200);
    EXPECT_EQ(Take(), Lines{}) << "it goes on";

    device->speaks = false;
    Run(48);
    EXPECT_EQ(Take(), Lines{});
    Run(6);
    EXPECT_EQ(Take(), (Lines{"stop", "start"})) << "a second without a sample";
    device->speaks = true;

    app.SetPaused(true);
    EXPECT_EQ(Take(), Lines{"stop"});
    Run(100);
    EXPECT_EQ(Take(), Lines{});
    app.SetPaused(false);
    Run(1);
    EXPECT_EQ(Take(), Lines{"start"});

    manager->StopRecord(RecordTypeRtcCall);
    manager->StartRecord(RecordTypeRtcNearby);
    Run(3);
    EXPECT_EQ(Take(), Lines{}) << "somebody else wants it";
    manager->StopRecord(RecordTypeRtcNearby);
    Run(3);
    EXPECT_EQ(Take(), Lines{"stop"});
}

TEST_F(RecordTest, AMicrophoneThatStallsAsTheLastOneLeavesStaysClosed) {
    device->speaks = false;
    for (int frames = 45; frames < 58; ++frames) {
        manager->StartRecord(RecordTypeRtcNearby);
        Run(frames);
        manager->StopRecord(RecordTypeRtcNearby);
        Run(5);
        EXPECT_EQ(device->opened.back(), 0) << frames;
    }
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::Rtc
