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
using testing::StartsWith;

constexpr auto X = AxisXYZType::X, Y = AxisXYZType::Y, Z = AxisXYZType::Z;
constexpr auto Position = AxisType::Position, Rotation = AxisType::Rotation, Scale = AxisType::Scale;

/// Fixture with a figure that has two face points: the jaw, and the pair of eyes.
class FaceTest : public engine::test::SceneTest {
protected:
    static Transform& AddBone(const std::string& name, SceneObject* parent, Vector3 position = {},
                              Vector3 euler = {}) {
        Transform& bone = SceneObject::Create(name, parent)->Transform();
        bone.SetLocalPosition(position);
        bone.SetLocalEuler(euler);
        return bone;
    }
    /// Returns a figure with a face point for each valid row of `table`.
    FigureObject CreateFigure(const std::vector<NodeInfoData>& table) {
        return FigureObject(GenderType::Female, head, &root->Transform(), table);
    }
    /// Returns data that move the face point `name` away from its start position.
    static BonePointData PositionOffset(const std::string& name, AxisValueData offset) {
        return {{name}, {{offset, {}, {}}}};
    }

    // The start pose: positions and, in degrees, rotations.
    static constexpr Vector3 JawStart{0, 1, 0}, LeftEyeStart{-1, 0, 0}, RightEyeStart{1, 0, 0};
    static constexpr Vector3 LeftEyeStartEuler{0, 10, 0}, RightEyeStartEuler{0, 350, 0};

    SceneObject* root = SceneObject::Create("Root");
    SceneObject* head = SceneObject::Create("Head");
    Transform& jaw = AddBone("Jaw", root, JawStart, {0, 10, 0});
    Transform& jawHair = AddBone("Hair_Jaw", root);
    Transform& leftEye = AddBone("left_eye", root, LeftEyeStart, LeftEyeStartEuler);
    Transform& rightEye = AddBone("right_eye", root, RightEyeStart, RightEyeStartEuler);
    Transform& leftEyeHair = AddBone("Hair_left_eye", root);
    Transform& rightEyeHair = AddBone("right_left_eye", root);
    FigureObject figure = CreateFigure({{2, "Head/left_eye;Head/right_eye"}, {1, "Head/Jaw"}});
};

TEST_F(FaceTest, HeadOfNewFigureIsHiddenUntilFigureIsShown) {
    EXPECT_FALSE(head->Active());
    figure.SetAction(true);
    EXPECT_TRUE(head->Active());
}

// --- The table of face points

TEST_F(FaceTest, EachRowGivesAPointAtItsIdMinusOne) {
    AddBone("Nose (1)", root);
    // The number after a bone's name doesn't count.
    for (const char* nose : {"Head/Nose", "Head/Nose (2)"}) {
        const FigureObject face =
            CreateFigure({{2, "Head/left_eye;Head/right_eye"}, {3, nose}, {1, "Head/Jaw"}});
        EXPECT_EQ(face.Point()[0]->NodeName, "Jaw");
        EXPECT_EQ(face.Point()[1]->NodeName, "left_eye");  // a pair has the name of its left bone
        ASSERT_TRUE(face.Point()[2]) << nose;
        EXPECT_EQ(face.Point()[2]->NodeName, "Nose (1)");
    }
}

TEST_F(FaceTest, InvalidRowGivesNoPointAndOneWarning) {
    const struct {
        const char* fault;
        NodeInfoData row;
        const char* warning;
    } cases[] = {
        {"three bones", {1, "Jaw;left_eye;right_eye"}, "格式有问题：Jaw;left_eye;right_eye"},  // "Bad format"
        {"an unknown bone", {1, "Head/Tail"}, "The figure has no bone for the face point Head/Tail"},
        {"no bone", {1, ""}, "The figure has no bone for the face point "},
        {"an id below 1", {0, "Jaw"}, "Ignoring the face point 0, Jaw"},
        {"the id of the eyes", {2, "Jaw"}, "Ignoring the face point 2, Jaw"},
    };
    for (const auto& [fault, row, warning] : cases) {
        SCOPED_TRACE(fault);
        log.clear();
        FigureObject face = CreateFigure({{2, "left_eye;right_eye"}, row});
        EXPECT_THAT(log, ElementsAre(StartsWith(warning)));
        EXPECT_EQ(face.Point()[1]->NodeName, "left_eye");
        EXPECT_FALSE(face.Point()[0]);
        EXPECT_FALSE(face.Point()[-1]);
        EXPECT_FALSE(face.Point()["Jaw"]);
        face.SetAllBone({});  // works without the missing point
    }
}

