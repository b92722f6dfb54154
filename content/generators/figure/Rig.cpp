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
    const Vector3 rest = m_skeleton.JointPosition(next) - m_skeleton.bones[index].position;
    const Quaternion now = WorldRotation(index);
    SetWorldRotation(bone, Quaternion::FromTo(now * rest, direction) * now);
}

/// Bends a limb of two bones so that the joint `end` reaches `position`. `joint` is the direction in which
/// the elbow or knee points.
void Rig::BendLimb(float side, const char* upper, const char* lower, const char* end, Vector3 position,
                   Vector3 joint) {
    const std::string prefix = side < 0 ? "left_" : "right_", first = prefix + upper, second = prefix + lower,
                      last = prefix + end;
    const float one = Distance(m_skeleton.JointPosition(first), m_skeleton.JointPosition(second));
    const float two = Distance(m_skeleton.JointPosition(second), m_skeleton.JointPosition(last));
    const Vector3 from = JointPosition(first), way = position - from;
    const float length = std::clamp(way.Length(), std::fabs(one - two) + 0.01f, (one + two) * 0.9995f);
    const Vector3 along = way.Normalised(), forward = ProjectOnPlane(joint, along).Normalised();
    const float onAxis = (one * one - two * two + length * length) / (2 * length);
    const float aside = std::sqrt(std::max(one * one - onAxis * onAxis, 0.0f));
    Aim(first, second, along * onAxis + forward * aside);
    Aim(second, last, from + along * length - JointPosition(second));
}

void Rig::RotateHand(float side, Vector3 fingers, Vector3 back, float share) {
    const std::string hand = side < 0 ? "left_hand" : "right_hand";
    const auto there = [&](Vector3 v) { return Vector3{v.x * side, v.y, v.z}; };
    const auto resting = [&](Vector3 axis) {
        return there(FromHand(m_measures, axis) - FromHand(m_measures, {}));
    };
    const Quaternion rest = Quaternion::LookRotation(resting({1, 0, 0}), resting({0, 1, 0})),
                     turned = Quaternion::LookRotation(there(fingers), there(back)) * rest.Inverse();
    SetWorldRotation(hand, engine::Slerp(WorldRotation(m_skeleton.Find(hand)), turned, share));
}

void Rig::CurlFingers(float side, float degrees) {
    const std::string prefix = side < 0 ? "left_" : "right_";
    const auto turn = [&](const std::string& bone, Vector3 inHand, float by) {
        const Vector3 axis = FromHand(m_measures, inHand) - FromHand(m_measures, {});
        // For the left hand, mirror the axis and reverse the rotation.
        const Vector3 on{axis.x * side, axis.y, axis.z};
        Quaternion& turned = m_pose.turns[m_skeleton.Find(prefix + bone)];
        turned = Quaternion::AngleAxis(-by * side, on) * turned;
    };
    // From the index finger to the little finger, each finger bends more than the one before it. The thumb
    // moves towards the index finger and bends only a little.
    float share = 0.75f;
    for (const Finger& finger : Fingers(m_measures)) {
        const bool thumb = std::string_view(finger.name) == "thumb";
        if (thumb) turn("thumb_1", {0, 1, 0}, std::clamp(-1.4f * degrees, -38.0f, 38.0f));
        for (int joint = 1; joint <= 3; ++joint)
            turn(finger.name + ("_" + std::to_string(joint)), {0, 0, 1}, degrees * (thumb ? 0.35f : share));
        if (!thumb) share += 0.17f;
    }
}

}  // namespace content
