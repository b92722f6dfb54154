#include <chrono>
#include <cmath>
#include <thread>

#include "engine/audio/AudioSource.h"
#include "engine/audio/Microphone.h"
#include "engine/audio/SoundFilter.h"
#include "engine/base/Errors.h"
#include "engine/base/Settings.h"
#include "engine/device/Files.h"
#include "tests/engine/scene/Recorder.h"

namespace engine::test {

using namespace std::chrono_literals;

using Duration = std::chrono::duration<double>;

/// Before each test, sound is mixed without a sound card, and nothing plays yet. Unless a test adds an
/// AudioListener, the user hears the scene from the origin, facing along the z axis.
class AudioTest : public SceneTest {
protected:
    /// Root mean square of the samples of each channel.
    struct Loudness {
        float left, right;
    };

    /// If `outputFile` isn't empty, all sound is also written to that file.
    explicit AudioTest(const std::string& outputFile = {}) {
        Settings::Get().headless = true;
        Settings::Get().heard = outputFile;
        audio::Start(app);
    }
    ~AudioTest() override {
        audio::Stop();
        AudioListener::SetVolume(1);
        Settings::Get() = {};
    }
    static constexpr int Rate = 48000;

    /// Returns a clip with a constant tone of 440 Hz.
    static Asset<AudioClip> MakeTone(Duration length) {
        std::vector<float> samples(static_cast<size_t>(length.count() * Rate));
        for (size_t i = 0; i < samples.size(); ++i)
            samples[i] = std::sin(static_cast<float>(i) * 440 * 6.2832f / static_cast<float>(Rate));
        return MakeClip(samples);
    }
    /// Returns a silent clip of one second.
    static Asset<AudioClip> MakeSilence() { return MakeClip(std::vector<float>(Rate)); }
    static Asset<AudioClip> MakeClip(const std::vector<float>& samples) {
        Asset<AudioClip> clip = Asset<AudioClip>::Make("Clip", samples.size(), /*channels=*/1, Rate);
        clip->Write(/*frame=*/0, samples);
        return clip;
    }
    /// Creates an object with a source that doesn't play yet, by default 1 m in front of the listener.
    static AudioSource* AddSource(Asset<AudioClip> clip, Vector3 position = {0, 0, 1}) {
        SceneObject* object = SceneObject::Create("source");
        object->Transform().SetPosition(position);
        const auto source = object->AddComponent<AudioSource>();
        source->SetClip(std::move(clip));
        return source;
    }
    void PassTime(Duration time) {
        for (double t = 0; t < time.count(); t += 0.02) app.RunFrame(/*seconds=*/0.02);
    }
    /// Lets this time pass, and returns how loud the sound was meanwhile.
    Loudness MeasureLoudness(Duration time) {
        audio::BeginOutputRecording();
        PassTime(time);
        const Asset<AudioClip> heard = audio::EndOutputRecording();
        float sums[2] = {};
        for (size_t i = 0; i < heard->Samples().size(); ++i)
            sums[i % 2] += heard->Samples()[i] * heard->Samples()[i];
        return {std::sqrt(sums[0] / static_cast<float>(heard->Frames())),
                std::sqrt(sums[1] / static_cast<float>(heard->Frames()))};
    }
    /// Returns the largest difference between two successive samples of an ear. A click makes a large one.
    static float LargestStep(const AudioClip& heard) {
        float largest = 0;
        for (size_t i = 2; i < heard.Samples().size(); ++i)
            largest = std::max(largest, std::abs(heard.Samples()[i] - heard.Samples()[i - 2]));
        return largest;
    }
};

// --- Clips

TEST_F(AudioTest, NewClipIsPlayedEvenIfItHasTheAddressOfADeletedOne) {
    AudioSource* source = AddSource(MakeTone(0.5s));
    source->Play();
    PassTime(0.1s);
    source->SetClip(nullptr);
    PassTime(0.1s);

    // This clip usually gets the memory of the tone, which is free again.
    source->SetClip(MakeSilence());
    source->Play();
    EXPECT_LT(MeasureLoudness(0.2s).left, 0.001f);
}

TEST_F(AudioTest, ListenerVolumeAppliesUnlessTheSourceIgnoresIt) {
    AudioSource* source = AddSource(MakeTone(2s));
    source->Play();
    const float full = MeasureLoudness(0.5s).left;

    AudioListener::SetVolume(0.25f);
    EXPECT_NEAR(MeasureLoudness(0.5s).left / full, 0.25f, 0.05f);
    source->ignoresListenerVolume = true;
    EXPECT_NEAR(MeasureLoudness(0.5s).left / full, 1, 0.05f);
}

TEST_F(AudioTest, ClipEndsAfterItsLength) {
    AudioSource* source = AddSource(MakeTone(0.5s));
    source->Play();
    EXPECT_TRUE(source->IsPlaying());
    PassTime(0.75s);
    EXPECT_FALSE(source->IsPlaying());
    EXPECT_EQ(MeasureLoudness(0.1s).left, 0);

    // The next clip starts a tenth of a second before its end.
    source->SetClip(MakeTone(1s));
    source->SetTime(0.9f);
    source->Play();
    PassTime(0.2s);
    EXPECT_FALSE(source->IsPlaying());
}

TEST_F(AudioTest, LoopingClipPlaysUntilAnEmptyOneReplacesIt) {
    AudioSource* source = AddSource(MakeTone(0.1s));
    source->loop = true;
    source->Play();
    PassTime(0.5s);
    EXPECT_TRUE(source->IsPlaying());

    source->SetClip(MakeTone(0s));
    EXPECT_FALSE(source->IsPlaying());
    source->Play();
    EXPECT_FALSE(source->IsPlaying());
}

TEST_F(AudioTest, PlayingClipGoesOnWithSamplesThatAreWrittenToIt) {
    AudioSource* source = AddSource(MakeSilence());
    source->loop = true;
    source->Play();
    EXPECT_EQ(MeasureLoudness(0.1s).left, 0);

    source->Clip()->Write(/*frame=*/0, std::vector<float>(Rate, 0.5f));
    EXPECT_GT(MeasureLoudness(0.1s).left, 0.1f);
    EXPECT_NEAR(source->Time(), 0.2f, 0.05f);

    // The clip takes 1 second.
    source->loop = false;
    PassTime(1s);
    EXPECT_FALSE(source->IsPlaying());
}

TEST_F(AudioTest, StoppedSoundFadesOutInsteadOfClicking) {
    AudioSource* source = AddSource(MakeTone(2s));
    const auto playAndMeasureStep = [&](const std::function<void()>& interrupt) {
        source->Play();
        PassTime(0.1s);
        audio::BeginOutputRecording();
        PassTime(0.02s);  // until the middle of a wave, where silence would begin with a click
        interrupt();
        PassTime(0.2s);
        return LargestStep(*audio::EndOutputRecording());
    };
    const float stepOfTone = playAndMeasureStep([] {});
    EXPECT_GT(stepOfTone, 0);

    EXPECT_LT(playAndMeasureStep([&] { source->Stop(); }), stepOfTone * 1.1f);
    EXPECT_FALSE(source->IsPlaying());

    EXPECT_LT(playAndMeasureStep([&] { source->Owner().SetActive(false); }), stepOfTone * 1.1f);
    EXPECT_EQ(MeasureLoudness(0.1s).left, 0);
}

// --- Places

TEST_F(AudioTest, SourceIsLouderOnItsSideAndQuieterFarAway) {
    // 5 m to the right of the listener
    AudioSource* source = AddSource(MakeTone(1s), {5, 0, 0});
    source->Play();
    const auto [left, right] = MeasureLoudness(0.2s);
    EXPECT_GT(right, left * 1.5f);

    // 40 m to the left
    source->Transform().SetPosition({-40, 0, 0});
    PassTime(0.1s);
    const auto [farLeft, farRight] = MeasureLoudness(0.2s);
    EXPECT_GT(farLeft, farRight);
    EXPECT_LT(farLeft, right / 2);
}

TEST_F(AudioTest, SourceAtTheSideIsHeardWithBothEars) {
    SceneObject* ears = SceneObject::Create("ears");
    ears->AddComponent<AudioListener>();
    AddSource(MakeTone(2s), {0, 0, 5})->Play();
    const float ahead = MeasureLoudness(0.2s).left;

    for (const float turn : {-60, -90, -120, 60, 90, 120}) {
        ears->Transform().SetEuler({0, turn, 0});
        PassTime(0.1s);
        const auto [left, right] = MeasureLoudness(0.1s);
        // If the listener turns to the left, the source is on the right.
        const float nearEar = turn < 0 ? right : left, farEar = turn < 0 ? left : right;
        EXPECT_GT(nearEar, farEar * 2) << turn;
        EXPECT_GT(farEar, ahead / 5) << turn;
    }
}

TEST_F(AudioTest, ListenerInsideALargeSourceHearsItWithBothEars) {
    // The middle of the source is 3 m to the right of the listener.
    AudioSource* source = AddSource(MakeTone(0.5s), {3, 0, 0});
    source->radius = 5;
    source->Play();
    const auto [left, right] = MeasureLoudness(0.2s);
    EXPECT_GT(left, right / 2);
    EXPECT_GT(right, left / 2);
}

// --- Filters

TEST_F(AudioTest, FilterAppliesToTheSoundOfItsObjectUntilItIsRemoved) {
    /// Replaces the sound by silence.
    struct Mute : Component, SoundFilter {
        void OnJoin() override { Join(*this); }
        void OnLeave() override { Leave(); }
        void OnSound(std::span<float> samples, int) override { std::ranges::fill(samples, 0); }
    };
    AudioSource *near = AddSource(MakeTone(2s)), *far = AddSource(MakeTone(2s), {0, 0, 9});
    SceneObject* ears = SceneObject::Create("ears");
    ears->AddComponent<AudioListener>();
    near->Play();
    far->Play();
    const float both = MeasureLoudness(0.1s).left;

    const auto muteNear = near->Owner().AddComponent<Mute>();
    PassTime(0.1s);
    const float farAlone = MeasureLoudness(0.1s).left;
    EXPECT_GT(farAlone, 0.001f);
    EXPECT_LT(farAlone, both / 2);

    // A filter of the listener applies to all sound.
    const auto muteAll = ears->AddComponent<Mute>();
    PassTime(0.02s);
    EXPECT_EQ(MeasureLoudness(0.1s).left, 0);

    muteAll->Remove();
    muteNear->Remove();
    PassTime(0.4s);  // longer than the muted sound that was read ahead
    EXPECT_NEAR(MeasureLoudness(0.1s).left, both, both / 4);
}

// --- Output

/// Before each test, the client starts to write all sound to a file, too.
class OutputFileTest : public AudioTest {
protected:
    OutputFileTest() : AudioTest(OutputFile()) {}
    static std::string OutputFile() { return testing::TempDir() + "ostrel-heard.wav"; }
};

TEST_F(OutputFileTest, OutputFileContainsAllThatIsHeard) {
    AddSource(MakeTone(0.5s), {5, 0, 0})->Play();
    audio::BeginOutputRecording();
    PassTime(1s);
    const Asset<AudioClip> heard = audio::EndOutputRecording();
    audio::Stop();

    EXPECT_NEAR(heard->Length(), 1, 0.03);
    EXPECT_TRUE(files::Read(OutputFile()) == heard->ToWav());
    files::Remove(OutputFile());
}

TEST_F(SceneTest, SoundCardThatAppearsLaterIsUsed) {
    // With this driver of SDL, the sound card is a file. As long as its folder is missing, there is no card.
    const std::string folder = testing::TempDir() + "ostrel-speakers", card = folder + "/card";
    files::Remove(folder);
    setenv("SDL_AUDIODRIVER", "disk", 1);
    setenv("SDL_DISKAUDIOFILE", card.c_str(), 1);
    Lines logged;
    const Logger::Sink sink =
        Logger::Shared().SetSink([&](Severity, std::string_view line) { logged.emplace_back(line); });

    // The client tries to open a card every 3 seconds. It logs only the first failure.
    audio::Start(app);
    for (int i = 0; i < 100; ++i) app.RunFrame(/*seconds=*/0.1);
    EXPECT_EQ(logged.size(), 1u);

    // Now there is a card. It fetches sound on a thread of its own.
    files::CreateFolder(folder);
    for (int i = 0; i < 40; ++i) app.RunFrame(/*seconds=*/0.1);
    for (int i = 0; i < 5000 && files::Size(card) == 0; ++i)
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    audio::Stop();
    Logger::Shared().SetSink(sink);
    EXPECT_GT(files::Size(card), 0u);
    files::Remove(folder);
}

// --- Streams

/// A stream whose samples and state are set by the test.
struct FakeStream : SoundStream {
    std::vector<float> samples;
    size_t read = 0;
    bool ended = false, paused = false;
    uint32_t flushCount = 0;
    float volume = 1, yaw = 0;
    /// How many seconds of sound the mixer has read but not played yet.
    double secondsAhead = 0;

