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

/// Only finds the ground: doesn't move the player.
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

/// Returns whether there is ground below a position, on which a falling player would land.
bool PlayerJoystickController::CheckCanFall(Vector3 position) const {
    const engine::Ray down{position + Vector3::Up() * fixPlayerPosYOffset, -Vector3::Up()};
    engine::RayHit hit;
    return engine::physics::Raycast(down, hit, maxCanFallDist, groundLayer);
}

// ---- A step

/// Moves the player by one step towards `m_wantedForward`, unless a wall or missing ground prevents it.
void PlayerJoystickController::Move() {
    const auto feet = playerTrans();
    const float seconds = engine::FrameTime();
    if (!feet || seconds <= 0) return;

    const Vector3 from = feet->Position();
    Vector3 to = from + m_wantedForward * (moveSpeed * SpeedFactor * seconds);
    // CheckHitWall() changes `to` if the player slides along a wall.
    if (needCheckWall && CheckHitWall(from, to)) return;
    // Divide by `SpeedFactor`, too, so that this is `moveSpeed` while no wall slows the player down.
    m_curSpeed = Vector3{to.x - from.x, 0, to.z - from.z}.Length() / (SpeedFactor * seconds);

    if (needFixGroundPos) {
        const auto ground = FixPlayerPosition(to);
        if (!ground) return;
        const float height = StepOrFall(ground->y, from.y);
        to = {ground->x, height, ground->z};
    }
    feet->SetPosition(to);
    if (m_isOnGround) m_lastStandingPosition = to;  // for ReturnToGround()

    engine::MessageBus::Get().Post(Topics::UserJoyStickMove);
    engine::MessageBus::Get().Post(Topics::UserManualMove);  // the client itself doesn't subscribe to this
}

/// Lets the player stand on the ground after a step, or fall if the ground is lower there. `groundHeight`: at
/// the new position. `feetHeight`: before the step. Returns the new height of the feet.
float PlayerJoystickController::StepOrFall(float groundHeight, float feetHeight) {
    if (jumpMode) return StepInJumpMode(groundHeight, feetHeight);
    if (!useGravity) return groundHeight;

    // Fall() moves a falling player only in `jumpMode`. Otherwise, the player falls here.
    if (feetHeight <= groundHeight) {
        m_fallSpeed = 0;
        return groundHeight;
    }
    m_fallSpeed += engine::FrameTime() * gravityAccel;
    const float heightAfterFall = feetHeight - m_fallSpeed * engine::FrameTime();
    m_isOnGround = heightAfterFall <= groundHeight;
    return std::max(heightAfterFall, groundHeight);
}

/// Returns the new height of the feet after a step in `jumpMode`; for the parameters, see StepOrFall(). A
/// player who walks over an edge keeps their height: Fall() brings them down.
float PlayerJoystickController::StepInJumpMode(float groundHeight, float feetHeight) {
    m_lastGroundHeight = groundHeight;  // for Jump()
    if (!useGravity) return groundHeight;
    // Allow a small difference, since raycasts don't always return the same height for a level floor.
    if (feetHeight <= groundHeight + GroundTolerance) return groundHeight;
    m_isOnGround = false;
    return feetHeight;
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
    const bool canSlide = besideWall != oldPos && !_CheckHitWall(oldPos, besideWall);
    if (!canSlide) return true;
    newPos = besideWall;
    return false;
}

// ---- Jumps and falls

/// Starts a jump, if the player stands on the ground or close above it.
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

/// Lets the player fall for a frame, in steps of at most `LongestFall` seconds: in a longer one, the player
/// could fall through the floor.
void PlayerJoystickController::Fall() {
    // Subtract a little, so that a rounding error in the frame time doesn't cause an extra step.
    const float exactSteps = engine::FrameTime() / LongestFall - 0.01f;
    const int steps = std::max(1, static_cast<int>(std::ceil(exactSteps)));
    for (int i = 0; i < steps; ++i) Fall(engine::FrameTime() / static_cast<float>(steps));
}

/// Lets a player who isn't on the ground rise, fall or land.
void PlayerJoystickController::Fall(float seconds) {
    const auto feet = playerTrans();
    if (!useGravity || !m_canFall || m_isOnGround || !feet) return;

    // A player who still rises can't land. `m_fallSpeed` is the falling speed, so it's negative then.
    std::optional<Vector3> ground;
    const bool isFalling = m_fallSpeed >= 0;
    if (isFalling) {
        // Search below the rig, even if SetPlayerTrans() has made something else move.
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
    // This is also posted after a fall without a jump. SelfPlayerBinder_MobilePhone ignores it then.
    engine::MessageBus::Get().Post(Topics::PlayerJumpEnd);
}

/// Returns whether there is a ceiling that the player's head would hit when rising by `rise` metres.
bool PlayerJoystickController::IsBelowCeiling(Vector3 position, float rise) const {
    const engine::Ray up{position + Vector3::Up() * checkWallYOffset, Vector3::Up()};
    engine::RayHit hit;
    return engine::physics::Raycast(up, hit, BodyHeight - checkWallYOffset + rise, wallLayer);
}

/// Puts a player who would fall forever back to where they last stood on the ground. Returns false and does
/// nothing if there is ground below them, or if that place is unknown or has no ground any more.
bool PlayerJoystickController::ReturnToGround(engine::Transform& feet) {
    if (!m_lastStandingPosition) return false;
    const bool willLand = CheckCanFall(feet.Position());
    if (willLand) return false;
    const bool stillHasGround = FixPlayerPosition(*m_lastStandingPosition).has_value();
    if (!stillHasGround) return false;

    m_fallSpeed = 0;
    feet.SetPosition(*m_lastStandingPosition);
    return true;
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
