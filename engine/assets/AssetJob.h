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

/// The part of a job that any thread may do: the file, and the asset when its kind allows it.
class AssetFetch {
public:
    AssetFetch(std::string key, const AssetKinds::Entry* kind, std::unique_ptr<AssetFile> file)
        : key(std::move(key)), kind(kind), file(std::move(file)) {}

    const std::string key;
    /// None to bring the file onto the device and no more.
    const AssetKinds::Entry* const kind;
    const std::unique_ptr<AssetFile> file;

    /// Does it, unless somebody has begun.
    void Run();
    void Wait();
    bool Ready() const { return m_ready; }

    // What came of it, once it's ready. The main thread takes it away, since assets must end there.
    std::string bytes;
    std::any asset;
    std::exception_ptr error;

private:
    std::atomic<bool> m_begun{false}, m_ready{false};
    std::mutex m_mutex;
    std::condition_variable m_changed;
};

/// One asset on its way from a file, shared by all who want it. Main thread only.
class AssetJob {
public:
    /// Of one file and type there is one job at a time, and an asset that somebody still holds isn't made
    /// again. Without a kind it only brings the file onto the device.
    static std::shared_ptr<AssetJob> For(const std::string& key, const AssetKinds::Entry* kind,
                                         std::unique_ptr<AssetFile> file);

    const std::string& Key() const { return m_fetch->key; }
    const std::shared_ptr<AssetFetch>& Fetch() const { return m_fetch; }
    bool Ready() const { return m_asset.has_value() || m_fetch->Ready(); }
    /// 0 to 1.
    float Progress() const;

    /// The asset, of the kind's type; empty without a kind. Blocks until the file is there, and throws when
    /// there is none.
    std::any Take();

private:
    explicit AssetJob(std::shared_ptr<AssetFetch> fetch) : m_fetch(std::move(fetch)) {}

    const std::shared_ptr<AssetFetch> m_fetch;
    std::any m_asset;
    bool m_making = false;
};

}  // namespace engine
