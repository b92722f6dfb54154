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

    /// Numbers of body parts in the server's messages.
    static constexpr int32_t RightHand = 2, Head = 3;
    std::shared_ptr<NetworkPlayer> ann;
    /// Ann's avatar in the scene.
    engine::Transform* figure = nullptr;
};

// --- Walking

TEST_F(PlayerTest, WalkTakesHalfASecondPerMetreButAtMostSixTenths) {
    const struct {
        float metres;
        double seconds;
    } cases[] = {{0.5f, 0.25}, {1, 0.5}, {10, 0.6}};
    for (const auto& [metres, seconds] : cases) {
        const Vector3 end = figure->Position() + Vector3{0, 0, metres};
        ReceiveWalk(end, {0, 90, 0});

        EXPECT_NEAR(RunUntilFigureStops(), seconds, 0.015) << metres << " metres";
        EXPECT_EQ(Round(figure->Position()), Round(end));
        EXPECT_EQ(Round(figure->Euler()), "0 90 0");
        EXPECT_EQ(Round(ann->CurrentPosition), Round(end));
    }
}

TEST_F(PlayerTest, NewWalkBeginsWhereTheFigureIs) {
    ReceiveWalk({10, 0, 0});
    RunFor(0.3);  // half of the time that this walk takes
    const Vector3 middle = figure->Position();
    EXPECT_NEAR(middle.x, 5, 0.2);

    ReceiveWalk({5, 0, 1});
    RunFor(0.01);

    EXPECT_LT(engine::Distance(middle, figure->Position()), 0.1f);
}

TEST_F(PlayerTest, FigureOfASeatedPlayerStopsInsteadOfWalking) {
    ReceiveWalk({10, 0, 0});
    RunFor(0.3);
    const Vector3 middle = figure->Position();

    ann->playerInfo->SitNO = 3;  // the number of her seat
    ReceiveWalk({9, 0, 0});
    RunFor(1);

    EXPECT_EQ(Round(figure->Position()), Round(middle));
}

TEST_F(PlayerTest, FigureTurnsGraduallyToWhereItWalksUnlessItWalksBackwards) {
    // The way leads to 90 degrees, and Ann looks to 45 degrees.
    ReceiveWalk({10, 0, 0}, {0, 45, 0});
    RunFor(0.05);
    EXPECT_GT(figure->Euler().y, 5);
    EXPECT_LT(figure->Euler().y, 85);
    RunFor(1);

    // The way leads to -90 degrees, and Ann looks to 90 degrees. So the figure looks there at once.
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
    NetworkPlayer me(5, /*hashId=*/{}, /*isSelf=*/true);
    me.CurrentDirection = {0, 90, 0};
    const auto sendWalk = [&](Vector3 target) {
        me.SendStartMove(target, EWalkAction::None);
        return TakePosted();
    };
    EXPECT_EQ(sendWalk({0, 0, 0}), Lines{"player 5 walks to 0 0 0 and faces 0 90 0"});
    constexpr Vector3 NoTarget{1, 1, 1};
    EXPECT_EQ(sendWalk(NoTarget), Lines{});

    // On a vehicle, the target is sent relative to it, once the vehicle's position is known.
    me.bBindVehicle = true;
    me.BindInfo = std::make_shared<VehicleBindInfo>(30, nullptr);
    EXPECT_EQ(sendWalk({11, 0, 0}), Lines{});
    NetworkSetting::Instance()->AddObject(CreateObject(30, {10, 0, 0}));
    EXPECT_EQ(sendWalk({11, 0, 0}), Lines{"player 5 walks on a vehicle to 1 0 0 and faces 0 90 0"});
}

// --- Poses of the head and the hands

