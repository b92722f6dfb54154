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
using Maker = AvatarBodyFaceMaker;

/// Numbers that stand for "no change".
constexpr float Lowest = UnsetNumber, Highest = -UnsetNumber;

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
    /// Returns a text that shapes one bone and sets the root's height to half a metre.
    static std::string ShapeText(const std::string& name, const std::string& position,
                                 const std::string& rotation = "", const std::string& scale = "") {
        return R"({"0":{"controlname":")" + name + R"(","position":")" + position + R"(","rotation":")" +
               rotation + R"(","scale":")" + scale + R"("}}#0.5#)";
    }
    /// Shapes the bones with this text, whose numbers are divided by `divisor`. Returns the callback's code,
    /// or 0 if the callback isn't called exactly once.
    int32_t ApplyText(const std::string& text, float divisor = 10000) {
        codes.clear();
        Maker::MakeBodyFace(data.BoneDic, &root, text, addCode, divisor);
        return codes.size() == 1 ? codes[0] : 0;
    }

    Transform& root = SceneObject::Create("root")->Transform();
    AvatarBonesData data;
    std::vector<int32_t> codes;
    Maker::Callback addCode = [this](int32_t code) { codes.push_back(code); };
};

TEST_F(BodyFaceTest, TextSetsPositionRotationAndScaleOfBone) {
    Transform* nose = AddBone("nose");
    const std::string text =
        ShapeText("nose", " (10000, 20000, 30000) ", "(1000000,200000,300000)", "(20000,,5e3)");
    EXPECT_EQ(ApplyText(text), Succeeded);
    EXPECT_EQ(nose->LocalPosition(), Vector3(1, 2, 3));
    EXPECT_EQ(nose->LocalEuler(), Vector3(100, 20, 30));
    EXPECT_EQ(nose->LocalScale(), Vector3(2, 0, 0.5f));
    EXPECT_EQ(root.LocalPosition(), Vector3(0, 0.5f, 0));
}

TEST_F(BodyFaceTest, TextWithoutItsEndChangesNothing) {
    Transform* nose = AddBone("nose");
    const std::string text = ShapeText("nose", "(10000,20000,30000)");
    const std::string withoutEnd = text.substr(0, text.size() - 1);
    EXPECT_EQ(ApplyText(withoutEnd), Succeeded);
    EXPECT_EQ(nose->LocalPosition(), Vector3());
    EXPECT_EQ(root.LocalPosition(), Vector3());
}

TEST_F(BodyFaceTest, TextChangesBonesEvenWithoutRoot) {
    Transform* nose = AddBone("nose");
    nose->SetLocalPosition({1, 2, 3});
    Maker::MakeBodyFace(data.BoneDic, nullptr, ShapeText("nose", "(0,0,0)"), addCode);
    EXPECT_EQ(nose->LocalPosition(), Vector3());
}

TEST_F(BodyFaceTest, MissingOrHugeNumbersLeaveBoneWhereItIs) {
    Transform* nose = AddBone("nose");
    // The bone starts at (7, 7, 7).
    const struct {
        const char *about, *position;
        Vector3 expected;
    } cases[] = {
        {"empty", "", {7, 7, 7}},
        {"two numbers", "(1,2)", {7, 7, 7}},
        {"a space", " ", {7, 7, 7}},
        {"only a bracket", "(", {7, 7, 7}},
        {"four numbers", "(1,2,3,4)", {7, 7, 7}},
        {"empty numbers count as 0", "(,,)", {0, 0, 0}},
        {"what is no number counts as 0", "(x,10000,+20000)", {0, 1, 2}},
        {"too large for a float", "(1e39,10000,-1e999)", {7, 1, 7}},
        {"the lowest float stands for no change", "(-3.4028235E+38,20000,20000)", {7, 2, 2}},
    };
    for (const auto& [about, position, expected] : cases) {
        SCOPED_TRACE(about);
        nose->SetLocalPosition({7, 7, 7});
        EXPECT_EQ(ApplyText(ShapeText("nose", position)), Succeeded);
        EXPECT_EQ(nose->LocalPosition(), expected);
    }
}

TEST_F(BodyFaceTest, DivisorNearZeroKeepsBoneFinite) {
    Transform* nose = AddBone("nose");
    nose->SetLocalPosition({7, 7, 7});
    const std::string text = ShapeText("nose", "(0,10000,10000)", "(1000,0,1000)", "(1000,0,1000)");
    for (const float divisor : {0.0f, 1e-38f}) {
        EXPECT_EQ(ApplyText(text, divisor), Succeeded);
        for (const Vector3 value : {nose->LocalPosition(), nose->LocalEuler(), nose->LocalScale()})
            EXPECT_TRUE(std::isfinite(value.x + value.y + value.z));
    }
}

