#include "client/core/NetworkUtility.h"
#include "client/player/OtherPlayerBinder.h"
#include "tests/client/core/objects/ObjectTest.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// Fixture with another player nearby: Ann, id 6, at the origin. Avatars are created at once.
class PlayerTest : public ObjectTest {
protected:
    PlayerTest() {
        session->onCustomInstantiatePlayerAvatar = [](uint64_t, auto callback) { callback(CreateFigure()); };
        SendNearby("arrAddOrUpdObjs{msgPlayer{" + PlayerFields(6, "Ann") + "}}");
        ann = NetworkSetting::Instance()->GetPlayer(6);
        figure = &ann->Avatar->Transform();
    }
    /// Creates an object with an avatar, which has a head and two hands.
    static SceneObject* CreateFigure() {
        SceneObject* created = SceneObject::Create("Figure");
        const auto avatar = created->AddComponent<NetworkAvatar>();
        avatar->IsStatic = false;
        for (auto* anchor : {&avatar->HeadAnchor, &avatar->LeftHandAnchor, &avatar->RightHandAnchor})
            *anchor = &SceneObject::Create("Anchor", created)->Transform();
        return created;
    }
    /// Receives the server's message that Ann walks to `end`. `direction` says where she looks.
    void ReceiveWalk(Vector3 end, Vector3 direction = {}) {
        ann->playerInfo->ReceivePlayerWalk(direction, {}, end, EWalkAction::None, true);
    }
    /// Runs frames until Ann's figure stands still. Returns how many seconds that took.
    double RunUntilFigureStops() {
        double seconds = 0;
        for (Vector3 last{1e9f, 0, 0}; Round(last) != Round(figure->Position()); seconds += 0.01) {
            last = figure->Position();
            RunFor(0.01);
        }
        return seconds - 0.01;
    }

    std::shared_ptr<NetworkPlayer> ann;
    engine::Transform* figure = nullptr;
};

// --- Walking

TEST_F(PlayerTest, WalkTakesHalfASecondPerMetreButAtMostSixTenths) {
    const struct {
        float distance;
        double seconds;
    } cases[] = {{0.5f, 0.25}, {1, 0.5}, {10, 0.6}};
    for (const auto& c : cases) {
        const Vector3 end = figure->Position() + Vector3{0, 0, c.distance};
        ReceiveWalk(end, {0, 90, 0});

        EXPECT_NEAR(RunUntilFigureStops(), c.seconds, 0.015) << c.distance << " metres";
        EXPECT_EQ(Round(figure->Position()), Round(end));
        EXPECT_EQ(Round(figure->Euler()), "0 90 0");
        EXPECT_EQ(Round(ann->CurrentPosition), Round(end));
    }
}

TEST_F(PlayerTest, NewWalkBeginsWhereTheFigureIs) {
    // Stop after 0.3 of 0.6 seconds, which is halfway.
    ReceiveWalk({10, 0, 0});
    RunFor(0.3);
    const Vector3 middle = figure->Position();
    EXPECT_NEAR(middle.x, 5, 0.2);

    ReceiveWalk({5, 0, 0.5f});
    RunFor(0.01);

    EXPECT_LT(engine::Distance(middle, figure->Position()), 0.1f);
}

TEST_F(PlayerTest, WalkingFigureStopsWhenItsPlayerSitsDown) {
    ReceiveWalk({10, 0, 0});
    RunFor(0.3);
    const Vector3 seat = figure->Position();

    // Seat 3. From now on, walks are ignored.
    ann->playerInfo->SitNO = 3;
    ReceiveWalk({9, 0, 0});
    RunFor(1);

    EXPECT_EQ(Round(figure->Position()), Round(seat));
}

TEST_F(PlayerTest, FigureTurnsGraduallyToWhereItWalksUnlessItWalksBackwards) {
    // The way leads to 90 degrees, and the player looks to 45 degrees.
    ReceiveWalk({10, 0, 0}, {0, 45, 0});
    RunFor(0.05);
    EXPECT_GT(figure->Euler().y, 5);
    EXPECT_LT(figure->Euler().y, 85);
    RunFor(1);

    // The way leads to -90 degrees, and the player looks to 90 degrees. So the figure looks there at once.
    ReceiveWalk({5, 0, 0}, {0, 90, 0});
    RunFor(0.02);
    EXPECT_EQ(Round(figure->Euler()), "0 90 0");
}

