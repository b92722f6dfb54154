#include "session/Scenery.h"

#include "client/backend/Deployment.h"
#include "client/entrance/loading/SceneLoadingManager.h"
#include "client/facade/GlobalData.h"
#include "client/scene/streaming/PrefabHandlerManager.h"

namespace Hotfix {

using Telvo::VR::Vask::PrefabHandlerManager;
using Telvo::Zuzi::QEL::Loading::LoadingMessages;

namespace {

/// Lets the pieces of the space (see Scenery.h) load if their level is at most `level`. Pieces that are
/// created later, such as those of the next space, wait for the next LoadPiecesUpTo().
void LoadPiecesUpTo(int32_t level) {
    PrefabHandlerManager::Instance()->StartLoadPrefab(level);
    PrefabHandlerManager::Instance()->StopLoadPrefab();
}

}  // namespace

void Scenery::OnCreated() {
    // Let screens in the world play only films from our own web host.
    Telvo::VR::Vask::GlobalData::Instance().PlayerWhiteDomains = {
        Telvo::Zuzi::QEL::Deployment::Read().webHost};
    // Load the space's pieces from the client's own content, not from a package.
    PrefabHandlerManager::Instance()->customResource = false;

    const auto onLoadingScreenClosed = [this](bool hasArrived) {
        m_pieces.Stop();
        if (hasArrived) m_pieces = StartTask(LoadPieces());
    };
    const auto onPiecesLoaded = [this] { m_loaded(); };
    engine::MessageBus& bus = engine::MessageBus::Get();
    bus.Subscribe(LoadingMessages::OnLoadingPanelEnd, {this, onLoadingScreenClosed}, /*immediate=*/true);
    bus.Subscribe(PrefabHandlerManager::OnBigWorldFirstTimeLoadFinished, {this, onPiecesLoaded},
                  /*immediate=*/true);
}

engine::Task<> Scenery::LoadPieces() {
    // Maximum time to wait for the pieces of level 0, in seconds. If no piece is near the user, m_loaded is
    // never completed.
    constexpr double Patience = 4;
    m_loaded = {};
    LoadPiecesUpTo(0);
    co_await m_loaded.WithTimeout(Patience);

    // Don't start level 1 earlier: each start resets the count of pieces that m_loaded waits for.
    LoadPiecesUpTo(1);
}

}  // namespace Hotfix