// --- Moving face points

TEST_F(FaceTest, EyesAndTheirHairMoveAsMirrorImages) {
    FigureBonePoint& eyes = *figure.Point()["left_eye"];
    // Set an offset from the start position. Setting it again changes nothing.
    for (int i = 0; i < 2; ++i) {
        eyes.RChangePositionX(0.25f);
        EXPECT_EQ(leftEye.LocalPosition(), LeftEyeStart + Vector3(0.25f, 0, 0));
        EXPECT_EQ(rightEye.LocalPosition(), RightEyeStart - Vector3(0.25f, 0, 0));
        EXPECT_EQ(leftEyeHair.LocalPosition(), LeftEyeStart + Vector3(0.25f, 0, 0));
        EXPECT_EQ(rightEyeHair.LocalPosition(), RightEyeStart - Vector3(0.25f, 0, 0));
    }

    // Set the position itself.
    eyes.AChangePositionX(2);
    EXPECT_EQ(leftEye.LocalPosition().x, -2);
    EXPECT_EQ(rightEye.LocalPosition().x, 2);
}

TEST_F(FaceTest, OnlyOffsetOfRotationAboutZIsMirrored) {
    FigureBonePoint& eyes = *figure.Point()["left_eye"];
    // Set an offset.
    eyes.RChangeRotationZ(20);
    EXPECT_EQ(leftEye.LocalEuler(), LeftEyeStartEuler + Vector3(0, 0, 20));
    EXPECT_EQ(rightEye.LocalEuler(), RightEyeStartEuler + Vector3(0, 0, 340));  // the same as -20

    // Set the rotation itself.
    eyes.AChangeRotationZ(20);
    EXPECT_EQ(leftEye.LocalEuler().z, 20);
    EXPECT_EQ(rightEye.LocalEuler().z, 20);
}

TEST_F(FaceTest, ChangeOfUnknownAxisThrows) {
    const auto unknownAxis = AxisXYZType(3);  // one more than Z
    const auto setOffset = figure.Point()["left_eye"]->GetAxisEvent(Position, unknownAxis);
    EXPECT_THROW(setOffset(1), std::out_of_range);
}

TEST_F(FaceTest, SliderTurnsEyesAndStoresItsOffset) {
    FigureBonePoint& eyes = *figure.Point()["left_eye"];
    eyes.OptionAxisType = Rotation;
    constexpr int32_t SliderOfY = 1;
    eyes.ChangeForm(SliderOfY, 5);
    EXPECT_EQ(leftEye.LocalEuler(), LeftEyeStartEuler + Vector3(0, 5, 0));
    EXPECT_EQ(eyes.AxisValueDatas->at(static_cast<size_t>(Rotation)).y, 5);
}

TEST_F(FaceTest, JawStillChangesAfterItsHairIsDestroyed) {
    jawHair.Owner().Destroy();
    figure.Point()["Jaw"]->RChangeScaleY(0.5f);
    EXPECT_EQ(jaw.LocalScale(), Vector3(1, 1.5f, 1));
}

// --- Data for several face points

TEST_F(FaceTest, OnlySetAllBoneResetsPointsWithoutData) {
    figure.SetPartBone(PositionOffset("left_eye", {0, 2, 0}));
    figure.SetPartBone(PositionOffset("Jaw", {0, 0, 3}));
    EXPECT_EQ(leftEye.LocalPosition(), LeftEyeStart + Vector3(0, 2, 0));
    EXPECT_EQ(jaw.LocalPosition(), JawStart + Vector3(0, 0, 3));
    EXPECT_THAT(log, ElementsAre());

    figure.SetAllBone(PositionOffset("Jaw", {0, 0, 3}));
    EXPECT_EQ(leftEye.LocalPosition(), LeftEyeStart);
    EXPECT_EQ(jaw.LocalPosition(), JawStart + Vector3(0, 0, 3));
    EXPECT_THAT(log, ElementsAre("节点left_eye不在数据中！"));  // "The data lack the point left_eye!"
}

TEST_F(FaceTest, DamagedDataLeavePointsInStartPose) {
    // The jaw has a position, but no rotation and no scale. The other points have no values at all.
    figure.SetPartBone(PositionOffset("Jaw", {0, 0, 3}));
    figure.SetPartBone({{"Jaw", "left_eye", "unknown"}, {{{0, 5, 0}}}});
    EXPECT_EQ(jaw.LocalPosition(), JawStart);

    figure.SetPartBone(PositionOffset("left_eye", {1e300, 0, 0}));  // too large for a float
    EXPECT_EQ(leftEye.LocalPosition(), LeftEyeStart);
}

