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
    if (!playerThirdCamerapri && Player::IsInstanceValid())
        playerThirdCamerapri = Player::Instance()->GetComponent<PlayerThirdCamera>();
    return playerThirdCamerapri ? playerThirdCamerapri->thirdCamera.Get() : nullptr;
}

void TeleportEventListener::OnFrame() {
    const InputSource& input = InputSource::Current();
    if (!input.TapBegan()) return;
    engine::Camera* camera = ClickCamera();
    if (!camera) return;
    const auto hits = engine::physics::RaycastAll(camera->ScreenPointToRay(input.TapPosition()),
                                                  engine::physics::Unbounded, clickLayerMask);
    const auto end = hits.begin() + static_cast<ptrdiff_t>(std::min(hits.size(), MaxHits));
    if (std::none_of(hits.begin(), end, [&](const engine::RayHit& hit) { return &hit.Object() == &Owner(); }))
        return;
    PointerData pointer;
    std::vector<RaycastResult> results;
    if (!IsClickOverUI(pointer, results)) onTriggerClick.Raise(GazeType::Touch);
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

bool TeleportEventListener::IsClickOverUI2() {
    const auto& touches = InputSource::Current().Touches();
    if (touches.size() != 1 || touches.front().phase != engine::ui::TouchPhase::Began) return false;
    PointerData finger;
    finger.position = touches.front().position;
    std::vector<RaycastResult> results;
    CastCanvases(finger, results);
    return !results.empty();
}

}  // namespace Telvo::Zuzi::QEL::MetaCore::Event
