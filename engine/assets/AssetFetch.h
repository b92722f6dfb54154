#pragma once

#include <any>
#include <atomic>
#include <condition_variable>
#include <exception>
#include <memory>
#include <mutex>
#include <string>

#include "engine/assets/AssetFile.h"
#include "engine/assets/AssetKinds.h"

namespace engine {

/// The part of an AssetJob that can run on any thread: downloads the asset's file if it isn't on the device,
/// then reads and decodes it.
class AssetFetch {
public:
    AssetFetch(std::string key, const AssetKinds::Entry* kind, std::unique_ptr<AssetFile> file)
        : key(std::move(key)), kind(kind), file(std::move(file)) {}

    const std::string key;
    /// The kind whose `read` function decodes the file. If it's null, the file is only downloaded.
    const AssetKinds::Entry* const kind;
    const std::unique_ptr<AssetFile> file;

    enum class Step { Read, Download, None };
    /// Returns the step that RunNextStep() runs next; `None` when all steps are done or one has failed.
    Step NextStep() const { return m_next; }
    /// Runs the next step on the calling thread. Returns false if there is none, or if another thread is
    /// running it.
    bool RunNextStep();
    /// Blocks until Ready() is true. Runs the remaining steps on this thread, unless another thread is
    /// already running them.
    void Wait();
    bool Ready() const { return m_next == Step::None; }

    // Results, valid once Ready() is true. `parts`: the result of the kind's `read` function. The main thread
    // has to move it out, so that assets in it aren't destroyed on another thread. `error`: why a step
    // failed, or null.
    std::any parts;
    std::exception_ptr error;

private:
    Step Read();
    Step Download();

    std::atomic<Step> m_next{Step::Read};
    /// Whether a thread is running a step.
    bool m_isBusy = false;
    bool m_wasDownloaded = false;
    std::mutex m_mutex;
    std::condition_variable m_changed;
};

/// Runs AssetFetch steps in the background. Files are read and decoded on the shared WorkPool. Downloads have
/// a few threads of their own, because waiting for the network would block the pool.
class AssetFetcher {
public:
    AssetFetcher();
    /// Aborts all downloads, and blocks until no step is running any more.
    ~AssetFetcher();

    void Add(const std::shared_ptr<AssetFetch>& fetch);

private:
    struct Shared;
    const std::shared_ptr<Shared> m_shared;
};

}  // namespace engine