    /// Adds samples of these values.
    void AddSound(Duration length, float left, float right) {
        for (auto i = static_cast<size_t>(length.count() * Rate()); i > 0; --i)
            samples.insert(samples.end(), {left, right});
    }
    /// Drops all sound that hasn't been heard yet.
    void Flush() {
        samples.clear();
        read = 0;
        ++flushCount;
    }
    int Channels() const override { return 2; }
    int Rate() const override { return 48000; }
    size_t Read(std::span<float> out) override {
        const size_t count = std::min(out.size(), samples.size() - read);
        std::copy_n(samples.begin() + static_cast<ptrdiff_t>(read), count, out.begin());
        read += count;
        return count / 2;
    }
    bool Ended() const override { return ended && read == samples.size(); }
    void OnReadAhead(double seconds) override { secondsAhead = seconds; }
    float Volume() const override { return volume; }
    float Yaw() const override { return yaw; }
    bool Paused() const override { return paused; }
    uint32_t FlushCount() const override { return flushCount; }
};

/// Before each test, a source without a position plays a stream. The stream has one second of sound, in the
/// left ear only, with the value 0.5. 0.24 seconds of it have been heard.
class SoundStreamTest : public AudioTest {
protected:
    SoundStreamTest() {
        source->spatial = false;
        source->PlayStream(stream);
        PassTime(0.1s);  // nothing has arrived yet
        stream->AddSound(1s, /*left=*/0.5f, /*right=*/0);
        PassTime(0.24s);
    }

