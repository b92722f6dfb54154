#include "content/generators/figure/Rig.h"

#include <algorithm>
#include <cmath>

namespace content {

Rig::Rig(const BodyMeasures& measures, const Skeleton& skeleton)
    : m_measures(measures), m_skeleton(skeleton) {
    Reset();
}

/// Returns to the pose at rest, in which no bone is rotated.
void Rig::Reset() {
    m_pose.turns.assign(m_skeleton.bones.size(), {});
    m_pose.hips = m_skeleton.bones[0].position;
}

/// Returns the rotation of a bone in the figure's space: its own rotation and those of all its parents.
Quaternion Rig::WorldRotation(int bone) const {
    Quaternion rotation;
    for (; bone >= 0; bone = m_skeleton.bones[bone].parent) rotation = m_pose.turns[bone] * rotation;
    return rotation;
}

/// Returns the position of a bone's joint in the current pose.
Vector3 Rig::JointPosition(int bone) const {
    const int parent = m_skeleton.bones[bone].parent;
    if (parent < 0) return m_pose.hips;
    return JointPosition(parent) +
           WorldRotation(parent) * (m_skeleton.bones[bone].position - m_skeleton.bones[parent].position);
}

Vector3 Rig::JointPosition(std::string_view bone) const { return JointPosition(m_skeleton.Find(bone)); }

void Rig::Turn(std::string_view bone, Vector3 degrees) {
    Quaternion& rotation = m_pose.turns[m_skeleton.Find(bone)];
    rotation = (Quaternion::Euler(degrees) * rotation).Normalised();
}

/// Sets the rotation of a bone in the figure's space, whatever the rotation of its parents.
void Rig::SetWorldRotation(std::string_view bone, const Quaternion& rotation) {
    const int index = m_skeleton.Find(bone);
    m_pose.turns[index] = (WorldRotation(m_skeleton.bones[index].parent).Inverse() * rotation).Normalised();
}

/// Rotates a bone so that the joint `next` lies in the given direction from it, in the figure's space.
void Rig::Aim(std::string_view bone, std::string_view next, Vector3 direction) {
    const int index = m_skeleton.Find(bone);
    const Vector3 restingDirection = m_skeleton.JointPosition(next) - m_skeleton.bones[index].position;
    const Quaternion current = WorldRotation(index);
    SetWorldRotation(bone, Quaternion::FromTo(current * restingDirection, direction) * current);
}

/// Bends an arm or a leg so that its wrist or ankle, the joint `end`, reaches `position`. The elbow or knee
/// points in `middleDirection`. `side`: 1 for the right limb, -1 for the left. The bones' names are without
/// "left_" or "right_".
void Rig::BendLimb(float side, const char* upper, const char* lower, const char* end, Vector3 position,
                   Vector3 middleDirection) {
    const std::string prefix = side < 0 ? "left_" : "right_";
    const std::string upperBone = prefix + upper;
    const std::string lowerBone = prefix + lower;
    const std::string endBone = prefix + end;
    const float upperLength =
        Distance(m_skeleton.JointPosition(upperBone), m_skeleton.JointPosition(lowerBone));
    const float lowerLength =
        Distance(m_skeleton.JointPosition(lowerBone), m_skeleton.JointPosition(endBone));

    // The limb may not reach `position`, or not bend enough to end there. Then let it end as close as
    // possible.
    const Vector3 start = JointPosition(upperBone);
    const Vector3 toPosition = position - start;
    const float shortest = std::fabs(upperLength - lowerLength) + 0.01f;
    const float longest = (upperLength + lowerLength) * 0.9995f;
    const float length = std::clamp(toPosition.Length(), shortest, longest);

    // The two bones form a triangle with the line from `start` to the end of the limb. Its third corner, the
    // elbow or knee, is `onLine` metres along this line, and `aside` metres away from it.
    const Vector3 along = toPosition.Normalised();
    const Vector3 sideways = ProjectOnPlane(middleDirection, along).Normalised();
    const float onLine =
        (upperLength * upperLength - lowerLength * lowerLength + length * length) / (2 * length);
    const float aside = std::sqrt(std::max(upperLength * upperLength - onLine * onLine, 0.0f));
    Aim(upperBone, lowerBone, along * onLine + sideways * aside);
    Aim(lowerBone, endBone, start + along * length - JointPosition(lowerBone));
}

/// Rotates a hand so that its fingers point in the direction `fingers` and its back in the direction `back`.
/// Both are given for the right hand, and mirrored for the left one. `share`: how far the hand rotates, from
/// 0 (not at all) to 1 (completely).
void Rig::RotateHand(float side, Vector3 fingers, Vector3 back, float share) {
    const std::string hand = side < 0 ? "left_hand" : "right_hand";
    const auto mirrorForLeft = [&](Vector3 v) { return Vector3{v.x * side, v.y, v.z}; };

    // Find out where fingers and back of the hand point at rest, when the bone isn't rotated.
    const Vector3 wrist = FromHand(m_measures, {});
    const Vector3 restingFingers = mirrorForLeft(FromHand(m_measures, {1, 0, 0}) - wrist);
    const Vector3 restingBack = mirrorForLeft(FromHand(m_measures, {0, 1, 0}) - wrist);
    const Quaternion atRest = Quaternion::LookRotation(restingFingers, restingBack);

    const Quaternion target =
        Quaternion::LookRotation(mirrorForLeft(fingers), mirrorForLeft(back)) * atRest.Inverse();
    SetWorldRotation(hand, engine::Slerp(WorldRotation(m_skeleton.Find(hand)), target, share));
}

/// Rotates a bone of a finger around an axis that is given in the space of the right hand. Around the axis to
/// the thumb, positive `degrees` bend the finger towards the palm. `bone` is without "left_" or "right_".
void Rig::TurnFingerBone(float side, const std::string& bone, Vector3 axisInHand, float degrees) {
    const Vector3 wrist = FromHand(m_measures, {});
    const Vector3 rightAxis = FromHand(m_measures, axisInHand) - wrist;
    // For the left hand, mirror the axis and reverse the rotation.
    const Vector3 axis{rightAxis.x * side, rightAxis.y, rightAxis.z};
    Quaternion& rotation = m_pose.turns[m_skeleton.Find((side < 0 ? "left_" : "right_") + bone)];
    rotation = Quaternion::AngleAxis(-degrees * side, axis) * rotation;
}

/// Bends all fingers of a hand by about `degrees` at each joint.
void Rig::CurlFingers(float side, float degrees) {
    constexpr Vector3 ToThumb{0, 0, 1}, ToBackOfHand{0, 1, 0};
    // From the index finger to the little finger, each finger bends more than the one before it. The thumb
    // moves towards the index finger and bends only a little.
    float bendShare = 0.75f;
    for (const Finger& finger : Fingers(m_measures)) {
        const bool isThumb = std::string_view(finger.name) == "thumb";
        if (isThumb)
            TurnFingerBone(side, "thumb_1", ToBackOfHand, std::clamp(-1.4f * degrees, -38.0f, 38.0f));

        const float bend = degrees * (isThumb ? 0.35f : bendShare);
        for (int joint = 1; joint <= 3; ++joint)
            TurnFingerBone(side, finger.name + ("_" + std::to_string(joint)), ToThumb, bend);

        if (!isThumb) bendShare += 0.17f;
    }
}

}  // namespace content
