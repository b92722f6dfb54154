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

/// Ids of two spaces.
constexpr uint64_t Plaza = 101, Theatre = 103;

/// Fixture with a running server, which has the accounts "ann" and "bob" and three residents, and with the
/// native libraries, which are initialised but not signed in. Collects their responses and events, and
/// releases the buffers. At the end, no buffer and no request may be left.
class LibrariesTest : public testing::Test {
protected:
    LibrariesTest() {
        StartServer();
        CallServer(server->Url(""));
        world_init();
        world_set_event_callback(
            [](int32_t type, int32_t, int32_t, void* data, int32_t length, void* host) {
                auto& test = *static_cast<LibrariesTest*>(host);
                test.events.push_back(type);
                if (data) test.lastEvent[type].assign(static_cast<char*>(data), static_cast<size_t>(length));
                frame_memory_free(data);
            },
            this);
        world_set_phone_event_callback(
            [](int32_t type, void* data, int32_t length, void* host) {
                auto& test = *static_cast<LibrariesTest*>(host);
                test.calls.push_back(type);
                test.lastCall.assign(static_cast<char*>(data), static_cast<size_t>(length));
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
        server.emplace(ServerOptions{.port = port, .residents = 3});
        server->Options().accounts->Set("ann", "secret");
        server->Options().accounts->Set("bob", "secret");
        AddRoutes(*server);
        server->Start();
    }
    static void CallServer(const std::string& address) {
        static int started;
        started = -1;
        frame_init(("{\"business_domain\":\"" + address + "\",\"ak\":null}").c_str(),
                   [](int32_t code) { started = code; });
        frame_update();
        EXPECT_EQ(started, 0);
    }

    void Until(const std::function<bool()>& done) {
        const auto limit = std::chrono::steady_clock::now() + std::chrono::seconds(10);
        while (!done() && std::chrono::steady_clock::now() < limit) {
            frame_update();
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        ASSERT_TRUE(done());
    }
    /// Waits until a world event of this type has arrived since the last events.clear().
    void UntilEvent(int type) {
        Until([&] { return std::find(events.begin(), events.end(), type) != events.end(); });
    }
    /// Makes a request, waits for the response, and returns its message.
    template <typename T, typename Request>
    T Ask(Request&& request) {
        answers = 0;
        request([](int32_t code, void* data, int32_t length, void* host) {
            auto& test = *static_cast<LibrariesTest*>(host);
            ++test.answers;
            test.status = code;
            test.bytes.assign(data ? static_cast<char*>(data) : "", static_cast<size_t>(length));
            frame_memory_free(data);
        });
        EXPECT_EQ(answers, 0) << "the response must not come before the request has returned";
        Until([&] { return answers > 0; });
        return proto::Parse<T>(bytes).value();
    }
    /// Signs in as Ann and creates her role.
    void SignIn() {
        world_login_by_vrtoken("ann", "secret", 0, nullptr);
        UntilEvent(LoginSuccess);
        Ask<proto::SCCreateRoleRes>([&](result_cb cb) {
            world_create_role("Ann", 1, 1, 0, reinterpret_cast<const uint8_t*>(""), 0, "", nullptr, cb, this);
        });
    }
    /// Signs in as Bob over a connection of his own, and creates his role. Returns whether he's connected.
    bool SignInBob(WebSocketClient& bob) {
        const auto limit = std::chrono::steady_clock::now() + std::chrono::seconds(5);
        if (!bob.Connect(server->Url("/world"), limit)) return false;
        bob.Send(R"({"id":0,"call":"world_login","args":["direct","bob","secret",0,null,""]})");
        return bob.Send(R"({"id":1,"call":"world_create_role","args":["Bob",1,0,0,[],"",null]})");
    }
    void EnterSpace(uint64_t space) {
        Ask<proto::SCEnterWorldRes>(
            [&](result_cb cb) { world_enter_world_space(1, space, 0, nullptr, cb, this); });
    }
    /// Makes Ann's role active. From then on, events report what is near her.
    void ActivateRole() {
        world_active_role([](int32_t, void* data, int32_t, void*) { world_memory_free(data); }, nullptr);
    }
    proto::SCRoleListRes AskForRoles() {
        return Ask<proto::SCRoleListRes>([&](result_cb cb) { world_get_role_list(cb, this); });
    }
    /// Places an object at the origin. Returns its id, or 0 if the server has refused it.
    uint64_t PlaceObject(uint32_t staticId) {
        const auto made = Ask<proto::SCInteractionRes>(
            [&](result_cb cb) { world_create_npc_object(staticId, 0, 0, 0, 0, 0, 0, cb, this); });
        return made.instanceid().nid();
    }
    /// Places as many objects as a player can have. Returns how many of them the server has accepted.
    size_t PlaceAllObjects() {
        size_t accepted = 0;
        for (size_t i = 0; i < limits::PlacedObjects; ++i) accepted += PlaceObject(7) != 0;
        return accepted;
    }
    /// Calls this role. Returns the token for the call's room.
    std::string Call(uint64_t role) {
        return Ask<proto::SCMsgPhoneCallRes>([&](result_cb cb) { world_phone_call(role, cb, this); })
            .chattoken();
    }
    /// Returns how the other side has answered Ann's last call.
    proto::EnumPhoneAnswer LastAnswer() const {
        return proto::Parse<proto::SCMsgPhoneAnswerUpd>(lastCall)->enumanswer();
    }

    std::optional<LocalServer> server;
    /// The types of all world events and of all phone events that have arrived.
    std::vector<int> events, calls;
    /// The message of the last phone event, and of the last world event of each type.
    std::string lastCall;
    std::map<int, std::string> lastEvent;
    /// The response to the last request: how often it has come, its status and its message.
    int answers = 0, status = -1;
    std::string bytes;
};

TEST_F(LibrariesTest, VisitLeadsThroughTheQueueToWhatIsNearInASpace) {
    SignIn();
    EXPECT_EQ(std::vector<int>(events.begin(), events.begin() + 6),
              (std::vector<int>{QueueConnected, QueueStarted, QueueProgress, QueueProgress, QueueSuccess,
                                WorldConnected}));
    uint64_t time = 0;
    EXPECT_TRUE(world_get_svr_timestamp(&time));
    EXPECT_GT(time, 0u);
    const auto roles = AskForRoles();
    ASSERT_EQ(roles.arrplayerlist_size(), 1);
    EXPECT_EQ(roles.arrplayerlist(0).msgchar().msgmapobj().msgobject().strname(), "Ann");

    EnterSpace(Plaza);
    UntilEvent(SpaceChanged);
    EXPECT_EQ(proto::Parse<proto::SCEnterWordSpaceUpd>(lastEvent[SpaceEntered])->resourcename(), "Plaza");

    // The residents are near, and walk about.
    ActivateRole();
    UntilEvent(NearbyChanged);
    const auto nearby = proto::Parse<proto::SCMsgNearbyUpd>(lastEvent[NearbyChanged]);
    constexpr int Residents = 3, Guides = 2;
    EXPECT_EQ(nearby->arraddorupdobjs_size() + nearby->bytesaddorupdobjs_size(), Residents + Guides);
    UntilEvent(PlayerWalked);
}

TEST_F(LibrariesTest, ChangedRoleSurvivesARestartInAFileForItsOwnerOnly) {
    const std::filesystem::path file = testing::TempDir() + "ostrel-roles-" + std::to_string(getpid());
    const auto restartServer = [&] {
        const uint16_t port = server->Options().port;
        server.reset();
        server.emplace(ServerOptions{.port = port, .rolesFile = file, .residents = 3});
        server->Options().accounts->Set("ann", "secret");
        AddRoutes(*server);
        server->Start();
    };
    restartServer();

    // Ann changes her name, body, face and clothes.
    SignIn();
    const uint8_t faces[] = {0xff, 0, 7};
    Ask<proto::SCMsgChangeRoleRes>(
        [&](result_cb cb) { world_change_role("安", 1, 9, 1, 1, 1, 4, faces, 3, "hat", "tall", cb, this); });
    UntilEvent(SelfChanged);
    const auto changed = proto::Parse<proto::SCMsgSelfChangeUpd>(lastEvent[SelfChanged]);
    EXPECT_EQ(changed->player().equipment(), "hat");

    restartServer();
    events.clear();
    world_login_by_vrtoken("ann", "secret", 0, nullptr);
    UntilEvent(LoginSuccess);
    const auto roles = AskForRoles();
    ASSERT_EQ(roles.arrplayerlist_size(), 1);
    EXPECT_EQ(roles.arrplayerlist(0).DebugString(), changed->player().DebugString());
    const uint64_t id = roles.arrplayerlist(0).nuserid();
    EXPECT_EQ(
        Ask<proto::SCMsgPlayerFacesRes>([&](result_cb cb) { world_get_player_faces(id, cb, this); }).faces(),
        std::string("\xff\0\7", 3));
    EXPECT_EQ(std::filesystem::status(file).permissions(),
              std::filesystem::perms::owner_read | std::filesystem::perms::owner_write);
    std::filesystem::remove(file);
}

TEST_F(LibrariesTest, NewPortraitIsReportedToItsOwner) {
    SignIn();
    Fetch(server->Url("/ostrel/api/v2/vr/client/avatar/set"),
          {.headers = {"Cookie: vr-account-id=ann;X-telvovr-auth-token=secret"},
           .body = R"({"avatar":")" + server->Url("/me.png") + "\"}"});
    UntilEvent(SelfChanged);
    EXPECT_EQ(proto::Parse<proto::SCMsgSelfChangeUpd>(lastEvent[SelfChanged])->player().strheadicon(),
              server->Url("/me.png"));
}

TEST_F(LibrariesTest, OneCommandDeletesSeveralObjects) {
    SignIn();
    const uint64_t ids[] = {PlaceObject(1), PlaceObject(1)};

    const auto removed =
        Ask<proto::SCInteractionRes>([&](result_cb cb) { world_npc_request(ids, 2, "#delNpc", cb, this); });
    EXPECT_EQ(removed.instanceid().nid(), ids[1]);

    // Neither object can be deleted again.
    for (const uint64_t id : ids) {
        Ask<proto::SCInteractionRes>([&](result_cb cb) { world_delete_npc_object(id, cb, this); });
        EXPECT_EQ(status, CommandRefused);
    }
}

TEST_F(LibrariesTest, PlacedObjectsDisappearOnlyWithTheirOwner) {
    SignIn();
    WebSocketClient bob;
    ASSERT_TRUE(SignInBob(bob));
    const uint64_t first = PlaceObject(7);
    EXPECT_EQ(PlaceAllObjects(), limits::PlacedObjects - 1);

    // If Bob could delete the object, Ann could place another one.
    bob.Send(R"({"id":2,"call":"world_delete_npc_object","args":[)" + std::to_string(first) + "]}");
    EXPECT_EQ(PlaceAllObjects(), 0u);

    // When Ann has logged out, her objects are gone, so she can place new ones.
    world_logout_world_server([](int32_t, void*, int32_t, void*) {}, nullptr);
    events.clear();
    world_login_by_vrtoken("ann", "secret", 0, nullptr);
    UntilEvent(LoginSuccess);
    AskForRoles();
    EXPECT_EQ(PlaceAllObjects(), limits::PlacedObjects);
}

/// The town's guide belongs to the visitor whom it leads: first to Ann, then to Bob, and to Ann again when
/// Bob has left.
TEST_F(LibrariesTest, GuideObeysOnlyTheVisitorWhomItLeads) {
    constexpr uint32_t GuideStaticId = 2;
    SignIn();
    EnterSpace(Plaza);
    ActivateRole();
    const uint64_t ann = AskForRoles().arrplayerlist(0).nuserid();

    proto::GameObject::MsgNpc guide;
    const auto updateGuide = [&] {
        const auto nearby = proto::Parse<proto::SCMsgNearbyUpd>(lastEvent[NearbyChanged]).value();
        std::vector<proto::GameObject::MsgAnyMapObject> all(nearby.arraddorupdobjs().begin(),
                                                            nearby.arraddorupdobjs().end());
        for (const std::string& packed : nearby.bytesaddorupdobjs())
            all.push_back(proto::Parse<proto::GameObject::MsgAnyMapObject>(packed).value());
        for (const auto& one : all) {
            if (one.msgnpc().msgchar().staticid() == GuideStaticId) guide = one.msgnpc();
        }
    };
    const auto isLedByAnn = [&] {
        updateGuide();
        return guide.ownerid().nid() == ann;
    };
    Until(isLedByAnn);

    const uint64_t id = guide.msgchar().msgmapobj().msgobject().instanceid().nid();
    const auto sendCommandAndGetX = [&](const char* command) {
        Ask<proto::SCInteractionRes>(
            [&](result_cb cb) { world_interaction_request(id, command, proto::GameObject::Npc, cb, this); });
        updateGuide();
        return guide.msgchar().msgmapobj().msgposdir().msgposition().x();
    };
    EXPECT_EQ(sendCommandAndGetX("#moveNpc 5 0 0 0 0 0"), 5);

    {
        // Bob enters the same space and takes the guide. Now it ignores Ann's commands, and stays at x = 5.
        WebSocketClient bob;
        ASSERT_TRUE(SignInBob(bob));
        bob.Send(R"({"id":2,"call":"world_enter_world_space","args":[1,101,0,null]})");
        bob.Send(R"({"id":3,"call":"world_active_role","args":[]})");
        bob.Send(R"({"id":4,"call":"world_interaction_request","args":[)" + std::to_string(id) +
                 R"(,"#setOwner"]})");
        Until([&] { return !isLedByAnn(); });
        EXPECT_EQ(sendCommandAndGetX("#moveNpc 7 0 0 0 0 0"), 5);
        EXPECT_EQ(sendCommandAndGetX("#delNpc"), 5);
    }

    // Bob's connection has ended.
    Until(isLedByAnn);
}

TEST_F(LibrariesTest, ObjectOfTheSpaceCannotBeTakenOrDeleted) {
    SignIn();
    EnterSpace(Theatre);
    ActivateRole();
    UntilEvent(NearbyChanged);

    // The first object near Ann belongs to the space. If there is only one, it may come in packed form.
    const auto nearby = proto::Parse<proto::SCMsgNearbyUpd>(lastEvent[NearbyChanged]);
    proto::GameObject::MsgAnyMapObject object;
    if (nearby->bytesaddorupdobjs_size() == 1)
        object.ParseFromString(nearby->bytesaddorupdobjs(0));
    else
        object = nearby->arraddorupdobjs(0);
    const uint64_t id = object.msgnpc().msgchar().msgmapobj().msgobject().instanceid().nid();
    ASSERT_NE(id, 0u);

    for (const char* command : {"#setOwner", "#delNpc"}) {
        const auto refused =
            Ask<proto::SCInteractionRes>([&](result_cb cb) { world_npc_request(&id, 1, command, cb, this); });
        EXPECT_EQ(refused.instanceid().nid(), 0u) << command;
    }
    Ask<proto::SCInteractionRes>([&](result_cb cb) { world_delete_npc_object(id, cb, this); });
    EXPECT_EQ(status, CommandRefused);
}

TEST_F(LibrariesTest, CallIsAcceptedRefusedOrHungUp) {
    // The first resident accepts calls, and the second refuses them.
    constexpr uint64_t FirstResident = 100'001;
    SignIn();
    const auto callAndWaitForAnswer = [&](uint64_t resident) {
        calls.clear();
        EXPECT_EQ(Call(resident).size(), 32u);
        EXPECT_TRUE(calls.empty()) << "the answer must come after some ringing";
        Until([&] { return !calls.empty(); });
        return LastAnswer();
    };
    EXPECT_EQ(callAndWaitForAnswer(FirstResident), proto::EnumPhoneAnswer_Accept);
    EXPECT_EQ(callAndWaitForAnswer(FirstResident + 1), proto::EnumPhoneAnswer_Refuse);

    // Bob calls Ann, and hangs up when his connection ends.
    calls.clear();
    const uint64_t ann = AskForRoles().arrplayerlist(0).nuserid();
    {
        WebSocketClient bob;
        ASSERT_TRUE(SignInBob(bob));
        bob.Send(R"({"id":2,"call":"world_phone_call","args":[)" + std::to_string(ann) + "]}");
        Until([&] { return calls == std::vector<int>{CallArrived}; });
    }
    Until([&] { return calls == std::vector<int>{CallArrived, CallHungUp}; });
}

TEST_F(LibrariesTest, UsersWhoCallEachOtherAreConnectedAndCanCallAgain) {
    SignIn();
    const std::string ann = std::to_string(AskForRoles().arrplayerlist(0).nuserid());
    WebSocketClient bob;
    ASSERT_TRUE(SignInBob(bob));
    bob.Send(R"({"id":2,"call":"world_phone_call","args":[)" + ann + "]}");
    Until([&] { return calls == std::vector<int>{CallArrived}; });

    // Ann calls Bob instead of answering.
    const uint64_t bobsRole = proto::Parse<proto::SCMsgPhoneCallUpd>(lastCall)->msgsrcobjid().nid();
    EXPECT_EQ(Call(bobsRole).size(), 32u);
    Until([&] { return calls == std::vector<int>{CallArrived, CallAnswered}; });
    EXPECT_EQ(LastAnswer(), proto::EnumPhoneAnswer_Accept);

    // Ann calls again. Bob's client reports that he hasn't answered in time: 0 means "not accepted", and 3 is
    // the reason.
    Call(bobsRole);
    bob.Send(R"({"id":3,"call":"world_phone_answer","args":[)" + ann + ",0,3]}");
    Until([&] { return calls == std::vector<int>{CallArrived, CallAnswered, CallAnswered}; });
    EXPECT_EQ(LastAnswer(), proto::EnumPhoneAnswer_TimeoutRefuse);
}

TEST_F(LibrariesTest, TokenForTheVoiceRoomNeedsASpaceAndNoBan) {
    const auto askForToken = [&] {
        return Ask<proto::SCMsgChatTokenRes>([&](result_cb cb) { world_get_rtc_token(cb, this); });
    };
    SignIn();
    askForToken();
    EXPECT_NE(status, Success);

    EnterSpace(Plaza);
    const auto token = askForToken();
    EXPECT_EQ(status, Success);
    EXPECT_TRUE(token.msgbackgroundinfo().spacelevel());
    EXPECT_TRUE(token.msgbackgroundinfo().celllevel());
    EXPECT_NE(token.chattoken(), askForToken().chattoken()) << "each request must get a new token";

    // Ann's client reports forbidden words. She is banned for less than 100 seconds.
    const auto banned =
        Ask<proto::SCChatForbidRes>([&](result_cb cb) { world_chat_forbid("words", cb, this); });
    EXPECT_GT(banned.unforbidtime(), std::time(nullptr));
    EXPECT_LT(banned.unforbidtime(), std::time(nullptr) + 100);

    // An operator bans her, too, and then lifts the ban.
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

    // The operator can't report Ann's words, because she has a token, but hasn't entered the voice room.
    EXPECT_EQ(sendOrder(R"({"role":"Ann","words":["x"]})"), 400);
}

TEST_F(LibrariesTest, LoginWithAWrongTokenFails) {
    world_login_by_vrtoken("ann", "guess", 0, nullptr);
    UntilEvent(LoginFailed);
    EXPECT_EQ(std::count(events.begin(), events.end(), LoginSuccess), 0);
}

TEST_F(LibrariesTest, TooLongRequestFailsWithoutEndingTheConnection) {
    world_login_by_vrtoken("ann", "secret", 0, nullptr);
    UntilEvent(LoginSuccess);
    events.clear();

    // The library must refuse the request itself, since the server would close the connection.
    const std::string tooLong(limits::Message, 'x');
    Ask<proto::SCInteractionRes>(
        [&](result_cb cb) { world_interaction_request(1, tooLong.c_str(), 0, cb, this); });
    EXPECT_EQ(status, ConnectionError);

    AskForRoles();
    EXPECT_EQ(events, std::vector<int>()) << "the connection must stay open";
}

TEST_F(LibrariesTest, BrokenConnectionIsRestoredBeforeARoleIsChosen) {
    world_login_by_vrtoken("ann", "secret", 0, nullptr);
    UntilEvent(LoginSuccess);
    events.clear();

    BreakConnections(server->Options().port);
    UntilEvent(Reconnected);
    EXPECT_EQ(events, (std::vector<int>{Reconnecting, Reconnected}));
    EXPECT_EQ(AskForRoles().arrplayerlist_size(), 0);
}

TEST_F(LibrariesTest, ReconnectWhileASpaceLoadsClearsNearbyObjectsAndEntersAgain) {
    SignIn();
    // The space is still loading, since the role isn't active yet.
    EnterSpace(Theatre);
    UntilEvent(SpaceChanged);
    events.clear();

    BreakConnections(server->Options().port);
    UntilEvent(SpaceChanged);
    EXPECT_EQ(events,
              (std::vector<int>{Reconnecting, Reconnected, NearbyCleared, SpaceEntered, SpaceChanged}));
}

TEST_F(LibrariesTest, RestartOfTheServerEndsTheVisitAndFailsEachRequestOnce) {
    SignIn();
    events.clear();
    int requests = 0;
    std::vector<int> statuses;
    const auto sendRequest = [&] {
        ++requests;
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
    UntilEvent(Reconnecting);
    sendRequest();

    // The new server doesn't know the visit, so the library gives up.
    StartServer(port);
    Until([&] {
        sendRequest();
        return events.back() == Disconnected;
    });

    Until([&] { return qelb_open_requests() == 0; });
    EXPECT_EQ(events, (std::vector<int>{Reconnecting, Disconnected}));
    EXPECT_EQ(statuses, std::vector<int>(static_cast<size_t>(requests), ConnectionError));
    EXPECT_EQ(server->Requests().size(), 1u) << "the library must connect to the new server only once";
}

TEST_F(LibrariesTest, ShutdownDoesNotWaitForAServerThatNeverAnswers) {
    server->AddFault("/world", {.silent = true});
    world_login_by_vrtoken("ann", "secret", 0, nullptr);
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
              // An event whose type is no valid number gets type 0, which is LoginSuccess.
              R"({"event":"world","type":1e300,"data":"yes"})",
              // Events and responses for which nobody waits
              R"({"event":"nobody","type":3,"data":true})", R"({"id":"a","status":[],"data":{}})",
              R"({"id":18446744073709551615})",
              // The only valid message: the login has succeeded.
              R"({"event":"world","type":0,"resume":"r","data":true})"})
            socket.SendText(message);
    });
    // The cookie for signing in may contain bytes that aren't valid UTF-8.
    world_login("\xFF\xFE", 0, nullptr);
    Until([&] { return events.size() == 2; });
    EXPECT_EQ(events, (std::vector<int>{LoginSuccess, LoginSuccess}));
}

