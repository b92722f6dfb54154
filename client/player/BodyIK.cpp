#include "client/player/BodyIK.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "engine/base/Log.h"
#include "engine/scene/Application.h"

namespace Telvo::Zuzi::QEL::MetaCore {

using engine::Quaternion;
using engine::Vector3;

namespace {

/// The sole's thickness under the toes' joint, and how much a standing body bends its knees.
constexpr float Sole = 0.02f, SoftKnees = 0.004f;
constexpr float GrowthPerSecond = 0.5f;
/// Degrees that the head turns before the body follows.
constexpr float NeckReach = 35;
/// How long a body counts as carried after the last move under it, and how fast the legs change over.
constexpr float CarryRest = 0.2f, CarryEase = 6;
constexpr float StepSeconds = 0.3f, StepHeight = 0.07f;
/// The share of a new speed that a second would take over.
constexpr float SpeedEase = 10;
/// Metres that a foot may be away from where it belongs; the second foot follows the first more readily.
constexpr float StepsFrom = 0.15f, FollowsFrom = 0.05f, FollowsWithin = 0.25f;
/// Whoever is further away than a step was put somewhere else.
constexpr float Elsewhere = 0.9f;
/// A turn of so many degrees counts as much as a metre.
constexpr float DegreesPerMetre = 220;

float Outwards(size_t side) { return side == 0 ? -1.0f : 1.0f; }
Quaternion Heading(float degrees) { return Quaternion::Euler({0, degrees, 0}); }
float HeadingOf(Vector3 forward) { return std::atan2(forward.x, forward.z) * engine::RadiansToDegrees; }
float ShortWay(float degrees) { return std::remainder(degrees, 360.0f); }

/// Where a body with such a head faces, also when it looks at its feet or the sky.
Vector3 FacingOf(const Quaternion& head) {
    const Vector3 forward = head * Vector3::Forward();
    return (forward - head * Vector3::Up() * forward.y).Level().Normalised();
}

/// A limb of two bones on its way to `end`, or as near as it gets.
struct Bend {
    Vector3 upper, lower;  // directions
    Vector3 hinge;

