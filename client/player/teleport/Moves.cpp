// The part of MoveTeleport that moves the user: teleports, steps back, turns, and moves for other components.

#include "client/player/teleport/MoveTeleport.h"
#include "client/player/teleport/TeleportArea.h"
#include "client/player/teleport/TeleportPoint.h"
#include "engine/base/Log.h"
#include "engine/scene/Application.h"

namespace Telvo::APPFramework::InputSDK {

using engine::Maybe;
using engine::Quaternion;
using engine::RayHit;
using engine::Vector3;

namespace {

/// Tolerance in seconds: a smooth move ends in the frame that comes this close to its end time.
/// TeleportCameraMask has the same tolerance, so that the mask ends in the same frame.
constexpr float Tolerance = 1e-4f;

/// Returns the nearest hit, or std::nullopt if there is none. Ignores objects with an IgnoreTeleportTrace.
std::optional<RayHit> FindNearestHit(const engine::Ray& ray, float length, uint32_t layers) {
    // RaycastAll() returns the nearest hit first.
    for (const RayHit& hit : engine::physics::RaycastAll(ray, length, layers)) {
        const auto ignore = hit.Object().GetComponent<IgnoreTeleportTrace>();
        const bool isIgnored = ignore && ignore->IgnoreTeleport(hit);
        if (!isIgnored) return hit;
    }
    return std::nullopt;
}

/// Returns whether a target stands for another scene. `point` may be null.
bool LeadsToOtherScene(const TeleportPoint* point) {
    return point && point->teleportType == TeleportPoint::TeleportPointType::SwitchToNewScene;
}

/// Returns the direction behind the user, at a right angle to `up`.
Vector3 BackwardDirection(const engine::Transform& head, Vector3 up) {
    const Vector3 sight = head.Forward();
    Vector3 ahead = engine::ProjectOnPlane(sight, up);
    // If the user looks straight down, the top of the head points ahead. If the user looks straight up, the
    // chin does.
    const bool looksUpOrDown = ahead == Vector3();
    if (looksUpOrDown) {
        const bool looksUp = engine::Dot(sight, up) > 0;
        ahead = looksUp ? -head.Up() : head.Up();
    }
    return -ahead.Normalised();
}

}  // namespace

// ---- Teleports

/// Starts a teleport to the target at which the user aims. Does nothing if that isn't possible, or if another
/// teleport is about to begin.
void MoveTeleport::TryTeleportPlayer() {
    const bool isAlreadyWaiting = teleportTask.Running();
    if (!visible || isAlreadyWaiting || !pointedAt.marker || pointedAt.marker->locked) return;
    nextLanding = pointedAt;

    // Leave more time for a teleport to another scene, which other code has to load.
    double delay = teleportFadeTime;
    if (LeadsToOtherScene(dynamic_cast<TeleportPoint*>(nextLanding.marker.Get()))) {
        delay *= 3;
        ChangeScene.Send(static_cast<float>(delay));
    }

    PlayTeleportSound();
    teleportTask = StartTask(TeleportLater(delay));
}

/// Plays the sound at the user's head, so that it stays with the user during the teleport.
void MoveTeleport::PlayTeleportSound() {
    const auto head = player->hmdTransform();
    if (!headAudioSource || !head) return;
    headAudioSource->Owner().SetParent(&head->Owner());
    headAudioSource->Transform().SetLocalPosition({});
    headAudioSource->SetClip(teleportSound);
    headAudioSource->Play();
}

engine::Task<> MoveTeleport::TeleportLater(double seconds) {
    co_await engine::Seconds(seconds);
    teleportingToMarker = nextLanding.marker;
    TeleportPlayer();
}

/// Teleports the user to `teleportingToMarker`. This is the target that they have chosen or, at the start of
/// the scene, a spawn point. Only a chosen target is also in `nextLanding`, so the events pass null for a
/// spawn point.
void MoveTeleport::TeleportPlayer() {
    OnTeleportArrive = nullptr;
    ReportTeleportStart();
    PlayerPre.Send(nextLanding.marker.Get());

    const Marker target = teleportingToMarker;
    const auto* point = dynamic_cast<TeleportPoint*>(target.Get());
    if (LeadsToOtherScene(point)) {
        // The user stays in place until the scene changes, so the event `Player` isn't raised.
        EndWithoutMove();
        point->TeleportToScene();
        return;
    }

    const bool hasMoved = target && MoveToTarget(*target);
    Player.Send(nextLanding.marker.Get());
    if (target) target->Highlight(false);
    if (!hasMoved) EndWithoutMove();
}

/// Moves the rig's origin to a target, or lets the target teleport the user in its own way. Returns whether
/// the origin has moved or has started a smooth move.
bool MoveTeleport::MoveToTarget(TeleportMarkerBase& target) {
    if (target.ShouldMovePlayer()) return MoveOriginTo(LandingPosition(target) + FeetOffset());
    target.TeleportPlayer(nextLanding.position);
    return false;
}

/// Ends a teleport that hasn't moved the rig's origin. After a move, NotifyArrival() does this.
void MoveTeleport::EndWithoutMove() {
    teleportingToMarker = nullptr;
    ReportTeleportEnd();
}

/// Returns where the feet land: on the TeleportPoint itself, on the floor below a TeleportArea, or otherwise
/// where the user has aimed.
Vector3 MoveTeleport::LandingPosition(const TeleportMarkerBase& target) const {
    if (dynamic_cast<const TeleportPoint*>(&target)) return target.Transform().Position();

    const bool isArea = dynamic_cast<const TeleportArea*>(&target) != nullptr;
    const bool looksForFloor = isArea && floorFixupMaximumTraceDistance > 0;
    if (!looksForFloor) return nextLanding.position;

    // Start below the area, so that the ray doesn't hit the area itself.
    const engine::Ray down{nextLanding.position - Vector3{0, 0.05f, 0}, -Vector3::Up()};
    RayHit floor;
    const bool hasFloor =
        engine::physics::Raycast(down, floor, floorFixupMaximumTraceDistance, floorFixupTraceLayerMask);
    return hasFloor ? floor.point : nextLanding.position;
}

void MoveTeleport::TeleportPlayerToPosition(Vector3 position, std::function<void()> OnArrive) {
    if (!player || !player->trackingOriginTransform) return;
    // The latest request wins: cancel a teleport that hasn't begun yet, and complete a turn at once.
    teleportTask.Stop();
    CompleteTurn();
    teleportingToMarker = nullptr;
    OnTeleportArrive = std::move(OnArrive);
    MoveOriginTo(position + FeetOffset());
}

/// Moves the user a step back, if there is a target on which they would land.
void MoveTeleport::TeleportBack() {
    const auto head = player->hmdTransform();
    const auto& origin = player->trackingOriginTransform;
    if (!head || !origin) return;
    // Targets are only hit by rays while they are active.
    ActivateMarkers(/*endHighlights=*/false);
    const std::optional<Landing> landing = FindLandingBehind(*head, origin->Up());
    if (!landing) return;

    TeleportMarkerBase* marker = landing->marker.Get();
    ReportTeleportStart();
    PlayerPre.Send(marker);
    teleportingToMarker = marker;
    // If this replaces a move for another component, don't call that component's callback.
    OnTeleportArrive = nullptr;
    const bool hasMoved = MoveOriginTo(landing->position + FeetOffset());
    Player.Send(marker);
    if (!hasMoved) EndWithoutMove();
}

/// Finds the place where the user lands after a step back. Returns std::nullopt if a wall is behind the user,
/// or if there is no target on the ground there, or only a locked one.
std::optional<MoveTeleport::Landing> MoveTeleport::FindLandingBehind(const engine::Transform& head,
                                                                     Vector3 up) const {
    const Vector3 back = BackwardDirection(head, up);
    const float length = touchpadTeleportBackDistance;
    const bool hitsWall = FindNearestHit({head.Position(), back}, length, traceLayerMask).has_value();
    if (hitsWall) return std::nullopt;

    constexpr float LongestDrop = 5;  // metres, from the head
    const engine::Ray down{head.Position() + back * length, -Vector3::Up()};
    const std::optional<RayHit> ground = FindNearestHit(down, LongestDrop, traceLayerMask);
    if (!ground) return std::nullopt;

    const auto marker = ground->Object().GetComponentAbove<TeleportMarkerBase>();
    if (!marker || !marker->HitValid(*ground) || marker->locked) return std::nullopt;
    return Landing{marker.Get(), ground->point};
}

// ---- Smooth moves (glides)

/// Moves the rig's origin to `target`, smoothly or at once. Returns false and does nothing while the user is
/// being turned.
bool MoveTeleport::MoveOriginTo(Vector3 target) {
    const auto& origin = player->trackingOriginTransform;
    if (turn.running || !origin) return false;

    if (teleportLerpOn) {
        glide = {
            .running = true, .from = origin->Position(), .to = target, .time = 0, .lastLocalPosition = {}};
        PlayMaskEffect();
        return true;
    }

    origin->SetPosition(target);
    // End the highlighting before the arrival is reported, as in a smooth move.
    if (teleportingToMarker) teleportingToMarker->Highlight(false);
    NotifyArrival();
    return true;
}

/// Continues a glide (a smooth move), and ends it after `teleportLerpTime` seconds.
void MoveTeleport::UpdateGlide(float seconds) {
    const auto& origin = player->trackingOriginTransform;
    if (!glide.running || !origin) return;

    // If other code has moved the user since the last step, leave the user there.
    const bool hasMoved = glide.time > 0;
    const bool wasMovedByOthers = hasMoved && origin->LocalPosition() != glide.lastLocalPosition;
    if (wasMovedByOthers) {
        glide.running = false;
        NotifyArrival();
        return;
    }

    glide.time += seconds;
    glide.running = glide.time < teleportLerpTime - Tolerance;
    if (!glide.running) {
        origin->SetPosition(glide.to);
        NotifyArrival();
        return;
    }
    origin->SetPosition(engine::Lerp(glide.from, glide.to, glide.time / teleportLerpTime));
    glide.lastLocalPosition = origin->LocalPosition();
}

/// Reports the end of a move: by the event PlayerArrived if it led to a target, otherwise to the component
/// that has requested it.
void MoveTeleport::NotifyArrival() {
    // Reset the members before notifying anyone, since a listener may start the next move.
    const Marker marker = std::exchange(teleportingToMarker, nullptr);
    const auto onArrive = std::exchange(OnTeleportArrive, nullptr);

    if (marker) PlayerArrived.Send(marker.Get());
    const bool hasNextMove = glide.running;
    if (!hasNextMove) ReportTeleportEnd();
    if (!marker && onArrive) onArrive();
}

/// Tells the rig that a teleport has started. Like ReportTeleportEnd(), has no effect if it's called again.
void MoveTeleport::ReportTeleportStart() {
    if (teleportReported) return;
    teleportReported = true;
    player->StartTeleport();
}
void MoveTeleport::ReportTeleportEnd() {
    if (!teleportReported) return;
    teleportReported = false;
    player->StopTeleport();
}

void MoveTeleport::PlayMaskEffect() {
    if (teleportCameraMaskOn && cameraMask) cameraMask->StartMaskEffect(teleportLerpTime);
}

// ---- Turns

/// Turns the user about the vertical axis, smoothly or at once. Does nothing during another move.
void MoveTeleport::TurnPlayer(float degrees) {
    const auto& origin = player->trackingOriginTransform;
    if (!player->hmdTransform() || !origin) return;
    const bool isMoving = glide.running || turn.running || teleportTask.Running();
    if (isMoving) return;

    // Turn the user about the feet, which are usually not at the rig's origin.
    const Quaternion extraRotation = Quaternion::AngleAxis(degrees, origin->Up());
    const Quaternion newRotation = extraRotation * origin->Rotation();
    const Vector3 feetToOrigin = FeetOffset();
    const Vector3 newPosition = origin->Position() - (feetToOrigin - extraRotation * feetToOrigin);

    ReportTurnStart();
    if (!teleportLerpOn) {
        origin->SetPositionAndRotation(newPosition, newRotation);
        ReportTurnEnd();
        return;
    }

    // Turn relative to the parent, which can be a moving vehicle. The positions in world space are needed if
    // the parent changes during the turn; see ChangeTurnParent().
    engine::Transform* parent = origin->Parent();
    turn = {.running = true,
            .fromRotation = origin->Rotation(),
            .toRotation = newRotation,
            .parent = parent,
            .localFrom = origin->LocalPosition(),
            .localTo = parent ? parent->PointToLocal(newPosition) : newPosition,
            .worldFrom = origin->Position(),
            .worldTo = newPosition,
            .time = 0};
    PlayMaskEffect();
}

// The next two functions notify the listeners of this class and those of the rig.

void MoveTeleport::ReportTurnStart() {
    player->StartRotate();
    PlayerRotationStart.Send();
}
void MoveTeleport::ReportTurnEnd() {
    PlayerRotationStop.Send();
    player->StopRotate();
}

void MoveTeleport::UpdateTurn(float seconds) {
    if (!turn.running || !player->trackingOriginTransform) return;
    turn.time += seconds;
    const bool goesOn = turn.time < teleportLerpTime - Tolerance;
    if (goesOn)
        PlaceInTurn(turn.time / teleportLerpTime);
    else
        CompleteTurn();
}

/// Turns the user the rest of the way at once. Does nothing if the user isn't being turned.
void MoveTeleport::CompleteTurn() {
    if (!turn.running) return;
    turn.running = false;
    PlaceInTurn(/*share=*/1);
    ReportTurnEnd();
}

/// Moves and turns the rig's origin as it is after this share of the turn, from 0 to 1.
void MoveTeleport::PlaceInTurn(float share) {
    engine::Transform& origin = *player->trackingOriginTransform;
    engine::Transform* parent = origin.Parent();
    if (turn.parent != parent) ChangeTurnParent(parent);
    origin.SetLocalPosition(engine::Lerp(turn.localFrom, turn.localTo, share));
    // If the parent changes during the turn, ChangeTurnParent() needs the destination in world space.
    turn.worldTo = parent ? parent->PointToWorld(turn.localTo) : turn.localTo;
    origin.SetRotation(engine::Lerp(turn.fromRotation, turn.toRotation, share));
}

/// Continues the turn relative to another parent, for example because the user has boarded a vehicle.
void MoveTeleport::ChangeTurnParent(engine::Transform* parent) {
    turn.parent = parent;
    turn.localFrom = parent ? parent->PointToLocal(turn.worldFrom) : turn.worldFrom;
    turn.localTo = parent ? parent->PointToLocal(turn.worldTo) : turn.worldTo;
}

// ---- Moving with the thumbstick

void MoveTeleport::PlayerMove4DirectionStickLogic(AxisEnums moveLogicHandAxis) {
    // Wait until a smooth move has ended: moving the user now would stop it halfway.
    if (!active || glide.running) return;
    if (!player || !player->trackingOriginTransform) {
        engine::LogError("[Vask] trackingOriginTransform not found");
        return;
    }
    const auto head = player->hmdTransform();
    if (!head) return;

    // The stick's forward is where the user looks.
    const engine::Vector2 stick = MotionController::Instance()->GetAxisEx(moveLogicHandAxis);
    const Quaternion heading = Quaternion::Euler({0, head->Euler().y, 0});
    const Vector3 direction = heading * Vector3{stick.x, 0, stick.y};
    engine::Transform& origin = *player->trackingOriginTransform;
    const float seconds = engine::FrameTime();
    origin.SetPosition(origin.Position() + direction * (moveSpeed * seconds));
}

}  // namespace Telvo::APPFramework::InputSDK
