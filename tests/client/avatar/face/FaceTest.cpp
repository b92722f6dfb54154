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

/// Fixture with the bones of a face and of its hair, in their start pose. A figure that uses `table` has two
/// face points: the jaw, and the pair of eyes.
class FaceTest : public engine::test::SceneTest {
protected:
    static Transform& AddBone(const std::string& name, SceneObject* parent, Vector3 position = {},
                              Vector3 euler = {}) {
        Transform& bone = SceneObject::Create(name, parent)->Transform();
        bone.SetLocalPosition(position);
        bone.SetLocalEuler(euler);
        return bone;
    }
    /// Returns data that moves the face point `name` away from its start position by `offset`.
    static BonePointData MovePoint(const std::string& name, AxisValueData offset) {
        return {{name}, {{offset, {}, {}}}};
    }

    SceneObject* root = SceneObject::Create("Root");
    SceneObject* head = SceneObject::Create("Head");
    Transform& jaw = AddBone("Jaw (1)", root, {0, 1, 0}, {0, 10, 0});
    Transform& hairJaw = AddBone("Hair_Jaw", root);
    Transform& left = AddBone("left_eye", root, {-1, 0, 0}, {0, 10, 0});
    Transform& right = AddBone("right_eye", root, {1, 0, 0}, {0, -10, 0});
    Transform& hairLeft = AddBone("Hair_left_eye", root);
    Transform& hairRight = AddBone("right_left_eye", root);
    const std::vector<NodeInfoData> table = {{2, "Head/left_eye;Head/right_eye"}, {1, "Head/Jaw"}};
};

TEST_F(FaceTest, PairMovesAsMirrorImages) {
    FigureObject figure(GenderType::Female, head, &root->Transform(), table);
    EXPECT_FALSE(head->Active()) << "a new figure must hide its head";
    FigureBonePoint& eyes = *figure.Point()[1];
    EXPECT_EQ(eyes.NodeName, "left_eye");

    // The offset counts from the start position, so setting it twice changes nothing more.
    for (int i = 0; i < 2; ++i) eyes.RChangePositionX(0.5f);
    EXPECT_EQ(left.LocalPosition(), Vector3(-0.5f, 0, 0));
    EXPECT_EQ(right.LocalPosition(), Vector3(0.5f, 0, 0));
    // The bones of the hair follow those of the face.
    EXPECT_EQ(hairLeft.LocalPosition(), left.LocalPosition());
    EXPECT_EQ(hairRight.LocalPosition(), right.LocalPosition());

    // An absolute value replaces the offset.
    eyes.AChangePositionX(2);
    EXPECT_EQ(left.LocalPosition().x, -2);
    EXPECT_EQ(right.LocalPosition().x, 2);

    // Of the rotation, only an offset is mirrored. An absolute roll is the same for both.
    eyes.RChangeRotationZ(10);
    EXPECT_EQ(left.LocalEuler(), Vector3(0, 10, 10));
    EXPECT_EQ(right.LocalEuler(), Vector3(0, 350, 350));
    eyes.AChangeRotationZ(10);
    EXPECT_EQ(left.LocalEuler().z, 10);
    EXPECT_EQ(right.LocalEuler().z, 10);

    const auto unknown = AxisXYZType(3);  // one more than Z
    EXPECT_THROW(eyes.GetAxisEvent(Position, unknown)(1), std::out_of_range);
}

TEST_F(FaceTest, PointStillChangesAfterItsHairBoneIsDestroyed) {
    FigureObject figure(GenderType::Female, head, &root->Transform(), table);
    hairJaw.Owner().Destroy();
    figure.Point()["Jaw (1)"]->RChangeScaleY(1);
    EXPECT_EQ(jaw.LocalScale(), Vector3(1, 2, 1));
}

