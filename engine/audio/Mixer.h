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

/// One OpenAL source and the buffer with its clip, shared with nobody; or one with a stream, which has
/// buffers of its own.
struct AudioSource::Voice {
    ALuint source = 0, buffer = 0;
    const AudioClip* clip = nullptr;
    uint32_t version = 0;
    float start = 0;
    std::unique_ptr<StreamVoice> stream;
};

/// Mixes all sources with OpenAL into plain numbers, which the sound card fetches when it needs them. Without
/// one, each frame takes as much as its time. The setting "heard" names a file that gets all of them.
class Mixer {
public:
    static constexpr int Rate = 48000, Channels = 2;

    /// None before Start.
    static Mixer* Get();
    static void Start(Application& application);
    static void Stop();

    explicit Mixer(const Clock& clock);
    ~Mixer();

    void Add(AudioSource& source) { m_sources.emplace_back(&source); }
    void Remove(AudioSource& source);
    void Play(AudioSource& source);
    void Play(AudioSource& source, std::shared_ptr<SoundStream> stream);
    void Play(std::shared_ptr<SoundStream> stream);
    void Silence(AudioSource& source);
    void Step();

    void Add(SoundFilter& filter, const Component& self);
    void Remove(SoundFilter& filter);

    /// The card no longer fetches anything, so the sound server hangs: whoever asks it waits with it.
    bool Hangs() const;

    std::vector<Ref<AudioListener>> listeners;
    void BeginRecording();
    std::vector<float> EndRecording();

private:
    void OpenCard();
    /// Opens it again when it was lost, and once there is one.
    void FollowCard();
    /// The card has stopped fetching.
    bool Rests() const;
    /// On the card's own thread, where there is one.
    void Mix(float* samples, int frames);
    void OpenFile();
    /// Hands what was mixed since the last time to those who keep it.
    void Keep();
    void Place(AudioSource& source);
    void Fill(AudioSource& source);
    /// Of those that were silenced, all that aren't heard any more.
    void DropFaded(bool all);
    /// At once.
    static void End(AudioSource::Voice& voice);
    void FillStreams();
    /// Plays on from the clip itself once that has been written to, or a filter wants to hear it.
    void FollowClip(AudioSource& source);
    void ReadyFilters();
    bool IsFiltered(const SceneObject& object) const;
    void RunFilters(const SceneObject* object, std::span<float> samples, int channels);

    const Clock& m_clock;
    ALCdevice* m_device = nullptr;
    ALCcontext* m_context = nullptr;
    SDL_AudioDeviceID m_card = 0;
    /// When a missing card is looked for again; none is missing at 0.
    double m_nextLook = 0;
    /// 0 until the card has fetched something.
    std::atomic<double> m_lastFetch{0};
    /// Since when the card may fetch.
    double m_opened = 0;
    LPALCRENDERSAMPLESSOFT m_render = nullptr;
    /// Where OpenAL listens.
    Vector3 m_ears;
    std::vector<Ref<AudioSource>> m_sources;
    /// Those without a place.
    std::vector<std::unique_ptr<StreamVoice>> m_streams;
    struct Faded {
        AudioSource::Voice voice;
        /// When enough has been mixed since.
        uint64_t end;
    };
    /// Cut off in the middle of a wave they would click. OpenAL fades them in the next piece that it mixes.
    std::deque<Faded> m_faded;
    /// Pieces that were mixed.
    std::atomic<uint64_t> m_pieces{0};
    std::vector<float> m_scratch;
    double m_owed = 0;

    struct Filter {
        SoundFilter* filter;
        const Component* self;
        /// It had the rest of its first frame to itself.
        bool ready = false;
    };
    /// Held while filters run and while the main thread changes the list. Without a card both are one thread,
    /// and a filter may switch itself off.
    std::recursive_mutex m_filterMutex;
    std::vector<Filter> m_filters;
    /// Where everything is heard, if somebody filters it there.
    std::atomic<const SceneObject*> m_filteredEars{nullptr};

    std::atomic<bool> m_keeps{false};
    std::mutex m_mutex;
    /// Mixed and not yet handed on.
    std::vector<float> m_mixed, m_taken;
    std::unique_ptr<std::vector<float>> m_recording;
    std::ofstream m_file;
    std::string m_bytes;
    size_t m_fileFrames = 0;
};

}  // namespace engine
