#include "session/figure/Legs.h"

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

/// Metres a second: what the clips were made for, and from where on one runs. Somebody who runs already goes
/// on a little below that.
constexpr float WalkSpeed = 2, RunSpeed = 5, RunsFrom = 3.2f, RunsOn = 2.8f;
/// Below this one doesn't lift the feet.
constexpr float StandsBelow = 0.3f;
/// Whoever is faster was put somewhere else.
constexpr float Fastest = 8;
/// The share of a new speed that a second would take over.
constexpr float Ease = 14;

/// Seconds until somebody who stands looks around. All begin at different times.
float RestsFor() { return engine::Random::Range(4.0f, 24.0f); }

}  // namespace

void Legs::Follow(NetworkAvatar& avatar, engine::Animator& body) {
    m_avatar = &avatar;
    m_body = &body;
    m_restsFor = RestsFor();
    if (const auto bend = GetComponent<BodyIK>()) m_bend = &*bend;
    avatar.OnStartMove += {this, [this] { m_moves = true; }};
    avatar.OnStopMove += {this, [this] { m_moves = false; }};
    avatar.OnJumpEvent += {this, &Legs::OnJump};
}

void Legs::OnJump(bool jumps) {
    if (jumps == (m_air == Air::Up)) return;
    m_air = jumps ? Air::Up : Air::Landing;
    // Whoever hasn't come down yet takes off again.
    if (jumps) m_shown = {};
    // Others' bodies glide behind what the world says, and come down a moment later.
    const auto player = NetworkSetting::Instance()->GetPlayer(m_avatar->Id);
    m_floor = player ? player->playerInfo->Position().y : Transform().Position().y;
    m_landingTime = 0;
}

bool Legs::HasLanded() const {
    constexpr float Touch = 0.05f;
    return m_landingTime > NetworkPlayer::MaxMoveSynDuration || Transform().Position().y < m_floor + Touch;
}

/// What the binders report is older, and counts the way up, too.
void Legs::MeasureSpeed(float seconds) {
    const engine::Vector3 place = Transform().Position(), way = place - std::exchange(m_place, place);
    if (way.SquaredLength() > 1) m_heading = Transform().Euler().y;
    const float speed = std::hypot(way.x, way.z) / std::max(seconds, 1e-4f);
    m_speed += (std::min(speed, Fastest) - m_speed) * std::min(Ease * seconds, 1.0f);
}

/// The world turns others at once. The own body goes with the user's camera, and a tracked one by itself.
void Legs::TurnAfter(float seconds) {
    if (m_avatar->IsSelf || (m_bend && m_bend->Enabled())) return;
    const float heading = Transform().Euler().y, turned = heading - std::exchange(m_heading, heading);
    if (turned == 0 && m_behind == 0) return;
    m_behind = BodyIK::Settle(m_behind - turned, seconds);
    m_body->Transform().SetLocalEuler({0, m_behind, 0});
}

void Legs::OnDisabled() {
    if (std::exchange(m_behind, 0.0f) != 0 && m_body) m_body->Transform().SetLocalRotation({});
}

/// After all that moves bodies has done so, or way and time would not belong together.
void Legs::OnAfterFrame() {
    if (!m_body || !m_avatar) return;
    const float seconds = engine::FrameTime();
    MeasureSpeed(seconds);
    TurnAfter(seconds);
    if (m_air == Air::Up) return Show("jump", 0.08f);
    const bool lands = m_air == Air::Landing;
    m_landingTime += seconds;
    if (lands && !HasLanded()) return;
    m_air = Air::None;

    if (!m_moves || m_speed < StandsBelow) {
        // The clip goes on to "idle" by itself.
        if (lands) Show("land", 0.06f);
        return lands ? void(m_shown = "idle") : Stand(seconds);
    }
    const bool runs = m_speed > (m_shown == "run" ? RunsOn : RunsFrom);
    Show(runs ? "run" : "walk", lands ? 0.12f : 0.2f);
    m_body->speed = std::max(m_speed / (runs ? RunSpeed : WalkSpeed), 0.3f);
}

/// Looks around now and then, if nobody has it do something else.
void Legs::Stand(float seconds) {
    constexpr float Once = 7, Soft = 0.5f;
    // What others had it do while it looked around has led back to "idle".
    const bool rested = m_shown == "idle" || (m_shown == "idle2" && !m_body->Current().Is("idle"));
    m_restsFor -= seconds;
    if (!rested || m_restsFor < -Once) m_restsFor = RestsFor();
    if (!rested) return Show("idle", 0.25f);
    const std::string_view next = m_restsFor > 0 ? "idle" : "idle2";
    if (next != m_shown && m_body->Current().Is(m_shown)) Show(next, Soft);
}

void Legs::Show(std::string_view state, float seconds) {
    if (m_shown == state) return;
    const auto isGait = [](std::string_view clip) { return clip == "walk" || clip == "run"; };
    // Within a step; both begin with the same foot.
    const float progress = isGait(m_shown) && isGait(state) ? m_body->Current().progress : 0;
    m_shown = state;
    m_body->speed = 1;
    m_body->CrossFade(state, seconds, progress - std::floor(progress));
}

}  // namespace Hotfix
