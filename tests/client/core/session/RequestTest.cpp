#include "tests/client/core/session/SessionTest.h"

namespace Telvo::Zuzi::QEL::MetaCore {

namespace Proto = QELBase::Proto;

// In these tests, NoteAnswer("name") adds a line "name CODE TEXT" to `heard` when a request is answered. The
// text is "none" if there is none.

// --- Login and roles

TEST_F(SessionTest, RefusedNameIsAnsweredWithItsForbiddenWords) {
    constexpr int32_t Refused = 1038;
    const struct {
        int32_t status;
        std::vector<std::string> forbiddenWords;
        const char* answer;
    } cases[] = {
        {Success, {}, "name 0 none"},
        {Refused, {}, "name 1038 []"},
        {Refused, {"a", "b"}, "name 1038 [a,b]"},
    };
    for (const auto& [status, forbiddenWords, answer] : cases) {
        Proto::SCUerNameCheckRes response;
        for (const std::string& word : forbiddenWords) response.add_sensitive_words(word);

        session->CheckUserName("Wu", NoteAnswer("name"));
        library.Answer("world_check_role_name", status, response);

        EXPECT_EQ(TakeHeard(), Lines{answer});
    }
}

TEST_F(SessionTest, RoleListIsAnsweredAsJson) {
    session->GetRoleList(NoteAnswer("roles"));
    library.Answer("world_get_role_list", Success,
                   Read<Proto::SCRoleListRes>("arrPlayerList{" + PlayerFields(5, "Me") + "}"));

    EXPECT_EQ(TakeHeard(),
              Lines{R"(roles 0 {"List":[{"Id":5,"Name":"Me","Gender":0,"Staticid":1,"Expire":false}]})"});

    // After an error, there's only its code.
    session->GetRoleList(NoteAnswer("roles"));
    library.Answer("world_get_role_list", Failure);
    EXPECT_EQ(TakeHeard(), Lines{"roles 3 none"});
}

TEST_F(SessionTest, LoginWithTooLargePortThrows) {
    // The lower 16 bits of this number are a valid port, 80.
    constexpr int TooLarge = 65536 + 80;
    EXPECT_THROW(session->LoginDirect("::1", TooLarge, "account", "token", /*isDebug=*/true), std::exception);
}

// --- Entering a space

TEST_F(SessionTest, EnteringWithoutRoleIsRefused) {
    session->EnterScene(/*worldId=*/1, /*sceneId=*/2, /*zoneId=*/7, NoteAnswer("enter"));

    EXPECT_EQ(TakeWorldCalls(), Lines{});
    // 30002 is NetworkErrorCode::InvalidInputData.
    EXPECT_EQ(TakeHeard(), Lines{"enter 30002 Need select a role before enter world."});
}

TEST_F(SessionTest, EnteringAWorldIsRequestedFromTheServer) {
    ChooseRole();

    session->EnterScene(/*worldId=*/1, /*sceneId=*/2, /*zoneId=*/7, NoteAnswer("enter"));
    EXPECT_EQ(TakeWorldCalls(), Lines{R"(world_enter_world_space 1 2 7 '{"client_key":""}')"});

    library.Answer("world_enter_world_space", Success,
                   Read<Proto::SCEnterWorldRes>("face_url_prefix:\"http://faces\""));
    EXPECT_EQ(TakeHeard(), Lines{"enter 0 none"});
    EXPECT_EQ(session->facePrefix, "http://faces");
}

TEST_F(SessionTest, EnteringAnotherSpaceOfTheSameWorldIsATransfer) {
    ChooseRole();
    EnterSpace(/*worldId=*/1, /*spaceId=*/2);
    TakeHeard();

    session->EnterScene(/*worldId=*/1, /*sceneId=*/3, /*zoneId=*/7, NoteAnswer("enter"));
    EXPECT_EQ(TakeWorldCalls(), Lines{"world_transfer_scene 3"});

    // The user is in space 2 already, so this request is neither sent nor answered.
    session->EnterScene(/*worldId=*/1, /*sceneId=*/2, /*zoneId=*/7, NoteAnswer("again"));
    EXPECT_EQ(TakeWorldCalls(), Lines{});

    library.AnswerAll(Failure);
    EXPECT_EQ(TakeHeard(), Lines{"enter 3 none"});
}

TEST_F(SessionTest, UserCanEnterAgainWhileLeavingButNotAfterLeavingHasFailed) {
    ChooseRole();
    EnterSpace(/*worldId=*/1, /*spaceId=*/2);

    // The request to leave is still running.
    session->LeaveWorld(/*answer=*/nullptr);
    session->EnterScene(/*worldId=*/1, /*sceneId=*/2, /*zoneId=*/7, /*answer=*/nullptr);
    EXPECT_EQ(TakeWorldCalls(),
              (Lines{"world_leave_world", R"(world_enter_world_space 1 2 7 '{"client_key":""}')"}));

    // Both requests fail. So the user is still in the space, and there's nothing to send.
    library.AnswerAll(Failure);
    session->EnterScene(/*worldId=*/1, /*sceneId=*/2, /*zoneId=*/7, /*answer=*/nullptr);
    EXPECT_EQ(TakeWorldCalls(), Lines{});
}

// --- Requests in a space

TEST_F(SessionTest, OnlyMovesOfTheLocalPlayerAreSent) {
    GlobalData::Instance().Me = std::make_shared<NetworkPlayer>(5);
    const auto sendMoves = [&](uint64_t playerId) {
        session->SendPlayerWalk({.PlayerId = playerId, .Direction = {4, 5, 6}, .EndPos = {1, 2, 3}});
        session->SendPlayerWalk(
            {.PlayerId = playerId, .Direction = {4, 5, 6}, .EndPos = {1, 2, 3}, .IsRelativeMove = true});
        session->SendPoseChange(playerId, /*partId=*/2, 1, 2, 3, 4, 5, 6);
        return TakeWorldCalls();
    };
    EXPECT_EQ(sendMoves(6), Lines{});
    // After the position and the direction, a walk has its kind, 0.
    EXPECT_EQ(sendMoves(5),
              (Lines{"world_player_walk 1 2 3 4 5 6 0", "world_player_relative_walk 1 2 3 4 5 6 0",
                     "world_player_pose 2 1 2 3 4 5 6"}));
}

TEST_F(SessionTest, OnlyTheAnswerToAGmCommandHasTheIdOfTheObjectThatResponds) {
    const auto sendCommand = [&](const std::string& command) {
        session->SendInteractionRequest(9, command, static_cast<int32_t>(EnumGameObjectType::Npc),
                                        NoteAnswer("answer"));
        library.Answer("world_interaction_request", Success,
                       Read<Proto::SCInteractionRes>("InstanceID{nID:42} strResponse:\"done\""));
        return TakeHeard();
    };
    EXPECT_EQ(sendCommand("#server_gm make"), Lines{"answer 0 42:done"});
    EXPECT_EQ(sendCommand("#delNpc"), Lines{"answer 0 done"});
}

TEST_F(SessionTest, ChatBanIsStoredAsSecondsUntilItsEnd) {
    library.timestamp = 1'700'000'000'999;  // the server's time, in milliseconds
    const struct {
        uint32_t end;
        uint64_t secondsLeft;
    } cases[] = {{1'700'000'030u, 30}, {1'699'999'999u, 0}};
    for (const auto& [end, secondsLeft] : cases) {
        Proto::SCChatForbidRes ban;
        ban.set_unforbidtime(end);

        session->ChatForbid("words", /*answer=*/nullptr);
        library.Answer("world_chat_forbid", Success, ban);

        EXPECT_EQ(session->unForbidTime, secondsLeft);
    }
}

TEST_F(SessionTest, CommandForNewNpcHasKindPositionAndDirection) {
    EXPECT_EQ(NetworkManager::CreateNPCCmd(7, 1, 2, 3, 0, 90, 0), "#createNpc 7 1 2 3 0 90 0");
}

TEST_F(SessionTest, EventIsRaisedEvenIfTheCallbackOfTheRequestThrows) {
    const NetworkManager::Answer throwing = [](auto, const auto&) { throw std::runtime_error("no"); };

    session->GetWorldList(throwing);
    session->GetSpaceList(/*worldId=*/1, throwing);
    session->SendUserActiveReq(throwing);
    session->Logout(throwing);

    library.AnswerAll(Success);

    EXPECT_EQ(TakeHeard(), (Lines{R"(WorldList {"list":[]})", R"(SpaceList {"worldId":1,"list":[]})",
                                  "Active", "Logout"}));
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
