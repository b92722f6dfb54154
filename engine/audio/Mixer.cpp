#include "engine/audio/Mixer.h"

#include <SDL2/SDL.h>
#include <alsa/asoundlib.h>

#include <algorithm>
#include <stdexcept>

#include "engine/base/Log.h"
#include "engine/base/Settings.h"
#include "engine/scene/Application.h"

namespace engine {

namespace {
std::unique_ptr<Mixer> g_mixer;

void SaysNothing(const char*, int, const char*, int, const char*, ...) {}

/// Of what can't be opened the sound libraries would tell the terminal at length. The log has it in one line.
void QuietLibraries() { setenv("ALSOFT_LOGLEVEL", "0", false); }

}  // namespace

Mixer* Mixer::Get() { return g_mixer.get(); }

void Mixer::Start(Application& application) {
    QuietLibraries();
    g_mixer = std::make_unique<Mixer>(application.clock);
    application.AddStep(FrameMoment::FrameEnd, [] {
        if (g_mixer) g_mixer->Step();
    });
}

void Mixer::Stop() { g_mixer = nullptr; }

Mixer::Mixer(const Clock& clock) : m_clock(clock) {
    const auto open = reinterpret_cast<LPALCLOOPBACKOPENDEVICESOFT>(
        alcGetProcAddress(nullptr, "alcLoopbackOpenDeviceSOFT"));
    m_render = reinterpret_cast<LPALCRENDERSAMPLESSOFT>(alcGetProcAddress(nullptr, "alcRenderSamplesSOFT"));
    m_device = open ? open(nullptr) : nullptr;
    const ALCint attributes[] = {ALC_FORMAT_CHANNELS_SOFT,
                                 ALC_STEREO_SOFT,
                                 ALC_FORMAT_TYPE_SOFT,
                                 ALC_FLOAT_SOFT,
                                 ALC_FREQUENCY,
                                 Rate,
                                 0};
    m_context = m_device ? alcCreateContext(m_device, attributes) : nullptr;
    if (!m_context || !m_render) throw std::runtime_error("The sound mixer can't be made");
    alcMakeContextCurrent(m_context);
    alDistanceModel(AL_INVERSE_DISTANCE_CLAMPED);
    if (!Settings::Get().heard.empty()) OpenFile();
    if (!Settings::Get().headless) OpenCard();
}

Mixer::~Mixer() {
    if (m_card) SDL_CloseAudioDevice(m_card);
    Keep();
    if (m_file.is_open() && !(m_file.seekp(0) << WavHead(Channels, Rate, m_fileFrames)).flush())
        LogError("What was heard can't be written to {0}", Settings::Get().heard);
    for (const Ref<AudioSource>& source : m_sources) {
        if (source) Silence(*source);
    }
    alcMakeContextCurrent(nullptr);
    alcDestroyContext(m_context);
    alcCloseDevice(m_device);
}

void Mixer::OpenCard() {
    SDL_AudioSpec wanted{};
    wanted.freq = Rate;
    wanted.format = AUDIO_F32SYS;
    wanted.channels = Channels;
    wanted.samples = 1024;
    wanted.userdata = this;
    wanted.callback = [](void* self, uint8_t* bytes, int size) {
        static_cast<Mixer*>(self)->Mix(reinterpret_cast<float*>(bytes),
                                       size / static_cast<int>(sizeof(float)) / Channels);
    };
    snd_lib_error_set_handler(SaysNothing);
    if (SDL_InitSubSystem(SDL_INIT_AUDIO) == 0) m_card = SDL_OpenAudioDevice(nullptr, 0, &wanted, nullptr, 0);
    if (m_card)
        SDL_PauseAudioDevice(m_card, 0);
    else
        LogInfo("There is no sound card: {0}", SDL_GetError());
}

void Mixer::Mix(float* samples, int frames) {
    m_render(m_device, samples, frames);
    if (!m_keeps) return;
    std::lock_guard lock(m_mutex);
    m_mixed.insert(m_mixed.end(), samples, samples + frames * Channels);
}

void Mixer::OpenFile() {
    m_file.open(Settings::Get().heard, std::ios::binary);
    m_file << WavHead(Channels, Rate, 0);
    m_keeps = true;
}

void Mixer::Keep() {
    if (!m_keeps) return;
    m_taken.clear();
    {
        std::lock_guard lock(m_mutex);
        m_taken.swap(m_mixed);
    }
    if (m_recording) m_recording->insert(m_recording->end(), m_taken.begin(), m_taken.end());
    if (!m_file.is_open()) return;
    m_bytes.clear();
    AddWavSamples(m_bytes, m_taken);
    m_file << m_bytes;
    m_fileFrames += m_taken.size() / Channels;
}

void Mixer::BeginRecording() {
    Keep();
    m_recording = std::make_unique<std::vector<float>>();
    m_keeps = true;
}

std::vector<float> Mixer::EndRecording() {
    Keep();
    m_keeps = m_file.is_open();
    const auto recording = std::exchange(m_recording, nullptr);
    return recording ? std::move(*recording) : std::vector<float>();
}

void Mixer::SetVolume(float volume) { alListenerf(AL_GAIN, std::clamp(volume, 0.0f, 1.0f)); }

void Mixer::Remove(AudioSource& source) {
    Silence(source);
    std::erase(m_sources, Ref<AudioSource>(&source));
}

void Mixer::Play(AudioSource& source) {
    AudioSource::Voice& voice = *source.m_voice;
    if (!source.Clip() || source.Clip()->Frames() == 0) return;
    if (!voice.source) {
        alGenSources(1, &voice.source);
        alGenBuffers(1, &voice.buffer);
    }
    alSourceStop(voice.source);
    Fill(source);
    Place(source);
    alSourcef(voice.source, AL_SEC_OFFSET, voice.start);
    alSourcePlay(voice.source);
    if (alGetError() != AL_NO_ERROR) LogError("\"{0}\" can't be played", source.Clip()->name);
}

/// Spatial sources need a single channel; others keep theirs and aren't placed.
void Mixer::Fill(AudioSource& source) {
    AudioSource::Voice& voice = *source.m_voice;
    const AudioClip& clip = *source.Clip();
    if (voice.clip == &clip && voice.version == clip.Version()) return;
    voice.clip = &clip;
    voice.version = clip.Version();
    const auto channels = static_cast<size_t>(clip.Channels());
    std::vector<float> samples(clip.Samples().begin(), clip.Samples().end());
    const bool mono = source.spatial || channels > 2;
    if (mono && channels > 1) {
        for (size_t i = 0; i < clip.Frames(); ++i) {
            float sum = 0;
            for (size_t c = 0; c < channels; ++c) sum += clip.Samples()[i * channels + c];
            samples[i] = sum / static_cast<float>(channels);
        }
        samples.resize(clip.Frames());
    }
    const ALenum format = mono || channels == 1 ? AL_FORMAT_MONO_FLOAT32 : AL_FORMAT_STEREO_FLOAT32;
    alSourcei(voice.source, AL_BUFFER, 0);
    alBufferData(voice.buffer, format, samples.data(), static_cast<ALsizei>(samples.size() * sizeof(float)),
                 clip.Rate());
    alSourcei(voice.source, AL_BUFFER, static_cast<ALint>(voice.buffer));
}

void Mixer::Silence(AudioSource& source) {
    AudioSource::Voice& voice = *source.m_voice;
    if (!voice.source) return;
    alDeleteSources(1, &voice.source);
    alDeleteBuffers(1, &voice.buffer);
    voice = {};
}

void Mixer::Place(AudioSource& source) {
    const ALuint voice = source.m_voice->source;
    alSourcef(voice, AL_GAIN, std::clamp(source.Volume(), 0.0f, 1.0f));
    alSourcei(voice, AL_LOOPING, source.loop);
    alSourcei(voice, AL_SOURCE_RELATIVE, !source.spatial);
    alSourcef(voice, AL_REFERENCE_DISTANCE, source.nearDistance);
    alSourcef(voice, AL_MAX_DISTANCE, source.farDistance);
    // OpenAL is right-handed: its z points back.
    const Vector3 place = source.spatial ? source.Transform().Position() : Vector3{};
    alSource3f(voice, AL_POSITION, place.x, place.y, -place.z);
}

void Mixer::Step() {
    std::erase_if(listeners, [](const Ref<AudioListener>& listener) { return !listener; });
    if (!listeners.empty()) {
        const Transform& ears = listeners.back()->Transform();
        const Vector3 place = ears.Position(), forward = ears.Forward(), up = ears.Up();
        const float orientation[] = {forward.x, forward.y, -forward.z, up.x, up.y, -up.z};
        alListener3f(AL_POSITION, place.x, place.y, -place.z);
        alListenerfv(AL_ORIENTATION, orientation);
    }
    for (const Ref<AudioSource>& source : m_sources) {
        if (source && source->m_voice->source) Place(*source);
    }
    if (m_card) return Keep();
    m_owed += static_cast<double>(m_clock.UnscaledFrameTime()) * Rate;
    const int frames = static_cast<int>(m_owed);
    m_owed -= frames;
    m_scratch.resize(static_cast<size_t>(frames * Channels));
    if (frames > 0) Mix(m_scratch.data(), frames);
    Keep();
}

}  // namespace engine
