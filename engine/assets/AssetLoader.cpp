#include "engine/assets/AssetLoader.h"

#include <chrono>
#include <stdexcept>

#include "engine/assets/Resources.h"
#include "engine/base/Log.h"
#include "engine/scene/Application.h"

namespace engine {

namespace {

AssetLoader* g_loader = nullptr;

/// How long making assets may hold up a frame. At least one is made in each.
constexpr std::chrono::milliseconds FrameShare(3);

}  // namespace

AssetLoader::AssetLoader() { g_loader = this; }

AssetLoader::~AssetLoader() { g_loader = nullptr; }

AssetLoader& AssetLoader::Get() {
    if (!g_loader) throw std::logic_error("There are no catalogs before assets::Start()");
    return *g_loader;
}

bool AssetLoader::Exists() { return g_loader != nullptr; }

void AssetLoader::Step() {
    if (m_running.empty()) return;
    const auto end = std::chrono::steady_clock::now() + FrameShare;
    const auto enough = [&] { return std::chrono::steady_clock::now() > end; };
    const uint64_t frame = Application::Get().clock.FrameCount();
    // Handlers start new loads, whose turn comes with the next frame.
    std::vector<std::shared_ptr<Loading>> running = std::exchange(m_spare, {});
    running = m_running;
    for (const std::shared_ptr<Loading>& load : running) {
        if (load->m_frame == frame) continue;
        if (!load->Done()) {
            // The share is for all together. What used it up leaves what follows from it to the next frame.
            if (!enough()) load->Advance(enough);
            if (!load->Done() || enough()) continue;
        }
        std::erase(m_running, load);
        load->Complete();
    }
    running.clear();
    m_spare = std::move(running);
}

// --- Fields of scene data

CatalogScope* CatalogScope::s_current = nullptr;

CatalogScope::CatalogScope(Catalog* catalog, const std::string& file)
    : m_catalog(catalog), m_file(file), m_outer(std::exchange(s_current, this)) {}

CatalogScope::~CatalogScope() { s_current = m_outer; }

std::any AssetLoader::LoadField(std::type_index type, const std::string& key) {
    const CatalogScope* scope = CatalogScope::s_current;
    if (scope && scope->m_catalog) {
        if (const auto job = scope->m_catalog->JobFor(key, type, scope->m_file)) return job->Take();
    }
    if (g_loader) {
        for (Catalog* catalog : {&g_loader->internal, &g_loader->shared}) {
            if (const auto job = catalog->JobFor(key, type, "")) return job->Take();
        }
    }
    return Resources::Find(key, type);
}

}  // namespace engine
