// How the rig gets about: teleports, steps back, turns, and moves that others ask for.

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

/// Seconds: a glide and its mask end with the frame that comes this close to their time.
constexpr float Rounding = 1e-4f;

/// The nearest thing that isn't marked to be passed through.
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
    if (!visible || waiting.Running() || !pointedAt.marker || pointedAt.marker->locked) return;
    released = pointedAt;
    const auto* point = dynamic_cast<TeleportPoint*>(released.marker.Get());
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
    waiting = StartTask(TeleportLater(delay));
}

engine::Task<> MoveTeleport::TeleportLater(double seconds) {
    co_await engine::Seconds(seconds);
    teleportingToMarker = released.marker;
    TeleportPlayer();
}

void MoveTeleport::TeleportPlayer() {
    OnTeleportArrive = nullptr;
    NoteTeleport();
    PlayerPre.Send(released.marker.Get());

    const Marker target = teleportingToMarker;
    const auto* point = dynamic_cast<TeleportPoint*>(target.Get());
    if (point && point->teleportType == TeleportPoint::TeleportPointType::SwitchToNewScene) {
        teleportingToMarker = nullptr;
        NoteTeleportEnd();
        return point->TeleportToScene();
    }
    Vector3 place = point ? point->Transform().Position() : released.place;
    RayHit floor;
    if (dynamic_cast<TeleportArea*>(target.Get()) && floorFixupMaximumTraceDistance > 0 &&
        engine::physics::Raycast({place - Vector3{0, 0.05f, 0}, -Vector3::Up()}, floor,
                                 floorFixupMaximumTraceDistance, floorFixupTraceLayerMask))
        place = floor.point;

    bool moves = false;
    if (target && target->ShouldMovePlayer())
        moves = MoveOriginTo(place + FeetOffset());
    else if (target)
        target->TeleportPlayer(released.place);
    Player.Send(released.marker.Get());
    if (target) target->Highlight(false);
    if (moves) return;
    teleportingToMarker = nullptr;
    NoteTeleportEnd();
}

void MoveTeleport::TeleportPlayerToPosition(Vector3 position, std::function<void()> OnArrive) {
    if (!player || !player->trackingOriginTransform) return;
    // The last one to say where the user goes is right; a turn is over at once.
    waiting.Stop();
    StepTurn(2 * teleportLerpTime);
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
    // Whoever looks straight down has the top of the head ahead, and straight up, the chin.
    if (ahead == Vector3()) ahead = engine::Dot(sight, up) > 0 ? -head->Up() : head->Up();
    const Vector3 back = -ahead.Normalised();

    constexpr float Drop = 5;  // metres
    RayHit hit;
    const float length = touchpadTeleportBackDistance;
    if (Trace({head->Position(), back}, length, traceLayerMask, hit)) return;
    if (!Trace({head->Position() + back * length, -Vector3::Up()}, Drop, traceLayerMask, hit)) return;
    const auto marker = hit.Object().GetComponentAbove<TeleportMarkerBase>();
    if (!marker || !marker->HitValid(hit) || marker->locked) return;

    NoteTeleport();
    PlayerPre.Send(marker);
    teleportingToMarker = marker;
    OnTeleportArrive = nullptr;
    const bool moves = MoveOriginTo(hit.point + FeetOffset());
    Player.Send(marker);
    if (moves) return;
    teleportingToMarker = nullptr;
    NoteTeleportEnd();
}

// ---- Glides

bool MoveTeleport::MoveOriginTo(Vector3 target) {
    const auto& origin = player->trackingOriginTransform;
    if (turn.running || !origin) return false;
    if (teleportLerpOn) {
        glide = {true, origin->Position(), target, 0};
        PlayMask();
        return true;
    }
    origin->SetPosition(target);
    if (teleportingToMarker) teleportingToMarker->Highlight(false);
    Arrive();
    return true;
}

void MoveTeleport::StepGlide(float seconds) {
    const auto& origin = player->trackingOriginTransform;
    if (!glide.running || !origin) return;
    if (glide.time > 0 && !(origin->LocalPosition() == glide.last)) {
        // Somebody else has put the user elsewhere: there they stay.
        glide.running = false;
        return Arrive();
    }
    glide.time += seconds;
    glide.running = glide.time < teleportLerpTime - Rounding;
    origin->SetPosition(glide.running ? engine::Lerp(glide.from, glide.to, glide.time / teleportLerpTime)
                                      : glide.to);
    glide.last = origin->LocalPosition();
    if (!glide.running) Arrive();
}

void MoveTeleport::Arrive() {
    // Whoever hears of it may start the next move.
    const Marker marker = std::exchange(teleportingToMarker, nullptr);
    const auto arrived = std::exchange(OnTeleportArrive, nullptr);
    if (marker) PlayerArrived.Send(marker.Get());
    if (!glide.running) NoteTeleportEnd();
    if (!marker && arrived) arrived();
}

void MoveTeleport::NoteTeleport() {
    if (!std::exchange(noted, true)) player->StartTeleport();
}
void MoveTeleport::NoteTeleportEnd() {
    if (std::exchange(noted, false)) player->StopTeleport();
}

void MoveTeleport::PlayMask() {
    if (teleportCameraMaskOn && cameraMask) cameraMask->StartMaskEffect(teleportLerpTime);
}

// ---- Turns

void MoveTeleport::TurnPlayer(float degrees) {
    const auto& origin = player->trackingOriginTransform;
    if (!player->hmdTransform() || !origin || glide.running || turn.running || waiting.Running()) return;
    // About the feet, which aren't where the origin is.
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
    PlayMask();
}

void MoveTeleport::StepTurn(float seconds) {
    const auto& origin = player->trackingOriginTransform;
    if (!turn.running || !origin) return;
    turn.time += seconds;
    turn.running = turn.time < teleportLerpTime - Rounding;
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

// ---- With the stick

void MoveTeleport::PlayerMove4DirectionStickLogic(AxisEnums moveLogicHandAxis) {
    // A glide ends as soon as anything else moves the user.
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
