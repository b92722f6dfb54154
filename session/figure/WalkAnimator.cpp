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
    m_looksAroundIn = RandomRestTime();
    if (const auto bodyIK = GetComponent<BodyIK>()) m_bodyIK = &*bodyIK;
    avatar.OnStartMove += {this, [this] { m_isWalking = true; }};
    avatar.OnStopMove += {this, [this] { m_isWalking = false; }};
    avatar.OnJumpEvent += {this, &WalkAnimator::OnJump};
}

void WalkAnimator::OnJump(bool jumps) {
    const bool isUp = m_air == Air::Up;
    if (jumps == isUp) return;
    m_air = jumps ? Air::Up : Air::Landing;

    // Forget the current animation. Otherwise, "jump" wouldn't start again if the avatar jumps before it has
    // landed.
    if (jumps) m_lastPlayed = {};

    // The jump ends at the height that the server has sent. Avatars of other players move there gradually, so
    // they land a moment later.
    const auto player = NetworkSetting::Instance()->GetPlayer(m_avatar->Id);
    m_landingHeight = player ? player->playerInfo->Position().y : Transform().Position().y;
    m_landingTime = 0;
}

bool WalkAnimator::HasLanded() const {
    constexpr float Touch = 0.05f;
    const bool isOnGround = Transform().Position().y < m_landingHeight + Touch;
    // An avatar takes at most this long to move to a position that the server has sent.
    const bool isTimeOver = m_landingTime > NetworkPlayer::MaxMoveSynDuration;
    return isTimeOver || isOnGround;
}

/// Measures the avatar's horizontal speed. The speed that OnStartMoveSpeed reports is older, and includes
/// vertical movement.
void WalkAnimator::MeasureSpeed(float seconds) {
    const engine::Vector3 position = Transform().Position();
    const engine::Vector3 way = position - m_position;
    m_position = position;

    // After a teleport, the body doesn't turn smoothly from the old direction to the new one.
    constexpr float TeleportDistance = 1;  // in metres, within one frame
    const bool isTeleport = way.SquaredLength() > TeleportDistance * TeleportDistance;
    if (isTeleport) m_heading = Transform().Euler().y;

    const float speed = std::hypot(way.x, way.z) / std::max(seconds, 1e-4f);
    m_speed += (std::min(speed, MaxSpeed) - m_speed) * std::min(SpeedSmoothing * seconds, 1.0f);
}

/// Turns the body smoothly towards the avatar's direction, which changes abruptly when the server sends it.
/// Does nothing for the local player, who turns with the camera, and for players with a headset, whose bodies
/// BodyIK turns.
void WalkAnimator::SmoothTurn(float seconds) {
    const bool followsHeadset = m_bodyIK && m_bodyIK->Enabled();
    if (m_avatar->IsSelf || followsHeadset) return;

    const float heading = Transform().Euler().y;
    const float turned = heading - m_heading;
    m_heading = heading;
    if (turned == 0 && m_remainingTurn == 0) return;

    // The body is a child of the avatar, and has turned with it. Turn it back, and let it follow smoothly.
    m_remainingTurn = BodyIK::EaseTurn(m_remainingTurn - turned, seconds);
    m_body->Transform().SetLocalEuler({0, m_remainingTurn, 0});
}

void WalkAnimator::OnDisabled() {
    // End a turn at once, because this component can't continue it.
    const bool isTurning = m_remainingTurn != 0;
    m_remainingTurn = 0;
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
        Play("jump", 0.08f);
        return;
    }
    // Continue "jump" until the avatar has reached the ground.
    const bool isLanding = m_air == Air::Landing;
    m_landingTime += seconds;
    if (isLanding && !HasLanded()) return;
    m_air = Air::None;

    const bool isStanding = !m_isWalking || m_speed < MinWalkSpeed;
    if (isStanding && isLanding) {
        Play("land", 0.06f);
        // After "land", the animator continues with "idle" by itself.
        m_lastPlayed = "idle";
    } else if (isStanding) {
        UpdateStanding(seconds);
    } else {
        const float blend = isLanding ? 0.12f : 0.2f;
        UpdateWalking(blend);
    }
}

void WalkAnimator::UpdateWalking(float blend) {
    const bool isRunning = m_lastPlayed == "run";
    // Running ends at a lower speed than it starts. Otherwise, the animation could change again and again.
    const bool runs = m_speed > (isRunning ? RunEndSpeed : RunStartSpeed);
    Play(runs ? "run" : "walk", blend);

    // Match the speed of the steps to the avatar's speed. 1 is the animation's original speed.
    constexpr float MinAnimationSpeed = 0.3f;
    m_body->speed = std::max(m_speed / (runs ? RunSpeed : WalkSpeed), MinAnimationSpeed);
}

/// Lets a standing body look around now and then, unless other code has started a different animation.
void WalkAnimator::UpdateStanding(float seconds) {
    // If "idle" plays although "idle2" (looking around) was started last, other code has played an animation
    // in between. Wait again before looking around.
    const bool wasInterrupted = m_lastPlayed == "idle2" && m_body->Current().Is("idle");
    const bool wasStanding = m_lastPlayed == "idle" || m_lastPlayed == "idle2";
    if (!wasStanding || wasInterrupted) {
        m_looksAroundIn = RandomRestTime();
        Play("idle", 0.25f);
        return;
    }

    // Seconds that the body looks around, and seconds for blending into the next animation.
    constexpr float LookAroundTime = 7, BlendTime = 0.5f;
    // The countdown continues below zero while the body looks around.
    m_looksAroundIn -= seconds;
    const bool hasLookedAround = m_looksAroundIn < -LookAroundTime;
    if (hasLookedAround) m_looksAroundIn = RandomRestTime();
    const std::string_view next = m_looksAroundIn > 0 ? "idle" : "idle2";
    // Don't replace an animation that other code has started.
    if (next != m_lastPlayed && m_body->Current().Is(m_lastPlayed)) Play(next, BlendTime);
}

void WalkAnimator::Play(std::string_view state, float seconds) {
    if (m_lastPlayed == state) return;

    // Walking and running begin with the same foot, so continue at the same point of the step.
    const auto isGait = [](std::string_view clip) { return clip == "walk" || clip == "run"; };
    const bool changesGait = isGait(m_lastPlayed) && isGait(state);
    const float progress = changesGait ? m_body->Current().progress : 0;

    m_lastPlayed = state;
    m_body->speed = 1;
    m_body->CrossFade(state, seconds, progress - std::floor(progress));
}

}  // namespace Hotfix
