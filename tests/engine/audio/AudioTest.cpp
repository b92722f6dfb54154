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
        Settings::Get() = {};
    }
    /// Returns a clip with a constant tone of 440 Hz.
    static Asset<AudioClip> MakeTone(double seconds, int rate = 48000) {
        const auto frames = static_cast<size_t>(seconds * rate);
        std::vector<float> samples(frames);
        for (size_t i = 0; i < frames; ++i)
            samples[i] = std::sin(static_cast<float>(i) * 440 * 6.2832f / static_cast<float>(rate));
        Asset<AudioClip> clip = Asset<AudioClip>::Make("Tone", frames, 1, rate);
        clip->Write(0, samples);
        return clip;
    }
    /// Creates an object with a source that doesn't play yet.
    static AudioSource* AddSource(Vector3 position, Asset<AudioClip> clip) {
        SceneObject* object = SceneObject::Create("source");
        object->Transform().SetPosition(position);
        const auto source = object->AddComponent<AudioSource>();
        source->SetClip(std::move(clip));
        return source;
    }
    /// Lets this many seconds pass, and returns how loud the sound was meanwhile.
    Loudness MeasureLoudness(double seconds) {
        audio::BeginOutputRecording();
        for (double t = 0; t < seconds; t += 0.02) app.RunFrame(0.02);
        const Asset<AudioClip> heard = audio::EndOutputRecording();
        float sums[2] = {};
        for (size_t i = 0; i < heard->Samples().size(); ++i)
            sums[i % 2] += heard->Samples()[i] * heard->Samples()[i];
        return {std::sqrt(sums[0] / static_cast<float>(heard->Frames())),
                std::sqrt(sums[1] / static_cast<float>(heard->Frames()))};
    }
    void PassTime(double seconds) { MeasureLoudness(seconds); }
};

// --- Clips

TEST_F(AudioTest, NewClipIsPlayedEvenIfItHasTheAddressOfADeletedOne) {
    AudioSource* source = AddSource({0, 0, 1}, MakeTone(0.5));
    source->Play();
    PassTime(0.1);
    source->SetClip(nullptr);
    PassTime(0.1);

    // The silent clip usually gets the memory of the tone. The tone must not be heard again.
    const Asset<AudioClip> silence = Asset<AudioClip>::Make("Quiet", 48000, 1, 48000);
    silence->Write(0, std::vector<float>(48000));
    source->SetClip(silence);
    source->Play();
    EXPECT_LT(MeasureLoudness(0.2).left, 0.001f);
}

TEST_F(AudioTest, SoundWithInvalidSamplesDoesNotSilenceOtherSounds) {
    /// Delivers samples that are far too loud, once.
    struct TooLoud : SoundStream {
        int Channels() const override { return 1; }
        int Rate() const override { return 48000; }
        bool Ended() const override { return read; }
        size_t Read(std::span<float> samples) override {
            std::ranges::fill(samples, 1e30f);
            return std::exchange(read, true) ? 0 : samples.size();
        }
        bool read = false;
    };

    // Mark the file's integer samples as floating-point numbers. Read as such, they can have any value.
    constexpr size_t FormatPlace = 20, BitsPlace = 34;
    constexpr char FloatSamples = 3;
    std::string wav = MakeTone(0.1)->ToWav();
    wav[FormatPlace] = FloatSamples;
    wav[BitsPlace] = 32;
    AddSource({0, 0, 1}, AudioClip::FromWav(wav))->Play();
    PassTime(0.2);
    audio::Play(std::make_shared<TooLoud>());
    PassTime(1);

    AddSource({0, 0, 1}, MakeTone(1))->Play();
    EXPECT_GT(MeasureLoudness(0.5).left, 0.1f);
}

TEST_F(AudioTest, ListenerVolumeAppliesUnlessTheSourceIgnoresIt) {
    AudioSource* source = AddSource({}, MakeTone(0.1));
    source->spatial = false;
    source->loop = true;
    source->Play();
    const float loud = MeasureLoudness(0.5).left;

    AudioListener::SetVolume(0.25f);
    EXPECT_NEAR(MeasureLoudness(0.5).left, loud / 4, loud / 20);
    source->ignoresListenerVolume = true;
    EXPECT_NEAR(MeasureLoudness(0.5).left, loud, loud / 20);
    AudioListener::SetVolume(1);
}

