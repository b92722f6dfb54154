#pragma once

#include <AL/al.h>
#include <AL/alc.h>
#include <AL/alext.h>
#include <SDL2/SDL_audio.h>

#include <atomic>
#include <deque>
#include <fstream>
#include <memory>
#include <mutex>
#include <vector>

#include "engine/audio/AudioSource.h"
#include "engine/audio/SoundFilter.h"
#include "engine/audio/StreamVoice.h"

namespace engine {

class Clock;

/// The OpenAL source and buffer of one AudioSource. They aren't shared, even if several AudioSources play the
/// same clip. While a stream plays, `source` belongs to `stream`, which has buffers of its own.
struct AudioSource::Voice {
    ALuint source = 0, buffer = 0;
    /// The clip that was copied into `buffer`, or that `stream` plays. Null for all other streams.
    const AudioClip* clip = nullptr;
    /// AudioClip::Version() at the time of that copy.
    uint32_t version = 0;
    /// Position in the clip at which playing starts, in seconds.
    float start = 0;
    std::unique_ptr<StreamVoice> stream;
};

/// Mixes all sources with OpenAL. The sound card fetches the mixed samples when it needs them; without a
/// card, each frame mixes just enough for its own duration. If Settings::heard names a file, all mixed sound
/// is also written there.
class Mixer {
public:
    static constexpr int Rate = 48000, Channels = 2;

    /// Returns the application's mixer, or null before Start() and after Stop().
    static Mixer* Get();
    static void Start(Application& application);
    static void Stop();

    explicit Mixer(const Clock& clock);
    ~Mixer();

    void Add(AudioSource& source) { m_sources.emplace_back(&source); }
    void Remove(AudioSource& source);
    void Play(AudioSource& source);
    /// Stops what the source plays, and plays `stream` instead, if there is one.
    void Play(AudioSource& source, std::shared_ptr<SoundStream> stream);
    /// Plays a stream that has no AudioSource, and so no position in the scene.
    void Play(std::shared_ptr<SoundStream> stream);
    void FadeOut(AudioSource& source);
    void Update();

    void Add(SoundFilter& filter, const Component& component);
    void Remove(SoundFilter& filter);

    /// Returns whether the sound server seems to hang, because the sound card has stopped fetching samples.
    /// Any call to a hanging server would block.
    bool ServerHangs() const;

    std::vector<Ref<AudioListener>> listeners;
    void BeginRecording();
    std::vector<float> EndRecording();

private:
    void OpenCard();
    void ReopenLostCard();
    bool CardStalled() const;
    void Mix(float* samples, int frames);
    void OpenOutputFile();
    void FinishOutputFile();
    void MixWithoutCard();
    void UpdateListener(const Transform& listener);
    void SaveMixed();
    void UpdateSource(AudioSource& source);
    void UploadClip(AudioSource& source);
    void FadeOut(AudioSource::Voice voice);
    void FreeFadedVoices(bool all);
    static void FreeVoice(AudioSource::Voice& voice);
    void FillStreams();
    void StreamIfNeeded(AudioSource& source);
    void ActivateFilters();
    bool IsFiltered(const SceneObject& object) const;
    void RunFilters(const SceneObject* object, std::span<float> samples, int channels);

    const Clock& m_clock;
    /// OpenAL's device, which mixes into memory. `m_card` plays what it has mixed.
    ALCdevice* m_device = nullptr;
    ALCcontext* m_context = nullptr;
    /// The sound card; 0 if there is none.
    SDL_AudioDeviceID m_card = 0;
    /// Time at which to look for a missing sound card again, as Clock::RealTime(); 0 if no card is missing.
    double m_nextRetry = 0;
    /// Time at which the sound card last fetched samples, as Clock::RealTime(); 0 until it has fetched some.
    std::atomic<double> m_lastFetch{0};
    /// Time at which the sound card was opened, as Clock::RealTime().
    double m_openTime = 0;
    /// OpenAL's function that mixes the next samples.
    LPALCRENDERSAMPLESSOFT m_renderSamples = nullptr;
    /// Position of the active listener.
    Vector3 m_listenerPosition;
    std::vector<Ref<AudioSource>> m_sources;
    /// Streams that play without a position in the scene.
    std::vector<std::unique_ptr<StreamVoice>> m_streams;
    struct Faded {
        AudioSource::Voice voice;
        /// The voice has faded out and can be freed when `m_mixCount` reaches this number.
        uint64_t endMixCount;
    };
    /// Voices that FadeOut() has silenced. OpenAL fades them out in the next call of Mix(), and they are
    /// freed after that. Without the fade-out, the user would hear a click.
    std::deque<Faded> m_faded;
    /// Number of calls of Mix() so far.
    std::atomic<uint64_t> m_mixCount{0};
    /// Receives the mixed sound if there is no sound card.
    std::vector<float> m_unheardSamples;
    /// Number of frames that still have to be mixed. Only used without a sound card.
    double m_unmixedFrames = 0;

    struct Filter {
        SoundFilter* filter;
        const Component* component;
        /// Whether the filter may be called: true from the end of the frame in which it was added.
        bool ready = false;
    };
    /// Locked while filters run and while the main thread changes `m_filters`. Recursive, since a filter that
    /// runs on the main thread may remove itself.
    std::recursive_mutex m_filterMutex;
    std::vector<Filter> m_filters;
    /// The active listener's object if it has a SoundFilter, otherwise null.
    std::atomic<const SceneObject*> m_filteredListener{nullptr};

    /// Whether Mix() adds its sound to `m_mixed`, for a recording or for the file.
    std::atomic<bool> m_saving{false};
    /// Protects `m_mixed`.
    std::mutex m_mutex;
    /// `m_mixed`: mixed sound that still has to be recorded or written to the file. `m_taken`: sound that
    /// SaveMixed() has taken from `m_mixed` and is recording or writing.
    std::vector<float> m_mixed, m_taken;
    std::unique_ptr<std::vector<float>> m_recording;
    std::ofstream m_file;
    /// The samples in `m_taken` as they are written to the file.
    std::string m_bytes;
    size_t m_fileFrames = 0;
};

}  // namespace engine
