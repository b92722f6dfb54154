// The part of MoveTeleport that handles aiming: what the user sees, hears and feels.

#include <cmath>

#include "client/player/teleport/MoveTeleport.h"
#include "client/player/teleport/TeleportArea.h"
#include "client/player/teleport/TeleportUtil.h"
#include "engine/scene/Application.h"

namespace Telvo::APPFramework::InputSDK {

using engine::Asset;
using engine::Colour;
using engine::Quaternion;
using engine::RayHit;
using engine::Ref;
using engine::Vector3;

namespace {

// The objects, sources and clips that are passed to the next functions may be null.

void Show(const Ref<engine::Transform>& object, bool isShown) {
    if (object && object->Owner().Active() != isShown) object->Owner().SetActive(isShown);
}

void MoveTo(const Ref<engine::Transform>& object, Vector3 position) {
    if (object) object->SetPosition(position);
}

void PlayOnce(const Ref<engine::AudioSource>& source, const Asset<engine::AudioClip>& clip) {
    if (!source || !clip) return;
    source->SetClip(clip);
    source->loop = false;
    source->Play();
}

void AttachSource(const Ref<engine::AudioSource>& source, engine::Transform& parent) {
    if (!source) return;
    source->Owner().SetParent(&parent.Owner());
    source->Transform().SetLocalPosition({});
}

}  // namespace

// ---- Starting and ending

/// Lets the user aim with this hand.
void MoveTeleport::ShowPointer(Hand& hand) {
    if (!visible) ShowArcAndMarkers();

    // A hand doesn't touch objects while it aims. Let the hand that aimed before touch them again.
    const bool isOtherHand = pointerHand != &hand;
    RestoreHover();
    pointerHand = &hand;
    controllerTip = &hand.GetAttachmentTransform("Attach_ControllerTip");
    SuspendHover(hand);

    AttachSource(pointerAudioSource, *controllerTip);
    AttachSource(loopingAudioSource, *controllerTip);
    if (isOtherHand) PlayOnce(pointerAudioSource, pointerStartSound);
}

void MoveTeleport::ShowArcAndMarkers() {
    pointedAt.marker = nullptr;
    pointerShowStartTime = engine::Now();
    visible = meshFading = true;
    // The arc replaces this straight line, which is never shown.
    if (pointerLine) pointerLine->Owner().SetActive(false);
    if (teleportArc) teleportArc->Show();
    ActivateMarkers(/*endHighlights=*/true);
    // One of these objects is shown when the user starts aiming, the other one when they stop, each only for
    // a moment; see HideExpiredObjects().
    Show(onDeactivateObjectTransform, false);
    Show(onActivateObjectTransform, true);

    // The sound loops silently until the user aims at a target; see UpdateHighlight().
    if (loopingAudioSource && pointerLoopSound) {
        loopingAudioSource->SetClip(pointerLoopSound);
        loopingAudioSource->loop = true;
        loopingAudioSource->SetVolume(0);
        loopingAudioSource->Play();
    }
}

/// Ends the aiming, and hides everything that belongs to it.
void MoveTeleport::HidePointer() {
    if (visible) pointerHideStartTime = engine::Now();
    visible = false;

    if (pointerHand) {
        RestoreHover();
        if (loopingAudioSource) loopingAudioSource->Stop();
        PlayOnce(pointerAudioSource, pointerStopSound);
    }

    if (pointerLine) pointerLine->Owner().SetActive(false);
    if (teleportArc) teleportArc->Hide();
    for (const auto* object : {&destinationReticleTransform, &invalidReticleTransform,
                               &offsetReticleTransform, &onActivateObjectTransform}) {
        Show(*object, false);
    }
    Show(onDeactivateObjectTransform, true);
    pointerHand = nullptr;
}

void MoveTeleport::HideTeleportPointer() {
    if (pointerHand) HidePointer();
}

/// Hides the objects that are shown only for a moment when the user starts or stops aiming.
void MoveTeleport::HideExpiredObjects() {
    if (visible) {
        const bool isExpired = engine::Now() > pointerShowStartTime + activateObjectTime;
        if (isExpired) Show(onActivateObjectTransform, false);
    } else {
        const bool isExpired = engine::Now() > pointerHideStartTime + deactivateObjectTime;
        if (isExpired) Show(onDeactivateObjectTransform, false);
    }
}

/// Keeps the hand from hovering over (touching) objects while it aims, unless the object that it holds is set
/// up to let it touch others.
void MoveTeleport::SuspendHover(Hand& hand) {
    const auto held = hand.currentAttachedObject();
    heldObjectRules = held ? held->GetComponent<AllowTeleportWhileAttachedToHand>() : nullptr;
    const bool keepsHover = heldObjectRules && !heldObjectRules->overrideHoverLock;
    if (keepsHover) return;

    hoverBeforeAiming = {.hand = &hand, .locked = hand.hoverLocked(), .object = hand.hoveringGameObject()};
    // Locked to null, the hand touches nothing until RestoreHover().
    hand.HoverLockGo(nullptr);
}

/// Lets the hand touch objects again as before it started to aim.
void MoveTeleport::RestoreHover() {
    const Hover original = std::exchange(hoverBeforeAiming, {});
    if (!original.hand) return;
    if (original.locked)
        original.hand->HoverLockGo(original.object.Get());
    else  // SuspendHover() has locked the hand to nothing.
        original.hand->HoverUnlockGo(nullptr);
}

/// Destroys the audio sources that ShowPointer() and PlayTeleportSound() have attached to the user's hand and
/// head. Otherwise, they would stay there after the scene has been unloaded.
void MoveTeleport::DestroyAttachedSources() {
    for (const auto* source : {&pointerAudioSource, &loopingAudioSource, &headAudioSource}) {
        const bool isAttachedToUser = *source && !(*source)->Owner().IsWithin(Owner());
        if (isAttachedToUser) (*source)->Owner().Destroy();
    }
}

// ---- Targets

/// Activates the markers (the targets of teleports), so that rays can hit them. Leaves out those at the
/// user's feet. With `endHighlights`, also ends their highlighting.
void MoveTeleport::ActivateMarkers(bool endHighlights) {
    const Vector3 feet = player->feetPositionGuess();
    for (const Marker& marker : teleportMarkers) {
        if (!marker || !marker->markerActive || !marker->ShouldActivate(feet)) continue;
        marker->Owner().SetActive(true);
        // SetActive() runs callbacks, which may have destroyed the marker.
        if (endHighlights && marker) marker->Highlight(false);
    }
}

/// Raises the markers' opacity during the first `meshFadeTime` seconds of aiming.
void MoveTeleport::FadeMarkersIn() {
    const auto seconds = static_cast<float>(engine::Now() - pointerShowStartTime);
    meshFading = seconds <= meshFadeTime;
    const float share = meshFading ? engine::Clamp01(seconds / meshFadeTime) : 1;
    for (const Marker& marker : teleportMarkers) {
        if (marker) marker->SetAlpha(/*tintOpacity=*/share * fullTintAlpha, /*opacityShare=*/share);
    }
}

/// Moves the highlighting from the marker of the last frame, which is still in `pointedAt`, to the one that
/// the arc hits now. Each may be null. Sounds and a pulse of the controller report the change.
void MoveTeleport::UpdateHighlight(engine::Maybe<TeleportMarkerBase> hitMarker) {
    const bool isSameMarker = pointedAt.marker == hitMarker;
    if (isSameMarker) {
        // While the user aims across a large marker, such as a floor, send a pulse for each metre.
        constexpr float PulseDistance = 1;  // metres
        const bool isNearLastPulse = engine::Distance(lastPulsePosition, pointedAt.position) <= PulseDistance;
        if (hitMarker && !isNearLastPulse) SendHapticPulse(*hitMarker);
        return;
    }

    if (pointedAt.marker) pointedAt.marker->Highlight(false);
    if (hitMarker) {
        hitMarker->Highlight(true);
        SendHapticPulse(*hitMarker);
        PlayOnce(reticleAudioSource, goodHighlightSound);
    } else {
        PlayOnce(reticleAudioSource, badHighlightSound);
    }
    if (loopingAudioSource) loopingAudioSource->SetVolume(hitMarker ? loopingAudioMaxVolume : 0);
}

/// Makes the controller vibrate for a moment, less for a locked target.
void MoveTeleport::SendHapticPulse(const TeleportMarkerBase& marker) {
    constexpr uint16_t Firm = 800, Faint = 100;  // microseconds
    lastPulsePosition = pointedAt.position;
    if (pointerHand)
        MotionController::Instance()->TriggerHapticPulse(pointerHand->gazeType, marker.locked ? Faint : Firm);
}

// ---- The pointer

/// Returns the offset from the user's feet to the rig's origin. Add it to the point where the feet have to
/// be, to get the origin's position.
Vector3 MoveTeleport::FeetOffset() const {
    const auto& origin = player->trackingOriginTransform;
    return origin ? origin->Position() - player->feetPositionGuess() : Vector3();
}

/// Returns whether the hand points so high that the user can't teleport: more than 49 degrees upwards or, if
/// the hand also points backwards, more than 30 degrees.
bool MoveTeleport::IsBadAngle(Vector3 direction) const {
    constexpr float SineOf49Degrees = 0.75f, SineOf30Degrees = 0.5f;
    const auto head = player->hmdTransform();
    const float upwards = direction.y;
    const float forwards = head ? engine::Dot(direction, head->Forward()) : 1;
    return (upwards > SineOf49Degrees && forwards > 0) || (upwards > SineOf30Degrees && forwards < 0);
}

/// Finds the target at which the hand aims, and shows the arc and the target's state.
void MoveTeleport::UpdatePointer() {
    if (!controllerTip || !teleportArc) return;
    const Vector3 start = controllerTip->Position();
    const Vector3 direction = controllerTip->Forward();
    const bool badAngle = IsBadAngle(direction);

    // Draw the arc, and find the target that it hits.
    teleportArc->SetArcData(start, direction * arcDistance, /*gravity=*/true, badAngle);
    RayHit hit;
    const bool hasHit = teleportArc->DrawArc(hit);
    const auto marker = hasHit && !badAngle ? hit.Object().GetComponentAbove<TeleportMarkerBase>() : nullptr;
    // Update `pointedAt` only afterwards: UpdateHighlight() needs the marker of the last frame.
    UpdateHighlight(marker);

    const bool valid = marker && marker->HitValid(hit);
    pointedAt.marker = valid ? marker : nullptr;
    if (valid) pointedAt.position = hit.point;
    const Vector3 end = hasHit ? hit.point : teleportArc->GetArcPositionAtTime(teleportArc->arcDuration);
    ShowTarget(valid, badAngle, hit);
    MoveReticles(end);
    if (pointerLine) pointerLine->SetPoints({start, end});
}

/// Moves everything that marks where the user aims. `end`: the end of the arc.
void MoveTeleport::MoveReticles(Vector3 end) {
    MoveTo(destinationReticleTransform, pointedAt.position);
    if (reticleAudioSource) reticleAudioSource->Transform().SetPosition(pointedAt.position);
    for (const auto* object :
         {&invalidReticleTransform, &onActivateObjectTransform, &onDeactivateObjectTransform}) {
        MoveTo(*object, end);
    }
    // This reticle helps to set up a scene: it shows how far the feet are from the rig's origin.
    MoveTo(offsetReticleTransform, end - FeetOffset());
}

/// Shows by colours and reticles whether the user can teleport to where they aim. `valid`: whether the arc
/// hits a target, even a locked one.
void MoveTeleport::ShowTarget(bool valid, bool badAngle, const RayHit& hit) {
    const TeleportMarkerBase* marker = pointedAt.marker.Get();
    const bool locked = marker && marker->locked;
    if (!valid)
        SetPointerColor(pointerInvalidColor);
    else if (locked)
        SetPointerColor(pointerLockedColor);
    else
        SetPointerColor(pointerValidColor);

    Show(destinationReticleTransform, valid && !locked && marker->showReticle());
    Show(offsetReticleTransform, valid && showOffsetReticle);
    UpdateInvalidReticle(!valid && !badAngle, hit);

    if (valid) return;
    // Hide the debug view of the floor. OnFixedStep() shows it while the user aims at a TeleportArea.
    if (floorDebugSphere) floorDebugSphere->Owner().SetActive(false);
    if (floorDebugLine) floorDebugLine->Owner().SetActive(false);
}

void MoveTeleport::SetPointerColor(Colour color) {
    teleportArc->SetColor(color);
    if (pointerLine) pointerLine->startColour = pointerLine->endColour = color;
}

/// Shows or hides the reticle that marks a place to which the user can't teleport.
void MoveTeleport::UpdateInvalidReticle(bool shown, const RayHit& hit) {
    Show(invalidReticleTransform, shown);
    if (!shown || !invalidReticleTransform) return;
    TurnInvalidReticle(hit.normal);

    // The reticle grows with its distance from the user's head.
    constexpr float Near = 0.4f, Far = 2;  // metres
    const auto head = player->hmdTransform();
    const float distance = head && hit.collider ? engine::Distance(hit.point, head->Position()) : Far;
    const float scale =
        TeleportUtil::RemapNumberClamped(distance, Near, Far, invalidReticleMinScale, invalidReticleMaxScale);
    invalidReticleTransform->SetLocalScale(Vector3::One() * scale);
}

/// Lays the reticle smoothly onto a surface with this normal, or flat if the surface is almost level. A zero
/// vector means that the arc hits nothing; the reticle then also lies flat.
void MoveTeleport::TurnInvalidReticle(Vector3 normal) {
    constexpr float AlmostLevel = 15;  // degrees
    const Vector3 up = Vector3::Up();
    const bool isFlat = normal == Vector3() || engine::Angle(normal, up) < AlmostLevel;
    const Quaternion target = Quaternion::FromTo(up, isFlat ? up : normal);
    // Turn by a tenth of the remaining angle in each sixtieth of a second.
    const float turnShare = 1 - std::pow(0.9f, engine::FrameTime() * 60);
    invalidReticleRotation = engine::Slerp(invalidReticleRotation, target, turnShare);
    invalidReticleTransform->SetRotation(invalidReticleRotation);
}

// ---- Debug view of the floor below the target

/// Draws the search for a floor below a TeleportArea: green if there is one, otherwise red.
void MoveTeleport::OnFixedStep() {
    const float length = floorFixupMaximumTraceDistance;
    if (!visible || !debugFloor || length <= 0) return;
    const bool aimsAtArea = dynamic_cast<TeleportArea*>(pointedAt.marker.Get()) != nullptr;
    if (!aimsAtArea || !floorDebugSphere || !floorDebugLine) return;

    // Look for the floor. Tilt the line slightly: a vertical line would look like a dot from above.
    const Vector3 down{0.01f, -1, 0};
    const Vector3 start = pointedAt.position + Vector3{0.0005f, -0.05f, 0};
    RayHit hit;
    const bool hasFloor =
        engine::physics::Raycast({start, down.Normalised()}, hit, length, floorFixupTraceLayerMask);

    const Vector3 end = hasFloor ? hit.point : pointedAt.position + down * length;
    const Colour green{0, 1, 0, 1}, red{1, 0, 0, 1};
    const Colour colour = hasFloor ? green : red;
    floorDebugSphere->Owner().SetActive(true);
    floorDebugSphere->Transform().SetPosition(end);
    if (const auto own = floorDebugSphere->OwnMaterial()) own->SetColour("_Color", colour);
    floorDebugLine->Owner().SetActive(true);
    floorDebugLine->startColour = floorDebugLine->endColour = colour;
    floorDebugLine->SetPoints({pointedAt.position, end});
}

}  // namespace Telvo::APPFramework::InputSDK
