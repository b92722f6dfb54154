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

/// Lets the player walk on all ground, not only in elevators.
void PlayerJoystickController::SetMoveAll() {
    groundLayer = engine::layers::Mask("Ground") | engine::layers::Mask("ElevatorGround");
}
void PlayerJoystickController::SetMoveElevatorOnly() { groundLayer = engine::layers::Mask("ElevatorGround"); }

/// Finds the ground below a position. Unlike the function without a parameter, doesn't move the player.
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
    Vector3 to = from + m_wantedForward * (moveSpeed * SpeedFactor * seconds);
    // CheckHitWall() changes `to` if the player slides along a wall.
    if (needCheckWall && CheckHitWall(from, to)) return;
    m_curSpeed = Vector3{to.x - from.x, 0, to.z - from.z}.Length() / (SpeedFactor * seconds);

    if (needFixGroundPos) {
        const auto ground = FixPlayerPosition(to);
        if (!ground) return;
        const float height = StepOrFall(ground->y, from.y);
        to = {ground->x, height, ground->z};
    }
    feet->SetPosition(to);
    if (m_isOnGround) m_lastStandingPosition = to;

    engine::MessageBus::Get().Post(Topics::UserJoyStickMove);
    engine::MessageBus::Get().Post(Topics::UserManualMove);
}

/// Lets the player stand on the ground after a step, or fall if the ground is lower there. `ground` is the
/// height of the ground at the new position, `height` that of the feet before the step. Returns the new
/// height of the feet.
float PlayerJoystickController::StepOrFall(float ground, float height) {
    if (jumpMode) return StepInJumpMode(ground, height);
    if (!useGravity) return ground;

    // Without `jumpMode`, Fall() isn't called, so the player falls here.
    if (height <= ground) {
        m_fallSpeed = 0;
        return ground;
    }
    m_fallSpeed += engine::FrameTime() * gravityAccel;
    const float heightAfterFall = height - m_fallSpeed * engine::FrameTime();
    m_isOnGround = heightAfterFall <= ground;
    return std::max(heightAfterFall, ground);
}

/// Does the same as StepOrFall() in `jumpMode`, in which Fall() brings down a player who has walked over an
/// edge.
float PlayerJoystickController::StepInJumpMode(float ground, float height) {
    m_lastGroundHeight = ground;
    if (!useGravity) return ground;
    // Allow a small difference, since raycasts don't always return the same height for a level floor.
    if (height <= ground + GroundTolerance) return ground;
    m_isOnGround = false;
    return height;
}

// ---- Walls

/// Returns whether a wall blocks the way, and stores it in `m_wallHit`. Unlike CheckHitWall(), doesn't look
/// for a way along the wall.
bool PlayerJoystickController::_CheckHitWall(Vector3 oldPos, Vector3 newPos) {
    const Vector3 start = oldPos + Vector3::Up() * checkWallYOffset;
    const engine::Ray ray{start, (newPos - oldPos).Normalised()};
    const float length = checkWallRadius + moveSpeed * engine::FrameTime();
    // Cast a ray, too: a sphere cast misses colliders in which it starts, such as a wall next to which the
    // player has landed.
    return engine::physics::SphereCast(ray, checkWallRadius, m_wallHit, length, wallLayer) ||
           engine::physics::Raycast(ray, m_wallHit, length, wallLayer);
}

bool PlayerJoystickController::CheckHitWall(Vector3 oldPos, Vector3& newPos) {
    if (!_CheckHitWall(oldPos, newPos)) return false;
    if (!m_canSlideAlongWalls) return true;

    // _CheckHitWall() has stored the wall in `m_wallHit`. Of the two directions along the wall, take the one
    // in which the player walks.
    const Vector3 normal = m_wallHit.normal;
    Vector3 along = Cross(Vector3::Up(), normal).Normalised();
    if (Dot(along, m_wantedForward) <= 0) along = -along;

    // The more directly the player walks against the wall, the less they move along it.
    const float stepLength = Distance(oldPos, newPos);
    const float slideShare = 1 - std::abs(Dot(m_wantedForward, normal));
    const float slideLength = std::min(slideShare * stepLength * alongWallSpeedScale, stepLength);
    const Vector3 besideWall = oldPos + along * slideLength;
    if (besideWall == oldPos || _CheckHitWall(oldPos, besideWall)) return true;
    newPos = besideWall;
    return false;
}

