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

/// In metres. `Sole`: height of the toe joint above the ground. `SoftKnees`: how much lower a standing body
/// is because its knees are slightly bent.
constexpr float Sole = 0.02f, SoftKnees = 0.004f;
constexpr float GrowthPerSecond = 0.5f;
/// Largest angle in degrees between the directions of head and hips. Beyond it, the hips turn with the head.
constexpr float NeckReach = 35;
/// An avatar counts as carried, for example by a vehicle, until `CarryRest` seconds after the last
/// AddPlatformMotion(). While it is carried, its legs take on the animator's pose. Blending to this pose
/// takes 1 / `CarryEase` seconds, and so does blending back.
constexpr float CarryRest = 0.2f, CarryEase = 6;
constexpr float StepSeconds = 0.3f, StepHeight = 0.07f;
/// Smoothing factor per second for the measured velocity of the body. Higher values follow changes faster.
constexpr float SpeedEase = 10;
/// A foot takes a step if it is more than `StepsFrom` metres out of place. For `FollowsWithin` seconds after
/// a step, `FollowsFrom` metres are enough, so that the other foot follows soon.
constexpr float StepsFrom = 0.15f, FollowsFrom = 0.05f, FollowsWithin = 0.25f;
/// If a foot is more than this many metres out of place, the avatar has been moved somewhere else. The foot
/// is then put under the body at once, without a step.
constexpr float TeleportDistance = 0.9f;
/// A foot whose direction is wrong by this many degrees counts as one metre out of place.
constexpr float DegreesPerMetre = 220;

float OutwardSign(size_t side) { return side == 0 ? -1.0f : 1.0f; }
Quaternion YawRotation(float degrees) { return Quaternion::Euler({0, degrees, 0}); }
float HeadingOf(Vector3 forward) { return std::atan2(forward.x, forward.z) * engine::RadiansToDegrees; }
float SignedDegrees(float degrees) { return std::remainder(degrees, 360.0f); }

/// Returns the horizontal direction that the body faces, given the rotation of its head. Also works while the
/// head looks straight up or down.
Vector3 FacingOf(const Quaternion& head) {
    const Vector3 forward = head * Vector3::Forward();
    return (forward - head * Vector3::Up() * forward.y).Horizontal().Normalised();
}

/// Inverse kinematics for a limb of two bones, such as an arm. The limb reaches from `start` to `end`, or as
/// close to `end` as possible. `first`, `second`: lengths of the bones. The joint between them, such as the
/// elbow, points in the direction `towards`.
struct TwoBoneIK {
    Vector3 upper, lower;  // vectors from joint to joint
    Vector3 hinge;

