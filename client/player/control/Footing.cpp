#include <algorithm>
#include <cmath>

#include "client/player/PlayerControlMessages.h"
#include "client/player/control/PlayerJoystickController.h"
#include "engine/scene/Application.h"

// How the own player meets the world: steps, walls, ground, jumps and falls.

namespace Telvo::Zuzi::QEL::MetaCore {

using engine::Vector3;
using Topics = PlayerControlMessages;

namespace {

/// How much of the speed is walked.
constexpr float Share = 0.99f;
/// Metres: whoever is this close to the ground stands on it, and a jump may begin this far above it.
constexpr float Touch = 0.01f, JumpReach = 0.5f;
/// Seconds: in a longer one a fall would pass the floor.
constexpr float LongestFall = 1 / 30.0f;
/// Metres from the feet to the top of the head.
constexpr float BodyHeight = 1.7f;

}  // namespace

// ---- Ground

void PlayerJoystickController::SetMoveAll() {
    groundLayer = engine::layers::Mask("Ground") | engine::layers::Mask("ElevatorGround");
}
void PlayerJoystickController::SetMoveElevatorOnly() { groundLayer = engine::layers::Mask("ElevatorGround"); }

std::optional<Vector3> PlayerJoystickController::FixPlayerPosition(Vector3 position) const {
    const engine::Ray down{position + Vector3::Up() * fixPlayerPosYOffset, -Vector3::Up()};
    engine::RayHit hit;
    if (!engine::physics::Raycast(down, hit, fixPlayerPosYMaxDist, groundLayer)) return std::nullopt;
    return hit.point;
}

void PlayerJoystickController::FixPlayerPosition() {
    const auto feet = playerTrans();
    if (!needFixGroundPos || !feet) return;
    if (const auto ground = FixPlayerPosition(feet->Position())) feet->SetPosition(*ground);
}

bool PlayerJoystickController::CheckCanFall(Vector3 position) const {
    const engine::Ray down{position + Vector3::Up() * fixPlayerPosYOffset, -Vector3::Up()};
    engine::RayHit hit;
    return engine::physics::Raycast(down, hit, maxCanFallDist, groundLayer);
}

// ---- A step

void PlayerJoystickController::Move() {
    const auto feet = playerTrans();
    const float seconds = engine::FrameTime();
    if (!feet || seconds <= 0) return;
    const Vector3 from = feet->Position();
    Vector3 to = from + targetRotForward * (moveSpeed * Share * seconds);
    if (needCheckWall && CheckHitWall(from, to)) return;
    m_curSpeed = Vector3{to.x - from.x, 0, to.z - from.z}.Length() / (Share * seconds);
    if (needFixGroundPos) {
        const auto ground = FixPlayerPosition(to);
        if (!ground) return;
        to = {ground->x, HeightAbove(ground->y, from.y), ground->z};
    }
    feet->SetPosition(to);
    if (onGround) m_footing = to;
    engine::MessageBus::Get().Post(Topics::UserJoyStickMove);
    engine::MessageBus::Get().Post(Topics::UserManualMove);
}

/// Where the feet end over this ground when they were at that height.
float PlayerJoystickController::HeightAbove(float ground, float height) {
    if (jumpMode) fixedPosY = ground;
    if (!useGravity) return ground;
    if (jumpMode) {
        // A level floor isn't met at exactly the same height twice.
        if (height <= ground + Touch) return ground;
        // Fall() does the rest.
        onGround = false;
        return height;
    }
    if (height <= ground) {
        gravityCurSpeed = 0;
        return ground;
    }
    gravityCurSpeed += engine::FrameTime() * gravityAccel;
    const float fallen = height - gravityCurSpeed * engine::FrameTime();
    onGround = fallen <= ground;
    return std::max(fallen, ground);
}

// ---- Walls

bool PlayerJoystickController::_CheckHitWall(Vector3 oldPos, Vector3 newPos) {
    const engine::Ray way{oldPos + Vector3::Up() * checkWallYOffset, (newPos - oldPos).Normalised()};
    const float length = checkWallRadius + moveSpeed * engine::FrameTime();
    // Whoever came down beside a wall touches it already, and a ball doesn't meet what it starts in.
    return engine::physics::SphereCast(way, checkWallRadius, CheckHit, length, wallLayer) ||
           engine::physics::Raycast(way, CheckHit, length, wallLayer);
}

bool PlayerJoystickController::CheckHitWall(Vector3 oldPos, Vector3& newPos) {
    if (!_CheckHitWall(oldPos, newPos)) return false;
    if (!m_canAlongWall) return true;
    const Vector3 normal = CheckHit.normal;
    Vector3 along = Cross(Vector3::Up(), normal).Normalised();
    if (Dot(along, targetRotForward) <= 0) along = -along;
    // The more it walks against the wall, the less is left.
    const float whole = Distance(oldPos, newPos), left = 1 - std::abs(Dot(targetRotForward, normal));
    const Vector3 beside = oldPos + along * std::min(left * whole * alongWallSpeedScale, whole);
    if (beside == oldPos || _CheckHitWall(oldPos, beside)) return true;
    newPos = beside;
    return false;
}

// ---- Jumps and falls

void PlayerJoystickController::Jump() {
    // Nobody would bring it down again.
    if (!useGravity || !isEnablePlayerCollider || !MayMove()) return;
    const auto feet = playerTrans();
    if (!feet) return;
    const Vector3 place = feet->Position();
    if (!onGround && std::abs(place.y - fixedPosY) >= JumpReach) return;
    if (!FixPlayerPosition(place)) return;
    onGround = false;
    gravityCurSpeed = -jumpSpeed;
    engine::MessageBus::Get().Post(Topics::PlayerJumpStart);
}

void PlayerJoystickController::Fall() {
    // A frame that is longer by a rounding error is no second step.
    const int steps = std::max(1, static_cast<int>(std::ceil(engine::FrameTime() / LongestFall - 0.01f)));
    for (int i = 0; i < steps; ++i) Fall(engine::FrameTime() / static_cast<float>(steps));
}

void PlayerJoystickController::Fall(float seconds) {
    const auto feet = playerTrans();
    if (!useGravity || !isEnablePlayerCollider || onGround || !feet) return;
    const Vector3 place = feet->Position();
    std::optional<Vector3> ground;
    if (gravityCurSpeed >= 0) {
        ground = FixPlayerPosition(Transform().Position());
        if (ground && std::abs(place.y - ground->y) <= Touch) {
            onGround = true;
            gravityCurSpeed = 0;
            m_footing = ground;
            feet->SetPosition(*ground);
            return engine::MessageBus::Get().Post(Topics::PlayerJumpEnd);
        }
        if (!ground && BringBack(*feet)) return;
    }
    gravityCurSpeed += seconds * gravityAccel;
    float height = place.y - gravityCurSpeed * seconds;
    if (ground) height = std::max(height, ground->y);
    if (height > place.y && IsBelowCeiling(place, height - place.y)) {
        gravityCurSpeed = 0;
        return;
    }
    feet->SetPosition({place.x, height, place.z});
}

bool PlayerJoystickController::IsBelowCeiling(Vector3 place, float rise) const {
    const engine::Ray up{place + Vector3::Up() * checkWallYOffset, Vector3::Up()};
    engine::RayHit hit;
    return engine::physics::Raycast(up, hit, BodyHeight - checkWallYOffset + rise, wallLayer);
}

/// Whoever would fall for ever stands where they last stood, if there is still a floor.
bool PlayerJoystickController::BringBack(engine::Transform& feet) {
    if (!m_footing || CheckCanFall(feet.Position()) || !FixPlayerPosition(*m_footing)) return false;
    gravityCurSpeed = 0;
    feet.SetPosition(*m_footing);
    return true;
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
