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
    // This only affects pieces that are created later: those above go on loading.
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
    const auto onPiecesLoaded = [this] { m_onPiecesLoaded(); };
    engine::MessageBus& bus = engine::MessageBus::Get();
    bus.Subscribe(LoadingMessages::OnLoadingPanelEnd, {this, onLoadingScreenClosed}, engine::Immediately);
    bus.Subscribe(PrefabHandlerManager::OnBigWorldFirstTimeLoadFinished, {this, onPiecesLoaded},
                  engine::Immediately);
}

/// Loads the pieces of the space near the user: first those of level 0, then those of level 1.
engine::Task<> Scenery::LoadPieces() {
    m_onPiecesLoaded = {};
    LoadPiecesUpTo(0);
    // If no piece of level 0 is near the user, `m_onPiecesLoaded` is never called.
    constexpr double TimeoutSeconds = 4;
    co_await m_onPiecesLoaded.WithTimeout(TimeoutSeconds);

    // Don't start level 1 earlier: each start resets the count of pieces that still have to load.
    LoadPiecesUpTo(1);
}

}  // namespace Hotfix