    Bend(Vector3 start, Vector3 end, float first, float second, Vector3 towards) {
        const Vector3 way = end - start, along = way.Normalised();
        const float length =
            std::clamp(way.Length(), std::abs(first - second) + 0.02f, (first + second) * 0.9995f);
        const Vector3 aside = engine::ProjectOnPlane(towards, along).Normalised();
        const float forth = (first * first - second * second + length * length) / (2 * length);
        upper = along * forth + aside * std::sqrt(std::max(first * first - forth * forth, 0.0f));
        lower = along * length - upper;
        hinge = Cross(along, aside);
    }
};

/// Turns a bone from its place in a body at rest, whose joint bends towards `restsTowards`.
Quaternion Aim(Vector3 rest, Vector3 restsTowards, Vector3 direction, Vector3 hinge) {
    return Quaternion::LookRotation(direction, hinge) *
           Quaternion::LookRotation(rest, Cross(rest, restsTowards)).Inverse();
}

/// Where an elbow goes for a hand in that direction from the shoulder; both as the chest faces, of a right
/// arm. Behind a hanging arm, below one that points forward, and before one that is held up.
Vector3 ElbowSide(Vector3 along) {
    const Vector3 low = Quaternion::FromTo({0, -1, 0}, along) * Vector3{0.4f, 0, -1};
    return Lerp(low + Vector3{0, -0.5f, 0}, {0.8f, 0, 0.5f},
                engine::EaseInOut(engine::Clamp01(along.y * 1.6f - 0.4f)));
}

/// Degrees that `turn` goes round the axis.
float TwistOf(const Quaternion& turn, Vector3 axis) {
    const float angle = 2 * std::atan2(Dot({turn.x, turn.y, turn.z}, axis), turn.w);
    return ShortWay(angle * engine::RadiansToDegrees);
}

}  // namespace

void BodyIK::AddPlatformMotion(const PlatformMotion& motion) {
    m_motion = motion;
    m_carriedFor = CarryRest;
    const auto carry = [&](Vector3& place) {
        place = motion.pivot + motion.turn * (place - motion.pivot) + motion.way;
    };
    for (Leg& leg : m_legs) {
        carry(leg.stands);
        carry(leg.from);
        leg.faces = motion.turn * leg.faces;
        leg.facedFrom = motion.turn * leg.facedFrom;
    }
    m_facing = motion.turn * m_facing;
}

void BodyIK::OnAfterFrame() {
    if (!IsReady()) return;
    const float seconds = engine::FrameTime();
    Look(seconds);
    Pose eyes = Tracked(*m_avatar->HeadAnchor);
    GrowTo(eyes.place.y, seconds);
    eyes.place.y += m_bob * m_carried;
    TurnAfter(eyes.turn, seconds);
    BendSpine(eyes);
    BendArm(0, m_avatar->LeftHandAnchor);
    BendArm(1, m_avatar->RightHandAnchor);
    StepAfter(seconds);
    for (const size_t side : {0, 1}) BendLeg(side);
}

// --- The body as it is

bool BodyIK::IsReady() {
    if (!m_avatar) m_avatar = GetComponent<NetworkAvatar>();
    if (!root || !m_avatar || !m_avatar->HeadAnchor) return false;
    if (!(m_known == root)) FindBones();
    return static_cast<bool>(m_hips.transform);
}

void BodyIK::FindBones() {
    m_known = root;
    m_facing = {};
    const auto find = [this](const std::string& name) -> engine::Transform* {
        engine::Transform* found = nullptr;
        root->Owner().Walk(true, [&](engine::SceneObject& object) {
            if (!found && object.Name() == name) found = &object.Transform();
        });
        if (!found) engine::LogWarning("The body of \"{0}\" has no bone {1}", Owner().Name(), name);
        return found;
    };
    bool whole = true;
    const auto offset = [&](const std::string& name) {
        const engine::Transform* bone = find(name);
        whole &= bone != nullptr;
        return bone ? bone->LocalPosition() : Vector3();
    };
    const auto take = [&](Bone& bone, const std::string& name) {
        bone = {.transform = find(name)};
        whole &= bone.transform.Get() != nullptr;
        if (bone.transform) bone.offset = bone.transform->LocalPosition();
    };
    take(m_hips, "hips");
    take(m_spine, "spine");
    take(m_chest, "chest");
    take(m_neck, "neck");
    take(m_head, "head");
    const engine::Transform *left = find("left_whole_eye"), *right = find("right_whole_eye");
    whole &= left && right;
    // They hang on the face, which hangs on the head.
    if (whole) m_eyes = m_head.transform->PointToLocal((left->Position() + right->Position()) / 2);
    for (const size_t side : {0, 1}) {
        const std::string prefix = side == 0 ? "left_" : "right_";
        Arm& arm = m_arms[side];
        take(arm.shoulder, prefix + "shoulder");
        take(arm.upper, prefix + "upper_arm");
        take(arm.lower, prefix + "lower_arm");
        take(arm.hand, prefix + "hand");
        const Vector3 fingers = offset(prefix + "middle_1");
        arm.palm = fingers * 0.8f;
        arm.grip = Quaternion::LookRotation(fingers, offset(prefix + "thumb_1"));
        Leg& leg = m_legs[side];
        take(leg.upper, prefix + "upper_leg");
        take(leg.lower, prefix + "lower_leg");
        take(leg.foot, prefix + "foot");
        const Vector3 toes = offset(prefix + "toes");
        leg.toes = toes.z;
        m_ankleHeight = Sole - toes.y;
        m_hipHeight = m_ankleHeight - (leg.upper.offset + leg.lower.offset + leg.foot.offset).y;
    }
    m_eyeHeight = m_hipHeight + (m_spine.offset + m_chest.offset + m_neck.offset + m_head.offset + m_eyes).y;
    if (!whole) m_hips.transform = nullptr;
}

/// Clips leave these bones out, so they would stay as they were bent.
void BodyIK::LetGo() {
    m_facing = {};
    for (const Bone* bone :
         {&m_neck, &m_arms[0].shoulder, &m_arms[0].hand, &m_arms[1].shoulder, &m_arms[1].hand}) {
        if (bone->transform) bone->transform->SetLocalRotation({});
    }
}

/// Where it stands, and what the animator does with its legs.
void BodyIK::Look(float seconds) {
    m_rootPlace = root->Position();
    const Quaternion before = std::exchange(m_rootTurn, root->Rotation());
    const float turned = TwistOf(m_rootTurn * before.Inverse(), Vector3::Up());
    const bool isNew = m_facing.SquaredLength() == 0;
    m_behind = isNew || m_avatar->IsSelf ? 0 : Settle(m_behind - turned, seconds);
    m_carriedFor -= seconds;
    m_carried = engine::Clamp01(m_carried +
                                (m_carriedFor > 0 && m_avatar->modelAnim ? CarryEase : -CarryEase) * seconds);
    m_bob = (m_hips.transform->LocalPosition().y - m_hipHeight) * m_size;
    for (Leg& leg : m_legs) {
        const Pose ankle = PoseOf(*leg.foot.transform);
        leg.shown = ankle.place;
        leg.shownTurn = ankle.turn;
    }
}

float BodyIK::Settle(float behind, float seconds) {
    constexpr float DegreesPerSecond = 320, Settles = 9;
    behind = ShortWay(behind);
    const float left = std::abs(behind), step = std::min(left * Settles, DegreesPerSecond) * seconds;
    return left < 0.2f || step >= left ? 0 : behind - std::copysign(step, behind);
}

BodyIK::Pose BodyIK::PoseOf(const engine::Transform& anchor) const {
    return {InRoot(anchor.Position()), m_rootTurn.Inverse() * anchor.Rotation()};
}

BodyIK::Pose BodyIK::Tracked(const engine::Transform& anchor) const {
    const Pose pose = PoseOf(anchor);
    const Quaternion behind = Heading(m_behind);
    return {behind * pose.place, behind * pose.turn};
}

/// A head that was lifted for a moment makes nobody taller, whoever crouches stays as tall, and a size that was
/// too much goes again.
void BodyIK::GrowTo(float eyes, float seconds) {
    constexpr float Tallest = 2, ShrinkPerSecond = 0.005f;
    const float missing = std::min(eyes, Tallest) - m_userEyes;
    m_userEyes += std::clamp(missing, -ShrinkPerSecond * seconds, GrowthPerSecond * seconds);
    m_userEyes = std::max(m_userEyes, StandingEyes);
    m_size = m_userEyes / (m_eyeHeight - SoftKnees);
    root->SetLocalScale(Vector3::One() * m_size);
}

void BodyIK::Put(Bone& bone, const Bone& above, const Quaternion& turn) const {
    bone.place = above.place + above.turn * bone.offset * m_size;
    bone.turn = turn;
    bone.transform->SetLocalRotation(above.turn.Inverse() * turn);
}

// --- Down to the hips

/// The head turns alone at first; what it turns further, and whoever is carried, takes the body along.
void BodyIK::TurnAfter(const Quaternion& head, float seconds) {
    const float wanted = HeadingOf(FacingOf(head));
    const bool isNew = m_facing.SquaredLength() == 0;
    m_heading = isNew ? wanted : HeadingOf(m_rootTurn.Inverse() * m_facing);
    m_twist = ShortWay(wanted - m_heading) * std::exp(-seconds * (m_carried > 0 ? 8.0f : 0.7f));
    m_twist = std::clamp(m_twist, -NeckReach, NeckReach);
    m_heading = wanted - m_twist;
    m_facing = m_rootTurn * (Heading(m_heading) * Vector3::Forward());
    if (!isNew) return;
    // So far away that they are put under the body without a step.
    for (Leg& leg : m_legs) leg.stands = {0, -1e6f, 0};
}

/// The bones are laid from the hips upwards, and then all of it is moved to where the head is.
void BodyIK::BendSpine(const Pose& eyes) {
    const Vector3 head = eyes.place - eyes.turn * m_eyes * m_size;
    const float spine = (m_eyeHeight - m_eyes.y - m_hipHeight) * m_size;
    const float low = std::max(m_hipHeight * m_size + spine - head.y, 0.0f);
    const float bow =
        std::asin(std::clamp(-(eyes.turn * Vector3::Forward()).y, 0.0f, 1.0f)) * engine::RadiansToDegrees;

    // Whoever crouches or looks at the feet leans forward, and whoever holds the head out leans after it.
    const Vector3 feet = (InRoot(m_legs[0].stands) + InRoot(m_legs[1].stands)) / 2;
    const Vector3 out = Heading(-m_heading) * (head - feet).Level() * (60 * (1 - m_carried));
    const bool stands = feet.y > -1;
    float forward =
        45 * low + 0.25f * std::max(bow - 25, 0.0f) + (stands ? std::clamp(out.z, -8.0f, 14.0f) : 0);
    const float aside = stands ? std::clamp(out.x, -10.0f, 10.0f) : 0;
    const float lowestHips = 0.2f * m_size;
    forward = std::max(
        forward, std::acos(std::clamp((head.y - lowestHips) / spine, 0.0f, 1.0f)) * engine::RadiansToDegrees);
    const auto lean = [&](float share, float twist) {
        return Quaternion::Euler({forward * share, m_heading + m_twist * twist, -aside * share});
    };

    m_hips.turn = lean(0.45f, 0);
    const Quaternion spineTurn = lean(0.8f, 0.2f), chestTurn = lean(1, 0.45f),
                     neckTurn = Slerp(chestTurn, eyes.turn, 0.5f);
    const Vector3 up = m_hips.turn * m_spine.offset + spineTurn * m_chest.offset + chestTurn * m_neck.offset +
                       neckTurn * m_head.offset;
    m_hips.place = head - up * m_size;
    m_hips.place.y = std::min(m_hips.place.y, m_hipHeight * m_size);
    m_hips.transform->SetLocalPosition(m_hips.place / m_size);
    m_hips.transform->SetLocalRotation(m_hips.turn);
    Put(m_spine, m_hips, spineTurn);
    Put(m_chest, m_spine, chestTurn);
    Put(m_neck, m_chest, neckTurn);
    Put(m_head, m_neck, eyes.turn);
}

// --- Arms

void BodyIK::BendArm(size_t side, const engine::Ref<engine::Transform>& anchor) {
    Arm& arm = m_arms[side];
    const float out = Outwards(side);
    const Quaternion chest = Heading(m_heading + m_twist * 0.45f);
    const float upper = arm.lower.offset.Length() * m_size, lower = arm.hand.offset.Length() * m_size;
    const Vector3 joint = m_chest.place + m_chest.turn * (arm.shoulder.offset + arm.upper.offset) * m_size;

    // The arm of a controller that is switched off hangs.
    const bool holds = anchor && anchor->Owner().ActiveInHierarchy();
    Vector3 wrist = joint + chest * Vector3{0.12f * out, -0.96f, 0.05f} * (upper + lower);
    Quaternion hand;
    if (holds) {
        const Pose held = Tracked(*anchor);
        hand = held.turn * arm.grip.Inverse();
        wrist = held.place - hand * arm.palm * m_size;
    }

    // Shoulders go along with what is far or high.
    Vector3 reach = (wrist - joint) / (upper + lower);
    reach.y = std::max(reach.y, 0.0f);
    const Vector3 rest = m_chest.turn * arm.upper.offset.Normalised();
    const float share = 0.6f * engine::Clamp01(reach.Length() - 0.4f);
    Put(arm.shoulder, m_chest, Quaternion::FromTo(rest, rest + reach * share) * m_chest.turn);

    const Vector3 start = arm.shoulder.place + arm.shoulder.turn * arm.upper.offset * m_size;
    const auto mirrored = [out](Vector3 v) { return Vector3{v.x * out, v.y, v.z}; };
    const Vector3 along = chest.Inverse() * (wrist - start).Normalised();
    const Bend bend(start, wrist, upper, lower, chest * mirrored(ElbowSide(mirrored(along))));
    const Vector3 back{0, 0, -1};
    Put(arm.upper, arm.shoulder, Aim(arm.lower.offset, back, bend.upper, bend.hinge));
    Quaternion turn = Aim(arm.hand.offset, back, bend.lower, bend.hinge);
    if (holds) {
        // The forearm takes half of what the hand is rolled.
        const Vector3 axis = arm.hand.offset.Normalised();
        turn = turn * Quaternion::AngleAxis(TwistOf(turn.Inverse() * hand, axis) * 0.5f, axis);
    }
    Put(arm.lower, arm.upper, turn);
    Put(arm.hand, arm.lower, holds ? hand : turn);
}

// --- Legs

Vector3 BodyIK::Middle() const { return Lerp(m_hips.place, m_head.place, 0.35f).Level(); }

Vector3 BodyIK::HomeOf(size_t side) const {
    const Leg& leg = m_legs[side];
    const Vector3 below = leg.upper.offset + leg.lower.offset + leg.foot.offset;
    return Middle() + Heading(m_heading) * Vector3{below.x * 1.15f, 0, below.z} * m_size;
}

Quaternion BodyIK::HomeTurn(size_t side) const { return Heading(m_heading + 8 * Outwards(side)); }

/// One foot at a time, the one that is further away first.
void BodyIK::StepAfter(float seconds) {
    float missing[2];
    m_sinceStep += seconds;
    const Vector3 middle = InWorld(Middle()), way = middle - std::exchange(m_middle, middle);
    if (way.SquaredLength() > Elsewhere * Elsewhere || seconds <= 0)
        m_speed = {};
    else
        m_speed = Lerp(m_speed, way / seconds, SpeedEase * seconds);
    for (const size_t side : {0, 1}) {
        Leg& leg = m_legs[side];
        const Vector3 home = InWorld(HomeOf(side));
        const Quaternion turn = m_rootTurn * HomeTurn(side);
        const float away = Distance(leg.stands, home);
        missing[side] =
            away + Angle(leg.faces * Vector3::Forward(), turn * Vector3::Forward()) / DegreesPerMetre;
        if (leg.step) {
            *leg.step += seconds / StepSeconds;
            const float done = engine::EaseInOut(std::min(*leg.step, 1.0f));
            // To where the body is going to be in the middle of the other foot's step.
            leg.stands = Lerp(leg.from, home + m_speed * (StepSeconds * 0.5f), done);
            leg.faces = Slerp(leg.facedFrom, turn, done);
            if (*leg.step >= 1) {
                leg.step.reset();
                m_sinceStep = 0;
            }
        } else if (away > Elsewhere) {
            leg.stands = home;
            leg.faces = turn;
            missing[side] = 0;
        }
    }
    if (m_legs[0].step || m_legs[1].step || m_carriedFor > 0 || m_carried > 0) return;
    const size_t next = missing[0] > missing[1] ? 0 : 1;
    if (missing[next] < (m_sinceStep < FollowsWithin ? FollowsFrom : StepsFrom)) return;
    Leg& leg = m_legs[next];
    leg.step = 0;
    leg.from = leg.stands;
    leg.facedFrom = leg.faces;
}

void BodyIK::BendLeg(size_t side) {
    Leg& leg = m_legs[side];
    Vector3 ankle = InRoot(leg.stands).Level();
    ankle.y = m_ankleHeight * m_size;
    if (leg.step) ankle.y += StepHeight * std::sin(std::min(*leg.step, 1.0f) * 3.1415927f);
    Quaternion foot = m_rootTurn.Inverse() * leg.faces;
    if (m_carried > 0) {
        const Quaternion heading = Heading(m_heading);
        ankle = Lerp(ankle, Middle() + heading * leg.shown, m_carried);
        foot = Slerp(foot, heading * leg.shownTurn, m_carried);
        leg.stands = InWorld(ankle.Level());
        leg.step.reset();
        leg.faces = m_rootTurn * Heading(HeadingOf(foot * Vector3::Forward()));
    }

    const Vector3 start = m_hips.place + m_hips.turn * leg.upper.offset * m_size;
    const Vector3 knee = Heading(m_heading) * Vector3{0.2f * Outwards(side), 0, 1};
    const Bend bend(start, ankle, leg.lower.offset.Length() * m_size, leg.foot.offset.Length() * m_size,
                    knee);
    Put(leg.upper, m_hips, Aim(leg.lower.offset, Vector3::Forward(), bend.upper, bend.hinge));
    Put(leg.lower, leg.upper, Aim(leg.foot.offset, Vector3::Forward(), bend.lower, bend.hinge));
    // A leg that is too short for a foot that stays behind lifts its heel.
    const float heel = (start + bend.upper + bend.lower - ankle).y / (leg.toes * m_size);
    const float tip = std::asin(std::clamp(heel, 0.0f, 0.9f)) * engine::RadiansToDegrees;
    Put(leg.foot, leg.lower, foot * Quaternion::Euler({tip, 0, 0}));
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
