#include "client/core/SessionRecords.h"
#include "client/framework/PathUtils.h"
#include "client/voice/RtcHandlers.h"
#include "tests/client/core/session/SessionTest.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// Fixture with a local player who has entered a space, in which nobody else is yet. The avatars of other
/// players are created only when the test calls CreateNextAvatar().
class NeighbourhoodTest : public SessionTest {
protected:
    NeighbourhoodTest() {
        session->SetCurrentState(NetworkManager::State::EnterSpace);
        session->onCustomInstantiatePlayerAvatar = [this](uint64_t, auto callback) {
            avatarRequests.push_back(callback);
        };
    }

    /// Sends the server's event that a player has come near.
    void PlayerEnters(uint64_t id, const std::string& name) {
        SendNearby("arrAddOrUpdObjs{msgPlayer{" + PlayerFields(id, name) + "}}");
    }
    void PlayerLeaves(uint64_t id) { SendNearby(engine::Format("arrDelIDs{{nID:{0} eType:Player}}", id)); }

    /// Answers the oldest request for an avatar.
    void CreateNextAvatar() {
        engine::SceneObject* avatar = engine::SceneObject::Create("Avatar");
        avatar->AddComponent<NetworkAvatar>();
        AnswerNextRequest(avatar);
    }
    /// Answers the oldest request for an avatar as if none could be created.
    void FailNextAvatar() { AnswerNextRequest(nullptr); }
    static size_t CountAvatars() { return engine::Scenes::Get().FindAll<NetworkAvatar>(true).size(); }

    std::vector<engine::Delegate<void(engine::SceneObject*)>> avatarRequests;

private:
    void AnswerNextRequest(engine::SceneObject* avatar) {
        const auto callback = avatarRequests.front();
        avatarRequests.erase(avatarRequests.begin());
        callback(avatar);
    }
};

// --- Other players

TEST_F(NeighbourhoodTest, EventsOfOnePlayerAreHandledInOrderWithoutDelayingOthers) {
    PlayerEnters(6, "Ann");
    PlayerLeaves(6);
    PlayerEnters(6, "Ann");
    PlayerEnters(7, "Bob");

    // Only the first avatar for Ann has been requested, and Bob's. Nobody is complete yet.
    ASSERT_EQ(avatarRequests.size(), 2u);
    EXPECT_EQ(TakeHeard(), Lines{});

    // When Ann has her avatar, she leaves, and her next avatar is requested.
    CreateNextAvatar();
    EXPECT_EQ(TakeHeard(), (Lines{"PlayerAdd Ann", "PlayerLeave Ann"}));
    ASSERT_EQ(avatarRequests.size(), 2u);

    CreateNextAvatar();
    CreateNextAvatar();
    EXPECT_EQ(TakeHeard(), (Lines{"PlayerAdd Bob", "PlayerAdd Ann"}));
    EXPECT_EQ(CountAvatars(), 2u);
    // Each avatar has a handler that plays the player's voice.
    EXPECT_EQ(engine::Scenes::Get().FindAll<QEL::Rtc::RtcOtherPlayerHandler>().size(), 2u);
}

TEST_F(NeighbourhoodTest, PlayerWhoEntersDuringTheLoadingAppearsAfterwards) {
    PlayerEnters(6, "Ann");
    PlayerEnters(7, "Bob");
    CreateNextAvatar();
    CreateNextAvatar();
    TakeHeard();

    // While the next space is being loaded, players can leave but not appear.
    session->SetCurrentState(NetworkManager::State::LeaveSpace);
    PlayerEnters(8, "Cas");
    PlayerLeaves(7);
    EXPECT_EQ(TakeHeard(), Lines{"PlayerLeave Bob"});
    EXPECT_TRUE(avatarRequests.empty());

    // Ann has an avatar already, so only one for Cas is requested.
    session->SetCurrentState(NetworkManager::State::EnterSpace);
    ASSERT_EQ(avatarRequests.size(), 1u);
    CreateNextAvatar();
    EXPECT_EQ(TakeHeard(), Lines{"PlayerAdd Cas"});
}

TEST_F(NeighbourhoodTest, PlayerWhoseAvatarCannotBeCreatedCanLeave) {
    PlayerEnters(6, "Ann");
    FailNextAvatar();

    PlayerLeaves(6);

    EXPECT_EQ(NetworkSetting::Instance()->GetPlayer(6), nullptr);
}

TEST_F(NeighbourhoodTest, AvatarIsDestroyedIfItsPlayerWasRemovedMeanwhile) {
    // The server removes all players, and reports Bob again. So two avatars are requested for him.
    PlayerEnters(7, "Bob");
    SendEvent(Defines::WorldEventType::CLEAR_NEAR_BY_UPD);
    PlayerEnters(7, "Bob");

    CreateNextAvatar();
    EXPECT_EQ(CountAvatars(), 0u);
    CreateNextAvatar();
    EXPECT_EQ(CountAvatars(), 1u);
}

TEST_F(NeighbourhoodTest, PlayerWhoseAvatarIsTooLateLeavesWithoutIt) {
    PlayerEnters(7, "Bob");
    CreateNextAvatar();

    // Cas leaves, but that has to wait for the avatar: at most 30 seconds.
    PlayerEnters(8, "Cas");
    PlayerLeaves(8);
    app.RunFrame(31);
    EXPECT_EQ(NetworkSetting::Instance()->GetPlayer(8), nullptr);

    // The late avatar is destroyed. Only Bob's is left.
    CreateNextAvatar();
    EXPECT_EQ(CountAvatars(), 1u);
}

