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

/// Returns the sign of the x axis on one side of the body: 0 is the left side, 1 the right side.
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
/// close to `end` as possible. `upperLength`, `lowerLength`: lengths of the bones. The joint between them,
/// such as the elbow, points in the direction `bendDirection`.
struct TwoBoneIK {
    Vector3 upper, lower;  // vectors from joint to joint
    Vector3 hinge;         // axis about which the joint between the bones bends

    TwoBoneIK(Vector3 start, Vector3 end, float upperLength, float lowerLength, Vector3 bendDirection) {
        const Vector3 reach = end - start;
        const Vector3 along = reach.Normalised();
        const Vector3 aside = engine::ProjectOnPlane(bendDirection, along).Normalised();

        // The bones can neither fold up nor stretch completely.
        const float shortest = std::abs(upperLength - lowerLength) + 0.02f;
        const float longest = (upperLength + lowerLength) * 0.9995f;
        const float length = std::clamp(reach.Length(), shortest, longest);

        // The law of cosines tells how far along the limb its middle joint is, and how far beside it.
        const float upperSquared = upperLength * upperLength, lowerSquared = lowerLength * lowerLength;
        const float jointAlong = (upperSquared - lowerSquared + length * length) / (2 * length);
        const float jointAside = std::sqrt(std::max(upperSquared - jointAlong * jointAlong, 0.0f));
        upper = along * jointAlong + aside * jointAside;
        lower = along * length - upper;
        hinge = Cross(along, aside);
    }
};

/// Returns the rotation that makes one of a limb's two bones point in `direction`, while the elbow or knee
/// bends about the axis `hinge`. `rest`, `restBendDirection`: directions of the bone and of the elbow or knee
/// while no bone is rotated.
Quaternion BoneRotation(Vector3 rest, Vector3 restBendDirection, Vector3 direction, Vector3 hinge) {
    const Vector3 restHinge = Cross(rest, restBendDirection);
    const Quaternion resting = Quaternion::LookRotation(rest, restHinge);
    const Quaternion posed = Quaternion::LookRotation(direction, hinge);
    return posed * resting.Inverse();
}

/// Returns the direction in which the right elbow points, given the direction from the shoulder to the hand.
/// Both are relative to the chest. The elbow points back if the arm hangs, down if the arm is stretched
/// forward, and to the side if the arm is raised.
Vector3 RightElbowDirection(Vector3 toHand) {
    const Vector3 down{0, -1, 0}, ifHanging{0.4f, 0, -1};
    const Vector3 turnedWithArm = Quaternion::FromTo(down, toHand) * ifHanging;
    const Vector3 ifLowered = turnedWithArm + Vector3{0, -0.5f, 0};
    const Vector3 ifRaised{0.8f, 0, 0.5f};
    // Blend between 14 and 61 degrees above the horizontal. `toHand.y` is the sine of this angle.
    const float raisedShare = engine::EaseInOut(engine::Clamp01(toHand.y * 1.6f - 0.4f));
    return Lerp(ifLowered, ifRaised, raisedShare);
}

/// Does the same as RightElbowDirection() for the arm on either side.
Vector3 ElbowDirection(size_t side, Vector3 toHand) {
    // Mirror both directions of a left arm.
    const float outward = OutwardSign(side);
    toHand.x *= outward;
    Vector3 elbow = RightElbowDirection(toHand);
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
    m_motion = motion;  // only for Motion()
    m_carriedSecondsLeft = CarriedSeconds;

    // Feet and hips are stored in world space, so they have to be moved along.
    const auto carry = [&](Vector3& position) {
        position = motion.pivot + motion.turn * (position - motion.pivot) + motion.way;
    };
    for (Leg& leg : m_legs) {
        carry(leg.position);
        carry(leg.stepStart);
        leg.rotation = motion.turn * leg.rotation;
        leg.stepStartRotation = motion.turn * leg.stepStartRotation;
    }
    m_hipFacing = motion.turn * m_hipFacing;
}

void BodyIK::OnAfterFrame() {
    if (!FindBody()) return;
    const float seconds = engine::FrameTime();
    FollowRoot(seconds);
    UpdateAnimatorShare(seconds);
    ReadAnimatorPose();

    Pose eyes = SmoothedPose(*m_avatar->HeadAnchor);
    ScaleToEyeHeight(eyes.position.y, seconds);
    // A carried avatar's legs have the animator's pose. Move the head up and down with the hips of that pose.
    eyes.position.y += m_hipRise * m_animatorShare;

    TurnHips(eyes.rotation, seconds);
    BendSpine(eyes);
    BendArm(Left, m_avatar->LeftHandAnchor);
    BendArm(Right, m_avatar->RightHandAnchor);
    StepFeet(seconds);
    for (const size_t side : {Left, Right}) BendLeg(side);
}

