#include "client/core/SessionRecords.h"
#include "client/framework/PathUtils.h"
#include "client/voice/RtcHandlers.h"
#include "tests/client/core/session/SessionTest.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// Fixture for players who appear and leave near the local player. Their avatars are created only when the
/// test calls Deliver().
class NeighbourhoodTest : public SessionTest {
protected:
    NeighbourhoodTest() {
        session->SetCurrentState(NetworkManager::State::EnterSpace);
        session->onCustomInstantiatePlayerAvatar = [this](uint64_t, auto callback) {
            waiting.push_back(callback);
        };
    }

    void Come(uint64_t id, const std::string& name) {
        SendNearby("arrAddOrUpdObjs{msgPlayer{" + Player(id, name) + "}}");
    }
    void Go(uint64_t id) { SendNearby(engine::Format("arrDelIDs{{nID:{0} eType:Player}}", id)); }
    /// Answers the oldest request for an avatar. If `any` is false, passes null, as if no avatar could be
    /// created.
    engine::SceneObject* Deliver(bool any = true) {
        const auto callback = waiting.front();
        waiting.erase(waiting.begin());
        engine::SceneObject* avatar = nullptr;
        if (any) {
            avatar = engine::SceneObject::Create("Avatar");
            avatar->AddComponent<NetworkAvatar>();
        }
        callback(avatar);
        return avatar;
    }
    size_t Avatars() { return engine::Scenes::Get().FindAll<NetworkAvatar>(true).size(); }

    std::vector<engine::Delegate<void(engine::SceneObject*)>> waiting;
};

TEST_F(NeighbourhoodTest, OneAfterTheOtherForEachPlayerButNobodyWaitsForOthers) {
    Come(6, "Ann");
    Go(6);
    Come(6, "Ann");
    Come(7, "Bob");
    ASSERT_EQ(waiting.size(), 2u);
    EXPECT_EQ(TakeHeard(), Lines{});
    Deliver();
    EXPECT_EQ(TakeHeard(), (Lines{"PlayerAdd Ann", "PlayerLeave Ann"}));
    ASSERT_EQ(waiting.size(), 2u);
    Deliver();
    Deliver();
    EXPECT_EQ(TakeHeard(), (Lines{"PlayerAdd Bob", "PlayerAdd Ann"}));
    EXPECT_EQ(Avatars(), 2u);
    EXPECT_EQ(engine::Scenes::Get().FindAll<QEL::Rtc::RtcOtherPlayerHandler>().size(), 2u) << "to be heard";

    session->SetCurrentState(NetworkManager::State::LeaveSpace);
    Come(8, "Cas");
    Go(7);
    EXPECT_EQ(TakeHeard(), Lines{"PlayerLeave Bob"});
    EXPECT_TRUE(waiting.empty());
    session->SetCurrentState(NetworkManager::State::EnterSpace);
    ASSERT_EQ(waiting.size(), 1u) << "who was near before";
    Deliver();
    EXPECT_EQ(TakeHeard(), Lines{"PlayerAdd Cas"});
}

TEST_F(NeighbourhoodTest, AnAvatarThatComesLateOrNeverHoldsNobodyUp) {
    // Ann's avatar can't be created. Bob's comes after the user has left the space. Cas's takes longer than
    // the limit of 30 seconds.
    Come(6, "Ann");
    Deliver(false);
    Go(6);
    EXPECT_EQ(NetworkSetting::Instance()->GetPlayer(6), nullptr);

    Come(7, "Bob");
    library.WorldEvent(18);
    Come(7, "Bob");
    Deliver();
    EXPECT_EQ(Avatars(), 0u);
    Deliver();
    EXPECT_EQ(Avatars(), 1u);

    TakeHeard();
    Come(8, "Cas");
    Go(8);
    app.RunFrame(31);
    EXPECT_EQ(NetworkSetting::Instance()->GetPlayer(8), nullptr);
    Deliver();
    EXPECT_EQ(Avatars(), 1u);
}

TEST_F(NeighbourhoodTest, WhoComesAndGoesMoreQuicklyThanAvatarsAreMadeGetsOnlyTheLastOne) {
    for (int i = 0; i < 100; ++i) {
        Come(6, "Ann");
        Go(6);
    }
    Come(6, "Ann");
    Deliver();
    ASSERT_EQ(waiting.size(), 1u);
    Deliver();
    EXPECT_TRUE(waiting.empty());
    EXPECT_EQ(TakeHeard(), (Lines{"PlayerAdd Ann", "PlayerLeave Ann", "PlayerAdd Ann"}));
    EXPECT_EQ(Avatars(), 1u);
}

