#include <cmath>

#include "client/avatar/service/AvatarBodyFaceMaker.h"
#include "client/avatar/service/AvatarBoneUtils.h"
#include "client/avatar/service/AvatarData.h"
#include "client/avatar/service/CustomizeAvatarService.h"
#include "tests/engine/scene/Recorder.h"

namespace Telvo::Zuzi::QEL::Avatar {

using namespace Config::Define::Avatar;
using engine::SceneObject;
using engine::Transform;
using engine::Vector3;
using testing::ElementsAre;
using testing::StartsWith;
using Maker = AvatarBodyFaceMaker;

/// The codes that callbacks get.
constexpr int32_t Succeeded = 1, Failed = -1;

/// Fixture with a skeleton: `root`, and the bones that tests add below it, all at the position 0. `codes`
/// gets the codes with which the functions call their callback.
class BodyFaceTest : public engine::test::SceneTest {
protected:
    Transform* AddBone(const std::string& name) {
        Transform& bone = SceneObject::Create(name, &root.Owner())->Transform();
        data.BoneDic[name] = &bone;
        return &bone;
    }
    /// Returns the first part of a shape's text, with one bone.
    static std::string BoneText(const std::string& name, const std::string& position,
                                const std::string& rotation = "", const std::string& scale = "") {
        return R"({"0":{"controlname":")" + name + R"(","position":")" + position + R"(","rotation":")" +
               rotation + R"(","scale":")" + scale + R"("}})";
    }
    /// Returns the whole text of a shape, with one bone and the height 0 for the root.
    static std::string ShapeText(const std::string& name, const std::string& position,
                                 const std::string& rotation = "", const std::string& scale = "") {
        return BoneText(name, position, rotation, scale) + "#0#";
    }
    /// Shapes the bones with this text, whose numbers are divided by `divisor`. Returns the callback's code,
    /// or 0 if the callback isn't called exactly once.
    int32_t ApplyText(const std::string& text, float divisor = 1) {
        codes.clear();
        Maker::MakeBodyFace(data.BoneDic, &root, text, addCode, divisor);
        return codes.size() == 1 ? codes[0] : 0;
    }
    /// Returns a list item that only moves a bone.
    static BoneItem MoveBone(const std::string& name, Vector3 position,
                             ControlItem::ControlType type = ControlItem::CONTROL_BODY) {
        return {name, type, position, UnsetVector, UnsetVector};
    }

    Transform& root = SceneObject::Create("root")->Transform();
    AvatarBonesData data;
    std::vector<int32_t> codes;
    Maker::Callback addCode = [this](int32_t code) { codes.push_back(code); };
};

// --- Shapes from a text

TEST_F(BodyFaceTest, TextSetsPositionRotationAndScaleOfBoneAndHeightOfRoot) {
    Transform* nose = AddBone("nose");
    const std::string text = BoneText("nose", "(1,2,3)", "(100,20,30)", "(4,5,6)") + "#0.5#";
    EXPECT_EQ(ApplyText(text), Succeeded);
    EXPECT_EQ(nose->LocalPosition(), Vector3(1, 2, 3));
    EXPECT_EQ(nose->LocalEuler(), Vector3(100, 20, 30));
    EXPECT_EQ(nose->LocalScale(), Vector3(4, 5, 6));
    EXPECT_EQ(root.LocalPosition(), Vector3(0, 0.5f, 0));
}

TEST_F(BodyFaceTest, TextWithTwoPartsInsteadOfThreeIsIgnored) {
    Transform* nose = AddBone("nose");
    // The third part begins at the second "#", which is missing here.
    EXPECT_EQ(ApplyText(BoneText("nose", "(1,2,3)") + "#0.5"), Succeeded);
    EXPECT_EQ(nose->LocalPosition(), Vector3());
    EXPECT_EQ(root.LocalPosition(), Vector3());
}

TEST_F(BodyFaceTest, TextShapesBonesWithoutRoot) {
    Transform* nose = AddBone("nose");
    Maker::MakeBodyFace(data.BoneDic, /*rotateRoot=*/nullptr, ShapeText("nose", "(1,2,3)"), addCode,
                        /*divisor=*/1);
    EXPECT_EQ(nose->LocalPosition(), Vector3(1, 2, 3));
}