    TwoBoneIK(Vector3 start, Vector3 end, float first, float second, Vector3 towards) {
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

/// Returns the rotation for one of a limb's two bones. In the resting body, the bone points in the direction
/// `rest`, and the limb's elbow or knee points towards `restsTowards`. In the new pose, the bone points in
/// `direction`, and the elbow or knee bends about the axis `hinge`.
Quaternion BoneRotation(Vector3 rest, Vector3 restsTowards, Vector3 direction, Vector3 hinge) {
    return Quaternion::LookRotation(direction, hinge) *
           Quaternion::LookRotation(rest, Cross(rest, restsTowards)).Inverse();
}

/// Returns the direction in which the right elbow points if the hand is in direction `along` from the
/// shoulder. Both directions are relative to the chest. The elbow points back if the arm hangs, down if the
/// arm is stretched forward, and to the side if the arm is raised.
Vector3 ElbowDirection(Vector3 along) {
    const Vector3 low = Quaternion::FromTo({0, -1, 0}, along) * Vector3{0.4f, 0, -1};
    return Lerp(low + Vector3{0, -0.5f, 0}, {0.8f, 0, 0.5f},
                engine::EaseInOut(engine::Clamp01(along.y * 1.6f - 0.4f)));
}

/// Returns by how many degrees `rotation` turns about `axis`, from -180 to 180.
float TwistOf(const Quaternion& rotation, Vector3 axis) {
    const float angle = 2 * std::atan2(Dot({rotation.x, rotation.y, rotation.z}, axis), rotation.w);
    return SignedDegrees(angle * engine::RadiansToDegrees);
}

}  // namespace

void BodyIK::AddPlatformMotion(const PlatformMotion& motion) {
    m_motion = motion;
    m_carriedFor = CarryRest;
    const auto carry = [&](Vector3& place) {
        place = motion.pivot + motion.turn * (place - motion.pivot) + motion.way;
    };
    for (Leg& leg : m_legs) {
        carry(leg.position);
        carry(leg.from);
        leg.rotation = motion.turn * leg.rotation;
        leg.facedFrom = motion.turn * leg.facedFrom;
    }
    m_facing = motion.turn * m_facing;
}

void BodyIK::OnAfterFrame() {
    if (!IsReady()) return;
    const float seconds = engine::FrameTime();
    ReadPose(seconds);
    Pose eyes = SmoothedPose(*m_avatar->HeadAnchor);
    ScaleToEyeHeight(eyes.place.y, seconds);
    eyes.place.y += m_bob * m_carried;
    TurnHips(eyes.turn, seconds);
    BendSpine(eyes);
    BendArm(0, m_avatar->LeftHandAnchor);
    BendArm(1, m_avatar->RightHandAnchor);
    StepFeet(seconds);
    for (const size_t side : {0, 1}) BendLeg(side);
}

// --- Finding the bones and reading their pose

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
    // Convert the eyes' world positions, since their local positions are relative to the face, not to the
    // head.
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

/// Resets the bones that no animation clip moves. Otherwise they would keep this component's pose while it is
/// disabled.
void BodyIK::ResetBones() {
    m_facing = {};
    for (const Bone* bone :
         {&m_neck, &m_arms[0].shoulder, &m_arms[0].hand, &m_arms[1].shoulder, &m_arms[1].hand}) {
        if (bone->transform) bone->transform->SetLocalRotation({});
    }
}

/// Reads the position and rotation of `root`, and how the animator has posed the hips and feet. Also updates
/// `m_behind` and `m_carried`.
void BodyIK::ReadPose(float seconds) {
    m_rootPlace = root->Position();
    const Quaternion before = std::exchange(m_rootTurn, root->Rotation());
    const float turned = TwistOf(m_rootTurn * before.Inverse(), Vector3::Up());
    const bool isNew = m_facing.SquaredLength() == 0;
    m_behind = isNew || m_avatar->IsSelf ? 0 : EaseTurn(m_behind - turned, seconds);
    m_carriedFor -= seconds;
    m_carried = engine::Clamp01(m_carried +
                                (m_carriedFor > 0 && m_avatar->modelAnim ? CarryEase : -CarryEase) * seconds);
    m_bob = (m_hips.transform->LocalPosition().y - m_hipHeight) * m_size;
    for (Leg& leg : m_legs) {
        const Pose ankle = PoseOf(*leg.foot.transform);
        leg.animatedAnkle = ankle.place;
        leg.animatedTurn = ankle.turn;
    }
}

float BodyIK::EaseTurn(float behind, float seconds) {
    constexpr float DegreesPerSecond = 320, Settles = 9;
    behind = SignedDegrees(behind);
    const float left = std::abs(behind), step = std::min(left * Settles, DegreesPerSecond) * seconds;
    return left < 0.2f || step >= left ? 0 : behind - std::copysign(step, behind);
}

BodyIK::Pose BodyIK::PoseOf(const engine::Transform& anchor) const {
    return {PointToRoot(anchor.Position()), m_rootTurn.Inverse() * anchor.Rotation()};
}

BodyIK::Pose BodyIK::SmoothedPose(const engine::Transform& anchor) const {
    const Pose pose = PoseOf(anchor);
    const Quaternion behind = YawRotation(m_behind);
    return {behind * pose.place, behind * pose.turn};
}

/// Scales the body to the user's eye height. The body grows slowly, so that a head lifted for a moment has
/// little effect. It shrinks much more slowly: this corrects a wrong size, but hardly affects a crouching
/// user.
void BodyIK::ScaleToEyeHeight(float eyes, float seconds) {
    constexpr float Tallest = 2, ShrinkPerSecond = 0.005f;
    const float missing = std::min(eyes, Tallest) - m_userEyes;
    m_userEyes += std::clamp(missing, -ShrinkPerSecond * seconds, GrowthPerSecond * seconds);
    m_userEyes = std::max(m_userEyes, StandingEyes);
    m_size = m_userEyes / (m_eyeHeight - SoftKnees);
    root->SetLocalScale(Vector3::One() * m_size);
}

void BodyIK::PoseBone(Bone& bone, const Bone& above, const Quaternion& rotation) const {
    bone.place = above.place + above.turn * bone.offset * m_size;
    bone.turn = rotation;
    bone.transform->SetLocalRotation(above.turn.Inverse() * rotation);
}

// --- From the head down to the hips

/// Makes the hips turn in the direction of the head: slowly while the angle between them is less than
/// `NeckReach` degrees, and at once beyond that. While the avatar is carried, for example by a vehicle, the
/// hips always follow quickly.
void BodyIK::TurnHips(const Quaternion& head, float seconds) {
    const float wanted = HeadingOf(FacingOf(head));
    const bool isNew = m_facing.SquaredLength() == 0;
    m_heading = isNew ? wanted : HeadingOf(m_rootTurn.Inverse() * m_facing);
    m_twist = SignedDegrees(wanted - m_heading) * std::exp(-seconds * (m_carried > 0 ? 8.0f : 0.7f));
    m_twist = std::clamp(m_twist, -NeckReach, NeckReach);
    m_heading = wanted - m_twist;
    m_facing = m_rootTurn * (YawRotation(m_heading) * Vector3::Forward());
    if (!isNew) return;
    // Start with the feet far away, so that StepFeet() puts them under the body at once, without a step.
    for (Leg& leg : m_legs) leg.position = {0, -1e6f, 0};
}

/// Poses the bones from the hips to the head. First chooses their rotations, then places the hips so that the
/// head is where the user's head is.
void BodyIK::BendSpine(const Pose& eyes) {
    const Vector3 head = eyes.place - eyes.turn * m_eyes * m_size;
    const float spine = (m_eyeHeight - m_eyes.y - m_hipHeight) * m_size;
    const float low = std::max(m_hipHeight * m_size + spine - head.y, 0.0f);
    const float bow =
        std::asin(std::clamp(-(eyes.turn * Vector3::Forward()).y, 0.0f, 1.0f)) * engine::RadiansToDegrees;

    // Lean forward if the user crouches or looks down. Lean towards the head if it isn't above the feet.
    const Vector3 feet = (PointToRoot(m_legs[0].position) + PointToRoot(m_legs[1].position)) / 2;
    const Vector3 out = YawRotation(-m_heading) * (head - feet).Horizontal() * (60 * (1 - m_carried));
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
    PoseBone(m_spine, m_hips, spineTurn);
    PoseBone(m_chest, m_spine, chestTurn);
    PoseBone(m_neck, m_chest, neckTurn);
    PoseBone(m_head, m_neck, eyes.turn);
}

// --- Arms

void BodyIK::BendArm(size_t side, const engine::Ref<engine::Transform>& anchor) {
    Arm& arm = m_arms[side];
    const float out = OutwardSign(side);
    const Quaternion chest = YawRotation(m_heading + m_twist * 0.45f);
    const float upper = arm.lower.offset.Length() * m_size, lower = arm.hand.offset.Length() * m_size;
    const Vector3 joint = m_chest.place + m_chest.turn * (arm.shoulder.offset + arm.upper.offset) * m_size;

    // If the hand's controller is switched off, let the arm hang.
    const bool holds = anchor && anchor->Owner().ActiveInHierarchy();
    Vector3 wrist = joint + chest * Vector3{0.12f * out, -0.96f, 0.05f} * (upper + lower);
    Quaternion hand;
    if (holds) {
        const Pose held = SmoothedPose(*anchor);
        hand = held.turn * arm.grip.Inverse();
        wrist = held.place - hand * arm.palm * m_size;
    }

    // Move the shoulder towards a hand that is far away or held up.
    Vector3 reach = (wrist - joint) / (upper + lower);
    reach.y = std::max(reach.y, 0.0f);
    const Vector3 rest = m_chest.turn * arm.upper.offset.Normalised();
    const float share = 0.6f * engine::Clamp01(reach.Length() - 0.4f);
    PoseBone(arm.shoulder, m_chest, Quaternion::FromTo(rest, rest + reach * share) * m_chest.turn);

    const Vector3 start = arm.shoulder.place + arm.shoulder.turn * arm.upper.offset * m_size;
    const auto mirrored = [out](Vector3 v) { return Vector3{v.x * out, v.y, v.z}; };
    const Vector3 along = chest.Inverse() * (wrist - start).Normalised();
    const TwoBoneIK solver(start, wrist, upper, lower, chest * mirrored(ElbowDirection(mirrored(along))));
    const Vector3 back{0, 0, -1};
    PoseBone(arm.upper, arm.shoulder, BoneRotation(arm.lower.offset, back, solver.upper, solver.hinge));
    Quaternion rotation = BoneRotation(arm.hand.offset, back, solver.lower, solver.hinge);
    if (holds) {
        // Turn the forearm by half of the hand's roll.
        const Vector3 axis = arm.hand.offset.Normalised();
        rotation = rotation * Quaternion::AngleAxis(TwistOf(rotation.Inverse() * hand, axis) * 0.5f, axis);
    }
    PoseBone(arm.lower, arm.upper, rotation);
    PoseBone(arm.hand, arm.lower, holds ? hand : rotation);
}

// --- Legs

Vector3 BodyIK::GroundPoint() const { return Lerp(m_hips.place, m_head.place, 0.35f).Horizontal(); }

Vector3 BodyIK::FootRestPosition(size_t side) const {
    const Leg& leg = m_legs[side];
    const Vector3 below = leg.upper.offset + leg.lower.offset + leg.foot.offset;
    return GroundPoint() + YawRotation(m_heading) * Vector3{below.x * 1.15f, 0, below.z} * m_size;
}

Quaternion BodyIK::FootRestRotation(size_t side) const {
    return YawRotation(m_heading + 8 * OutwardSign(side));
}

/// Makes the feet follow the body in steps, one at a time. The foot that is further out of place goes first.
void BodyIK::StepFeet(float seconds) {
    float missing[2];
    m_sinceStep += seconds;
    const Vector3 middle = PointToWorld(GroundPoint()), way = middle - std::exchange(m_middle, middle);
    if (way.SquaredLength() > TeleportDistance * TeleportDistance || seconds <= 0)
        m_speed = {};
    else
        m_speed = Lerp(m_speed, way / seconds, SpeedEase * seconds);
    for (const size_t side : {0, 1}) {
        Leg& leg = m_legs[side];
        const Vector3 home = PointToWorld(FootRestPosition(side));
        const Quaternion turn = m_rootTurn * FootRestRotation(side);
        const float away = Distance(leg.position, home);
        missing[side] =
            away + Angle(leg.rotation * Vector3::Forward(), turn * Vector3::Forward()) / DegreesPerMetre;
        if (leg.step) {
            *leg.step += seconds / StepSeconds;
            const float done = engine::EaseInOut(std::min(*leg.step, 1.0f));
            // If the body is moving, aim ahead of it: at the place that it reaches in the middle of the other
            // foot's next step.
            leg.position = Lerp(leg.from, home + m_speed * (StepSeconds * 0.5f), done);
            leg.rotation = Slerp(leg.facedFrom, turn, done);
            if (*leg.step >= 1) {
                leg.step.reset();
                m_sinceStep = 0;
            }
        } else if (away > TeleportDistance) {
            leg.position = home;
            leg.rotation = turn;
            missing[side] = 0;
        }
    }
    if (m_legs[0].step || m_legs[1].step || m_carriedFor > 0 || m_carried > 0) return;
    const size_t next = missing[0] > missing[1] ? 0 : 1;
    if (missing[next] < (m_sinceStep < FollowsWithin ? FollowsFrom : StepsFrom)) return;
    Leg& leg = m_legs[next];
    leg.step = 0;
    leg.from = leg.position;
    leg.facedFrom = leg.rotation;
}

void BodyIK::BendLeg(size_t side) {
    Leg& leg = m_legs[side];
    Vector3 ankle = PointToRoot(leg.position).Horizontal();
    ankle.y = m_ankleHeight * m_size;
    if (leg.step) ankle.y += StepHeight * std::sin(std::min(*leg.step, 1.0f) * 3.1415927f);
    Quaternion foot = m_rootTurn.Inverse() * leg.rotation;
    if (m_carried > 0) {
        const Quaternion heading = YawRotation(m_heading);
        ankle = Lerp(ankle, GroundPoint() + heading * leg.animatedAnkle, m_carried);
        foot = Slerp(foot, heading * leg.animatedTurn, m_carried);
        leg.position = PointToWorld(ankle.Horizontal());
        leg.step.reset();
        leg.rotation = m_rootTurn * YawRotation(HeadingOf(foot * Vector3::Forward()));
    }

    const Vector3 start = m_hips.place + m_hips.turn * leg.upper.offset * m_size;
    const Vector3 knee = YawRotation(m_heading) * Vector3{0.2f * OutwardSign(side), 0, 1};
    const TwoBoneIK solver(start, ankle, leg.lower.offset.Length() * m_size,
                           leg.foot.offset.Length() * m_size, knee);
    PoseBone(leg.upper, m_hips,
             BoneRotation(leg.lower.offset, Vector3::Forward(), solver.upper, solver.hinge));
    PoseBone(leg.lower, leg.upper,
             BoneRotation(leg.foot.offset, Vector3::Forward(), solver.lower, solver.hinge));
    // If the leg is too short to reach a foot that has stayed behind, lift the heel.
    const float heel = (start + solver.upper + solver.lower - ankle).y / (leg.toes * m_size);
    const float tip = std::asin(std::clamp(heel, 0.0f, 0.9f)) * engine::RadiansToDegrees;
    PoseBone(leg.foot, leg.lower, foot * Quaternion::Euler({tip, 0, 0}));
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
