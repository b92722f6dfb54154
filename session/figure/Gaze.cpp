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
constexpr float Near = 3.2f;
/// Angles in degrees. `Reach`: how far a head can turn to the side. `Behind`: a figure stops looking at a
/// player who is farther to its side than this.
constexpr float Reach = 58, Behind = 80;
/// Durations in seconds: closing the lids, opening them again, and turning the head.
constexpr float Closing = 0.07f, Opening = 0.14f, Turning = 0.55f;

}  // namespace

void Gaze::OnCreated() {
    m_figure = GetComponent<Figure>();
    m_blinksIn = Random::Range(0.5f, 5.0f);
    m_changesIn = Random::Range(0.0f, 2.0f);
}

void Gaze::OnAfterFrame() {
    const auto camera = engine::Camera::Main();
    if (!camera || !m_figure->IsDressed()) return;
    const Vector3 away = camera->Transform().Position() - Transform().Position();
    const auto animator = m_figure->Animator();
    const bool holdsStill = !animator || animator->speed == 0;
    if (holdsStill || (!isInCloseUp && away.SquaredLength() > VisibleDistance * VisibleDistance))
        return Reset();
    if (!m_head) {
        const auto& bones = m_figure->Bones().BoneDic;
        m_head = bones.at("head");
        m_face = bones.at("face_mesh")->GetComponent<engine::SkinnedMeshRenderer>();
    }
    const float seconds = engine::FrameTime();
    Blink(seconds);
    const auto tracked = GetComponent<BodyIK>();
    if (!tracked || !tracked->Enabled()) TurnHead(seconds);
}

/// Stops looking at players, and opens the eyes, which may be closed at this moment.
void Gaze::Reset() {
    m_turned = 0;
    CloseEyes(0);
}

// --- Blinking

void Gaze::Blink(float seconds) {
    m_blinksIn -= seconds;
    if (m_blinksIn > 0) return;
    const float since = -m_blinksIn;
    CloseEyes(since < Closing ? since / Closing : std::max(1 - (since - Closing) / Opening, 0.0f));
    // Sometimes blink twice in a row.
    if (since > Closing + Opening) m_blinksIn = Random::Range(0, 6) == 0 ? 0.1f : Random::Range(2.2f, 6.0f);
}

void Gaze::CloseEyes(float share) {
    // Do nothing if the value hasn't changed: each change makes the renderer blend the face's mesh again.
    if (std::exchange(m_closed, share) == share || !m_face) return;
    for (const BlendShapeName lid : {BlendShapeName::EyeBlinkLeft, BlendShapeName::EyeBlinkRight})
        m_face->SetBlendShapeWeight(static_cast<size_t>(lid), share * 100);
}

// --- Looking at players

void Gaze::ChooseTarget() {
    m_changesIn = Random::Range(1.6f, 4.5f);
    // After looking at a player, look at nobody for a while: people don't like to be stared at.
    if (std::exchange(m_other, nullptr)) return;
    float nearest = Near;
    const auto consider = [&](const std::shared_ptr<NetworkPlayer>& player) {
        if (!player || !player->Avatar || &player->Avatar->Owner() == &Owner()) return;
        const auto& eyes = player->Avatar->HeadAnchor;
        if (!eyes) return;
        const Vector3 way = Towards(*eyes);
        const float distance = way.Length(), side = std::atan2(way.x, way.z) * engine::RadiansToDegrees;
        if (distance > nearest || std::abs(side) > Reach) return;
        nearest = distance;
        m_other = eyes;
    };
    for (const auto& player : NetworkSetting::Instance()->GetAllPlayer()) consider(player);
    consider(GlobalData::Instance().Me);
}

Vector3 Gaze::Towards(const engine::Transform& eyes) const {
    constexpr Vector3 OwnEyes{0, 0.1f, 0};
    const Vector3 way = eyes.Position() - m_head->Position() - OwnEyes;
    return m_figure->Body()->Transform().Rotation().Inverse() * way;
}

void Gaze::TurnHead(float seconds) {
    m_changesIn -= seconds;
    if (isInCloseUp)
        m_other = nullptr;
    else if (m_changesIn < 0)
        ChooseTarget();
    if (m_other) {
        const Vector3 way = Towards(*m_other);
        const float side = std::atan2(way.x, way.z) * engine::RadiansToDegrees,
                    down = -std::atan2(way.y, std::hypot(way.x, way.z)) * engine::RadiansToDegrees;
        const Vector3 wanted{std::clamp(down, -25.0f, 25.0f), std::clamp(side, -Reach, Reach), 0};
        constexpr float Follows = 7;
        m_way = m_turned > 0 ? Lerp(m_way, wanted, std::min(Follows * seconds, 1.0f)) : wanted;
        if (std::abs(side) > Behind) m_other = nullptr;
    }
    m_turned = engine::Clamp01(m_turned + (m_other ? seconds : -seconds) / Turning);
    if (m_turned <= 0) return;
    const Quaternion there = m_figure->Body()->Transform().Rotation() * Quaternion::Euler(m_way);
    m_head->SetRotation(Slerp(m_head->Rotation(), there, engine::EaseInOut(m_turned)));
}

}  // namespace Hotfix
