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

void Show(const Ref<engine::Transform>& place, bool shown) {
    if (place && place->Owner().Active() != shown) place->Owner().SetActive(shown);
}

void MoveTo(const Ref<engine::Transform>& place, Vector3 position) {
    if (place) place->SetPosition(position);
}

void PlayOnce(const Ref<engine::AudioSource>& source, const Asset<engine::AudioClip>& clip) {
    if (!source || !clip) return;
    source->SetClip(clip);
    source->loop = false;
    source->Play();
}

void AttachSource(const Ref<engine::AudioSource>& source, engine::Transform& place) {
    if (!source) return;
    source->Owner().SetParent(&place.Owner());
    source->Transform().SetLocalPosition({});
}

}  // namespace

// ---- Starting and ending

void MoveTeleport::ShowPointer(Hand& hand) {
    if (!visible) {
        pointedAt.marker = nullptr;
        pointerShowStartTime = engine::Now();
        visible = meshFading = true;
        if (pointerLine) pointerLine->Owner().SetActive(false);
        if (teleportArc) teleportArc->Show();
        ActivateMarkers(true);
        Show(onDeactivateObjectTransform, false);
        Show(onActivateObjectTransform, true);
        if (loopingAudioSource && pointerLoopSound) {
            loopingAudioSource->SetClip(pointerLoopSound);
            loopingAudioSource->loop = true;
            loopingAudioSource->SetVolume(0);
            loopingAudioSource->Play();
        }
    }
    const bool other = !(pointerHand == &hand);
    RestoreHover();
    pointerHand = &hand;
    pointerStartTransform = &hand.GetAttachmentTransform("Attach_ControllerTip");
    SuspendHover(hand);
    AttachSource(pointerAudioSource, *pointerStartTransform);
    AttachSource(loopingAudioSource, *pointerStartTransform);
    if (other) PlayOnce(pointerAudioSource, pointerStartSound);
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
    for (const Place* place : {&destinationReticleTransform, &invalidReticleTransform,
                               &offsetReticleTransform, &onActivateObjectTransform}) {
        Show(*place, false);
    }
    Show(onDeactivateObjectTransform, true);
    pointerHand = nullptr;
}

void MoveTeleport::HideTeleportPointer() {
    if (pointerHand) HidePointer();
}

void MoveTeleport::HideExpiredObjects() {
    if (visible && engine::Now() > pointerShowStartTime + activateObjectTime)
        Show(onActivateObjectTransform, false);
    if (!visible && engine::Now() > pointerHideStartTime + deactivateObjectTime)
        Show(onDeactivateObjectTransform, false);
}

void MoveTeleport::SuspendHover(Hand& hand) {
    const auto held = hand.currentAttachedObject();
    allowTeleportWhileAttached = held ? held->GetComponent<AllowTeleportWhileAttachedToHand>() : nullptr;
    if (allowTeleportWhileAttached && !allowTeleportWhileAttached->overrideHoverLock) return;
    originalHover = {&hand, hand.hoverLocked(), hand.hoveringGameObject()};
    hand.HoverLockGo(nullptr);
}

void MoveTeleport::RestoreHover() {
    const Hover before = std::exchange(originalHover, {});
    if (!before.hand) return;
    if (before.locked)
        before.hand->HoverLockGo(before.object.Get());
    else
        before.hand->HoverUnlockGo(nullptr);
}

/// Destroys the audio sources that were moved to the user's hand and head, since hand and head outlive this
/// object.
void MoveTeleport::DestroyMovedSounds() {
    for (const auto* source : {&pointerAudioSource, &loopingAudioSource, &headAudioSource}) {
        if (*source && !(*source)->Owner().IsWithin(Owner())) (*source)->Owner().Destroy();
    }
}

// ---- Targets

void MoveTeleport::ActivateMarkers(bool unlight) {
    const Vector3 feet = player->feetPositionGuess();
    for (const Marker& marker : teleportMarkers) {
        if (!marker || !marker->markerActive || !marker->ShouldActivate(feet)) continue;
        marker->Owner().SetActive(true);
        if (unlight && marker) marker->Highlight(false);
    }
}

void MoveTeleport::FadeMarkersIn() {
    const auto passed = static_cast<float>(engine::Now() - pointerShowStartTime);
    meshFading = passed <= meshFadeTime;
    const float share = meshFading ? engine::Clamp01(passed / meshFadeTime) : 1;
    for (const Marker& marker : teleportMarkers) {
        if (marker) marker->SetAlpha(share * fullTintAlpha, share);
    }
}

