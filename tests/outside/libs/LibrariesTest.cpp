#include <gtest/gtest.h>

#include <functional>
#include <future>
#include <thread>

#include "client/protocol/Messages.h"
#include "client/protocol/world_protocal_define.pb.h"
#include "client/world/protocol/WorldEvent.h"
#include "outside/libs/frame/WebSocketClient.h"
#include "outside/libs/include/qelb_frame.h"
#include "outside/libs/include/qelb_test.h"
#include "outside/libs/include/qelb_world.h"
#include "outside/server/Limits.h"
#include "outside/server/LocalServer.h"
#include "outside/server/routes/Routes.h"
#include "tests/outside/libs/BreakConnections.h"
#include "tests/outside/server/Fetch.h"

namespace outside::test {

namespace proto = ::QELBase::Proto;

using WorldEventType = Telvo::Zuzi::QEL::World::Protocol::Defines::WorldEventType;

/// The types of world events in these tests. The client's enumeration explains them.
enum WorldEvent : int {
    LoginSuccess = int(WorldEventType::LOGIN_SUCCESS),
    QueueConnected = int(WorldEventType::LOGIN_QUEUE_CONNECTED),
    QueueStarted = int(WorldEventType::LOGIN_QUEUE_STARTED),
    QueueProgress = int(WorldEventType::LOGIN_QUEUE_PROGRESS),
    QueueSuccess = int(WorldEventType::LOGIN_QUEUE_SUCCESS),
    WorldConnected = int(WorldEventType::LOGIN_WORLD_CONNECTED),
    LoginFailed = int(WorldEventType::LOGIN_FAILED),
    SpaceEntered = int(WorldEventType::ENTER_WORLD_SUCCESS),
    Reconnecting = int(WorldEventType::WORLD_RECONNECTING),
    Reconnected = int(WorldEventType::WORLD_RECONNECT_SUCCESS),
    Disconnected = int(WorldEventType::WORLD_DISCONNECTED),
    NearbyChanged = int(WorldEventType::NEARBY_UPD),
    NearbyCleared = int(WorldEventType::CLEAR_NEAR_BY_UPD),
    SelfChanged = int(WorldEventType::SELF_CHANGE_UPD),
    SpaceChanged = int(WorldEventType::SPACE_CHANGE_UPD),
    PlayerWalked = int(WorldEventType::CLI_PLAYER_WALK_UPD),
};
/// The types of phone events.
enum PhoneEvent : int { CallArrived = 0, CallAnswered = 1, CallHungUp = 2 };
/// The statuses of responses. `ConnectionError` comes from the library itself, the others from the server.
enum Status : int { Success = 0, ConnectionError = 3, CommandRefused = 1041, VoiceBanned = 1087 };

/// Number of characters in the token for a call's room.
constexpr size_t TokenLength = 32;

/// Ids of two spaces.
constexpr uint64_t Plaza = 101, Theatre = 103;

/// Fixture with a running server, which has the accounts "ann" and "bob" and three residents, and with the
/// native libraries, which are initialised but not signed in. Collects their responses and events, and
/// releases the buffers. At the end, no buffer and no request may be left.
class LibrariesTest : public testing::Test {
protected:
    LibrariesTest() {
        StartServer();
        SetServerAddress(server->Url(""));
        world_init();
        world_set_event_callback(
            [](int32_t type, int32_t error, int32_t, void* data, int32_t length, void* host) {
                auto& test = *static_cast<LibrariesTest*>(host);
                test.events.push_back(type);
                test.lastError = error;
                if (data) test.lastEvent[type].assign(static_cast<char*>(data), static_cast<size_t>(length));
                frame_memory_free(data);
            },
            this);
        world_set_phone_event_callback(
            [](int32_t type, void* data, int32_t length, void* host) {
                auto& test = *static_cast<LibrariesTest*>(host);
                test.phoneEvents.push_back(type);
                test.lastPhoneEvent.assign(static_cast<char*>(data), static_cast<size_t>(length));
                frame_memory_free(data);
            },
            this);
    }
    ~LibrariesTest() override {
        world_uninit();
        frame_update();
        frame_uninit();
        EXPECT_EQ(qelb_live_buffers(), 0);
        EXPECT_EQ(qelb_open_requests(), 0);
    }

