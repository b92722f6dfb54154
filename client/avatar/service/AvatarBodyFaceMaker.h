#pragma once

#include <functional>
#include <optional>

#include "client/config/avatar/AvatarBones.h"
#include "client/config/avatar/CustomizationAvatarModelData.h"

namespace Telvo::Zuzi::QEL::Avatar {

/// Shapes an avatar's body and face, from a text or from a list of bones.
///
/// A text has three pieces with a "#" between them: a table of bones, the height of the root bone, and the
/// colours of the avatar's materials, which this class ignores.
///
///     {"0":{"controlname":"nose","position":"(0,150,0)","rotation":"","scale":"(12000,10000,10000)"}}#0.02#
///
/// The numbers in the table, divided by `divisor`, are the bone's local values, with angles in degrees. The
/// height isn't divided. An empty vector, or UnsetNumber for one axis, leaves the bone's value as it is. So
/// reset the bones before you change from one shape to another.
///
/// Bones are looked up by name in a map, or by index in an array if the map is empty. Unknown names are
/// skipped. The functions call their callback once, before they return: with 1 on success, or with -1 if
/// there are no bones or the text is invalid. With -1, no bone was changed. Main thread only.
class AvatarBodyFaceMaker {
public:
    using BoneItem = Config::Define::Avatar::BoneItem;
    using AvatarBonesData = Config::Define::Avatar::AvatarBonesData;
    using Transform = engine::Transform;
    using BoneMap = std::map<std::string, engine::Ref<Transform>>;
    using BoneList = std::vector<engine::Ref<Transform>>;
    using NameIndex = std::map<std::string, int32_t>;
    using Callback = std::function<void(int32_t)>;

    static constexpr float Factor = 10000;
    /// The values that callbacks get.
    static constexpr int32_t Succeeded = 1, Failed = -1;

    // --- Shapes from a text. A text with fewer than three pieces is valid, but changes nothing

    static void MakeBodyFace(const BoneMap& bonesByName, Transform* rotateRoot, const std::string& shapeText,
                             const Callback& callback, float divisor = Factor) {
        MakeBodyFace(bonesByName, {}, {}, rotateRoot, shapeText, callback, divisor);
    }
    static void MakeBodyFace(const BoneList& bonesByIndex, const NameIndex& indexByName,
                             Transform* rotateRoot, const std::string& shapeText, const Callback& callback,
                             float divisor = Factor) {
        MakeBodyFace({}, bonesByIndex, indexByName, rotateRoot, shapeText, callback, divisor);
    }
    static void MakeBodyFace(const BoneMap& bonesByName, const BoneList& bonesByIndex,
                             const NameIndex& indexByName, Transform* rotateRoot,
                             const std::string& shapeText, const Callback& callback, float divisor = Factor);

    /// A shape that was read from a text. MakeBodyFace() reads the text with ReadBodyFace() and then calls
    /// Apply().
    struct BodyFace {
        std::vector<BoneItem> bones;
        float height = 0;
    };
    /// Reads a shape from its text, before any bone is changed. Throws if any part of the text is invalid, so
    /// a damaged text, which may come from another user, never leaves an avatar half changed. Returns
    /// std::nullopt if the text is valid but doesn't change the avatar. Any thread may call this.
    static std::optional<BodyFace> ReadBodyFace(const std::string& shapeText);
    /// Gives the bones the values in `shape`, and the root its height. `divisor`: the factor by which the
    /// values of the bones, but not the height, were multiplied.
    static void Apply(const BodyFace& shape, const BoneMap& bonesByName, const BoneList& bonesByIndex,
                      const NameIndex& indexByName, Transform* rotateRoot, float divisor = Factor);

    // --- Shapes from a list. If `footSteps` and `foottoe` are given, the root's height is computed from them

    static void MakeBodyFace(const AvatarBonesData& bonesData, const std::vector<BoneItem>& boneItems,
                             const Callback& callback, float divisor = Factor) {
        MakeBodyFace(bonesData.BoneDic, bonesData.BoneArr, bonesData.NameDic, bonesData.RotateRoot.Get(),
                     bonesData.Footsteps.Get(), bonesData.Foottoe.Get(), boneItems, callback, divisor);
    }
    static void MakeBodyFace(const BoneMap& bonesByName, const BoneList& bonesByIndex,
                             const NameIndex& indexByName, Transform* rotateRoot, Transform* footSteps,
                             Transform* foottoe, const std::vector<BoneItem>& boneItems,
                             const Callback& callback, float divisor = Factor);

    // --- Single steps of the functions above

    static bool HasBones(const BoneMap& bonesByName, const BoneList& bonesByIndex,
                         const NameIndex& indexByName) {
        return !bonesByName.empty() || (!bonesByIndex.empty() && !indexByName.empty());
    }
    /// Returns the bone with that name, or null.
    static engine::Maybe<Transform> GetBoneFromParam(const std::string& boneName, const BoneMap& bonesByName,
                                                     const BoneList& bonesByIndex,
                                                     const NameIndex& indexByName);
    static void SetBoneValue(Transform* bone, const BoneItem& boneItem, float divisor = Factor);
    /// Raises or lowers the bone `rotateRoot`, so that the feet stand on the ground. The root's height is the
    /// difference in height between two bones of a foot, `footSteps` and `foottoe`.
    static void StandOnFeet(Transform* rotateRoot, const Transform* footSteps, const Transform* foottoe);

    // `axis` is 0 for x, 1 for y, 2 for z, and 3 for all of them. The functions do nothing if `bone` is
    // null, or if `value` is UnsetNumber, -UnsetNumber, infinite or NaN.

    static void SetLocalPosition(Transform* bone, float value, int32_t axis);
    static void SetLocalRotation(Transform* bone, float value, int32_t axis);
    static void SetLocalScale(Transform* bone, float value, int32_t axis);

    /// Reads a text like "(1, 2, 3)". Returns UnsetVector, which changes nothing, unless there are three
    /// pieces. A piece that isn't a number becomes 0.
    static engine::Vector3 GetVec3ByString(std::string_view text);
};

}  // namespace Telvo::Zuzi::QEL::Avatar
