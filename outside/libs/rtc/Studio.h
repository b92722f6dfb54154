#pragma once

#include <AL/alc.h>

#include <condition_variable>
#include <functional>
#include <mutex>
#include <thread>
#include <vector>

/// The thread on which rooms encode, decode and play, so that the pumping thread never waits for sound. It
/// works 100 times a second while somebody is in a room, and sleeps otherwise.
class Studio {
public:
    /// `context` is where all sounds of this process are; none without a sound card. False when nothing is
    /// left to do.
    using Step = std::function<bool(float seconds, ALCcontext* context)>;

    explicit Studio(Step step) : m_step(std::move(step)) {}
    ~Studio() { End(); }

    /// Runs it on the studio's thread, in the order asked.
    void Do(std::function<void()> work);
    /// After all that was asked before.
    void End();

private:
    void Run();
    /// Makes the process's context this thread's own, so that it lasts for a step. Where there has never been
    /// one, it makes one.
    ALCcontext* ChooseContext();

    const Step m_step;
    std::mutex m_mutex;
    std::condition_variable m_news;
    std::vector<std::function<void()>> m_works;
    bool m_over = false;
    std::thread m_thread;

    bool m_hadContext = false;
    ALCdevice* m_device = nullptr;
    ALCcontext* m_context = nullptr;
};