    void StartServer(uint16_t port = 0) {
        server.emplace(ServerOptions{.port = port, .rolesFile = rolesFile, .residents = 3});
        server->Options().accounts->Set("ann", "secret");
        server->Options().accounts->Set("bob", "secret");
        AddRoutes(*server);
        server->Start();
    }
    void RestartServer() {
        const uint16_t port = server->Options().port;
        server.reset();
        StartServer(port);
    }
    static void SetServerAddress(const std::string& address) {
        static int started;
        started = -1;
        frame_init(("{\"business_domain\":\"" + address + "\",\"ak\":null}").c_str(),
                   [](int32_t code) { started = code; });
        frame_update();
        EXPECT_EQ(started, 0);
    }

    void WaitUntil(const std::function<bool()>& done) {
        const auto limit = std::chrono::steady_clock::now() + std::chrono::seconds(10);
        while (!done() && std::chrono::steady_clock::now() < limit) {
            frame_update();
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        ASSERT_TRUE(done());
    }
    /// Waits until a world event of this type has arrived since the last events.clear().
    void WaitForEvent(int type) {
        WaitUntil([&] { return std::find(events.begin(), events.end(), type) != events.end(); });
    }
    /// Makes a request, waits for the response, and returns its message.
    template <typename T, typename Request>
    T AwaitResponse(Request&& request) {
        responseCount = 0;
        request([](int32_t code, void* data, int32_t length, void* host) {
            auto& test = *static_cast<LibrariesTest*>(host);
            ++test.responseCount;
            test.status = code;
            test.bytes.assign(data ? static_cast<char*>(data) : "", static_cast<size_t>(length));
            frame_memory_free(data);
        });
        EXPECT_EQ(responseCount, 0) << "the response must not come before the request has returned";
        WaitUntil([&] { return responseCount > 0; });
        return proto::Parse<T>(bytes).value();
    }
    /// Starts to log in as Ann. The result arrives as an event.
    static void StartLogin(const char* token = "secret") {
        world_login_by_vrtoken("ann", token, /*debug=*/0, /*extraInfo=*/nullptr);
    }
    /// Logs in as Ann and creates her role.
    void LogInAnn() {
        StartLogin();
        WaitForEvent(LoginSuccess);
        AwaitResponse<proto::SCCreateRoleRes>([&](result_cb cb) {
            world_create_role("Ann", 1, 1, 0, reinterpret_cast<const uint8_t*>(""), 0, "", nullptr, cb, this);
        });
    }
    /// Logs in as Bob over a connection of his own, and creates his role. Returns whether he's connected.
    bool LogInBob(WebSocketClient& bob) {
        const auto limit = std::chrono::steady_clock::now() + std::chrono::seconds(5);
        if (!bob.Connect(server->Url("/world"), limit)) return false;
        bob.Send(R"({"id":0,"call":"world_login","args":["direct","bob","secret",0,null,""]})");
        return bob.Send(R"({"id":1,"call":"world_create_role","args":["Bob",1,0,0,[],"",null]})");
    }
    void EnterSpace(uint64_t space) {
        AwaitResponse<proto::SCEnterWorldRes>(
            [&](result_cb cb) { world_enter_world_space(1, space, 0, nullptr, cb, this); });
    }
    /// Makes Ann's role active. From then on, events report what is near her.
    void ActivateRole() {
        world_active_role([](int32_t, void* data, int32_t, void*) { world_memory_free(data); }, nullptr);
    }
    proto::SCRoleListRes AskForRoles() {
        return AwaitResponse<proto::SCRoleListRes>([&](result_cb cb) { world_get_role_list(cb, this); });
    }
    uint64_t AnnsRoleId() { return AskForRoles().arrplayerlist(0).nuserid(); }
    /// Places an object at the origin. Returns its id, or 0 if the server has refused it.
    uint64_t PlaceObject() {
        constexpr uint32_t AnyStaticId = 7;
        const auto made = AwaitResponse<proto::SCInteractionRes>(
            [&](result_cb cb) { world_create_npc_object(AnyStaticId, 0, 0, 0, 0, 0, 0, cb, this); });
        return made.instanceid().nid();
    }
    /// Tries to place this many objects. Returns how many of them the server has accepted.
    size_t PlaceObjects(size_t count) {
        size_t accepted = 0;
        for (size_t i = 0; i < count; ++i) accepted += PlaceObject() != 0;
        return accepted;
    }
    /// Returns the objects and characters from the last event NearbyChanged. Some are packed as bytes.
    std::vector<proto::GameObject::MsgAnyMapObject> NearbyObjects() {
        const auto nearby = proto::Parse<proto::SCMsgNearbyUpd>(lastEvent[NearbyChanged]).value();
        std::vector<proto::GameObject::MsgAnyMapObject> all(nearby.arraddorupdobjs().begin(),
                                                            nearby.arraddorupdobjs().end());
        for (const std::string& packed : nearby.bytesaddorupdobjs())
            all.push_back(proto::Parse<proto::GameObject::MsgAnyMapObject>(packed).value());
        return all;
    }
    /// Phones this role. Returns the token for the call's room.
    std::string StartCall(uint64_t role) {
        return AwaitResponse<proto::SCMsgPhoneCallRes>(
                   [&](result_cb cb) { world_phone_call(role, cb, this); })
            .chattoken();
    }
    /// Waits for the next phone event, and expects that it has this type.
    void ExpectPhoneEvent(PhoneEvent type) {
        WaitUntil([&] { return !phoneEvents.empty(); });
        EXPECT_EQ(std::exchange(phoneEvents, {}), std::vector<int>{type});
    }
    /// Returns how the other side has answered Ann's last call.
    proto::EnumPhoneAnswer LastAnswer() const {
        return proto::Parse<proto::SCMsgPhoneAnswerUpd>(lastPhoneEvent)->enumanswer();
    }

    std::optional<LocalServer> server;
    /// Where the next server stores the roles. If empty, it forgets them at its end.
    std::filesystem::path rolesFile;
    /// The types of the world events that have arrived, and of the phone events since ExpectPhoneEvent().
    std::vector<int> events, phoneEvents;
    /// The message of the last phone event, and of the last world event of each type.
    std::string lastPhoneEvent;
    std::map<int, std::string> lastEvent;
    /// The error code of the last world event.
    int lastError = 0;
    /// The response to the last request: how often it has come, its status and its message.
    int responseCount = 0, status = -1;
    std::string bytes;
};

TEST_F(LibrariesTest, VisitorWaitsInTheQueueEntersTheSquareAndSeesWhoIsThere) {
    // Two others are ahead in the queue, so there are two reports of progress.
    LogInAnn();
    EXPECT_EQ(std::vector<int>(events.begin(), events.begin() + 6),
              (std::vector<int>{QueueConnected, QueueStarted, QueueProgress, QueueProgress, QueueSuccess,
                                WorldConnected}));

    // Now the library knows the server's time and Ann's role.
    uint64_t serverTime = 0;
    EXPECT_TRUE(world_get_svr_timestamp(&serverTime));
    EXPECT_GT(serverTime, 0u);
    const auto roles = AskForRoles();
    ASSERT_EQ(roles.arrplayerlist_size(), 1);
    EXPECT_EQ(roles.arrplayerlist(0).msgchar().msgmapobj().msgobject().strname(), "Ann");

    EnterSpace(Plaza);
    WaitForEvent(SpaceChanged);
    EXPECT_EQ(proto::Parse<proto::SCEnterWordSpaceUpd>(lastEvent[SpaceEntered])->resourcename(), "Plaza");

    // Three residents and two guides are on the square, and walk about.
    ActivateRole();
    WaitForEvent(NearbyChanged);
    EXPECT_EQ(NearbyObjects().size(), 3u + 2u);
    WaitForEvent(PlayerWalked);
}

TEST_F(LibrariesTest, ChangedRoleSurvivesARestartInAPrivateFile) {
    rolesFile = testing::TempDir() + "ostrel-roles-" + std::to_string(getpid());
    RestartServer();
    LogInAnn();

    // Ann changes her name, body, face and clothes.
    const uint8_t face[] = {0xff, 0, 7};
    AwaitResponse<proto::SCMsgChangeRoleRes>([&](result_cb cb) {
        constexpr int Yes = 1;
        world_change_role("安", /*hasStaticId=*/Yes, 9, /*hasGender=*/Yes, 1, /*hasFaceModeId=*/Yes, 4, face,
                          sizeof face, "hat", "tall", cb, this);
    });
    WaitForEvent(SelfChanged);
    const auto changed = proto::Parse<proto::SCMsgSelfChangeUpd>(lastEvent[SelfChanged]);
    EXPECT_EQ(changed->player().equipment(), "hat");

    RestartServer();
    events.clear();
    StartLogin();
    WaitForEvent(LoginSuccess);
    const auto roles = AskForRoles();
    ASSERT_EQ(roles.arrplayerlist_size(), 1);
    EXPECT_EQ(roles.arrplayerlist(0).DebugString(), changed->player().DebugString());
    const uint64_t id = roles.arrplayerlist(0).nuserid();
    const auto faces = AwaitResponse<proto::SCMsgPlayerFacesRes>(
        [&](result_cb cb) { world_get_player_faces(id, cb, this); });
    EXPECT_EQ(faces.faces(), std::string("\xff\0\7", 3));

    // Other users of this computer can't read the file.
    EXPECT_EQ(std::filesystem::status(rolesFile).permissions(),
              std::filesystem::perms::owner_read | std::filesystem::perms::owner_write);
    std::filesystem::remove(rolesFile);
}

TEST_F(LibrariesTest, NewPortraitIsReportedToItsOwner) {
    LogInAnn();
    Fetch(server->Url("/ostrel/api/v2/vr/client/avatar/set"),
          {.headers = {"Cookie: vr-account-id=ann;X-telvovr-auth-token=secret"},
           .body = R"({"avatar":")" + server->Url("/me.png") + "\"}"});
    WaitForEvent(SelfChanged);
    EXPECT_EQ(proto::Parse<proto::SCMsgSelfChangeUpd>(lastEvent[SelfChanged])->player().strheadicon(),
              server->Url("/me.png"));
}

TEST_F(LibrariesTest, OneCommandDeletesSeveralObjects) {
    LogInAnn();
    const uint64_t ids[] = {PlaceObject(), PlaceObject()};

    // The response names the last of the objects.
    const auto removed = AwaitResponse<proto::SCInteractionRes>(
        [&](result_cb cb) { world_npc_request(ids, std::size(ids), "#delNpc", cb, this); });
    EXPECT_EQ(removed.instanceid().nid(), ids[1]);

    // Neither object can be deleted again.
    for (const uint64_t id : ids) {
        AwaitResponse<proto::SCInteractionRes>([&](result_cb cb) { world_delete_npc_object(id, cb, this); });
        EXPECT_EQ(status, CommandRefused);
    }
}

TEST_F(LibrariesTest, PlacedObjectsStayUntilTheirOwnerLogsOut) {
    constexpr size_t MostObjects = limits::PlacedObjects;
    LogInAnn();
    WebSocketClient bob;
    ASSERT_TRUE(LogInBob(bob));
    const uint64_t first = PlaceObject();
    EXPECT_EQ(PlaceObjects(MostObjects), MostObjects - 1);

    // Bob can't delete Ann's first object, so she has no room for another one.
    bob.Send(R"({"id":2,"call":"world_delete_npc_object","args":[)" + std::to_string(first) + "]}");
    EXPECT_EQ(PlaceObjects(MostObjects), 0u);

    // Ann logs out and in again. Her objects are gone.
    world_logout_world_server([](int32_t, void*, int32_t, void*) {}, nullptr);
    events.clear();
    StartLogin();
    WaitForEvent(LoginSuccess);
    AskForRoles();
    EXPECT_EQ(PlaceObjects(MostObjects), MostObjects);
}

TEST_F(LibrariesTest, GuideObeysOnlyTheVisitorWhomItLeads) {
    constexpr uint32_t GuideStaticId = 2;
    LogInAnn();
    EnterSpace(Plaza);
    ActivateRole();
    const uint64_t ann = AnnsRoleId();

    proto::GameObject::MsgNpc guide;
    const auto updateGuide = [&] {
        for (const auto& object : NearbyObjects()) {
            if (object.msgnpc().msgchar().staticid() == GuideStaticId) guide = object.msgnpc();
        }
    };
    const auto leadsAnn = [&] {
        updateGuide();
        return guide.ownerid().nid() == ann;
    };
    WaitUntil(leadsAnn);

    const uint64_t id = guide.msgchar().msgmapobj().msgobject().instanceid().nid();
    const auto sendCommandAndGetX = [&](const char* command) {
        AwaitResponse<proto::SCInteractionRes>(
            [&](result_cb cb) { world_interaction_request(id, command, proto::GameObject::Npc, cb, this); });
        updateGuide();
        return guide.msgchar().msgmapobj().msgposdir().msgposition().x();
    };
    EXPECT_EQ(sendCommandAndGetX("#moveNpc 5 0 0 0 0 0"), 5);

    {
        // Bob comes to the square and takes over the guide. It ignores Ann's commands, and stays at x = 5.
        WebSocketClient bob;
        ASSERT_TRUE(LogInBob(bob));
        bob.Send(R"({"id":2,"call":"world_enter_world_space","args":[1,101,0,null]})");
        bob.Send(R"({"id":3,"call":"world_active_role","args":[]})");
        bob.Send(R"({"id":4,"call":"world_interaction_request","args":[)" + std::to_string(id) +
                 R"(,"#setOwner"]})");
        WaitUntil([&] { return !leadsAnn(); });
        EXPECT_EQ(sendCommandAndGetX("#moveNpc 7 0 0 0 0 0"), 5);
        EXPECT_EQ(sendCommandAndGetX("#delNpc"), 5);
    }

    // Bob's connection has ended, so the guide leads Ann again.
    WaitUntil(leadsAnn);
}

TEST_F(LibrariesTest, ObjectOfTheSpaceCannotBeTakenOrDeleted) {
    LogInAnn();
    EnterSpace(Theatre);
    ActivateRole();
    WaitForEvent(NearbyChanged);
    const proto::GameObject::MsgAnyMapObject object = NearbyObjects().at(0);
    const uint64_t id = object.msgnpc().msgchar().msgmapobj().msgobject().instanceid().nid();
    ASSERT_NE(id, 0u);

    for (const char* command : {"#setOwner", "#delNpc"}) {
        const auto refused = AwaitResponse<proto::SCInteractionRes>(
            [&](result_cb cb) { world_npc_request(&id, /*count=*/1, command, cb, this); });
        EXPECT_EQ(refused.instanceid().nid(), 0u) << command;
    }
    AwaitResponse<proto::SCInteractionRes>([&](result_cb cb) { world_delete_npc_object(id, cb, this); });
    EXPECT_EQ(status, CommandRefused);
}

TEST_F(LibrariesTest, FirstResidentAcceptsCallsAndTheNextRefusesThem) {
    constexpr uint64_t FirstResident = 100'001;
    LogInAnn();
    for (const auto& [resident, answer] : {std::pair(FirstResident, proto::EnumPhoneAnswer_Accept),
                                           {FirstResident + 1, proto::EnumPhoneAnswer_Refuse}}) {
        EXPECT_EQ(StartCall(resident).size(), TokenLength);
        EXPECT_TRUE(phoneEvents.empty()) << "the answer must come after some ringing";
        ExpectPhoneEvent(CallAnswered);
        EXPECT_EQ(LastAnswer(), answer);
    }
}

TEST_F(LibrariesTest, CallBetweenUsersIsAcceptedTimesOutOrIsHungUp) {
    LogInAnn();
    const std::string ann = std::to_string(AnnsRoleId());
    std::optional<WebSocketClient> bob(std::in_place);
    ASSERT_TRUE(LogInBob(*bob));
    const auto callAnn = [&] {
        bob->Send(R"({"id":2,"call":"world_phone_call","args":[)" + ann + "]}");
        ExpectPhoneEvent(CallArrived);
    };

    // While Bob calls Ann, she calls him. That accepts his call.
    callAnn();
    const uint64_t bobsRole = proto::Parse<proto::SCMsgPhoneCallUpd>(lastPhoneEvent)->msgsrcobjid().nid();
    EXPECT_EQ(StartCall(bobsRole).size(), TokenLength);
    ExpectPhoneEvent(CallAnswered);
    EXPECT_EQ(LastAnswer(), proto::EnumPhoneAnswer_Accept);

    // Ann calls again. Bob doesn't answer in time, which his client reports with the reason 3.
    StartCall(bobsRole);
    bob->Send(R"({"id":3,"call":"world_phone_answer","args":[)" + ann + ",0,3]}");
    ExpectPhoneEvent(CallAnswered);
    EXPECT_EQ(LastAnswer(), proto::EnumPhoneAnswer_TimeoutRefuse);

    // Bob calls, and his connection breaks.
    callAnn();
    bob.reset();
    ExpectPhoneEvent(CallHungUp);
}

TEST_F(LibrariesTest, TokenForTheVoiceRoomNeedsASpaceAndNoBan) {
    const auto askForToken = [&] {
        return AwaitResponse<proto::SCMsgChatTokenRes>([&](result_cb cb) { world_get_rtc_token(cb, this); });
    };
    LogInAnn();
    askForToken();
    EXPECT_NE(status, Success);

    EnterSpace(Plaza);
    const auto token = askForToken();
    EXPECT_EQ(status, Success);
    EXPECT_TRUE(token.msgbackgroundinfo().spacelevel());
    EXPECT_TRUE(token.msgbackgroundinfo().celllevel());

    // Ann is muted for less than 100 seconds. That's no ban, so she gets another token.
    const auto muted =
        AwaitResponse<proto::SCChatForbidRes>([&](result_cb cb) { world_chat_forbid("words", cb, this); });
    EXPECT_GT(muted.unforbidtime(), std::time(nullptr));
    EXPECT_LT(muted.unforbidtime(), std::time(nullptr) + 100);
    EXPECT_NE(askForToken().chattoken(), token.chattoken());
    EXPECT_EQ(status, Success);

    // The server's operator bans Ann for 60 seconds, and then lifts the ban.
    const auto sendOrder = [&](const std::string& order) {
        const std::string key = "X-Control-Key: " + server->Options().controlKey;
        return Fetch(server->Url("/control/voices"), {.headers = {key}, .body = order}).status;
    };
    EXPECT_EQ(sendOrder(R"({"role":"Ann","ban":60})"), 200);
    askForToken();
    EXPECT_EQ(status, VoiceBanned);
    EXPECT_EQ(sendOrder(R"({"role":"Ann","ban":0})"), 200);
    askForToken();
    EXPECT_EQ(status, Success);

    // Ann hasn't entered the voice room, so the operator can't report words that she said there.
    EXPECT_EQ(sendOrder(R"({"role":"Ann","words":["x"]})"), 400);
}

TEST_F(LibrariesTest, LoginWithAWrongTokenOrCookieFails) {
    StartLogin(/*token=*/"guess");
    WaitForEvent(LoginFailed);
    // This cookie isn't even valid UTF-8.
    world_login("\xFF\xFE", /*debug=*/0, /*extraInfo=*/nullptr);
    WaitUntil([&] { return events.size() == 2; });
    EXPECT_EQ(events, (std::vector<int>{LoginFailed, LoginFailed}));
}

TEST_F(LibrariesTest, TooLongRequestFailsWithoutEndingTheConnection) {
    StartLogin();
    WaitForEvent(LoginSuccess);
    events.clear();

    const std::string tooLong(limits::Message, 'x');
    AwaitResponse<proto::SCInteractionRes>(
        [&](result_cb cb) { world_interaction_request(/*id=*/1, tooLong.c_str(), /*type=*/0, cb, this); });
    EXPECT_EQ(status, ConnectionError);

    // The next request works on the same connection.
    AskForRoles();
    EXPECT_EQ(status, Success);
    EXPECT_EQ(events, std::vector<int>()) << "the connection must stay open";
}

TEST_F(LibrariesTest, UserWithoutARoleStaysLoggedInWhenTheConnectionBreaks) {
    StartLogin();
    WaitForEvent(LoginSuccess);
    events.clear();

    BreakConnections(server->Options().port);
    WaitForEvent(Reconnected);
    EXPECT_EQ(events, (std::vector<int>{Reconnecting, Reconnected}));

    // The server answers only users who are logged in.
    EXPECT_EQ(AskForRoles().arrplayerlist_size(), 0);
    EXPECT_EQ(status, Success);
}

TEST_F(LibrariesTest, SpaceIsEnteredAgainIfTheConnectionBreaksWhileItLoads) {
    // The space loads until the client calls ActivateRole(), which it doesn't do here.
    LogInAnn();
    EnterSpace(Theatre);
    WaitForEvent(SpaceChanged);
    events.clear();

    BreakConnections(server->Options().port);
    WaitForEvent(SpaceChanged);
    EXPECT_EQ(events,
              (std::vector<int>{Reconnecting, Reconnected, NearbyCleared, SpaceEntered, SpaceChanged}));
}

TEST_F(LibrariesTest, RestartOfTheServerEndsTheVisitAndFailsEachRequestOnce) {
    LogInAnn();
    events.clear();
    size_t requestCount = 0;
    std::vector<int> statuses;
    const auto sendRequest = [&] {
        ++requestCount;
        world_get_world_list(
            [](int32_t code, void* data, int32_t, void* host) {
                static_cast<std::vector<int>*>(host)->push_back(code);
                frame_memory_free(data);
            },
            &statuses);
    };

    // The server is gone, but the library hasn't noticed that yet.
    const uint16_t port = server->Options().port;
    server.reset();
    sendRequest();

    // The library tries to reconnect.
    WaitForEvent(Reconnecting);
    sendRequest();

    // The new server doesn't know the visit, so the library gives up.
    StartServer(port);
    WaitUntil([&] {
        sendRequest();
        return events.back() == Disconnected;
    });

    WaitUntil([&] { return qelb_open_requests() == 0; });
    EXPECT_EQ(events, (std::vector<int>{Reconnecting, Disconnected}));
    EXPECT_EQ(statuses, std::vector<int>(requestCount, ConnectionError));
    EXPECT_EQ(server->Requests().size(), 1u) << "the library must connect to the new server only once";
}

TEST_F(LibrariesTest, ShutdownDoesNotWaitForAServerThatNeverAnswers) {
    server->AddFault("/world", {.silent = true});
    StartLogin();
    server->WaitForRequests(1);

    const auto start = std::chrono::steady_clock::now();
    world_uninit();
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(1));
}

TEST_F(LibrariesTest, DamagedMessagesAreSkipped) {
    server->OnSocket("/world", [](const Request&, Socket socket) {
        for (const char* message :
             {// No JSON object
              "", "7", "{", "[[]]", "\xFF",
              // Fields with values of a wrong type or out of range
              R"({"time":"noon"})", R"({"time":-9223372036854775808,"resume":5})", R"({"event":7,"type":3})",
              // An event without a valid type gets the type 0.
              R"({"event":"world","type":1e300,"data":"yes"})",
              // Events and responses for which nobody waits
              R"({"event":"nobody","type":3,"data":true})", R"({"id":"a","status":[],"data":{}})",
              R"({"id":18446744073709551615})",
              // The only valid message
              R"({"event":"world","type":31,"resume":"r","data":true})"})
            socket.SendText(message);
    });
    // The server must also get a cookie that isn't valid UTF-8.
    world_login("\xFF\xFE", /*debug=*/0, /*extraInfo=*/nullptr);
    WaitUntil([&] { return events.size() == 2; });
    EXPECT_EQ(events, (std::vector<int>{0, 31}));
}

/// A server that accepts one WebSocket, sends these frames there, and leaves the connection open.
class RawServer {
public:
    explicit RawServer(const std::string& frames) {
        sockaddr_in place{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
        socklen_t size = sizeof place;
        bind(m_door, reinterpret_cast<sockaddr*>(&place), size);
        listen(m_door, 1);
        getsockname(m_door, reinterpret_cast<sockaddr*>(&place), &size);
        address = "http://127.0.0.1:" + std::to_string(ntohs(place.sin_port));
        m_thread = std::thread([this, answer = "HTTP/1.1 101 Switching Protocols\r\n\r\n" + frames] {
            m_guest = accept(m_door, nullptr, nullptr);
            send(m_guest, answer.data(), answer.size(), MSG_NOSIGNAL);
        });
    }
    /// Waits until the client has closed the connection, and returns all that it has sent.
    std::string Received() {
        m_thread.join();
        std::string all, piece(1 << 16, '\0');
        for (ssize_t size; (size = recv(m_guest, piece.data(), piece.size(), 0)) > 0;)
            all.append(piece, 0, static_cast<size_t>(size));
        return all;
    }
    ~RawServer() {
        if (m_thread.joinable()) m_thread.join();
        close(m_guest);
        close(m_door);
    }
    std::string address;

private:
    int m_door = socket(AF_INET, SOCK_STREAM, 0), m_guest = -1;
    std::thread m_thread;
};

TEST_F(LibrariesTest, FrameWithAnImpossibleLengthEndsTheConnection) {
    // After a frame's kind, 0x7F announces a length in eight bytes. This one is the largest possible number.
    const std::string hugeLength = "\x7F" + std::string(8, '\xFF');
    const std::pair<const char*, const char*> cases[] = {
        {"a message", "\x82"},
        {"a ping", "\x89"},
        {"the second part of a message", "\2\1a\x80"},
    };
    for (const auto& [name, beginning] : cases) {
        SCOPED_TRACE(name);
        events.clear();
        const RawServer raw(beginning + hugeLength);
        SetServerAddress(raw.address);
        const auto start = std::chrono::steady_clock::now();
        StartLogin();
        WaitForEvent(LoginFailed);
        EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5))
            << "the library must not wait for as many bytes";
    }
}

