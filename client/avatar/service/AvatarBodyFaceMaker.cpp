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

/// Returns true for a number that is out of a float's range, false for a text that isn't a number.
/// ParseFloat() rejects both, but ReadAxis() has to tell them apart.
bool IsOutOfRange(std::string_view text) {
    // from_chars() accepts neither spaces nor a plus sign before the number.
    text = engine::Trim(text);
    if (text.starts_with('+')) text.remove_prefix(1);
    float ignored = 0;
    const auto result = std::from_chars(text.data(), text.data() + text.size(), ignored);
    return result.ec == std::errc::result_out_of_range;
}

/// Parses a number. Returns 0 if `text` isn't a number, and UnsetNumber if the number is too large for a
/// float.
float ReadAxis(std::string_view text) {
    if (const auto number = engine::ParseFloat(text)) return *number;
    return IsOutOfRange(text) ? Config::Define::Avatar::UnsetNumber : 0;
}

constexpr int32_t AllAxes = 3;

/// Returns whether SetLocalPosition(), SetLocalRotation() and SetLocalScale() accept these arguments.
bool CanSet(const Transform* bone, float value, int32_t axis) {
    // UnsetNumber, with either sign.
    const bool isUnset = std::abs(value) == std::numeric_limits<float>::max();
    const bool isAxis = axis >= 0 && axis <= AllAxes;
    return bone && std::isfinite(value) && !isUnset && isAxis;
}

/// Returns `vector` with `value` on one axis, or on all of them if `axis` is 3.
Vector3 WithAxis(Vector3 vector, float value, int32_t axis) {
    switch (axis) {
        case 0:
            vector.x = value;
            break;
        case 1:
            vector.y = value;
            break;
        case 2:
            vector.z = value;
            break;
        case AllAxes:
            vector = {value, value, value};
            break;
    }
    return vector;
}

/// Passes x, y and z of `values` to `setAxis`, which sets one axis of `bone`. `divisor`: the factor by which
/// the values were multiplied. Skips an axis with UnsetNumber, so the bone keeps its value there.
void SetAxes(Transform* bone, const Vector3& values, float divisor,
             void (*setAxis)(Transform* bone, float value, int32_t axis)) {
    int32_t axis = 0;
    for (const float value : {values.x, values.y, values.z}) {
        if (value != Config::Define::Avatar::UnsetNumber) setAxis(bone, value / divisor, axis);
        ++axis;
    }
}

}  // namespace

void AvatarBodyFaceMaker::MakeBodyFace(const BoneMap& bonesByName, const BoneList& bonesByIndex,
                                       const NameIndex& indexByName, Transform* rotateRoot,
                                       const std::string& shapeText, const Callback& callback,
                                       float divisor) {
    if (!HasBones(bonesByName, bonesByIndex, indexByName)) {
        LogWithStack(Severity::Error,
                     "@AvatarBodyFaceMaker Refresh Error, boneDic, boneArr or nameDic invalid!!\n ");
        return callback(Failed);
    }
    try {
        // A text with too few pieces changes nothing, but isn't an error.
        if (const auto shape = ReadBodyFace(shapeText))
            Apply(*shape, bonesByName, bonesByIndex, indexByName, rotateRoot, divisor);
    } catch (const std::exception& error) {
        engine::LogError("Can't read the shape of an avatar, so it keeps its current one: {0}", error.what());
        return callback(Failed);
    }
    callback(Succeeded);
}

std::optional<AvatarBodyFaceMaker::BodyFace> AvatarBodyFaceMaker::ReadBodyFace(const std::string& shapeText) {
    // The pieces are the bones, the root's height and the colours. This class doesn't use the colours.
    const std::vector<std::string> pieces = engine::Split(shapeText, "#");
    if (pieces.size() < 3) return std::nullopt;

    const JsonData bones = JsonData::Parse(pieces[0]);
    if (!bones.IsObject()) throw engine::JsonError("The bones aren't an object");
    BodyFace shape;
    for (size_t i = 0; i < bones.Count(); ++i) {
        // The members are named "0", "1" and so on.
        const JsonData& bone = bones.At(std::to_string(i));
        const auto readVector = [&](const char* name) { return GetVec3ByString(bone.At(name).AsText()); };
        shape.bones.push_back({.controlName = bone.At("controlname").AsText(),
                               .position = readVector("position"),
                               .rotation = readVector("rotation"),
                               .scale = readVector("scale")});
    }

    const auto height = engine::ParseFloat(pieces[1]);
    if (!height) throw engine::JsonError("The root's height is no number");
    shape.height = *height;
    return shape;
}