// --- Finding the bones and reading their pose

/// Finds the avatar and the bones, unless they are known. Returns whether the body can be posed.
bool BodyIK::FindBody() {
    if (!m_avatar) m_avatar = GetComponent<NetworkAvatar>();
    if (!root || !m_avatar || !m_avatar->HeadAnchor) return false;
    if (m_searchedRoot != root) FindBones();
    // The hips are null if FindBones() has missed any bone.
    return static_cast<bool>(m_hips.transform);
}

/// Finds all bones below `root`, and measures the body. Sets the hips to null if any bone is missing.
void BodyIK::FindBones() {
    m_searchedRoot = root;
    m_hipFacing = {};  // makes IsFirstPose() return true
    m_hasAllBones = true;

    FindTrunk();
    for (const size_t side : {Left, Right}) {
        const std::string prefix = side == Left ? "left_" : "right_";
        FindArm(m_arms[side], prefix);
        FindLeg(m_legs[side], prefix);
    }
    m_modelEyeHeight =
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
    if (!m_hasAllBones) return;  // FindBone() has missed one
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

    // Positions of the fingers' first joints, relative to the wrist. The palm's middle is just before them.
    const Vector3 fingers = FindBone(prefix + "middle_1").offset;
    const Vector3 thumb = FindBone(prefix + "thumb_1").offset;
    arm.palm = fingers * 0.8f;
    arm.grip = Quaternion::LookRotation(fingers, thumb);
}

/// Finds the bones of a leg. Also measures the heights of ankles and hips, which are the same on both sides.
void BodyIK::FindLeg(Leg& leg, const std::string& prefix) {
    leg.upper = FindBone(prefix + "upper_leg");
    leg.lower = FindBone(prefix + "lower_leg");
    leg.foot = FindBone(prefix + "foot");

    // Offset from the ankle. The toes are below it, so `toes.y` is negative.
    const Vector3 toes = FindBone(prefix + "toes").offset;
    leg.toeDistance = toes.z;
    m_ankleHeight = ToeJointHeight - toes.y;
    m_hipHeight = m_ankleHeight - (leg.upper.offset + leg.lower.offset + leg.foot.offset).y;
}

/// Returns the bone of this name below `root`. If there is none, logs a warning and clears `m_hasAllBones`.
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
    m_hipFacing = {};  // makes IsFirstPose() return true
    Arm &left = m_arms[Left], &right = m_arms[Right];
    for (const Bone* bone : {&m_neck, &left.shoulder, &left.hand, &right.shoulder, &right.hand}) {
        if (bone->transform) bone->transform->SetLocalRotation({});
    }
}

/// Reads the position and rotation of `root`. Other players' turns arrive only twice a second, so their
/// bodies follow smoothly: `m_turnLag` is the angle by which a body still lags behind.
void BodyIK::FollowRoot(float seconds) {
    const Quaternion formerRotation = m_rootRotation;
    m_rootPosition = root->Position();
    m_rootRotation = root->Rotation();

    const float turned = TwistOf(m_rootRotation * formerRotation.Inverse(), Vector3::Up());
    const bool turnsAtOnce = IsFirstPose() || m_avatar->IsSelf;
    m_turnLag = turnsAtOnce ? 0 : EaseTurn(m_turnLag - turned, seconds);
}

/// Blends the legs' pose to the animator's pose while something carries the avatar, and back afterwards.
void BodyIK::UpdateAnimatorShare(float seconds) {
    m_carriedSecondsLeft -= seconds;
    const bool usesAnimator = m_carriedSecondsLeft > 0 && m_avatar->modelAnim;
    const float sharePerSecond = usesAnimator ? CarriedBlendPerSecond : -CarriedBlendPerSecond;
    m_animatorShare = engine::Clamp01(m_animatorShare + sharePerSecond * seconds);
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

    degreesLeft = SignedDegrees(degreesLeft);  // turn the shorter way round
    const float angle = std::abs(degreesLeft);
    const float step = std::min(angle * SpeedPerDegree, LargestSpeed) * seconds;
    const bool isDone = angle < Negligible || step >= angle;
    return isDone ? 0 : degreesLeft - std::copysign(step, degreesLeft);
}

