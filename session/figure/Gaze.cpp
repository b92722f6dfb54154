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
    m_secondsToBlink = Random::Range(0.5f, 5.0f);
    m_secondsToNextTarget = Random::Range(0.0f, 2.0f);
}

void Gaze::OnAfterFrame() {
    const auto camera = engine::Camera::Main();
    if (!camera || !m_figure->IsDressed()) return;

    // The animation stands still while the figure's portrait is drawn. Then the eyes have to be open.
    const auto animator = m_figure->Animator();
    const bool isFrozen = !animator || animator->speed == 0;
    const Vector3 toCamera = camera->Transform().Position() - Transform().Position();
    const bool isFarAway = toCamera.SquaredLength() > VisibleDistance * VisibleDistance;
    const bool isVisible = !isFarAway || isInCloseUp;
    if (isFrozen || !isVisible) {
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
    MoveLids(0);
}

// --- Blinking

/// Continues a blink, or begins one when it's time. `seconds`: duration of the frame.
void Gaze::Blink(float seconds) {
    m_secondsToBlink -= seconds;
    if (m_secondsToBlink > 0) return;

    // The countdown continues below zero during a blink.
    const float secondsSinceStart = -m_secondsToBlink;
    if (secondsSinceStart < ClosingTime)
        MoveLids(secondsSinceStart / ClosingTime);
    else
        MoveLids(std::max(1 - (secondsSinceStart - ClosingTime) / OpeningTime, 0.0f));

    const bool isOver = secondsSinceStart > ClosingTime + OpeningTime;
    if (!isOver) return;
    // Wait for the next blink. Sometimes, blink twice in a row.
    const bool blinksAgainAtOnce = Random::Range(0, 6) == 0;  // one time in six
    m_secondsToBlink = blinksAgainAtOnce ? 0.1f : Random::Range(2.2f, 6.0f);
}

/// Opens or closes the eyes. `closedShare`: 0 is open, 1 is closed.
void Gaze::MoveLids(float closedShare) {
    // Do nothing if the value hasn't changed: each change makes the renderer blend the face's mesh again.
    if (closedShare == m_closedShare) return;
    m_closedShare = closedShare;
    if (!m_face) return;

    constexpr float FullWeight = 100;
    for (const BlendShapeName lid : {BlendShapeName::EyeBlinkLeft, BlendShapeName::EyeBlinkRight})
        m_face->SetBlendShapeWeight(static_cast<size_t>(lid), closedShare * FullWeight);
}

// --- Looking at players

/// Chooses the next player to look at, or nobody for a while.
void Gaze::ChooseTarget() {
    m_secondsToNextTarget = Random::Range(1.6f, 4.5f);

    // After looking at a player, look at nobody for a while: people don't like to be stared at.
    const bool lookedAtPlayer = static_cast<bool>(m_targetEyes);
    m_targetEyes = nullptr;
    if (lookedAtPlayer) return;

    // Choose the nearest player. Each call replaces the target if its player is nearer than all before.
    float nearestDistance = MaxTargetDistance;
    for (const auto& player : NetworkSetting::Instance()->GetAllPlayer())
        ConsiderPlayer(player.get(), nearestDistance);
    ConsiderPlayer(GlobalData::Instance().Me.get(), nearestDistance);
}

/// Makes the figure look at this player if it can turn its head that far, and if the player's eyes are at
/// most `nearestDistance` metres away. Then stores their distance in `nearestDistance`.
void Gaze::ConsiderPlayer(const NetworkPlayer* player, float& nearestDistance) {
    if (!player || !player->Avatar) return;
    const bool isThisFigure = &player->Avatar->Owner() == &Owner();
    const auto& eyes = player->Avatar->HeadAnchor;
    if (isThisFigure || !eyes) return;

    const Vector3 toEyes = VectorTo(*eyes);
    const float distance = toEyes.Length();
    if (distance > nearestDistance || std::abs(DegreesToRight(toEyes)) > MaxHeadAngle) return;
    nearestDistance = distance;
    m_targetEyes = eyes;
}

/// Returns the vector from the figure's eyes to other eyes, relative to the body's rotation.
Vector3 Gaze::VectorTo(const engine::Transform& eyes) const {
    // Position of the figure's own eyes relative to the head's bone, in metres.
    constexpr Vector3 OwnEyes{0, 0.1f, 0};
    const Vector3 toEyes = eyes.Position() - m_head->Position() - OwnEyes;
    return m_figure->Body()->Transform().Rotation().Inverse() * toEyes;
}

/// Turns the head towards the player that the figure looks at, or back. `seconds`: duration of the frame.
void Gaze::TurnHead(float seconds) {
    m_secondsToNextTarget -= seconds;
    // While a separate camera shows the face, look at nobody.
    if (isInCloseUp)
        m_targetEyes = nullptr;
    else if (m_secondsToNextTarget < 0)
        ChooseTarget();

    if (m_targetEyes) FollowTarget(seconds);

    // Turn towards the player, or back to where the animation holds the head.
    const float change = (m_targetEyes ? seconds : -seconds) / TurningTime;
    m_turnedShare = engine::Clamp01(m_turnedShare + change);
    if (m_turnedShare <= 0) return;
    const Quaternion towardsPlayer =
        m_figure->Body()->Transform().Rotation() * Quaternion::Euler(m_headAngles);
    m_head->SetRotation(Slerp(m_head->Rotation(), towardsPlayer, engine::EaseInOut(m_turnedShare)));
}

/// Updates `m_headAngles`, and stops looking at a player who is too far to the side.
void Gaze::FollowTarget(float seconds) {
    const Vector3 toEyes = VectorTo(*m_targetEyes);
    const float right = DegreesToRight(toEyes);
    // The head can't turn farther than these limits.
    constexpr float MaxDegreesUpOrDown = 25;
    const float down = std::clamp(DegreesDown(toEyes), -MaxDegreesUpOrDown, MaxDegreesUpOrDown);
    const Vector3 newAngles{down, std::clamp(right, -MaxHeadAngle, MaxHeadAngle), 0};

    // Follow a moving player smoothly. A head that hasn't begun to turn starts with the player's direction.
    constexpr float SmoothingPerSecond = 7;
    const bool isTurned = m_turnedShare > 0;
    const float share = std::min(SmoothingPerSecond * seconds, 1.0f);
    m_headAngles = isTurned ? Lerp(m_headAngles, newAngles, share) : newAngles;

    const bool isTooFarAside = std::abs(right) > MaxTargetAngle;
    if (isTooFarAside) m_targetEyes = nullptr;
}

}  // namespace Hotfix
