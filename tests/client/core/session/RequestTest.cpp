#include "tests/client/core/session/SessionTest.h"

namespace Telvo::Zuzi::QEL::MetaCore {

namespace Proto = QELBase::Proto;

// In these tests, NoteAnswer("name") adds a line "name CODE TEXT" to `heard` when a request is answered. The
// text is "none" if there is none.

// --- Login and roles

TEST_F(SessionTest, RefusedNameIsAnsweredWithItsForbiddenWords) {
    const struct {
        int32_t status;
        std::vector<std::string> forbiddenWords;
        const char* answer;
    } cases[] = {
        {0, {}, "name 0 none"},
        // The server refuses the name.
        {1038, {}, "name 1038 []"},
        {1038, {"a", "b"}, "name 1038 [a,b]"},
    };
    for (const auto& [status, forbiddenWords, answer] : cases) {
        Proto::SCUerNameCheckRes reply;
        for (const std::string& word : forbiddenWords) reply.add_sensitive_words(word);

        session->CheckUserName("Wu", NoteAnswer("name"));
        library.Answer("world_check_role_name", status, reply);

        EXPECT_EQ(TakeHeard(), Lines{answer});
    }
}

TEST_F(SessionTest, RoleListIsAnsweredAsJson) {
    session->GetRoleList(NoteAnswer("roles"));
    library.Answer("world_get_role_list", 0,
                   Read<Proto::SCRoleListRes>("arrPlayerList{" + PlayerFields(5, "Me") + "}"));
    EXPECT_EQ(TakeHeard(),
              Lines{R"(roles 0 {"List":[{"Id":5,"Name":"Me","Gender":0,"Staticid":1,"Expire":false}]})"});

    // After an error, there's only its code.
    session->GetRoleList(NoteAnswer("roles"));
    library.Answer("world_get_role_list", 3);
    EXPECT_EQ(TakeHeard(), Lines{"roles 3 none"});
}

TEST_F(SessionTest, LoginWithTooLargePortThrows) {
    // Cut to 16 bits, this would be the valid port 80.
    EXPECT_THROW(session->LoginDirect("::1", 65536 + 80, "a", "b", true), std::exception);
}

// --- Entering a space

TEST_F(SessionTest, EnteringWithoutRoleIsRefused) {
    session->EnterScene(1, 2, 7, NoteAnswer("enter"));

    EXPECT_EQ(TakeCalls(), Lines{});
    // 30002 is NetworkErrorCode::InvalidInputData.
    EXPECT_EQ(TakeHeard(), Lines{"enter 30002 Need select a role before enter world."});
}

TEST_F(SessionTest, EnteringAWorldStoresItsAddressForFaces) {
    ChooseRole();

    session->EnterScene(1, 2, 7, NoteAnswer("enter"));
    EXPECT_EQ(TakeCalls(), Lines{R"(world_enter_world_space 1 2 7 '{"client_key":""}')"});

    library.Answer("world_enter_world_space", 0,
                   Read<Proto::SCEnterWorldRes>("face_url_prefix:\"http://faces\""));
    EXPECT_EQ(session->facePrefix, "http://faces");
}

TEST_F(SessionTest, EnteringAnotherSpaceOfTheSameWorldIsATransfer) {
    ChooseRole();
    EnterSpace(1, 2);
    TakeHeard();

    session->EnterScene(1, 3, 7, NoteAnswer("enter"));
    EXPECT_EQ(TakeCalls(), Lines{"world_transfer_scene 3"});

    // The user is in space 2 already, so this request is neither sent nor answered.
    session->EnterScene(1, 2, 0, NoteAnswer("again"));
    EXPECT_EQ(TakeCalls(), Lines{});

    library.AnswerAll(1041);
    EXPECT_EQ(TakeHeard(), Lines{"enter 1041 none"});
}

TEST_F(SessionTest, UserCanEnterAgainWhileLeavingButNotAfterLeavingHasFailed) {
    ChooseRole();
    EnterSpace(1, 2);

    // The request to leave is still running.
    session->LeaveWorld(nullptr);
    session->EnterScene(1, 2, 0, nullptr);
    EXPECT_EQ(TakeCalls(),
              (Lines{"world_leave_world", R"(world_enter_world_space 1 2 0 '{"client_key":""}')"}));

    // Both requests fail. So the user is still in the space, and there's nothing to send.
    library.AnswerAll(3);
    session->EnterScene(1, 2, 0, nullptr);
    EXPECT_EQ(TakeCalls(), Lines{});
}

// --- Requests in a space

TEST_F(SessionTest, OnlyMovesOfTheLocalPlayerAreSent) {
    GlobalData::Instance().Me = std::make_shared<NetworkPlayer>(5);

    for (const uint64_t id : {6, 5}) {
        session->SendPlayerWalk({.PlayerId = id, .Direction = {0, 90, 0}, .EndPos = {1, 2, 3}});
        session->SendPlayerWalk({.PlayerId = id, .EndPos = {1, 2, 3}, .IsRelativeMove = true});
        session->SendPoseChange(id, 2, 1, 2, 3, 4, 5, 6);
    }

    // One line for each kind of move: those of player 6 are missing.
    EXPECT_EQ(TakeCalls(),
              (Lines{"world_player_walk 1 2 3 0 90 0 0", "world_player_relative_walk 1 2 3 0 0 0 0",
                     "world_player_pose 2 1 2 3 4 5 6"}));
}

TEST_F(SessionTest, OnlyGmCommandIsAnsweredWithTheIdOfItsObject) {
    const auto reply = Read<Proto::SCInteractionRes>("InstanceID{nID:42} strResponse:\"done\"");
    for (const char* cmd : {"#delNpc", "#server_gm make"}) {
        session->SendInteractionRequest(9, cmd, static_cast<int32_t>(EnumGameObjectType::Npc),
                                        NoteAnswer(cmd));
        library.Answer("world_interaction_request", 0, reply);
    }

    EXPECT_EQ(TakeHeard(), (Lines{"#delNpc 0 done", "#server_gm make 0 42:done"}));
}

TEST_F(SessionTest, ChatBanIsStoredAsSecondsUntilItsEnd) {
    // In milliseconds. The client leaves out the fraction of a second.
    library.timestamp = 1'700'000'000'999;
    const struct {
        uint32_t end;
        uint64_t secondsLeft;
    } cases[] = {{1'700'000'030u, 30}, {1'699'999'999u, 0}};
    for (const auto& [end, secondsLeft] : cases) {
        Proto::SCChatForbidRes ban;
        ban.set_forbidcnt(2);
        ban.set_unforbidtime(end);

        session->ChatForbid("words", nullptr);
        library.Answer("world_chat_forbid", 0, ban);

        EXPECT_EQ(session->unForbidTime, secondsLeft);
    }
}

TEST_F(SessionTest, CommandForNewNpcHasKindPositionAndDirection) {
    EXPECT_EQ(NetworkManager::CreateNPCCmd(7, 1, 2, 3, 0, 90, 0), "#createNpc 7 1 2 3 0 90 0");
}

TEST_F(SessionTest, EventIsRaisedEvenIfTheCallbackOfTheRequestThrows) {
    const NetworkManager::Answer throwing = [](auto, const auto&) { throw std::runtime_error("no"); };
    session->GetWorldList(throwing);
    session->GetSpaceList(1, throwing);
    session->SendUserActiveReq(throwing);
    session->Logout(throwing);

    library.AnswerAll(0);

    EXPECT_EQ(TakeHeard(), (Lines{R"(WorldList {"list":[]})", R"(SpaceList {"worldId":1,"list":[]})",
                                  "Active", "Logout"}));
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
