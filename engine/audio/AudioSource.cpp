#include "engine/audio/AudioSource.h"

#include <cmath>

#include "engine/assets/AssetKinds.h"
#include "engine/audio/Microphone.h"
#include "engine/audio/Mixer.h"
#include "engine/base/Settings.h"
#include "engine/device/Files.h"
#include "engine/scene/Application.h"
#include "engine/scene/FieldValues.h"

namespace engine {

AudioSource::AudioSource() : m_voice(std::make_unique<Voice>()) {}
AudioSource::~AudioSource() = default;

void AudioSource::SetClip(Asset<AudioClip> value) {
    if (value == clip) return;
    FadeOut();
    clip = std::move(value);
}

void AudioSource::Play() {
    if (Mixer* mixer = Mixer::Get()) mixer->Play(*this);
}

void AudioSource::PlayStream(std::shared_ptr<SoundStream> stream) {
    if (Mixer* mixer = Mixer::Get()) mixer->Play(*this, std::move(stream));
}

void AudioSource::Stop() {
    ++m_stops;
    FadeOut();
}

/// Ends what is playing, without a click. The next Play() starts at the beginning.
void AudioSource::FadeOut() {
    m_voice->start = 0;
    if (Mixer* mixer = Mixer::Get()) mixer->FadeOut(*this);
}

bool AudioSource::IsPlaying() const {
    // A stream counts as playing until it ends or is stopped, even while it's paused.
    if (m_voice->stream) return true;
    if (!m_voice->source) return false;
    ALint state = 0;
    alGetSourcei(m_voice->source, AL_SOURCE_STATE, &state);
    return state == AL_PLAYING;
}

float AudioSource::Time() const {
    // `start`: position in seconds at which playing starts or has started.
    if (m_voice->stream) {
        const float heard = m_voice->start + static_cast<float>(m_voice->stream->HeardSeconds());
        if (!m_voice->clip) return heard;

        // The stream plays the clip. `heard` goes on increasing when the clip loops.
        return std::fmod(heard, static_cast<float>(m_voice->clip->Length()));
    }
    if (!IsPlaying()) return m_voice->start;
    float seconds = 0;
    alGetSourcef(m_voice->source, AL_SEC_OFFSET, &seconds);
    return seconds;
}

/// Continues the clip at this position, or starts there at the next Play(). Has no effect on the sound of a
/// stream from PlayStream().
void AudioSource::SetTime(float seconds) {
    m_voice->start = seconds;
    const bool isStream = m_voice->stream != nullptr;
    if (isStream && m_voice->clip) {
        // The stream of a clip can't change its position, so play the clip again from there.
        Play();
    } else if (!isStream && IsPlaying()) {
        alSourcef(m_voice->source, AL_SEC_OFFSET, seconds);
    }
}

void AudioSource::OnJoin() {
    if (!Mixer::Get()) return;
    Mixer::Get()->Add(*this);
    if (playOnEnable) Play();
}

void AudioSource::OnLeave() {
    if (Mixer::Get()) Mixer::Get()->Remove(*this);
}

// --- Listener

namespace {
float g_volume = 1;
}

float AudioListener::Volume() { return g_volume; }

void AudioListener::SetVolume(float volume) { g_volume = volume; }

void AudioListener::OnJoin() {
    if (Mixer::Get()) Mixer::Get()->listeners.emplace_back(this);
}

void AudioListener::OnLeave() {
    if (Mixer::Get()) std::erase(Mixer::Get()->listeners, Ref<AudioListener>(this));
}

// --- Filters

void SoundFilter::Join(Component& self) {
    if (Mixer::Get()) Mixer::Get()->Add(*this, self);
}

void SoundFilter::Leave() {
    if (Mixer::Get()) Mixer::Get()->Remove(*this);
}

namespace audio {

void Start(Application& application) {
    ComponentType::Register<AudioSource>();
    ComponentType::Register<AudioListener>();
    AssetKinds::Register<AudioClip>(
        "sound", [](std::string bytes, const std::string& key) { return AudioClip::FromWav(bytes, key); });
    Mixer::Start(application);
    // This setting names a WAV file that replaces the system's microphones.
    if (const std::string& file = Settings::Get().microphone; !file.empty()) {
        Microphone::SetDevices({MicrophoneFromClip(AudioClip::FromWav(files::Read(file), "File"))});
    }
    application.AddStep(FrameMoment::Devices,
                        [&application] { Microphone::Update(application.clock.UnscaledFrameTime()); });
}

void Stop() { Mixer::Stop(); }

void Play(std::shared_ptr<SoundStream> stream) {
    if (Mixer* mixer = Mixer::Get()) mixer->Play(std::move(stream));
}

void BeginOutputRecording() { Mixer::Get()->BeginRecording(); }

Asset<AudioClip> EndOutputRecording() {
    const std::vector<float> samples = Mixer::Get()->EndRecording();
    Asset<AudioClip> clip =
        Asset<AudioClip>::Make("Recording", samples.size() / Mixer::Channels, Mixer::Channels, Mixer::Rate);
    clip->Write(0, samples);
    return clip;
}

}  // namespace audio

}  // namespace engine
