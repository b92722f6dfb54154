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

/// Returns the server's list of the user's roles, the characters of an account. There's only Wu, whose id
/// is 1. `modelConfig` has the time limits of avatar models.
Proto::SCRoleListRes RoleReply(uint64_t model, const char* modelConfig = "") {
    Proto::SCRoleListRes reply;
    auto* role = reply.add_arrplayerlist()->mutable_msgchar();
    role->set_staticid(model);
    auto* header = role->mutable_msgmapobj()->mutable_msgobject();
    header->mutable_instanceid()->set_nid(1);
    header->set_strname("Wu");
    reply.set_modelconfig(modelConfig);
    return reply;
}

/// Fixture with a WorldService that has been initialised. Nobody has signed in yet.
class WorldServiceTest : public WorldTest {
protected:
    WorldServiceTest() {
        service->Init();
        library.TakeCalls();
    }
    void TearDown() override {
        library.AnswerAll(Failure);
        service->Uninit();
        WorldTest::TearDown();
    }
    /// Requests the user's roles, and lets the server answer with `reply`.
    std::shared_ptr<RoleList> GetRoles(const Proto::SCRoleListRes& reply) {
        std::shared_ptr<RoleList> roles;
        service->GetRoleList([&](int32_t status, const auto& list) {
            EXPECT_EQ(status, Success);
            roles = list;
        });
        library.Answer("world_get_role_list", Success, reply);
        return roles;
    }
    void SignIn() {
        GetRoles(RoleReply(/*model=*/9));
        ASSERT_TRUE(service->GetCurrentPlayer());
    }

    std::shared_ptr<WorldService> service = std::make_shared<WorldService>();
};

TEST_F(WorldServiceTest, RequestsPassArgumentsToLibraryInOrder) {
    const auto none = std::nullopt;
    const auto expectCall = [&](const char* call) { EXPECT_EQ(library.TakeCalls(), Lines{call}); };

    service->Login("cookie", true, none);
    expectCall("world_login 'cookie' 1 null");
    service->Login("id", "token", false, "{}");
    expectCall("world_login_by_vrtoken 'id' 'token' 0 '{}'");
    service->LoginDirect("::1", 65535, "id", "token", true);
    expectCall("world_login_direct '::1' 65535 'id' 'token' 1");
    service->EnterWorld(1, 2, 3, "{}", nullptr);
    expectCall("world_enter_world_space 1 2 3 '{}'");
    service->CreateRole("Wu", 9, 1, 4, {}, "hat", none, nullptr);
    expectCall("world_create_role 'Wu' 9 1 4 [] 'hat' null");
    service->ChangeRole("Wu", true, 9, false, 1, true, 4, {7, 8}, "hat", "ex", nullptr);
    expectCall("world_change_role 'Wu' 1 9 0 1 1 4 [7,8] 'hat' 'ex'");
    service->PlayerWalk(1, 2, 3, 4, 5, 6, 7, nullptr);
    expectCall("world_player_walk 1 2 3 4 5 6 7");
    service->PlayerRelativeWalk(1, 2, 3, 4, 5, 6, 7, nullptr);
    expectCall("world_player_relative_walk 1 2 3 4 5 6 7");
    service->PlayerPose(7, 1, 2, 3, 4, 5, 6, nullptr);
    expectCall("world_player_pose 7 1 2 3 4 5 6");
    service->PackItemsDelNew({}, nullptr);
    expectCall("world_pack_items_del_new []");
    service->IntimacyDo(5, "hug", nullptr);
    expectCall("world_intimacy_do 5 'hug'");
    service->NpcRequest({5, 6}, "sit", nullptr);
    expectCall("world_npc_request [5,6] 'sit'");
    service->InteractionRequest(5, "#delNpc", GameObjectType::Npc, nullptr);
    expectCall("world_interaction_request 5 '#delNpc' 528");
    service->CreateNpcObject(9, 1, 2, 3, 4, 5, 6, nullptr);
    expectCall("world_create_npc_object 9 1 2 3 4 5 6");
}

