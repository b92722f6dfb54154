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

/// The part of a job that any thread may do: bringing the file onto the device, and reading it.
class AssetFetch {
public:
    AssetFetch(std::string key, const AssetKinds::Entry* kind, std::unique_ptr<AssetFile> file)
        : key(std::move(key)), kind(kind), file(std::move(file)) {}

    const std::string key;
    /// None to bring the file onto the device and no more.
    const AssetKinds::Entry* const kind;
    const std::unique_ptr<AssetFile> file;

    enum class Step { Read, Download, None };
    /// What comes next.
    Step Next() const { return m_next; }
    /// Does it. False when another thread is at it, or nothing is left.
    bool Advance();
    /// Blocks until it's ready, and does what nobody has begun.
    void Wait();
    bool Ready() const { return m_next == Step::None; }

    // What came of it, once it's ready. The main thread takes it away, since assets must end there.
    std::any parts;
    std::exception_ptr error;

private:
    Step Read();
    Step Download();

    std::atomic<Step> m_next{Step::Read};
    bool m_busy = false, m_downloaded = false;
    std::mutex m_mutex;
    std::condition_variable m_changed;
};

/// The threads that fetch: files are read on the engine's pool, and a few threads of their own wait for the
/// network.
class AssetFetcher {
public:
    AssetFetcher();
    /// Ends all downloads, and waits for what is being read.
    ~AssetFetcher();

    void Add(const std::shared_ptr<AssetFetch>& fetch);

private:
    struct Shared;
    const std::shared_ptr<Shared> m_shared;
};

}  // namespace engine
