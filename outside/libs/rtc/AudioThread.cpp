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
    m_isEnding = false;
}

void AudioThread::Run() {
    using Clock = std::chrono::steady_clock;
    auto lastStep = Clock::now();
    // Whether the last step has left something to do.
    bool isBusy = true;

    std::unique_lock lock(m_mutex);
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

ALCcontext* AudioThread::MakeContextCurrent() {
    // Without a context of its own, this thread sees the one of the process.
    alcSetThreadContext(nullptr);
    ALCcontext* current = alcGetCurrentContext();

    // If the process has no context when this thread starts, create one. Later, don't try again.
    const bool mayCreate = !current && !m_hasLookedForContext;
    if (mayCreate && HasSoundCard()) {
        m_device = alcOpenDevice(nullptr);
        m_context = m_device ? alcCreateContext(m_device, nullptr) : nullptr;
        current = m_context;
        if (current) alcMakeContextCurrent(current);
    }
    m_hasLookedForContext = true;

    const bool isCurrent = current && alcSetThreadContext(current);
    return isCurrent ? current : nullptr;
}

void AudioThread::ReleaseContext() {
    alcSetThreadContext(nullptr);
    const bool isOwnContext = m_context != nullptr;
    if (!isOwnContext) return;

    // Another part of the process may have made its own context current in the meantime.
    if (alcGetCurrentContext() == m_context) alcMakeContextCurrent(nullptr);
    alcDestroyContext(m_context);
    alcCloseDevice(m_device);
    m_context = nullptr;
    m_hasLookedForContext = false;
}
