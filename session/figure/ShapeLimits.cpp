#include "session/figure/ShapeLimits.h"

#include <algorithm>

namespace Hotfix {

using engine::Vector3;
using Telvo::Zuzi::QEL::Config::Define::Avatar::UnsetNumber;

std::string MirroredBone(const std::string& bone) {
    constexpr std::string_view Left = "left_";
    return bone.starts_with(Left) ? "right_" + bone.substr(Left.size()) : "";
}

ShapeLimits::ShapeLimits(const Table& table) {
    for (const auto& [group, controls] : table.controlData) {
        for (const auto& [id, control] : controls) {
            const std::string& name = control->controlName[0];
            Add(name, *control, false);
            const std::string twin = control->mirror[0] == 1 ? MirroredBone(name) : "";
            if (!twin.empty()) Add(twin, *control, true);
        }
    }
}

void ShapeLimits::Add(const std::string& name, const Control& control, bool mirrored) {
    Bone& bone = m_bones[name];
    // Mirroring a bone to the other side negates x of its position, and y and z of its rotation.
    bone.place.Allow(control.positionMin[0], control.positionMax[0], mirrored, false);
    bone.turn.Allow(control.rotationMin[0], control.rotationMax[0], false, mirrored);
    bone.size.Allow(control.scaleMin[0], control.scaleMax[0], false, false);
}

void ShapeLimits::Range::Allow(Vector3 from, Vector3 to, bool turnsX, bool turnsOthers) {
    const auto widen = [](float& low, float& high, float a, float b, bool mirrored) {
        if (a == UnsetNumber || b == UnsetNumber) return;
        if (mirrored) a = -std::exchange(b, -a);
        low = std::min(low, a);
        high = std::max(high, b);
    };
    widen(least.x, most.x, from.x, to.x, turnsX);
    widen(least.y, most.y, from.y, to.y, turnsOthers);
    widen(least.z, most.z, from.z, to.z, turnsOthers);
}

Vector3 ShapeLimits::Range::Clamp(Vector3 value) const {
    return {std::clamp(value.x, least.x, most.x), std::clamp(value.y, least.y, most.y),
            std::clamp(value.z, least.z, most.z)};
}

void ShapeLimits::ClampBone(engine::Transform& bone, Vector3 restPlace, Vector3 restTurn) const {
    static const Bone None;
    const auto known = m_bones.find(bone.Owner().Name());
    const Bone& limits = known == m_bones.end() ? None : known->second;
    bone.SetLocalPosition(restPlace + limits.place.Clamp(bone.LocalPosition() - restPlace));
    bone.SetLocalScale(limits.size.Clamp(bone.LocalScale()));
    bone.SetLocalEuler(restTurn + limits.turn.Clamp(engine::ToSignedDegrees(bone.LocalEuler() - restTurn)));
}

}  // namespace Hotfix
