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

constexpr float Lowest = UnsetNumber, Highest = -UnsetNumber;

/// Fixture with a skeleton: `root`, and the bones that tests add below it. `answers` gets the codes with
/// which MakeBodyFace() calls its callback.
class BodyFaceTest : public engine::test::SceneTest {
protected:
    Transform* Bone(const std::string& name) {
        Transform& bone = SceneObject::Create(name, &root.Owner())->Transform();
        data.BoneDic[name] = &bone;
        return &bone;
    }
    /// Returns a text that shapes one bone and sets the root's height to half a metre.
    static std::string Text(const std::string& name, const std::string& position,
                            const std::string& rotation = "", const std::string& scale = "") {
        return R"({"0":{"controlname":")" + name + R"(","position":")" + position + R"(","rotation":")" +
               rotation + R"(","scale":")" + scale + R"("}}#0.5#)";
    }
    int32_t Shape(const std::string& text, float factor = 10000) {
        answers.clear();
        Maker::MakeBodyFace(data.BoneDic, &root, text, answer, factor);
        return answers.size() == 1 ? answers[0] : 0;
    }

    Transform& root = SceneObject::Create("root")->Transform();
    AvatarBonesData data;
    std::vector<int32_t> answers;
    Maker::Callback answer = [this](int32_t code) { answers.push_back(code); };
};

TEST_F(BodyFaceTest, ATextGivesABoneItsPlaceTurnAndSize) {
    Transform* nose = Bone("nose");
    const std::string text =
        Text("nose", " (10000, 20000, 30000) ", "(1000000,200000,300000)", "(20000,,5e3)");
    EXPECT_EQ(Shape(text.substr(0, text.size() - 1)), 1) << "without its end it stands for no change";
    EXPECT_EQ(nose->LocalPosition(), Vector3());
    EXPECT_EQ(root.LocalPosition(), Vector3());
    EXPECT_EQ(Shape(text), 1);
    EXPECT_EQ(nose->LocalPosition(), Vector3(1, 2, 3));
    EXPECT_EQ(nose->LocalEuler(), Vector3(100, 20, 30));
    EXPECT_EQ(nose->LocalScale(), Vector3(2, 0, 0.5f));
    EXPECT_EQ(root.LocalPosition(), Vector3(0, 0.5f, 0));
    Maker::MakeBodyFace(data.BoneDic, nullptr, Text("nose", "(0,0,0)"), answer);
    EXPECT_EQ(nose->LocalPosition(), Vector3()) << "a missing root keeps nothing from the bones";
}

TEST_F(BodyFaceTest, WhatATextLeavesOutStays) {
    Transform* nose = Bone("nose");
    const std::string lowest = "(-3.4028235E+38,20000,20000)";
    const std::pair<const char*, Vector3> cases[] = {{"", {7, 7, 7}},
                                                     {"(1,2)", {7, 7, 7}},
                                                     {" ", {7, 7, 7}},
                                                     {"(", {7, 7, 7}},
                                                     {"(,,)", {0, 0, 0}},
                                                     {"(x,10000,+20000)", {0, 1, 2}},
                                                     {"(1,2,3,4)", {7, 7, 7}},
                                                     {"(1e39,10000,-1e999)", {7, 1, 7}},
                                                     {lowest.c_str(), {7, 2, 2}}};
    for (const auto& [position, expected] : cases) {
        nose->SetLocalPosition({7, 7, 7});
        EXPECT_EQ(Shape(Text("nose", position)), 1) << position;
        EXPECT_EQ(nose->LocalPosition(), expected) << '"' << position << '"';
    }
    nose->SetLocalPosition({7, 7, 7});
    for (const float factor : {0.0f, 1e-38f}) {
        EXPECT_EQ(Shape(Text("nose", "(0,10000,10000)", "(1000,0,1000)", "(1000,0,1000)"), factor), 1);
        for (const Vector3 value : {nose->LocalPosition(), nose->LocalEuler(), nose->LocalScale()})
            EXPECT_TRUE(std::isfinite(value.x + value.y + value.z));
    }
}