BodyIK::Pose BodyIK::PoseOf(const engine::Transform& anchor) const {
    return {PointToRoot(anchor.Position()), m_rootRotation.Inverse() * anchor.Rotation()};
}

/// Returns the pose of `anchor`, which is the tracked head or a hand. The pose is turned by `m_turnLag`
/// degrees about the vertical axis, so that other players' bodies turn smoothly.
BodyIK::Pose BodyIK::SmoothedPose(const engine::Transform& anchor) const {
    const Pose pose = PoseOf(anchor);
    const Quaternion lag = YawRotation(m_turnLag);
    return {lag * pose.position, lag * pose.rotation};
}

/// Scales the body to the user's eye height. The body grows slowly, so that a head lifted for a moment has
/// little effect. It shrinks much more slowly: this corrects a wrong size, but hardly affects a crouching
/// user.
void BodyIK::ScaleToEyeHeight(float trackedHeight, float seconds) {
    constexpr float Tallest = 2, ShrinkPerSecond = 0.005f;  // metres
    const float difference = std::min(trackedHeight, Tallest) - m_userEyeHeight;
    m_userEyeHeight += std::clamp(difference, -ShrinkPerSecond * seconds, GrowthPerSecond * seconds);
    // A body isn't scaled below its normal size: it bends if the user's eyes are lower.
    m_userEyeHeight = std::max(m_userEyeHeight, StandingEyes);

    const float unscaledEyeHeight = m_modelEyeHeight - KneeBendDrop;
    m_scale = m_userEyeHeight / unscaledEyeHeight;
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
    m_hipHeading = isFirstPose ? headHeading : HeadingOf(m_rootRotation.Inverse() * m_hipFacing);

    // Reduce the angle between head and hips, and turn the hips to match.
    const float followRate = m_animatorShare > 0 ? 8.0f : 0.7f;  // per second
    m_neckTwist = SignedDegrees(headHeading - m_hipHeading) * std::exp(-seconds * followRate);
    m_neckTwist = std::clamp(m_neckTwist, -LargestNeckTwist, LargestNeckTwist);
    m_hipHeading = headHeading - m_neckTwist;
    m_hipFacing = m_rootRotation * (YawRotation(m_hipHeading) * Vector3::Forward());

    if (!isFirstPose) return;
    // Start with the feet far away, so that StepFeet() puts them under the body at once, without a step.
    for (Leg& leg : m_legs) leg.position = {0, -1e6f, 0};
}

/// Chooses how far the upper body leans. `headJoint`: position of the joint between neck and head.
BodyIK::Lean BodyIK::ChooseLean(const Quaternion& headRotation, Vector3 headJoint) const {
    const float spineLength = (m_modelEyeHeight - m_eyeOffset.y - m_hipHeight) * m_scale;

    // Lean forward if the user crouches (45 degrees for each metre) or looks down (a quarter of the angle
    // beyond 25 degrees).
    const float standingHeight = m_hipHeight * m_scale + spineLength;
    const float crouch = std::max(standingHeight - headJoint.y, 0.0f);  // metres
    const Vector3 lineOfSight = headRotation * Vector3::Forward();
    const float lookDown = std::asin(std::clamp(-lineOfSight.y, 0.0f, 1.0f)) * engine::RadiansToDegrees;
    Lean lean{.forward = 45 * crouch + 0.25f * std::max(lookDown - 25, 0.0f), .right = 0};

    // Lean towards the head if it isn't above the feet. In the first frame, the feet have no position yet:
    // TurnHips() has put them far below the ground.
    const Vector3 feet = (PointToRoot(m_legs[Left].position) + PointToRoot(m_legs[Right].position)) / 2;
    const bool hasFeet = feet.y > -1;
    if (hasFeet) {
        // Largest leans in degrees; backwards is negative. A carried avatar doesn't lean towards its head.
        constexpr float Backwards = -8, Forwards = 14, Sideways = 10;
        const float degreesPerMetre = 60 * (1 - m_animatorShare);
        const Vector3 feetToHead = YawRotation(-m_hipHeading) * (headJoint - feet).Horizontal();
        const Vector3 degrees = feetToHead * degreesPerMetre;
        lean.forward += std::clamp(degrees.z, Backwards, Forwards);
        lean.right = std::clamp(degrees.x, -Sideways, Sideways);
    }

    // If the head is very low, lean far enough to keep the hips above the ground.
    const float lowestHips = 0.2f * m_scale;
    const float uprightShare = std::clamp((headJoint.y - lowestHips) / spineLength, 0.0f, 1.0f);
    lean.forward = std::max(lean.forward, std::acos(uprightShare) * engine::RadiansToDegrees);
    return lean;
}

