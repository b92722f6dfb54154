#include "client/core/NetworkUtility.h"
#include "client/player/OtherPlayerBinder.h"
#include "tests/client/core/objects/ObjectTest.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// Fixture with another player nearby: Ann, id 6. Avatars are created at once.
class PlayerTest : public ObjectTest {
protected:
    PlayerTest() {
        session->onCustomInstantiatePlayerAvatar = [](uint64_t, auto callback) { callback(MakeFigure()); };
        SendNearby("arrAddOrUpdObjs{msgPlayer{" + Player(6, "Ann") + "}}");
        ann = NetworkSetting::Instance()->GetPlayer(6);
        figure = &ann->Avatar->Transform();
    }
    static SceneObject* MakeFigure() {
        SceneObject* made = SceneObject::Create("Figure");
        const auto avatar = made->AddComponent<NetworkAvatar>();
        avatar->IsStatic = false;
        for (auto* anchor : {&avatar->HeadAnchor, &avatar->LeftHandAnchor, &avatar->RightHandAnchor})
            *anchor = &SceneObject::Create("Anchor", made)->Transform();
        return made;
    }
    void Walk(Vector3 end, Vector3 direction = {}) {
        ann->playerInfo->ReceivePlayerWalk(direction, {}, end, EWalkAction::None, true);
    }
    /// Runs frames until Ann's figure stands still. Returns how many seconds that took.
    double SecondsOfWalk() {
        double seconds = 0;
        for (Vector3 last{1e9f, 0, 0}; Round(last) != Round(figure->Position()); seconds += 0.01) {
            last = figure->Position();
            Run(0.01);
        }
        return seconds - 0.01;
    }

    std::shared_ptr<NetworkPlayer> ann;
    engine::Transform* figure = nullptr;
};

TEST_F(PlayerTest, GlidesToWhereTheWorldPutsIt) {
    const struct {
        float distance;
        double seconds;
    } cases[] = {{0.5f, 0.25}, {1, 0.5}, {10, 0.6}};
    for (const auto& c : cases) {
        const Vector3 end = figure->Position() + Vector3{0, 0, c.distance};
        Walk(end, {0, 90, 0});
        EXPECT_NEAR(SecondsOfWalk(), c.seconds, 0.015) << c.distance;
        EXPECT_EQ(Round(figure->Position()), Round(end));
        EXPECT_EQ(Round(figure->Euler()), "0 90 0");
        EXPECT_EQ(Round(ann->CurrentPosition), Round(end));
    }
}

TEST_F(PlayerTest, ANewMoveBeginsWhereTheFigureIsAndASeatEndsIt) {
    Walk({10, 0, 0});
    Run(0.3);
    const Vector3 middle = figure->Position();
    EXPECT_NEAR(middle.x, 5, 0.2);
    Walk({5, 0, 0.5f});
    Run(0.01);
    EXPECT_LT(engine::Distance(middle, figure->Position()), 0.1f);
    Run(0.1);

    const Vector3 seat = figure->Position();
    ann->playerInfo->SitNO = 3;
    Walk({9, 0, 0});
    Run(1);
    EXPECT_EQ(Round(figure->Position()), Round(seat));
}

TEST_F(PlayerTest, TurnsToWhereItGoesUnlessItGoesBackwards) {
    Walk({10, 0, 0}, {0, 45, 0});
    Run(0.05);
    const float turned = figure->Euler().y;
    EXPECT_GT(turned, 5);
    EXPECT_LT(turned, 85);
    Run(1);
    Walk({5, 0, 0}, {0, 90, 0});
    Run(0.02);
    EXPECT_EQ(Round(figure->Euler()), "0 90 0");
}