TEST_F(BodyFaceTest, DamagedTextChangesNothingAndIsLogged) {
    Transform* nose = AddBone("nose");
    const std::string good = ShapeText("nose", "(1,1,1)");
    // Each row replaces `from` in the good text by `to`.
    const struct {
        const char *damage, *from, *to;
    } cases[] = {
        {"bones count from 1", "\"0\"", "\"1\""},
        {"a number is left out", "}}", "},\"2\":{}}"},
        {"a bone without values", "}}", "},\"1\":{}}"},
        {"no scale", "scale", "size"},
        {"a position that is no text", "\"(1,1,1)\"", "1"},
        {"a missing bracket", "}}", "}"},
        {"a height that is no number", "#0.5", "#high"},
        {"a height too large for a float", "#0.5", "#1e99"},
        {"no height", "#0.5", "#"},
        {"nothing but separators", good.c_str(), "##"},
        {"an array of bones", good.c_str(), "[]#0#"},
    };
    for (const auto& [damage, from, to] : cases) {
        SCOPED_TRACE(damage);
        EXPECT_EQ(ApplyText(engine::ReplaceAll(good, from, to), 1), Failed);
        EXPECT_EQ(nose->LocalPosition(), Vector3());
        EXPECT_EQ(log.size(), 1u);
        log.clear();
    }
}

TEST_F(BodyFaceTest, SkeletonWithoutBonesFailsAndIsLogged) {
    EXPECT_EQ(ApplyText(ShapeText("nose", "(1,1,1)")), Failed);
    EXPECT_THAT(log, testing::ElementsAre(testing::StartsWith(
                         "@AvatarBodyFaceMaker Refresh Error, boneDic, boneArr or nameDic invalid!!\n ")));
}

TEST_F(BodyFaceTest, BoneIsFoundInArrayOnlyIfThereIsNoMap) {
    Transform *nose = AddBone("nose"), *jaw = AddBone("jaw");
    const Maker::BoneList list{nose, jaw};
    // The array has no bones for the indices of "ear" and "eye".
    const Maker::NameIndex index{{"jaw", 1}, {"ear", 2}, {"eye", -1}};
    EXPECT_EQ(Maker::GetBoneFromParam("jaw", {}, list, index), jaw);
    EXPECT_EQ(Maker::GetBoneFromParam("ear", {}, list, index), nullptr);
    EXPECT_EQ(Maker::GetBoneFromParam("eye", {}, list, index), nullptr);

    // This map has only the nose.
    EXPECT_EQ(Maker::GetBoneFromParam("jaw", {{"nose", nose}}, list, index), nullptr);

    Maker::MakeBodyFace(list, index, &root, ShapeText("jaw", "(10000,0,0)"), addCode);
    EXPECT_EQ(jaw->LocalPosition(), Vector3(1, 0, 0));
}

TEST_F(BodyFaceTest, DestroyedBoneIsSkipped) {
    AddBone("nose");
    AddBone("jaw")->Owner().Destroy();
    EXPECT_EQ(ApplyText(ShapeText("jaw", "(0,0,0)")), Succeeded);
}

