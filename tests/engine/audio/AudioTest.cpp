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

class AudioTest : public SceneTest {
protected:
    explicit AudioTest(const std::string& heard = {}) {
        Settings::Get().headless = true;
        Settings::Get().heard = heard;
        audio::Start(app);
    }
    ~AudioTest() override {
        audio::Stop();
        Settings::Get() = {};
    }
    static Asset<AudioClip> Tone(double seconds, int rate = 48000) {
        const auto frames = static_cast<size_t>(seconds * rate);
        std::vector<float> samples(frames);
        for (size_t i = 0; i < frames; ++i)
            samples[i] = std::sin(static_cast<float>(i) * 440 * 6.2832f / static_cast<float>(rate));
        Asset<AudioClip> clip = Asset<AudioClip>::Make("Tone", frames, 1, rate);
        clip->Write(0, samples);
        return clip;
    }
    static AudioSource* Source(Vector3 position, Asset<AudioClip> clip) {
        SceneObject* object = SceneObject::Create("source");
        object->Transform().SetPosition(position);
        const auto source = object->AddComponent<AudioSource>();
        source->SetClip(std::move(clip));
        return source;
    }
    /// Lets this many seconds pass, and returns how loud the left and the right channel were.
    std::pair<float, float> Hear(double seconds) {
        audio::BeginOutputRecording();
        for (double t = 0; t < seconds; t += 0.02) app.RunFrame(0.02);
        const Asset<AudioClip> heard = audio::EndOutputRecording();
        float sums[2] = {};
        for (size_t i = 0; i < heard->Samples().size(); ++i)
            sums[i % 2] += heard->Samples()[i] * heard->Samples()[i];
        return {std::sqrt(sums[0] / static_cast<float>(heard->Frames())),
                std::sqrt(sums[1] / static_cast<float>(heard->Frames()))};
    }
};

TEST_F(AudioTest, AClipThatTakesAnothersAddressIsHeard) {
    AudioSource* source = Source({0, 0, 1}, Tone(0.5));
    source->Play();
    Hear(0.1);
    source->SetClip(nullptr);
    Hear(0.1);
    const Asset<AudioClip> quiet = Asset<AudioClip>::Make("Quiet", 48000, 1, 48000);
    quiet->Write(0, std::vector<float>(48000));
    source->SetClip(quiet);
    source->Play();
    EXPECT_LT(Hear(0.2).first, 0.001f);
}