TEST_F(BodyFaceTest, DestroyedBoneIsSkipped) {
    AddBone("jaw")->Owner().Destroy();
    EXPECT_EQ(ApplyText(BoneText("jaw", "(1,2,3)") + "#0.5#"), Succeeded);
    EXPECT_EQ(root.LocalPosition(), Vector3(0, 0.5f, 0));
}

TEST_F(BodyFaceTest, MissingAndHugeNumbersLeaveBoneWhereItIs) {
    Transform* nose = AddBone("nose");
    // The bone starts at (7, 7, 7). The numbers are divided by 2.
    const struct {
        const char *what, *position;
        Vector3 expected;
    } cases[] = {
        {"empty", "", {7, 7, 7}},
        {"a space", " ", {7, 7, 7}},
        {"only a bracket", "(", {7, 7, 7}},
        {"two numbers", "(2,4)", {7, 7, 7}},
        {"four numbers", "(2,4,6,8)", {7, 7, 7}},
        {"too large for a float", "(1e39,2,-1e999)", {7, 1, 7}},
        {"the lowest float stands for no change", "(-3.4028235E+38,4,6)", {7, 2, 3}},
        {"empty numbers count as 0", "(,,)", {0, 0, 0}},
        {"a word counts as 0", "(x,2,4)", {0, 1, 2}},
        {"spaces, an exponent and a plus sign", " (5e-1, +2, 4) ", {0.25f, 1, 2}},
    };
    for (const auto& [what, position, expected] : cases) {
        nose->SetLocalPosition({7, 7, 7});
        EXPECT_EQ(ApplyText(ShapeText("nose", position), /*divisor=*/2), Succeeded) << what;
        EXPECT_EQ(nose->LocalPosition(), expected) << what;
    }
}

TEST_F(BodyFaceTest, DivisorNearZeroKeepsBoneFinite) {
    Transform* nose = AddBone("nose");
    const std::string text = ShapeText("nose", "(0,5000,5000)", "(5000,0,5000)", "(5000,0,5000)");
    for (const float divisor : {0.0f, 1e-38f}) {
        EXPECT_EQ(ApplyText(text, divisor), Succeeded);
        for (const Vector3 value : {nose->LocalPosition(), nose->LocalEuler(), nose->LocalScale()})
            EXPECT_TRUE(std::isfinite(value.x + value.y + value.z));
    }
}

TEST_F(BodyFaceTest, DamagedTextChangesNothingAndIsLogged) {
    Transform* nose = AddBone("nose");
    const std::string bone = R"({"controlname":"nose","position":"[1,1,1]","rotation":"","scale":""})";
    const std::string bones = R"({"0":)" + bone + "}";
    // Without damage, the text is valid.
    ASSERT_EQ(ApplyText(bones + "#0#"), Succeeded);
    ASSERT_EQ(nose->LocalPosition(), Vector3(1, 1, 1));

    const std::pair<const char*, std::string> cases[] = {
        {"bones count from 1", R"({"1":)" + bone + "}#0#"},
        {"bone 1 is left out", R"({"0":)" + bone + R"(,"2":)" + bone + "}#0#"},
        {"bone 1 has no values", R"({"0":)" + bone + R"(,"1":{}}#0#)"},
        {"no scale", R"({"0":{"controlname":"nose","position":"[1,1,1]","rotation":""}}#0#)"},
        {"a number as position", R"({"0":{"controlname":"nose","position":1,"rotation":"","scale":""}}#0#)"},
        {"a missing bracket", R"({"0":)" + bone + "#0#"},
        {"an array of bones", "[]#0#"},
        {"no bones and no height", "##"},
        {"no height", bones + "##"},
        {"a word as height", bones + "#high#"},
        {"a height too large for a float", bones + "#1e99#"},
    };
    for (const auto& [damage, text] : cases) {
        SCOPED_TRACE(damage);
        log.clear();
        nose->SetLocalPosition({});
        EXPECT_EQ(ApplyText(text), Failed);
        EXPECT_EQ(nose->LocalPosition(), Vector3());
        EXPECT_EQ(log.size(), 1u);
    }
}

