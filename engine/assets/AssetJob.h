#pragma once

#include <any>
#include <exception>
#include <memory>
#include <string>

#include "engine/assets/AssetFetch.h"

namespace engine {

/// Loads one asset from its file. All requests for the same asset share one job. Main thread only.
class AssetJob {
public:
    /// Returns the job for this file and asset type, or a new one if there is none. An asset that is still in
    /// use isn't loaded again. If `kind` is null, the job only downloads the file.
    static std::shared_ptr<AssetJob> FindOrCreate(const std::string& key, const AssetKinds::Entry* kind,
                                                  std::unique_ptr<AssetFile> file);

    const std::string& Key() const { return m_fetch->key; }
    const std::shared_ptr<AssetFetch>& GetFetch() const { return m_fetch; }
    /// Returns whether GetAsset() can run without waiting for a file.
    bool Ready() const { return m_asset.has_value() || (m_source ? m_source->Ready() : m_fetch->Ready()); }
    /// Returns the progress of the download, from 0 to 1.
    float Progress() const;

    /// Returns the asset: an `Asset<T>` of the kind's type, or an empty `std::any` if the job has no kind.
    /// Blocks until the file has been read. Throws if the asset can't be loaded.
    std::any GetAsset();
    /// Returns the asset, or null if it hasn't been made yet. Never blocks.
    const std::any* AssetIfLoaded() const { return m_asset.has_value() ? &m_asset : nullptr; }

private:
    AssetJob(const AssetKinds::Entry* kind, std::shared_ptr<AssetJob> source,
             std::shared_ptr<AssetFetch> fetch)
        : m_kind(kind), m_source(std::move(source)), m_fetch(std::move(fetch)) {}
    std::any MakeAsset();

    const AssetKinds::Entry* const m_kind;
    /// The job of the asset from which this one is made, as a Sprite is made from a Texture. Both jobs share
    /// `m_fetch`. Null for an asset that is made directly from its file.
    const std::shared_ptr<AssetJob> m_source;
    const std::shared_ptr<AssetFetch> m_fetch;
    std::any m_asset;
    /// Why the asset couldn't be made. Each further GetAsset() throws it again.
    std::exception_ptr m_error;
    bool m_isBeingMade = false;
};

}  // namespace engine