TEST_F(AudioTest, LoopingClipPlaysUntilAnotherOneReplacesIt) {
    AudioSource* source = AddSource({}, MakeTone(0.1));
    source->loop = true;
    source->Play();
    PassTime(0.5);
    EXPECT_TRUE(source->IsPlaying());

    // An empty clip ends at once, although it loops.
    source->SetClip(MakeTone(0));
    EXPECT_FALSE(source->IsPlaying());
    source->Play();
    EXPECT_FALSE(source->IsPlaying());

    // A clip that starts near its end soon ends.
    source->SetClip(MakeTone(1));
    source->SetTime(0.9f);
    source->loop = false;
    source->Play();
    PassTime(0.2);
    EXPECT_FALSE(source->IsPlaying());
}

TEST_F(AudioTest, ClipCanBeWrittenWhileItPlays) {
    // A silent clip of one second
    AudioSource* source = AddSource({}, Asset<AudioClip>::Make("Late", 48000, 1, 48000));
    source->loop = true;
    source->Play();
    EXPECT_EQ(MeasureLoudness(0.1).left, 0);

    // The new samples are heard, and the clip goes on from where it was: 0.1 + 0.04 + 0.1 seconds.
    source->Clip()->Write(0, std::vector<float>(48000, 0.5f));
    PassTime(0.04);
    EXPECT_GT(MeasureLoudness(0.1).left, 0.1f);
    EXPECT_NEAR(source->Time(), 0.24f, 0.05f);

    // Without the loop, it still ends after its length.
    source->loop = false;
    PassTime(1);
    EXPECT_FALSE(source->IsPlaying());
}

TEST_F(AudioTest, StoppedSoundFadesOutInsteadOfClicking) {
    AudioSource* source = AddSource({0, 0, 1}, MakeTone(2));
    // Plays the tone, calls `cut` in the middle, and returns the largest difference between two samples that
    // follow each other. A click would be a large one.
    const auto measureLargestStep = [&](const std::function<void()>& cut) {
        source->Play();
        audio::BeginOutputRecording();
        for (int i = 0; i < 20; ++i) {
            if (i == 10) cut();
            // The length of a frame isn't a multiple of the wave's length, so each frame ends at another
            // position in the wave.
            app.RunFrame(0.0203);
        }
        const Asset<AudioClip> heard = audio::EndOutputRecording();
        float largest = 0;
        // Skip the beginning, where the sound starts without a fade.
        for (size_t i = heard->Samples().size() / 4; i + 2 < heard->Samples().size(); ++i)
            largest = std::max(largest, std::abs(heard->Samples()[i + 2] - heard->Samples()[i]));
        return largest;
    };
    const float usual = measureLargestStep([] {});
    EXPECT_GT(usual, 0);

    EXPECT_LT(measureLargestStep([&] { source->Stop(); }), usual * 1.1f);
    EXPECT_FALSE(source->IsPlaying());

    EXPECT_LT(measureLargestStep([&] { source->Owner().SetActive(false); }), usual * 1.1f);
    EXPECT_EQ(MeasureLoudness(0.1).left, 0);
}

// --- Places

TEST_F(AudioTest, SourceIsLouderOnItsSideAndQuieterFarAway) {
    AudioSource* source = AddSource({5, 0, 0}, MakeTone(0.5));
    source->Play();
    const auto [left, right] = MeasureLoudness(0.2);
    EXPECT_GT(right, left * 1.5f);

    source->Transform().SetPosition({-40, 0, 0});
    app.RunFrame(0.05);
    const auto [farLeft, farRight] = MeasureLoudness(0.2);
    EXPECT_GT(farLeft, farRight);
    EXPECT_LT(farLeft, right / 2);
}

TEST_F(AudioTest, ClipEndsAfterItsLengthEvenWithoutASoundCard) {
    AudioSource* source = AddSource({5, 0, 0}, MakeTone(0.5));
    source->Play();
    EXPECT_TRUE(source->IsPlaying());
    PassTime(0.75);
    EXPECT_FALSE(source->IsPlaying());
    EXPECT_EQ(MeasureLoudness(0.1).left, 0);
}

