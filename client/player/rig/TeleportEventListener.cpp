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

/// A tap goes through the colliders under the finger, but reaches only this many of them, the nearest.
constexpr size_t MaxTappedColliders = 6;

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

/// Returns the third-person camera, in whose view the user taps objects, or null while there is none.
engine::Camera* TeleportEventListener::FindThirdCamera() {
    using APPFramework::InputSDK::Player;
    if (!m_thirdCamera && Player::IsInstanceValid())
        m_thirdCamera = Player::Instance()->GetComponent<PlayerThirdCamera>();
    return m_thirdCamera ? m_thirdCamera->thirdCamera.Get() : nullptr;
}

/// Raises `onTriggerClick` if the user taps the object in the view of the third-person camera.
void TeleportEventListener::OnFrame() {
    const InputSource& input = InputSource::Current();
    if (!input.TapBegan()) return;
    engine::Camera* camera = FindThirdCamera();
    if (!camera) return;

    const auto hits = engine::physics::RaycastAll(camera->ScreenPointToRay(input.TapPosition()),
                                                  engine::physics::Unbounded, clickLayerMask);
    // The tap also reaches this object behind others, if it's among the nearest ones.
    const auto end = hits.begin() + static_cast<ptrdiff_t>(std::min(hits.size(), MaxTappedColliders));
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
    // Objects with these names let taps through to the world.
    const auto& passable = ignoreRemoveRayCastObjName;
    std::erase_if(raycastResults, [&](const RaycastResult& result) {
        return std::find(passable.begin(), passable.end(), result.object->Name()) != passable.end();
    });
    return !raycastResults.empty();
}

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