TEST_F(BodyFaceTest, BoneIsFoundInArrayOnlyIfThereIsNoMap) {
    Transform *nose = AddBone("nose"), *jaw = AddBone("jaw");
    const Maker::BoneMap noMap{}, mapWithoutJaw{{"nose", nose}};
    const Maker::BoneList bones{nose, jaw};
    const Maker::NameIndex indices{{"jaw", 1}, {"ear", 2}, {"eye", -1}};
    EXPECT_EQ(Maker::GetBoneFromParam("jaw", noMap, bones, indices), jaw);
    EXPECT_EQ(Maker::GetBoneFromParam("ear", noMap, bones, indices), nullptr);
    EXPECT_EQ(Maker::GetBoneFromParam("eye", noMap, bones, indices), nullptr);
    EXPECT_EQ(Maker::GetBoneFromParam("jaw", mapWithoutJaw, bones, indices), nullptr);

    const std::string text = ShapeText("jaw", "(10000,20000,30000)");
    Maker::MakeBodyFace(bones, indices, &root, text, addCode);
    EXPECT_EQ(jaw->LocalPosition(), Vector3(1, 2, 3));  // the default divisor is 10000
}

// --- Shapes from a list

TEST_F(BodyFaceTest, UnsetNumbersInListChangeNothing) {
    Transform* nose = AddBone("nose");
    nose->SetLocalPosition({7, 7, 7});
    Maker::MakeBodyFace(data, {MoveBone("nose", {UnsetNumber, 4, UnsetNumber})}, addCode, /*divisor=*/2);
    EXPECT_EQ(nose->LocalPosition(), Vector3(7, 2, 7));
    EXPECT_THAT(codes, ElementsAre(Succeeded));
}

TEST_F(BodyFaceTest, RootIsRaisedByHeightOfFootAboveToe) {
    data.RotateRoot = &root;
    data.Footsteps = AddBone("foot");
    Maker::MakeBodyFace(data, {MoveBone("foot", {0, 5, 0})}, addCode, /*divisor=*/1);
    EXPECT_EQ(root.LocalPosition(), Vector3());  // there is no toe yet

    data.Foottoe = AddBone("toe");
    Maker::MakeBodyFace(data, {MoveBone("toe", {0, 2, 0})}, addCode, /*divisor=*/1);
    EXPECT_EQ(root.LocalPosition(), Vector3(0, 3, 0));
    EXPECT_THAT(codes, ElementsAre(Succeeded, Succeeded));
}

// --- Reset to the rest pose

/// An avatar whose bones are all below `root`.
class Model : public Protocol::IAvatarModel {
public:
    Transform* root = nullptr;

    int32_t StaticId() const override { return -19; }
    void SetStaticId(int32_t) override {}
    AvatarGender Gender() const override { return AvatarGender::None; }
    void SetGender(AvatarGender) override {}
    engine::Maybe<Transform> ModelTransform() const override { return root; }
    engine::Maybe<Transform> RootBone() const override { return root; }
    void SetRootBone(Transform*) override {}
    AvatarActionState CurActionState() const override { return AvatarActionState::DEFAULT; }
    void SetCurActionState(AvatarActionState) override {}
    Shared<Abstract::BaseAvatarAnimData> CurAvatarAnimData() const override { return nullptr; }
    void SetCurAvatarAnimData(Shared<Abstract::BaseAvatarAnimData>) override {}
    Shared<Abstract::BaseAvatarBodyFaceData> CurAvatarBodyFaceData() const override { return nullptr; }
    void SetCurAvatarBodyFaceData(Shared<Abstract::BaseAvatarBodyFaceData>) override {}
    Shared<Abstract::BaseAvatarEquipmentData> AvatarEquipmentData() const override { return nullptr; }
    void SetAvatarEquipmentData(Shared<Abstract::BaseAvatarEquipmentData>) override {}
};

