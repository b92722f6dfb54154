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

/// Finds the nearest hit. Ignores objects with an IgnoreTeleportTrace.
bool Trace(const engine::Ray& ray, float length, uint32_t layers, RayHit& hit) {
    for (const RayHit& met : engine::physics::RaycastAll(ray, length, layers)) {
        const auto mark = met.Object().GetComponent<IgnoreTeleportTrace>();
        if (mark && mark->IgnoreTeleport(met)) continue;
        hit = met;
        return true;
    }
    return false;
}

}  // namespace

// ---- Teleports

void MoveTeleport::TryTeleportPlayer() {
    if (!visible || teleportTask.Running() || !pointedAt.marker || pointedAt.marker->locked) return;
    nextLanding = pointedAt;
    const auto* point = dynamic_cast<TeleportPoint*>(nextLanding.marker.Get());
    double delay = teleportFadeTime;
    if (point && point->teleportType == TeleportPoint::TeleportPointType::SwitchToNewScene) {
        delay *= 3;
        ChangeScene.Send(static_cast<float>(delay));
    }
    const auto head = player->hmdTransform();
    if (headAudioSource && head) {
        headAudioSource->Owner().SetParent(&head->Owner());
        headAudioSource->Transform().SetLocalPosition({});
        headAudioSource->SetClip(teleportSound);
        headAudioSource->Play();
    }
    teleportTask = StartTask(TeleportLater(delay));
}

engine::Task<> MoveTeleport::TeleportLater(double seconds) {
    co_await engine::Seconds(seconds);
    teleportingToMarker = nextLanding.marker;
    TeleportPlayer();
}

void MoveTeleport::TeleportPlayer() {
    OnTeleportArrive = nullptr;
    ReportTeleportStart();
    PlayerPre.Send(nextLanding.marker.Get());

    const Marker target = teleportingToMarker;
    const auto* point = dynamic_cast<TeleportPoint*>(target.Get());
    if (point && point->teleportType == TeleportPoint::TeleportPointType::SwitchToNewScene) {
        teleportingToMarker = nullptr;
        ReportTeleportEnd();
        return point->TeleportToScene();
    }
    Vector3 position = point ? point->Transform().Position() : nextLanding.place;
    RayHit floor;
    if (dynamic_cast<TeleportArea*>(target.Get()) && floorFixupMaximumTraceDistance > 0 &&
        engine::physics::Raycast({position - Vector3{0, 0.05f, 0}, -Vector3::Up()}, floor,
                                 floorFixupMaximumTraceDistance, floorFixupTraceLayerMask))
        position = floor.point;

    bool moves = false;
    if (target && target->ShouldMovePlayer())
        moves = MoveOriginTo(position + FeetOffset());
    else if (target)
        target->TeleportPlayer(nextLanding.place);
    Player.Send(nextLanding.marker.Get());
    if (target) target->Highlight(false);
    if (moves) return;
    teleportingToMarker = nullptr;
    ReportTeleportEnd();
}

void MoveTeleport::TeleportPlayerToPosition(Vector3 position, std::function<void()> OnArrive) {
    if (!player || !player->trackingOriginTransform) return;
    // The latest request wins: cancel a teleport that hasn't begun yet, and complete a turn at once.
    teleportTask.Stop();
    UpdateTurn(2 * teleportLerpTime);
    teleportingToMarker = nullptr;
    OnTeleportArrive = std::move(OnArrive);
    MoveOriginTo(position + FeetOffset());
}

void MoveTeleport::TeleportBack() {
    const auto head = player->hmdTransform();
    const auto& origin = player->trackingOriginTransform;
    if (!head || !origin) return;
    ActivateMarkers(false);

    const Vector3 up = origin->Up(), sight = head->Forward();
    Vector3 ahead = engine::ProjectOnPlane(sight, up);
    // If the user looks straight down, the top of the head points ahead. If the user looks straight up, the
    // chin does.
    if (ahead == Vector3()) ahead = engine::Dot(sight, up) > 0 ? -head->Up() : head->Up();
    const Vector3 back = -ahead.Normalised();

    constexpr float Drop = 5;  // metres
    RayHit hit;
    const float length = touchpadTeleportBackDistance;
    if (Trace({head->Position(), back}, length, traceLayerMask, hit)) return;
    if (!Trace({head->Position() + back * length, -Vector3::Up()}, Drop, traceLayerMask, hit)) return;
    const auto marker = hit.Object().GetComponentAbove<TeleportMarkerBase>();
    if (!marker || !marker->HitValid(hit) || marker->locked) return;

    ReportTeleportStart();
    PlayerPre.Send(marker);
    teleportingToMarker = marker;
    OnTeleportArrive = nullptr;
    const bool moves = MoveOriginTo(hit.point + FeetOffset());
    Player.Send(marker);
    if (moves) return;
    teleportingToMarker = nullptr;
    ReportTeleportEnd();
}

