#pragma once

#include <AL/alc.h>

#include <condition_variable>
#include <functional>
#include <mutex>
#include <thread>
#include <vector>

/// The audio thread. Voice rooms encode, decode and play sound on it, so that the thread that calls
/// frame_update() never has to wait for sound. It runs 100 steps per second while the user is in a voice
/// room, and sleeps otherwise.
class AudioThread {
public:
    /// Called for each step of the thread. `context`: the OpenAL context of the process, or null if there is
    /// no sound card. Returns false if there is nothing left to do.
    using Step = std::function<bool(float seconds, ALCcontext* context)>;

    explicit AudioThread(Step step) : m_step(std::move(step)) {}
    ~AudioThread() { End(); }

    /// Runs `work` on the audio thread, after all earlier work.
    void Post(std::function<void()> work);
    /// Ends the thread after all earlier work. The next Post() starts it again.
    void End();

private:
    void Run();
    ALCcontext* MakeContextCurrent();
    void ReleaseContext();

    const Step m_step;
    /// Protects `m_queue` and `m_isEnding`.
    std::mutex m_mutex;
    /// Notified when one of these two has changed.
    std::condition_variable m_changed;
    std::vector<std::function<void()>> m_queue;
    bool m_isEnding = false;
    std::thread m_thread;

    /// Whether the thread has looked for a context. It creates one only when it looks for the first time.
    bool m_hasLookedForContext = false;
    /// The device and the context that this thread has created, or null.
    ALCdevice* m_ownDevice = nullptr;
    ALCcontext* m_ownContext = nullptr;
};