TEST_F(WorldServiceTest, RoleExpiresWithTimeLimitOfItsModel) {
    // The role's model is 16777217. Numbers must be exact: a float would round this one to 16777216.
    constexpr uint64_t Model = 16777217;
    library.timestamp = 1700000000000;
    const struct {
        const char *limit, *modelConfig;
        bool isExpired;
    } cases[] = {
        {"none", "", false},
        {"ended long ago", R"([{"id":16777217,"tm_limit_start":0,"tm_limit_end":0}])", true},
        {"ends now", R"([{"id":16777217,"tm_limit_end":1700000000000}])", true},
        {"ends in a millisecond", R"([{"id":16777217,"tm_limit_end":1700000000001}])", false},
        {"of another model", R"([{"id":16777216,"tm_limit_end":0}])", false},
        {"the first of two counts, and its id is a text",
         R"([{"id":"16777217","tm_limit_end":1.8e12},{"id":16777217}])", false},
        {"too large for an integer", R"([{"id":16777217,"tm_limit_end":1e20}])", false},
        {"entries without an id", R"([{"tm_limit_end":0},7,null])", false},
        {"no JSON", "[{", false},
    };
    for (const auto& [limit, modelConfig, isExpired] : cases) {
        const auto roles = GetRoles(RoleReply(Model, modelConfig));
        EXPECT_EQ(roles->List->front()->Expire, isExpired) << limit;
    }
    EXPECT_EQ(service->SvrTimestamp, 1700000000000u);
}

TEST_F(WorldServiceTest, RoleWithoutIdIsSkipped) {
    // The list has an entry without an id before Wu's.
    Proto::SCRoleListRes reply;
    reply.add_arrplayerlist();
    reply.MergeFrom(RoleReply(/*model=*/9));
    const auto roles = GetRoles(reply);
    ASSERT_EQ(roles->List->size(), 1u);
    EXPECT_EQ(roles->List->front()->Id, 1u);
    EXPECT_EQ(roles->List->front()->Name, "Wu");
    EXPECT_EQ(roles->List->front()->Staticid, 9u);
    EXPECT_EQ(service->GetCurrentRoleId(), 1u);
}

TEST_F(WorldServiceTest, SpaceListIsMissingAfterFailureOrWithoutData) {
    const auto spaces = [](const SpaceList& list) {
        if (list.List) return engine::Format("{0} in world {1}", list.List->size(), list.WorldId);
        EXPECT_EQ(list.WorldId, 0u);
        return std::string("no list");
    };
    Proto::SCSpaceListRes reply;
    reply.add_arrspaces()->mutable_msgobject()->mutable_instanceid()->set_nid(5);
    const auto requestSpaces = [&](int32_t status, const FakeLibrary::Bytes& bytes) {
        service->GetSpaceList(/*worldId=*/9, NoteResponse<SpaceList>("spaces", spaces));
        library.Answer("world_get_space_list", status, bytes);
        return TakeHeard().at(0);
    };

    EXPECT_EQ(requestSpaces(Success, reply), "spaces succeeded: 1 in world 9");
    const FakeLibrary::Bytes emptyMessage(""), noData{};
    EXPECT_EQ(requestSpaces(Success, emptyMessage), "spaces succeeded: 0 in world 9");
    EXPECT_EQ(requestSpaces(Success, noData), "spaces succeeded: no list");
    EXPECT_EQ(requestSpaces(Failure, reply), "spaces failed: no list");
}

TEST_F(WorldServiceTest, RefusedRoleNameReturnsForbiddenWords) {
    const auto describe = [](const CreateRoleResponse& response) {
        return engine::Format("role {0}, forbidden '{1}'", response.RoleId, response.SensitiveWords->at(0));
    };
    service->CreateRole("rude", /*staticId=*/9, /*gender=*/1, /*faceModeId=*/0, {}, {}, {},
                        NoteResponse<CreateRoleResponse>("new role", describe));

    // The role id of a refusal isn't passed on.
    Proto::SCCreateRoleRes refusal;
    refusal.set_roleid(5);
    refusal.add_sensitive_words("rude");
    library.Answer("world_create_role", Failure, refusal);
    EXPECT_EQ(TakeHeard(), Lines{"new role failed: role 0, forbidden 'rude'"});
}