// ---- Smooth moves (glides)

bool MoveTeleport::MoveOriginTo(Vector3 target) {
    const auto& origin = player->trackingOriginTransform;
    if (turn.running || !origin) return false;
    if (teleportLerpOn) {
        glide = {true, origin->Position(), target, 0};
        PlayMaskEffect();
        return true;
    }
    origin->SetPosition(target);
    if (teleportingToMarker) teleportingToMarker->Highlight(false);
    NotifyArrival();
    return true;
}

void MoveTeleport::UpdateGlide(float seconds) {
    const auto& origin = player->trackingOriginTransform;
    if (!glide.running || !origin) return;
    if (glide.time > 0 && !(origin->LocalPosition() == glide.last)) {
        // Other code has moved the user since the last step, so leave the user there.
        glide.running = false;
        return NotifyArrival();
    }
    glide.time += seconds;
    glide.running = glide.time < teleportLerpTime - Tolerance;
    origin->SetPosition(glide.running ? engine::Lerp(glide.from, glide.to, glide.time / teleportLerpTime)
                                      : glide.to);
    glide.last = origin->LocalPosition();
    if (!glide.running) NotifyArrival();
}

void MoveTeleport::NotifyArrival() {
    // Reset the members before notifying anyone, since a listener may start the next move.
    const Marker marker = std::exchange(teleportingToMarker, nullptr);
    const auto arrived = std::exchange(OnTeleportArrive, nullptr);
    if (marker) PlayerArrived.Send(marker.Get());
    if (!glide.running) ReportTeleportEnd();
    if (!marker && arrived) arrived();
}

void MoveTeleport::ReportTeleportStart() {
    if (!std::exchange(teleportReported, true)) player->StartTeleport();
}
void MoveTeleport::ReportTeleportEnd() {
    if (std::exchange(teleportReported, false)) player->StopTeleport();
}

void MoveTeleport::PlayMaskEffect() {
    if (teleportCameraMaskOn && cameraMask) cameraMask->StartMaskEffect(teleportLerpTime);
}

// ---- Turns

void MoveTeleport::TurnPlayer(float degrees) {
    const auto& origin = player->trackingOriginTransform;
    if (!player->hmdTransform() || !origin || glide.running || turn.running || teleportTask.Running()) return;
    // Turn the user about the feet, which are usually not at the rig's origin.
    const Quaternion by = Quaternion::AngleAxis(degrees, origin->Up()), rotation = by * origin->Rotation();
    const Vector3 offset = FeetOffset(), target = origin->Position() - (offset - by * offset);
    player->StartRotate();
    PlayerRotationStart.Send();
    if (!teleportLerpOn) {
        origin->SetPositionAndRotation(target, rotation);
        PlayerRotationStop.Send();
        return player->StopRotate();
    }
    engine::Transform* parent = origin->Parent();
    turn = {.running = true,
            .from = origin->Rotation(),
            .to = rotation,
            .parent = parent,
            .localFrom = origin->LocalPosition(),
            .localTo = parent ? parent->PointToLocal(target) : target,
            .worldFrom = origin->Position(),
            .worldTo = target,
            .time = 0};
    PlayMaskEffect();
}

void MoveTeleport::UpdateTurn(float seconds) {
    const auto& origin = player->trackingOriginTransform;
    if (!turn.running || !origin) return;
    turn.time += seconds;
    turn.running = turn.time < teleportLerpTime - Tolerance;
    const float share = turn.running ? turn.time / teleportLerpTime : 1;
    engine::Transform* parent = origin->Parent();
    if (!(turn.parent == parent)) {
        turn.parent = parent;
        turn.localFrom = parent ? parent->PointToLocal(turn.worldFrom) : turn.worldFrom;
        turn.localTo = parent ? parent->PointToLocal(turn.worldTo) : turn.worldTo;
    }
    origin->SetLocalPosition(engine::Lerp(turn.localFrom, turn.localTo, share));
    turn.worldTo = parent ? parent->PointToWorld(turn.localTo) : turn.localTo;
    origin->SetRotation(engine::Lerp(turn.from, turn.to, share));
    if (turn.running) return;
    PlayerRotationStop.Send();
    player->StopRotate();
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
    const engine::Vector2 stick = MotionController::Instance()->GetAxisEx(moveLogicHandAxis);
    const Vector3 direction = Quaternion::Euler({0, head->Euler().y, 0}) * Vector3{stick.x, 0, stick.y};
    engine::Transform& origin = *player->trackingOriginTransform;
    const float seconds = engine::FrameTime();
    origin.SetPosition(origin.Position() + direction * (moveSpeed * seconds));
}

}  // namespace Telvo::APPFramework::InputSDK
