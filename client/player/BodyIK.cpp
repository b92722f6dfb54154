#include "client/player/BodyIK.h"

#include <algorithm>
#include <cmath>

#include "engine/base/Log.h"
#include "engine/scene/Application.h"

namespace Telvo::Zuzi::QEL::MetaCore {

using engine::Quaternion;
using engine::Vector3;

namespace {

/// In metres. `ToeJointHeight`: height of the toe joint above the ground. `KneeBendDrop`: how much lower a
/// standing body is because its knees are slightly bent.
constexpr float ToeJointHeight = 0.02f, KneeBendDrop = 0.004f;
constexpr float GrowthPerSecond = 0.5f;
/// Share of the angle between hips and head by which the chest is turned.
constexpr float ChestTwistShare = 0.45f;
/// Largest angle in degrees between the directions of head and hips. Beyond it, the hips turn with the head.
constexpr float LargestNeckTwist = 35;
/// An avatar counts as carried, for example by a vehicle, until `CarriedSeconds` seconds after the last
/// AddPlatformMotion(). While it is carried, its legs take on the animator's pose. Blending to this pose
/// takes 1 / `CarriedBlendPerSecond` seconds, and so does blending back.
constexpr float CarriedSeconds = 0.2f, CarriedBlendPerSecond = 6;
constexpr float StepSeconds = 0.3f, StepHeight = 0.07f;
/// Smoothing factor per second for the measured velocity of the body. Higher values follow changes faster.
constexpr float VelocitySmoothing = 10;
/// A foot takes a step if it is more than `StepDistance` metres out of place. For `FollowUpSeconds` seconds
/// after a step, `FollowUpDistance` metres are enough, so that the other foot follows soon.
constexpr float StepDistance = 0.15f, FollowUpDistance = 0.05f, FollowUpSeconds = 0.25f;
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
    // The more the head looks up or down, the more its vertical axis counts instead of its line of sight.
    return (forward - head * Vector3::Up() * forward.y).Horizontal().Normalised();
}

/// Inverse kinematics for a limb of two bones, such as an arm. The limb reaches from `start` to `end`, or as
/// close to `end` as possible. `first`, `second`: lengths of the bones. The joint between them, such as the
/// elbow, points in the direction `towards`.
struct TwoBoneIK {
    Vector3 upper, lower;  // vectors from joint to joint
    Vector3 hinge;         // axis about which the joint between the bones bends

