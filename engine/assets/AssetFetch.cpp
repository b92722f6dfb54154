#include "engine/assets/AssetFetch.h"

#include <deque>
#include <stdexcept>
#include <thread>
#include <vector>

#include "engine/base/WorkPool.h"

namespace engine {

bool AssetFetch::RunNextStep() {
    {
        std::lock_guard lock(m_mutex);
        if (m_busy || Ready()) return false;
        m_busy = true;
    }
    Step next = Step::None;
    try {
        next = m_next == Step::Download ? Download() : Read();
    } catch (...) {
        error = std::current_exception();
    }
    std::lock_guard lock(m_mutex);
    m_busy = false;
    m_next = next;
    m_changed.notify_all();
    return true;
}

AssetFetch::Step AssetFetch::Read() {
    if (!kind) return file->IsOnDevice() ? Step::None : Step::Download;
    std::optional<std::string> bytes = file->Read();
    if (bytes)
        parts = kind->read(std::move(*bytes), key);
    else if (m_downloaded)
        throw std::runtime_error("its file was downloaded, but can't be read from the cache");
    return bytes ? Step::None : Step::Download;
}

AssetFetch::Step AssetFetch::Download() {
    file->Download();
    m_downloaded = true;
    return kind ? Step::Read : Step::None;
}

void AssetFetch::Wait() {
    while (!Ready()) {
        RunNextStep();
        std::unique_lock lock(m_mutex);
        m_changed.wait(lock, [this] { return !m_busy; });
    }
}

// --- Threads

/// State shared by all threads. Tasks on the WorkPool keep it alive, because they may run after the
/// AssetFetcher has been destroyed.
struct AssetFetcher::Shared : std::enable_shared_from_this<Shared> {
    std::mutex mutex;
    std::condition_variable changed;
    bool stopped = false;
    std::vector<std::shared_ptr<AssetFetch>> running;
    std::deque<std::shared_ptr<AssetFetch>> downloads;
    std::vector<std::thread> threads;

    /// Passes `fetch` to a thread that runs its next step. Call this and RunStep() with `mutex` locked.
    void QueueNextStep(const std::shared_ptr<AssetFetch>& fetch) {
        if (fetch->NextStep() == AssetFetch::Step::Read) {
            WorkPool::Shared().Run([self = shared_from_this(), fetch] {
                std::unique_lock lock(self->mutex);
                self->RunStep(fetch, lock);
            });
        } else if (fetch->NextStep() == AssetFetch::Step::Download) {
            constexpr size_t MostAtOnce = 4;
            downloads.push_back(fetch);
            if (threads.size() < MostAtOnce) threads.emplace_back([this] { ProcessDownloads(); });
            changed.notify_all();
        }
    }
    void RunStep(const std::shared_ptr<AssetFetch>& fetch, std::unique_lock<std::mutex>& lock) {
        if (stopped) return;
        running.push_back(fetch);
        lock.unlock();
        const bool done = fetch->RunNextStep();
        lock.lock();
        std::erase(running, fetch);
        changed.notify_all();
        // If `done` is false, another thread is working on this fetch. That thread also runs the remaining
        // steps.
        if (done && !stopped) QueueNextStep(fetch);
    }
    void ProcessDownloads() {
        std::unique_lock lock(mutex);
        for (;;) {
            changed.wait(lock, [this] { return stopped || !downloads.empty(); });
            if (stopped) return;
            const std::shared_ptr<AssetFetch> fetch = std::move(downloads.front());
            downloads.pop_front();
            RunStep(fetch, lock);
        }
    }
};

AssetFetcher::AssetFetcher() : m_shared(std::make_shared<Shared>()) {}

AssetFetcher::~AssetFetcher() {
    std::unique_lock lock(m_shared->mutex);
    m_shared->stopped = true;
    for (const auto& fetch : m_shared->running) fetch->file->Abort();
    m_shared->changed.notify_all();
    m_shared->changed.wait(lock, [this] { return m_shared->running.empty(); });
    lock.unlock();
    for (std::thread& thread : m_shared->threads) thread.join();
}

void AssetFetcher::Add(const std::shared_ptr<AssetFetch>& fetch) {
    std::lock_guard lock(m_shared->mutex);
    m_shared->QueueNextStep(fetch);
}

}  // namespace engine
