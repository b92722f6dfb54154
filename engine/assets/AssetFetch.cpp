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
        if (m_isBusy || Ready()) return false;
        m_isBusy = true;
    }

    // If the step throws, no other step follows.
    Step next = Step::None;
    try {
        next = m_next == Step::Download ? Download() : Read();
    } catch (...) {
        error = std::current_exception();
    }

    std::lock_guard lock(m_mutex);
    m_isBusy = false;
    m_next = next;
    m_changed.notify_all();
    return true;
}

/// Reads the file and decodes it into `parts`. Returns `Download` as the next step if the file isn't on the
/// device yet.
AssetFetch::Step AssetFetch::Read() {
    const bool onlyDownloads = !kind;
    if (onlyDownloads) return file->IsOnDevice() ? Step::None : Step::Download;

    std::optional<std::string> bytes = file->Read();
    if (bytes) {
        parts = kind->read(std::move(*bytes), key);
        return Step::None;
    }

    // Don't download the file a second time.
    if (m_wasDownloaded)
        throw std::runtime_error("its file was downloaded, but can't be read from the cache");
    return Step::Download;
}

/// Downloads the file into the cache. Returns the next step, which reads the file if it is needed now.
AssetFetch::Step AssetFetch::Download() {
    file->Download();
    m_wasDownloaded = true;
    return kind ? Step::Read : Step::None;
}

void AssetFetch::Wait() {
    while (!Ready()) {
        // This does nothing if another thread is running a step. Wait for that thread then.
        RunNextStep();
        std::unique_lock lock(m_mutex);
        m_changed.wait(lock, [this] { return !m_isBusy; });
    }
}

// --- Threads

/// State shared by all threads. Tasks on the WorkPool keep it alive, because they may run after the
/// AssetFetcher has been destroyed.
struct AssetFetcher::Shared : std::enable_shared_from_this<Shared> {
    std::mutex mutex;
    /// Notified when `stopped` is set, when a download is added, and when a step has ended.
    std::condition_variable changed;
    bool stopped = false;
    /// Fetches of which a thread is running a step right now.
    std::vector<std::shared_ptr<AssetFetch>> running;
    /// Fetches that wait for a download thread.
    std::deque<std::shared_ptr<AssetFetch>> downloads;
    std::vector<std::thread> downloadThreads;

    /// Lets another thread run the next step of `fetch`, if there is one. Downloads don't use the WorkPool,
    /// because waiting for the network would block it. Call this and RunStep() with `mutex` locked.
    void QueueNextStep(const std::shared_ptr<AssetFetch>& fetch) {
        if (fetch->NextStep() == AssetFetch::Step::Read) {
            WorkPool::Shared().Run([self = shared_from_this(), fetch] {
                std::unique_lock lock(self->mutex);
                self->RunStep(fetch, lock);
            });
        } else if (fetch->NextStep() == AssetFetch::Step::Download) {
            constexpr size_t MaxDownloadThreads = 4;
            downloads.push_back(fetch);
            if (downloadThreads.size() < MaxDownloadThreads)
                downloadThreads.emplace_back([this] { ProcessDownloads(); });
            changed.notify_all();  // wakes up the download threads
        }
    }
    /// Runs the next step of `fetch` on this thread, and queues the step after it. `lock`: the lock of
    /// `mutex`, which is released while the step runs.
    void RunStep(const std::shared_ptr<AssetFetch>& fetch, std::unique_lock<std::mutex>& lock) {
        if (stopped) return;

        // The destructor of AssetFetcher aborts the downloads in `running`, and waits until it's empty.
        running.push_back(fetch);
        lock.unlock();
        const bool hasRunStep = fetch->RunNextStep();
        lock.lock();
        std::erase(running, fetch);
        changed.notify_all();

        // If `hasRunStep` is false, another thread is working on this fetch. That thread also runs the
        // remaining steps.
        if (hasRunStep && !stopped) QueueNextStep(fetch);
    }
    /// The loop of a download thread.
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

    // Wake up the idle download threads, which then end.
    m_shared->changed.notify_all();

    // Wait for the steps that are still running.
    m_shared->changed.wait(lock, [this] { return m_shared->running.empty(); });
    lock.unlock();
    for (std::thread& thread : m_shared->downloadThreads) thread.join();
}

void AssetFetcher::Add(const std::shared_ptr<AssetFetch>& fetch) {
    std::lock_guard lock(m_shared->mutex);
    m_shared->QueueNextStep(fetch);
}

}  // namespace engine