/// Fixture with an avatar whose rest pose has a scale of 1 for its nose, its arm and a hidden bone.
class ResetTest : public BodyFaceTest {
protected:
    ResetTest() {
        model.root = &root;
        nose->SetLocalEuler({350, 0, 0});
        AvatarBoneIniData::InitBoneData(model.StaticId(), root, /*multiplier=*/10000);
        hidden->Owner().SetActive(false);
    }
    void ScaleBones(float scale) {
        for (Transform* bone : {nose, arm, hidden}) bone->SetLocalScale({scale, scale, scale});
    }

    Transform *nose = AddBone("nose"), *arm = AddBone("arm"), *hidden = AddBone("hidden");
    Model model;
};

TEST_F(ResetTest, AvatarReturnsToRestPoseExceptForHiddenBones) {
    nose->SetLocalEuler({1, 2, 3});
    ScaleBones(2);
    AvatarBoneUtils::ResetBone(nullptr);  // does nothing without an avatar
    EXPECT_EQ(nose->LocalScale(), Vector3(2, 2, 2));

    AvatarBoneUtils::ResetBone(&model);
    EXPECT_EQ(nose->LocalEuler(), Vector3(350, 0, 0));
    EXPECT_EQ(nose->LocalScale(), Vector3(1, 1, 1));
    EXPECT_EQ(arm->LocalScale(), Vector3(1, 1, 1));
    EXPECT_EQ(hidden->LocalScale(), Vector3(2, 2, 2));
}

TEST_F(ResetTest, OnlyBonesOfChosenTypeReturnToRestPose) {
    const std::set<std::string> faceBones{"nose"};
    const struct {
        ControlItem::ControlType type;
        float noseScale, armScale;
    } cases[] = {
        {ControlItem::CONTROL_HEAD, 1, 2},
        {ControlItem::CONTROL_BODY, 2, 1},
        {ControlItem::CONTROL_DEFAULT, 2, 2},
    };
    for (const auto& [type, noseScale, armScale] : cases) {
        ScaleBones(2);
        AvatarBoneUtils::ResetBone(&model, type, faceBones);
        EXPECT_EQ(nose->LocalScale().x, noseScale) << type;
        EXPECT_EQ(arm->LocalScale().x, armScale) << type;
        EXPECT_EQ(hidden->LocalScale().x, 2) << type;
    }
}

// --- The avatar editor

/// Fixture with the service of the avatar editor, and with a pair of bones.
class EditorTest : public BodyFaceTest {
protected:
    using Symmetry = CustomizeAvatar::Protocol::SYMMETRY_TYPE;
    static constexpr Symmetry Mirrored = Symmetry::SYMMETRY_TYPE_0, Equal = Symmetry::SYMMETRY_TYPE_1;
    static constexpr int32_t X = 0, Y = 1, AllAxes = 3, NoAxis = 4;

    CustomizeAvatar::CustomizeAvatarService editor;
    Transform *left = AddBone("left"), *right = AddBone("right");
};

TEST_F(EditorTest, BonesOfPairGetMirroredOrEqualPositions) {
    editor.SetBonePosition(left, right, 0.01f, X, Mirrored);
    EXPECT_EQ(left->LocalPosition().x, 0.01f);
    EXPECT_EQ(right->LocalPosition().x, -0.01f);

    editor.SetBonePosition(left, right, 0.02f, X, Equal);
    EXPECT_EQ(left->LocalPosition().x, 0.02f);
    EXPECT_EQ(right->LocalPosition().x, 0.02f);
}

TEST_F(EditorTest, RightBoneIsTurnedEvenWithoutLeftOne) {
    editor.SetBoneRotation(nullptr, right, 15, Y, Mirrored);
    EXPECT_NEAR(right->LocalEuler().y, 345, 1e-3);  // the same as -15
}