    const std::shared_ptr<FakeStream> stream = std::make_shared<FakeStream>();
    AudioSource* source = AddSource(nullptr);
};

TEST_F(AudioTest, StreamReplacesTheClipAndIsHeardWhenItsSoundArrives) {
    AudioSource* source = AddSource(MakeTone(1s));
    source->spatial = false;
    source->Play();

    const auto stream = std::make_shared<FakeStream>();
    source->PlayStream(stream);
    EXPECT_EQ(MeasureLoudness(0.1s).left, 0);
    EXPECT_TRUE(source->IsPlaying());

    stream->AddSound(1s, /*left=*/0.5f, /*right=*/0);
    PassTime(0.04s);
    EXPECT_NEAR(MeasureLoudness(0.1s).left, 0.5f, 0.02f);
    EXPECT_NEAR(MeasureLoudness(0.1s).right, 0, 1e-6f);
}

TEST_F(SoundStreamTest, StreamIsReadOnlyALittleAhead) {
    stream->AddSound(5s, /*left=*/0.5f, /*right=*/0);
    PassTime(0.1s);
    EXPECT_GT(stream->secondsAhead, 0.1);
    EXPECT_LT(stream->secondsAhead, 0.35);
}

TEST_F(SoundStreamTest, PauseAndVolumeOfAStreamApplyAtOnce) {
    const double before = stream->secondsAhead;
    stream->paused = true;
    PassTime(0.04s);
    EXPECT_EQ(MeasureLoudness(0.5s).left, 0);
    // What was read ahead isn't lost. One more frame may have been heard.
    EXPECT_NEAR(stream->secondsAhead, before, 0.021);

    stream->paused = false;
    PassTime(0.04s);
    EXPECT_NEAR(MeasureLoudness(0.1s).left, 0.5f, 0.02f);

    stream->volume = 0.5f;
    PassTime(0.04s);
    EXPECT_NEAR(MeasureLoudness(0.1s).left, 0.25f, 0.02f);
}

TEST_F(SoundStreamTest, FlushedStreamGoesOnWithNewSoundAtOnce) {
    // Until now, its sound was on the left.
    stream->Flush();
    stream->AddSound(0.5s, /*left=*/0, /*right=*/0.5f);
    PassTime(0.04s);
    const auto [left, right] = MeasureLoudness(0.1s);
    EXPECT_NEAR(left, 0, 1e-6f);
    EXPECT_GT(right, 0.1f);
}

TEST_F(SoundStreamTest, SourceStopsPlayingWhenTheStreamHasEnded) {
    stream->ended = true;  // no more sound will arrive
    PassTime(1s);          // longer than the rest of the sound
    EXPECT_FALSE(source->IsPlaying());
}

TEST_F(AudioTest, StreamThatIsCutOffFadesOutInsteadOfClicking) {
    const auto stream = std::make_shared<FakeStream>();
    stream->AddSound(1s, /*left=*/0.5f, /*right=*/0.5f);
    audio::Play(stream);
    EXPECT_GT(MeasureLoudness(0.1s).left, 0.1f);

    audio::BeginOutputRecording();
    stream->Flush();
    stream->ended = true;
    PassTime(0.1s);
    const Asset<AudioClip> heard = audio::EndOutputRecording();

    // Without a fade, there would be a step from 0.5 to 0.
    EXPECT_LT(LargestStep(*heard), 0.05f);
    EXPECT_EQ(heard->Samples().back(), 0);
}

TEST_F(AudioTest, YawOfAStreamTurnsItToTheLeft) {
    const auto stream = std::make_shared<FakeStream>();
    stream->AddSound(10s, /*left=*/0.5f, /*right=*/0.5f);
    audio::Play(stream);

    const std::pair<float, std::string> turns[] = {{0, "both"}, {90, "left"}, {270, "right"}};
    for (const auto& [yaw, expected] : turns) {
        stream->yaw = yaw;
        PassTime(0.1s);
        const auto [left, right] = MeasureLoudness(0.1s);
        std::string louder = "both";
        if (right > left * 1.5f) louder = "right";
        if (left > right * 1.5f) louder = "left";
        EXPECT_EQ(louder, expected) << yaw;
    }
}

TEST_F(AudioTest, StreamHasNoGapInALongFrame) {
    const auto stream = std::make_shared<FakeStream>();
    stream->AddSound(10s, /*left=*/0.5f, /*right=*/0.5f);
    audio::Play(stream);
    PassTime(0.2s);

    audio::BeginOutputRecording();
    app.RunFrame(/*seconds=*/0.33);
    const Asset<AudioClip> heard = audio::EndOutputRecording();

    float quietest = 1;
    for (const float sample : heard->Samples()) quietest = std::min(quietest, std::abs(sample));
    EXPECT_GT(quietest, 0.01f);
}

TEST_F(AudioTest, InvalidSamplesDoNotSilenceLaterSounds) {
    // Change the header of a WAV file, so that its integers are read as floating-point numbers. Many of those
    // are huge or not numbers at all.
    constexpr size_t SampleFormat = 20, BitsPerSample = 34;  // offsets in the header
    std::string wav = MakeTone(0.1s)->ToWav();
    wav[SampleFormat] = 3;  // floating-point numbers
    wav[BitsPerSample] = 32;
    AddSource(AudioClip::FromWav(wav))->Play();
    PassTime(0.2s);

    // Samples of a stream should be between -1 and 1, too.
    const auto stream = std::make_shared<FakeStream>();
    stream->AddSound(0.1s, /*left=*/1e30f, /*right=*/1e30f);
    stream->ended = true;
    audio::Play(stream);
    PassTime(1s);

    AddSource(MakeTone(1s))->Play();
    EXPECT_GT(MeasureLoudness(0.5s).left, 0.1f);
}

// --- WAV files

/// Three frames of two channels
const std::vector<float> WavSamples = {0, 0.5f, -0.5f, 1, -1, 0.25f};

/// Returns a WAV file with WavSamples.
std::string MakeWav() {
    AudioClip clip("clip", /*frames=*/3, /*channels=*/2, /*rate=*/8000);
    clip.Write(/*frame=*/0, WavSamples);
    return clip.ToWav();
}

TEST(AudioClipTest, ClipIsReadBackFromItsWavFile) {
    const Asset<AudioClip> clip = AudioClip::FromWav(MakeWav());

    EXPECT_EQ(clip->Channels(), 2);
    EXPECT_EQ(clip->Frames(), 3u);
    const std::vector<float> samples(clip->Samples().begin(), clip->Samples().end());
    EXPECT_THAT(samples, testing::Pointwise(testing::FloatNear(1e-3f), WavSamples));
}

TEST(AudioClipTest, IncompleteWavHeaderCausesNoOtherErrorThanInvalidArgument) {
    constexpr size_t HeaderSize = 44;
    const std::string bytes = MakeWav();
    for (size_t size = 0; size < HeaderSize; ++size) {
        try {
            AudioClip::FromWav(bytes.substr(0, size));
        } catch (const InvalidArgumentError&) {
            // Any other exception fails the test.
        }
    }
    EXPECT_THROW(AudioClip::FromWav("RIFF"), InvalidArgumentError);
}

TEST(AudioClipTest, WavFileWithAFormatThatCannotBePlayedIsRefused) {
    constexpr size_t Channels = 22, Rate = 24, BitsPerSample = 34;  // offsets in the header
    const struct {
        const char* name;
        size_t place;
        std::string value;
    } cases[] = {
        {"no channels", Channels, {"\0\0", 2}},
        {"9 channels", Channels, "\x09"},
        {"a rate of 0", Rate, {"\0\0\0\0", 4}},
        {"a rate of 2^31, which would become negative", Rate, {"\0\0\0\x80", 4}},
        {"12 bits per sample", BitsPerSample, "\x0c"},
    };
    for (const auto& each : cases) {
        std::string damaged = MakeWav();
        damaged.replace(each.place, each.value.size(), each.value);
        EXPECT_THROW(AudioClip::FromWav(damaged), InvalidArgumentError) << each.name;
    }
}

// --- Microphones

/// A microphone that records the value 0.5 all the time, with 16000 samples per second.
struct FakeMicrophone : MicrophoneDevice {
    bool connected = true, refuses = false;
    /// How often Begin() has succeeded without a call of End() since.
    int openCount = 0;
    std::string Name() const override { return "fake"; }
    int HighestRate() const override { return 16000; }
    bool Begin(int) override { return !refuses && ++openCount; }
    void End() override { --openCount; }
    bool IsConnected() const override { return connected; }
    void Read(double seconds, std::vector<float>& samples) override {
        samples.insert(samples.end(), static_cast<size_t>(seconds * 16000 + 0.5), 0.5f);
    }
};

/// Before each test, the fake microphone is the only one, and nothing records from it.
class MicrophoneTest : public testing::Test {
protected:
    MicrophoneTest() { Microphone::SetDevices({device}); }
    ~MicrophoneTest() override { Microphone::SetDevices({}); }

