#include "tests/client/player/rig/RigTest.h"

namespace Telvo::APPFramework::InputSDK {

class PlayerTest : public RigTest {
protected:
    engine::Transform& Head() { return *Rig().hmdTransform(); }
    void LookFrom(Vector3 position, Vector3 euler) {
        Input::Get().SetPose(TrackedNode::Head, {{position, Quaternion::Euler(euler)}});
        app->RunFrame();
    }
    /// Returns the horizontal direction in which the head faces.
    std::string HeadDirection() { return Round(Head().Forward().Horizontal().Normalised()); }
};

TEST_F(PlayerTest, ResetMovesHeadAboveRigAndTurnsItInRigsDirection) {
    const struct {
        const char* name;
        std::vector<void (Player::*)()> resets;
        std::string position, direction;
    } cases[] = {{"both", {&Player::ResetHead}, "1 1.7 2", "1 0 0"},
                 {"only the position", {&Player::ResetHeadPosition}, "1 1.7 2", "0 0 1"},
                 // This turns the head about the rig's position.
                 {"only the direction", {&Player::ResetHeadRotation}, "0.7 1.7 2", "1 0 0"},
                 {"one after the other",
                  {&Player::ResetHeadRotation, &Player::ResetHeadPosition},
                  "1 1.7 2",
                  "1 0 0"}};
    for (const auto& one : cases) {
        SCOPED_TRACE(one.name);
        // The rig faces along the x axis. The head is 0.3 m beside it, and faces along the z axis.
        Rig().trackingInterliningTransform->SetLocalPose({}, {}, Vector3::One());
        Rig().Transform().SetPositionAndRotation({1, 0, 2}, Quaternion::Euler({0, 90, 0}));
        LookFrom({0.3f, 1.7f, 0}, {20, -90, 0});
        EXPECT_EQ(Round(Head().Position()), "1 1.7 1.7");
        EXPECT_EQ(HeadDirection(), "0 0 1");

        for (const auto reset : one.resets) (Rig().*reset)();
        EXPECT_EQ(Round(Head().Position()), one.position);
        EXPECT_EQ(HeadDirection(), one.direction);
    }
}

TEST_F(PlayerTest, RigMovesFeetAndTurnsHeadToRequestedDirection) {
    LookFrom({0.3f, 1.7f, 0.1f}, {0, 30, 0});
    EXPECT_EQ(Round(Rig().feetPositionGuess()), "0.3 0 0.1");
    EXPECT_FLOAT_EQ(Rig().eyeHeight(), 1.7f);

    const struct {
        const char* name;
        Vector3 headAngles;
        Vector3 front;  // the side of the head that must point in the requested direction
    } cases[] = {{"the user looks ahead", {0, 30, 0}, Vector3::Forward()},
                 {"the user looks straight up, so the chin points ahead", {-90, 0, 0}, -Vector3::Up()},
                 {"the user looks straight down, so the top of the head does", {90, 0, 0}, Vector3::Up()}};
    for (const auto& one : cases) {
        SCOPED_TRACE(one.name);
        LookFrom({0.3f, 1.7f, 0.1f}, one.headAngles);
        Rig().SetFeetPositionAndLookDirection({5, 1, 6}, {1, 3, 0});  // the direction's height has no effect
        EXPECT_EQ(Round(Rig().feetPositionGuess()), "5 1 6");
        EXPECT_EQ(Round(Head().Rotation() * one.front), "1 0 0");
    }

    // A direction that points straight up moves the feet, but doesn't turn the rig.
    const Quaternion before = Rig().Transform().Rotation();
    Rig().SetFeetPositionAndLookDirection({1, 0, 1}, {0, 1, 0});
    EXPECT_EQ(Round(Rig().feetPositionGuess()), "1 0 1");
    EXPECT_EQ(Rig().Transform().Rotation(), before);
}

TEST_F(PlayerTest, OverlappingTeleportsAreReportedAsOne) {
    using enum Player::MoveEventType;
    std::vector<Player::MoveEventType> events;
    const Player::MoveListener listener = [&](Player::MoveEventType type) { events.push_back(type); };

    // This listener also hears of the turn that has begun before it.
    Rig().StartRotate();
    Rig().AddMoveListener(listener, /*InvokeImmediately=*/true);
    EXPECT_EQ(events, std::vector{StartRotate});

    Rig().StartTeleport();
    Rig().StartTeleport();
    Rig().StopTeleport();
    EXPECT_TRUE(Rig().IsTeleporting());
    EXPECT_EQ(events, (std::vector{StartRotate, StartTeleport}));
    Rig().StopTeleport();

    // When it's removed, it hears of the turn's end, but not once more when the turn really ends.
    Rig().RemoveMoveListener(listener, /*InvokeImmediately=*/true);
    Rig().StopRotate();
    EXPECT_EQ(events, (std::vector{StartRotate, StartTeleport, StopTeleport, StopRotate}));
}

TEST_F(PlayerTest, FirstActiveHeadIsUsed) {
    engine::Transform& first = Head();
    engine::Transform& second = SceneObject::Create("Second", &Rig().Owner())->Transform();
    EXPECT_TRUE(Rig().AddHmdTransform(&second));
    EXPECT_FALSE(Rig().AddHmdTransform(&second));  // it's already in the list
    EXPECT_EQ(Rig().hmdTransform(), &first);

    // This deactivates the first head. VR::Player has a list of its own.
    Rig().SetLastHmdActive();
    EXPECT_EQ(Rig().hmdTransform(), &second);
    EXPECT_EQ(VR::Player::Instance()->hmdTransform(), nullptr);

    // The second head is a child of the rig itself. Only heads below the interlining can be reset.
    second.SetPosition({1, 1.7f, 0});
    Rig().ResetHead();
    EXPECT_EQ(Round(second.Position()), "1 1.7 0");

    EXPECT_TRUE(Rig().RemoveHmdTransform(&second));
    EXPECT_EQ(Rig().hmdTransform(), nullptr);
    EXPECT_EQ(Rig().eyeHeight(), 0);
}

}  // namespace Telvo::APPFramework::InputSDK