TEST_F(BodyFaceTest, ADamagedTextChangesNothingAndSaysSo) {
    Transform* nose = Bone("nose");
    const std::string good = Text("nose", "(1,1,1)");
    const std::pair<const char*, const char*> damages[] = {
        {"\"0\"", "\"1\""},   {"}}", "},\"2\":{}}"}, {"}}", "},\"1\":{}}"},  {"scale", "size"},
        {"\"(1,1,1)\"", "1"}, {"}}", "}"},           {"#0.5", "#high"},      {"#0.5", "#1e99"},
        {"#0.5", "#"},        {good.c_str(), "##"},  {good.c_str(), "[]#0#"}};
    for (const auto& [from, to] : damages) {
        const std::string text = engine::ReplaceAll(good, from, to);
        EXPECT_EQ(Shape(text, 1), -1) << text;
        EXPECT_EQ(nose->LocalPosition(), Vector3()) << text;
        EXPECT_EQ(log.size(), 1u);
        log.clear();
    }
    data.BoneDic.clear();
    EXPECT_EQ(Shape(good), -1);
    EXPECT_THAT(log, testing::ElementsAre(testing::StartsWith(
                         "@AvatarBodyFaceMaker Refresh Error, boneDic, boneArr or nameDic invalid!!\n ")));
}

TEST_F(BodyFaceTest, BonesAreSoughtInTheArrayOnlyWithoutAMap) {
    Transform *nose = Bone("nose"), *jaw = Bone("jaw");
    const Maker::BoneList list{nose, jaw};
    const Maker::NameIndex index{{"jaw", 1}, {"ear", 2}, {"eye", -1}};
    EXPECT_EQ(Maker::GetBoneFromParam("jaw", {}, list, index), jaw);
    EXPECT_EQ(Maker::GetBoneFromParam("ear", {}, list, index), nullptr);
    EXPECT_EQ(Maker::GetBoneFromParam("eye", {}, list, index), nullptr);
    EXPECT_EQ(Maker::GetBoneFromParam("jaw", {{"nose", nose}}, list, index), nullptr);
    Maker::MakeBodyFace(list, index, &root, Text("jaw", "(10000,0,0)"), answer);
    EXPECT_EQ(jaw->LocalPosition(), Vector3(1, 0, 0));
    jaw->Owner().Destroy();
    EXPECT_EQ(Shape(Text("jaw", "(0,0,0)")), 1);
}

TEST_F(BodyFaceTest, AListLeavesTheFeetOnTheGround) {
    data.RotateRoot = &root;
    data.Footsteps = Bone("foot");
    data.Footsteps->SetLocalPosition({0, 3, 0});
    Maker::MakeBodyFace(data, {}, answer);
    EXPECT_EQ(root.LocalPosition(), Vector3());
    data.Foottoe = Bone("toe");
    const std::vector<BoneItem> items{{.controlName = "toe",
                                       .position = {Lowest, 10000, Lowest},
                                       .rotation = UnsetVector,
                                       .scale = UnsetVector}};
    Maker::MakeBodyFace(data, items, answer);
    EXPECT_EQ(root.LocalPosition(), Vector3(0, 2, 0));
    Maker::MakeBodyFace(AvatarBonesData(), items, answer);
    EXPECT_THAT(answers, testing::ElementsAre(1, 1, -1));
}

// --- Reset to the rest pose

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

TEST_F(BodyFaceTest, FaceAndBodyGoBackToTheirRestSeparately) {
    Transform *nose = Bone("nose"), *arm = Bone("arm"), *hidden = Bone("hidden");
    nose->SetLocalEuler({350, 0, 0});
    Model model;
    model.root = &root;
    AvatarBoneIniData::InitBoneData(model.StaticId(), root, 10000);
    hidden->Owner().SetActive(false);
    const auto sizes = [&](auto&&... reset) {
        for (Transform* bone : {nose, arm, hidden}) Maker::SetLocalScale(bone, 2, 3);
        AvatarBoneUtils::ResetBone(reset...);
        return std::vector<float>{nose->LocalScale().x, arm->LocalScale().x, hidden->LocalScale().x};
    };
    const std::set<std::string> face{"nose"};
    using testing::ElementsAre;
    EXPECT_THAT(sizes(&model, ControlItem::CONTROL_HEAD, face), ElementsAre(1, 2, 2));
    EXPECT_THAT(sizes(&model, ControlItem::CONTROL_BODY, face), ElementsAre(2, 1, 2));
    EXPECT_THAT(sizes(&model, ControlItem::CONTROL_DEFAULT, face), ElementsAre(2, 2, 2));
    nose->SetLocalEuler({1, 2, 3});
    EXPECT_THAT(sizes(&model), ElementsAre(1, 1, 2));
    EXPECT_EQ(nose->LocalEuler(), Vector3(350, 0, 0));
    EXPECT_THAT(sizes(nullptr), ElementsAre(2, 2, 2));
}