    /// Starts to record 8000 samples per second from the first microphone. Starts over after each second.
    static std::shared_ptr<Recording> Record() {
        return Microphone::Open(/*name=*/"", /*loop=*/true, /*seconds=*/1, /*rate=*/8000);
    }

    const std::shared_ptr<FakeMicrophone> device = std::make_shared<FakeMicrophone>();
};

TEST_F(MicrophoneTest, MicrophoneThatRefusedToOpenCanBeOpenedLater) {
    device->refuses = true;
    EXPECT_EQ(Record(), nullptr);

    device->refuses = false;
    const auto recording = Record();
    EXPECT_NE(recording, nullptr);
    EXPECT_EQ(device->openCount, 1);
}

TEST_F(MicrophoneTest, TwoRecordingsOfOneMicrophoneHaveTheirOwnRateAndEnd) {
    const auto looping = Record(),
               whole = Microphone::Open(device->Name(), /*loop=*/false, /*seconds=*/1, /*rate=*/16000);
    for (int i = 0; i < 12; ++i) Microphone::Update(/*seconds=*/0.1);
    EXPECT_EQ(device->openCount, 1);

    // The first recording has 8000 samples per second, and has started over after 1 second.
    EXPECT_NEAR(static_cast<double>(looping->Position()), 0.2 * 8000, 2);
    // The second one has stopped, because it's full.
    EXPECT_FALSE(whole->Running());
    EXPECT_EQ(whole->Position(), 16000u);
    EXPECT_EQ(whole->Clip()->Samples()[15999], 0.5f);  // the microphone delivers this value all the time
}

TEST_F(MicrophoneTest, RecordingEndsWhenTheMicrophoneIsUnplugged) {
    const auto recording = Record();
    Microphone::Update(/*seconds=*/0.1);
    device->connected = false;
    Microphone::Update(/*seconds=*/0.1);
    EXPECT_FALSE(recording->Running());
    EXPECT_EQ(device->openCount, 0);
    EXPECT_TRUE(Microphone::Devices().empty());
}

}  // namespace engine::test
