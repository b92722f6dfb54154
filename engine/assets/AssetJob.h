#pragma once

#include <any>
#include <exception>
#include <memory>
#include <string>

#include "engine/assets/AssetFetch.h"

namespace engine {

/// One asset on its way from a file, shared by all who want it. Main thread only.
class AssetJob {
public:
    /// Of one file and type there is one job at a time, and an asset that somebody still holds isn't made
    /// again. Without a kind it only brings the file onto the device.
    static std::shared_ptr<AssetJob> For(const std::string& key, const AssetKinds::Entry* kind,
                                         std::unique_ptr<AssetFile> file);

    const std::string& Key() const { return m_fetch->key; }
    const std::shared_ptr<AssetFetch>& Fetch() const { return m_fetch; }
    /// Whether Take() will not wait for a file.
    bool Ready() const { return m_asset.has_value() || (m_source ? m_source->Ready() : m_fetch->Ready()); }
    /// 0 to 1.
    float Progress() const;

    /// The asset, of the kind's type; empty without a kind. Blocks until the file is there, and throws when
    /// there is none.
    std::any Take();
    /// None before it was taken.
    const std::any* Made() const { return m_asset.has_value() ? &m_asset : nullptr; }

private:
    AssetJob(const AssetKinds::Entry* kind, std::shared_ptr<AssetJob> source,
             std::shared_ptr<AssetFetch> fetch)
        : m_kind(kind), m_source(std::move(source)), m_fetch(std::move(fetch)) {}
    std::any Make();

    const AssetKinds::Entry* const m_kind;
    /// Gives the asset that this one is made of; then the fetch is the source's.
    const std::shared_ptr<AssetJob> m_source;
    const std::shared_ptr<AssetFetch> m_fetch;
    std::any m_asset;
    std::exception_ptr m_error;
    bool m_making = false;
};

}  // namespace engine