TEST_F(BodyFaceTest, RootIsRaisedByHeightOfFootAboveToe) {
    data.RotateRoot = &root;
    data.Footsteps = AddBone("foot");
    data.Footsteps->SetLocalPosition({0, 3, 0});
    // Without a toe, the root stays where it is.
    Maker::MakeBodyFace(data, {}, addCode);
    EXPECT_EQ(root.LocalPosition(), Vector3());

    // Add a toe, and put it at the height 1, which is 2 below the foot.
    data.Foottoe = AddBone("toe");
    const std::vector<BoneItem> items{{.controlName = "toe",
                                       .position = {Lowest, 10000, Lowest},
                                       .rotation = UnsetVector,
                                       .scale = UnsetVector}};
    Maker::MakeBodyFace(data, items, addCode);
    EXPECT_EQ(root.LocalPosition(), Vector3(0, 2, 0));

    // Without any bones, the function fails.
    Maker::MakeBodyFace(AvatarBonesData(), items, addCode);
    EXPECT_THAT(codes, testing::ElementsAre(Succeeded, Succeeded, Failed));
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

TEST_F(BodyFaceTest, ResetChangesOnlyChosenBones) {
    Transform *nose = AddBone("nose"), *arm = AddBone("arm"), *hidden = AddBone("hidden");
    nose->SetLocalEuler({350, 0, 0});
    Model model;
    model.root = &root;
    // The bones' present pose, with the scale 1, becomes the rest pose.
    AvatarBoneIniData::InitBoneData(model.StaticId(), root, 10000);
    hidden->Owner().SetActive(false);

    // Scales all bones by 2, then resets the bones that `arguments` choose. Returns the scales of the nose,
    // the arm and the hidden bone.
    const auto scalesAfterReset = [&](auto&&... arguments) {
        constexpr int32_t AllAxes = 3;
        for (Transform* bone : {nose, arm, hidden}) Maker::SetLocalScale(bone, 2, AllAxes);
        AvatarBoneUtils::ResetBone(arguments...);
        return std::vector<float>{nose->LocalScale().x, arm->LocalScale().x, hidden->LocalScale().x};
    };
    using testing::ElementsAre;

    // Reset only the face, only the body, or neither of them. Hidden bones always keep their scale.
    const std::set<std::string> face{"nose"};
    EXPECT_THAT(scalesAfterReset(&model, ControlItem::CONTROL_HEAD, face), ElementsAre(1, 2, 2));
    EXPECT_THAT(scalesAfterReset(&model, ControlItem::CONTROL_BODY, face), ElementsAre(2, 1, 2));
    EXPECT_THAT(scalesAfterReset(&model, ControlItem::CONTROL_DEFAULT, face), ElementsAre(2, 2, 2));

    // Reset the whole avatar, also its rotations.
    nose->SetLocalEuler({1, 2, 3});
    EXPECT_THAT(scalesAfterReset(&model), ElementsAre(1, 1, 2));
    EXPECT_EQ(nose->LocalEuler(), Vector3(350, 0, 0));

    // Without an avatar, nothing changes.
    EXPECT_THAT(scalesAfterReset(nullptr), ElementsAre(2, 2, 2));
}

// --- CustomizeAvatarService

TEST_F(BodyFaceTest, PairOfBonesGetsMirroredOrEqualValues) {
    using Symmetry = CustomizeAvatar::Protocol::SYMMETRY_TYPE;
    constexpr Symmetry Mirrored = Symmetry::SYMMETRY_TYPE_0, Equal = Symmetry::SYMMETRY_TYPE_1;
    constexpr int32_t X = 0, Y = 1, AllAxes = 3, NoAxis = 4;
    CustomizeAvatar::CustomizeAvatarService editor;
    Transform *left = AddBone("left"), *right = AddBone("right");

    editor.SetBonePosition(left, right, 0.01f, X, Mirrored);
    EXPECT_EQ(left->LocalPosition().x, 0.01f);
    EXPECT_EQ(right->LocalPosition().x, -0.01f);
    editor.SetBonePosition(left, right, 0.02f, X, Equal);
    EXPECT_EQ(right->LocalPosition().x, 0.02f);

    // The right bone is also turned without the left one.
    editor.SetBoneRotation(nullptr, right, 15, Y, Mirrored);
    EXPECT_NEAR(right->LocalEuler().y, 345, 1e-3);

    // But the scale changes only with a left bone, an axis and a number.
    editor.SetBoneScale(nullptr, right, 1.1f, AllAxes, Equal);
    editor.SetBoneScale(left, right, 3, NoAxis, Equal);
    editor.SetBoneScale(left, right, Highest, AllAxes, Mirrored);
    EXPECT_EQ(right->LocalScale(), Vector3::One());
    editor.SetBoneScale(left, right, 2, AllAxes, Equal);
    EXPECT_EQ(right->LocalScale(), Vector3(2, 2, 2));
}

TEST_F(BodyFaceTest, TemplateMovesBonesOfChosenKindAndItemsMarkedForIt) {
    using Type = ControlItem::ControlType;
    CustomizeAvatar::CustomizeAvatarService editor;
    // `nose` is a bone of the face, but its item is marked for the body. `arm` is a bone of the body, but its
    // item is marked for the head. `leg` is a bone of the body, and its item is marked for the body. There is
    // no bone "tail".
    Transform *nose = AddBone("nose"), *arm = AddBone("arm"), *leg = AddBone("leg");
    const std::set<std::string> face{"nose"};
    const auto moveToOne = [](const char* name, Type type) {
        return BoneItem{name, type, {10000, 0, 0}, UnsetVector, UnsetVector};
    };
    const std::vector<BoneItem> items{
        moveToOne("nose", Type::CONTROL_BODY), moveToOne("arm", Type::CONTROL_HEAD),
        moveToOne("leg", Type::CONTROL_BODY), moveToOne("tail", Type::CONTROL_HEAD)};

    const struct {
        Type type;
        bool movesNose, movesArm, movesLeg;
    } cases[] = {{Type::CONTROL_HEAD, true, true, false},
                 {Type::CONTROL_BODY, true, true, true},
                 {Type::CONTROL_DEFAULT, false, false, false}};
    for (const auto& [type, movesNose, movesArm, movesLeg] : cases) {
        for (Transform* bone : {nose, arm, leg}) bone->SetLocalPosition({});
        editor.CustomizeAvatarByTemplate(type, data, items, face, addCode, 10000);
        EXPECT_EQ(nose->LocalPosition().x, movesNose) << type;
        EXPECT_EQ(arm->LocalPosition().x, movesArm) << type;
        EXPECT_EQ(leg->LocalPosition().x, movesLeg) << type;
    }

    // Without a skeleton, the function fails.
    editor.CustomizeAvatarByTemplate(Type::CONTROL_HEAD, {}, items, {}, addCode, 10000);
    EXPECT_THAT(codes, testing::ElementsAre(Succeeded, Succeeded, Succeeded, Failed));
}

}  // namespace Telvo::Zuzi::QEL::Avatar
