#include "engine/assets/Loading.h"

#include "engine/assets/AssetLoader.h"
#include "engine/base/Log.h"
#include "engine/net/Http.h"
#include "engine/scene/Application.h"

namespace engine {

Loading::~Loading() = default;

float Loading::Progress() const {
    if (m_status == LoadStatus::Succeeded) return 1;
    // By size; a file of unknown size counts like a small one.
    double done = 0, all = 0;
    for (const std::shared_ptr<AssetJob>& job : m_jobs) {
        const auto size = static_cast<double>(std::max<uint64_t>(job->Fetch()->file->Size(), 1000));
        done += size * job->Progress();
        all += size;
    }
    return all == 0 ? 0 : static_cast<float>(done / all);
}

void Loading::Wait() { Advance(nullptr); }

void Loading::Advance(const std::function<bool()>& enough) {
    // A new object's callback may wait for the very load that makes it; and nothing loads after the
    // application's end.
    if (m_advancing || !AssetLoader::Exists()) return;
    m_advancing = true;
    const CatalogScope scope(m_catalog, m_file);
    while (!Done()) {
        const std::shared_ptr<AssetJob> job = m_jobs[m_next];
        if (enough && !job->Ready()) break;
        const bool last = ++m_next == m_jobs.size();
        try {
            std::any asset = job->Take();
            if (last) {
                Finish(asset);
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

void Loading::End(LoadStatus status, std::string error) {
    m_status = status;
    m_error = std::move(error);
    m_jobs.clear();
}

void Loading::Then(Delegate<void(Loading&)> handler) {
    m_handlers.push_back(std::move(handler));
    if (!m_completed || !AssetLoader::Exists()) return;
    m_frame = Application::Get().clock.FrameCount();
    if (m_handlers.size() == 1) AssetLoader::Get().Add(shared_from_this());
}

void Loading::Complete() {
    m_completed = true;
    for (const auto& handler : std::exchange(m_handlers, {})) {
        Guarded("Load handler", [&] { handler(*this); });
    }
}

void InstanceLoad::Finish(std::any& asset) {
    const auto source = std::any_cast<Asset<Template>>(asset);
    if (m_parent.WasSet() && !m_parent)
        return End(LoadStatus::Failed, "The object above the new one is gone");
    m_result = engine::Instantiate(source->Root(), m_parent.Get());
    m_catalog->Keep(m_result, source);
}

void SceneLoad::Finish(std::any& asset) {
    m_content = std::make_unique<Template>(*std::any_cast<Asset<JsonData>>(asset), m_name);
    if (m_activate) Activate();
}

void SceneLoad::Activate() {
    if (!m_content) return;
    const CatalogScope scope(m_catalog, m_file);
    const std::unique_ptr<Template> content = std::move(m_content);
    Scenes::Get().Open(m_name, *content, m_mode);
}

void Preparation::Finish(std::any& /*asset*/) { m_kept = m_jobs; }

std::vector<Asset<Template>> Preparation::Models() const {
    std::vector<Asset<Template>> models;
    for (const std::shared_ptr<AssetJob>& job : m_kept) {
        // What can't be had was reported.
        if (const std::any* asset = job->Made()) {
            if (const auto* model = std::any_cast<Asset<Template>>(asset)) models.push_back(*model);
        }
    }
    return models;
}

}  // namespace engine
