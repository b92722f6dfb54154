#include "engine/assets/AssetLoader.h"

#include <chrono>
#include <stdexcept>

#include "engine/assets/Resources.h"
#include "engine/base/Log.h"
#include "engine/scene/Application.h"

namespace engine {

namespace {

AssetLoader* g_loader = nullptr;

/// Time limit for making assets in one frame. Each frame makes at least one, even if that takes longer.
constexpr std::chrono::milliseconds FrameTimeLimit(3);

}  // namespace

AssetLoader::AssetLoader() { g_loader = this; }

AssetLoader::~AssetLoader() { g_loader = nullptr; }

AssetLoader& AssetLoader::Get() {
    if (!g_loader)
        throw std::logic_error(
            "Catalogs can only be used after assets::Start(), and until the application ends");
    return *g_loader;
}

bool AssetLoader::Exists() { return g_loader != nullptr; }

void AssetLoader::Update() {
    if (m_running.empty()) return;

    const auto end = std::chrono::steady_clock::now() + FrameTimeLimit;
    const auto isTimeUp = [&] { return std::chrono::steady_clock::now() > end; };
    const uint64_t frame = Application::Get().clock.FrameCount();

    // Use a copy of the list, because handlers can start new requests. Those begin in the next frame. The
    // copy reuses the memory of the previous frame's copy.
    std::vector<std::shared_ptr<LoadRequest>> running = std::exchange(m_updateBuffer, {});
    running = m_running;
    for (const std::shared_ptr<LoadRequest>& load : running) {
        // No request completes in the frame in which it was made.
        if (load->m_startFrame == frame) continue;

        if (!load->Done()) {
            // All requests share the frame's time limit. If it runs out while this request finishes, the
            // request's handlers run in the next frame.
            if (!isTimeUp()) load->MakeAssets(isTimeUp);
            if (!load->Done() || isTimeUp()) continue;
        }

        std::erase(m_running, load);
        load->Complete();
    }

    running.clear();
    m_updateBuffer = std::move(running);
}

// --- Assets in scene data

CatalogScope* CatalogScope::s_current = nullptr;

CatalogScope::CatalogScope(Catalog* catalog, const std::string& catalogPath)
    : m_catalog(catalog), m_catalogPath(catalogPath), m_outer(std::exchange(s_current, this)) {}

CatalogScope::~CatalogScope() { s_current = m_outer; }

std::any AssetLoader::LoadField(std::type_index type, const std::string& key) {
    // First look in the catalog from which the data with this field was loaded.
    const CatalogScope* scope = CatalogScope::s_current;
    if (scope && scope->m_catalog) {
        const auto job = scope->m_catalog->JobFor(key, type, scope->m_catalogPath);
        if (job) return job->GetAsset();
    }

    if (g_loader) {
        for (Catalog* catalog : {&g_loader->clientCatalog, &g_loader->spaceCatalog}) {
            if (const auto job = catalog->JobFor(key, type, "")) return job->GetAsset();
        }
    }

    return Resources::Find(key, type);
}

}  // namespace engine
