#include "outside/libs/rtc/AudioThread.h"

#define AL_ALEXT_PROTOTYPES
#include <AL/alext.h>

#include <chrono>
#include <cstring>
#include <utility>

namespace {

constexpr auto StepTime = std::chrono::milliseconds(10);

/// Returns whether there is a sound card. Without one, OpenAL lists only "ALSA Default", and opening that
/// would print many errors to the terminal.
bool HasSoundCard() {
    const char* names = alcGetString(nullptr, ALC_ALL_DEVICES_SPECIFIER);
    const bool isEmpty = !names || !*names;
    if (isEmpty) return false;
    if (std::strcmp(names, "ALSA Default") != 0) return true;

    // The names follow each other. Each one ends with a zero, and the list with an empty name.
    const char* secondName = names + std::strlen(names) + 1;
    return *secondName != '\0';
}

}  // namespace

void AudioThread::Post(std::function<void()> work) {
    {
        std::lock_guard lock(m_mutex);
        m_queue.push_back(std::move(work));
    }
    m_changed.notify_all();
    if (!m_thread.joinable()) m_thread = std::thread([this] { Run(); });
}

void AudioThread::End() {
    if (!m_thread.joinable()) return;
    {
        std::lock_guard lock(m_mutex);
        m_isEnding = true;
    }
    m_changed.notify_all();
    m_thread.join();
    // Post() may start the thread again.
    m_isEnding = false;
}

void AudioThread::Run() {
    using Clock = std::chrono::steady_clock;
    auto lastStep = Clock::now();
    // Whether the last step has left something to do.
    bool isBusy = true;

    std::unique_lock lock(m_mutex);
    // Before the thread ends, it does all queued work.
    while (!m_isEnding || !m_queue.empty()) {
        if (isBusy) {
            // Wait for the time of the next step.
            m_changed.wait_until(lock, lastStep + StepTime, [this] { return m_isEnding; });
        } else {
            // Sleep until there is new work. This time doesn't count for the next step.
            m_changed.wait(lock, [this] { return m_isEnding || !m_queue.empty(); });
            lastStep = Clock::now();
        }
        const std::vector<std::function<void()>> works = std::exchange(m_queue, {});
        lock.unlock();

        ALCcontext* context = MakeContextCurrent();
        for (const auto& work : works) work();

        const auto now = Clock::now();
        const float seconds = std::chrono::duration<float>(now - lastStep).count();
        isBusy = m_step(seconds, context);
        lastStep = now;
        lock.lock();
    }
    lock.unlock();
    ReleaseContext();
}

/// Makes the OpenAL context of the process current for this thread, so that the context can't be destroyed
/// during a step. Usually, the client has created it for its own sounds. Returns null if there is no context.
ALCcontext* AudioThread::MakeContextCurrent() {
    // Forget the context of the previous step, so that OpenAL returns the one that the process has now.
    alcSetThreadContext(nullptr);
    ALCcontext* current = alcGetCurrentContext();

    // If the process has no context when this thread starts, create one. Later, don't try again.
    const bool mayCreate = !current && !m_hasLookedForContext;
    if (mayCreate && HasSoundCard()) {
        m_ownDevice = alcOpenDevice(nullptr);
        m_ownContext = m_ownDevice ? alcCreateContext(m_ownDevice, nullptr) : nullptr;
        current = m_ownContext;
        // Make it the context of the process, so that the next steps find it.
        if (current) alcMakeContextCurrent(current);
    }
    m_hasLookedForContext = true;

    const bool isCurrent = current && alcSetThreadContext(current);
    return isCurrent ? current : nullptr;
}

/// Stops using the context of the process, and destroys it if this thread has created it.
void AudioThread::ReleaseContext() {
    alcSetThreadContext(nullptr);
    const bool hasCreatedContext = m_ownContext != nullptr;
    if (!hasCreatedContext) return;

    // Another part of the process may have made its own context current in the meantime.
    if (alcGetCurrentContext() == m_ownContext) alcMakeContextCurrent(nullptr);
    alcDestroyContext(m_ownContext);
    alcCloseDevice(m_ownDevice);
    m_ownContext = nullptr;
    m_hasLookedForContext = false;
}