/// Poses the bones from the hips to the head. First chooses their rotations, then places the hips so that the
/// head is where the user's head is.
void BodyIK::BendSpine(const Pose& eyes) {
    const Vector3 headJoint = eyes.position - eyes.rotation * m_eyeOffset * m_scale;
    const Lean lean = ChooseLean(eyes.rotation, headJoint);
    // Each bone takes a share of the lean, and a share of the angle between hips and head.
    const auto rotationFor = [&](float leanShare, float twistShare) {
        return Quaternion::Euler(
            {lean.forward * leanShare, m_hipHeading + m_neckTwist * twistShare, -lean.right * leanShare});
    };
    m_hips.rotation = rotationFor(0.45f, 0);
    const Quaternion spine = rotationFor(0.8f, 0.2f);
    const Quaternion chest = rotationFor(1, ChestTwistShare);
    const Quaternion neck = Slerp(chest, eyes.rotation, 0.5f);

    const Vector3 hipsToHead = m_hips.rotation * m_spine.offset + spine * m_chest.offset +
                               chest * m_neck.offset + neck * m_head.offset;
    m_hips.position = headJoint - hipsToHead * m_scale;
    // Leave the feet on the ground, even if the user's head is higher than that of a standing body.
    m_hips.position.y = std::min(m_hips.position.y, m_hipHeight * m_scale);
    m_hips.transform->SetLocalPosition(m_hips.position / m_scale);
    m_hips.transform->SetLocalRotation(m_hips.rotation);

    PoseBone(m_spine, m_hips, spine);
    PoseBone(m_chest, m_spine, chest);
    PoseBone(m_neck, m_chest, neck);
    PoseBone(m_head, m_neck, eyes.rotation);
}

// --- Arms

/// Makes an arm reach for its controller at `anchor`.
void BodyIK::BendArm(size_t side, const engine::Ref<engine::Transform>& anchor) {
    Arm& arm = m_arms[side];
    const float armLength = LengthTo(arm.lower) + LengthTo(arm.hand);
    // Where the upper arm begins while the shoulder is at rest.
    const Vector3 restingArmStart =
        m_chest.position + m_chest.rotation * (arm.shoulder.offset + arm.upper.offset) * m_scale;

    // If the hand's controller is switched off, let the arm hang.
    const std::optional<Pose> tracked = TrackedWrist(arm, anchor);
    const Vector3 hanging{0.12f * OutwardSign(side), -0.96f, 0.05f};
    const Vector3 wrist =
        tracked ? tracked->position : restingArmStart + UprightChest() * hanging * armLength;

    const Vector3 reach = (wrist - restingArmStart) / armLength;
    PoseShoulder(arm, reach);
    BendElbow(side, wrist, tracked ? &tracked->rotation : nullptr);
}

/// Returns the pose of the wrist whose hand holds the controller at `anchor`. Returns std::nullopt if there
/// is no controller, or if it's switched off.
std::optional<BodyIK::Pose> BodyIK::TrackedWrist(const Arm& arm,
                                                 const engine::Ref<engine::Transform>& anchor) const {
    const bool isTracked = anchor && anchor->Owner().ActiveInHierarchy();
    if (!isTracked) return std::nullopt;
    // The hand holds the controller in the rotation `grip`, with the middle of its palm at the controller.
    const Pose controller = SmoothedPose(*anchor);
    const Quaternion hand = controller.rotation * arm.grip.Inverse();
    return Pose{controller.position - hand * arm.palm * m_scale, hand};
}

/// Returns the rotation of the chest without its lean.
Quaternion BodyIK::UprightChest() const { return YawRotation(m_hipHeading + m_neckTwist * ChestTwistShare); }

