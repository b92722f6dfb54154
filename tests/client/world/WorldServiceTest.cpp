#include "client/world/WorldService.h"

#include "client/protocol/world_protocal_define.pb.h"
#include "client/world/Conversion.h"
#include "client/world/records/WorldRecords.h"
#include "client/world/replica/WorldContext.h"
#include "tests/client/world/WorldTest.h"

using namespace Telvo::Zuzi::QEL::World;
using namespace Telvo::Zuzi::QEL::World::Protocol;
namespace Proto = QELBase::Proto;

namespace {

/// Fixture with a WorldService that has been initialised. Nobody has signed in yet.
class WorldServiceTest : public WorldTest {
protected:
    WorldServiceTest() {
        service->Init();
        library.TakeCalls();
    }
    void TearDown() override {
        service->Uninit();
        WorldTest::TearDown();
    }

    std::shared_ptr<WorldService> service = std::make_shared<WorldService>();
};

TEST_F(WorldServiceTest, RequestsPassArgumentsToLibraryInOrder) {
    const auto none = std::nullopt;
    // In a call, "[7 2" is an array of two numbers, the first of which is 7.
    const struct {
        std::function<void(WorldService&)> request;
        const char* call;
    } cases[] = {
        {[&](auto& s) { s.Login("cookie", true, none); }, "world_login 'cookie' 1 null"},
        {[&](auto& s) { s.Login("id", "token", false, "{}"); }, "world_login_by_vrtoken 'id' 'token' 0 '{}'"},
        {[&](auto& s) { s.LoginDirect("::1", 65535, "id", "token", true); },
         "world_login_direct '::1' 65535 'id' 'token' 1"},
        {[&](auto& s) { s.EnterWorld(1, 2, 3, "{}", nullptr); }, "world_enter_world_space 1 2 3 '{}'"},
        {[&](auto& s) { s.CreateRole("Wu", 9, 1, 4, {}, "hat", none, nullptr); },
         "world_create_role 'Wu' 9 1 4 [0 0 'hat' null"},
        {[&](auto& s) {
             s.ChangeRole("Wu", true, 9, false, 1, true, 4, {7, 8}, "hat", "ex", nullptr);
         },
         "world_change_role 'Wu' 1 9 0 1 1 4 [7 2 'hat' 'ex'"},
        {[&](auto& s) { s.PlayerWalk(1, 2, 3, 4, 5, 6, 7, nullptr); }, "world_player_walk 1 2 3 4 5 6 7"},
        {[&](auto& s) { s.PlayerRelativeWalk(1, 2, 3, 4, 5, 6, 7, nullptr); },
         "world_player_relative_walk 1 2 3 4 5 6 7"},
        {[&](auto& s) { s.PlayerPose(7, 1, 2, 3, 4, 5, 6, nullptr); }, "world_player_pose 7 1 2 3 4 5 6"},
        {[&](auto& s) { s.PackItemsDelNew({}, nullptr); }, "world_pack_items_del_new [0 0"},
        {[&](auto& s) { s.IntimacyDo(5, "hug", nullptr); }, "world_intimacy_do 5 'hug'"},
        {[&](auto& s) {
             s.NpcRequest({5, 6}, "sit", nullptr);
         },
         "world_npc_request [5 2 'sit'"},
        {[&](auto& s) { s.InteractionRequest(5, "#delNpc", GameObjectType::Npc, nullptr); },
         "world_interaction_request 5 '#delNpc' 528"},
        {[&](auto& s) { s.CreateNpcObject(9, 1, 2, 3, 4, 5, 6, nullptr); },
         "world_create_npc_object 9 1 2 3 4 5 6"},
    };
    for (const auto& [request, call] : cases) {
        request(*service);
        EXPECT_EQ(library.TakeCalls(), Lines{call});
    }
    library.AnswerAll(3);
}

std::string RolesIn(const RoleList& roles) {
    if (!roles.List) return "no list";
    std::string text;
    for (const auto& role : *roles.List) {
        text += engine::Format("{0} {1} {2}{3},", role->Id, role->Name, role->Staticid,
                               role->Expire ? " expired" : "");
    }
    return text;
}

/// Returns the server's list of the user's roles, the characters of an account. They have the ids 1, 2 and so
/// on, one for each of these models. The first entry is empty: it has no id.
Proto::SCRoleListRes RoleReply(const std::vector<uint64_t>& models, const char* modelConfig) {
    Proto::SCRoleListRes reply;
    reply.add_arrplayerlist();
    for (const uint64_t model : models) {
        auto* role = reply.add_arrplayerlist()->mutable_msgchar();
        role->set_staticid(model);
        auto* header = role->mutable_msgmapobj()->mutable_msgobject();
        header->mutable_instanceid()->set_nid(reply.arrplayerlist_size() - 1);
        header->set_strname("Wu");
    }
    reply.set_modelconfig(modelConfig);
    return reply;
}

TEST_F(WorldServiceTest, RoleExpiresWithTimeLimitOfItsModel) {
    // The role is called Wu, and its model has the id 16777217. The time limits are compared with this time.
    library.timestamp = 1700000000000;
    const struct {
        const char* modelConfig;
        const char* heard;
    } cases[] = {
        // no limits
        {"", "roles 0 1 Wu 16777217,"},
        // a time that was over long ago
        {R"([{"id":16777217,"tm_limit_start":0,"tm_limit_end":0}])", "roles 0 1 Wu 16777217 expired,"},
        // As floats, the ids 16777216 and 16777217 would be equal, and so would two times within two minutes.
        {R"([{"id":16777216},{"id":16777217,"tm_limit_end":1700000000001}])", "roles 0 1 Wu 16777217,"},
        // a time that ends now
        {R"([{"id":16777217,"tm_limit_end":1700000000000}])", "roles 0 1 Wu 16777217 expired,"},
        // The first entry for the model decides. Numbers may also be texts or too large for an integer.
        {R"([{"id":"16777217","tm_limit_end":1.8e12},{"id":16777217}])", "roles 0 1 Wu 16777217,"},
        {R"([{"id":16777217,"tm_limit_end":1e20}])", "roles 0 1 Wu 16777217,"},
        // no entry for the model, and text that isn't JSON
        {R"([{"tm_limit_end":0},7,null])", "roles 0 1 Wu 16777217,"},
        {"[{", "roles 0 1 Wu 16777217,"},
    };
    for (const auto& [modelConfig, expected] : cases) {
        service->GetRoleList(Note("roles", RolesIn));
        library.Answer("world_get_role_list", 0, RoleReply({16777217}, modelConfig));
        EXPECT_EQ(TakeHeard(), Lines{expected}) << modelConfig;
    }
    EXPECT_EQ(service->SvrTimestamp, library.timestamp);
    EXPECT_EQ(service->GetCurrentRoleId(), 1u);
}

TEST_F(WorldServiceTest, SpaceListIsMissingAfterFailureOrWithoutAnswer) {
    const auto spaces = [](const SpaceList& list) {
        return engine::Format("{0} {1}", list.WorldId,
                              list.List ? engine::ToText(list.List->size()) : "no list");
    };
    Proto::SCSpaceListRes reply;
    reply.add_arrspaces()->mutable_msgobject()->mutable_instanceid()->set_nid(5);

    // Requests the spaces of world 9, and answers with this. Returns the handler's line: status, world, and
    // number of spaces.
    const auto requestSpaces = [&](int32_t status, const FakeLibrary::Bytes& bytes) {
        service->GetSpaceList(9, Note<SpaceList>("spaces", spaces));
        library.Answer("world_get_space_list", status, bytes);
        return TakeHeard().at(0);
    };

    EXPECT_EQ(requestSpaces(0, reply), "spaces 0 9 1");
    EXPECT_EQ(requestSpaces(0, ""), "spaces 0 9 0");
    EXPECT_EQ(requestSpaces(0, {}), "spaces 0 0 no list");
    EXPECT_EQ(requestSpaces(3, reply), "spaces 3 0 no list");
}

TEST_F(WorldServiceTest, RefusedRoleNameReturnsForbiddenWords) {
    Proto::SCCreateRoleRes refusal;
    refusal.set_roleid(5);
    refusal.add_sensitive_words("rude");

    service->CreateRole("rude", 9, 1, 0, {}, {}, {}, [&](int32_t status, const auto& created) {
        heard.push_back(
            engine::Format("{0} {1} {2}", status, created->RoleId, created->SensitiveWords->at(0)));
    });

    // 1038 is the status of the refusal. The role id isn't passed on.
    library.Answer("world_create_role", 1038, refusal);
    EXPECT_EQ(TakeHeard(), Lines{"1038 0 rude"});
}

TEST_F(WorldServiceTest, WorldEventsReachListenersWithTheirRecords) {
    const auto listener = service->WorldEvent().Subscribe(
        [&](auto type, auto errorCode, int32_t detail, const engine::Payload& data) {
            std::string what = data.Empty() ? "nothing" : data.KindName();
            if (const auto* text = data.Get<std::string>()) what = "'" + *text + "'";
            if (const auto session = data.GetShared<ChangeSessionIdUpd>())
                what = engine::ToText(session->SessionId);
            if (const auto area = data.GetShared<AreaUpd>())
                what = engine::Format("{0} {1} {2}", !!area->EnterArea, !!area->UpdArea, area->LeaveArea->Id);
            heard.push_back(engine::Format("{0} {1} {2} {3}", type, errorCode, detail, what));
        });

    Proto::SCMsgChangeSessionIDUpd session;
    session.set_nsessionid(42);
    Proto::SCMsgAreaUpd area;
    area.mutable_msgenterarea()->set_nareaid(1);
    area.set_msgleavearea(2);

    // Listeners get the event's number, error code 77, detail 5 and the record. The events with an empty last
    // column don't reach them.
    const struct {
        int32_t type;
        FakeLibrary::Bytes bytes;
        Lines heard;
    } cases[] = {
        {0, {}, {"0 77 5 nothing"}},           // LOGIN_SUCCESS
        {7, "banned", {"7 77 5 'banned'"}},    // LOGIN_FAILED
        {15, area, {"15 77 5 True False 2"}},  // AREA_UPD
        {18, {}, {"18 77 5 nothing"}},         // CLEAR_NEAR_BY_UPD
        {21, {}, {}},                          // INTIMACY_PREPARE_UPD
        {22, {}, {}},                          // INTIMACY_DO_UPD
        {26, {}, {}},                          // CLI_PLAYER_WALK_UPD
        {28, {}, {}},                          // CLI_COMPOSE_POS_UPD
        {29, {}, {}},                          // WORLD_TRANS_NOTIFY_UPD
        {30, session, {"30 77 5 42"}},         // SESSION_ID_UPD
        {31, "unread", {"31 77 5 nothing"}},   // an unknown event
    };
    for (const auto& [type, bytes, expected] : cases) {
        ++library.timestamp;
        library.WorldEvent(type, bytes, 77, 5);
        EXPECT_EQ(TakeHeard(), expected) << type;
        EXPECT_EQ(service->SvrTimestamp, library.timestamp) << type;
    }
}

TEST_F(WorldServiceTest, AccountIsForgottenAfterLogoutDisconnectOrNewLogin) {
    // Gets a role list, which makes its role the current player.
    const auto signIn = [&] {
        service->GetRoleList(nullptr);
        library.Answer("world_get_role_list", 0, RoleReply({9}, ""));
        ASSERT_TRUE(service->GetCurrentPlayer());
    };
    const auto left = AccountLeft.Subscribe([&] { heard.push_back("left"); });
    const auto listener = service->WorldEvent().Subscribe([&](auto type, auto, int32_t, const auto&) {
        heard.push_back(engine::Format("{0} player {1}", type, service->GetCurrentPlayer() != nullptr));
    });

    // A logout that fails has no effect.
    signIn();
    service->Logout(Note("logout"));
    library.Answer("world_logout_world_server", 3);
    EXPECT_TRUE(service->GetCurrentPlayer());
    service->Logout(Note("logout"));
    library.Answer("world_logout_world_server", 0);
    EXPECT_FALSE(service->GetCurrentPlayer());
    EXPECT_EQ(TakeHeard(), (Lines{"logout 3", "left", "logout 0"}));

    // The server ends the connection.
    signIn();
    library.WorldEvent(12);  // WORLD_DISCONNECTED
    EXPECT_EQ(TakeHeard(), (Lines{"left", "12 player False"}));

    // DisconnectWorldServer() and Login() end the session without a message from the server.
    signIn();
    service->DisconnectWorldServer();
    EXPECT_FALSE(service->GetCurrentPlayer());
    signIn();
    service->Login("id", "token", false, "{}");
    EXPECT_FALSE(service->GetCurrentPlayer());
    EXPECT_EQ(TakeHeard(), (Lines{"left", "left"}));

    // The account has signed in elsewhere. Listeners are told while the player is still known.
    signIn();
    Proto::SCInteractionUpd replaced;
    replaced.set_strcmd("$replace_logout");
    library.WorldEvent(14, replaced);  // INTERACTION_UPD
    EXPECT_EQ(TakeHeard(), (Lines{"1004 player True", "left"}));
    EXPECT_FALSE(service->GetCurrentPlayer());
}

TEST_F(WorldServiceTest, ThrowingListenerStopsOnlyThatEvent) {
    service->Init();
    int calls = 0;
    const auto first = service->WorldEvent().Subscribe([&](auto, auto, int32_t, const auto&) {
        if (++calls == 1) throw std::runtime_error("clumsy");
    });
    const auto second = service->WorldEvent().Subscribe(
        [&](auto type, auto, int32_t, const auto&) { heard.push_back(engine::ToText(type)); });

    // The first listener throws during event 2, so the second one gets only event 3.
    library.WorldEvent(2);
    library.WorldEvent(3);
    EXPECT_EQ(TakeErrors(), Lines{"[QELBase][World.WorldEventCallback]Error:clumsy"});
    EXPECT_EQ(TakeHeard(), Lines{"3"});
}

}  // namespace