/// A server that accepts one connection, sends these bytes, and leaves the connection open.
class RawServer {
public:
    explicit RawServer(std::string answer) {
        sockaddr_in place{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
        socklen_t size = sizeof place;
        bind(m_door, reinterpret_cast<sockaddr*>(&place), size);
        listen(m_door, 1);
        getsockname(m_door, reinterpret_cast<sockaddr*>(&place), &size);
        address = "http://127.0.0.1:" + std::to_string(ntohs(place.sin_port));
        m_thread = std::thread([this, answer = std::move(answer)] {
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
    using namespace std::string_literals;
    const std::string opening = "HTTP/1.1 101 Switching Protocols\r\n\r\n";
    // 0x7F announces a length in eight bytes. This one is the largest possible number.
    const std::string hugeLength = "\x7F"s + std::string(8, '\xFF');
    struct Case {
        const char* what;
        std::string frames;
    };
    const Case cases[] = {
        {"a message", "\x82"s + hugeLength},
        {"the second part of a message",
         "\x02\x01"
         "a\x80"s +
             hugeLength},
        {"a ping", "\x89"s + hugeLength},
    };
    for (const Case& each : cases) {
        SCOPED_TRACE(each.what);
        events.clear();
        const RawServer raw(opening + each.frames);
        CallServer(raw.address);
        world_login_by_vrtoken("ann", "secret", 0, nullptr);
        UntilEvent(LoginFailed);
    }
}

TEST_F(LibrariesTest, ConnectionCountsAsLostWhenTheServerFallsSilent) {
    // The server confirms the login in one text frame, and then sends nothing more.
    const std::string welcome = R"({"event":"world","type":0,"resume":"r"})";
    RawServer raw("HTTP/1.1 101 Switching Protocols\r\n\r\n\x81" +
                  std::string(1, static_cast<char>(welcome.size())) + welcome);
    CallServer(raw.address);
    world_login_by_vrtoken("ann", "secret", 0, nullptr);
    UntilEvent(LoginSuccess);
    UntilEvent(Reconnecting);

    // The client's last message must be an empty ping, which has six bytes. A close message would make the
    // server end the visit, but the visit should continue after the reconnect.
    const std::string sent = raw.Received();
    EXPECT_EQ(sent.substr(sent.size() - 6, 2), "\x89\x80");
}

TEST_F(LibrariesTest, SendingALongMessageDoesNotBlock) {
    constexpr size_t Long = 16 << 20;
    const auto within = [](int seconds) {
        return std::chrono::steady_clock::now() + std::chrono::seconds(seconds);
    };
    RawServer raw("HTTP/1.1 101 Switching Protocols\r\n\r\n");
    auto socket = std::make_unique<WebSocketClient>();
    ASSERT_TRUE(socket->Connect(raw.address, within(5)));

    // The server doesn't read yet. Send() must return all the same, and keep the rest for later.
    EXPECT_TRUE(socket->Send(std::string(Long, 'a'), true));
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
    qelb_answer_next("world_get_world_list", 5, "", 0);
    Ask<proto::SCWorldListRes>([&](result_cb cb) { world_get_world_list(cb, this); });
    EXPECT_EQ(status, 5);
    // The next request is sent to the server. It fails, because nobody has signed in.
    Ask<proto::SCWorldListRes>([&](result_cb cb) { world_get_world_list(cb, this); });
    EXPECT_EQ(status, ConnectionError);
}

TEST_F(LibrariesTest, PushedEventIsDelivered) {
    constexpr int AnyType = 31;
    qelb_push_event("world", AnyType, 77, 0, nullptr, 0);
    UntilEvent(AnyType);
}

}  // namespace outside::test