TEST_F(AudioTest, SourceAtTheSideIsHeardWithBothEars) {
    SceneObject* ears = SceneObject::Create("ears");
    ears->AddComponent<AudioListener>();
    AudioSource* source = AddSource({0, 0, 5}, MakeTone(2));
    source->Play();
    const float ahead = MeasureLoudness(0.2).left;

    for (const float turn : {-60, -90, -120, 60, 90, 120}) {
        ears->Transform().SetEuler({0, turn, 0});
        PassTime(0.1);
        const auto [left, right] = MeasureLoudness(0.1);
        // If the listener turns to the left, the source is on the right.
        const auto [near, far] = turn < 0 ? std::pair(right, left) : std::pair(left, right);
        EXPECT_GT(near, far * 2) << turn;
        EXPECT_GT(far, ahead / 5) << turn;
    }
}

TEST_F(AudioTest, LargeSourceIsHeardWithBothEarsUpClose) {
    // The listener is inside the source: its middle is 3 m to the right, and its radius is 5 m.
    AudioSource* source = AddSource({3, 0, 0}, MakeTone(0.5));
    source->radius = 5;
    source->Play();
    const auto [left, right] = MeasureLoudness(0.2);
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
    AudioSource *near = AddSource({0, 0, 1}, MakeTone(2)), *far = AddSource({0, 0, 9}, MakeTone(2));
    SceneObject* ears = SceneObject::Create("ears");
    ears->AddComponent<AudioListener>();
    near->Play();
    far->Play();
    const float unfiltered = MeasureLoudness(0.1).left;

    // A filter of the near source leaves the far one alone.
    const auto muteNear = near->Owner().AddComponent<Mute>();
    PassTime(0.1);
    const float rest = MeasureLoudness(0.1).left;
    EXPECT_GT(rest, 0.001f);
    EXPECT_LT(rest, unfiltered / 2);

    // A filter of the listener applies to all sound.
    const auto muteAll = ears->AddComponent<Mute>();
    PassTime(0.02);
    EXPECT_EQ(MeasureLoudness(0.1).left, 0);

    muteAll->Remove();
    muteNear->Remove();
    PassTime(0.4);  // skips the sound that was buffered while the filters were still there
    EXPECT_NEAR(MeasureLoudness(0.1).left, unfiltered, unfiltered / 4);
}

// --- Output

/// Before each test, all sound is also written to the file that Settings::heard names.
class OutputFileTest : public AudioTest {
protected:
    OutputFileTest() : AudioTest(testing::TempDir() + "ostrel-heard.wav") {}
};

