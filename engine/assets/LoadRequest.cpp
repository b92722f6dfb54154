#include "engine/assets/LoadRequest.h"

#include "engine/assets/AssetLoader.h"
#include "engine/base/Log.h"
#include "engine/net/Http.h"
#include "engine/scene/Application.h"

namespace engine {

LoadRequest::~LoadRequest() = default;

float LoadRequest::Progress() const {
    if (m_status == LoadStatus::Succeeded) return 1;
    // Weight the files by size. A file of unknown size counts as a small one.
    double done = 0, all = 0;
    for (const std::shared_ptr<AssetJob>& job : m_jobs) {
        const auto size = static_cast<double>(std::max<uint64_t>(job->GetFetch()->file->Size(), 1000));
        done += size * job->Progress();
        all += size;
    }
    return all == 0 ? 0 : static_cast<float>(done / all);
}

void LoadRequest::Wait() { MakeAssets(nullptr); }

void LoadRequest::MakeAssets(const std::function<bool()>& enough) {
    // Do nothing if the application has ended. Also do nothing if this function is already running for this
    // request: while it creates an object, a callback of that object may wait for the same request.
    if (m_advancing || !AssetLoader::Exists()) return;
    m_advancing = true;
    const CatalogScope scope(m_catalog, m_file);
    while (!Done()) {
        const std::shared_ptr<AssetJob> job = m_jobs[m_next];
        if (enough && !job->Ready()) break;
        const bool last = ++m_next == m_jobs.size();
        try {
            std::any asset = job->GetAsset();
            if (last) {
                UseAsset(asset);
                if (!Done()) End(LoadStatus::Succeeded);
            }
        } catch (const std::exception& error) {
            const std::string reason = "\"" + job->Key() + "\" can't be loaded: " + error.what();
            if (const auto* network = dynamic_cast<const NetworkError*>(&error))
                m_networkStatus = network->Status();
            if (m_needsAll || last) End(LoadStatus::Failed, reason);
            LogError("{0}", reason);
        }
        if (enough && enough()) break;
    }
    m_advancing = false;
}

void LoadRequest::End(LoadStatus status, std::string error) {
    m_status = status;
    m_error = std::move(error);
    m_jobs.clear();
}

void LoadRequest::Then(Delegate<void(LoadRequest&)> handler) {
    m_handlers.push_back(std::move(handler));
    if (!m_completed || !AssetLoader::Exists()) return;
    m_frame = Application::Get().clock.FrameCount();
    if (m_handlers.size() == 1) AssetLoader::Get().Add(shared_from_this());
}

void LoadRequest::Complete() {
    m_completed = true;
    for (const auto& handler : std::exchange(m_handlers, {})) {
        CatchAndLog("Callback of a load request", [&] { handler(*this); });
    }
}

void InstanceLoad::UseAsset(std::any& asset) {
    const auto source = std::any_cast<Asset<Template>>(asset);
    if (m_parent.WasSet() && !m_parent)
        return End(LoadStatus::Failed, "The parent of the new object has been destroyed");
    m_result = engine::Instantiate(source->Root(), m_parent.Get());
    m_catalog->RegisterInstance(m_result, source);
}

void SceneLoad::UseAsset(std::any& asset) {
    m_content = std::make_unique<Template>(*std::any_cast<Asset<JsonData>>(asset), m_name);
    if (m_activate) Activate();
}

void SceneLoad::Activate() {
    if (!m_content) return;
    const CatalogScope scope(m_catalog, m_file);
    const std::unique_ptr<Template> content = std::move(m_content);
    Scenes::Get().Open(m_name, *content, m_mode);
}

void PreloadedAssets::UseAsset(std::any& /*asset*/) { m_kept = m_jobs; }

std::vector<Asset<Template>> PreloadedAssets::Models() const {
    std::vector<Asset<Template>> models;
    for (const std::shared_ptr<AssetJob>& job : m_kept) {
        // Skip assets that couldn't be loaded. Their errors have been logged.
        if (const std::any* asset = job->AssetIfLoaded()) {
            if (const auto* model = std::any_cast<Asset<Template>>(asset)) models.push_back(*model);
        }
    }
    return models;
}

}  // namespace engine