/// Moves the shoulder towards a hand that is far away or held up. `reach`: the vector from the start of the
/// resting upper arm to the wrist, in arm lengths.
void BodyIK::PoseShoulder(Arm& arm, Vector3 reach) const {
    // A hand below the shoulder doesn't pull it down, and one within 0.4 arm lengths doesn't move it.
    reach.y = std::max(reach.y, 0.0f);
    const float reachShare = 0.6f * engine::Clamp01(reach.Length() - 0.4f);
    const Vector3 restDirection = m_chest.rotation * arm.upper.offset.Normalised();
    const Vector3 newDirection = restDirection + reach * reachShare;
    PoseBone(arm.shoulder, m_chest, Quaternion::FromTo(restDirection, newDirection) * m_chest.rotation);
}

/// Bends the elbow so that the arm reaches `wrist`. `hand`: tracked rotation of the hand, or null if there is
/// none. The hand then points along the forearm.
void BodyIK::BendElbow(size_t side, Vector3 wrist, const Quaternion* hand) {
    Arm& arm = m_arms[side];
    const Quaternion uprightChest = UprightChest();
    const Vector3 armStart = arm.shoulder.position + arm.shoulder.rotation * arm.upper.offset * m_scale;
    const Vector3 toHand = uprightChest.Inverse() * (wrist - armStart).Normalised();
    const Vector3 elbowDirection = uprightChest * ElbowDirection(side, toHand);
    const TwoBoneIK solver(armStart, wrist, LengthTo(arm.lower), LengthTo(arm.hand), elbowDirection);

    const Vector3 restingElbow{0, 0, -1};  // points back while no bone is rotated
    const Quaternion upper = BoneRotation(arm.lower.offset, restingElbow, solver.upper, solver.hinge);
    Quaternion lower = BoneRotation(arm.hand.offset, restingElbow, solver.lower, solver.hinge);
    if (hand) {
        // Turn the forearm by half of the hand's roll.
        const Vector3 axis = arm.hand.offset.Normalised();
        const float roll = TwistOf(lower.Inverse() * *hand, axis);
        lower = lower * Quaternion::AngleAxis(roll * 0.5f, axis);
    }
    PoseBone(arm.upper, arm.shoulder, upper);
    PoseBone(arm.lower, arm.upper, lower);
    PoseBone(arm.hand, arm.lower, hand ? *hand : lower);
}

// --- Legs

/// Returns the point on the ground below the body's centre of mass.
Vector3 BodyIK::GroundPoint() const {
    // The centre of mass is about a third of the way from the hips to the head.
    return Lerp(m_hips.position, m_head.position, 0.35f).Horizontal();
}

/// Returns where a foot stands under the body.
Vector3 BodyIK::FootRestPosition(size_t side) const {
    const Leg& leg = m_legs[side];
    const Vector3 hipsToAnkle = leg.upper.offset + leg.lower.offset + leg.foot.offset;
    // Stand with the feet slightly apart.
    const Vector3 stance{hipsToAnkle.x * 1.15f, 0, hipsToAnkle.z};
    return GroundPoint() + YawRotation(m_hipHeading) * stance * m_scale;
}

/// Returns the direction of a standing foot: 8 degrees outward from that of the hips.
Quaternion BodyIK::FootRestRotation(size_t side) const {
    return YawRotation(m_hipHeading + 8 * OutwardSign(side));
}

/// Makes the feet follow the body in steps, one at a time. The foot that is further out of place goes first.
void BodyIK::StepFeet(float seconds) {
    m_secondsSinceStep += seconds;
    MeasureVelocity(seconds);
    const float leftDistance = MoveFoot(Left, seconds);
    const float rightDistance = MoveFoot(Right, seconds);

    // The legs of a carried avatar are posed by the animator.
    const bool isStepping = m_legs[Left].stepProgress || m_legs[Right].stepProgress;
    const bool isCarried = m_carriedSecondsLeft > 0 || m_animatorShare > 0;
    if (isStepping || isCarried) return;

    const bool isLeftNext = leftDistance > rightDistance;
    const float distance = isLeftNext ? leftDistance : rightDistance;
    const float tolerated = m_secondsSinceStep < FollowUpSeconds ? FollowUpDistance : StepDistance;
    if (distance < tolerated) return;

    // Begin a step.
    Leg& next = m_legs[isLeftNext ? Left : Right];
    next.stepProgress = 0;
    next.stepStart = next.position;
    next.stepStartRotation = next.rotation;
}