void MoveTeleport::HighlightSelected(engine::Maybe<TeleportMarkerBase> hitMarker) {
    if (pointedAt.marker == hitMarker) {
        if (!hitMarker || engine::Distance(prevPointedAtPosition, pointedAt.place) <= 1) return;
        SendHapticPulse(*hitMarker);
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
    prevPointedAtPosition = pointedAt.place;
    if (pointerHand)
        MotionController::Instance()->TriggerHapticPulse(pointerHand->gazeType, marker.locked ? Faint : Firm);
}

// ---- The pointer

Vector3 MoveTeleport::FeetOffset() const {
    const auto& origin = player->trackingOriginTransform;
    return origin ? origin->Position() - player->feetPositionGuess() : Vector3();
}

void MoveTeleport::UpdatePointer() {
    if (!pointerStartTransform || !teleportArc) return;
    const Vector3 start = pointerStartTransform->Position(), direction = pointerStartTransform->Forward();
    const auto head = player->hmdTransform();
    // The user can't teleport while the hand points more than 49 degrees upwards or, if it also points
    // backwards, more than 30 degrees.
    const float rising = direction.y, ahead = head ? engine::Dot(direction, head->Forward()) : 1;
    const bool badAngle = (rising > 0.75f && ahead > 0) || (rising > 0.5f && ahead < 0);

    teleportArc->SetArcData(start, direction * arcDistance, true, badAngle);
    RayHit hit;
    const bool met = teleportArc->DrawArc(hit);
    const auto marker = met && !badAngle ? hit.Object().GetComponentAbove<TeleportMarkerBase>() : nullptr;
    HighlightSelected(marker);

    const bool valid = marker && marker->HitValid(hit);
    pointedAt.marker = valid ? marker : nullptr;
    if (valid) pointedAt.place = hit.point;
    const Vector3 end = met ? hit.point : teleportArc->GetArcPositionAtTime(teleportArc->arcDuration);
    ShowTarget(valid, badAngle, hit);

    MoveTo(destinationReticleTransform, pointedAt.place);
    if (reticleAudioSource) reticleAudioSource->Transform().SetPosition(pointedAt.place);
    for (const Place* place :
         {&invalidReticleTransform, &onActivateObjectTransform, &onDeactivateObjectTransform}) {
        MoveTo(*place, end);
    }
    MoveTo(offsetReticleTransform, end - FeetOffset());
    if (pointerLine) pointerLine->SetPoints({start, end});
}

void MoveTeleport::ShowTarget(bool valid, bool badAngle, const RayHit& hit) {
    const TeleportMarkerBase* marker = pointedAt.marker.Get();
    const bool locked = marker && marker->locked;
    SetPointerColor(!valid ? pointerInvalidColor : locked ? pointerLockedColor : pointerValidColor);
    Show(destinationReticleTransform, valid && !locked && marker->showReticle());
    Show(offsetReticleTransform, valid && showOffsetReticle);
    UpdateInvalidReticle(!valid && !badAngle, hit);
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
    constexpr float Near = 0.4f, Far = 2, Flat = 15;  // metres; Flat: degrees
    const Vector3 up = Vector3::Up();
    const bool level = hit.normal == Vector3() || engine::Angle(hit.normal, up) < Flat;
    const Quaternion target = Quaternion::FromTo(up, level ? up : hit.normal);
    // Turn by a tenth of the remaining angle in each sixtieth of a second.
    const float seconds = engine::FrameTime();
    invalidReticleRotation = engine::Slerp(invalidReticleRotation, target, 1 - std::pow(0.9f, seconds * 60));
    const auto head = player->hmdTransform();
    const float distance = head && hit.collider ? engine::Distance(hit.point, head->Position()) : Far;
    const float scale =
        TeleportUtil::RemapNumberClamped(distance, Near, Far, invalidReticleMinScale, invalidReticleMaxScale);
    invalidReticleTransform->SetRotation(invalidReticleRotation);
    invalidReticleTransform->SetLocalScale(Vector3::One() * scale);
}

// ---- Debug view of the floor below the target

void MoveTeleport::OnFixedStep() {
    const float length = floorFixupMaximumTraceDistance;
    if (!visible || !debugFloor || length <= 0 || !dynamic_cast<TeleportArea*>(pointedAt.marker.Get()))
        return;
    if (!floorDebugSphere || !floorDebugLine) return;
    // Tilt the line slightly. A vertical line would look like a dot from above.
    const Vector3 way{0.01f, -1, 0};
    RayHit hit;
    const bool found =
        engine::physics::Raycast({pointedAt.place + Vector3{0.0005f, -0.05f, 0}, way.Normalised()}, hit,
                                 length, floorFixupTraceLayerMask);
    const Vector3 end = found ? hit.point : pointedAt.place + way * length;
    const Colour colour = found ? Colour{0, 1, 0, 1} : Colour{1, 0, 0, 1};
    floorDebugSphere->Owner().SetActive(true);
    floorDebugSphere->Transform().SetPosition(end);
    if (const auto own = floorDebugSphere->OwnMaterial()) own->SetColour("_Color", colour);
    floorDebugLine->Owner().SetActive(true);
    floorDebugLine->startColour = floorDebugLine->endColour = colour;
    floorDebugLine->SetPoints({pointedAt.place, end});
}

}  // namespace Telvo::APPFramework::InputSDK