TEST_F(PlayerTest, FigureOnAVehicleMovesRelativeToIt) {
    NetworkObject* tram = CreateObject(30, {10, 0, 0});
    NetworkSetting::Instance()->AddObject(tram);
    ann->playerInfo->OnBindStatusChanged.Raise(true, std::make_shared<VehicleBindInfo>(30, nullptr));
    const auto walkOnTram = [&](Vector3 end) {
        ann->playerInfo->ReceivePlayerRelativeWalk({}, {}, end, EWalkAction::None);
        RunFor(0.7);
    };

    walkOnTram({1, 0, 0});
    EXPECT_EQ(Round(figure->Position()), "11 0 0");

    // The tram takes the figure along. Steps of up to 0.1 metres are ignored.
    tram->Transform().SetPosition({20, 0, 0});
    walkOnTram({1.05f, 0, 0});
    EXPECT_EQ(Round(figure->Position()), "21 0 0");

    // Ann gets off and walks on.
    ann->playerInfo->OnBindStatusChanged.Raise(false, nullptr);
    ReceiveWalk({22, 0, 0});
    RunFor(0.7);
    EXPECT_FALSE(figure->Parent());
    EXPECT_EQ(Round(figure->Position()), "22 0 0");
}

TEST_F(PlayerTest, WalkOfTheLocalPlayerIsSentIfItsTargetIsKnown) {
    NetworkPlayer me(5, {}, true);
    me.CurrentDirection = {0, 90, 0};
    const auto sendWalk = [&](Vector3 target) {
        me.SendStartMove(target, EWalkAction::None);
        return TakePosted();
    };
    EXPECT_EQ(sendWalk({}), Lines{"5 to 0 0 0 facing 0 90 0"});
    // The target 1 1 1 means that there is none.
    EXPECT_EQ(sendWalk({1, 1, 1}), Lines{});

    // On a vehicle, the target is sent relative to it, once the vehicle's position is known.
    me.bBindVehicle = true;
    me.BindInfo = std::make_shared<VehicleBindInfo>(30, nullptr);
    EXPECT_EQ(sendWalk({11, 0, 0}), Lines{});
    NetworkSetting::Instance()->AddObject(CreateObject(30, {10, 0, 0}));
    EXPECT_EQ(sendWalk({11, 0, 0}), Lines{"5 to 1 0 0 facing 0 90 0 on a vehicle"});
}

// --- Hands. Part 2 of the body is the right hand, and part 3 the head

TEST_F(PlayerTest, OnlyBodyPartsThatHaveMovedAreSent) {
    NetworkAvatar& sender = *CreateFigure()->GetComponent<NetworkAvatar>();
    sender.Transform().SetEuler({0, 90, 0});

    // The first time, all three parts are sent.
    sender.SendPose();
    EXPECT_EQ(TakePosted().size(), 3u);

    // Position and rotation are relative to the avatar.
    sender.RightHandAnchor->SetPosition({1, 1, 0});
    sender.RightHandAnchor->SetEuler({10, 120, 0});
    sender.SendPose();
    EXPECT_EQ(TakePosted(), Lines{"part 2 at 0 1 1 turned 10 30 0"});
}

TEST_F(PlayerTest, HandOfAnotherPlayerGlidesToItsPoseInHalfASecond) {
    figure->SetEuler({0, 90, 0});

    // The pose is relative to the avatar. That of the head is ignored.
    const auto pose = std::make_shared<TransformInfo>(Vector3{0, 1, 1}, Vector3{10, 30, 0});
    ann->playerInfo->OnBodyChanged.Raise(3, pose);
    ann->playerInfo->OnBodyChanged.Raise(2, pose);

    RunFor(0.25);
    EXPECT_EQ(Round(ann->Avatar->RightHandAnchor->Position()), "0.5 0.5 0");
    RunFor(0.26);
    EXPECT_EQ(Round(ann->Avatar->RightHandAnchor->Position()), "1 1 0");
    EXPECT_EQ(Round(ann->Avatar->RightHandAnchor->Euler()), "10 120 0");
    EXPECT_EQ(Round(ann->Avatar->HeadAnchor->LocalPosition()), "0 0 0");
}

// --- Creating avatars

TEST_F(PlayerTest, OnlyTheFirstAnswerToTheLastAvatarRequestIsAccepted) {
    // The test itself answers the requests for avatars. `initialised` counts the requests that have ended.
    std::vector<engine::Delegate<void(SceneObject*)>> requests;
    session->onCustomInstantiatePlayerAvatar = [&](uint64_t, auto callback) { requests.push_back(callback); };
    int initialised = 0;
    const auto requestAvatar = [&] {
        NetworkUtility::InitPlayer(ann, ann->playerInfo, [&] { ++initialised; });
    };
    // Answers with a new avatar. The result is null if the avatar isn't accepted.
    const auto answerRequest = [&](size_t index) {
        const engine::Ref<SceneObject> avatar(CreateFigure());
        requests[index](avatar.Get());
        return avatar;
    };

    // Ann walks on while her avatar is being created.
    requestAvatar();
    requestAvatar();
    ReceiveWalk({3, 0, 0});
    const engine::Ref<SceneObject> accepted = answerRequest(1);
    const engine::Ref<SceneObject> outdated = answerRequest(0);
    const engine::Ref<SceneObject> repeated = answerRequest(1);
    ASSERT_TRUE(accepted);
    EXPECT_FALSE(outdated);
    EXPECT_FALSE(repeated);
    EXPECT_EQ(initialised, 2);
    EXPECT_EQ(Round(accepted->Transform().Position()), "3 0 0");

    // During the next request, the space goes, and with it the registry of its players.
    requestAvatar();
    NetworkSetting::Instance()->Owner().Destroy();
    EXPECT_FALSE(answerRequest(2));
    EXPECT_FALSE(accepted);
    EXPECT_EQ(initialised, 3);
}

