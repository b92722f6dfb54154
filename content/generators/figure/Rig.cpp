#include "content/generators/figure/Rig.h"

#include <algorithm>
#include <cmath>

namespace content {

Rig::Rig(const BodyMeasures& measures, const Skeleton& skeleton)
    : m_measures(measures), m_skeleton(skeleton) {
    Reset();
}

void Rig::Reset() {
    m_pose.turns.assign(m_skeleton.bones.size(), {});
    m_pose.hips = m_skeleton.bones[0].position;
}

Quaternion Rig::WorldRotation(int bone) const {
    Quaternion turned;
    for (; bone >= 0; bone = m_skeleton.bones[bone].parent) turned = m_pose.turns[bone] * turned;
    return turned;
}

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

void Rig::SetWorldRotation(std::string_view bone, const Quaternion& turned) {
    const int index = m_skeleton.Find(bone);
    m_pose.turns[index] = (WorldRotation(m_skeleton.bones[index].parent).Inverse() * turned).Normalised();
}

void Rig::Aim(std::string_view bone, std::string_view next, Vector3 direction) {
    const int index = m_skeleton.Find(bone);
    const Vector3 atRest = m_skeleton.JointPosition(next) - m_skeleton.bones[index].position;
    const Quaternion current = WorldRotation(index);
    SetWorldRotation(bone, Quaternion::FromTo(current * atRest, direction) * current);
}

/// Bends a limb of two bones so that the joint `end` reaches `position`. The joint between the two bones, the
/// elbow or knee, points in `middleDirection`.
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

    // If the limb is too short or too long to end at `position`, let it end as close to it as possible.
    const Vector3 start = JointPosition(upperBone);
    const Vector3 way = position - start;
    const float shortest = std::fabs(upperLength - lowerLength) + 0.01f;
    const float longest = (upperLength + lowerLength) * 0.9995f;
    const float length = std::clamp(way.Length(), shortest, longest);

    // The two bones form a triangle with the line from `start` to the end of the limb. Its third corner, the
    // elbow or knee, is `onLine` metres along this line, and `aside` metres away from it.
    const Vector3 along = way.Normalised();
    const Vector3 sideways = ProjectOnPlane(middleDirection, along).Normalised();
    const float onLine =
        (upperLength * upperLength - lowerLength * lowerLength + length * length) / (2 * length);
    const float aside = std::sqrt(std::max(upperLength * upperLength - onLine * onLine, 0.0f));
    Aim(upperBone, lowerBone, along * onLine + sideways * aside);
    Aim(lowerBone, endBone, start + along * length - JointPosition(lowerBone));
}

void Rig::RotateHand(float side, Vector3 fingers, Vector3 back, float share) {
    const std::string hand = side < 0 ? "left_hand" : "right_hand";
    const auto mirrorForLeft = [&](Vector3 v) { return Vector3{v.x * side, v.y, v.z}; };

    // Find out where fingers and back of the hand point at rest, when the bone isn't rotated.
    const Vector3 wrist = FromHand(m_measures, {});
    const Vector3 restingFingers = mirrorForLeft(FromHand(m_measures, {1, 0, 0}) - wrist);
    const Vector3 restingBack = mirrorForLeft(FromHand(m_measures, {0, 1, 0}) - wrist);
    const Quaternion atRest = Quaternion::LookRotation(restingFingers, restingBack);

    const Quaternion turned =
        Quaternion::LookRotation(mirrorForLeft(fingers), mirrorForLeft(back)) * atRest.Inverse();
    SetWorldRotation(hand, engine::Slerp(WorldRotation(m_skeleton.Find(hand)), turned, share));
}

/// Rotates a bone of a finger around an axis that is given in the space of the right hand. `bone` is its name
/// without "left_" or "right_".
void Rig::TurnFingerBone(float side, const std::string& bone, Vector3 axisInHand, float degrees) {
    const Vector3 rightAxis = FromHand(m_measures, axisInHand) - FromHand(m_measures, {});
    // For the left hand, mirror the axis and reverse the rotation.
    const Vector3 axis{rightAxis.x * side, rightAxis.y, rightAxis.z};
    Quaternion& rotation = m_pose.turns[m_skeleton.Find((side < 0 ? "left_" : "right_") + bone)];
    rotation = Quaternion::AngleAxis(-degrees * side, axis) * rotation;
}

void Rig::CurlFingers(float side, float degrees) {
    constexpr Vector3 ToThumb{0, 0, 1}, ToBackOfHand{0, 1, 0};
    // From the index finger to the little finger, each finger bends more than the one before it. The thumb
    // moves towards the index finger and bends only a little.
    float share = 0.75f;
    for (const Finger& finger : Fingers(m_measures)) {
        const bool isThumb = std::string_view(finger.name) == "thumb";
        if (isThumb)
            TurnFingerBone(side, "thumb_1", ToBackOfHand, std::clamp(-1.4f * degrees, -38.0f, 38.0f));

        const float bend = degrees * (isThumb ? 0.35f : share);
        for (int joint = 1; joint <= 3; ++joint)
            TurnFingerBone(side, finger.name + ("_" + std::to_string(joint)), ToThumb, bend);

        if (!isThumb) share += 0.17f;
    }
}

}  // namespace content