TEST_F(OutputFileTest, OutputFileContainsAllSoundUntilTheEnd) {
    const std::string file = Settings::Get().heard;
    // Half a second of sound on the right, then half a second of silence
    AudioSource* source = AddSource({5, 0, 0}, MakeTone(0.5));
    source->Play();
    const float right = MeasureLoudness(0.25).right;
    PassTime(0.75);
    audio::Stop();

    const Asset<AudioClip> written = AudioClip::FromWav(files::Read(file));
    files::Remove(file);
    EXPECT_NEAR(written->Length(), 1, 0.03);

    // The right channel of the first half is as loud in the file as it was heard.
    const size_t half = written->Frames() / 2;
    float sum = 0;
    for (size_t frame = 0; frame < half; ++frame) {
        const float sample = written->Samples()[frame * 2 + 1];
        sum += sample * sample;
    }
    EXPECT_NEAR(std::sqrt(sum / static_cast<float>(half)), right, 0.01f);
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

    // In 10 seconds there are several attempts to open a card, one every 3 seconds. Only the first is logged.
    audio::Start(app);
    for (int i = 0; i < 100; ++i) app.RunFrame(0.1);
    EXPECT_EQ(logged.size(), 1u);

    // The next attempt, within 4 seconds, succeeds. The card then fetches sound on a thread of its own.
    files::CreateFolder(folder);
    for (int i = 0; i < 40; ++i) app.RunFrame(0.1);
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
    /// How many seconds the mixer has read but not played yet.
    double ahead = 0;

    void Add(double seconds, float left, float right) {
        for (auto i = static_cast<size_t>(seconds * Rate()); i > 0; --i)
            samples.insert(samples.end(), {left, right});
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
    void OnReadAhead(double seconds) override { ahead = seconds; }
    float Volume() const override { return volume; }
    float Yaw() const override { return yaw; }
    bool Paused() const override { return paused; }
    uint32_t FlushCount() const override { return flushCount; }
};

/// Before each test, a source without a position plays a stream. It has one second of sound, in the left ear
/// only, of which 0.24 seconds have been heard.
class SoundStreamTest : public AudioTest {
protected:
    SoundStreamTest() {
        source->spatial = false;
        source->PlayStream(stream);
        PassTime(0.1);  // nothing has arrived yet
        stream->Add(1, 0.5f, 0);
        PassTime(0.24);
    }

    const std::shared_ptr<FakeStream> stream = std::make_shared<FakeStream>();
    AudioSource* source = AddSource({}, nullptr);
};

TEST_F(AudioTest, StreamReplacesTheClipAndIsHeardWhenItsSoundArrives) {
    const auto stream = std::make_shared<FakeStream>();
    AudioSource* source = AddSource({}, MakeTone(1));
    source->spatial = false;
    source->Play();

    // The clip has ended, and the stream has no sound yet.
    source->PlayStream(stream);
    EXPECT_EQ(MeasureLoudness(0.1).left, 0);
    EXPECT_TRUE(source->IsPlaying());

    stream->Add(1, 0.5f, 0);
    PassTime(0.04);
    EXPECT_NEAR(MeasureLoudness(0.1).left, 0.5f, 0.02f);
    EXPECT_NEAR(MeasureLoudness(0.1).right, 0, 1e-6f);
}

TEST_F(SoundStreamTest, StreamIsReadOnlyALittleAhead) {
    EXPECT_GT(stream->ahead, 0.1);
    EXPECT_LT(stream->ahead, 0.35);
}

TEST_F(SoundStreamTest, PausedStreamIsSilentAndKeepsWhatWasReadAhead) {
    const double ahead = stream->ahead;
    stream->paused = true;
    PassTime(0.04);
    EXPECT_EQ(MeasureLoudness(0.5).left, 0);
    EXPECT_NEAR(stream->ahead, ahead, 0.021);  // the length of a frame

    stream->paused = false;
    PassTime(0.04);
    EXPECT_NEAR(MeasureLoudness(0.1).left, 0.5f, 0.02f);
}

TEST_F(SoundStreamTest, VolumeAlsoAppliesToWhatWasReadAhead) {
    stream->volume = 0.5f;
    PassTime(0.04);
    EXPECT_NEAR(MeasureLoudness(0.1).left, 0.25f, 0.02f);
}

TEST_F(SoundStreamTest, FlushDropsWhatWasReadAhead) {
    // As after a seek: the old sound was on the left, the new one is on the right.
    stream->samples.clear();
    stream->read = 0;
    ++stream->flushCount;
    stream->Add(0.5, 0, 0.5f);
    PassTime(0.04);
    EXPECT_NEAR(MeasureLoudness(0.1).left, 0, 1e-6f);
}

TEST_F(SoundStreamTest, SourceStopsPlayingWhenTheStreamHasEnded) {
    stream->ended = true;
    PassTime(1);  // 0.76 seconds were left
    EXPECT_FALSE(source->IsPlaying());
}

TEST_F(AudioTest, StreamThatIsCutOffFadesOutInsteadOfClicking) {
    const auto stream = std::make_shared<FakeStream>();
    stream->Add(1, 0.5f, 0.5f);
    audio::Play(stream);
    EXPECT_GT(MeasureLoudness(0.1).left, 0.1f);

    // A stream that was flushed and has ended was stopped early.
    audio::BeginOutputRecording();
    stream->ended = true;
    stream->read = stream->samples.size();
    ++stream->flushCount;
    for (int i = 0; i < 5; ++i) app.RunFrame(0.02);
    const Asset<AudioClip> heard = audio::EndOutputRecording();

    // Without a fade, there would be a step from 0.5 to 0 between two samples of a channel.
    float largestStep = 0;
    for (size_t i = 2; i < heard->Samples().size(); ++i)
        largestStep = std::max(largestStep, std::abs(heard->Samples()[i] - heard->Samples()[i - 2]));
    EXPECT_LT(largestStep, 0.05f);
    EXPECT_EQ(heard->Samples().back(), 0);
}

TEST_F(AudioTest, StreamWithoutAPositionTurnsAroundTheListener) {
    const auto stream = std::make_shared<FakeStream>();
    stream->Add(10, 0.5f, 0.5f);
    audio::Play(stream);

    // The stream is turned to the left by the angle.
    const std::pair<float, std::string> turns[] = {{0, "both"}, {90, "left"}, {270, "right"}};
    for (const auto& [yaw, expected] : turns) {
        stream->yaw = yaw;
        PassTime(0.1);
        const auto [left, right] = MeasureLoudness(0.1);
        std::string louder = "both";
        if (right > left * 1.5f) louder = "right";
        if (left > right * 1.5f) louder = "left";
        EXPECT_EQ(louder, expected) << yaw;
    }
}

TEST_F(AudioTest, StreamHasNoGapInALongFrame) {
    const auto stream = std::make_shared<FakeStream>();
    stream->Add(10, 0.5f, 0.5f);
    stream->yaw = 270;  // on the right
    audio::Play(stream);
    PassTime(0.2);

    audio::BeginOutputRecording();
    app.RunFrame(0.33);
    const Asset<AudioClip> heard = audio::EndOutputRecording();

    // Half of the samples belong to the left ear, which may hear nothing. With a gap, more would be silent.
    size_t silent = 0;
    for (const float sample : heard->Samples()) silent += std::abs(sample) < 1e-3f;
    EXPECT_LT(silent, heard->Samples().size() * 3 / 4);
    EXPECT_GT(std::abs(heard->Samples().back()), 0.01f);
}

// --- WAV files

/// Returns a WAV file with three frames of two channels.
std::string MakeWav() {
    AudioClip clip("c", 3, 2, 8000);
    clip.Write(0, std::vector<float>{0, 0.5f, -0.5f, 1, -1, 0.25f});
    return clip.ToWav();
}

TEST(AudioClipTest, ClipIsReadBackFromItsWavFile) {
    const Asset<AudioClip> clip = AudioClip::FromWav(MakeWav());
    EXPECT_EQ(clip->Channels(), 2);
    EXPECT_EQ(clip->Frames(), 3u);
    EXPECT_NEAR(clip->Samples()[2], -0.5f, 1e-3);
}

TEST(AudioClipTest, IncompleteWavHeaderCausesNoOtherErrorThanInvalidArgument) {
    constexpr size_t HeaderSize = 44;
    const std::string bytes = MakeWav();
    for (size_t size = 0; size < HeaderSize; ++size) {
        try {
            AudioClip::FromWav(bytes.substr(0, size));
        } catch (const InvalidArgumentError&) {
            // Any other exception would end the test.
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
    int running = 0;
    std::string Name() const override { return "fake"; }
    int HighestRate() const override { return 16000; }
    bool Begin(int) override { return !refuses && ++running; }
    void End() override { --running; }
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

    const std::shared_ptr<FakeMicrophone> device = std::make_shared<FakeMicrophone>();
};

TEST_F(MicrophoneTest, MicrophoneThatRefusedToOpenCanBeOpenedLater) {
    device->refuses = true;
    EXPECT_EQ(Microphone::Open("", /*loop=*/true, 1, 48000), nullptr);

    device->refuses = false;
    const auto recording = Microphone::Open("", /*loop=*/true, 1, 8000);
    EXPECT_NE(recording, nullptr);
    EXPECT_EQ(device->running, 1);
}

TEST_F(MicrophoneTest, TwoRecordingsOfOneMicrophoneHaveTheirOwnRateAndEnd) {
    // Both clips last 1 second. An empty name stands for the first microphone.
    const auto looping = Microphone::Open("", /*loop=*/true, 1, 8000),
               whole = Microphone::Open("fake", /*loop=*/false, 1, 16000);
    for (int i = 0; i < 12; ++i) Microphone::Update(0.1);
    EXPECT_EQ(device->running, 1);

    // After 1.2 seconds, the first clip has begun again, and is at 0.2 seconds.
    EXPECT_NEAR(static_cast<double>(looping->Position()), 1600, 2);
    // The second one has stopped, because it's full.
    EXPECT_FALSE(whole->Running());
    EXPECT_EQ(whole->Position(), 16000u);
    EXPECT_EQ(whole->Clip()->Samples()[15999], 0.5f);
}

TEST_F(MicrophoneTest, RecordingEndsWhenTheMicrophoneIsUnplugged) {
    const auto recording = Microphone::Open("", /*loop=*/true, 1, 8000);
    Microphone::Update(0.1);
    device->connected = false;
    Microphone::Update(0.1);
    EXPECT_FALSE(recording->Running());
    EXPECT_EQ(device->running, 0);
    EXPECT_TRUE(Microphone::Devices().empty());
}

}  // namespace engine::test
