#include "session/figure/WalkAnimator.h"

#include <algorithm>
#include <cmath>

#include "client/core/objects/NetworkPlayer.h"
#include "client/core/objects/NetworkSetting.h"
#include "engine/base/Random.h"
#include "engine/scene/Application.h"

namespace Hotfix {

using Telvo::Zuzi::QEL::MetaCore::BodyIK;
using Telvo::Zuzi::QEL::MetaCore::NetworkPlayer;
using Telvo::Zuzi::QEL::MetaCore::NetworkSetting;

namespace {

/// Speeds in metres per second. The animations are made for `WalkSpeed` and `RunSpeed`. A body that walks
/// begins to run above `RunStartSpeed`; one that runs continues to run above `RunEndSpeed`.
constexpr float WalkSpeed = 2, RunSpeed = 5, RunStartSpeed = 3.2f, RunEndSpeed = 2.8f;
/// Below this speed, in metres per second, the body stands.
constexpr float MinWalkSpeed = 0.3f;
/// Upper limit for the measured speed, in metres per second. Anything faster is a teleport.
constexpr float MaxSpeed = 8;
/// Smoothing factor for the speed, per second. Higher values follow faster.
constexpr float SpeedSmoothing = 14;

/// Returns how many seconds a body stands before it looks around. The time is random, so that a crowd doesn't
/// do this all at once.
float RandomRestTime() { return engine::Random::Range(4.0f, 24.0f); }

}  // namespace

void WalkAnimator::SetAvatar(NetworkAvatar& avatar, engine::Animator& body) {
    m_avatar = &avatar;
    m_body = &body;
    m_secondsToLookAround = RandomRestTime();
    if (const auto bodyIK = GetComponent<BodyIK>()) m_bodyIK = &*bodyIK;
    avatar.OnStartMove += {this, [this] { m_isWalking = true; }};
    avatar.OnStopMove += {this, [this] { m_isWalking = false; }};
    avatar.OnJumpEvent += {this, &WalkAnimator::OnJump};
}

/// Called when the avatar begins or ends a jump.
void WalkAnimator::OnJump(bool isJumping) {
    const bool wasJumping = m_air == Air::Up;
    if (isJumping == wasJumping) return;
    m_air = isJumping ? Air::Up : Air::Landing;

    // Forget the current animation. Otherwise, "jump" wouldn't start again if the avatar jumps before it has
    // landed.
    if (isJumping) m_lastStarted = {};

    // The jump ends at the height that the server has sent. Avatars of other players move there gradually, so
    // they land a moment later.
    const auto player = NetworkSetting::Instance()->GetPlayer(m_avatar->Id);
    m_landingHeight = player ? player->playerInfo->Position().y : Transform().Position().y;
    m_landingSeconds = 0;
}

/// Returns whether the avatar has reached the ground after a jump.
bool WalkAnimator::HasLanded() const {
    constexpr float ToleranceMetres = 0.05f;
    const bool isOnGround = Transform().Position().y < m_landingHeight + ToleranceMetres;
    // An avatar takes at most this long to move to a position that the server has sent.
    const bool isTimeOver = m_landingSeconds > NetworkPlayer::MaxMoveSynDuration;
    return isTimeOver || isOnGround;
}

/// Measures the avatar's horizontal speed. The speed that OnStartMoveSpeed reports is older, and includes
/// vertical movement.
void WalkAnimator::MeasureSpeed(float seconds) {
    const engine::Vector3 position = Transform().Position();
    const engine::Vector3 movement = position - m_lastPosition;
    m_lastPosition = position;

    // After a teleport, the body doesn't turn smoothly from the old direction to the new one.
    constexpr float TeleportDistance = 1;  // in metres, within one frame
    const bool isTeleport = movement.SquaredLength() > TeleportDistance * TeleportDistance;
    if (isTeleport) m_lastHeading = Transform().Euler().y;

    constexpr float MinSeconds = 1e-4f;  // no division by zero
    const float speed = std::hypot(movement.x, movement.z) / std::max(seconds, MinSeconds);
    // Follow the measured speed smoothly.
    m_speed += (std::min(speed, MaxSpeed) - m_speed) * std::min(SpeedSmoothing * seconds, 1.0f);
}

/// Turns the body smoothly towards the avatar's direction, which changes abruptly when the server sends it.
/// Does nothing for the local player, who turns with the camera, and for players with a headset, whose bodies
/// BodyIK turns.
void WalkAnimator::SmoothTurn(float seconds) {
    const bool followsHeadset = m_bodyIK && m_bodyIK->Enabled();
    if (m_avatar->IsSelf || followsHeadset) return;

    const float heading = Transform().Euler().y;
    const float avatarTurn = heading - m_lastHeading;
    m_lastHeading = heading;
    if (avatarTurn == 0 && m_bodyAngle == 0) return;

    // The body is a child of the avatar, and has turned with it. Turn the body back by the same angle, and
    // let it follow smoothly.
    m_bodyAngle = BodyIK::EaseTurn(m_bodyAngle - avatarTurn, seconds);
    m_body->Transform().SetLocalEuler({0, m_bodyAngle, 0});
}

void WalkAnimator::OnDisabled() {
    // End a turn at once, because this component can't continue it.
    const bool isTurning = m_bodyAngle != 0;
    m_bodyAngle = 0;
    if (isTurning && m_body) m_body->Transform().SetLocalRotation({});
}

/// Updates the animation. This happens after all avatars have been moved for this frame. Otherwise, the
/// distance since the last call wouldn't match the frame's duration.
void WalkAnimator::OnAfterFrame() {
    if (!m_body || !m_avatar) return;
    const float seconds = engine::FrameTime();
    MeasureSpeed(seconds);
    SmoothTurn(seconds);

    if (m_air == Air::Up) {
        BlendInto("jump", /*blendSeconds=*/0.08f);
        return;
    }
    // Continue "jump" until the avatar has reached the ground.
    const bool isLanding = m_air == Air::Landing;
    m_landingSeconds += seconds;
    if (isLanding && !HasLanded()) return;
    m_air = Air::None;

    const bool isStanding = !m_isWalking || m_speed < MinWalkSpeed;
    if (isStanding && isLanding) {
        BlendInto("land", /*blendSeconds=*/0.06f);
        // After "land", the animator continues with "idle" by itself.
        m_lastStarted = "idle";
    } else if (isStanding) {
        UpdateStanding(seconds);
    } else {
        const float blendSeconds = isLanding ? 0.12f : 0.2f;
        UpdateWalking(blendSeconds);
    }
}

/// Plays the animation for walking or running, at the speed of the avatar.
void WalkAnimator::UpdateWalking(float blendSeconds) {
    const bool wasRunning = m_lastStarted == "run";
    // Running ends at a lower speed than it starts. Otherwise, the animation could change again and again.
    const bool isRunning = m_speed > (wasRunning ? RunEndSpeed : RunStartSpeed);
    BlendInto(isRunning ? "run" : "walk", blendSeconds);

    // Match the speed of the steps to the avatar's speed. 1 is the animation's original speed.
    constexpr float MinAnimationSpeed = 0.3f;
    m_body->speed = std::max(m_speed / (isRunning ? RunSpeed : WalkSpeed), MinAnimationSpeed);
}

/// Lets a standing body look around now and then, unless other code has started a different animation.
void WalkAnimator::UpdateStanding(float seconds) {
    // Other code can play animations on a standing body. It has done so if "idle" plays although "idle2"
    // (looking around) was started last. Then wait again before looking around.
    const bool wasInterrupted = m_lastStarted == "idle2" && m_body->Current().Is("idle");
    const bool wasStanding = m_lastStarted == "idle" || m_lastStarted == "idle2";
    if (!wasStanding || wasInterrupted) {
        m_secondsToLookAround = RandomRestTime();
        BlendInto("idle", /*blendSeconds=*/0.25f);
        return;
    }

    constexpr float LookAroundSeconds = 7, BlendSeconds = 0.5f;
    // The countdown continues below zero while the body looks around.
    m_secondsToLookAround -= seconds;
    const bool hasLookedAround = m_secondsToLookAround < -LookAroundSeconds;
    if (hasLookedAround) m_secondsToLookAround = RandomRestTime();
    const std::string_view next = m_secondsToLookAround > 0 ? "idle" : "idle2";
    // Don't replace an animation that other code has started.
    if (next != m_lastStarted && m_body->Current().Is(m_lastStarted)) BlendInto(next, BlendSeconds);
}

/// Blends into an animation, unless this component has started the same one last.
void WalkAnimator::BlendInto(std::string_view animation, float blendSeconds) {
    if (m_lastStarted == animation) return;

    // Walking and running begin with the same foot, so continue at the same point of the step.
    const auto isGait = [](std::string_view clip) { return clip == "walk" || clip == "run"; };
    const bool changesGait = isGait(m_lastStarted) && isGait(animation);
    const float progress = changesGait ? m_body->Current().progress : 0;

    m_lastStarted = animation;
    m_body->speed = 1;
    // Only the fraction counts: the whole part of `progress` is the number of finished repetitions.
    m_body->CrossFade(animation, blendSeconds, progress - std::floor(progress));
}

}  // namespace Hotfix