TEST_F(FaceTest, PartOfFaceSkipsUnknownIds) {
    struct EyesPart : FigureBonePart {
        using FigureBonePart::FigureBonePart;
        using FigureBonePart::SetPartBoneData;
    };
    constexpr int32_t EyesId = 2, UnknownId = 7;
    EyesPart part(figure, /*type=*/0, {EyesId, UnknownId});
    part.SetPartBoneData(PositionOffset("left_eye", {0, 4, 0}));
    EXPECT_EQ(leftEye.LocalPosition(), LeftEyeStart + Vector3(0, 4, 0));
}

// --- The variants A and B of face points

/// Fixture with the jaw and the eyes as face points of both variants.
class PointVariantsTest : public FaceTest {
protected:
    const BoneNodes bones{&root->Transform()};
    const BonePointMethodsA::FigureBonePoint_Centre jawA{{}, jaw, bones};
    const BonePointMethodsB::FigureBonePoint_Centre jawB{{}, jaw, bones};
    const BonePointMethodsA::FigureBonePoint_LR eyesA{{}, leftEye, rightEye};
    const BonePointMethodsB::FigureBonePoint_LR eyesB{{}, leftEye, rightEye};
};

TEST_F(PointVariantsTest, OffsetIsConvertedToBoneValue) {
    // The offset is 3. The other number in the comments is the bone's value in the start pose.
    const struct {
        const char* what;
        const FigureBonePoint &variantA, &variantB;
        AxisType axis;
        AxisXYZType xyz;
        double boneValue;
    } cases[] = {
        {"jaw, position y", jawA, jawB, Position, Y, 4},      // 1 + 3
        {"jaw, rotation y", jawA, jawB, Rotation, Y, -7},     // 3 - 10
        {"eyes, position x", eyesA, eyesB, Position, X, -2},  // -3 - (-1)
        {"eyes, rotation y", eyesA, eyesB, Rotation, Y, 7},   // 10 - 3
        {"eyes, rotation z", eyesA, eyesB, Rotation, Z, -3},  // -3 - 0
        {"eyes, scale x", eyesA, eyesB, Scale, X, 4},         // 1 + 3
    };
    for (const auto& one : cases) {
        EXPECT_NEAR(one.variantA.GetFormValue(one.axis, one.xyz, 3), one.boneValue, 1e-5) << one.what;
        EXPECT_NEAR(one.variantB.GetFormValue(one.axis, one.xyz, 3), one.boneValue, 1e-5) << one.what;
    }
}

TEST_F(PointVariantsTest, BoneValueIsConvertedToOffset) {
    // The bone's value is 3. The other number in the comments is the bone's value in the start pose.
    const struct {
        const char* what;
        const FigureBonePoint &variantA, &variantB;
        AxisType axis;
        AxisXYZType xyz;
        double offsetA, offsetB;
    } cases[] = {
        {"jaw, position y", jawA, jawB, Position, Y, 2, 2},        // 3 - 1
        {"jaw, rotation y", jawA, jawB, Rotation, Y, 13, -7},      // 3 + 10, 3 - 10
        {"eyes, position x", eyesA, eyesB, Position, X, -2, 4},    // -3 - (-1), 3 - (-1)
        {"eyes, rotation y", eyesA, eyesB, Rotation, Y, -13, -7},  // -3 - 10, 3 - 10
        {"eyes, rotation z", eyesA, eyesB, Rotation, Z, -3, 3},    // -3 - 0, 3 - 0
        {"eyes, scale x", eyesA, eyesB, Scale, X, 2, 2},           // 3 - 1
    };
    for (const auto& one : cases) {
        EXPECT_NEAR(one.variantA.GetPointValue(one.axis, one.xyz, 3), one.offsetA, 1e-5) << one.what;
        EXPECT_NEAR(one.variantB.GetPointValue(one.axis, one.xyz, 3), one.offsetB, 1e-5) << one.what;
    }
}

TEST_F(FaceTest, HairFollowsPointOfVariantA) {
    Transform &chin = AddBone("Chin (1)", root, {0, 1, 0}), &chinHair = AddBone("Hair_Chin", root);
    BonePointMethodsA::FigureBonePoint_Centre point({}, chin, BoneNodes(&root->Transform()));
    point.RChangePositionY(2);
    EXPECT_EQ(chin.LocalPosition(), Vector3(0, 3, 0));
    EXPECT_EQ(chinHair.LocalPosition(), Vector3(0, 3, 0));
}

// --- Hair