TEST_F(PlayerTest, OnlyBodyPartsThatHaveMovedAreSent) {
    NetworkAvatar& avatar = *CreateFigure()->GetComponent<NetworkAvatar>();
    avatar.Transform().SetEuler({0, 90, 0});
    avatar.SendPose();
    EXPECT_EQ(TakePosted().size(), 3u);  // the head and both hands

    // Position and rotation are relative to the avatar.
    avatar.RightHandAnchor->SetPosition({1, 1, 0});
    avatar.RightHandAnchor->SetEuler({10, 120, 0});
    avatar.SendPose();
    EXPECT_EQ(TakePosted(), Lines{"right hand at 0 1 1 turned 10 30 0"});
}

TEST_F(PlayerTest, HandOfAnotherPlayerGlidesToItsPoseInHalfASecond) {
    const engine::Transform& hand = *ann->Avatar->RightHandAnchor;
    figure->SetEuler({0, 90, 0});

    // The pose is relative to the avatar. That of the head is ignored.
    const auto pose = std::make_shared<TransformInfo>(Vector3{0, 1, 1}, Vector3{10, 30, 0});
    ann->playerInfo->OnBodyChanged.Raise(Head, pose);
    ann->playerInfo->OnBodyChanged.Raise(RightHand, pose);

    RunFor(0.25);
    EXPECT_EQ(Round(hand.Position()), "0.5 0.5 0");
    RunFor(0.26);
    EXPECT_EQ(Round(hand.Position()), "1 1 0");
    EXPECT_EQ(Round(hand.Euler()), "10 120 0");
    EXPECT_EQ(Round(ann->Avatar->HeadAnchor->LocalPosition()), "0 0 0");
}

// --- Creating avatars

/// Fixture in which avatars are created only when the test calls CreateAvatarFor().
class AvatarRequestTest : public PlayerTest {
protected:
    AvatarRequestTest() {
        session->onCustomInstantiatePlayerAvatar = [this](uint64_t, auto callback) {
            requests.push_back(callback);
        };
    }
    /// Requests a new avatar for Ann.
    void RequestAvatar() {
        NetworkUtility::InitPlayer(ann, ann->playerInfo, [this] { ++endedRequests; });
    }
    /// Creates an avatar for the request with this index. Returns null if Ann hasn't accepted the avatar.
    engine::Ref<SceneObject> CreateAvatarFor(size_t request) {
        const engine::Ref<SceneObject> avatar(CreateFigure());
        requests[request](avatar.Get());
        return avatar;
    }

    std::vector<engine::Delegate<void(SceneObject*)>> requests;
    int endedRequests = 0;
};

TEST_F(AvatarRequestTest, PlayerAcceptsOnlyTheFirstAvatarOfTheLastRequest) {
    RequestAvatar();
    RequestAvatar();
    ReceiveWalk({3, 0, 0});

    const engine::Ref<SceneObject> accepted = CreateAvatarFor(1);
    EXPECT_FALSE(CreateAvatarFor(0));
    EXPECT_FALSE(CreateAvatarFor(1));
    EXPECT_EQ(endedRequests, 2);
    // The avatar is where Ann has walked meanwhile.
    ASSERT_TRUE(accepted);
    EXPECT_EQ(Round(accepted->Transform().Position()), "3 0 0");
}

TEST_F(AvatarRequestTest, PlayerAcceptsNoAvatarAfterTheSpaceIsGone) {
    const engine::Ref<SceneObject> former(&figure->Owner());
    RequestAvatar();
    EXPECT_FALSE(former);  // the request has destroyed it

    // This object contains the players of the space.
    NetworkSetting::Instance()->Owner().Destroy();
    EXPECT_FALSE(CreateAvatarFor(0));
    EXPECT_EQ(endedRequests, 1);
}

