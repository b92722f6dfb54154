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
    constexpr uint64_t SmallestWeight = 1000;
    double loadedBytes = 0, allBytes = 0;
    for (const std::shared_ptr<AssetJob>& job : m_jobs) {
        const auto size = static_cast<double>(std::max(job->GetFetch()->file->Size(), SmallestWeight));
        loadedBytes += size * job->Progress();
        allBytes += size;
    }
    return allBytes == 0 ? 0 : static_cast<float>(loadedBytes / allBytes);
}

void LoadRequest::Wait() { MakeAssets(/*isTimeUp=*/nullptr); }

/// Makes assets until `isTimeUp` returns true or the next asset's file isn't ready. If `isTimeUp` is null,
/// blocks until all assets are made.
void LoadRequest::MakeAssets(const std::function<bool()>& isTimeUp) {
    // Do nothing if the application has ended. Also do nothing if this function is already running for this
    // request: it can create objects, and their callbacks may call Wait() for the same request.
    if (m_isMakingAssets || !AssetLoader::Exists()) return;

    m_isMakingAssets = true;
    // Assets that refer to others by {"asset": key} find them in the catalog of this request.
    const CatalogScope scope(m_catalog, m_catalogPath);
    const bool hasTimeLimit = isTimeUp != nullptr;
    while (!Done()) {
        // With a time limit, don't block until the next file has arrived.
        if (hasTimeLimit && !m_jobs[m_nextJob]->Ready()) break;
        MakeNextAsset();
        if (hasTimeLimit && isTimeUp()) break;
    }
    m_isMakingAssets = false;
}

/// Makes the next asset of `m_jobs`. Ends the request after the last asset, or if an asset fails that the
/// request can't do without.
void LoadRequest::MakeNextAsset() {
    const std::shared_ptr<AssetJob> job = m_jobs[m_nextJob];
    ++m_nextJob;
    // The requested asset comes last. All others are its dependencies.
    const bool isRequestedAsset = m_nextJob == m_jobs.size();

    try {
        std::any asset = job->GetAsset();
        if (isRequestedAsset) {
            UseAsset(asset);
            // UseAsset() may have ended the request with an error.
            if (!Done()) End(LoadStatus::Succeeded);
        }
    } catch (const std::exception& error) {
        const std::string reason = "\"" + job->Key() + "\" can't be loaded: " + error.what();
        if (const auto* networkError = dynamic_cast<const NetworkError*>(&error))
            m_networkStatus = networkError->Status();  // tells callers whether to try again
        if (m_needsAll || isRequestedAsset) End(LoadStatus::Failed, reason);
        LogError("{0}", reason);
    }
}

/// Sets the result of the request. AssetLoader::Update() calls the handlers.
void LoadRequest::End(LoadStatus status, std::string error) {
    m_status = status;
    m_error = std::move(error);
    m_jobs.clear();
}

void LoadRequest::Then(Delegate<void(LoadRequest&)> handler) {
    m_handlers.push_back(std::move(handler));
    if (!m_completed || !AssetLoader::Exists()) return;

    // The request has completed already. Let the loader complete it again, which calls the new handler. The
    // loader does that in the next frame, because it skips requests whose start frame is the current one.
    m_startFrame = Application::Get().clock.FrameCount();
    // The loader has the request already if other handlers are waiting too.
    const bool isOnlyHandler = m_handlers.size() == 1;
    if (isOnlyHandler) AssetLoader::Get().Add(shared_from_this());
}

/// Calls the handlers. Tasks that `co_await` this request check `m_completed`, and continue as well.
void LoadRequest::Complete() {
    m_completed = true;
    // Handlers can add new ones, which are called in the next frame.
    const auto handlers = std::exchange(m_handlers, {});
    for (const auto& handler : handlers) {
        CatchAndLog("Callback of a load request", [&] { handler(*this); });
    }
}

/// Creates an object from the loaded template.
void InstanceLoad::UseAsset(std::any& asset) {
    const auto source = std::any_cast<Asset<Template>>(asset);
    const bool isParentDestroyed = m_parent.WasSet() && !m_parent;
    if (isParentDestroyed) {
        End(LoadStatus::Failed, "The parent of the new object has been destroyed");
        return;
    }

    m_result = engine::Instantiate(source->Root(), m_parent.Get());
    m_catalog->KeepTemplateLoaded(m_result, source);
}

/// Prepares the loaded scene, and opens it unless the caller wants to do that later.
void SceneLoad::UseAsset(std::any& asset) {
    m_content = std::make_unique<Template>(*std::any_cast<Asset<JsonData>>(asset), m_name);
    if (m_activate) Activate();
}

void SceneLoad::Activate() {
    // The scene isn't loaded yet, or it was opened before.
    if (!m_content) return;

    // The scene's objects find their assets in the catalog of this request.
    const CatalogScope scope(m_catalog, m_catalogPath);
    const std::unique_ptr<Template> content = std::move(m_content);
    Scenes::Get().Open(m_name, *content, m_mode);
}

void PreloadedAssets::UseAsset(std::any& /*asset*/) {
    // Keep the jobs, which hold the assets: the request itself forgets them when it ends.
    m_keptJobs = m_jobs;
}

/// Returns the preloaded 3D models. Other templates than models aren't preloaded.
std::vector<Asset<Template>> PreloadedAssets::Models() const {
    std::vector<Asset<Template>> models;
    for (const std::shared_ptr<AssetJob>& job : m_keptJobs) {
        // Skip assets that couldn't be loaded. Their errors have been logged.
        if (const std::any* asset = job->AssetIfLoaded()) {
            if (const auto* model = std::any_cast<Asset<Template>>(asset)) models.push_back(*model);
        }
    }
    return models;
}

}  // namespace engine