TEST_F(FaceTest, ValuesAreConvertedWithStartPose) {
    const BoneNodes bones(&root->Transform());
    BonePointMethodsB::FigureBonePoint_Centre centreB({}, jaw, bones);
    BonePointMethodsA::FigureBonePoint_Centre centreA({}, jaw, bones);
    BonePointMethodsB::FigureBonePoint_LR pairB({}, left, right);
    BonePointMethodsA::FigureBonePoint_LR pairA({}, left, right);

    // Each row converts the number 3. The comments show how it's combined with the bone's value in the start
    // pose, which the fixture sets: 10 degrees about y for both bones, y = 1 for the jaw, x = -1 for the eye.
    const struct {
        const char* name;
        const FigureBonePoint& point;
        AxisType axis;
        AxisXYZType xyz;
        double form, value;
    } cases[] = {
        {"centre B, rotation y", centreB, Rotation, Y, -7, -7},  // 3 - 10, 3 - 10
        {"centre A, rotation y", centreA, Rotation, Y, -7, 13},  // 3 - 10, 3 + 10
        {"pair B, rotation y", pairB, Rotation, Y, 7, -7},       // 10 - 3, 3 - 10
        {"pair A, rotation y", pairA, Rotation, Y, 7, -13},      // 10 - 3, -3 - 10
        {"pair B, position x", pairB, Position, X, -2, 4},       // -3 - (-1), 3 - (-1)
        {"pair A, position x", pairA, Position, X, -2, -2},      // -3 - (-1), -3 - (-1)
        {"pair B, rotation z", pairB, Rotation, Z, -3, 3},       // -3 - 0, 3 - 0
        {"centre B, position y", centreB, Position, Y, 4, 2},    // 3 + 1, 3 - 1
        {"centre A, position y", centreA, Position, Y, 4, 2},    // 3 + 1, 3 - 1
        {"pair A, scale x", pairA, Scale, X, 4, 2},              // 3 + 1, 3 - 1
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.name);
        EXPECT_NEAR(one.point.GetFormValue(one.axis, one.xyz, 3), one.form, 1e-5);
        EXPECT_NEAR(one.point.GetPointValue(one.axis, one.xyz, 3), one.value, 1e-5);
    }
}

TEST_F(FaceTest, CentrePointOfVariantAMovesItsHairBone) {
    const BoneNodes bones(&root->Transform());
    BonePointMethodsA::FigureBonePoint_Centre point({}, jaw, bones);
    point.RChangePositionY(1);
    EXPECT_EQ(hairJaw.LocalPosition(), Vector3(0, 2, 0));
}

TEST_F(FaceTest, OnlyCompleteDataResetsPointsThatItDoesNotName) {
    FigureObject figure(GenderType::Male, head, &root->Transform(), table);
    figure.SetPartBone(MovePoint("left_eye", {0, 1, 0}));
    figure.SetPartBone(MovePoint("Jaw (1)", {0, 0, 3}));
    EXPECT_EQ(left.LocalPosition(), Vector3(-1, 1, 0));
    EXPECT_EQ(jaw.LocalPosition(), Vector3(0, 1, 3));
    EXPECT_THAT(log, testing::IsEmpty());

    figure.SetAllBone(MovePoint("Jaw (1)", {0, 0, 3}));
    EXPECT_EQ(left.LocalPosition(), Vector3(-1, 0, 0));
    EXPECT_EQ(jaw.LocalPosition(), Vector3(0, 1, 3));
    EXPECT_THAT(log, ElementsAre("节点left_eye不在数据中！"));
}

TEST_F(FaceTest, DamagedDataLeavesPointsInStartPose) {
    FigureObject figure(GenderType::Male, head, &root->Transform(), table);
    figure.SetPartBone(MovePoint("Jaw (1)", {0, 0, 3}));

    // The jaw has too few values, the eyes have none, and there is no face point "tail".
    figure.SetPartBone({{"Jaw (1)", "left_eye", "tail"}, {{{0, 5, 0}}}});
    EXPECT_EQ(jaw.LocalPosition(), Vector3(0, 1, 0));

    // The number is too large for a position.
    figure.SetPartBone(MovePoint("left_eye", {1e300, 0, 0}));
    EXPECT_EQ(left.LocalPosition(), Vector3(-1, 0, 0));
}

TEST_F(FaceTest, SliderTurnsPointAndStoresItsOffset) {
    FigureObject figure(GenderType::Male, head, &root->Transform(), table);
    FigureBonePoint& eyes = *figure.Point()["left_eye"];
    // Store an offset of 0 for each axis.
    figure.SetPartBone(MovePoint("left_eye", {}));

    constexpr int32_t SliderOfY = 1;
    eyes.OptionAxisType = Rotation;
    eyes.ChangeForm(SliderOfY, 5);
    EXPECT_EQ(left.LocalEuler().y, 15);  // the start pose has 10 degrees
    EXPECT_EQ((*eyes.AxisValueDatas)[static_cast<size_t>(Rotation)].y, 5);
}

TEST_F(FaceTest, DamagedRowsOfTableGiveNoPoints) {
    FigureObject figure(0, head, &root->Transform(),
                        {{1, "a;b;c"},               // three bones
                         {2, "Head/Tail"},           // no such bone
                         {0, "Jaw"},                 // ids count from 1
                         {4, "Jaw x"},               // no such bone
                         {4, "left_eye;right_eye"},  // the only good row
                         {5, ""}});                  // no bone at all
    EXPECT_EQ(log.size(), 5u);
    EXPECT_EQ(log.front(), "格式有问题：a;b;c");
    EXPECT_TRUE(figure.Point()[3]);  // the point with the id 4
    EXPECT_FALSE(figure.Point()[0]);
    EXPECT_FALSE(figure.Point()[-1]);
    EXPECT_FALSE(figure.Point()["Tail"]);

    // Must not fail because of the missing points.
    figure.SetAllBone({});
}