TEST_F(PlayerTest, TransformedPlayerGetsTheAvatarOfTheTransformation) {
    uint64_t requestedAvatar = 0;
    session->onCustomInstantiatePlayerAvatar = [&](uint64_t id, auto) { requestedAvatar = id; };

    // A transformation is an avatar's id with parameters, or only parameters. Ann's own avatar is 1.
    constexpr uint64_t Own = 1, Default = 100000;
    const struct {
        const char* rule;
        const char* transformation;
        uint64_t avatar;
    } cases[] = {
        {"none", "", Own},
        {"only spaces", "  ", Own},
        {"id and parameters", "77 big", 77},
        {"only parameters", "cat", Default},
        {"only parameters that look like an id", "77", Default},
        {"an empty id", " 77", Default},
    };
    for (const auto& [rule, transformation, avatar] : cases) {
        ann->playerInfo->Transfiguration = transformation;
        NetworkUtility::InitPlayer(ann, ann->playerInfo, nullptr);
        EXPECT_EQ(requestedAvatar, avatar) << rule;
    }
}

// --- OtherPlayerBinder, which notices when the avatars of other players walk

/// Fixture with a figure that stands still. `legs` gets "walk" when its avatar starts to walk, and "stand"
/// when it stops.
class BinderTest : public PlayerTest {
protected:
    /// Creates the figure. `Binder` depends on the device of its player.
    template <typename Binder>
    void CreateFigureWithBinder() {
        figure = &CreateFigure()->Transform();
        avatar = figure->GetComponent<NetworkAvatar>();
        binder = figure->Owner().AddComponent<Binder>();
        avatar->OnStartMove += [this] { legs.push_back("walk"); };
        avatar->OnStopMove += [this] { legs.push_back("stand"); };
        RunFor(1);
    }
    /// Moves the figure at once, and then runs frames.
    void MoveAndRun(Vector3 way, double seconds) {
        figure->SetPosition(figure->Position() + way);
        RunFor(seconds);
    }
    Lines TakeLegs() { return std::exchange(legs, {}); }

    NetworkAvatar* avatar = nullptr;
    OtherPlayerBinder* binder = nullptr;
    Lines legs;
};

TEST_F(BinderTest, AvatarWalksOnBetweenMovesAndStopsAfterThem) {
    CreateFigureWithBinder<OtherPlayerBinder_MobilePhone>();
    EXPECT_TRUE(figure->Owner().Find("PlayerCollider"));

    // Five moves with gaps of 0.2 seconds are one walk.
    for (int i = 0; i < 5; ++i) MoveAndRun({0.4f, 0, 0}, 0.2);
    EXPECT_EQ(TakeLegs(), Lines{"walk"});
    EXPECT_NEAR(binder->Speed(), 2, 0.1);

    // The avatar stops 0.3 seconds after the last move. By now, that was 0.4 seconds ago.
    RunFor(0.2);
    EXPECT_EQ(TakeLegs(), Lines{"stand"});
}

TEST_F(BinderTest, PlayerWithHeadsetWhoSwaysOnTheSpotDoesNotWalk) {
    CreateFigureWithBinder<OtherPlayerBinder_VR>();

    // Sway by 4 centimetres to both sides. Up to 5 centimetres are no step.
    for (int i = 0; i < 5; ++i) MoveAndRun({i % 2 ? 0.04f : -0.04f, 0, 0}, 0.05);
    EXPECT_EQ(TakeLegs(), Lines{});

    MoveAndRun({0.2f, 0, 0}, 0.05);
    EXPECT_EQ(TakeLegs(), Lines{"walk"});
}

TEST_F(BinderTest, AvatarWalksOnAfterALandingIfItStillMoves) {
    CreateFigureWithBinder<OtherPlayerBinder_MobilePhone>();
    for (const bool stillMoves : {true, false}) {
        avatar->SetWalkAction(EWalkAction::JumpStart);
        MoveAndRun({1, 0, 0}, 0.01);
        avatar->SetWalkAction(EWalkAction::JumpStop);
        TakeLegs();

        // A landing takes 0.8 seconds.
        for (int i = 0; i < 85; ++i) MoveAndRun({stillMoves ? 0.02f : 0, 0, 0}, 0.01);

        EXPECT_EQ(TakeLegs(), Lines{stillMoves ? "walk" : "stand"});
    }
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