// ---- Jumps and falls

void PlayerJoystickController::Jump() {
    // Don't jump while falling is off, since the player wouldn't come down again.
    if (!useGravity || !m_canFall || !CanMove()) return;
    const auto feet = playerTrans();
    if (!feet) return;
    const Vector3 position = feet->Position();
    const bool isTooHigh = !m_isOnGround && std::abs(position.y - m_lastGroundHeight) >= JumpReach;
    if (isTooHigh) return;
    const bool hasGroundBelow = FixPlayerPosition(position).has_value();
    if (!hasGroundBelow) return;

    m_isOnGround = false;
    m_fallSpeed = -jumpSpeed;
    engine::MessageBus::Get().Post(Topics::PlayerJumpStart);
}

/// Lets the player fall for a frame, in steps of at most `LongestFall` seconds.
void PlayerJoystickController::Fall() {
    // Subtract a little, so that a rounding error in the frame time doesn't cause an extra step.
    const float exactSteps = engine::FrameTime() / LongestFall - 0.01f;
    const int steps = std::max(1, static_cast<int>(std::ceil(exactSteps)));
    for (int i = 0; i < steps; ++i) Fall(engine::FrameTime() / static_cast<float>(steps));
}

void PlayerJoystickController::Fall(float seconds) {
    const auto feet = playerTrans();
    if (!useGravity || !m_canFall || m_isOnGround || !feet) return;

    // A player who still rises can't land. `m_fallSpeed` is the falling speed, so it's negative then.
    std::optional<Vector3> ground;
    const bool isFalling = m_fallSpeed >= 0;
    if (isFalling) {
        ground = FixPlayerPosition(Transform().Position());
        const bool hasReachedGround = ground && std::abs(feet->Position().y - ground->y) <= GroundTolerance;
        if (hasReachedGround) {
            Land(*feet, *ground);
            return;
        }
        if (!ground && ReturnToGround(*feet)) return;
    }
    MoveInAir(*feet, ground, seconds);
}

/// Lets the player rise or fall for `seconds` seconds, but not below `ground`, if that is known. A ceiling
/// ends the rise.
void PlayerJoystickController::MoveInAir(engine::Transform& feet, const std::optional<Vector3>& ground,
                                         float seconds) {
    m_fallSpeed += seconds * gravityAccel;
    const Vector3 position = feet.Position();
    float height = position.y - m_fallSpeed * seconds;
    if (ground) height = std::max(height, ground->y);

    const bool isRising = height > position.y;
    if (isRising && IsBelowCeiling(position, height - position.y)) {
        m_fallSpeed = 0;
        return;
    }
    feet.SetPosition({position.x, height, position.z});
}

void PlayerJoystickController::Land(engine::Transform& feet, Vector3 ground) {
    m_isOnGround = true;
    m_fallSpeed = 0;
    m_lastStandingPosition = ground;
    feet.SetPosition(ground);
    engine::MessageBus::Get().Post(Topics::PlayerJumpEnd);
}

bool PlayerJoystickController::IsBelowCeiling(Vector3 position, float rise) const {
    const engine::Ray up{position + Vector3::Up() * checkWallYOffset, Vector3::Up()};
    engine::RayHit hit;
    return engine::physics::Raycast(up, hit, BodyHeight - checkWallYOffset + rise, wallLayer);
}

/// Puts a player who would fall forever back to where they last stood on the ground. Returns false and does
/// nothing if there is ground below them, or if that place is unknown or has no ground any more.
bool PlayerJoystickController::ReturnToGround(engine::Transform& feet) {
    if (!m_lastStandingPosition || CheckCanFall(feet.Position())) return false;
    const bool stillHasGround = FixPlayerPosition(*m_lastStandingPosition).has_value();
    if (!stillHasGround) return false;

    m_fallSpeed = 0;
    feet.SetPosition(*m_lastStandingPosition);
    return true;
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