TEST_F(PlayerTest, RidesOnAVehicle) {
    NetworkObject* tram = Make(30, {10, 0, 0});
    NetworkSetting::Instance()->AddObject(tram);
    ann->playerInfo->OnBindStatusChanged.Raise(true, std::make_shared<VehicleBindInfo>(30, nullptr));
    const auto ride = [&](Vector3 end) {
        ann->playerInfo->ReceivePlayerRelativeWalk({}, {}, end, EWalkAction::None);
        Run(0.7);
    };
    ride({1, 0, 0});
    EXPECT_EQ(Round(figure->Position()), "11 0 0");
    tram->Transform().SetPosition({20, 0, 0});
    ride({1.05f, 0, 0});
    EXPECT_EQ(Round(figure->Position()), "21 0 0") << "too short a step";

    ann->playerInfo->OnBindStatusChanged.Raise(false, nullptr);
    Walk({22, 0, 0});
    Run(0.7);
    EXPECT_FALSE(figure->Parent());
    EXPECT_EQ(Round(figure->Position()), "22 0 0");
}

TEST_F(PlayerTest, TheOwnMovesGoToTheWorldAndOnlyWhenTheyMeanSomething) {
    NetworkPlayer me(5, {}, true);
    me.CurrentDirection = {0, 90, 0};
    const auto go = [&](Vector3 target) {
        me.SendStartMove(target, EWalkAction::None);
        return TakePosted();
    };
    EXPECT_EQ(go({1, 1, 1}), Lines{});
    EXPECT_EQ(go({}), Lines{"5 to 0 0 0 facing 0 90 0"});
    me.bBindVehicle = true;
    me.BindInfo = std::make_shared<VehicleBindInfo>(30, nullptr);
    EXPECT_EQ(go({11, 0, 0}), Lines{}) << "where the vehicle is nobody knows";
    NetworkSetting::Instance()->AddObject(Make(30, {10, 0, 0}));
    EXPECT_EQ(go({11, 0, 0}), Lines{"5 to 1 0 0 facing 0 90 0 on a vehicle"});
}

TEST_F(PlayerTest, HandsArriveAsTheyWereSentAndOnlyWhatMovedIsSent) {
    NetworkAvatar& sender = *MakeFigure()->GetComponent<NetworkAvatar>();
    sender.Transform().SetEuler({0, 90, 0});
    sender.SendPose();
    EXPECT_EQ(TakePosted().size(), 3u);
    sender.RightHandAnchor->SetPosition({1, 1, 0});
    sender.RightHandAnchor->SetEuler({10, 120, 0});
    sender.SendPose();
    EXPECT_EQ(TakePosted(), Lines{"part 2 at 0 1 1 turned 10 30 0"});

    figure->SetEuler({0, 90, 0});
    const auto pose = std::make_shared<TransformInfo>(Vector3{0, 1, 1}, Vector3{10, 30, 0});
    ann->playerInfo->OnBodyChanged.Raise(3, pose);
    ann->playerInfo->OnBodyChanged.Raise(2, pose);
    Run(0.25);
    EXPECT_EQ(Round(ann->Avatar->RightHandAnchor->Position()), "0.5 0.5 0");
    Run(0.26);
    EXPECT_EQ(Round(ann->Avatar->RightHandAnchor->Position()), "1 1 0");
    EXPECT_EQ(Round(ann->Avatar->RightHandAnchor->Euler()), "10 120 0");
    EXPECT_EQ(Round(ann->Avatar->HeadAnchor->LocalPosition()), "0 0 0");
}

TEST_F(PlayerTest, OnlyTheLastAvatarAskedForStays) {
    std::vector<engine::Delegate<void(SceneObject*)>> waiting;
    session->onCustomInstantiatePlayerAvatar = [&](uint64_t, auto callback) { waiting.push_back(callback); };
    int done = 0;
    for (int i = 0; i < 2; ++i) NetworkUtility::InitPlayer(ann, ann->playerInfo, [&] { ++done; });
    Walk({3, 0, 0});
    engine::Ref<SceneObject> second(MakeFigure()), first(MakeFigure()), again(MakeFigure());
    waiting[1](second.Get());
    waiting[0](first.Get());
    waiting[1](again.Get());
    EXPECT_TRUE(second && !first && !again);
    EXPECT_EQ(done, 2);
    EXPECT_EQ(Round(second->Transform().Position()), "3 0 0") << "she walked on meanwhile";

    NetworkUtility::InitPlayer(ann, ann->playerInfo, [&] { ++done; });
    NetworkSetting::Instance()->Owner().Destroy();
    engine::Ref<SceneObject> late(MakeFigure());
    waiting[2](late.Get());
    EXPECT_TRUE(!late && !second) << "the space has gone";
    EXPECT_EQ(done, 3);
}

