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

/// Streams the clip of a source, so that changes to the clip are heard while it plays.
class ClipStream : public SoundStream {
public:
    ClipStream(const AudioSource& source, float seconds)
        : m_source(&source),
          m_clip(source.Clip()),
          m_frame(static_cast<size_t>(static_cast<double>(seconds) * m_clip->Rate())) {}

    int Channels() const override { return m_clip->Channels(); }
    int Rate() const override { return m_clip->Rate(); }
    bool Ended() const override { return !m_source->loop && m_frame >= m_clip->Frames(); }
    size_t Read(std::span<float> samples) override {
        const auto channels = static_cast<size_t>(Channels());
        size_t frames = samples.size() / channels;
        if (!m_source->loop) {
            // `m_frame` may be beyond the clip's end, if the source has looped until now.
            const size_t end = m_clip->Frames();
            const size_t framesLeft = end - std::min(m_frame, end);
            frames = std::min(frames, framesLeft);
        }

        m_clip->Read(m_frame, samples.first(frames * channels));
        m_frame += frames;
        return frames;
    }

private:
    const Ref<const AudioSource> m_source;
    const Asset<AudioClip> m_clip;
    /// Number of frames from the clip's beginning to the next one to read. Goes on increasing while the clip
    /// loops.
    size_t m_frame;
};

/// Returns `volume` multiplied by the listener's volume. OpenAL's own listener gain isn't used for this,
/// since it would also affect voice chat, which other libraries play through the same OpenAL.
float Gain(float volume) {
    return std::clamp(volume, 0.0f, 1.0f) * std::clamp(AudioListener::Volume(), 0.0f, 1.0f);
}

/// Mixes all channels of the clip into one.
std::vector<float> MixToMono(const AudioClip& clip) {
    const auto channels = static_cast<size_t>(clip.Channels());
    const std::span<const float> samples = clip.Samples();
    std::vector<float> mixed;
    mixed.reserve(clip.Frames());
    for (size_t i = 0; i < samples.size(); i += channels) {
        float sum = 0;
        for (const float sample : samples.subspan(i, channels)) sum += sample;
        mixed.push_back(sum / static_cast<float>(channels));
    }
    return mixed;
}

/// Seconds between two attempts to open a missing sound card.
constexpr double RetryInterval = 3;

/// Keeps ALSA from printing its errors to the terminal.
void IgnoreError(const char*, int, const char*, int, const char*, ...) {}

/// Keeps OpenAL from printing long messages to the terminal when it can't open a device. OpenCard() logs one
/// line instead.
void DisableOpenALLog() { setenv("ALSOFT_LOGLEVEL", "0", false); }

}  // namespace

Mixer* Mixer::Get() { return g_mixer.get(); }

void Mixer::Start(Application& application) {
    DisableOpenALLog();
    g_mixer = std::make_unique<Mixer>(application.clock);
    application.AddStep(FrameMoment::FrameEnd, [] {
        // The application keeps this step after Stop().
        if (g_mixer) g_mixer->Update();
    });
}

void Mixer::Stop() { g_mixer = nullptr; }

Mixer::Mixer(const Clock& clock) : m_clock(clock) {
    // A loopback device mixes into memory, whenever Mix() asks it to.
    const auto openLoopback = reinterpret_cast<LPALCLOOPBACKOPENDEVICESOFT>(
        alcGetProcAddress(nullptr, "alcLoopbackOpenDeviceSOFT"));
    m_renderSamples =
        reinterpret_cast<LPALCRENDERSAMPLESSOFT>(alcGetProcAddress(nullptr, "alcRenderSamplesSOFT"));
    m_device = openLoopback ? openLoopback(nullptr) : nullptr;

    // Pairs of an attribute and its value, with a zero at the end.
    const ALCint attributes[] = {ALC_FORMAT_CHANNELS_SOFT, ALC_STEREO_SOFT, ALC_FORMAT_TYPE_SOFT,
                                 ALC_FLOAT_SOFT,           ALC_FREQUENCY,   Rate,
                                 ALC_OUTPUT_LIMITER_SOFT,  ALC_TRUE,        0};
    m_context = m_device ? alcCreateContext(m_device, attributes) : nullptr;
    if (!m_context || !m_renderSamples)
        throw std::runtime_error("Can't create a loopback device of OpenAL Soft for the sound mixer");
    alcMakeContextCurrent(m_context);
    // Sources get no louder within their `nearDistance`, and no quieter beyond their `farDistance`.
    alDistanceModel(AL_INVERSE_DISTANCE_CLAMPED);

    if (!Settings::Get().heard.empty()) OpenOutputFile();
    if (!Settings::Get().headless) OpenCard();
}

