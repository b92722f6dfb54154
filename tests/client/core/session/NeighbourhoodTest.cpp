#include "client/core/SessionRecords.h"
#include "client/framework/PathUtils.h"
#include "client/voice/RtcHandlers.h"
#include "tests/client/core/session/SessionTest.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// Fixture with a local player who has entered a space, in which nobody else is yet. Avatars are created only
/// when the test calls CreateNextAvatar().
class NeighbourhoodTest : public SessionTest {
protected:
    NeighbourhoodTest() {
        session->SetCurrentState(NetworkManager::State::EnterSpace);
        session->onCustomInstantiatePlayerAvatar = [this](uint64_t, auto callback) {
            avatarRequests.push_back(callback);
        };
    }
    void BeginToLoadNextSpace() { session->SetCurrentState(NetworkManager::State::LeaveSpace); }
    void EndLoading() { session->SetCurrentState(NetworkManager::State::EnterSpace); }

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
    EXPECT_EQ(TakeHeard(), Lines{"PlayerAdd Bob"});
    CreateNextAvatar();
    EXPECT_EQ(TakeHeard(), Lines{"PlayerAdd Ann"});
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

    // Players can leave during the loading, but not appear.
    BeginToLoadNextSpace();
    PlayerEnters(8, "Cas");
    PlayerLeaves(7);
    EXPECT_EQ(TakeHeard(), Lines{"PlayerLeave Bob"});
    EXPECT_EQ(avatarRequests.size(), 0u);

    // Ann keeps her avatar, so only one for Cas is requested.
    EndLoading();
    ASSERT_EQ(avatarRequests.size(), 1u);
    CreateNextAvatar();
    EXPECT_EQ(TakeHeard(), Lines{"PlayerAdd Cas"});
    EXPECT_EQ(CountAvatars(), 2u);
}

TEST_F(NeighbourhoodTest, PlayerWhoseAvatarCannotBeCreatedCanLeave) {
    PlayerEnters(6, "Ann");
    FailNextAvatar();

    PlayerLeaves(6);

    EXPECT_EQ(NetworkSetting::Instance()->GetPlayer(6), nullptr);
}

TEST_F(NeighbourhoodTest, AvatarIsDestroyedIfItsPlayerHasLeftMeanwhile) {
    // The server removes all players, and reports Ann again. So two avatars are requested for her.
    PlayerEnters(6, "Ann");
    SendEvent(Defines::WorldEventType::CLEAR_NEAR_BY_UPD);
    PlayerEnters(6, "Ann");

    CreateNextAvatar();
    EXPECT_EQ(CountAvatars(), 0u);
    CreateNextAvatar();
    EXPECT_EQ(CountAvatars(), 1u);
}

TEST_F(NeighbourhoodTest, PlayerWhoLeavesWaitsForTheAvatarForAtMost30Seconds) {
    PlayerEnters(6, "Ann");
    CreateNextAvatar();

    PlayerEnters(7, "Bob");
    PlayerLeaves(7);
    EXPECT_TRUE(NetworkSetting::Instance()->GetPlayer(7));
    app.RunFrame(31);
    EXPECT_FALSE(NetworkSetting::Instance()->GetPlayer(7));

    // The late avatar is destroyed. Only Ann's is left.
    CreateNextAvatar();
    EXPECT_EQ(CountAvatars(), 1u);
}

TEST_F(NeighbourhoodTest, OnlyFirstAndLastOfManyQuickEntriesNeedAnAvatar) {
    for (int i = 0; i < 100; ++i) {
        PlayerEnters(6, "Ann");
        PlayerLeaves(6);
    }
    PlayerEnters(6, "Ann");

    // Ann's first avatar hasn't been created yet, so her later entries and exits still wait.
    ASSERT_EQ(avatarRequests.size(), 1u);
    CreateNextAvatar();
    ASSERT_EQ(avatarRequests.size(), 1u);
    CreateNextAvatar();
    EXPECT_EQ(avatarRequests.size(), 0u);

    EXPECT_EQ(TakeHeard(), (Lines{"PlayerAdd Ann", "PlayerLeave Ann", "PlayerAdd Ann"}));
    EXPECT_EQ(CountAvatars(), 1u);
}

TEST_F(NeighbourhoodTest, RefreshedPlayerIsReportedOnceWhicheverAvatarComesFirst) {
    const std::vector<size_t> orders[] = {{0, 1, 2}, {2, 1, 0}, {1, 2, 0}};
    for (const std::vector<size_t>& order : orders) {
        // Ann's entry and each refresh request an avatar.
        PlayerEnters(6, "Ann");
        const auto ann = world->GetNearbyPlayer(6);
        int finishedRefreshes = 0;
        for (int i = 0; i < 2; ++i) session->RefreshPlayerAvatarOther(ann, [&] { ++finishedRefreshes; });

        const auto requests = std::exchange(avatarRequests, {});
        ASSERT_EQ(requests.size(), 3u);
        for (const size_t request : order) {
            avatarRequests = {requests[request]};
            CreateNextAvatar();
        }

        EXPECT_EQ(TakeHeard(), Lines{"PlayerAdd Ann"});
        EXPECT_EQ(finishedRefreshes, 2);
        EXPECT_EQ(CountAvatars(), 1u);

        PlayerLeaves(6);
        TakeHeard();
    }
}

TEST_F(NeighbourhoodTest, OnlyThePlayerWithAnInvalidPositionIsLeftOutOfAMessage) {
    const std::string ann = engine::ReplaceAll(PlayerFields(6, "Ann"), "msgPosition{}", "msgPosition{x:nan}");
    const std::string bob = PlayerFields(7, "Bob");

    SendNearby("arrAddOrUpdObjs{msgPlayer{" + ann + "}} arrAddOrUpdObjs{msgPlayer{" + bob + "}}");
    ASSERT_EQ(avatarRequests.size(), 1u);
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
    BeginToLoadNextSpace();
    SendNearby(
        "arrAddOrUpdObjs{msgNpc{msgChar{msgMapObj{msgObject{instanceID{nID:9 eType:Npc} varPool{}} "
        "msgPosDir{msgPosition{} msgDirection{}}} staticID:10}}}");
    EXPECT_FALSE(request);
    EndLoading();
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

TEST_F(NeighbourhoodTest, LocalPlayerIsReplacedEvenBeforeTheAvatarIsCreated) {
    ChooseRole();  // the player with the id 5
    engine::SceneObject* rig = engine::SceneObject::Create("Rig");
    Lines finished;
    session->CreatePlayer(rig, [&] { finished.push_back("first"); });
    session->CreatePlayer(rig, [&] { finished.push_back("second"); });

    // The first avatar belongs to the player who has been replaced.
    CreateNextAvatar();
    EXPECT_FALSE(GlobalData::Instance().Me);

    CreateNextAvatar();
    EXPECT_TRUE(GlobalData::Instance().Me);
    EXPECT_EQ(finished, Lines{"second"});
    EXPECT_EQ(CountAvatars(), 1u);
    // The folder with the user's pictures is named after the player's id.
    EXPECT_THAT(::PathUtils::TexturesFolderPath(), testing::EndsWith("/5/Textures"));

    session->DestroyPlayer();
    EXPECT_EQ(CountAvatars(), 0u);
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