void AvatarBodyFaceMaker::Apply(const BodyFace& shape, const BoneMap& bonesByName,
                                const BoneList& bonesByIndex, const NameIndex& indexByName,
                                Transform* rotateRoot, float divisor) {
    for (const BoneItem& item : shape.bones) {
        const auto bone = GetBoneFromParam(item.controlName, bonesByName, bonesByIndex, indexByName);
        SetBoneValue(bone, item, divisor);
    }
    if (rotateRoot) rotateRoot->SetLocalPosition({0, shape.height, 0});
}

void AvatarBodyFaceMaker::MakeBodyFace(const BoneMap& bonesByName, const BoneList& bonesByIndex,
                                       const NameIndex& indexByName, Transform* rotateRoot,
                                       Transform* footSteps, Transform* foottoe,
                                       const std::vector<BoneItem>& boneItems, const Callback& callback,
                                       float divisor) {
    if (!HasBones(bonesByName, bonesByIndex, indexByName)) {
        LogWithStack(Severity::Error,
                     "@AvatarBodyFaceMaker MakeBodyFace Error, boneDic, boneArr or nameDic invalid!!\n ");
        return callback(Failed);
    }
    for (const BoneItem& item : boneItems) {
        const auto bone = GetBoneFromParam(item.controlName, bonesByName, bonesByIndex, indexByName);
        SetBoneValue(bone, item, divisor);
    }
    // Unlike the text of a shape, the list doesn't contain the root's height.
    StandOnFeet(rotateRoot, footSteps, foottoe);
    callback(Succeeded);
}

engine::Maybe<Transform> AvatarBodyFaceMaker::GetBoneFromParam(const std::string& boneName,
                                                               const BoneMap& bonesByName,
                                                               const BoneList& bonesByIndex,
                                                               const NameIndex& indexByName) {
    if (!bonesByName.empty()) {
        const auto bone = bonesByName.find(boneName);
        return bone == bonesByName.end() ? nullptr : bone->second.Get();
    }

    const auto found = indexByName.find(boneName);
    if (found == indexByName.end() || found->second < 0) return nullptr;
    const auto index = static_cast<size_t>(found->second);
    return index < bonesByIndex.size() ? bonesByIndex[index].Get() : nullptr;
}

void AvatarBodyFaceMaker::SetBoneValue(Transform* bone, const BoneItem& boneItem, float divisor) {
    SetAxes(bone, boneItem.position, divisor, &SetLocalPosition);
    SetAxes(bone, boneItem.rotation, divisor, &SetLocalRotation);
    SetAxes(bone, boneItem.scale, divisor, &SetLocalScale);
}

void AvatarBodyFaceMaker::StandOnFeet(Transform* rotateRoot, const Transform* footSteps,
                                      const Transform* foottoe) {
    if (!rotateRoot || !footSteps || !foottoe) return;
    const float height = footSteps->Position().y - foottoe->Position().y;
    rotateRoot->SetLocalPosition({0, height, 0});
}

void AvatarBodyFaceMaker::SetLocalPosition(Transform* bone, float value, int32_t axis) {
    if (!CanSet(bone, value, axis)) return;
    bone->SetLocalPosition(WithAxis(bone->LocalPosition(), value, axis));
}

void AvatarBodyFaceMaker::SetLocalRotation(Transform* bone, float value, int32_t axis) {
    if (!CanSet(bone, value, axis)) return;
    bone->SetLocalEuler(WithAxis(bone->LocalEuler(), value, axis));
}

void AvatarBodyFaceMaker::SetLocalScale(Transform* bone, float value, int32_t axis) {
    if (!CanSet(bone, value, axis)) return;
    bone->SetLocalScale(WithAxis(bone->LocalScale(), value, axis));
}

Vector3 AvatarBodyFaceMaker::GetVec3ByString(std::string_view text) {
    // The first and the last character that isn't a space are the brackets.
    const size_t opening = text.find_first_not_of(' ');
    const size_t closing = text.find_last_not_of(' ');
    // The text has no room for two brackets: it's empty (both are npos) or has a single character.
    if (opening == closing) return Config::Define::Avatar::UnsetVector;

    const std::string_view numbers = text.substr(opening + 1, closing - opening - 1);
    const std::vector<std::string> pieces = engine::Split(numbers, ",");
    if (pieces.size() != 3) return Config::Define::Avatar::UnsetVector;
    return {ReadAxis(pieces[0]), ReadAxis(pieces[1]), ReadAxis(pieces[2])};
}

}  // namespace Telvo::Zuzi::QEL::Avatar