Mixer::~Mixer() {
    // Closing a sound card that no longer fetches samples would block, and the process wouldn't end. So only
    // pause it, which keeps it from fetching samples later.
    if (CardStalled())
        SDL_PauseAudioDevice(m_card, 1);
    else if (m_card)
        SDL_CloseAudioDevice(m_card);

    SaveMixed();
    if (m_file.is_open()) FinishOutputFile();

    // Free all voices. FadeOut() only moves them to `m_faded`: Mix() isn't called any more, so nothing fades.
    for (const Ref<AudioSource>& source : m_sources) {
        if (source) FadeOut(*source);
    }
    FreeFadedVoices(/*all=*/true);
    m_streams.clear();

    alcMakeContextCurrent(nullptr);
    alcDestroyContext(m_context);
    alcCloseDevice(m_device);
}

void Mixer::OpenCard() {
    SDL_AudioSpec wanted{};
    wanted.freq = Rate;
    wanted.format = AUDIO_F32SYS;
    wanted.channels = Channels;
    wanted.samples = 1024;  // frames for each call of `callback`
    wanted.userdata = this;
    // Called on the sound card's thread when the card needs samples.
    wanted.callback = [](void* self, uint8_t* bytes, int size) {
        auto& mixer = *static_cast<Mixer*>(self);
        mixer.m_lastFetch = mixer.m_clock.RealTime();
        const int frames = size / static_cast<int>(sizeof(float)) / Channels;
        mixer.Mix(reinterpret_cast<float*>(bytes), frames);
    };
    // Without a card, ALSA would print errors to the terminal at every attempt.
    snd_lib_error_set_handler(IgnoreError);

    // Initialise SDL's audio only once, not in every attempt to open a card. SDL counts the initialisations
    // in a byte, which overflows after 255 of them. SDL would then choose an audio driver again.
    const bool isInitialised = SDL_WasInit(SDL_INIT_AUDIO) || SDL_InitSubSystem(SDL_INIT_AUDIO) == 0;
    if (isInitialised) {
        constexpr const char* DefaultCard = nullptr;
        m_card = SDL_OpenAudioDevice(DefaultCard, /*iscapture=*/0, &wanted, /*obtained=*/nullptr,
                                     /*allowed_changes=*/0);
    }
    // Forget when the previous card last fetched samples, or the new one would seem to be stalled.
    m_lastFetch = 0;
    m_openTime = m_clock.RealTime();

    if (m_card) {
        // SDL opens a card paused. This starts it.
        SDL_PauseAudioDevice(m_card, 0);
        m_nextRetry = 0;
    } else {
        // Log this only once, not at every attempt of ReopenLostCard().
        const bool isRetry = m_nextRetry != 0;
        if (!isRetry) LogInfo("There is no sound card: {0}", SDL_GetError());
        m_nextRetry = m_openTime + RetryInterval;
    }
}

/// Closes the sound card when it's gone, and tries to open one every few seconds until that succeeds. Sound
/// servers may restart, and cards may be unplugged or plugged in at any time.
void Mixer::ReopenLostCard() {
    const double now = m_clock.RealTime();
    const bool isLost = m_card && SDL_GetAudioDeviceStatus(m_card) == SDL_AUDIO_STOPPED;
    if (isLost) {
        const SDL_AudioDeviceID lostCard = std::exchange(m_card, 0);
        SDL_CloseAudioDevice(lostCard);
        LogInfo("The sound card has stopped working; the client keeps trying to open one");
        m_nextRetry = now + RetryInterval;
    }

    const bool isRetryDue = m_nextRetry != 0 && now >= m_nextRetry;
    if (isRetryDue) OpenCard();
}

/// Returns whether the sound card has stopped fetching samples.
bool Mixer::CardStalled() const {
    constexpr double Timeout = 0.5;
    return m_card && m_lastFetch > 0 && m_clock.RealTime() - m_lastFetch > Timeout;
}

bool Mixer::ServerHangs() const {
    // The card also stops fetching samples if the speaker is suspended, but then within a second after it was
    // opened. So the sound server counts as hanging only if the card has fetched samples for longer.
    constexpr double LongestUntilSuspended = 1;
    return CardStalled() && m_lastFetch - m_openTime > LongestUntilSuspended;
}

/// Mixes the next piece of sound, on the sound card's thread or, without a card, on the main thread.
void Mixer::Mix(float* samples, int frames) {
    m_renderSamples(m_device, samples, frames);
    ++m_mixCount;

    if (const SceneObject* listener = m_filteredListener)
        RunFilters(listener, {samples, static_cast<size_t>(frames * Channels)}, Channels);

    // Keep the sound for SaveMixed(), which runs on the main thread.
    if (!m_saving) return;
    std::lock_guard lock(m_mutex);
    m_mixed.insert(m_mixed.end(), samples, samples + frames * Channels);
}

