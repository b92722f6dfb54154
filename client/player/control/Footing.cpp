#include <algorithm>
#include <cmath>

#include "client/player/PlayerControlMessages.h"
#include "client/player/control/PlayerJoystickController.h"
#include "engine/scene/Application.h"

// The part of PlayerJoystickController that moves the player: steps, walls, ground, jumps and falls.

namespace Telvo::Zuzi::QEL::MetaCore {

using engine::Vector3;
using Topics = PlayerControlMessages;

namespace {

/// The player moves as if each second had 30 steps of 0.033 seconds, so they walk at this share of
/// `moveSpeed`.
constexpr float SpeedFactor = 0.99f;
/// Heights of the feet above the ground, in metres. Up to `GroundTolerance`, the player counts as standing.
/// Up to `JumpReach`, they can still jump.
constexpr float GroundTolerance = 0.01f, JumpReach = 0.5f;
/// Longest time step of a fall, in seconds. In a longer one, the player could fall through the floor.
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
    Vector3 to = from + targetRotForward * (moveSpeed * SpeedFactor * seconds);
    if (needCheckWall && CheckHitWall(from, to)) return;
    m_curSpeed = Vector3{to.x - from.x, 0, to.z - from.z}.Length() / (SpeedFactor * seconds);
    if (needFixGroundPos) {
        const auto ground = FixPlayerPosition(to);
        if (!ground) return;
        to = {ground->x, HeightAfterStep(ground->y, from.y), ground->z};
    }
    feet->SetPosition(to);
    if (onGround) m_lastStand = to;
    engine::MessageBus::Get().Post(Topics::UserJoyStickMove);
    engine::MessageBus::Get().Post(Topics::UserManualMove);
}

/// Returns the height of the feet after a step. `ground` is the height of the ground at the new position,
/// `height` that of the feet before the step. The result is above `ground` while the player falls.
float PlayerJoystickController::HeightAfterStep(float ground, float height) {
    if (jumpMode) fixedPosY = ground;
    if (!useGravity) return ground;
    if (jumpMode) {
        // Allow a small difference, since raycasts don't always return the same height for a level floor.
        if (height <= ground + GroundTolerance) return ground;
        // The player has walked over an edge. Fall() brings them down.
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
    // Cast a ray, too: a sphere cast misses colliders in which it starts, such as a wall next to which the
    // player has landed.
    return engine::physics::SphereCast(way, checkWallRadius, CheckHit, length, wallLayer) ||
           engine::physics::Raycast(way, CheckHit, length, wallLayer);
}

bool PlayerJoystickController::CheckHitWall(Vector3 oldPos, Vector3& newPos) {
    if (!_CheckHitWall(oldPos, newPos)) return false;
    if (!m_canAlongWall) return true;
    const Vector3 normal = CheckHit.normal;
    Vector3 along = Cross(Vector3::Up(), normal).Normalised();
    if (Dot(along, targetRotForward) <= 0) along = -along;
    // The more directly the player walks against the wall, the less they move along it.
    const float whole = Distance(oldPos, newPos), left = 1 - std::abs(Dot(targetRotForward, normal));
    const Vector3 beside = oldPos + along * std::min(left * whole * alongWallSpeedScale, whole);
    if (beside == oldPos || _CheckHitWall(oldPos, beside)) return true;
    newPos = beside;
    return false;
}

// ---- Jumps and falls

void PlayerJoystickController::Jump() {
    // Don't jump while falling is off, since the player wouldn't come down again.
    if (!useGravity || !isEnablePlayerCollider || !CanMove()) return;
    const auto feet = playerTrans();
    if (!feet) return;
    const Vector3 position = feet->Position();
    if (!onGround && std::abs(position.y - fixedPosY) >= JumpReach) return;
    if (!FixPlayerPosition(position)) return;
    onGround = false;
    gravityCurSpeed = -jumpSpeed;
    engine::MessageBus::Get().Post(Topics::PlayerJumpStart);
}

void PlayerJoystickController::Fall() {
    // Subtract a little, so that a rounding error in the frame time doesn't cause an extra step.
    const int steps = std::max(1, static_cast<int>(std::ceil(engine::FrameTime() / LongestFall - 0.01f)));
    for (int i = 0; i < steps; ++i) Fall(engine::FrameTime() / static_cast<float>(steps));
}

void PlayerJoystickController::Fall(float seconds) {
    const auto feet = playerTrans();
    if (!useGravity || !isEnablePlayerCollider || onGround || !feet) return;
    const Vector3 position = feet->Position();
    std::optional<Vector3> ground;
    if (gravityCurSpeed >= 0) {
        ground = FixPlayerPosition(Transform().Position());
        if (ground && std::abs(position.y - ground->y) <= GroundTolerance) {
            onGround = true;
            gravityCurSpeed = 0;
            m_lastStand = ground;
            feet->SetPosition(*ground);
            return engine::MessageBus::Get().Post(Topics::PlayerJumpEnd);
        }
        if (!ground && ReturnToGround(*feet)) return;
    }
    gravityCurSpeed += seconds * gravityAccel;
    float height = position.y - gravityCurSpeed * seconds;
    if (ground) height = std::max(height, ground->y);
    if (height > position.y && IsBelowCeiling(position, height - position.y)) {
        gravityCurSpeed = 0;
        return;
    }
    feet->SetPosition({position.x, height, position.z});
}

bool PlayerJoystickController::IsBelowCeiling(Vector3 position, float rise) const {
    const engine::Ray up{position + Vector3::Up() * checkWallYOffset, Vector3::Up()};
    engine::RayHit hit;
    return engine::physics::Raycast(up, hit, BodyHeight - checkWallYOffset + rise, wallLayer);
}

/// Puts a player who would fall forever back to where they last stood on the ground. Returns false and does
/// nothing if there is ground below them, or if that place is unknown or has no ground any more.
bool PlayerJoystickController::ReturnToGround(engine::Transform& feet) {
    if (!m_lastStand || CheckCanFall(feet.Position()) || !FixPlayerPosition(*m_lastStand)) return false;
    gravityCurSpeed = 0;
    feet.SetPosition(*m_lastStand);
    return true;
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
