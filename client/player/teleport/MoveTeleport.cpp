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

/// Returns the reference behind MoveTeleport::instance(). It's never destructed, so it can be used until the
/// process ends.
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
    pointerLine = Owner().GetComponentBelow<engine::LineRenderer>(/*withInactive=*/true);
    // The opacity up to which the targets fade in when the user starts to aim.
    if (pointVisibleMaterial) fullTintAlpha = pointVisibleMaterial->ColourOrDefault(TintColor()).a;
    teleportArc = GetComponent<TeleportArc>();
    if (teleportArc) teleportArc->traceLayerMask = traceLayerMask;
    if (loopingAudioSource) loopingAudioMaxVolume = loopingAudioSource->Volume();
    // Scenes contain parts for a preview of the play area, but the client has no such preview.
    Hide(playAreaPreviewCorner);
    Hide(playAreaPreviewSide);

    // The scales of this reticle are relative to the one that the scene has set.
    if (invalidReticleTransform) {
        const float scale = invalidReticleTransform->LocalScale().x;
        invalidReticleMinScale *= scale;
        invalidReticleMaxScale *= scale;
    }
}

void MoveTeleport::OnStarted() {
    const auto markers = engine::Scenes::Get().FindAll<TeleportMarkerBase>(/*withInactive=*/true);
    teleportMarkers.assign(markers.begin(), markers.end());
    // Nobody aims yet.
    HidePointer();

    if (Rig::IsInstanceValid()) player = Rig::Instance();
    if (!player) {
        engine::LogError("Teleport: No Player instance found in map.");
        Owner().Destroy();
        return;
    }

    // Start at the first spawn point, if there is one.
    for (TeleportMarkerBase* marker : markers) {
        const auto* point = dynamic_cast<TeleportPoint*>(marker);
        const bool isSpawnPoint = point && point->playerSpawnPoint;
        if (isSpawnPoint) {
            teleportingToMarker = marker;
            TeleportPlayer();
            break;
        }
    }

    if (teleportCameraMaskOn) FindOrAddCameraMask();
}

/// Finds the mask that darkens the edges of the view during moves, or adds it to the head.
void MoveTeleport::FindOrAddCameraMask() {
    const auto head = player->hmdTransform();
    if (!head) return;
    cameraMask = head->GetComponent<TeleportCameraMask>();
    if (cameraMask) return;

    cameraMask = head->Owner().AddComponent<TeleportCameraMask>();
    cameraMask->SetMaskShaderAndTextureAndInit(teleportCameraMaskShader, teleportCameraMask,
                                               /*findSubCamera=*/true,
                                               TeleportCameraMask::TeleportCameraMaskType::Both);
}

void MoveTeleport::OnDisabled() { HidePointer(); }

void MoveTeleport::OnDestroyed() {
    DestroyAttachedSources();

    // The rig outlives this object, so tell it that the moves have ended.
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

    // Only the right hand's touchpad and thumbstick are used.
    const auto hand = player->rightHand();
    if (!hand) {
        if (visible) HidePointer();
        pressedAreas.clear();
        return;
    }

    const Maybe<Hand> aimingHand = active ? HandleTouchpad(*hand) : nullptr;
    UpdateVisibility(aimingHand);
    if (visible) {
        UpdatePointer();
        if (meshFading) FadeMarkersIn();
    }
    HideExpiredObjects();
}

/// Handles the hand's touchpad and thumbstick. Returns the hand if it starts to aim in this frame, otherwise
/// null.
Maybe<Hand> MoveTeleport::HandleTouchpad(Hand& hand) {
    using Area = TouchpadAreaEnums;
    const auto [area, lastArea] = UpdatePressedArea(hand);
    const bool stopsToAim = lastArea == Area::Front && area != Area::Front;
    const bool startsToAim = lastArea != Area::Front && area == Area::Front;

    if (visible && stopsToAim && pointerHand == &hand) TryTeleportPlayer();
    HandleArea(area, /*isNewPress=*/area != lastArea);
    // Thumbsticks also report their position on the axes of the touchpad.
    HandleStick(MotionController::Instance()->GetAxisEx(AxisEnums::TouchpadRight));
    return startsToAim ? &hand : nullptr;
}

/// Returns the area of the touchpad that the user presses: in this frame and in the last one.
MoveTeleport::PressedArea MoveTeleport::UpdatePressedArea(Hand& hand) {
    const auto entry = pressedAreas.find(hand.InstanceId());
    const bool wasPressed = entry != pressedAreas.end();
    const TouchpadAreaEnums last = wasPressed ? entry->second : TouchpadAreaEnums::None;

    if (!GetTouchpadPressing(&hand)) {
        if (wasPressed) pressedAreas.erase(entry);
        return {.current = TouchpadAreaEnums::None, .last = last};
    }
    // A press counts for the area of the touchpad in which it began, wherever the finger moves.
    if (wasPressed) return {.current = last, .last = last};

    const TouchpadAreaEnums pressed = GetTouchpadArea(&hand);
    pressedAreas[hand.InstanceId()] = pressed;
    return {.current = pressed, .last = last};
}

/// Turns the user or moves them back while they press the touchpad: at once, then after each interval.
void MoveTeleport::HandleArea(TouchpadAreaEnums area, bool isNewPress) {
    double* lastTime = LastActionTime(area);
    if (!lastTime) return;
    const bool isTooEarly = !isNewPress && engine::Now() < *lastTime + touchpadActionInterval;
    if (isTooEarly) return;

    *lastTime = engine::Now();
    PerformAction(area);
}

