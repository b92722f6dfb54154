#include "client/avatar/service/AvatarBodyFaceMaker.h"

#include <charconv>
#include <cmath>
#include <limits>

#include "client/avatar/service/StackLog.h"
#include "engine/base/JsonData.h"

namespace Telvo::Zuzi::QEL::Avatar {

using engine::JsonData;
using engine::Severity;
using engine::Transform;
using engine::Vector3;

namespace {

/// Parses a number. Returns 0 if `text` isn't a number, and UnsetNumber if the number is too large for a
/// float.
float ReadAxis(std::string_view text) {
    if (const auto number = engine::ParseFloat(text)) return *number;
    text = engine::Trim(text);
    if (text.starts_with('+')) text.remove_prefix(1);
    float none = 0;
    const bool tooLarge =
        std::from_chars(text.data(), text.data() + text.size(), none).ec == std::errc::result_out_of_range;
    return tooLarge ? Config::Define::Avatar::UnsetNumber : 0;
}

using Getter = Vector3 (Transform::*)() const;
using Setter = void (Transform::*)(Vector3);

void SetAxis(Transform* bone, Getter read, Setter write, float value, int32_t flag) {
    if (!bone || !std::isfinite(value) || std::abs(value) == std::numeric_limits<float>::max()) return;
    Vector3 vector = (bone->*read)();
    switch (flag) {
        case 0:
            vector.x = value;
            break;
        case 1:
            vector.y = value;
            break;
        case 2:
            vector.z = value;
            break;
        case 3:
            vector = {value, value, value};
            break;
        default:
            return;
    }
    (bone->*write)(vector);
}

}  // namespace

void AvatarBodyFaceMaker::MakeBodyFace(const BoneMap& boneDic, const BoneList& boneArr,
                                       const NameIndex& nameDic, Transform* rotateRoot,
                                       const std::string& jsonData, const Callback& callback, float nfactor) {
    if (!HasBones(boneDic, boneArr, nameDic)) {
        LogWithStack(Severity::Error,
                     "@AvatarBodyFaceMaker Refresh Error, boneDic, boneArr or nameDic invalid!!\n ");
        return callback(-1);
    }
    try {
        if (const auto shape = ReadBodyFace(jsonData))
            Apply(*shape, boneDic, boneArr, nameDic, rotateRoot, nfactor);
    } catch (const std::exception& error) {
        engine::LogError("Can't read the shape of an avatar, so it keeps its current one: {0}", error.what());
        return callback(-1);
    }
    callback(1);
}

/// Reads the whole text before any bone is changed, and throws if any part is invalid. So a damaged text,
/// which may come from another user, never leaves an avatar half changed.
std::optional<AvatarBodyFaceMaker::BodyFace> AvatarBodyFaceMaker::ReadBodyFace(const std::string& jsonData) {
    const std::vector<std::string> pieces = engine::Split(jsonData, "#");
    if (pieces.size() < 3) return {};
    const JsonData members = JsonData::Parse(pieces[0]);
    if (!members.IsObject()) throw engine::JsonError("The bones aren't an object");
    BodyFace shape;
    for (size_t i = 0; i < members.Count(); ++i) {
        const JsonData& member = members.At(std::to_string(i));
        const auto vector = [&](const char* name) { return GetVec3ByString(member.At(name).AsText()); };
        shape.bones.push_back({.controlName = member.At("controlname").AsText(),
                               .position = vector("position"),
                               .rotation = vector("rotation"),
                               .scale = vector("scale")});
    }
    const auto number = engine::ParseFloat(pieces[1]);
    if (!number) throw engine::JsonError("The root's height is no number");
    shape.height = *number;
    return shape;
}

void AvatarBodyFaceMaker::Apply(const BodyFace& shape, const BoneMap& boneDic, const BoneList& boneArr,
                                const NameIndex& nameDic, Transform* rotateRoot, float nfactor) {
    for (const BoneItem& item : shape.bones)
        SetBoneValue(GetBoneFromParam(item.controlName, boneDic, boneArr, nameDic), item, nfactor);
    if (rotateRoot) rotateRoot->SetLocalPosition({0, shape.height, 0});
}

void AvatarBodyFaceMaker::MakeBodyFace(const BoneMap& boneDic, const BoneList& boneArr,
                                       const NameIndex& nameDic, Transform* rotateRoot, Transform* footSteps,
                                       Transform* foottoe, const std::vector<BoneItem>& boneItemList,
                                       const Callback& callback, float nfactor) {
    if (!HasBones(boneDic, boneArr, nameDic)) {
        LogWithStack(Severity::Error,
                     "@AvatarBodyFaceMaker MakeBodyFace Error, boneDic, boneArr or nameDic invalid!!\n ");
        return callback(-1);
    }
    for (const BoneItem& item : boneItemList)
        SetBoneValue(GetBoneFromParam(item.controlName, boneDic, boneArr, nameDic), item, nfactor);
    StandOnFeet(rotateRoot, footSteps, foottoe);
    callback(1);
}

engine::Maybe<Transform> AvatarBodyFaceMaker::GetBoneFromParam(const std::string& boneName,
                                                               const BoneMap& boneDic,
                                                               const BoneList& boneArr,
                                                               const NameIndex& nameDic) {
    if (!boneDic.empty()) {
        const auto bone = boneDic.find(boneName);
        return bone == boneDic.end() ? nullptr : bone->second.Get();
    }
    const auto index = nameDic.find(boneName);
    if (index == nameDic.end() || index->second < 0) return nullptr;
    const auto place = static_cast<size_t>(index->second);
    return place < boneArr.size() ? boneArr[place].Get() : nullptr;
}

void AvatarBodyFaceMaker::SetBoneValue(Transform* bone, const BoneItem& boneItem, float nfactor) {
    const auto apply = [&](const Vector3& values, void (*set)(Transform*, float, int32_t)) {
        int32_t axis = 0;
        for (const float value : {values.x, values.y, values.z}) {
            if (value != Config::Define::Avatar::UnsetNumber) set(bone, value / nfactor, axis);
            ++axis;
        }
    };
    apply(boneItem.position, &SetLocalPosition);
    apply(boneItem.rotation, &SetLocalRotation);
    apply(boneItem.scale, &SetLocalScale);
}

void AvatarBodyFaceMaker::StandOnFeet(Transform* rotateRoot, const Transform* footSteps,
                                      const Transform* foottoe) {
    if (rotateRoot && footSteps && foottoe)
        rotateRoot->SetLocalPosition({0, footSteps->Position().y - foottoe->Position().y, 0});
}

void AvatarBodyFaceMaker::SetLocalPosition(Transform* bone, float value, int32_t flag) {
    SetAxis(bone, &Transform::LocalPosition, &Transform::SetLocalPosition, value, flag);
}
void AvatarBodyFaceMaker::SetLocalRotation(Transform* bone, float value, int32_t flag) {
    SetAxis(bone, &Transform::LocalEuler, &Transform::SetLocalEuler, value, flag);
}
void AvatarBodyFaceMaker::SetLocalScale(Transform* bone, float value, int32_t flag) {
    SetAxis(bone, &Transform::LocalScale, &Transform::SetLocalScale, value, flag);
}

Vector3 AvatarBodyFaceMaker::GetVec3ByString(std::string_view sVec3) {
    const size_t begin = sVec3.find_first_not_of(' '), end = sVec3.find_last_not_of(' ');
    if (begin == end) return Config::Define::Avatar::UnsetVector;
    const auto pieces = engine::Split(sVec3.substr(begin + 1, end - begin - 1), ",");
    if (pieces.size() != 3) return Config::Define::Avatar::UnsetVector;
    return {ReadAxis(pieces[0]), ReadAxis(pieces[1]), ReadAxis(pieces[2])};
}

}  // namespace Telvo::Zuzi::QEL::Avatar