TEST_F(PlayerTest, TransformedPlayerGetsTheAvatarOfTheTransformation) {
    uint64_t requestedAvatar = 0;
    session->onCustomInstantiatePlayerAvatar = [&](uint64_t id, auto) { requestedAvatar = id; };

    // A transformation consists of an avatar's id and parameters. The id may be missing.
    constexpr uint64_t OwnAvatar = 1, DefaultAvatar = 100000;
    const struct {
        const char* rule;
        const char* transformation;
        uint64_t avatar;
    } cases[] = {
        {"no transformation", "", OwnAvatar},
        {"only spaces", "  ", OwnAvatar},
        {"id and parameter", "77 big", 77},
        {"only a parameter", "cat", DefaultAvatar},
        {"only a parameter, which is a number", "77", DefaultAvatar},
        {"a space in place of the id", " 77", DefaultAvatar},
    };
    for (const auto& [rule, transformation, avatar] : cases) {
        ann->playerInfo->Transfiguration = transformation;
        NetworkUtility::InitPlayer(ann, ann->playerInfo, /*OnInitComplete=*/nullptr);
        EXPECT_EQ(requestedAvatar, avatar) << rule;
    }
}

// --- OtherPlayerBinder, which notices when the avatars of other players walk

/// Fixture with a figure that stands still. `animations` gets "walk" when its avatar starts to walk, and
/// "stand" when it stops.
class BinderTest : public PlayerTest {
protected:
    /// Creates the figure. `Binder` depends on the device of its player.
    template <typename Binder>
    void CreateFigureWithBinder() {
        figure = &CreateFigure()->Transform();
        avatar = figure->GetComponent<NetworkAvatar>();
        binder = figure->Owner().AddComponent<Binder>();
        avatar->OnStartMove += [this] { animations.push_back("walk"); };
        avatar->OnStopMove += [this] { animations.push_back("stand"); };
        RunFor(1);
    }
    /// Moves the figure by `way` at once, and then runs frames.
    void MoveByAndRun(Vector3 way, double seconds) {
        figure->SetPosition(figure->Position() + way);
        RunFor(seconds);
    }
    Lines TakeAnimations() { return std::exchange(animations, {}); }

    NetworkAvatar* avatar = nullptr;
    OtherPlayerBinder* binder = nullptr;
    Lines animations;
};

TEST_F(BinderTest, AvatarWalksOnBetweenMovesAndStopsAfterThem) {
    CreateFigureWithBinder<OtherPlayerBinder_MobilePhone>();
    EXPECT_TRUE(figure->Owner().Find("PlayerCollider"));

    for (int i = 0; i < 5; ++i) MoveByAndRun({0.4f, 0, 0}, 0.2);
    EXPECT_EQ(TakeAnimations(), Lines{"walk"});
    EXPECT_NEAR(binder->Speed(), 2, 0.1);  // metres per second

    // The avatar stops 0.3 seconds after the last move.
    RunFor(0.2);
    EXPECT_EQ(TakeAnimations(), Lines{"stand"});
}

TEST_F(BinderTest, PlayerWithHeadsetWhoSwaysByLessThanFiveCentimetresDoesNotWalk) {
    CreateFigureWithBinder<OtherPlayerBinder_VR>();

    for (int i = 0; i < 3; ++i) {
        MoveByAndRun({0.04f, 0, 0}, 0.05);
        MoveByAndRun({-0.04f, 0, 0}, 0.05);
    }
    EXPECT_EQ(TakeAnimations(), Lines{});

    MoveByAndRun({0.2f, 0, 0}, 0.05);
    EXPECT_EQ(TakeAnimations(), Lines{"walk"});
}

TEST_F(BinderTest, AvatarWalksOnAfterALandingIfItStillMoves) {
    CreateFigureWithBinder<OtherPlayerBinder_MobilePhone>();
    for (const bool stillMoves : {true, false}) {
        avatar->SetWalkAction(EWalkAction::JumpStart);
        MoveByAndRun({1, 0, 0}, 0.01);
        avatar->SetWalkAction(EWalkAction::JumpStop);
        TakeAnimations();

        // A landing takes 0.8 seconds.
        for (int i = 0; i < 85; ++i) MoveByAndRun({stillMoves ? 0.02f : 0, 0, 0}, 0.01);

        EXPECT_EQ(TakeAnimations(), Lines{stillMoves ? "walk" : "stand"});
    }
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