/// Turns the user or moves them back while they push the thumbstick to a side or back: at most one action in
/// a frame. A push forward aims a teleport instead; see IsStickForward().
void MoveTeleport::HandleStick(Vector2 stick) {
    struct Push {
        TouchpadAreaEnums area;
        bool isPushed;
    };
    const float threshold = thumbstickAreaThreshold;
    const Push pushes[] = {{TouchpadAreaEnums::Back, stick.y < -threshold},
                           {TouchpadAreaEnums::Left, stick.x < -threshold},
                           {TouchpadAreaEnums::Right, stick.x > threshold}};
    for (const auto& [area, isPushed] : pushes) {
        double* lastTime = LastActionTime(area);
        if (!isPushed || engine::Now() <= *lastTime + touchpadActionInterval) continue;

        *lastTime = engine::Now();
        PerformAction(area);
        return;
    }
}

/// Returns when the user last turned or stepped back by means of this area, or null if the area does neither.
/// The next such action has to wait for `touchpadActionInterval`. Callers update the time.
double* MoveTeleport::LastActionTime(TouchpadAreaEnums area) {
    switch (area) {
        case TouchpadAreaEnums::Right:
            return &lastTurnRightTime;
        case TouchpadAreaEnums::Left:
            return &lastTurnLeftTime;
        case TouchpadAreaEnums::Back:
            return &lastTeleportBackTime;
        default:
            return nullptr;
    }
}

void MoveTeleport::PerformAction(TouchpadAreaEnums area) {
    if (area == TouchpadAreaEnums::Right && allowTeleportRound) TurnPlayer(touchpadRotateAngle);
    if (area == TouchpadAreaEnums::Left && allowTeleportRound) TurnPlayer(-touchpadRotateAngle);
    if (area == TouchpadAreaEnums::Back && allowTeleportBack) TeleportBack();
}

/// Shows the pointer if a hand starts to aim in this frame, and hides it when the press has ended.
/// `aimingHand`: the hand that starts to aim, or null.
void MoveTeleport::UpdateVisibility(Maybe<Hand> aimingHand) {
    // If the hand no longer holds the object to which these rules belong, they don't count any more.
    const auto holder = pointerHand ? pointerHand : player->rightHand();
    if (heldObjectRules && holder->currentAttachedObject() != &heldObjectRules->Owner())
        heldObjectRules = nullptr;

    const bool isForbidden = heldObjectRules && !heldObjectRules->teleportAllowed;
    if (isForbidden) {
        if (visible) HidePointer();
    } else if (aimingHand) {
        ShowPointer(*aimingHand);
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

    // An object in the hand must allow teleports.
    const auto held = HeldBy(*hand);
    if (!held) return true;
    const auto allow = held->GetComponent<AllowTeleportWhileAttachedToHand>();
    return allow && allow->teleportAllowed;
}

bool MoveTeleport::IsEligibleRightHand(Hand* hand) const {
    return IsEligibleForTeleport(hand) && hand->gazeType == Hand::GazeType::RightHand;
}

/// Returns whether the right thumbstick is pushed forward, which counts as a press of the touchpad.
bool MoveTeleport::IsStickForward(const MotionController& controllers) const {
    return controllers.GetAxisEx(AxisEnums::TouchpadRight).y > thumbstickAreaThreshold;
}

bool MoveTeleport::GetTouchpadPressing(Hand* hand) const {
    if (!IsEligibleRightHand(hand)) return false;
    const auto controllers = MotionController::Instance();
    return controllers->GetButton(VR::KeyEnums::TouchpadPressedRight) || IsStickForward(*controllers);
}

// While the thumbstick is pushed forward, the next two functions return true in every frame.

bool MoveTeleport::WasTeleportButtonPressed(Hand* hand) const {
    if (!IsEligibleRightHand(hand)) return false;
    const auto controllers = MotionController::Instance();
    return controllers->GetButtonDown(VR::KeyEnums::TouchpadPressedRight) || IsStickForward(*controllers);
}
bool MoveTeleport::WasTeleportButtonReleased(Hand* hand) const {
    if (!IsEligibleRightHand(hand)) return false;
    const auto controllers = MotionController::Instance();
    return controllers->GetButtonUp(VR::KeyEnums::TouchpadPressedRight) || IsStickForward(*controllers);
}

namespace {

/// Returns the area in which a hand's touchpad is touched, or to which its thumbstick is pushed.
VR::TouchpadAreaEnums AreaOf(const Hand* hand, VR::AxisEnums leftHandAxis, VR::AxisEnums rightHandAxis,
                             float threshold) {
    const auto type = hand ? hand->gazeType : Teleport::GazeType::None;
    const bool isLeft = type == Teleport::GazeType::LeftHand;
    const bool isRight = type == Teleport::GazeType::RightHand;
    if (!isLeft && !isRight) return VR::TouchpadAreaEnums::None;
    return MotionController::Instance()->GetTouchpadArea(isLeft ? leftHandAxis : rightHandAxis, threshold);
}

}  // namespace

VR::TouchpadAreaEnums MoveTeleport::GetTouchpadArea(const Hand* hand) const {
    return AreaOf(hand, AxisEnums::TouchpadLeft, AxisEnums::TouchpadRight, 0);
}
VR::TouchpadAreaEnums MoveTeleport::GetThumbstickArea(const Hand* hand) const {
    return AreaOf(hand, AxisEnums::ThumbstickLeft, AxisEnums::ThumbstickRight, thumbstickAreaThreshold);
}

}  // namespace Telvo::APPFramework::InputSDK