/// Fixture with a figure, and with a hairstyle that brings bones of its own. `part` is the figure's part that
/// shows hairstyles; it doesn't show this one yet.
class HairPartTest : public FaceTest {
protected:
    HairPartTest() {
        part.Parent = head;
        mesh.SetRootBone(&AddBone("Root", hair));
        mesh.bones = {&twin, nullptr, &strand, &own};
    }

    FigureObject figure{GenderType::Female, head, &root->Transform(), table};
    FigureMeshPart part{figure, 1};
    SceneObject* hair = SceneObject::Create("Hair");
    SkinnedMeshRenderer& mesh = *hair->AddComponent<SkinnedMeshRenderer>();
    /// The figure has no bone for `own`.
    Transform& own = AddBone("Hair_left_eye2", hair);
    /// The figure has a bone with the same name.
    Transform& twin = AddBone("left_eye", hair);
    /// The figure has a bone with the same name, but without the "x_".
    Transform& strand = AddBone("x_left_eye", hair);
};

TEST_F(HairPartTest, MeshUsesBonesOfFigureThatHaveTheSameName) {
    part.SetPartMeshData(hair);
    EXPECT_EQ(hair->Parent(), head);
    EXPECT_EQ(mesh.RootBone(), &root->Transform());
    EXPECT_THAT(mesh.bones, ElementsAre(&left, nullptr, &strand, &own));
    EXPECT_THAT(log, ElementsAre("该对象Hair的第1号节点为空！"));
}

TEST_F(HairPartTest, OtherBoneOfMeshFollowsItsFaceBone) {
    // Makes SetPartBoneData() public.
    class EyesPart : public FigureBonePart {
    public:
        using FigureBonePart::FigureBonePart;
        using FigureBonePart::SetPartBoneData;
    };
    part.SetPartMeshData(hair);
    figure.SetAction(true);

    // The point 2 is the pair of eyes. There is no point 7.
    EyesPart({figure, 2, {2, 7}}).SetPartBoneData(MovePoint("left_eye", {0, 4, 0}));
    app.RunFrame(0.01);
    EXPECT_EQ(strand.LocalPosition(), Vector3(-1, 4, 0));
}

TEST_F(HairPartTest, MeshThatIsShownAgainKeepsItsBones) {
    part.SetPartMeshData(hair);
    figure.SetAction(true);
    mesh.bones = {&twin};

    part.SetPartMeshData(nullptr);
    EXPECT_FALSE(hair->Active());

    part.SetPartMeshData(hair);
    EXPECT_TRUE(hair->Active());
    EXPECT_THAT(mesh.bones, ElementsAre(&twin));
}

TEST_F(HairPartTest, PartWithoutColoursIsTransparentAndIgnoresNewColour) {
    part.SetPartMeshData(hair);
    EXPECT_EQ(part.GetColor(), engine::Colour::Clear());
    part.SetColor(3);
}

TEST_F(FaceTest, OldModelFindsPairByEndOfNamesAndMovesItAsMirrorImages) {
    Transform &eyeL = AddBone("eye_L", root, {-1, 0, 0}), &eyeR = AddBone("eye_R", root, {1, 0, 0});
    Transform &hairL = AddBone("Hair_eye_L", root), &hairR = AddBone("Hair_eye_R", root);
    // Only the second row gives a point. The last one says "Jaw", but the bone's name is "Jaw (1)".
    Old::ModelObject model(1, &root->Transform(), "Head", {{9, "a;b;c"}, {9, "a/eye_L;a/eye_R"}, {9, "Jaw"}});
    EXPECT_EQ(model.Points.size(), 3u);
    EXPECT_FALSE(model.Points[2]);
    EXPECT_TRUE(model.GetPoint("eye_L")->IsLR);

    model.SetPartFace(MovePoint("eye_L", {0.5, 0, 0}));
    EXPECT_EQ(eyeL.LocalPosition().x, -0.5f);
    EXPECT_EQ(eyeR.LocalPosition().x, 0.5f);
    EXPECT_EQ(hairL.LocalPosition(), eyeL.LocalPosition());
    EXPECT_EQ(hairR.LocalPosition(), eyeR.LocalPosition());
    EXPECT_EQ(model.GetPointValue("eye_L", Position, X, 3), 4);  // from the start position, -1, to 3

    // Data without any points reset the face.
    model.SetWholeFace({});
    EXPECT_EQ(eyeR.LocalPosition().x, 1);
}

}  // namespace LOM::Ivra
