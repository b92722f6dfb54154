#include "client/player/rig/TeleportEventListener.h"

#include <algorithm>

#include "client/player/camera/PlayerThirdCamera.h"
#include "engine/ui/events/EventSystem.h"
#include "engine/ui/events/InputSource.h"
#include "engine/ui/events/RayCaster.h"

namespace Telvo::Zuzi::QEL::MetaCore::Event {

using engine::ui::InputSource;
using engine::ui::PointerData;
using engine::ui::RaycastResult;

// ---- Pointer events

bool TeleportEventListener::OnGazeEnter(GazeType type) {
    onHoverEnter.Raise(type);
    return Teleport::OnGazeEnter(type);
}

void TeleportEventListener::OnGazeExit(GazeType type) {
    Teleport::OnGazeExit(type);
    onHoverExit.Raise(type);
}

void TeleportEventListener::OnTriggerClick(GazeType type) { onTriggerClick.Raise(type); }
void TeleportEventListener::OnTriggerDown(GazeType type) { onTriggerDown.Raise(type); }
void TeleportEventListener::OnTriggerUp(GazeType type) { onTriggerUp.Raise(type); }

// ---- Taps on the screen

namespace {

/// A tap can reach at most this many colliders under the finger, starting with the nearest.
constexpr size_t MaxHits = 6;

/// Finds the objects under the pointer on canvases. Leaves out objects in the world.
void CastCanvases(const PointerData& pointer, std::vector<RaycastResult>& results) {
    results.clear();
    if (const auto system = engine::ui::EventSystem::Current()) system->RaycastAll(pointer, results);
    std::erase_if(results, [](const RaycastResult& result) {
        return !result.object || !dynamic_cast<engine::ui::GraphicRayCaster*>(result.caster.Get());
    });
}

}  // namespace

const std::vector<std::string> TeleportEventListener::ignoreRemoveRayCastObjName = {"HitAvatarBlocker"};

engine::Camera* TeleportEventListener::ClickCamera() {
    using APPFramework::InputSDK::Player;
    if (!m_thirdCamera && Player::IsInstanceValid())
        m_thirdCamera = Player::Instance()->GetComponent<PlayerThirdCamera>();
    return m_thirdCamera ? m_thirdCamera->thirdCamera.Get() : nullptr;
}

void TeleportEventListener::OnFrame() {
    const InputSource& input = InputSource::Current();
    if (!input.TapBegan()) return;
    engine::Camera* camera = ClickCamera();
    if (!camera) return;

    const auto hits = engine::physics::RaycastAll(camera->ScreenPointToRay(input.TapPosition()),
                                                  engine::physics::Unbounded, clickLayerMask);
    const auto end = hits.begin() + static_cast<ptrdiff_t>(std::min(hits.size(), MaxHits));
    const bool isTapped =
        std::any_of(hits.begin(), end, [&](const engine::RayHit& hit) { return &hit.Object() == &Owner(); });
    if (!isTapped) return;

    // A canvas in front of the object takes the tap.
    PointerData pointer;
    std::vector<RaycastResult> canvasHits;
    const bool isOverCanvas = IsClickOverUI(pointer, canvasHits);
    if (!isOverCanvas) onTriggerClick.Raise(GazeType::Touch);
}

bool TeleportEventListener::IsClickOverUI(PointerData& eventData,
                                          std::vector<RaycastResult>& raycastResults) {
    eventData.position = InputSource::Current().TapPosition();
    CastCanvases(eventData, raycastResults);
    const auto& ignored = ignoreRemoveRayCastObjName;
    std::erase_if(raycastResults, [&](const RaycastResult& result) {
        return std::find(ignored.begin(), ignored.end(), result.object->Name()) != ignored.end();
    });
    return !raycastResults.empty();
}

/// Returns whether the only finger on the screen has touched a canvas in this frame. Unlike IsClickOverUI(),
/// also counts the objects in `ignoreRemoveRayCastObjName`.
bool TeleportEventListener::IsClickOverUI2() {
    const auto& touches = InputSource::Current().Touches();
    const bool isNewSingleTouch =
        touches.size() == 1 && touches.front().phase == engine::ui::TouchPhase::Began;
    if (!isNewSingleTouch) return false;

    PointerData finger;
    finger.position = touches.front().position;
    std::vector<RaycastResult> results;
    CastCanvases(finger, results);
    return !results.empty();
}

}  // namespace Telvo::Zuzi::QEL::MetaCore::Event