/// Fixture with a hairstyle, whose mesh has its own bones, and with the figure's part that shows hairstyles.
class HairPartTest : public FaceTest {
protected:
    HairPartTest() {
        part.Parent = head;
        UseOwnBones();
    }
    /// Gives the mesh its own bones, which have the names of bones of the figure.
    void UseOwnBones() {
        mesh.SetRootBone(&ownRoot);
        mesh.bones = {&ownLeftEye};
    }

    FigureMeshPart part{figure, /*type=*/1};
    SceneObject* hair = SceneObject::Create("Hair");
    SkinnedMeshRenderer& mesh = *hair->AddComponent<SkinnedMeshRenderer>();
    Transform& ownRoot = AddBone("Root", hair);
    Transform& ownLeftEye = AddBone("left_eye", hair);
};

TEST_F(HairPartTest, MeshGetsBonesOfFigureThatHaveTheSameName) {
    Transform& curl = AddBone("Hair_curl", hair);
    mesh.bones = {&ownLeftEye, nullptr, &curl};
    part.SetPartMeshData(hair);
    EXPECT_EQ(hair->Parent(), head);
    EXPECT_EQ(mesh.RootBone(), &root->Transform());
    EXPECT_THAT(mesh.bones, ElementsAre(&leftEye, nullptr, &curl));
    EXPECT_THAT(log, ElementsAre("该对象Hair的第1号节点为空！"));  // "Bone 1 of the object Hair is empty!"
}

TEST_F(HairPartTest, BoneWithPrefixFollowsBoneOfFigure) {
    Transform& strand = AddBone("x_left_eye", hair);
    mesh.bones = {&strand};
    part.SetPartMeshData(hair);
    EXPECT_THAT(mesh.bones, ElementsAre(&strand));

    // Bones follow only while the figure is shown.
    figure.SetAction(true);
    leftEye.SetLocalPosition({5, 6, 7});
    app.RunFrame(0.01);
    EXPECT_EQ(strand.LocalPosition(), Vector3(5, 6, 7));
}

TEST_F(HairPartTest, HairThatIsShownAgainKeepsItsBones) {
    part.SetPartMeshData(hair);
    part.SetPartMeshData(nullptr);
    EXPECT_FALSE(hair->Active());

    UseOwnBones();
    part.SetPartMeshData(hair);
    EXPECT_TRUE(hair->Active());
    EXPECT_THAT(mesh.bones, ElementsAre(&ownLeftEye));
}

TEST_F(HairPartTest, PartWithoutColoursStaysTransparent) {
    EXPECT_EQ(part.GetColor(), engine::Colour::Clear());
    part.SetColor(/*index=*/0);
    EXPECT_EQ(part.GetColor(), engine::Colour::Clear());
    EXPECT_THAT(log, ElementsAre());
}

// --- The older implementation

TEST_F(FaceTest, EyesOfOldModelAndTheirHairMoveAsMirrorImages) {
    Transform &eyeL = AddBone("eye_L", root, {-1, 0, 0}), &eyeR = AddBone("eye_R", root, {1, 0, 0});
    Transform &hairL = AddBone("Hair_eye_L", root), &hairR = AddBone("Hair_eye_R", root);
    AddBone("Nose (1)", root);
    Old::ModelObject model(/*male=*/1, &root->Transform(), "Head",
                           {{1, "Jaw;eye_L;eye_R"},  // three bones
                            {2, "Nose"},             // not the bone's whole name
                            {3, "Head/eye_L;Head/eye_R"}});
    // Only the last row gives a point.
    ASSERT_EQ(model.Points.size(), 3u);
    EXPECT_FALSE(model.Points[0]);
    EXPECT_FALSE(model.Points[1]);
    ASSERT_TRUE(model.Points[2]);
    EXPECT_TRUE(model.Points[2]->IsLR);  // a left and a right bone

    model.SetPartFace(PositionOffset("eye_L", {0.25, 0, 0}));
    EXPECT_EQ(eyeL.LocalPosition(), Vector3(-0.75f, 0, 0));
    EXPECT_EQ(eyeR.LocalPosition(), Vector3(0.75f, 0, 0));
    EXPECT_EQ(hairL.LocalPosition(), Vector3(-0.75f, 0, 0));
    EXPECT_EQ(hairR.LocalPosition(), Vector3(0.75f, 0, 0));
    EXPECT_EQ(model.GetPointValue("eye_L", Position, X, 3), 4);  // from the start position, -1, to 3

    // Empty data reset the face.
    model.SetWholeFace({});
    EXPECT_EQ(eyeR.LocalPosition(), Vector3(1, 0, 0));
}

}  // namespace LOM::Ivra