    TwoBoneIK(Vector3 start, Vector3 end, float first, float second, Vector3 towards) {
        const Vector3 reach = end - start;
        const Vector3 along = reach.Normalised();
        const Vector3 aside = engine::ProjectOnPlane(towards, along).Normalised();

        // The bones can neither fold up nor stretch completely.
        const float shortest = std::abs(first - second) + 0.02f;
        const float longest = (first + second) * 0.9995f;
        const float length = std::clamp(reach.Length(), shortest, longest);

        // The law of cosines tells how far along the limb its middle joint is, and how far beside it.
        const float jointAlong = (first * first - second * second + length * length) / (2 * length);
        const float jointAside = std::sqrt(std::max(first * first - jointAlong * jointAlong, 0.0f));
        upper = along * jointAlong + aside * jointAside;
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
Vector3 RightElbowDirection(Vector3 along) {
    const Vector3 turnedWithArm = Quaternion::FromTo({0, -1, 0}, along) * Vector3{0.4f, 0, -1};
    const Vector3 ifLowered = turnedWithArm + Vector3{0, -0.5f, 0};
    const Vector3 ifRaised{0.8f, 0, 0.5f};
    const float raisedShare = engine::EaseInOut(engine::Clamp01(along.y * 1.6f - 0.4f));
    return Lerp(ifLowered, ifRaised, raisedShare);
}

/// Does the same as RightElbowDirection() for the arm on either side.
Vector3 ElbowDirection(size_t side, Vector3 along) {
    // Mirror both directions of a left arm.
    const float outward = OutwardSign(side);
    along.x *= outward;
    Vector3 elbow = RightElbowDirection(along);
    elbow.x *= outward;
    return elbow;
}

/// Returns by how many degrees `rotation` turns about `axis`, from -180 to 180.
float TwistOf(const Quaternion& rotation, Vector3 axis) {
    const float angle = 2 * std::atan2(Dot({rotation.x, rotation.y, rotation.z}, axis), rotation.w);
    return SignedDegrees(angle * engine::RadiansToDegrees);
}

}  // namespace

void BodyIK::AddPlatformMotion(const PlatformMotion& motion) {
    m_motion = motion;
    m_carriedSecondsLeft = CarriedSeconds;

    // Feet and hips are stored in world space, so they have to be moved along.
    const auto carry = [&](Vector3& position) {
        position = motion.pivot + motion.turn * (position - motion.pivot) + motion.way;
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
    FollowRoot(seconds);
    UpdateCarriedShare(seconds);
    ReadAnimatorPose();

    Pose eyes = SmoothedPose(*m_avatar->HeadAnchor);
    ScaleToEyeHeight(eyes.position.y, seconds);
    // A carried avatar's legs have the animator's pose. Move the head up and down with the hips of that pose.
    eyes.position.y += m_hipRise * m_carriedShare;

    TurnHips(eyes.rotation, seconds);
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
    if (m_searchedRoot != root) FindBones();
    // FindBones() leaves the hips null if any bone is missing.
    return static_cast<bool>(m_hips.transform);
}

void BodyIK::FindBones() {
    m_searchedRoot = root;
    // Zero means that the next pose is the first one; see IsFirstPose().
    m_facing = {};
    m_hasAllBones = true;

    FindTrunk();
    for (const size_t side : {0, 1}) {
        const std::string prefix = side == 0 ? "left_" : "right_";
        FindArm(m_arms[side], prefix);
        FindLeg(m_legs[side], prefix);
    }
    m_eyeHeight =
        m_hipHeight + (m_spine.offset + m_chest.offset + m_neck.offset + m_head.offset + m_eyeOffset).y;

    if (!m_hasAllBones) m_hips.transform = nullptr;
}

void BodyIK::FindTrunk() {
    m_hips = FindBone("hips");
    m_spine = FindBone("spine");
    m_chest = FindBone("chest");
    m_neck = FindBone("neck");
    m_head = FindBone("head");

    const Bone left = FindBone("left_whole_eye");
    const Bone right = FindBone("right_whole_eye");
    if (!m_hasAllBones) return;
    // Convert the eyes' world positions, since their local positions are relative to the face, not to the
    // head.
    const Vector3 eyes = (left.transform->Position() + right.transform->Position()) / 2;
    m_eyeOffset = m_head.transform->PointToLocal(eyes);
}

void BodyIK::FindArm(Arm& arm, const std::string& prefix) {
    arm.shoulder = FindBone(prefix + "shoulder");
    arm.upper = FindBone(prefix + "upper_arm");
    arm.lower = FindBone(prefix + "lower_arm");
    arm.hand = FindBone(prefix + "hand");

    // The palm and the direction of the fingers follow from the first joints of middle finger and thumb.
    const Vector3 fingers = FindBone(prefix + "middle_1").offset;
    const Vector3 thumb = FindBone(prefix + "thumb_1").offset;
    arm.palm = fingers * 0.8f;
    arm.grip = Quaternion::LookRotation(fingers, thumb);
}

/// Also measures the heights of ankles and hips.
void BodyIK::FindLeg(Leg& leg, const std::string& prefix) {
    leg.upper = FindBone(prefix + "upper_leg");
    leg.lower = FindBone(prefix + "lower_leg");
    leg.foot = FindBone(prefix + "foot");

    const Vector3 toes = FindBone(prefix + "toes").offset;
    leg.toes = toes.z;
    m_ankleHeight = ToeJointHeight - toes.y;
    m_hipHeight = m_ankleHeight - (leg.upper.offset + leg.lower.offset + leg.foot.offset).y;
}

BodyIK::Bone BodyIK::FindBone(const std::string& name) {
    engine::Transform* found = nullptr;
    root->Owner().Walk(/*withInactive=*/true, [&](engine::SceneObject& object) {
        if (!found && object.Name() == name) found = &object.Transform();
    });
    if (!found) {
        engine::LogWarning("The body of \"{0}\" has no bone {1}", Owner().Name(), name);
        m_hasAllBones = false;
        return {};
    }
    return {.transform = found, .offset = found->LocalPosition()};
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

/// Reads the position and rotation of `root`. Also updates `m_turnLag`: other players' turns arrive only
/// twice a second, so their bodies lag behind and turn smoothly.
void BodyIK::FollowRoot(float seconds) {
    const Quaternion formerRotation = m_rootRotation;
    m_rootPosition = root->Position();
    m_rootRotation = root->Rotation();

    const float turned = TwistOf(m_rootRotation * formerRotation.Inverse(), Vector3::Up());
    const bool turnsAtOnce = IsFirstPose() || m_avatar->IsSelf;
    m_turnLag = turnsAtOnce ? 0 : EaseTurn(m_turnLag - turned, seconds);
}

/// Blends the legs' pose to the animator's pose while the avatar is carried, and back afterwards.
void BodyIK::UpdateCarriedShare(float seconds) {
    m_carriedSecondsLeft -= seconds;
    const bool isCarried = m_carriedSecondsLeft > 0 && m_avatar->modelAnim;
    const float sharePerSecond = isCarried ? CarriedBlendPerSecond : -CarriedBlendPerSecond;
    m_carriedShare = engine::Clamp01(m_carriedShare + sharePerSecond * seconds);
}

/// Reads how the animator has posed the hips and feet.
void BodyIK::ReadAnimatorPose() {
    m_hipRise = (m_hips.transform->LocalPosition().y - m_hipHeight) * m_scale;
    for (Leg& leg : m_legs) leg.animatedAnkle = PoseOf(*leg.foot.transform);
}

float BodyIK::EaseTurn(float degreesLeft, float seconds) {
    // The speed of the turn: `SpeedPerDegree` for each degree that is left, but at most `LargestSpeed`, in
    // degrees per second.
    constexpr float LargestSpeed = 320, SpeedPerDegree = 9;
    constexpr float Negligible = 0.2f;  // degrees

    degreesLeft = SignedDegrees(degreesLeft);
    const float angle = std::abs(degreesLeft);
    const float step = std::min(angle * SpeedPerDegree, LargestSpeed) * seconds;
    const bool isDone = angle < Negligible || step >= angle;
    return isDone ? 0 : degreesLeft - std::copysign(step, degreesLeft);
}

BodyIK::Pose BodyIK::PoseOf(const engine::Transform& anchor) const {
    return {PointToRoot(anchor.Position()), m_rootRotation.Inverse() * anchor.Rotation()};
}

BodyIK::Pose BodyIK::SmoothedPose(const engine::Transform& anchor) const {
    const Pose pose = PoseOf(anchor);
    const Quaternion lag = YawRotation(m_turnLag);
    return {lag * pose.position, lag * pose.rotation};
}

/// Scales the body to the user's eye height. The body grows slowly, so that a head lifted for a moment has
/// little effect. It shrinks much more slowly: this corrects a wrong size, but hardly affects a crouching
/// user.
void BodyIK::ScaleToEyeHeight(float eyes, float seconds) {
    constexpr float Tallest = 2, ShrinkPerSecond = 0.005f;
    const float difference = std::min(eyes, Tallest) - m_userEyeHeight;
    m_userEyeHeight += std::clamp(difference, -ShrinkPerSecond * seconds, GrowthPerSecond * seconds);
    m_userEyeHeight = std::max(m_userEyeHeight, StandingEyes);

    m_scale = m_userEyeHeight / (m_eyeHeight - KneeBendDrop);
    root->SetLocalScale(Vector3::One() * m_scale);
}

void BodyIK::PoseBone(Bone& bone, const Bone& above, const Quaternion& rotation) const {
    bone.position = above.position + above.rotation * bone.offset * m_scale;
    bone.rotation = rotation;
    bone.transform->SetLocalRotation(above.rotation.Inverse() * rotation);
}

// --- From the head down to the hips

/// Makes the hips turn in the direction of the head: slowly while the angle between them is less than
/// `LargestNeckTwist` degrees, and at once beyond that. While the avatar is carried, for example by a
/// vehicle, the hips always follow quickly.
void BodyIK::TurnHips(const Quaternion& head, float seconds) {
    // All headings are relative to the root. The hips were turned in world space, so the root may have turned
    // under them since the last frame.
    const float headHeading = HeadingOf(FacingOf(head));
    const bool isFirstPose = IsFirstPose();
    m_heading = isFirstPose ? headHeading : HeadingOf(m_rootRotation.Inverse() * m_facing);

    const float followRate = m_carriedShare > 0 ? 8.0f : 0.7f;  // per second
    m_twist = SignedDegrees(headHeading - m_heading) * std::exp(-seconds * followRate);
    m_twist = std::clamp(m_twist, -LargestNeckTwist, LargestNeckTwist);
    m_heading = headHeading - m_twist;
    m_facing = m_rootRotation * (YawRotation(m_heading) * Vector3::Forward());

    if (!isFirstPose) return;
    // Start with the feet far away, so that StepFeet() puts them under the body at once, without a step.
    for (Leg& leg : m_legs) leg.position = {0, -1e6f, 0};
}

/// Chooses how far the upper body leans. `eyes`: the rotation of the user's head. `head`: the position of the
/// head's joint.
BodyIK::Lean BodyIK::ChooseLean(const Quaternion& eyes, Vector3 head) const {
    const float spineLength = (m_eyeHeight - m_eyeOffset.y - m_hipHeight) * m_scale;

    // Lean forward if the user crouches (45 degrees for each metre) or looks down (a quarter of the angle
    // beyond 25 degrees).
    const float crouch = std::max(m_hipHeight * m_scale + spineLength - head.y, 0.0f);  // metres
    const float lookDown =
        std::asin(std::clamp(-(eyes * Vector3::Forward()).y, 0.0f, 1.0f)) * engine::RadiansToDegrees;
    Lean lean{.forward = 45 * crouch + 0.25f * std::max(lookDown - 25, 0.0f), .right = 0};

    // Lean towards the head if it isn't above the feet. In the first frame, the feet have no position yet.
    const Vector3 feet = (PointToRoot(m_legs[0].position) + PointToRoot(m_legs[1].position)) / 2;
    const bool hasFeet = feet.y > -1;
    if (hasFeet) {
        const float degreesPerMetre = 60 * (1 - m_carriedShare);
        const Vector3 towardsHead = YawRotation(-m_heading) * (head - feet).Horizontal() * degreesPerMetre;
        lean.forward += std::clamp(towardsHead.z, -8.0f, 14.0f);
        lean.right = std::clamp(towardsHead.x, -10.0f, 10.0f);
    }

    // If the head is very low, lean far enough to keep the hips above the ground.
    const float lowestHips = 0.2f * m_scale;
    const float uprightShare = std::clamp((head.y - lowestHips) / spineLength, 0.0f, 1.0f);
    lean.forward = std::max(lean.forward, std::acos(uprightShare) * engine::RadiansToDegrees);
    return lean;
}

/// Poses the bones from the hips to the head. First chooses their rotations, then places the hips so that the
/// head is where the user's head is.
void BodyIK::BendSpine(const Pose& eyes) {
    const Vector3 head = eyes.position - eyes.rotation * m_eyeOffset * m_scale;
    const Lean lean = ChooseLean(eyes.rotation, head);
    // Each bone takes a share of the lean, and a share of the angle between hips and head.
    const auto rotationFor = [&](float leanShare, float twistShare) {
        return Quaternion::Euler(
            {lean.forward * leanShare, m_heading + m_twist * twistShare, -lean.right * leanShare});
    };
    m_hips.rotation = rotationFor(0.45f, 0);
    const Quaternion spine = rotationFor(0.8f, 0.2f);
    const Quaternion chest = rotationFor(1, ChestTwistShare);
    const Quaternion neck = Slerp(chest, eyes.rotation, 0.5f);

    const Vector3 hipsToHead = m_hips.rotation * m_spine.offset + spine * m_chest.offset +
                               chest * m_neck.offset + neck * m_head.offset;
    m_hips.position = head - hipsToHead * m_scale;
    m_hips.position.y = std::min(m_hips.position.y, m_hipHeight * m_scale);
    m_hips.transform->SetLocalPosition(m_hips.position / m_scale);
    m_hips.transform->SetLocalRotation(m_hips.rotation);

    PoseBone(m_spine, m_hips, spine);
    PoseBone(m_chest, m_spine, chest);
    PoseBone(m_neck, m_chest, neck);
    PoseBone(m_head, m_neck, eyes.rotation);
}

// --- Arms

void BodyIK::BendArm(size_t side, const engine::Ref<engine::Transform>& anchor) {
    Arm& arm = m_arms[side];
    // The direction of the chest, without its lean.
    const Quaternion chest = YawRotation(m_heading + m_twist * ChestTwistShare);
    const float upperLength = arm.lower.offset.Length() * m_scale;
    const float lowerLength = arm.hand.offset.Length() * m_scale;
    const float armLength = upperLength + lowerLength;
    const Vector3 restingJoint =
        m_chest.position + m_chest.rotation * (arm.shoulder.offset + arm.upper.offset) * m_scale;

    // If the hand's controller is switched off, let the arm hang.
    const std::optional<Pose> tracked = TrackedWrist(arm, anchor);
    const Vector3 hanging{0.12f * OutwardSign(side), -0.96f, 0.05f};
    const Vector3 wrist = tracked ? tracked->position : restingJoint + chest * hanging * armLength;
    PoseShoulder(arm, (wrist - restingJoint) / armLength);

    // Bend the elbow so that the arm reaches the wrist's position.
    const Vector3 joint = arm.shoulder.position + arm.shoulder.rotation * arm.upper.offset * m_scale;
    const Vector3 along = chest.Inverse() * (wrist - joint).Normalised();
    const Vector3 elbow = chest * ElbowDirection(side, along);
    const TwoBoneIK solver(joint, wrist, upperLength, lowerLength, elbow);
    const Vector3 back{0, 0, -1};
    const Quaternion upper = BoneRotation(arm.lower.offset, back, solver.upper, solver.hinge);
    Quaternion lower = BoneRotation(arm.hand.offset, back, solver.lower, solver.hinge);
    if (tracked) {
        // Turn the forearm by half of the hand's roll.
        const Vector3 axis = arm.hand.offset.Normalised();
        const float roll = TwistOf(lower.Inverse() * tracked->rotation, axis);
        lower = lower * Quaternion::AngleAxis(roll * 0.5f, axis);
    }
    PoseBone(arm.upper, arm.shoulder, upper);
    PoseBone(arm.lower, arm.upper, lower);
    PoseBone(arm.hand, arm.lower, tracked ? tracked->rotation : lower);
}

/// Returns the pose of the wrist whose hand holds the controller at `anchor`. Returns std::nullopt if there
/// is no controller, or if it's switched off.
std::optional<BodyIK::Pose> BodyIK::TrackedWrist(const Arm& arm,
                                                 const engine::Ref<engine::Transform>& anchor) const {
    const bool isTracked = anchor && anchor->Owner().ActiveInHierarchy();
    if (!isTracked) return std::nullopt;
    const Pose controller = SmoothedPose(*anchor);
    const Quaternion hand = controller.rotation * arm.grip.Inverse();
    return Pose{controller.position - hand * arm.palm * m_scale, hand};
}

/// Moves the shoulder towards a hand that is far away or held up. `reach`: the vector from the resting joint
/// of the upper arm to the wrist, in arm lengths.
void BodyIK::PoseShoulder(Arm& arm, Vector3 reach) const {
    reach.y = std::max(reach.y, 0.0f);
    const float reachShare = 0.6f * engine::Clamp01(reach.Length() - 0.4f);
    const Vector3 restDirection = m_chest.rotation * arm.upper.offset.Normalised();
    const Vector3 newDirection = restDirection + reach * reachShare;
    PoseBone(arm.shoulder, m_chest, Quaternion::FromTo(restDirection, newDirection) * m_chest.rotation);
}

// --- Legs

Vector3 BodyIK::GroundPoint() const {
    // The centre of mass is about a third of the way from the hips to the head.
    return Lerp(m_hips.position, m_head.position, 0.35f).Horizontal();
}

Vector3 BodyIK::FootRestPosition(size_t side) const {
    const Leg& leg = m_legs[side];
    const Vector3 hipsToAnkle = leg.upper.offset + leg.lower.offset + leg.foot.offset;
    // Stand with the feet slightly apart.
    const Vector3 stance{hipsToAnkle.x * 1.15f, 0, hipsToAnkle.z};
    return GroundPoint() + YawRotation(m_heading) * stance * m_scale;
}

Quaternion BodyIK::FootRestRotation(size_t side) const {
    return YawRotation(m_heading + 8 * OutwardSign(side));
}

/// Makes the feet follow the body in steps, one at a time. The foot that is further out of place goes first.
void BodyIK::StepFeet(float seconds) {
    m_secondsSinceStep += seconds;
    MeasureVelocity(seconds);
    const float leftMissing = MoveFoot(0, seconds);
    const float rightMissing = MoveFoot(1, seconds);

    const bool isStepping = m_legs[0].step || m_legs[1].step;
    const bool isCarried = m_carriedSecondsLeft > 0 || m_carriedShare > 0;
    if (isStepping || isCarried) return;

    const bool isLeftNext = leftMissing > rightMissing;
    const float missing = isLeftNext ? leftMissing : rightMissing;
    const float tolerated = m_secondsSinceStep < FollowUpSeconds ? FollowUpDistance : StepDistance;
    if (missing < tolerated) return;

    Leg& next = m_legs[isLeftNext ? 0 : 1];
    next.step = 0;
    next.from = next.position;
    next.facedFrom = next.rotation;
}

void BodyIK::MeasureVelocity(float seconds) {
    const Vector3 groundPoint = PointToWorld(GroundPoint());
    const Vector3 movement = groundPoint - m_lastGroundPoint;
    m_lastGroundPoint = groundPoint;

    const bool wasTeleported = movement.SquaredLength() > TeleportDistance * TeleportDistance;
    if (wasTeleported || seconds <= 0)
        m_velocity = {};
    else
        m_velocity = Lerp(m_velocity, movement / seconds, VelocitySmoothing * seconds);
}

/// Continues the foot's current step, if there is one, or puts the foot under a body that has been moved
/// somewhere else. Returns how far the foot is out of place: in metres, to which a wrong direction is added
/// (see `DegreesPerMetre`).
float BodyIK::MoveFoot(size_t side, float seconds) {
    Leg& leg = m_legs[side];
    const Pose home{PointToWorld(FootRestPosition(side)), m_rootRotation * FootRestRotation(side)};
    const float distance = Distance(leg.position, home.position);
    const float angle = Angle(leg.rotation * Vector3::Forward(), home.rotation * Vector3::Forward());

    const bool wasTeleported = !leg.step && distance > TeleportDistance;
    if (wasTeleported) {
        leg.position = home.position;
        leg.rotation = home.rotation;
        return 0;
    }
    if (leg.step) ContinueStep(leg, home, seconds);
    return distance + angle / DegreesPerMetre;
}

/// `home`: where the foot would stand under the body now, in world space.
void BodyIK::ContinueStep(Leg& leg, const Pose& home, float seconds) {
    *leg.step += seconds / StepSeconds;
    const float done = engine::EaseInOut(std::min(*leg.step, 1.0f));
    // If the body is moving, aim ahead of it: at the place that it reaches in the middle of the other foot's
    // next step.
    const Vector3 target = home.position + m_velocity * (StepSeconds * 0.5f);
    leg.position = Lerp(leg.from, target, done);
    leg.rotation = Slerp(leg.facedFrom, home.rotation, done);
    if (*leg.step >= 1) {
        leg.step.reset();
        m_secondsSinceStep = 0;
    }
}

/// Returns the ankle's pose above the foot's place on the ground. A step lifts the ankle in an arc.
BodyIK::Pose BodyIK::SteppingAnkle(const Leg& leg) const {
    Vector3 position = PointToRoot(leg.position).Horizontal();
    position.y = m_ankleHeight * m_scale;
    if (leg.step) position.y += StepHeight * std::sin(std::min(*leg.step, 1.0f) * 3.1415927f);
    return {.position = position, .rotation = m_rootRotation.Inverse() * leg.rotation};
}

/// Blends the ankle's pose with the animator's pose, which the legs keep while the avatar is carried. Also
/// moves the foot's place on the ground there, so that the foot starts from it after the ride.
void BodyIK::FollowAnimator(Leg& leg, Pose& ankle) const {
    const Quaternion heading = YawRotation(m_heading);
    const Vector3 animatedPosition = GroundPoint() + heading * leg.animatedAnkle.position;
    ankle.position = Lerp(ankle.position, animatedPosition, m_carriedShare);
    ankle.rotation = Slerp(ankle.rotation, heading * leg.animatedAnkle.rotation, m_carriedShare);

    leg.position = PointToWorld(ankle.position.Horizontal());
    leg.rotation = m_rootRotation * YawRotation(HeadingOf(ankle.rotation * Vector3::Forward()));
    leg.step.reset();
}

void BodyIK::BendLeg(size_t side) {
    Leg& leg = m_legs[side];
    Pose ankle = SteppingAnkle(leg);
    if (m_carriedShare > 0) FollowAnimator(leg, ankle);

    // Bend the knee, which points forward and slightly outward, so that the leg reaches the ankle.
    const Vector3 joint = m_hips.position + m_hips.rotation * leg.upper.offset * m_scale;
    const float upperLength = leg.lower.offset.Length() * m_scale;
    const float lowerLength = leg.foot.offset.Length() * m_scale;
    const Vector3 knee = YawRotation(m_heading) * Vector3{0.2f * OutwardSign(side), 0, 1};
    const TwoBoneIK solver(joint, ankle.position, upperLength, lowerLength, knee);
    const Vector3 forward = Vector3::Forward();
    PoseBone(leg.upper, m_hips, BoneRotation(leg.lower.offset, forward, solver.upper, solver.hinge));
    PoseBone(leg.lower, leg.upper, BoneRotation(leg.foot.offset, forward, solver.lower, solver.hinge));

    // If the leg is too short to reach a foot that has stayed behind, lift the heel.
    const Vector3 reached = joint + solver.upper + solver.lower;
    const float heelRise = (reached - ankle.position).y / (leg.toes * m_scale);
    const float tilt = std::asin(std::clamp(heelRise, 0.0f, 0.9f)) * engine::RadiansToDegrees;
    PoseBone(leg.foot, leg.lower, ankle.rotation * Quaternion::Euler({tilt, 0, 0}));
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
