#include "client/player/BodyIK.h"

#include <gmock/gmock.h>

#include "engine/scene/Application.h"

namespace Telvo::Zuzi::QEL::MetaCore {
namespace {

using engine::Distance;
using engine::Quaternion;
using engine::SceneObject;
using engine::Transform;
using engine::Vector3;

/// Fixture with a body that has the proportions of the shipped female body, whose eyes are at a height of
/// 1.46 m. The anchors for head and hands are those of a user who stands upright with hanging arms.
class BodyIKTest : public testing::Test {
protected:
    BodyIKTest() {
        app.clock.SetManual();
        avatar = SceneObject::Create("Avatar")->AddComponent<NetworkAvatar>();
        body = SceneObject::Create("Body", &avatar->Owner());
        const struct {
            const char *name, *above;
            Vector3 position;
        } middle[] = {{"hips", "Body", {0, 0.83f, 0}},
                      {"spine", "hips", {0, 0.1f, -0.008f}},
                      {"chest", "spine", {0, 0.12f, 0}},
                      {"neck", "chest", {0, 0.235f, 0}},
                      {"head", "neck", {0, 0.096f, 0.01f}}},
          sides[] = {{"whole_eye", "head", {0.045f, 0.081f, 0.078f}},
                     {"shoulder", "chest", {0.028f, 0.202f, 0.022f}},
                     {"upper_arm", "shoulder", {0.118f, -0.012f, -0.018f}},
                     {"lower_arm", "upper_arm", {0.149f, -0.178f, 0.004f}},
                     {"hand", "lower_arm", {0.136f, -0.162f, 0.013f}},
                     {"middle_1", "hand", {0.055f, -0.063f, 0.015f}},
                     {"thumb_1", "hand", {0.004f, -0.017f, 0.023f}},
                     {"upper_leg", "hips", {0.08f, -0.03f, 0}},
                     {"lower_leg", "upper_leg", {-0.002f, -0.36f, 0.008f}},
                     {"foot", "lower_leg", {-0.002f, -0.362f, -0.02f}},
                     {"toes", "foot", {0.004f, -0.058f, 0.09f}}};
        for (const auto& [name, above, place] : middle) Add(name, above, place);
        for (const auto& [name, above, place] : sides) {
            for (const std::string side : {"left_", "right_"}) {
                const std::string holder = bones.contains(above) ? above : side + above;
                Add(side + name, holder, {side == "left_" ? -place.x : place.x, place.y, place.z});
            }
        }
        avatar->HeadAnchor = Anchor({0, 1.6f, 0});
        avatar->LeftHandAnchor = Anchor({-0.27f, 0.75f, 0.05f});
        avatar->RightHandAnchor = Anchor({0.27f, 0.75f, 0.05f});
        ik = avatar->Owner().AddComponent<BodyIK>();
        ik->root = &body->Transform();
        Run(1);
    }

    void Add(const std::string& name, const std::string& above, Vector3 position) {
        SceneObject* bone =
            SceneObject::Create(name, bones.contains(above) ? &bones[above]->Owner() : body.Get());
        bone->Transform().SetLocalPosition(position);
        bones[name] = &bone->Transform();
    }
    Transform* Anchor(Vector3 position) {
        SceneObject* anchor = SceneObject::Create("Anchor", &avatar->Owner());
        anchor->Transform().SetLocalPosition(position);
        return &anchor->Transform();
    }
    void Run(float seconds) {
        for (int i = 0; i < seconds * 60; ++i) app.RunFrame(1 / 60.0);
    }
    Vector3 At(const std::string& bone) { return bones.at(bone)->Position(); }
    Vector3 Eyes() { return (At("left_whole_eye") + At("right_whole_eye")) / 2; }
    Vector3 Facing() { return bones.at("head")->Rotation() * Vector3::Forward(); }
    Vector3 Palm(const std::string& side) { return Lerp(At(side + "hand"), At(side + "middle_1"), 0.8f); }
    /// Returns the knee's angle in degrees: 180 for a straight leg.
    float KneeAngle(const std::string& side) {
        const Vector3 knee = At(side + "lower_leg");
        return engine::Angle(At(side + "upper_leg") - knee, At(side + "foot") - knee);
    }
    float AnkleHeight(const std::string& side) { return At(side + "foot").y; }

