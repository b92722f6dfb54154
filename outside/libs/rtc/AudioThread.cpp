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
    return names && *names && (std::strcmp(names, "ALSA Default") != 0 || names[std::strlen(names) + 1]);
}

}  // namespace

void AudioThread::Post(std::function<void()> work) {
    {
        std::lock_guard lock(m_mutex);
        m_works.push_back(std::move(work));
    }
    m_news.notify_all();
    if (!m_thread.joinable()) m_thread = std::thread([this] { Run(); });
}

void AudioThread::End() {
    if (!m_thread.joinable()) return;
    {
        std::lock_guard lock(m_mutex);
        m_over = true;
    }
    m_news.notify_all();
    m_thread.join();
    m_over = false;
}

void AudioThread::Run() {
    using Clock = std::chrono::steady_clock;
    auto last = Clock::now();
    std::unique_lock lock(m_mutex);
    for (bool busy = true; !m_over || !m_works.empty();) {
        const auto called = [this] { return m_over || !m_works.empty(); };
        if (busy) {
            m_news.wait_until(lock, last + StepTime, [this] { return m_over; });
        } else {
            m_news.wait(lock, called);
            last = Clock::now();
        }
        const std::vector<std::function<void()>> works = std::exchange(m_works, {});
        lock.unlock();
        ALCcontext* context = MakeContextCurrent();
        for (const auto& work : works) work();
        const auto now = Clock::now();
        busy = m_step(std::chrono::duration<float>(now - last).count(), context);
        last = now;
        lock.lock();
    }
    lock.unlock();
    alcSetThreadContext(nullptr);
    if (!m_context) return;
    if (alcGetCurrentContext() == m_context) alcMakeContextCurrent(nullptr);
    alcDestroyContext(m_context);
    alcCloseDevice(m_device);
    m_context = nullptr;
    m_hadContext = false;
}

ALCcontext* AudioThread::MakeContextCurrent() {
    alcSetThreadContext(nullptr);
    ALCcontext* current = alcGetCurrentContext();
    if (!current && !m_hadContext && HasSoundCard()) {
        m_device = alcOpenDevice(nullptr);
        current = m_context = m_device ? alcCreateContext(m_device, nullptr) : nullptr;
        if (current) alcMakeContextCurrent(current);
    }
    m_hadContext = true;
    return current && alcSetThreadContext(current) ? current : nullptr;
}