void Mixer::OpenOutputFile() {
    m_file.open(Settings::Get().heard, std::ios::binary);
    // FinishOutputFile() replaces this header, when the number of frames is known.
    m_file << WavHeader(Channels, Rate, /*frames=*/0);
    m_saving = true;
}

void Mixer::FinishOutputFile() {
    m_file.seekp(0);
    m_file << WavHeader(Channels, Rate, m_fileFrames);
    m_file.flush();
    if (!m_file) LogError("Can't write the sound output to {0}", Settings::Get().heard);
}

/// Takes the sound that was mixed since the last call of SaveMixed(). Adds it to the recording that
/// BeginRecording() has started, and to the file that Settings::heard names.
void Mixer::SaveMixed() {
    if (!m_saving) return;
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
    SaveMixed();
    m_recording = std::make_unique<std::vector<float>>();
    m_saving = true;
}

std::vector<float> Mixer::EndRecording() {
    SaveMixed();
    // The output file, if there is one, gets all sound until the end.
    m_saving = m_file.is_open();
    const auto recording = std::exchange(m_recording, nullptr);
    return recording ? std::move(*recording) : std::vector<float>();
}

void Mixer::Remove(AudioSource& source) {
    FadeOut(source);
    std::erase(m_sources, Ref<AudioSource>(&source));
}

void Mixer::Play(AudioSource& source) {
    AudioSource::Voice& voice = *source.m_voice;
    if (!source.Clip() || source.Clip()->Frames() == 0) return;
    if (source.IsPlaying()) {
        // FadeOut() resets the whole voice, but the clip has to start at the position set by SetTime().
        const float start = voice.start;
        FadeOut(source);
        voice.start = start;
    }
    if (!voice.source) {
        alGenSources(1, &voice.source);
        alGenBuffers(1, &voice.buffer);
    }

    UploadClip(source);
    UpdateSource(source);
    alSourcef(voice.source, AL_SEC_OFFSET, voice.start);
    alSourcePlay(voice.source);
    if (alGetError() != AL_NO_ERROR) LogError("OpenAL can't play the sound \"{0}\"", source.Clip()->name);
}

/// Switches a playing source from the copy of the clip in its buffer to a stream of the clip, if the clip has
/// changed since it was copied or if a filter needs the sound.
void Mixer::StreamIfNeeded(AudioSource& source) {
    // OpenAL plays a copy of the clip, which doesn't change with the clip and doesn't pass through the
    // filters.
    const AudioSource::Voice& voice = *source.m_voice;
    const bool playsCopy = voice.clip && !voice.stream && source.IsPlaying();
    if (!playsCopy) return;
    const bool hasClipChanged = voice.version != voice.clip->Version();
    const bool needsStream = hasClipChanged || IsFiltered(source.Owner());
    if (!needsStream) return;

    const float start = source.Time();
    const AudioClip* clip = voice.clip;
    // Free the voice without a fade-out, since the new stream continues the clip at exactly the same
    // position.
    FreeVoice(*source.m_voice);
    Play(source, std::make_shared<ClipStream>(source, start));

    // FreeVoice() has reset these, but AudioSource::Time() needs them.
    source.m_voice->clip = clip;
    source.m_voice->start = start;
}

void Mixer::Play(AudioSource& source, std::shared_ptr<SoundStream> stream) {
    FadeOut(source);
    if (!stream || !source.ActiveAndEnabled()) return;

    AudioSource::Voice& voice = *source.m_voice;
    voice.stream = std::make_unique<StreamVoice>(std::move(stream), /*mixToMono=*/source.spatial);
    voice.stream->filter = [this, object = &source.Owner()](std::span<float> samples, int channels) {
        if (!m_filters.empty()) RunFilters(object, samples, channels);
    };
    voice.source = voice.stream->Source();
    UpdateSource(source);
    voice.stream->FillBuffers();
}

void Mixer::Play(std::shared_ptr<SoundStream> stream) {
    m_streams.push_back(std::make_unique<StreamVoice>(std::move(stream), /*mixToMono=*/false));
    StreamVoice& voice = *m_streams.back();
    // The source's position, which is zero, is relative to the listener. So it moves along with the listener.
    alSourcei(voice.Source(), AL_SOURCE_RELATIVE, true);
    alSourcef(voice.Source(), AL_GAIN, Gain(voice.Stream().Volume()));
    voice.FillBuffers();
}