TEST_F(PlayerTest, ShowsTheShapeItChangedInto) {
    uint64_t asked = 0;
    session->onCustomInstantiatePlayerAvatar = [&](uint64_t id, auto) { asked = id; };
    const std::pair<const char*, uint64_t> cases[] = {{"", 1},        {"  ", 1},       {"77", 100000},
                                                      {"77 big", 77}, {"cat", 100000}, {" 77", 100000}};
    for (const auto& [shape, avatar] : cases) {
        ann->playerInfo->Transfiguration = shape;
        NetworkUtility::InitPlayer(ann, ann->playerInfo, nullptr);
        EXPECT_EQ(asked, avatar) << shape;
    }
}

// --- OtherPlayerBinder, which notices when the avatars of other players walk

class BinderTest : public PlayerTest {
protected:
    /// Creates a figure with a `Binder`. `legs` gets "walk" when the figure's avatar starts to move, and
    /// "stand" when it stops.
    template <typename Binder>
    void Watch() {
        figure = &MakeFigure()->Transform();
        avatar = figure->GetComponent<NetworkAvatar>();
        binder = figure->Owner().AddComponent<Binder>();
        avatar->OnStartMove += [this] { legs.push_back("walk"); };
        avatar->OnStopMove += [this] { legs.push_back("stand"); };
        Run(1);
    }
    void Step(Vector3 way, double seconds) {
        figure->SetPosition(figure->Position() + way);
        Run(seconds);
    }
    Lines TakeLegs() { return std::exchange(legs, {}); }

    NetworkAvatar* avatar = nullptr;
    OtherPlayerBinder* binder = nullptr;
    Lines legs;
};

TEST_F(BinderTest, LegsWalkThroughTheGapsBetweenMovesAndStopAfterThem) {
    Watch<OtherPlayerBinder_MobilePhone>();
    for (int i = 0; i < 5; ++i) Step({0.4f, 0, 0}, 0.2);
    EXPECT_EQ(TakeLegs(), Lines{"walk"});
    EXPECT_NEAR(binder->Speed(), 2, 0.1);
    Run(0.2);
    EXPECT_EQ(TakeLegs(), Lines{"stand"});
    EXPECT_TRUE(figure->Owner().Find("PlayerCollider"));
}

TEST_F(BinderTest, SwayingOnTheSpotIsNoWalkForAHeadset) {
    Watch<OtherPlayerBinder_VR>();
    for (int i = 0; i < 5; ++i) Step({i % 2 ? 0.04f : -0.04f, 0, 0}, 0.05);
    EXPECT_EQ(TakeLegs(), Lines{});
    Step({0.2f, 0, 0}, 0.05);
    EXPECT_EQ(TakeLegs(), Lines{"walk"});
}

TEST_F(BinderTest, ALandingEndsInAWalkOrInRest) {
    Watch<OtherPlayerBinder_MobilePhone>();
    for (const bool walksOn : {true, false}) {
        avatar->SetWalkAction(EWalkAction::JumpStart);
        Step({1, 0, 0}, 0.01);
        avatar->SetWalkAction(EWalkAction::JumpStop);
        TakeLegs();
        for (int i = 0; i < 85; ++i) Step({walksOn ? 0.02f : 0, 0, 0}, 0.01);
        EXPECT_EQ(TakeLegs(), Lines{walksOn ? "walk" : "stand"});
    }
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
