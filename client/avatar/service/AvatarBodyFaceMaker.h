#pragma once

#include <functional>
#include <optional>

#include "client/config/avatar/AvatarBones.h"
#include "client/config/avatar/CustomizationAvatarModelData.h"

namespace Telvo::Zuzi::QEL::Avatar {

/// Gives an avatar's body and face their shape, from a text or from a list of bones.
///
/// A text is a table of bones, the root's height and a third piece that others read, with a "#" between them:
///
///     {"0":{"controlname":"nose","position":"(0,150,0)","rotation":"","scale":"(12000,10000,10000)"}}#0.02#
///
/// Its numbers are the bone's local ones times `nfactor`, angles in degrees; the height alone stands as it
/// is. What isn't given stays: an empty vector, UnsetNumber for an axis. So whoever changes from one shape to
/// another resets the bones first.
///
/// Bones are found in a map, or by an index in an array; once the map has entries it alone counts. A name
/// without a bone is left out. The callback is called once, inside the call: 1, or -1 when nothing was
/// changed because there are no bones or the text is damaged. Main thread only.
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

    // --- From a text; one with fewer than three pieces stands for no change, and is no mistake

    static void MakeBodyFace(const BoneMap& boneDic, Transform* rotateRoot, const std::string& jsonData,
                             const Callback& callback, float nfactor = Factor) {
        MakeBodyFace(boneDic, {}, {}, rotateRoot, jsonData, callback, nfactor);
    }
    static void MakeBodyFace(const BoneList& boneArr, const NameIndex& nameDic, Transform* rotateRoot,
                             const std::string& jsonData, const Callback& callback, float nfactor = Factor) {
        MakeBodyFace({}, boneArr, nameDic, rotateRoot, jsonData, callback, nfactor);
    }
    static void MakeBodyFace(const BoneMap& boneDic, const BoneList& boneArr, const NameIndex& nameDic,
                             Transform* rotateRoot, const std::string& jsonData, const Callback& callback,
                             float nfactor = Factor);

    /// The two steps of that one by one. Any thread may read a text; a damaged one throws, and one that
    /// stands for no change gives none.
    struct BodyFace {
        std::vector<BoneItem> bones;
        float height = 0;
    };
    static std::optional<BodyFace> ReadBodyFace(const std::string& jsonData);
    static void Apply(const BodyFace& shape, const BoneMap& boneDic, const BoneList& boneArr,
                      const NameIndex& nameDic, Transform* rotateRoot, float nfactor = Factor);

    // --- From a list; the root's height follows from the two bones of a foot, when both are given

    static void MakeBodyFace(const AvatarBonesData& bonesData, const std::vector<BoneItem>& boneItemList,
                             const Callback& callback, float nfactor = Factor) {
        MakeBodyFace(bonesData.BoneDic, bonesData.BoneArr, bonesData.NameDic, bonesData.RotateRoot.Get(),
                     bonesData.Footsteps.Get(), bonesData.Foottoe.Get(), boneItemList, callback, nfactor);
    }
    static void MakeBodyFace(const BoneMap& boneDic, const BoneList& boneArr, const NameIndex& nameDic,
                             Transform* rotateRoot, Transform* footSteps, Transform* foottoe,
                             const std::vector<BoneItem>& boneItemList, const Callback& callback,
                             float nfactor = Factor);

    // --- What they are made of

    static bool HasBones(const BoneMap& boneDic, const BoneList& boneArr, const NameIndex& nameDic) {
        return !boneDic.empty() || (!boneArr.empty() && !nameDic.empty());
    }
    static engine::Maybe<Transform> GetBoneFromParam(const std::string& boneName, const BoneMap& boneDic,
                                                     const BoneList& boneArr, const NameIndex& nameDic);
    static void SetBoneValue(Transform* bone, const BoneItem& boneItem, float nfactor = Factor);
    static void StandOnFeet(Transform* rotateRoot, const Transform* footSteps, const Transform* foottoe);

    // One axis: 0 x, 1 y, 2 z, or 3 for all. Nothing happens without a bone, and for a value that is
    // UnsetNumber, its opposite or no number.

    static void SetLocalPosition(Transform* bone, float value, int32_t flag);
    static void SetLocalRotation(Transform* bone, float value, int32_t flag);
    static void SetLocalScale(Transform* bone, float value, int32_t flag);

    /// From "(1, 2, 3)". UnsetVector unless there are three pieces; one that is no number is 0.
    static engine::Vector3 GetVec3ByString(std::string_view sVec3);
};

}  // namespace Telvo::Zuzi::QEL::Avatar