TEST_F(WorldServiceTest, WorldEventsReachListenersOnceWithTheirRecords) {
    using enum WorldEventType;
    // The fixture has already called Init(). A second call must not repeat events.
    service->Init();
    const auto send = [&](WorldEventType type, const FakeLibrary::Bytes& bytes = {}) {
        ++library.timestamp;
        const auto data = SendAndReceive(service->WorldEvent(), type, bytes);
        EXPECT_EQ(service->SvrTimestamp, library.timestamp) << engine::ToText(type);
        return data;
    };

    Proto::SCMsgChangeSessionIDUpd session;
    session.set_nsessionid(42);
    EXPECT_EQ(send(SESSION_ID_UPD, session)->GetShared<ChangeSessionIdUpd>()->SessionId, 42u);

    Proto::SCMsgAreaUpd message;
    message.mutable_msgenterarea()->set_nareaid(1);
    message.set_msgleavearea(2);
    const auto areas = send(AREA_UPD, message)->GetShared<AreaUpd>();
    EXPECT_TRUE(areas->EnterArea);
    EXPECT_FALSE(areas->UpdArea);
    EXPECT_EQ(areas->LeaveArea->Id, 2u);

    // A failed login has a text. Other events, also unknown ones such as 31, have nothing.
    EXPECT_THAT(send(LOGIN_FAILED, "banned")->Get<std::string>(), testing::Pointee(std::string("banned")));
    for (const auto type : {LOGIN_SUCCESS, CLEAR_NEAR_BY_UPD, WorldEventType(31)})
        EXPECT_TRUE(send(type, "unread")->Empty()) << engine::ToText(type);

    // Listeners don't get these events.
    for (const auto type : {INTIMACY_PREPARE_UPD, INTIMACY_DO_UPD, CLI_PLAYER_WALK_UPD, CLI_COMPOSE_POS_UPD,
                            WORLD_TRANS_NOTIFY_UPD})
        EXPECT_FALSE(send(type)) << engine::ToText(type);
}

TEST_F(WorldServiceTest, AccountIsForgottenAfterLogoutDisconnectOrNewLogin) {
    const auto left = AccountLeft.Subscribe([&] { heard.push_back("account left"); });

    SignIn();
    service->Logout(NoteResponse("logout"));
    library.Answer("world_logout_world_server", Failure);
    EXPECT_TRUE(service->GetCurrentPlayer());
    service->Logout(NoteResponse("logout"));
    library.Answer("world_logout_world_server", Success);
    EXPECT_FALSE(service->GetCurrentPlayer());
    EXPECT_EQ(TakeHeard(), (Lines{"logout failed", "account left", "logout succeeded"}));

    // The server ends the connection. When listeners learn that, the player is already forgotten.
    SignIn();
    const auto listener = service->WorldEvent().Subscribe([&](auto&&...) {
        heard.push_back("disconnected");
        EXPECT_FALSE(service->GetCurrentPlayer());
    });
    library.SendWorldEvent(WorldEventType::WORLD_DISCONNECTED);
    EXPECT_EQ(TakeHeard(), (Lines{"account left", "disconnected"}));

    SignIn();
    service->DisconnectWorldServer();
    EXPECT_FALSE(service->GetCurrentPlayer());
    SignIn();
    service->Login("id", "token", false, "{}");
    EXPECT_FALSE(service->GetCurrentPlayer());
    EXPECT_EQ(TakeHeard(), (Lines{"account left", "account left"}));
}

TEST_F(WorldServiceTest, AccountIsForgottenAfterListenersLearnOfLoginElsewhere) {
    SignIn();
    const auto left = AccountLeft.Subscribe([&] { heard.push_back("account left"); });
    const auto listener = service->WorldEvent().Subscribe([&](WorldEventType type, auto&&...) {
        heard.push_back("login elsewhere");
        EXPECT_EQ(type, WorldEventType::REPLACE_LOGOUT);
        EXPECT_TRUE(service->GetCurrentPlayer());
    });

    Proto::SCInteractionUpd command;
    command.set_strcmd("$replace_logout");
    library.SendWorldEvent(WorldEventType::INTERACTION_UPD, command);

    EXPECT_EQ(TakeHeard(), (Lines{"login elsewhere", "account left"}));
    EXPECT_FALSE(service->GetCurrentPlayer());
}

TEST_F(WorldServiceTest, ThrowingListenerStopsOnlyThatEvent) {
    using enum WorldEventType;
    const auto first = service->WorldEvent().Subscribe([&](WorldEventType type, auto&&...) {
        if (type == LOGIN_QUEUE_CONNECTED) throw std::runtime_error("clumsy");
    });
    const auto second = service->WorldEvent().Subscribe([&](WorldEventType type, auto&&...) {
        EXPECT_EQ(type, LOGIN_QUEUE_STARTED);
        heard.push_back("started");
    });

    library.SendWorldEvent(LOGIN_QUEUE_CONNECTED);
    library.SendWorldEvent(LOGIN_QUEUE_STARTED);
    EXPECT_EQ(TakeErrors(), Lines{"[QELBase][World.WorldEventCallback]Error:clumsy"});
    EXPECT_EQ(TakeHeard(), Lines{"started"});
}

}  // namespace