/// Reads more sound from all streams, and fades out those that have ended or were stopped.
void Mixer::FillStreams() {
    for (const Ref<AudioSource>& source : m_sources) {
        if (!source || !source->m_voice->stream) continue;
        const bool isPlaying = source->m_voice->stream->FillBuffers();
        if (!isPlaying) FadeOut(*source);
    }

    // The streams without an AudioSource.
    for (std::unique_ptr<StreamVoice>& voice : m_streams) {
        alSourcef(voice->Source(), AL_GAIN, Gain(voice->Stream().Volume()));
        const bool isPlaying = voice->FillBuffers();
        // This leaves a null pointer in `m_streams`, which is removed below.
        if (!isPlaying) FadeOut({.source = voice->Source(), .stream = std::move(voice)});
    }
    std::erase(m_streams, nullptr);
}

/// Copies the source's clip into its buffer, unless the copy is up to date. For spatial sources, all channels
/// are mixed into one, since OpenAL gives only single-channel sound a position.
void Mixer::UploadClip(AudioSource& source) {
    AudioSource::Voice& voice = *source.m_voice;
    const AudioClip& clip = *source.Clip();
    const bool isUpToDate = voice.clip == &clip && voice.version == clip.Version();
    if (isUpToDate) return;
    voice.clip = &clip;
    voice.version = clip.Version();

    const bool isStereo = !source.spatial && clip.Channels() == 2;
    std::span<const float> samples = clip.Samples();
    std::vector<float> mixed;
    if (!isStereo && clip.Channels() > 1) {
        mixed = MixToMono(clip);
        samples = mixed;
    }

    // OpenAL refuses new samples for a buffer that a source uses, so detach the buffer meanwhile.
    alSourcei(voice.source, AL_BUFFER, 0);
    const ALenum format = isStereo ? AL_FORMAT_STEREO_FLOAT32 : AL_FORMAT_MONO_FLOAT32;
    const auto size = static_cast<ALsizei>(samples.size() * sizeof(float));
    alBufferData(voice.buffer, format, samples.data(), size, clip.Rate());
    alSourcei(voice.source, AL_BUFFER, static_cast<ALint>(voice.buffer));
}

void Mixer::FadeOut(AudioSource& source) {
    if (!source.m_voice->source) return;
    // The AudioSource continues with a new voice, while the old one fades out.
    FadeOut(std::exchange(*source.m_voice, {}));
}

/// Silences the voice, and frees it once it has faded out.
void Mixer::FadeOut(AudioSource::Voice voice) {
    // OpenAL gets to the new volume gradually, in the next call of Mix().
    alSourcef(voice.source, AL_GAIN, 0);
    // Free the voice after two more calls of Mix(). The first may already be running on the sound card's
    // thread, still with the old volume.
    m_faded.push_back({.voice = std::move(voice), .endMixCount = m_mixCount + 2});
}

/// Frees the voices in `m_faded` that have faded out, or all of them if `all` is true.
void Mixer::FreeFadedVoices(bool all) {
    while (!m_faded.empty()) {
        const bool hasFadedOut = m_mixCount >= m_faded.front().endMixCount;
        if (!all && !hasFadedOut) return;
        FreeVoice(m_faded.front().voice);
        m_faded.pop_front();
    }
}

/// Frees the voice at once, without fading it out.
void Mixer::FreeVoice(AudioSource::Voice& voice) {
    // The destructor of a stream frees its own source and buffers.
    if (!voice.stream) {
        alDeleteSources(1, &voice.source);
        alDeleteBuffers(1, &voice.buffer);
    }
    voice = {};
}

/// Passes the current properties of an AudioSource on to its OpenAL source.
void Mixer::UpdateSource(AudioSource& source) {
    const ALuint target = source.m_voice->source;
    const StreamVoice* stream = source.m_voice->stream.get();

    const float volume = source.Volume() * (stream ? stream->Stream().Volume() : 1);
    const float gain = source.ignoresListenerVolume ? std::clamp(volume, 0.0f, 1.0f) : Gain(volume);
    alSourcef(target, AL_GAIN, gain);
    // With streams, AL_LOOPING would repeat the few pieces that are read ahead.
    alSourcei(target, AL_LOOPING, source.loop && !stream);

    alSourcei(target, AL_SOURCE_RELATIVE, !source.spatial);
    alSourcef(target, AL_REFERENCE_DISTANCE, source.nearDistance);
    alSourcef(target, AL_MAX_DISTANCE, source.farDistance);
    // Negate z, because OpenAL's coordinates are right-handed: its z axis points backwards.
    const Vector3 position = source.spatial ? source.Transform().Position() : Vector3{};
    alSource3f(target, AL_POSITION, position.x, position.y, -position.z);

    // OpenAL plays a small source at the side in one ear only, which is unpleasant to hear for long. With a
    // radius that grows with the distance, both ears hear the source.
    constexpr float RadiusPerDistance = 0.95f;
    const float leastRadius = source.spatial ? RadiusPerDistance * Distance(position, m_listenerPosition) : 0;
    alSourcef(target, AL_SOURCE_RADIUS, std::max(source.radius, leastRadius));
}

