#include "outside/sdk/SdkThread.h"

#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>

#include "engine/base/Log.h"

namespace outside {

namespace {

class SdkThread {
public:
    SdkThread() {
        std::thread([this] { Run(); }).detach();
    }
    void Add(std::function<void()> action) {
        std::lock_guard lock(m_mutex);
        m_actions.push_back(std::move(action));
        m_changed.notify_one();
    }

private:
    void Run() {
        while (true) {
            std::unique_lock lock(m_mutex);
            m_changed.wait(lock, [this] { return !m_actions.empty(); });
            const std::function<void()> action = std::move(m_actions.front());
            m_actions.pop_front();
            // Unlock the mutex first, since the action itself may add others.
            lock.unlock();
            engine::CatchAndLog("Device SDK", action);
        }
    }

    std::mutex m_mutex;
    std::condition_variable m_changed;
    std::deque<std::function<void()>> m_actions;
};

}  // namespace

void OnSdkThread(std::function<void()> action) {
    // Never destroyed: like an SDK's thread on a device, it runs until the process ends.
    static SdkThread& thread = *new SdkThread;
    thread.Add(std::move(action));
}

}  // namespace outside
