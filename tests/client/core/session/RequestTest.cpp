#include "tests/client/core/session/SessionTest.h"

namespace Telvo::Zuzi::QEL::MetaCore {

namespace Proto = QELBase::Proto;

TEST_F(SessionTest, RolesAreAnsweredAsTheModuleReadsThem) {
    const struct {
        int32_t status;
        const char* words;
        const char* answer;
    } names[] = {{0, "", "name 0 none"}, {1038, "", "name 1038 []"}, {1038, "a b", "name 1038 [a,b]"}};
    for (const auto& [status, words, answer] : names) {
        Proto::SCUerNameCheckRes reply;
        for (const std::string& word : engine::Split(words, " ")) {
            if (!word.empty()) reply.add_sensitive_words(word);
        }
        session->CheckUserName("Wu", NoteAnswer("name"));
        library.Answer("world_check_role_name", status, reply);
        EXPECT_EQ(TakeHeard(), Lines{answer});
    }

    session->GetRoleList(NoteAnswer("roles"));
    library.Answer("world_get_role_list", 0,
                   Read<Proto::SCRoleListRes>("arrPlayerList{" + Player(5, "Me") + "}"));
    session->GetRoleList(NoteAnswer("roles"));
    library.Answer("world_get_role_list", 3);
    EXPECT_EQ(TakeHeard(),
              (Lines{R"(roles 0 {"List":[{"Id":5,"Name":"Me","Gender":0,"Staticid":1,"Expire":false}]})",
                     "roles 3 none"}));
    EXPECT_THROW(session->LoginDirect("::1", 65536 + 80, "a", "b", true), std::exception);
}

TEST_F(SessionTest, TheWayIntoASpaceDependsOnWhereTheUserIs) {
    session->EnterScene(1, 2, 7, NoteAnswer("enter"));
    EXPECT_EQ(TakeCalls(), Lines{});
    EXPECT_EQ(TakeHeard(), Lines{"enter 30002 Need select a role before enter world."});

    ChooseRole();
    session->EnterScene(1, 2, 7, NoteAnswer("enter"));
    EXPECT_EQ(TakeCalls(), Lines{R"(world_enter_world_space 1 2 7 '{"client_key":""}')"});
    library.Answer("world_enter_world_space", 0,
                   Read<Proto::SCEnterWorldRes>("face_url_prefix:\"http://faces\""));
    EXPECT_EQ(session->facePrefix, "http://faces");
    Enter(1, 2);
    TakeHeard();

    session->EnterScene(1, 3, 7, NoteAnswer("enter"));
    EXPECT_EQ(TakeCalls(), Lines{"world_transfer_scene 3"});
    session->EnterScene(1, 2, 0, NoteAnswer("again"));
    EXPECT_EQ(TakeCalls(), Lines{});
    library.AnswerAll(1041);
    EXPECT_EQ(TakeHeard(), Lines{"enter 1041 none"});

    // The user may enter again while the request to leave is still running. If leaving fails, the user is
    // still in the space, and EnterScene() sends nothing.
    session->LeaveWorld(nullptr);
    session->EnterScene(1, 2, 0, nullptr);
    EXPECT_EQ(TakeCalls(),
              (Lines{"world_leave_world", R"(world_enter_world_space 1 2 0 '{"client_key":""}')"}));
    library.AnswerAll(3);
    session->EnterScene(1, 2, 0, nullptr);
    EXPECT_EQ(TakeCalls(), Lines{});
}

TEST_F(SessionTest, OnlyTheOwnPlayerMoves) {
    GlobalData::Instance().Me = std::make_shared<NetworkPlayer>(5);
    for (const uint64_t id : {6, 5}) {
        session->SendPlayerWalk({.PlayerId = id, .Direction = {0, 90, 0}, .EndPos = {1, 2, 3}});
        session->SendPlayerWalk({.PlayerId = id, .EndPos = {1, 2, 3}, .IsRelativeMove = true});
        session->SendPoseChange(id, 2, 1, 2, 3, 4, 5, 6);
    }
    EXPECT_EQ(TakeCalls(),
              (Lines{"world_player_walk 1 2 3 0 90 0 0", "world_player_relative_walk 1 2 3 0 0 0 0",
                     "world_player_pose 2 1 2 3 4 5 6"}));
}

TEST_F(SessionTest, OtherAnswers) {
    const auto reply = Read<Proto::SCInteractionRes>("InstanceID{nID:42} strResponse:\"done\"");
    for (const char* cmd : {"#delNpc", "#server_gm make"}) {
        session->SendInteractionRequest(9, cmd, 528, NoteAnswer(cmd));
        library.Answer("world_interaction_request", 0, reply);
    }
    EXPECT_EQ(TakeHeard(), (Lines{"#delNpc 0 done", "#server_gm make 0 42:done"}));

    // The server's time is 1700000000.999 seconds.
    for (const uint32_t end : {1'700'000'030u, 1'699'999'999u}) {
        session->ChatForbid("words", nullptr);
        Proto::SCChatForbidRes ban;
        ban.set_forbidcnt(2);
        ban.set_unforbidtime(end);
        library.Answer("world_chat_forbid", 0, ban);
        EXPECT_EQ(session->unForbidTime, end > 1'700'000'000u ? 30 : 0);
    }
    EXPECT_EQ(NetworkManager::CreateNPCCmd(7, 1, 2, 3, 0, 90, 0), "#createNpc 7 1 2 3 0 90 0");

    TakeHeard();
    const NetworkManager::Answer clumsy = [](auto, const auto&) { throw std::runtime_error("clumsy"); };
    session->GetWorldList(clumsy);
    session->GetSpaceList(1, clumsy);
    session->SendUserActiveReq(clumsy);
    session->Logout(clumsy);
    library.AnswerAll(0);
    EXPECT_EQ(TakeHeard(), (Lines{R"(WorldList {"list":[]})", R"(SpaceList {"worldId":1,"list":[]})",
                                  "Active", "Logout"}));
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
