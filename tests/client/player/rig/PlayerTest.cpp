#include "tests/client/player/rig/RigTest.h"

namespace Telvo::APPFramework::InputSDK {

class PlayerTest : public RigTest {
protected:
    engine::Transform& Head() { return *Rig().hmdTransform(); }
    void LookFrom(Vector3 position, Vector3 euler) {
        Input::Get().SetPose(TrackedNode::Head, {{position, Quaternion::Euler(euler)}});
        app->RunFrame();
    }
    /// Returns the head's position, and the horizontal direction in which it faces.
    std::string HeadPlace() {
        const Vector3 ahead = Head().Forward();
        return Round(Head().Position()) + ", " + Round(Vector3{ahead.x, 0, ahead.z}.Normalised());
    }
};

TEST_F(PlayerTest, ResetMovesAndTurnsHeadToRig) {
    struct {
        std::string name;
        std::vector<void (Player::*)()> resets;
        std::string head;
    } cases[] = {
        {"both", {&Player::ResetHead}, "1 1.7 2, 1 0 0"},
        {"place", {&Player::ResetHeadPosition}, "1 1.7 2, 0 0 1"},
        {"rotation", {&Player::ResetHeadRotation}, "0.7 1.7 2, 1 0 0"},
        {"one after the other", {&Player::ResetHeadRotation, &Player::ResetHeadPosition}, "1 1.7 2, 1 0 0"}};
    for (const auto& one : cases) {
        Rig().trackingInterliningTransform->SetLocalPose({}, {}, Vector3::One());
        // The rig faces along the x axis. The head is 0.3 m to the rig's right, and looks to the rig's left.
        Rig().Transform().SetPositionAndRotation({1, 0, 2}, Quaternion::Euler({0, 90, 0}));
        LookFrom({0.3f, 1.7f, 0}, {20, -90, 0});
        EXPECT_EQ(HeadPlace(), "1 1.7 1.7, 0 0 1");
        for (const auto reset : one.resets) (Rig().*reset)();
        EXPECT_EQ(HeadPlace(), one.head) << one.name;
    }
}

TEST_F(PlayerTest, RigMovesFeetAndViewToRequestedPlace) {
    LookFrom({0.3f, 1.7f, 0.1f}, {0, 30, 0});
    EXPECT_EQ(Round(Rig().feetPositionGuess()), "0.3 0 0.1");
    EXPECT_FLOAT_EQ(Rig().eyeHeight(), 1.7f);

    for (const Vector3 head : {Vector3{0, 30, 0}, {-90, 0, 0}, {90, 0, 0}}) {
        LookFrom({0.3f, 1.7f, 0.1f}, head);
        Rig().SetFeetPositionAndLookDirection({5, 1, 6}, {1, 3, 0});
        EXPECT_EQ(Round(Rig().feetPositionGuess()), "5 1 6");
        // If the head looks straight up, its chin has to point ahead. If it looks straight down, its top has
        // to.
        const Vector3 ahead = head.x == 0 ? Head().Forward() : Head().Up() * (head.x > 0 ? 1.0f : -1.0f);
        EXPECT_EQ(Round(ahead), "1 0 0") << Round(head);
    }

    // A direction that points straight up moves the feet, but doesn't turn the rig.
    const Quaternion before = Rig().Transform().Rotation();
    Rig().SetFeetPositionAndLookDirection({1, 0, 1}, {0, 1, 0});
    EXPECT_EQ(Round(Rig().feetPositionGuess()), "1 0 1");
    EXPECT_EQ(Rig().Transform().Rotation(), before);
}

TEST_F(PlayerTest, OverlappingTeleportsAreReportedAsOne) {
    using enum Player::MoveEventType;
    std::vector<Player::MoveEventType> heard;
    const Player::MoveListener listener = [&](Player::MoveEventType type) { heard.push_back(type); };

    // A listener that comes during a turn is told about it at once, and about its end when it leaves.
    Rig().StartRotate();
    Rig().AddMoveListener(listener, true);
    Rig().StartTeleport();
    Rig().StartTeleport();
    Rig().StopTeleport();
    EXPECT_TRUE(Rig().IsTeleporting());
    Rig().StopTeleport();
    Rig().RemoveMoveListener(listener, true);
    Rig().StopRotate();

    EXPECT_EQ(heard, (std::vector{StartRotate, StartTeleport, StopTeleport, StopRotate}));
}

TEST_F(PlayerTest, FirstActiveHeadIsUsed) {
    engine::Transform& first = Head();
    engine::Transform& second = SceneObject::Create("Second", &Rig().Owner())->Transform();

    // A head is added only once, behind the first one.
    EXPECT_TRUE(Rig().AddHmdTransform(&second));
    EXPECT_FALSE(Rig().AddHmdTransform(&second));
    EXPECT_EQ(Rig().hmdTransform(), &first);

    Rig().SetLastHmdActive();
    EXPECT_EQ(Rig().hmdTransform(), &second);
    // VR::Player, another class, has a list of its own.
    EXPECT_EQ(VR::Player::Instance()->hmdTransform(), nullptr);

    // Only heads below the interlining can be reset, and this one is beside it.
    Rig().ResetHead();
    EXPECT_EQ(Round(second.Position()), "0 0 0");

    EXPECT_TRUE(Rig().RemoveHmdTransform(&second));
    EXPECT_EQ(Rig().hmdTransform(), nullptr);
    EXPECT_EQ(Rig().eyeHeight(), 0);
}

}  // namespace Telvo::APPFramework::InputSDK
