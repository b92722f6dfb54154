#include "client/player/teleport/MoveTeleport.h"

#include "client/player/teleport/TeleportPoint.h"
#include "engine/base/Log.h"
#include "engine/scene/Application.h"
#include "engine/scene/Scenes.h"

namespace Telvo::APPFramework::InputSDK {

using engine::Maybe;
using engine::Vector2;
using engine::Vector3;

namespace {

/// Seconds after which turning or stepping back repeats while the touchpad or the thumbstick is held.
constexpr double touchpadActionInterval = 1;

engine::Ref<MoveTeleport>& StoredInstance() {
    static engine::Ref<MoveTeleport>& instance = *new engine::Ref<MoveTeleport>;
    return instance;
}

void Hide(const engine::Ref<engine::SceneObject>& object) {
    if (object) object->SetActive(false);
}

}  // namespace

Maybe<MoveTeleport> MoveTeleport::instance() {
    if (!StoredInstance()) StoredInstance() = engine::Scenes::Get().FindFirst<MoveTeleport>();
    return StoredInstance().Get();
}

engine::PropertyName MoveTeleport::TintColor() {
    static const engine::PropertyName name("_TintColor");
    return name;
}

// ---- Lifecycle

void MoveTeleport::OnCreated() {
    StoredInstance() = this;
    pointerLine = Owner().GetComponentBelow<engine::LineRenderer>(true);
    if (pointVisibleMaterial) fullTintAlpha = pointVisibleMaterial->ColourOrDefault(TintColor()).a;
    teleportArc = GetComponent<TeleportArc>();
    if (teleportArc) teleportArc->traceLayerMask = traceLayerMask;
    if (loopingAudioSource) loopingAudioMaxVolume = loopingAudioSource->Volume();
    Hide(playAreaPreviewCorner);
    Hide(playAreaPreviewSide);
    if (invalidReticleTransform) {
        const float scale = invalidReticleTransform->LocalScale().x;
        invalidReticleMinScale *= scale;
        invalidReticleMaxScale *= scale;
    }
}

void MoveTeleport::OnStarted() {
    const auto markers = engine::Scenes::Get().FindAll<TeleportMarkerBase>(true);
    teleportMarkers.assign(markers.begin(), markers.end());
    HidePointer();
    if (Rig::IsInstanceValid()) player = Rig::Instance();
    if (!player) {
        engine::LogError("Teleport: No Player instance found in map.");
        return Owner().Destroy();
    }
    for (TeleportMarkerBase* marker : markers) {
        const auto* point = dynamic_cast<TeleportPoint*>(marker);
        if (!point || !point->playerSpawnPoint) continue;
        teleportingToMarker = marker;
        TeleportPlayer();
        break;
    }
    const auto head = player->hmdTransform();
    if (!teleportCameraMaskOn || !head) return;
    cameraMask = head->GetComponent<TeleportCameraMask>();
    if (cameraMask) return;
    cameraMask = head->Owner().AddComponent<TeleportCameraMask>();
    cameraMask->SetMaskShaderAndTextureAndInit(teleportCameraMaskShader, teleportCameraMask, true,
                                               TeleportCameraMask::TeleportCameraMaskType::Both);
}

void MoveTeleport::OnDisabled() { HidePointer(); }

void MoveTeleport::OnDestroyed() {
    DestroyMovedSounds();
    if (!player) return;
    ReportTeleportEnd();
    if (turn.running) player->StopRotate();
}

// ---- Updates in each frame

void MoveTeleport::OnFrame() {
    if (!player) return;
    // Continue moves that have begun, even if the controller has been disconnected.
    const float seconds = engine::FrameTime();
    UpdateGlide(seconds);
    UpdateTurn(seconds);
    const auto hand = player->rightHand();
    if (!hand) {
        if (visible) HidePointer();
        lastTouchpadAreas.clear();
        return;
    }
    UpdateVisibility(active ? HandleTouchpad(*hand) : nullptr);
    if (visible) {
        UpdatePointer();
        if (meshFading) FadeMarkersIn();
    }
    HideExpiredObjects();
}

Maybe<Hand> MoveTeleport::HandleTouchpad(Hand& hand) {
    using Area = TouchpadAreaEnums;
    // A press counts for the area of the touchpad in which it began, wherever the finger moves.
    Area area = Area::None, last = Area::None;
    const auto latched = lastTouchpadAreas.find(hand.InstanceId());
    if (latched != lastTouchpadAreas.end()) last = latched->second;
    if (!GetTouchpadPressing(&hand)) {
        if (latched != lastTouchpadAreas.end()) lastTouchpadAreas.erase(latched);
    } else if (latched != lastTouchpadAreas.end()) {
        area = last;
    } else {
        area = lastTouchpadAreas[hand.InstanceId()] = GetTouchpadArea(&hand);
    }

    if (visible && last == Area::Front && area != Area::Front && pointerHand == &hand) TryTeleportPlayer();
    HandleArea(area, area != last);
    const bool aims = area == Area::Front && last != Area::Front;
    HandleStick(MotionController::Instance()->GetAxisEx(AxisEnums::TouchpadRight));
    return aims ? &hand : nullptr;
}

void MoveTeleport::HandleArea(TouchpadAreaEnums area, bool pressed) {
    const auto acts = [&](double& last) {
        if (!pressed && engine::Now() < last + touchpadActionInterval) return false;
        last = engine::Now();
        return true;
    };
    switch (area) {
        case TouchpadAreaEnums::Right:
            if (acts(lastTurnRightTime) && allowTeleportRound) TurnPlayer(touchpadRotateAngle);
            break;
        case TouchpadAreaEnums::Left:
            if (acts(lastTurnLeftTime) && allowTeleportRound) TurnPlayer(-touchpadRotateAngle);
            break;
        case TouchpadAreaEnums::Back:
            if (acts(lastTeleportBackTime) && allowTeleportBack) TeleportBack();
            break;
        default:
            break;
    }
}

void MoveTeleport::HandleStick(Vector2 stick) {
    const auto acts = [](bool pushed, double& last) {
        if (!pushed || engine::Now() <= last + touchpadActionInterval) return false;
        last = engine::Now();
        return true;
    };
    const float least = thumbstickAreaThreshold;
    if (acts(stick.y < -least, lastTeleportBackTime)) {
        if (allowTeleportBack) TeleportBack();
    } else if (acts(stick.x < -least, lastTurnLeftTime)) {
        if (allowTeleportRound) TurnPlayer(-touchpadRotateAngle);
    } else if (acts(stick.x > least, lastTurnRightTime)) {
        if (allowTeleportRound) TurnPlayer(touchpadRotateAngle);
    }
}

void MoveTeleport::UpdateVisibility(Maybe<Hand> hand) {
    // If the hand no longer holds the object that allowed the user to teleport, forget this permission.
    const auto holder = pointerHand ? pointerHand : player->rightHand();
    if (allowTeleportWhileAttached && holder->currentAttachedObject() != &allowTeleportWhileAttached->Owner())
        allowTeleportWhileAttached = nullptr;
    if (allowTeleportWhileAttached && !allowTeleportWhileAttached->teleportAllowed) {
        if (visible) HidePointer();
    } else if (hand) {
        ShowPointer(*hand);
    } else if (visible && !GetTouchpadPressing(pointerHand.Get())) {
        HidePointer();
    }
}

// ---- The buttons of a hand

namespace {

/// Returns the object that the hand holds, or null. The controller's model doesn't count.
Maybe<engine::SceneObject> HeldBy(Hand& hand) {
    const auto held = hand.currentAttachedObject();
    return held == hand.curControllerObject() ? nullptr : held;
}

}  // namespace

bool MoveTeleport::IsEligibleForTeleport(Hand* hand) const {
    if (!hand || !hand->Owner().ActiveInHierarchy() || hand->hoveringGameObject()) return false;
    const auto held = HeldBy(*hand);
    if (!held) return true;
    const auto allow = held->GetComponent<AllowTeleportWhileAttachedToHand>();
    return allow && allow->teleportAllowed;
}

bool MoveTeleport::CheckRightTouchpad(Hand* hand, bool (MotionController::*asks)(VR::KeyEnums) const) const {
    if (!IsEligibleForTeleport(hand) || hand->gazeType != Hand::GazeType::RightHand) return false;
    const auto controllers = MotionController::Instance();
    return (controllers.Get()->*asks)(VR::KeyEnums::TouchpadPressedRight) ||
           controllers->GetAxisEx(AxisEnums::TouchpadRight).y > thumbstickAreaThreshold;
}

bool MoveTeleport::GetTouchpadPressing(Hand* hand) const {
    return CheckRightTouchpad(hand, &MotionController::GetButton);
}
bool MoveTeleport::WasTeleportButtonPressed(Hand* hand) const {
    return CheckRightTouchpad(hand, &MotionController::GetButtonDown);
}
bool MoveTeleport::WasTeleportButtonReleased(Hand* hand) const {
    return CheckRightTouchpad(hand, &MotionController::GetButtonUp);
}

namespace {

VR::TouchpadAreaEnums AreaOf(const Hand* hand, VR::AxisEnums left, VR::AxisEnums right, float threshold) {
    const auto type = hand ? hand->gazeType : Teleport::GazeType::None;
    if (type != Teleport::GazeType::LeftHand && type != Teleport::GazeType::RightHand)
        return VR::TouchpadAreaEnums::None;
    return MotionController::Instance()->GetTouchpadArea(type == Teleport::GazeType::LeftHand ? left : right,
                                                         threshold);
}

}  // namespace

VR::TouchpadAreaEnums MoveTeleport::GetTouchpadArea(const Hand* hand) const {
    return AreaOf(hand, AxisEnums::TouchpadLeft, AxisEnums::TouchpadRight, 0);
}
VR::TouchpadAreaEnums MoveTeleport::GetThumbstickArea(const Hand* hand) const {
    return AreaOf(hand, AxisEnums::ThumbstickLeft, AxisEnums::ThumbstickRight, thumbstickAreaThreshold);
}

}  // namespace Telvo::APPFramework::InputSDK
