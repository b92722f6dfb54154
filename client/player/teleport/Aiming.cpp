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

void MoveTeleport::ShowPointer(Hand& hand) {
    if (!visible) ShowArcAndMarkers();

    // A hand doesn't touch objects while it aims. Let the hand that aimed before touch them again.
    const bool isOtherHand = pointerHand != &hand;
    RestoreHover();
    pointerHand = &hand;
    rayStart = &hand.GetAttachmentTransform("Attach_ControllerTip");
    SuspendHover(hand);

    AttachSource(pointerAudioSource, *rayStart);
    AttachSource(loopingAudioSource, *rayStart);
    if (isOtherHand) PlayOnce(pointerAudioSource, pointerStartSound);
}

void MoveTeleport::ShowArcAndMarkers() {
    pointedAt.marker = nullptr;
    pointerShowStartTime = engine::Now();
    visible = meshFading = true;
    if (pointerLine) pointerLine->Owner().SetActive(false);
    if (teleportArc) teleportArc->Show();
    ActivateMarkers(/*unlight=*/true);
    // One of these objects is shown when the user starts aiming, the other one when they stop, each only for
    // a moment; see HideExpiredObjects().
    Show(onDeactivateObjectTransform, false);
    Show(onActivateObjectTransform, true);

    // The sound loops silently until the user aims at a target; see HighlightSelected().
    if (loopingAudioSource && pointerLoopSound) {
        loopingAudioSource->SetClip(pointerLoopSound);
        loopingAudioSource->loop = true;
        loopingAudioSource->SetVolume(0);
        loopingAudioSource->Play();
    }
}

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

/// Keeps the hand from touching objects while it aims, unless the object that it holds forbids this.
void MoveTeleport::SuspendHover(Hand& hand) {
    const auto held = hand.currentAttachedObject();
    heldObjectRules = held ? held->GetComponent<AllowTeleportWhileAttachedToHand>() : nullptr;
    const bool keepsHover = heldObjectRules && !heldObjectRules->overrideHoverLock;
    if (keepsHover) return;

    hoverBeforeAiming = {.hand = &hand, .locked = hand.hoverLocked(), .object = hand.hoveringGameObject()};
    // A hand that is locked to nothing touches nothing.
    hand.HoverLockGo(nullptr);
}

void MoveTeleport::RestoreHover() {
    const Hover original = std::exchange(hoverBeforeAiming, {});
    if (!original.hand) return;
    if (original.locked)
        original.hand->HoverLockGo(original.object.Get());
    else
        original.hand->HoverUnlockGo(nullptr);
}

/// Destroys the audio sources that were moved to the user's hand and head, since hand and head outlive this
/// object.
void MoveTeleport::DestroyMovedSounds() {
    for (const auto* source : {&pointerAudioSource, &loopingAudioSource, &headAudioSource}) {
        const bool wasMoved = *source && !(*source)->Owner().IsWithin(Owner());
        if (wasMoved) (*source)->Owner().Destroy();
    }
}

// ---- Targets

/// Activates the targets, so that rays can hit them. With `unlight`, also ends their highlighting.
void MoveTeleport::ActivateMarkers(bool unlight) {
    const Vector3 feet = player->feetPositionGuess();
    for (const Marker& marker : teleportMarkers) {
        if (!marker || !marker->markerActive || !marker->ShouldActivate(feet)) continue;
        marker->Owner().SetActive(true);
        // The target's own callbacks may have destroyed it.
        if (unlight && marker) marker->Highlight(false);
    }
}

void MoveTeleport::FadeMarkersIn() {
    const auto seconds = static_cast<float>(engine::Now() - pointerShowStartTime);
    meshFading = seconds <= meshFadeTime;
    const float share = meshFading ? engine::Clamp01(seconds / meshFadeTime) : 1;
    for (const Marker& marker : teleportMarkers) {
        if (marker) marker->SetAlpha(share * fullTintAlpha, share);
    }
}

/// Highlights the target at which the user aims now, which may be null, instead of the one before, which is
/// still in `pointedAt`. Also reports the change by sounds and by a pulse of the controller.
void MoveTeleport::HighlightSelected(engine::Maybe<TeleportMarkerBase> hitMarker) {
    const bool isSameTarget = pointedAt.marker == hitMarker;
    if (isSameTarget) {
        // On a large target, send another pulse after each metre.
        const bool isNearLastPulse = engine::Distance(lastPulsePosition, pointedAt.position) <= 1;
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

void MoveTeleport::SendHapticPulse(const TeleportMarkerBase& marker) {
    constexpr uint16_t Firm = 800, Faint = 100;  // microseconds
    lastPulsePosition = pointedAt.position;
    if (pointerHand)
        MotionController::Instance()->TriggerHapticPulse(pointerHand->gazeType, marker.locked ? Faint : Firm);
}

// ---- The pointer

Vector3 MoveTeleport::FeetOffset() const {
    const auto& origin = player->trackingOriginTransform;
    return origin ? origin->Position() - player->feetPositionGuess() : Vector3();
}

/// Returns whether the hand points so high that the user can't teleport: more than 49 degrees upwards or, if
/// the hand also points backwards, more than 30 degrees.
bool MoveTeleport::IsBadAngle(Vector3 direction) const {
    const auto head = player->hmdTransform();
    const float upwards = direction.y;
    const float forwards = head ? engine::Dot(direction, head->Forward()) : 1;
    return (upwards > 0.75f && forwards > 0) || (upwards > 0.5f && forwards < 0);
}

void MoveTeleport::UpdatePointer() {
    if (!rayStart || !teleportArc) return;
    const Vector3 start = rayStart->Position();
    const Vector3 direction = rayStart->Forward();
    const bool badAngle = IsBadAngle(direction);

    // Draw the arc, and find the target that it hits.
    teleportArc->SetArcData(start, direction * arcDistance, /*gravity=*/true, badAngle);
    RayHit hit;
    const bool hasHit = teleportArc->DrawArc(hit);
    const auto marker = hasHit && !badAngle ? hit.Object().GetComponentAbove<TeleportMarkerBase>() : nullptr;
    // This needs the last target, so update `pointedAt` only afterwards.
    HighlightSelected(marker);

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
    MoveTo(offsetReticleTransform, end - FeetOffset());
}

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

    // OnFixedStep() shows these objects again as soon as the user aims at a TeleportArea.
    if (valid) return;
    if (floorDebugSphere) floorDebugSphere->Owner().SetActive(false);
    if (floorDebugLine) floorDebugLine->Owner().SetActive(false);
}

void MoveTeleport::SetPointerColor(Colour color) {
    teleportArc->SetColor(color);
    if (pointerLine) pointerLine->startColour = pointerLine->endColour = color;
}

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
