#include "session/Scenery.h"

#include "client/backend/Deployment.h"
#include "client/entrance/loading/SceneLoadingManager.h"
#include "client/facade/GlobalData.h"
#include "client/scene/streaming/PrefabHandlerManager.h"

namespace Hotfix {

using Telvo::VR::Vask::PrefabHandlerManager;
using Telvo::Zuzi::QEL::Loading::LoadingMessages;

namespace {

/// Those of the next space wait for their own start.
void Start(int32_t level) {
    PrefabHandlerManager::Instance()->StartLoadPrefab(level);
    PrefabHandlerManager::Instance()->StopLoadPrefab();
}

}  // namespace

void Scenery::OnCreated() {
    // Screens in the world play the product's own films.
    Telvo::VR::Vask::GlobalData::Instance().PlayerWhiteDomains = {
        Telvo::Zuzi::QEL::Deployment::Read().webHost};
    // The pieces come with the client.
    PrefabHandlerManager::Instance()->customResource = false;
    const auto arrived = [this](bool stands) {
        m_pieces.Stop();
        if (stands) m_pieces = StartTask(ShowPieces());
    };
    engine::MessageBus& bus = engine::MessageBus::Get();
    bus.Subscribe(LoadingMessages::OnLoadingPanelEnd, {this, arrived}, true);
    bus.Subscribe(PrefabHandlerManager::OnBigWorldFirstTimeLoadFinished, {this, [this] { m_loaded(); }},
                  true);
}

engine::Task<> Scenery::ShowPieces() {
    // Nothing is posted when no piece was near.
    constexpr double Patience = 4;
    m_loaded = {};
    Start(0);
    co_await m_loaded.Within(Patience);
    // Each start counts anew, so the second level waits for the first.
    Start(1);
}

}  // namespace Hotfix
