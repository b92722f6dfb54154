#include "session/figure/Gaze.h"

#include <algorithm>
#include <cmath>

#include "client/avatar/kit/BlendShapeModel.h"
#include "client/core/GlobalData.h"
#include "client/core/objects/NetworkPlayer.h"
#include "client/core/objects/NetworkSetting.h"
#include "client/player/BodyIK.h"
#include "engine/base/Random.h"
#include "engine/render/Camera.h"
#include "engine/scene/Application.h"

namespace Hotfix {

using engine::Quaternion;
using engine::Random;
using engine::Vector3;
using LOM::Ivra::BlendShapeName;
using namespace Telvo::Zuzi::QEL::MetaCore;

namespace {

/// Maximum distance from the camera, in metres, at which figures blink and look at players. Farther away, the
/// user couldn't see it.
constexpr float VisibleDistance = 9;
/// Maximum distance in metres between a figure and a player that it looks at.
constexpr float MaxTargetDistance = 3.2f;
/// Angles to the side, in degrees. `MaxHeadAngle`: how far a head can turn. `MaxTargetAngle`: a figure stops
/// looking at a player who is farther to its side than this.
constexpr float MaxHeadAngle = 58, MaxTargetAngle = 80;
/// Durations in seconds: closing the lids, opening them again, and turning the head.
constexpr float ClosingTime = 0.07f, OpeningTime = 0.14f, TurningTime = 0.55f;

/// Returns how far to the right a vector points, in degrees from straight ahead.
float DegreesToRight(Vector3 vector) { return std::atan2(vector.x, vector.z) * engine::RadiansToDegrees; }
/// Returns how far down a vector points, in degrees from the horizontal.
float DegreesDown(Vector3 vector) {
    return -std::atan2(vector.y, std::hypot(vector.x, vector.z)) * engine::RadiansToDegrees;
}

}  // namespace

void Gaze::OnCreated() {
    m_figure = GetComponent<Figure>();
    m_blinksIn = Random::Range(0.5f, 5.0f);
    m_changesIn = Random::Range(0.0f, 2.0f);
}

void Gaze::OnAfterFrame() {
    const auto camera = engine::Camera::Main();
    if (!camera || !m_figure->IsDressed()) return;

    const auto animator = m_figure->Animator();
    const bool isFrozen = !animator || animator->speed == 0;
    const Vector3 toCamera = camera->Transform().Position() - Transform().Position();
    const bool isFarAway = toCamera.SquaredLength() > VisibleDistance * VisibleDistance;
    if (isFrozen || (isFarAway && !isInCloseUp)) {
        Reset();
        return;
    }

    if (!m_head) {
        const auto& bones = m_figure->Bones().BoneDic;
        m_head = bones.at("head");
        m_face = bones.at("face_mesh")->GetComponent<engine::SkinnedMeshRenderer>();
    }

    const float seconds = engine::FrameTime();
    Blink(seconds);
    // While the player wears a headset, BodyIK moves the head.
    const auto bodyIK = GetComponent<BodyIK>();
    const bool followsHeadset = bodyIK && bodyIK->Enabled();
    if (!followsHeadset) TurnHead(seconds);
}

/// Stops looking at players, and opens the eyes, which may be closed at this moment.
void Gaze::Reset() {
    m_turnedShare = 0;
    CloseEyes(0);
}

// --- Blinking

void Gaze::Blink(float seconds) {
    m_blinksIn -= seconds;
    if (m_blinksIn > 0) return;

    const float sinceStart = -m_blinksIn;
    if (sinceStart < ClosingTime)
        CloseEyes(sinceStart / ClosingTime);
    else
        CloseEyes(std::max(1 - (sinceStart - ClosingTime) / OpeningTime, 0.0f));

    const bool isOver = sinceStart > ClosingTime + OpeningTime;
    if (!isOver) return;
    // Sometimes blink twice in a row.
    const bool blinksAgain = Random::Range(0, 6) == 0;
    m_blinksIn = blinksAgain ? 0.1f : Random::Range(2.2f, 6.0f);
}

void Gaze::CloseEyes(float share) {
    // Do nothing if the value hasn't changed: each change makes the renderer blend the face's mesh again.
    if (share == m_closedShare) return;
    m_closedShare = share;
    if (!m_face) return;

    for (const BlendShapeName lid : {BlendShapeName::EyeBlinkLeft, BlendShapeName::EyeBlinkRight})
        m_face->SetBlendShapeWeight(static_cast<size_t>(lid), share * 100);
}

// --- Looking at players

void Gaze::ChooseTarget() {
    m_changesIn = Random::Range(1.6f, 4.5f);

    // After looking at a player, look at nobody for a while: people don't like to be stared at.
    const bool lookedAtPlayer = static_cast<bool>(m_targetEyes);
    m_targetEyes = nullptr;
    if (lookedAtPlayer) return;

    // Choose the nearest player. Each call replaces the target if its player is nearer than all before.
    float nearest = MaxTargetDistance;
    for (const auto& player : NetworkSetting::Instance()->GetAllPlayer())
        ConsiderPlayer(player.get(), nearest);
    ConsiderPlayer(GlobalData::Instance().Me.get(), nearest);
}

void Gaze::ConsiderPlayer(const NetworkPlayer* player, float& nearest) {
    if (!player || !player->Avatar) return;
    const bool isThisFigure = &player->Avatar->Owner() == &Owner();
    const auto& eyes = player->Avatar->HeadAnchor;
    if (isThisFigure || !eyes) return;

    const Vector3 toEyes = Towards(*eyes);
    const float distance = toEyes.Length();
    if (distance > nearest || std::abs(DegreesToRight(toEyes)) > MaxHeadAngle) return;
    nearest = distance;
    m_targetEyes = eyes;
}

Vector3 Gaze::Towards(const engine::Transform& eyes) const {
    // Position of the figure's own eyes relative to the head's bone, in metres.
    constexpr Vector3 OwnEyes{0, 0.1f, 0};
    const Vector3 way = eyes.Position() - m_head->Position() - OwnEyes;
    return m_figure->Body()->Transform().Rotation().Inverse() * way;
}

void Gaze::TurnHead(float seconds) {
    m_changesIn -= seconds;
    if (isInCloseUp)
        m_targetEyes = nullptr;
    else if (m_changesIn < 0)
        ChooseTarget();

    if (m_targetEyes) FollowTarget(seconds);

    // Turn towards the player, or back to where the animation holds the head.
    const float change = (m_targetEyes ? seconds : -seconds) / TurningTime;
    m_turnedShare = engine::Clamp01(m_turnedShare + change);
    if (m_turnedShare <= 0) return;
    const Quaternion towardsPlayer =
        m_figure->Body()->Transform().Rotation() * Quaternion::Euler(m_direction);
    m_head->SetRotation(Slerp(m_head->Rotation(), towardsPlayer, engine::EaseInOut(m_turnedShare)));
}

void Gaze::FollowTarget(float seconds) {
    const Vector3 toEyes = Towards(*m_targetEyes);
    const float right = DegreesToRight(toEyes);
    constexpr float MostUpOrDown = 25;
    const float down = std::clamp(DegreesDown(toEyes), -MostUpOrDown, MostUpOrDown);
    const Vector3 wanted{down, std::clamp(right, -MaxHeadAngle, MaxHeadAngle), 0};

    // Follow a moving player smoothly. A head that hasn't begun to turn starts with the player's direction.
    constexpr float SmoothingPerSecond = 7;
    const bool isTurned = m_turnedShare > 0;
    m_direction = isTurned ? Lerp(m_direction, wanted, std::min(SmoothingPerSecond * seconds, 1.0f)) : wanted;

    const bool isTooFarAside = std::abs(right) > MaxTargetAngle;
    if (isTooFarAside) m_targetEyes = nullptr;
}

}  // namespace Hotfix
