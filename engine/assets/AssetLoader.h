#pragma once

#include <any>
#include <memory>
#include <string>
#include <typeindex>
#include <vector>

#include "engine/assets/AssetJob.h"
#include "engine/assets/Catalog.h"
#include "engine/base/Event.h"

namespace engine {

/// The two catalogs of the application, and all that they are loading.
class AssetLoader {
public:
    AssetLoader();
    ~AssetLoader();

    static AssetLoader& Get();
    static bool Exists();

    Catalog shared, internal;
    /// See Catalog::Unreadable().
    Event<const std::string&> unreadable;

    /// Sees to the load from the next frame on until it has completed.
    void Add(std::shared_ptr<Loading> load) { m_running.push_back(std::move(load)); }
    /// To the threads that fetch files.
    void Fetch(const AssetJob& job) {
        if (!job.Ready()) m_fetcher.Add(job.Fetch());
    }
    /// Once a frame: works for a while, then completes what is done.
    void Step();

    /// What {"asset": key} means in scene data. Throws when there is no such asset.
    static std::any LoadField(std::type_index type, const std::string& key);

private:
    std::vector<std::shared_ptr<Loading>> m_running;
    /// Empty; its memory serves the next frame.
    std::vector<std::shared_ptr<Loading>> m_spare;
    AssetFetcher m_fetcher;
};

/// While it lives, scene data find their assets in this catalog first.
class CatalogScope {
public:
    CatalogScope(Catalog* catalog, const std::string& file);
    ~CatalogScope();
    CatalogScope(const CatalogScope&) = delete;
    CatalogScope& operator=(const CatalogScope&) = delete;

private:
    friend class AssetLoader;
    static CatalogScope* s_current;
    Catalog* const m_catalog;
    const std::string& m_file;
    CatalogScope* const m_outer;
};

}  // namespace engine
