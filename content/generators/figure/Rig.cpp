#include "content/generators/figure/Rig.h"

#include <algorithm>
#include <cmath>

namespace content {

Rig::Rig(const Build& build, const Skeleton& skeleton) : m_build(build), m_skeleton(skeleton) { Reset(); }

void Rig::Reset() {
    m_pose.turns.assign(m_skeleton.bones.size(), {});
    m_pose.hips = m_skeleton.bones[0].place;
}

Quaternion Rig::World(int bone) const {
    Quaternion turned;
    for (; bone >= 0; bone = m_skeleton.bones[bone].parent) turned = m_pose.turns[bone] * turned;
    return turned;
}

Vector3 Rig::Place(int bone) const {
    const int parent = m_skeleton.bones[bone].parent;
    if (parent < 0) return m_pose.hips;
    return Place(parent) + World(parent) * (m_skeleton.bones[bone].place - m_skeleton.bones[parent].place);
}

Vector3 Rig::Place(std::string_view bone) const { return Place(m_skeleton.Find(bone)); }

void Rig::Turn(std::string_view bone, Vector3 degrees) {
    Quaternion& turn = m_pose.turns[m_skeleton.Find(bone)];
    turn = (Quaternion::Euler(degrees) * turn).Normalised();
}

void Rig::Hold(std::string_view bone, const Quaternion& turned) {
    const int index = m_skeleton.Find(bone);
    m_pose.turns[index] = (World(m_skeleton.bones[index].parent).Inverse() * turned).Normalised();
}

void Rig::Aim(std::string_view bone, std::string_view next, Vector3 direction) {
    const int index = m_skeleton.Find(bone);
    const Vector3 rest = m_skeleton.Place(next) - m_skeleton.bones[index].place;
    const Quaternion now = World(index);
    Hold(bone, Quaternion::FromTo(now * rest, direction) * now);
}

void Rig::Reach(float side, Vector3 ankle, Vector3 knee) {
    const std::string prefix = side < 0 ? "left_" : "right_";
    const std::string upper = prefix + "upper_leg", lower = prefix + "lower_leg", foot = prefix + "foot";
    const float thigh = Distance(m_skeleton.Place(upper), m_skeleton.Place(lower));
    const float shin = Distance(m_skeleton.Place(lower), m_skeleton.Place(foot));
    const Vector3 hip = Place(upper), way = ankle - hip;
    const float length = std::clamp(way.Length(), std::fabs(thigh - shin) + 0.01f, (thigh + shin) * 0.9995f);
    const Vector3 along = way.Normalised(), forward = ProjectOnPlane(knee, along).Normalised();
    const float onAxis = (thigh * thigh - shin * shin + length * length) / (2 * length);
    const float aside = std::sqrt(std::max(thigh * thigh - onAxis * onAxis, 0.0f));
    Aim(upper, lower, along * onAxis + forward * aside);
    Aim(lower, foot, hip + along * length - Place(lower));
}

void Rig::Curl(float side, float degrees) {
    const std::string prefix = side < 0 ? "left_" : "right_";
    const Vector3 axis = InHand(m_build, {0, 0, 1}) - InHand(m_build, {});
    for (const Finger& finger : Fingers(m_build)) {
        const bool thumb = std::string_view(finger.name) == "thumb";
        for (int joint = 1; joint <= 3; ++joint) {
            const int bone = m_skeleton.Find(prefix + finger.name + "_" + std::to_string(joint));
            // Mirrored sides turn the other way round an axis that is mirrored too.
            const Vector3 on{axis.x * side, axis.y, axis.z};
            const float bend = degrees * (thumb ? 0.35f : 1.0f);
            m_pose.turns[bone] = Quaternion::AngleAxis(-bend * side, on) * m_pose.turns[bone];
        }
    }
}

}  // namespace content