// --- Filters

void Mixer::Add(SoundFilter& filter, const Component& component) {
    std::lock_guard lock(m_filterMutex);
    m_filters.push_back({&filter, &component});
}

void Mixer::Remove(SoundFilter& filter) {
    std::lock_guard lock(m_filterMutex);
    std::erase_if(m_filters, [&](const Filter& entry) { return entry.filter == &filter; });
}

bool Mixer::IsFiltered(const SceneObject& object) const {
    return std::ranges::any_of(m_filters,
                               [&](const Filter& entry) { return &entry.component->Owner() == &object; });
}

/// Lets Mix() and the streams call the filters that were added in this frame.
void Mixer::ActivateFilters() {
    if (m_filters.empty()) {
        m_filteredListener = nullptr;
        return;
    }
    std::lock_guard lock(m_filterMutex);
    // Filters that were added in this frame may be called from now on: their OnEnabled() has run.
    for (Filter& entry : m_filters) entry.ready = true;

    // Filters on the listener's object get everything that is heard, from Mix().
    const SceneObject* listener = listeners.empty() ? nullptr : &listeners.back()->Owner();
    const bool isFiltered = listener && IsFiltered(*listener);
    m_filteredListener = isFiltered ? listener : nullptr;
}

/// Passes the sound of `object` to the filters on this object. Called on the main thread, and for the
/// listener on the sound card's thread.
void Mixer::RunFilters(const SceneObject* object, std::span<float> samples, int channels) {
    std::lock_guard lock(m_filterMutex);
    // Iterate by index and copy each entry, since a filter may remove itself from the list.
    for (size_t i = 0; i < m_filters.size(); ++i) {
        const auto [filter, component, ready] = m_filters[i];
        if (ready && &component->Owner() == object)
            CatchAndLog(component->Type().Name(), [&] { filter->OnSound(samples, channels); });
    }
}

void Mixer::Update() {
    ReopenLostCard();
    // While the sound card is stalled, Mix() isn't called, so no voice would ever fade out.
    FreeFadedVoices(/*all=*/CardStalled());

    std::erase_if(listeners, [](const Ref<AudioListener>& listener) { return !listener; });
    ActivateFilters();
    // Of several listeners, the one that was enabled last is active.
    if (!listeners.empty()) UpdateListener(listeners.back()->Transform());

    for (const Ref<AudioSource>& source : m_sources) {
        if (!source || !source->m_voice->source) continue;
        StreamIfNeeded(*source);
        UpdateSource(*source);
    }

    // With a card, Mix() is called on its thread. MixWithoutCard() also fills the streams.
    if (m_card)
        FillStreams();
    else
        MixWithoutCard();
    SaveMixed();
}

void Mixer::UpdateListener(const Transform& listener) {
    const Vector3 forward = listener.Forward(), up = listener.Up();
    m_listenerPosition = listener.Position();

    // Negate z, because OpenAL's coordinates are right-handed: its z axis points backwards.
    const float forwardAndUp[] = {forward.x, forward.y, -forward.z, up.x, up.y, -up.z};
    alListener3f(AL_POSITION, m_listenerPosition.x, m_listenerPosition.y, -m_listenerPosition.z);
    alListenerfv(AL_ORIENTATION, forwardAndUp);
}

/// Mixes the sound of this frame's duration. Nobody hears it, but sources play on in real time.
void Mixer::MixWithoutCard() {
    m_unmixedFrames += static_cast<double>(m_clock.UnscaledFrameTime()) * Rate;

    // Mix the sound of a long frame in pieces, and fill the streams after each piece, because they are read
    // only a little ahead.
    constexpr int LongestPiece = Rate / 10;
    m_unheardSamples.resize(static_cast<size_t>(LongestPiece * Channels));
    while (m_unmixedFrames >= 1) {
        const int frames = std::min(static_cast<int>(m_unmixedFrames), LongestPiece);
        m_unmixedFrames -= frames;
        Mix(m_unheardSamples.data(), frames);
        FillStreams();
    }
}

}  // namespace engine
