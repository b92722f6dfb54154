#include "client/avatar/face/BonePointMethods.h"
#include "client/avatar/face/FigurePart.h"
#include "client/avatar/face/ModelObject.h"
#include "client/avatar/kit/BlendShapeModel.h"
#include "tests/engine/scene/Recorder.h"

namespace LOM::Ivra {

using engine::SceneObject;
using engine::SkinnedMeshRenderer;
using engine::Transform;
using engine::Vector3;
using testing::ElementsAre;
using testing::HasSubstr;

constexpr auto X = AxisXYZType::X, Y = AxisXYZType::Y, Z = AxisXYZType::Z;
constexpr auto Position = AxisType::Position, Rotation = AxisType::Rotation, Scale = AxisType::Scale;

class FaceTest : public engine::test::SceneTest {
protected:
    Transform& Bone(const std::string& name, SceneObject* parent, Vector3 position = {}, Vector3 euler = {}) {
        Transform& bone = SceneObject::Create(name, parent)->Transform();
        bone.SetLocalPosition(position);
        bone.SetLocalEuler(euler);
        return bone;
    }
    /// Returns data that moves one point of the face by `position`.
    static BonePointData Data(const std::string& name, AxisValueData position) {
        return {{name}, {{position, {}, {}}}};
    }

    SceneObject* root = SceneObject::Create("Root");
    SceneObject* head = SceneObject::Create("Head");
    Transform& jaw = Bone("Jaw (1)", root, {0, 1, 0}, {0, 10, 0});
    Transform& hairJaw = Bone("Hair_Jaw", root);
    Transform& left = Bone("left_eye", root, {-1, 0, 0}, {0, 10, 0});
    Transform& right = Bone("right_eye", root, {1, 0, 0}, {0, -10, 0});
    Transform& hairLeft = Bone("Hair_left_eye", root);
    Transform& hairRight = Bone("right_left_eye", root);
    const std::vector<NodeInfoData> table = {{2, "Head/left_eye;Head/right_eye"}, {1, "Head/Jaw"}};
};

TEST_F(FaceTest, PairsMoveAsMirrorImagesAndOthersFollow) {
    FigureObject figure(GenderType::Female, head, &root->Transform(), table);
    EXPECT_FALSE(head->Active());
    FigureBonePoint& eyes = *figure.Point()[1];
    EXPECT_EQ(eyes.NodeName, "left_eye");
    for (int i = 0; i < 2; ++i) eyes.RChangePositionX(0.5f);
    EXPECT_EQ(left.LocalPosition(), Vector3(-0.5f, 0, 0));
    EXPECT_EQ(right.LocalPosition(), Vector3(0.5f, 0, 0));
    EXPECT_EQ(hairLeft.LocalPosition(), left.LocalPosition());
    EXPECT_EQ(hairRight.LocalPosition(), right.LocalPosition());
    eyes.AChangePositionX(2);
    EXPECT_EQ(left.LocalPosition().x, -2);
    EXPECT_EQ(right.LocalPosition().x, 2);
    eyes.RChangeRotationZ(10);
    EXPECT_EQ(left.LocalEuler(), Vector3(0, 10, 10));
    EXPECT_EQ(right.LocalEuler(), Vector3(0, 350, 350));
    eyes.AChangeRotationZ(10);
    EXPECT_EQ(left.LocalEuler().z, 10);
    EXPECT_EQ(right.LocalEuler().z, 10);

    hairJaw.Owner().Destroy();
    figure.Point()["Jaw (1)"]->RChangeScaleY(1);
    EXPECT_EQ(jaw.LocalScale(), Vector3(1, 2, 1));
    EXPECT_THROW(eyes.GetAxisEvent(Position, AxisXYZType(3))(1), std::out_of_range);
}

TEST_F(FaceTest, ValuesAreConvertedByTheStartPose) {
    const BoneNodes bones(&root->Transform());
    BonePointMethodsB::FigureBonePoint_Centre centreB({}, jaw, bones);
    BonePointMethodsA::FigureBonePoint_Centre centreA({}, jaw, bones);
    BonePointMethodsB::FigureBonePoint_LR pairB({}, left, right);
    BonePointMethodsA::FigureBonePoint_LR pairA({}, left, right);
    // In the start pose, `jaw` and `left` are turned by 10 degrees around y, and `left` is at x = -1.
    const struct {
        const FigureBonePoint& point;
        AxisType axis;
        AxisXYZType xyz;
        double form, value;
    } cases[] = {
        {centreB, Rotation, Y, -7, -7}, {centreA, Rotation, Y, -7, 13}, {pairB, Rotation, Y, 7, -7},
        {pairA, Rotation, Y, 7, -13},   {pairB, Position, X, -2, 4},    {pairA, Position, X, -2, -2},
        {pairB, Rotation, Z, -3, 3},    {centreB, Position, Y, 4, 2},   {centreA, Position, Y, 4, 2},
        {pairA, Scale, X, 4, 2},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(&one - cases);
        EXPECT_NEAR(one.point.GetFormValue(one.axis, one.xyz, 3), one.form, 1e-5);
        EXPECT_NEAR(one.point.GetPointValue(one.axis, one.xyz, 3), one.value, 1e-5);
    }
    centreA.RChangePositionY(1);
    EXPECT_EQ(hairJaw.LocalPosition(), Vector3(0, 2, 0));
}

TEST_F(FaceTest, ADataSetShapesAllOrOnlyWhatItNames) {
    FigureObject figure(GenderType::Male, head, &root->Transform(), table);
    figure.SetPartBone(Data("left_eye", {0, 1, 0}));
    figure.SetPartBone(Data("Jaw (1)", {0, 0, 3}));
    EXPECT_EQ(left.LocalPosition(), Vector3(-1, 1, 0));
    EXPECT_EQ(jaw.LocalPosition(), Vector3(0, 1, 3));
    EXPECT_THAT(log, testing::IsEmpty());
    figure.SetAllBone(Data("Jaw (1)", {0, 0, 3}));
    EXPECT_EQ(left.LocalPosition(), Vector3(-1, 0, 0));
    EXPECT_EQ(jaw.LocalPosition(), Vector3(0, 1, 3));
    EXPECT_THAT(log, ElementsAre("节点left_eye不在数据中！"));

    // Damaged data, as a service may send it: a name without values, too few values, an unknown point, and a
    // number that is too large.
    figure.SetPartBone({{"Jaw (1)", "left_eye", "tail"}, {{{0, 5, 0}}}});
    EXPECT_EQ(jaw.LocalPosition(), Vector3(0, 1, 0));
    figure.SetPartBone(Data("left_eye", {1e300, 0, 0}));
    EXPECT_EQ(left.LocalPosition(), Vector3(-1, 0, 0));

    FigureBonePoint& eyes = *figure.Point()["left_eye"];
    eyes.OptionAxisType = Rotation;
    eyes.ChangeForm(1, 5);
    EXPECT_EQ(left.LocalEuler().y, 15);
    EXPECT_EQ((*eyes.AxisValueDatas)[1].y, 5);
}

TEST_F(FaceTest, ADamagedTableLeavesPointsOut) {
    FigureObject figure(
        0, head, &root->Transform(),
        {{1, "a;b;c"}, {2, "Head/Tail"}, {0, "Jaw"}, {4, "Jaw x"}, {4, "left_eye;right_eye"}, {5, ""}});
    EXPECT_EQ(log.size(), 5u);
    EXPECT_EQ(log.front(), "格式有问题：a;b;c");
    EXPECT_TRUE(figure.Point()[3]);
    EXPECT_FALSE(figure.Point()[0]);
    EXPECT_FALSE(figure.Point()[-1]);
    EXPECT_FALSE(figure.Point()["Tail"]);
    figure.SetAllBone({});
}

TEST_F(FaceTest, AMeshIsBoundToTheFiguresBonesOnce) {
    class Part : public FigureBonePart {
    public:
        using FigureBonePart::FigureBonePart;
        using FigureBonePart::SetPartBoneData;
    };
    FigureObject figure(GenderType::Female, head, &root->Transform(), table);
    FigureMeshPart part(figure, 1);
    part.Parent = head;
    SceneObject* hair = SceneObject::Create("Hair");
    auto& mesh = *hair->AddComponent<SkinnedMeshRenderer>();
    Transform &own = Bone("Hair_left_eye2", hair), &twin = Bone("left_eye", hair),
              &strand = Bone("x_left_eye", hair);
    mesh.SetRootBone(&Bone("Root", hair));
    mesh.bones = {&twin, nullptr, &strand, &own};
    part.SetPartMeshData(hair);
    EXPECT_EQ(hair->Parent(), head);
    EXPECT_EQ(mesh.RootBone(), &root->Transform());
    EXPECT_THAT(mesh.bones, ElementsAre(&left, nullptr, &strand, &own));
    EXPECT_THAT(log, ElementsAre("该对象Hair的第1号节点为空！"));
    figure.SetAction(true);
    Part({figure, 2, {2, 7}}).SetPartBoneData(Data("left_eye", {0, 4, 0}));
    app.RunFrame(0.01);
    EXPECT_EQ(strand.LocalPosition(), Vector3(-1, 4, 0));

    mesh.bones = {&twin};
    part.SetPartMeshData(nullptr);
    EXPECT_FALSE(hair->Active());
    part.SetPartMeshData(hair);
    EXPECT_TRUE(hair->Active());
    EXPECT_THAT(mesh.bones, ElementsAre(&twin));

    EXPECT_EQ(part.GetColor(), engine::Colour::Clear());
    part.SetColor(3);
}

TEST_F(FaceTest, TheEarlierFigureTellsSidesByTheEndOfNames) {
    Transform &eyeL = Bone("eye_L", root, {-1, 0, 0}), &eyeR = Bone("eye_R", root, {1, 0, 0});
    Transform &hairL = Bone("Hair_eye_L", root), &hairR = Bone("Hair_eye_R", root);
    Old::ModelObject model(1, &root->Transform(), "Head", {{9, "a;b;c"}, {9, "a/eye_L;a/eye_R"}, {9, "Jaw"}});
    EXPECT_EQ(model.Points.size(), 3u);
    EXPECT_FALSE(model.Points[2]) << "it knows whole names only";
    EXPECT_TRUE(model.GetPoint("eye_L")->IsLR);
    model.SetPartFace(Data("eye_L", {0.5, 0, 0}));
    EXPECT_EQ(eyeL.LocalPosition().x, -0.5f);
    EXPECT_EQ(eyeR.LocalPosition().x, 0.5f);
    EXPECT_EQ(hairL.LocalPosition(), eyeL.LocalPosition());
    EXPECT_EQ(hairR.LocalPosition(), eyeR.LocalPosition());
    EXPECT_EQ(model.GetPointValue("eye_L", Position, X, 3), 4);
    model.SetWholeFace({});
    EXPECT_EQ(eyeR.LocalPosition().x, 1);
}

}  // namespace LOM::Ivra