TEST_F(AudioTest, SamplesThatAreNoNumbersSilenceNothingElse) {
    struct Endless : SoundStream {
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
    std::string wav = Tone(0.1)->ToWav();
    wav[20] = 3;
    wav[34] = 32;
    Source({0, 0, 1}, AudioClip::FromWav(wav))->Play();
    Hear(0.2);
    audio::Play(std::make_shared<Endless>());
    Hear(1);
    Source({0, 0, 1}, Tone(1))->Play();
    EXPECT_GT(Hear(0.5).first, 0.1f);
}

TEST_F(AudioTest, AFilterWorksOverTheSoundOfItsObject) {
    struct Mute : Component, SoundFilter {
        void OnJoin() override { Join(*this); }
        void OnLeave() override { Leave(); }
        void OnSound(std::span<float> samples, int) override { std::ranges::fill(samples, 0); }
    };
    AudioSource *near = Source({0, 0, 1}, Tone(2)), *far = Source({0, 0, 9}, Tone(2));
    SceneObject* ears = SceneObject::Create("ears");
    ears->AddComponent<AudioListener>();
    near->Play();
    far->Play();
    const float both = Hear(0.1).first;
    const auto mute = near->Owner().AddComponent<Mute>();
    Hear(0.1);
    const float rest = Hear(0.1).first;
    EXPECT_GT(rest, 0.001f);
    EXPECT_LT(rest, both / 2);
    ears->AddComponent<Mute>();
    Hear(0.02);
    EXPECT_EQ(Hear(0.1).first, 0);
    ears->GetComponent<Mute>()->Remove();
    mute->Remove();
    // Skip the sound that was buffered while the filters were still there.
    Hear(0.4);
    EXPECT_NEAR(Hear(0.1).first, both, both / 4);
}

TEST_F(AudioTest, ASourceSoundsFromItsPlaceAndEndsInTime) {
    AudioSource* source = Source({5, 0, 0}, Tone(0.5));
    source->Play();
    EXPECT_TRUE(source->IsPlaying());
    const auto [left, right] = Hear(0.2);
    EXPECT_GT(right, left * 1.5f);
    source->Transform().SetPosition({-40, 0, 0});
    app.RunFrame(0.05);
    const auto [farLeft, farRight] = Hear(0.2);
    EXPECT_GT(farLeft, farRight);
    EXPECT_LT(farLeft, right / 2);
    Hear(0.3);
    EXPECT_FALSE(source->IsPlaying()) << "also without a sound card";
    EXPECT_EQ(Hear(0.1).first, 0);
}

TEST_F(AudioTest, WhatIsCutOffDoesntClick) {
    AudioSource* source = Source({0, 0, 1}, Tone(2));
    const auto largestStep = [&](const std::function<void()>& cut) {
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
    const float usual = largestStep([] {});
    EXPECT_GT(usual, 0);
    EXPECT_LT(largestStep([&] { source->Stop(); }), usual * 1.1f);
    EXPECT_FALSE(source->IsPlaying());
    EXPECT_LT(largestStep([&] { source->Owner().SetActive(false); }), usual * 1.1f);
    EXPECT_EQ(Hear(0.1).first, 0);
}

TEST_F(AudioTest, BothEarsHearWhatIsAside) {
    SceneObject* ears = SceneObject::Create("ears");
    ears->AddComponent<AudioListener>();
    AudioSource* source = Source({0, 0, 5}, Tone(2));
    source->Play();
    const float ahead = Hear(0.2).first;
    for (const float turn : {-60, -90, -120, 60, 90, 120}) {
        ears->Transform().SetEuler({0, turn, 0});
        Hear(0.1);
        const auto [left, right] = Hear(0.1);
        const auto [near, far] = turn < 0 ? std::pair(right, left) : std::pair(left, right);
        EXPECT_GT(near, far * 2) << turn;
        EXPECT_GT(far, ahead / 5) << turn;
    }
}

TEST_F(AudioTest, AWideSourceIsHeardWithBothEarsUpClose) {
    AudioSource* source = Source({3, 0, 0}, Tone(0.5));
    source->radius = 5;
    source->Play();
    const auto [left, right] = Hear(0.2);
    EXPECT_GT(left, right / 2);
    EXPECT_GT(right, left / 2);
}

class HeardTest : public AudioTest {
protected:
    HeardTest() : AudioTest(testing::TempDir() + "ostrel-heard.wav") {}
};

TEST_F(HeardTest, AFileGetsAllThatIsHeard) {
    const std::string file = Settings::Get().heard;
    AudioSource* source = Source({5, 0, 0}, Tone(0.5));
    source->Play();
    const float right = Hear(0.25).second;
    Hear(0.75);
    audio::Stop();
    const Asset<AudioClip> heard = AudioClip::FromWav(files::Read(file));
    files::Remove(file);
    EXPECT_NEAR(heard->Length(), 1, 0.03);
    float sum = 0;
    for (size_t i = 1; i < heard->Samples().size() / 2; i += 2)
        sum += heard->Samples()[i] * heard->Samples()[i];
    EXPECT_NEAR(std::sqrt(sum * 2 / static_cast<float>(heard->Frames())), right, 0.01f);
}

/// Uses a file as the sound card. As long as the file can't be written, there is no sound card.
TEST_F(SceneTest, SpeakersThatComeLaterSound) {
    const std::string folder = testing::TempDir() + "ostrel-speakers", card = folder + "/card";
    files::Remove(folder);
    setenv("SDL_AUDIODRIVER", "disk", 1);
    setenv("SDL_DISKAUDIOFILE", card.c_str(), 1);
    Lines told;
    const Logger::Sink sink =
        Logger::Shared().SetSink([&](Severity, std::string_view line) { told.emplace_back(line); });
    audio::Start(app);
    for (int i = 0; i < 100; ++i) app.RunFrame(0.1);
    EXPECT_EQ(told.size(), 1u) << "not with each look";
    files::CreateFolder(folder);
    for (int i = 0; i < 40; ++i) app.RunFrame(0.1);
    for (int i = 0; i < 5000 && files::Size(card) == 0; ++i)
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    audio::Stop();
    Logger::Shared().SetSink(sink);
    EXPECT_GT(files::Size(card), 0u);
    files::Remove(folder);
}

TEST_F(AudioTest, VolumeLoopAndReplacement) {
    AudioSource* source = Source({}, Tone(0.1));
    source->spatial = false;
    source->loop = true;
    source->Play();
    const float loud = Hear(0.5).first;
    EXPECT_TRUE(source->IsPlaying());
    AudioListener::SetVolume(0.25f);
    EXPECT_NEAR(Hear(0.5).first, loud / 4, loud / 20);
    source->ignoresListenerVolume = true;
    EXPECT_NEAR(Hear(0.5).first, loud, loud / 20);
    AudioListener::SetVolume(1);
    source->SetClip(Tone(0));
    EXPECT_FALSE(source->IsPlaying()) << "a new clip ends the one that plays";
    source->Play();
    EXPECT_FALSE(source->IsPlaying()) << "an empty clip is legal";
    source->SetClip(Tone(1));
    source->SetTime(0.9f);
    source->loop = false;
    source->Play();
    Hear(0.2);
    EXPECT_FALSE(source->IsPlaying());
}

/// A stream whose samples and state are set by the test.
struct FakeStream : SoundStream {
    std::vector<float> samples;
    size_t read = 0;
    bool ended = false, holds = false;
    uint32_t jumps = 0;
    float volume = 1, yaw = 0;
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
    bool Paused() const override { return holds; }
    uint32_t FlushCount() const override { return jumps; }
};

TEST_F(AudioTest, AStreamIsHeardAsItComes) {
    const auto stream = std::make_shared<FakeStream>();
    AudioSource* source = Source({}, Tone(1));
    source->spatial = false;
    source->Play();
    source->PlayStream(stream);
    EXPECT_EQ(Hear(0.1).first, 0) << "the clip has ended, and nothing has come yet";
    EXPECT_TRUE(source->IsPlaying());
    stream->Add(1, 0.5f, 0);
    Hear(0.04);
    EXPECT_NEAR(Hear(0.1).first, 0.5f, 0.02f);
    EXPECT_NEAR(Hear(0.1).second, 0, 1e-6f);
    EXPECT_GT(stream->ahead, 0.1);
    EXPECT_LT(stream->ahead, 0.35) << "only a little is read ahead";

    const double ahead = stream->ahead;
    stream->holds = true;
    Hear(0.04);
    EXPECT_EQ(Hear(0.5).first, 0);
    EXPECT_NEAR(stream->ahead, ahead, 0.021) << "what was read waits";
    stream->holds = false;
    stream->volume = 0.5f;
    Hear(0.04);
    EXPECT_NEAR(Hear(0.1).first, 0.25f, 0.02f);
    stream->samples.clear();
    stream->read = 0;
    ++stream->jumps;
    stream->Add(0.5, 0, 0.5f);
    Hear(0.04);
    EXPECT_NEAR(Hear(0.1).first, 0, 1e-6f) << "of what came before the jump nothing is left";
    stream->ended = true;
    Hear(0.5);
    EXPECT_FALSE(source->IsPlaying());
}

TEST_F(AudioTest, AStreamWithoutAPlaceDoesntClickWhenItIsCutOff) {
    const auto stream = std::make_shared<FakeStream>();
    stream->Add(1, 0.5f, 0.5f);
    audio::Play(stream);
    EXPECT_GT(Hear(0.1).first, 0.1f);
    audio::BeginOutputRecording();
    stream->ended = true;
    stream->read = stream->samples.size();
    ++stream->jumps;
    for (int i = 0; i < 5; ++i) app.RunFrame(0.02);
    const Asset<AudioClip> heard = audio::EndOutputRecording();
    float largest = 0;
    for (size_t i = 2; i < heard->Samples().size(); ++i)
        largest = std::max(largest, std::abs(heard->Samples()[i] - heard->Samples()[i - 2]));
    EXPECT_LT(largest, 0.05f);
    EXPECT_EQ(heard->Samples().back(), 0);
}

TEST_F(AudioTest, AStreamWithoutAPlaceTurnsAroundTheListener) {
    const auto stream = std::make_shared<FakeStream>();
    stream->Add(10, 0.5f, 0.5f);
    audio::Play(stream);
    const std::pair<float, int> turns[] = {{0, 0}, {90, -1}, {270, 1}};
    for (const auto& [yaw, side] : turns) {
        stream->yaw = yaw;
        Hear(0.1);
        const auto [left, right] = Hear(0.1);
        EXPECT_EQ(right > left * 1.5f ? 1 : left > right * 1.5f ? -1 : 0, side) << yaw;
    }
    // The sound has no gap, even if a frame takes long.
    audio::BeginOutputRecording();
    app.RunFrame(0.33);
    const Asset<AudioClip> heard = audio::EndOutputRecording();
    size_t silent = 0;
    for (const float sample : heard->Samples()) silent += std::abs(sample) < 1e-3f;
    EXPECT_LT(silent, heard->Samples().size() * 3 / 4);
    EXPECT_GT(std::abs(heard->Samples().back()), 0.01f);
}

TEST_F(AudioTest, AClipMayBeWrittenWhileItPlays) {
    AudioSource* source = Source({}, Asset<AudioClip>::Make("Late", 48000, 1, 48000));
    source->loop = true;
    source->Play();
    EXPECT_EQ(Hear(0.1).first, 0);
    source->Clip()->Write(0, std::vector<float>(48000, 0.5f));
    Hear(0.04);
    EXPECT_GT(Hear(0.1).first, 0.1f);
    EXPECT_NEAR(source->Time(), 0.24f, 0.05f);
    source->loop = false;
    Hear(1);
    EXPECT_FALSE(source->IsPlaying());
}

TEST(AudioClipTest, WavFilesReadBackAndDamageIsRefused) {
    AudioClip clip("c", 3, 2, 8000);
    clip.Write(0, std::vector<float>{0, 0.5f, -0.5f, 1, -1, 0.25f});
    const std::string bytes = clip.ToWav();
    const Asset<AudioClip> again = AudioClip::FromWav(bytes);
    EXPECT_EQ(again->Channels(), 2);
    EXPECT_EQ(again->Frames(), 3u);
    EXPECT_NEAR(again->Samples()[2], -0.5f, 1e-3);
    for (size_t size = 0; size < 44; ++size) {
        try {
            AudioClip::FromWav(bytes.substr(0, size));
        } catch (const InvalidArgumentError&) {
        }
    }
    EXPECT_THROW(AudioClip::FromWav("RIFF"), InvalidArgumentError);
    // Each entry is an offset in the WAV header and a value that can't be played there: numbers of channels,
    // sample rates and bits per sample. A rate of 2^31 or more would become negative.
    const std::pair<size_t, std::string> damages[] = {
        {22, {"\0\0", 2}}, {22, "\x09"}, {24, {"\0\0\0\0", 4}}, {24, {"\0\0\0\x80", 4}}, {34, "\x0c"}};
    for (const auto& [place, value] : damages) {
        std::string damaged = bytes;
        damaged.replace(place, value.size(), value);
        EXPECT_THROW(AudioClip::FromWav(damaged), InvalidArgumentError) << place;
    }
}

struct FakeMicrophone : MicrophoneDevice {
    bool present = true, refuses = false;
    int begun = 0;
    std::string Name() const override { return "fake"; }
    int HighestRate() const override { return 16000; }
    bool Begin(int) override { return !refuses && ++begun; }
    void End() override { --begun; }
    bool IsConnected() const override { return present; }
    void Read(double seconds, std::vector<float>& samples) override {
        samples.insert(samples.end(), static_cast<size_t>(seconds * 16000 + 0.5), 0.5f);
    }
};

TEST(MicrophoneTest, OpeningsOfOneDeviceDontDisturbEachOther) {
    const auto device = std::make_shared<FakeMicrophone>();
    Microphone::SetDevices({device});
    device->refuses = true;
    EXPECT_EQ(Microphone::Open("", true, 1, 48000), nullptr);
    device->refuses = false;
    const auto looping = Microphone::Open("", true, 1, 8000),
               whole = Microphone::Open("fake", false, 1, 16000);
    for (int i = 0; i < 12; ++i) Microphone::Update(0.1);
    EXPECT_EQ(device->begun, 1);
    EXPECT_NEAR(static_cast<double>(looping->Position()), 1600, 2);
    EXPECT_FALSE(whole->Running()) << "a clip that doesn't loop stops when it is full";
    EXPECT_EQ(whole->Position(), 16000u);
    EXPECT_EQ(whole->Clip()->Samples()[15999], 0.5f);
    device->present = false;
    Microphone::Update(0.1);
    EXPECT_FALSE(looping->Running());
    EXPECT_EQ(device->begun, 0);
    EXPECT_TRUE(Microphone::Devices().empty());
    Microphone::SetDevices({});
}

}  // namespace engine::test