TEST_F(NeighbourhoodTest, OnlyFirstAndLastOfManyQuickEntriesNeedAnAvatar) {
    for (int i = 0; i < 100; ++i) {
        PlayerEnters(6, "Ann");
        PlayerLeaves(6);
    }
    PlayerEnters(6, "Ann");

    // The avatar for the first entry was requested at once. After it, only the last entry still counts.
    CreateNextAvatar();
    ASSERT_EQ(avatarRequests.size(), 1u);
    CreateNextAvatar();
    EXPECT_TRUE(avatarRequests.empty());

    EXPECT_EQ(TakeHeard(), (Lines{"PlayerAdd Ann", "PlayerLeave Ann", "PlayerAdd Ann"}));
    EXPECT_EQ(CountAvatars(), 1u);
}

TEST_F(NeighbourhoodTest, RefreshedPlayerIsReportedOnceWhicheverAvatarComesFirst) {
    // Three avatars are requested for Ann: one for her entry, and one for each of two refreshes. They are
    // created in these orders.
    for (const std::vector<size_t>& order : {std::vector<size_t>{0, 1, 2}, {2, 1, 0}, {1, 2, 0}}) {
        PlayerEnters(6, "Ann");
        const auto record = world->GetNearbyPlayer(6);
        int finishedRefreshes = 0;
        for (int i = 0; i < 2; ++i) session->RefreshPlayerAvatarOther(record, [&] { ++finishedRefreshes; });

        const auto requests = std::exchange(avatarRequests, {});
        ASSERT_EQ(requests.size(), 3u);
        for (const size_t i : order) {
            avatarRequests = {requests[i]};
            CreateNextAvatar();
        }

        EXPECT_EQ(TakeHeard(), Lines{"PlayerAdd Ann"});
        EXPECT_EQ(finishedRefreshes, 2);
        EXPECT_EQ(CountAvatars(), 1u);

        // Remove Ann before the next order.
        PlayerLeaves(6);
        TakeHeard();
    }
}

TEST_F(NeighbourhoodTest, PlayerWithInvalidPositionIsLeftOut) {
    const std::string ann = PlayerFields(6, "Ann");
    const std::string nowhere = engine::ReplaceAll(ann, "msgPosition{}", "msgPosition{x:nan}");

    // Bob comes in the same message.
    SendNearby("arrAddOrUpdObjs{msgPlayer{" + nowhere + "}} arrAddOrUpdObjs{msgPlayer{" +
               PlayerFields(7, "Bob") + "}}");
    CreateNextAvatar();

    EXPECT_EQ(TakeHeard(), Lines{"PlayerAdd Bob"});
}

TEST_F(NeighbourhoodTest, ThrowingListenerDoesNotKeepEventsFromOthers) {
    session->AddListener([](NetworkEvent, const engine::Payload&) { throw std::runtime_error("no"); });

    PlayerEnters(6, "Ann");
    CreateNextAvatar();
    PlayerLeaves(6);

    EXPECT_EQ(TakeHeard(), (Lines{"PlayerAdd Ann", "PlayerLeave Ann"}));
}

TEST_F(NeighbourhoodTest, ListenersAreAskedToCreateAnNpcWithoutTemplate) {
    std::shared_ptr<InstantiateNPCMessage> request;
    session->AddListener([&](NetworkEvent, const engine::Payload& data) {
        if (const auto message = data.GetShared<InstantiateNPCMessage>()) request = message;
    });

    // An NPC with the id 9 comes while the space is being loaded. The request follows afterwards.
    session->SetCurrentState(NetworkManager::State::LeaveSpace);
    SendNearby(
        "arrAddOrUpdObjs{msgNpc{msgChar{msgMapObj{msgObject{instanceID{nID:9 eType:Npc} varPool{}} "
        "msgPosDir{msgPosition{} msgDirection{}}} staticID:10}}}");
    EXPECT_FALSE(request);
    session->SetCurrentState(NetworkManager::State::EnterSpace);
    ASSERT_TRUE(request);
    EXPECT_EQ(request->staticId, 10u);
    EXPECT_TRUE(NetworkSetting::Instance()->GetNearbyNPC(9));

    // If the NPC leaves, it's removed when its creation is complete. The second call must have no effect.
    SendNearby("arrDelIDs{nID:9 eType:Npc}");
    EXPECT_TRUE(NetworkSetting::Instance()->GetNearbyNPC(9));
    request->onComplete();
    request->onComplete();
    EXPECT_FALSE(NetworkSetting::Instance()->GetNearbyNPC(9));
}

// --- The local player

TEST_F(NeighbourhoodTest, LocalPlayerIsReplacedEvenBeforeItsAvatarIsCreated) {
    ChooseRole();
    engine::SceneObject* rig = engine::SceneObject::Create("Player");
    int finished = 0;
    session->CreatePlayer(rig, [&] { ++finished; });
    session->CreatePlayer(rig, [&] { ++finished; });

    // The first avatar belongs to the player who has been replaced.
    CreateNextAvatar();
    EXPECT_EQ(GlobalData::Instance().Me, nullptr);

    CreateNextAvatar();
    EXPECT_EQ(finished, 1);
    EXPECT_EQ(CountAvatars(), 1u);
    ASSERT_TRUE(GlobalData::Instance().Me);
    // The folder with the user's files is named after the player's id.
    EXPECT_THAT(::PathUtils::TexturesFolderPath(),
                testing::EndsWith(engine::Format("/{0}/Textures", GlobalData::Instance().Me->NetworkId)));

    session->DestroyPlayer();
    EXPECT_EQ(CountAvatars(), 0u);
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