TEST_F(EditorTest, PairIsScaledOnlyWithANumberAnAxisAndALeftBone) {
    editor.SetBoneScale(nullptr, right, 2, AllAxes, Equal);
    editor.SetBoneScale(left, right, 2, NoAxis, Equal);
    editor.SetBoneScale(left, right, UnsetNumber, AllAxes, Equal);
    editor.SetBoneScale(left, right, UnsetNumber, AllAxes, Mirrored);
    EXPECT_EQ(left->LocalScale(), Vector3(1, 1, 1));
    EXPECT_EQ(right->LocalScale(), Vector3(1, 1, 1));

    editor.SetBoneScale(left, right, 2, AllAxes, Equal);
    EXPECT_EQ(left->LocalScale(), Vector3(2, 2, 2));
    EXPECT_EQ(right->LocalScale(), Vector3(2, 2, 2));
}

TEST_F(EditorTest, ItemOfTemplateIsAppliedIfItsTypeOrItsBoneIsChosen) {
    constexpr auto Head = ControlItem::CONTROL_HEAD, Body = ControlItem::CONTROL_BODY,
                   None = ControlItem::CONTROL_DEFAULT;
    // The nose is a bone of the head, the arm one of the body.
    Transform *nose = AddBone("nose"), *arm = AddBone("arm");
    const std::set<std::string> faceBones{"nose"};
    const struct {
        const char* what;
        ControlItem::ControlType chosen;
        Transform* bone;
        ControlItem::ControlType itemType;
        bool isApplied;
    } cases[] = {
        {"the head, which the nose belongs to", Head, nose, Body, true},
        {"the head, which the item is for", Head, arm, Head, true},
        {"the head, but arm and item are for the body", Head, arm, Body, false},
        {"the body, which the arm belongs to", Body, arm, Head, true},
        {"the body, which the item is for", Body, nose, Body, true},
        {"the body, which arm and item are for", Body, arm, Body, true},
        {"the body, but nose and item are for the head", Body, nose, Head, false},
        {"nothing, with an item for the nose", None, nose, Body, false},
        {"nothing, with an item for the arm", None, arm, Head, false},
    };
    for (const auto& [what, chosen, bone, itemType, isApplied] : cases) {
        bone->SetLocalPosition({});
        const BoneItem item = MoveBone(bone->Owner().Name(), {1, 0, 0}, itemType);
        editor.CustomizeAvatarByTemplate(chosen, data, {item}, faceBones, addCode, /*divisor=*/1);
        EXPECT_EQ(bone->LocalPosition().x, isApplied ? 1 : 0) << what;
    }
}

TEST_F(EditorTest, UnknownBoneInTemplateIsSkipped) {
    const std::vector<BoneItem> items{MoveBone("tail", {1, 2, 3}), MoveBone("left", {1, 2, 3})};
    editor.CustomizeAvatarByTemplate(ControlItem::CONTROL_BODY, data, items, {}, addCode, /*divisor=*/1);
    EXPECT_EQ(left->LocalPosition(), Vector3(1, 2, 3));
    EXPECT_THAT(codes, ElementsAre(Succeeded));
}

// --- Errors

TEST_F(BodyFaceTest, SkeletonWithoutBonesCannotBeShaped) {
    const AvatarBonesData noBones{};
    const std::vector<BoneItem> items{MoveBone("nose", {1, 2, 3})};
    Maker::MakeBodyFace(noBones.BoneDic, &root, ShapeText("nose", "(1,2,3)"), addCode);
    Maker::MakeBodyFace(noBones, items, addCode);
    CustomizeAvatar::CustomizeAvatarService().CustomizeAvatarByTemplate(ControlItem::CONTROL_BODY, noBones,
                                                                        items, {}, addCode, /*divisor=*/1);
    EXPECT_THAT(codes, ElementsAre(Failed, Failed, Failed));
    const std::string fault = "boneDic, boneArr or nameDic invalid!!\n ";
    EXPECT_THAT(log,
                ElementsAre(StartsWith("@AvatarBodyFaceMaker Refresh Error, " + fault),
                            StartsWith("@AvatarBodyFaceMaker MakeBodyFace Error, " + fault),
                            StartsWith("@CustomizeAvatarService CustomizeAvatarByTemplate Error, " + fault)));
}

}  // namespace Telvo::Zuzi::QEL::Avatar
