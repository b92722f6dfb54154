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
/// begins to run above `RunsFrom`; one that runs continues to run above `RunsOn`.
constexpr float WalkSpeed = 2, RunSpeed = 5, RunsFrom = 3.2f, RunsOn = 2.8f;
/// Below this speed, in metres per second, the body stands.
constexpr float StandsBelow = 0.3f;
/// Upper limit for the measured speed, in metres per second. Anything faster is a teleport.
constexpr float Fastest = 8;
/// Smoothing factor for the speed, per second. Higher values follow faster.
constexpr float Ease = 14;

/// Returns how many seconds a body stands before it looks around. The time is random, so that a crowd doesn't
/// do this all at once.
float RandomRestTime() { return engine::Random::Range(4.0f, 24.0f); }

}  // namespace

void WalkAnimator::SetAvatar(NetworkAvatar& avatar, engine::Animator& body) {
    m_avatar = &avatar;
    m_body = &body;
    m_restsFor = RandomRestTime();
    if (const auto bend = GetComponent<BodyIK>()) m_bend = &*bend;
    avatar.OnStartMove += {this, [this] { m_moves = true; }};
    avatar.OnStopMove += {this, [this] { m_moves = false; }};
    avatar.OnJumpEvent += {this, &WalkAnimator::OnJump};
}

void WalkAnimator::OnJump(bool jumps) {
    if (jumps == (m_air == Air::Up)) return;
    m_air = jumps ? Air::Up : Air::Landing;
    // Forget the current animation. Otherwise, "jump" wouldn't start again if the avatar jumps before it has
    // landed.
    if (jumps) m_shown = {};
    // The jump ends at the height that the server has sent. Avatars of other players move there gradually, so
    // they land a moment later.
    const auto player = NetworkSetting::Instance()->GetPlayer(m_avatar->Id);
    m_floor = player ? player->playerInfo->Position().y : Transform().Position().y;
    m_landingTime = 0;
}

bool WalkAnimator::HasLanded() const {
    constexpr float Touch = 0.05f;
    return m_landingTime > NetworkPlayer::MaxMoveSynDuration || Transform().Position().y < m_floor + Touch;
}

/// Measures the avatar's horizontal speed. The speed that OnStartMoveSpeed reports is older, and includes
/// vertical movement.
void WalkAnimator::MeasureSpeed(float seconds) {
    const engine::Vector3 position = Transform().Position(),
                          way = position - std::exchange(m_position, position);
    if (way.SquaredLength() > 1) m_heading = Transform().Euler().y;
    const float speed = std::hypot(way.x, way.z) / std::max(seconds, 1e-4f);
    m_speed += (std::min(speed, Fastest) - m_speed) * std::min(Ease * seconds, 1.0f);
}

/// Turns the body smoothly towards the avatar's direction, which changes abruptly when the server sends it.
/// Does nothing for the local player, who turns with the camera, and for players with a headset, whose bodies
/// BodyIK turns.
void WalkAnimator::SmoothTurn(float seconds) {
    if (m_avatar->IsSelf || (m_bend && m_bend->Enabled())) return;
    const float heading = Transform().Euler().y, turned = heading - std::exchange(m_heading, heading);
    if (turned == 0 && m_behind == 0) return;
    m_behind = BodyIK::EaseTurn(m_behind - turned, seconds);
    m_body->Transform().SetLocalEuler({0, m_behind, 0});
}

void WalkAnimator::OnDisabled() {
    if (std::exchange(m_behind, 0.0f) != 0 && m_body) m_body->Transform().SetLocalRotation({});
}

/// Updates the animation. This happens after all avatars have been moved for this frame. Otherwise, the
/// distance since the last call wouldn't match the frame's duration.
void WalkAnimator::OnAfterFrame() {
    if (!m_body || !m_avatar) return;
    const float seconds = engine::FrameTime();
    MeasureSpeed(seconds);
    SmoothTurn(seconds);
    if (m_air == Air::Up) return Play("jump", 0.08f);
    const bool lands = m_air == Air::Landing;
    m_landingTime += seconds;
    if (lands && !HasLanded()) return;
    m_air = Air::None;

    if (!m_moves || m_speed < StandsBelow) {
        // After "land", the animator continues with "idle" by itself.
        if (lands) Play("land", 0.06f);
        return lands ? void(m_shown = "idle") : UpdateStanding(seconds);
    }
    const bool runs = m_speed > (m_shown == "run" ? RunsOn : RunsFrom);
    Play(runs ? "run" : "walk", lands ? 0.12f : 0.2f);
    m_body->speed = std::max(m_speed / (runs ? RunSpeed : WalkSpeed), 0.3f);
}

/// Lets a standing body look around now and then, unless other code has started a different animation.
void WalkAnimator::UpdateStanding(float seconds) {
    constexpr float Once = 7, Soft = 0.5f;
    // If "idle" plays although "idle2" (looking around) was started last, other code has played an animation
    // in between. Wait again before looking around.
    const bool rested = m_shown == "idle" || (m_shown == "idle2" && !m_body->Current().Is("idle"));
    m_restsFor -= seconds;
    if (!rested || m_restsFor < -Once) m_restsFor = RandomRestTime();
    if (!rested) return Play("idle", 0.25f);
    const std::string_view next = m_restsFor > 0 ? "idle" : "idle2";
    if (next != m_shown && m_body->Current().Is(m_shown)) Play(next, Soft);
}

void WalkAnimator::Play(std::string_view state, float seconds) {
    if (m_shown == state) return;
    const auto isGait = [](std::string_view clip) { return clip == "walk" || clip == "run"; };
    // Walking and running begin with the same foot, so continue at the same point of the step.
    const float progress = isGait(m_shown) && isGait(state) ? m_body->Current().progress : 0;
    m_shown = state;
    m_body->speed = 1;
    m_body->CrossFade(state, seconds, progress - std::floor(progress));
}

}  // namespace Hotfix