    engine::Application app;
    engine::Ref<NetworkAvatar> avatar;
    engine::Ref<SceneObject> body;
    std::map<std::string, engine::Ref<Transform>> bones;
    engine::Ref<BodyIK> ik;
};

TEST_F(BodyIKTest, BodyMatchesTrackedHeadAndHandWithFeetOnGround) {
    // Heights are in metres, angles in degrees. A straight knee has an angle of 180 degrees.
    const struct {
        const char* name;
        Vector3 head, headAngles, hand;
        float handPointsDownBy, elbowIsBelow, kneeAngleIsAbove;
    } cases[] = {{"arms hang", {0, 1.6f, 0}, {}, {0.27f, 0.82f, 0.05f}, 80, 1.15f, 160},
                 {"a hand points forward", {0, 1.6f, 0}, {}, {0.15f, 1.25f, 0.4f}, 0, 1.2f, 160},
                 {"a hand is up", {0, 1.6f, 0}, {}, {0.25f, 1.85f, 0.1f}, -80, 1.7f, 150},
                 {"looks aside", {0, 1.6f, 0}, {0, 70, 0}, {0.35f, 1, 0}, 20, 1.2f, 160},
                 {"looks at the feet", {0, 1.4f, 0.1f}, {70, 0, 0}, {0.2f, 1, 0.25f}, 20, 1.2f, 140},
                 {"crouches", {0, 1, 0.1f}, {}, {0.25f, 0.6f, 0.35f}, 20, 0.85f, 40},
                 {"sits on the heels", {0, 0.75f, 0.1f}, {20, 0, 0}, {0.25f, 0.35f, 0.35f}, 20, 0.65f, 20}};
    for (const auto& [name, head, headAngles, hand, handPointsDownBy, elbowIsBelow, kneeAngleIsAbove] :
         cases) {
        SCOPED_TRACE(name);
        avatar->HeadAnchor->SetLocalPosition(head);
        avatar->HeadAnchor->SetLocalEuler(headAngles);
        avatar->RightHandAnchor->SetLocalPosition(hand);
        avatar->RightHandAnchor->SetLocalEuler({handPointsDownBy, 0, 0});
        Run(2);

        EXPECT_LT(Distance(Eyes(), head), 0.015f);
        EXPECT_LT(Distance(Palm("right_"), hand), 0.015f);
        EXPECT_LT(At("right_lower_arm").y, elbowIsBelow);
        for (const char* side : {"left_", "right_"}) {
            // The ankles are this high while the feet stand on the ground.
            EXPECT_NEAR(AnkleHeight(side), 0.086f, 0.01f) << side;
            EXPECT_GT(KneeAngle(side), kneeAngleIsAbove) << side;
            EXPECT_LT(KneeAngle(side), kneeAngleIsAbove + 40) << side;
        }
    }
}

TEST_F(BodyIKTest, FeetStayWhileUserSwaysAndStepOneByOneWhenUserMoves) {
    const Vector3 left = At("left_foot"), right = At("right_foot");
    // The user sways by a few centimetres.
    avatar->HeadAnchor->SetLocalPosition({0.06f, 1.6f, 0.05f});
    Run(1);
    EXPECT_LT(Distance(At("left_foot"), left) + Distance(At("right_foot"), right), 0.01f);

    // Moves and turns the head within 45 frames, and then waits as long.
    const auto moveHead = [&](Vector3 way, float degrees) {
        constexpr float Lifted = 0.045f;  // height of the toes in a step, in metres
        const Vector3 from = avatar->HeadAnchor->LocalPosition();
        bool hasStepped = false;
        for (int i = 0; i < 90; ++i) {
            const float progress = std::min(static_cast<float>(i) / 45, 1.0f);
            avatar->HeadAnchor->SetLocalPosition(from + way * progress);
            avatar->HeadAnchor->SetLocalEuler({0, degrees * progress, 0});
            app.RunFrame(1 / 60.0);
            const bool leftIsUp = At("left_toes").y > Lifted, rightIsUp = At("right_toes").y > Lifted;
            EXPECT_FALSE(leftIsUp && rightIsUp);
            hasStepped |= leftIsUp || rightIsUp;
        }
        EXPECT_TRUE(hasStepped);
    };

    // The user walks 0.5 m forward.
    moveHead({0, 0, 0.5f}, /*degrees=*/0);
    EXPECT_NEAR(At("left_foot").z, left.z + 0.5f, 0.08f);
    EXPECT_NEAR(At("right_foot").z, right.z + 0.5f, 0.08f);

    // The user turns right on the spot.
    moveHead({}, /*degrees=*/120);
    EXPECT_GT((bones["left_foot"]->Rotation() * Vector3::Forward()).x, 0.7f);
}

TEST_F(BodyIKTest, FeetStandStillOnMovingPlatform) {
    const Vector3 footOffset = At("left_foot") - avatar->Transform().Position();
    for (int i = 0; i < 60; ++i) {
        // The platform carries the avatar by 5 cm in each frame.
        const Vector3 way{0.05f, 0, 0}, position = avatar->Transform().Position() + way;
        avatar->Transform().SetPosition(position);
        ik->AddPlatformMotion({.way = way, .turn = {}, .pivot = position});
        app.RunFrame(1 / 60.0);
        EXPECT_LT(Distance(At("left_foot") - position, footOffset), 0.05f);
        EXPECT_LT(AnkleHeight("left_"), 0.1f);
    }
}

/// The server reports the turns of other players with a headset only twice a second.
TEST_F(BodyIKTest, OtherPlayersTurnSmoothlyBetweenReports) {
    Vector3 facing = Facing(), hand = At("right_hand");
    avatar->Transform().SetEuler({0, 70, 0});
    for (int i = 0; i < 60; ++i) {
        app.RunFrame(1 / 60.0);
        const Vector3 lastFacing = std::exchange(facing, Facing()),
                      lastHand = std::exchange(hand, At("right_hand"));
        EXPECT_LT(engine::Angle(lastFacing, facing), 7);
        EXPECT_LT(Distance(lastHand, hand), 0.06f);
    }
    EXPECT_NEAR(facing.x, 0.94f, 0.01f);  // the sine of 70 degrees
}

TEST_F(BodyIKTest, OwnBodyTurnsAtOnceWithUsersView) {
    avatar->IsSelf = true;
    avatar->Transform().SetEuler({0, 90, 0});
    app.RunFrame(1 / 60.0);
    EXPECT_NEAR(Facing().x, 1, 0.01f);
}

TEST_F(BodyIKTest, ArmHangsWithoutController) {
    avatar->RightHandAnchor->SetLocalPosition({0.2f, 1.5f, 0.4f});
    Run(0.1f);
    EXPECT_GT(At("right_hand").y, 1.3f);

    // The hand's anchor is inactive while there is no controller.
    avatar->RightHandAnchor->Owner().SetActive(false);
    Run(0.1f);
    EXPECT_LT(At("right_hand").y, 1);
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::MetaCore