TEST_F(NeighbourhoodTest, ARefreshedPlayerIsAnnouncedOnceWhicheverAvatarComesFirst) {
    for (const std::vector<size_t>& order : {std::vector<size_t>{0, 1, 2}, {2, 1, 0}, {1, 2, 0}}) {
        Come(6, "Ann");
        const auto record = world->GetNearbyPlayer(6);
        int finished = 0;
        for (int i = 0; i < 2; ++i) session->RefreshPlayerAvatarOther(record, [&] { ++finished; });
        const auto made = std::exchange(waiting, {});
        ASSERT_EQ(made.size(), 3u);
        for (const size_t i : order) {
            waiting = {made[i]};
            Deliver();
        }
        EXPECT_EQ(TakeHeard(), Lines{"PlayerAdd Ann"});
        EXPECT_EQ(finished, 2);
        EXPECT_EQ(Avatars(), 1u);
        Go(6);
        TakeHeard();
    }
}

TEST_F(NeighbourhoodTest, PlacesThatAreNowhereCostOnlyTheirOwner) {
    const std::string ann = Player(6, "Ann");
    const std::string nowhere = engine::ReplaceAll(ann, "msgPosition{}", "msgPosition{x:nan}");
    SendNearby("arrAddOrUpdObjs{msgPlayer{" + nowhere + "}} arrAddOrUpdObjs{msgPlayer{" + Player(7, "Bob") +
               "}}");
    Deliver();
    EXPECT_EQ(TakeHeard(), Lines{"PlayerAdd Bob"});
}

TEST_F(NeighbourhoodTest, AListenerThatThrowsCostsOnlyItself) {
    session->AddListener([](NetworkEvent, const engine::Payload&) { throw std::runtime_error("no"); });
    Come(6, "Ann");
    Deliver();
    Go(6);
    EXPECT_EQ(TakeHeard(), (Lines{"PlayerAdd Ann", "PlayerLeave Ann"}));
}

TEST_F(NeighbourhoodTest, NpcsWithoutATemplateAreLeftToWhoeverListens) {
    std::shared_ptr<InstantiateNPCMessage> asked;
    session->AddListener([&](NetworkEvent, const engine::Payload& data) {
        if (const auto message = data.GetShared<InstantiateNPCMessage>()) asked = message;
    });
    const std::string npc =
        "arrAddOrUpdObjs{msgNpc{msgChar{msgMapObj{msgObject{instanceID{nID:9 eType:Npc} varPool{}} "
        "msgPosDir{msgPosition{} msgDirection{}}} staticID:10}}}";
    session->SetCurrentState(NetworkManager::State::LeaveSpace);
    SendNearby(npc);
    EXPECT_FALSE(asked);
    session->SetCurrentState(NetworkManager::State::EnterSpace);
    ASSERT_TRUE(asked);
    EXPECT_EQ(asked->staticId, 10u);
    EXPECT_TRUE(NetworkSetting::Instance()->GetNearbyNPC(9));
    SendNearby("arrDelIDs{nID:9 eType:Npc}");
    EXPECT_TRUE(NetworkSetting::Instance()->GetNearbyNPC(9)) << "waits for the maker";
    // The first onComplete() lets the client remove the NPC, which has left meanwhile. The second one must
    // have no effect.
    asked->onComplete();
    asked->onComplete();
    EXPECT_FALSE(NetworkSetting::Instance()->GetNearbyNPC(9));
}

TEST_F(NeighbourhoodTest, TheOwnPlayerIsReplacedAlsoBeforeItsAvatarCame) {
    ChooseRole();
    engine::SceneObject* rig = engine::SceneObject::Create("Player");
    int finished = 0;
    session->CreatePlayer(rig, [&] { ++finished; });
    session->CreatePlayer(rig, [&] { ++finished; });
    Deliver();
    EXPECT_EQ(GlobalData::Instance().Me, nullptr);
    Deliver();
    EXPECT_EQ(finished, 1);
    EXPECT_EQ(Avatars(), 1u);
    ASSERT_TRUE(GlobalData::Instance().Me);
    // The user's files are in a folder that is named after the id of the user's character.
    EXPECT_THAT(::PathUtils::TexturesFolderPath(),
                testing::EndsWith(engine::Format("/{0}/Textures", GlobalData::Instance().Me->NetworkId)));
    session->DestroyPlayer();
    EXPECT_EQ(Avatars(), 0u);
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