TEST_F(LibrariesTest, ConnectionCountsAsLostWhenTheServerFallsSilent) {
    // The server confirms the login in one text frame, and then sends nothing more.
    const std::string welcome = R"({"event":"world","type":0,"resume":"r"})";
    RawServer raw("\x81" + std::string(1, static_cast<char>(welcome.size())) + welcome);
    SetServerAddress(raw.address);
    StartLogin();
    WaitForEvent(LoginSuccess);
    WaitForEvent(Reconnecting);

    // The client has sent an empty ping, a frame of six bytes, and no message that would end the visit.
    const std::string sent = raw.Received();
    EXPECT_EQ(sent.substr(sent.size() - 6, 2), "\x89\x80");
}

TEST_F(LibrariesTest, SendingALongMessageDoesNotBlock) {
    constexpr size_t Long = 16 << 20;  // more than the socket's send buffer can hold
    const auto within = [](int seconds) {
        return std::chrono::steady_clock::now() + std::chrono::seconds(seconds);
    };
    RawServer raw(/*frames=*/"");
    auto socket = std::make_unique<WebSocketClient>();
    ASSERT_TRUE(socket->Connect(raw.address, within(5)));

    // The server doesn't read yet, so most of the message stays unsent. Another one can follow.
    EXPECT_TRUE(socket->Send(std::string(Long, 'a'), /*binary=*/true));
    EXPECT_TRUE(socket->HasUnsent());
    EXPECT_TRUE(socket->Send("b"));

    // The server begins to read. Receive() sends the rest while it waits for a message.
    auto received = std::async(std::launch::async, [&] { return raw.Received(); });
    std::string nothing;
    for (int tries = 20; tries > 0 && socket->HasUnsent(); --tries)
        EXPECT_FALSE(socket->Receive(nothing, within(1)));
    socket = nullptr;
    EXPECT_GT(received.get().size(), Long);
}

TEST_F(LibrariesTest, PreparedResponseIsUsedOnce) {
    const auto askForWorlds = [&] {
        AwaitResponse<proto::SCWorldListRes>([&](result_cb cb) { world_get_world_list(cb, this); });
    };
    constexpr int PreparedStatus = 5;
    qelb_answer_next("world_get_world_list", PreparedStatus, "", 0);
    askForWorlds();
    EXPECT_EQ(status, PreparedStatus);

    // The next request needs the server. It fails, because nobody has logged in.
    askForWorlds();
    EXPECT_EQ(status, ConnectionError);
}

TEST_F(LibrariesTest, PushedEventIsDeliveredWithItsErrorCodeAndMessage) {
    constexpr int AnyType = 31, AnyError = 77;
    const std::string message = "hello";
    qelb_push_event("world", AnyType, AnyError, /*detailErrorCode=*/0, message.data(),
                    static_cast<int32_t>(message.size()));
    WaitForEvent(AnyType);
    EXPECT_EQ(lastError, AnyError);
    EXPECT_EQ(lastEvent[AnyType], message);
}

}  // namespace outside::test
