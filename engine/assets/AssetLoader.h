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

/// Owns the application's two catalogs and runs their requests.
class AssetLoader {
public:
    AssetLoader();
    ~AssetLoader();

    static AssetLoader& Get();
    static bool Exists();

    Catalog spaceCatalog, clientCatalog;
    /// The event that Catalog::OnUnreadableFile() returns.
    Event<const std::string&> unreadable;

    /// Works on `load` in every frame until it has completed, starting with the next frame.
    void Add(std::shared_ptr<LoadRequest> load) { m_running.push_back(std::move(load)); }
    /// Loads the job's file in the background, unless it's already loaded.
    void FetchFile(const AssetJob& job) {
        if (!job.Ready()) m_fetcher.Add(job.GetFetch());
    }
    /// Spends a few milliseconds on making assets from loaded files, and calls the handlers of the requests
    /// that are done. Call this once a frame.
    void Update();

    /// Returns the asset for a field {"asset": key} in scene data, or an empty `std::any` if no asset has
    /// this key. Blocks until the asset is loaded. Throws if a catalog has the asset, but it can't be loaded.
    static std::any LoadField(std::type_index type, const std::string& key);

private:
    std::vector<std::shared_ptr<LoadRequest>> m_running;
    /// Buffer for Update(), which would otherwise allocate memory in each frame. Empty between two frames.
    std::vector<std::shared_ptr<LoadRequest>> m_updateBuffer;
    AssetFetcher m_fetcher;
};

/// While this object exists, {"asset": key} fields in scene data are looked up in `catalog` first.
/// `catalogPath`: path of a catalog file that was added with Catalog::LoadCatalog() and is searched before
/// all others, or empty.
class CatalogScope {
public:
    CatalogScope(Catalog* catalog, const std::string& catalogPath);
    ~CatalogScope();
    CatalogScope(const CatalogScope&) = delete;
    CatalogScope& operator=(const CatalogScope&) = delete;

private:
    friend class AssetLoader;
    /// The innermost scope, or null if there is none.
    static CatalogScope* s_current;
    Catalog* const m_catalog;
    const std::string& m_catalogPath;
    /// The scope that applies again after this one.
    CatalogScope* const m_outer;
};

}  // namespace engine