// --- CustomizeAvatarService

TEST_F(BodyFaceTest, TwinsAreMirroredOrEqual) {
    CustomizeAvatar::CustomizeAvatarService editor;
    using CustomizeAvatar::Protocol::SYMMETRY_TYPE;
    Transform *left = Bone("left"), *right = Bone("right");
    editor.SetBonePosition(left, right, 0.01f, 0, SYMMETRY_TYPE::SYMMETRY_TYPE_0);
    EXPECT_EQ(left->LocalPosition().x, 0.01f);
    EXPECT_EQ(right->LocalPosition().x, -0.01f);
    editor.SetBonePosition(left, right, 0.02f, 0, SYMMETRY_TYPE::SYMMETRY_TYPE_1);
    EXPECT_EQ(right->LocalPosition().x, 0.02f);
    editor.SetBoneRotation(nullptr, right, 15, 1, SYMMETRY_TYPE::SYMMETRY_TYPE_0);
    EXPECT_NEAR(right->LocalEuler().y, 345, 1e-3);
    editor.SetBoneScale(nullptr, right, 1.1f, 3, SYMMETRY_TYPE::SYMMETRY_TYPE_1);
    editor.SetBoneScale(left, right, 3, 4, SYMMETRY_TYPE::SYMMETRY_TYPE_1);
    editor.SetBoneScale(left, right, Highest, 3, SYMMETRY_TYPE::SYMMETRY_TYPE_0);
    EXPECT_EQ(right->LocalScale(), Vector3::One());
    editor.SetBoneScale(left, right, 2, 3, SYMMETRY_TYPE::SYMMETRY_TYPE_1);
    EXPECT_EQ(right->LocalScale(), Vector3(2, 2, 2));
}

TEST_F(BodyFaceTest, ATemplateShapesTheFaceTheBodyOrWhatIsMarkedForIt) {
    using Type = ControlItem::ControlType;
    CustomizeAvatar::CustomizeAvatarService editor;
    // `nose` is a bone of the face, but its item is marked for the body. `arm` is a bone of the body, but its
    // item is marked for the head. `leg` is a bone of the body, and its item is marked for the body.
    Transform *nose = Bone("nose"), *arm = Bone("arm"), *leg = Bone("leg");
    const auto item = [](const char* name, Type type) {
        return BoneItem{name, type, {10000, 0, 0}, UnsetVector, UnsetVector};
    };
    const std::vector<BoneItem> items{item("nose", Type::CONTROL_BODY), item("arm", Type::CONTROL_HEAD),
                                      item("leg", Type::CONTROL_BODY), item("tail", Type::CONTROL_HEAD)};
    const std::tuple<Type, bool, bool, bool> cases[] = {{Type::CONTROL_HEAD, true, true, false},
                                                        {Type::CONTROL_BODY, true, true, true},
                                                        {Type::CONTROL_DEFAULT, false, false, false}};
    for (const auto& [type, moved, movedArm, movedLeg] : cases) {
        for (Transform* bone : {nose, arm, leg}) bone->SetLocalPosition({});
        editor.CustomizeAvatarByTemplate(type, data, items, {"nose"}, answer, 10000);
        EXPECT_EQ(nose->LocalPosition().x, moved) << type;
        EXPECT_EQ(arm->LocalPosition().x, movedArm) << type;
        EXPECT_EQ(leg->LocalPosition().x, movedLeg) << type;
    }
    editor.CustomizeAvatarByTemplate(Type::CONTROL_HEAD, {}, items, {}, answer, 10000);
    EXPECT_THAT(answers, testing::ElementsAre(1, 1, 1, -1));
}

}  // namespace Telvo::Zuzi::QEL::Avatar