/// Updates the body's velocity over the ground. It's zero after the avatar was moved somewhere else.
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
/// somewhere else. Returns how much the foot is out of place: its distance in metres, plus an amount for a
/// wrong direction (see `DegreesPerMetre`).
float BodyIK::MoveFoot(size_t side, float seconds) {
    Leg& leg = m_legs[side];
    const Pose home{PointToWorld(FootRestPosition(side)), m_rootRotation * FootRestRotation(side)};
    const float distance = Distance(leg.position, home.position);
    const float angle = Angle(leg.rotation * Vector3::Forward(), home.rotation * Vector3::Forward());

    const bool wasTeleported = !leg.stepProgress && distance > TeleportDistance;
    if (wasTeleported) {
        leg.position = home.position;
        leg.rotation = home.rotation;
        return 0;
    }
    if (leg.stepProgress) ContinueStep(leg, home, seconds);
    return distance + angle / DegreesPerMetre;
}

/// Moves a foot further on its step. `home`: where the foot would stand under the body now, in world space.
void BodyIK::ContinueStep(Leg& leg, const Pose& home, float seconds) {
    *leg.stepProgress += seconds / StepSeconds;
    const float share = engine::EaseInOut(std::min(*leg.stepProgress, 1.0f));
    // This foot will stand still while the other one takes a step. If the body is moving, put the foot where
    // the body will be in the middle of that step.
    const Vector3 target = home.position + m_velocity * (StepSeconds * 0.5f);
    leg.position = Lerp(leg.stepStart, target, share);
    leg.rotation = Slerp(leg.stepStartRotation, home.rotation, share);
    if (*leg.stepProgress >= 1) {
        leg.stepProgress.reset();
        m_secondsSinceStep = 0;
    }
}

/// Returns the ankle's pose above the foot's place on the ground. A step lifts the ankle in an arc.
BodyIK::Pose BodyIK::SteppingAnkle(const Leg& leg) const {
    Vector3 position = PointToRoot(leg.position).Horizontal();
    position.y = m_ankleHeight * m_scale;
    if (leg.stepProgress) position.y += StepHeight * std::sin(std::min(*leg.stepProgress, 1.0f) * 3.1415927f);
    return {.position = position, .rotation = m_rootRotation.Inverse() * leg.rotation};
}

/// Blends the ankle's pose with the animator's while something carries the avatar, such as a vehicle. Also
/// puts the foot on the ground below the ankle, where its next step starts after the ride.
void BodyIK::FollowAnimator(Leg& leg, Pose& ankle) const {
    const Quaternion heading = YawRotation(m_hipHeading);
    const Vector3 animatedPosition = GroundPoint() + heading * leg.animatedAnkle.position;
    ankle.position = Lerp(ankle.position, animatedPosition, m_animatorShare);
    ankle.rotation = Slerp(ankle.rotation, heading * leg.animatedAnkle.rotation, m_animatorShare);

    leg.position = PointToWorld(ankle.position.Horizontal());
    leg.rotation = m_rootRotation * YawRotation(HeadingOf(ankle.rotation * Vector3::Forward()));
    leg.stepProgress.reset();
}

/// Poses a leg so that it reaches from the hips to its foot.
void BodyIK::BendLeg(size_t side) {
    Leg& leg = m_legs[side];
    Pose ankle = SteppingAnkle(leg);
    if (m_animatorShare > 0) FollowAnimator(leg, ankle);

    // Bend the knee, which points forward and slightly outward, so that the leg reaches the ankle.
    const Vector3 legStart = m_hips.position + m_hips.rotation * leg.upper.offset * m_scale;
    const Vector3 kneeDirection = YawRotation(m_hipHeading) * Vector3{0.2f * OutwardSign(side), 0, 1};
    const TwoBoneIK solver(legStart, ankle.position, LengthTo(leg.lower), LengthTo(leg.foot), kneeDirection);
    const Vector3 restingKnee = Vector3::Forward();
    PoseBone(leg.upper, m_hips, BoneRotation(leg.lower.offset, restingKnee, solver.upper, solver.hinge));
    PoseBone(leg.lower, leg.upper, BoneRotation(leg.foot.offset, restingKnee, solver.lower, solver.hinge));

    // If the leg is too short to reach a foot that has stayed behind, lift the heel, by at most 64 degrees.
    const Vector3 reached = legStart + solver.upper + solver.lower;
    const float sineOfTilt = (reached - ankle.position).y / (leg.toeDistance * m_scale);
    const float tilt = std::asin(std::clamp(sineOfTilt, 0.0f, 0.9f)) * engine::RadiansToDegrees;
    PoseBone(leg.foot, leg.lower, ankle.rotation * Quaternion::Euler({tilt, 0, 0}));
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
