#include <gtest/gtest.h>

#include <functional>
#include <future>
#include <thread>

#include "client/protocol/Messages.h"
#include "client/protocol/world_protocal_define.pb.h"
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

/// Starts a server and initialises the native libraries. Collects their responses and events, and releases
/// the buffers.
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
        EXPECT_EQ(answers, 0) << "never inside the request";
        Until([&] { return answers > 0; });
        return proto::Parse<T>(bytes).value();
    }
    void SignIn() {
        world_login_by_vrtoken("ann", "secret", 0, nullptr);
        UntilEvent(0);
        Ask<proto::SCCreateRoleRes>([&](result_cb cb) {
            world_create_role("Ann", 1, 1, 0, reinterpret_cast<const uint8_t*>(""), 0, "", nullptr, cb, this);
        });
    }

    std::optional<LocalServer> server;
    std::vector<int> events, calls;
    std::string lastCall;
    std::map<int, std::string> lastEvent;
    int answers = 0, status = -1;
    std::string bytes;
};

TEST_F(LibrariesTest, OneVisitFromTheQueueToTheSquare) {
    SignIn();
    EXPECT_EQ(std::vector<int>(events.begin(), events.begin() + 6), (std::vector<int>{2, 3, 4, 4, 5, 6}));
    uint64_t time = 0;
    EXPECT_TRUE(world_get_svr_timestamp(&time) && time > 0);
    const auto roles = Ask<proto::SCRoleListRes>([&](result_cb cb) { world_get_role_list(cb, this); });
    ASSERT_EQ(roles.arrplayerlist_size(), 1);
    EXPECT_EQ(roles.arrplayerlist(0).msgchar().msgmapobj().msgobject().strname(), "Ann");
    Ask<proto::SCEnterWorldRes>([&](result_cb cb) { world_enter_world_space(1, 101, 0, nullptr, cb, this); });
    UntilEvent(25);
    EXPECT_EQ(proto::Parse<proto::SCEnterWordSpaceUpd>(lastEvent[8])->resourcename(), "Plaza");
    world_active_role([](int32_t, void* data, int32_t, void*) { world_memory_free(data); }, nullptr);
    UntilEvent(16);
    const auto nearby = proto::Parse<proto::SCMsgNearbyUpd>(lastEvent[16]);
    EXPECT_EQ(nearby->arraddorupdobjs_size() + nearby->bytesaddorupdobjs_size(), 3 + 2) << "with the guides";
    UntilEvent(26);
}

TEST_F(LibrariesTest, ARoleOutlivesTheServer) {
    const std::filesystem::path kept = testing::TempDir() + "ostrel-roles-" + std::to_string(getpid());
    const auto restart = [&] {
        const uint16_t port = server->Options().port;
        server.reset();
        server.emplace(ServerOptions{.port = port, .rolesFile = kept, .residents = 3});
        server->Options().accounts->Set("ann", "secret");
        AddRoutes(*server);
        server->Start();
    };
    restart();
    SignIn();
    const uint8_t faces[] = {0xff, 0, 7};
    Ask<proto::SCMsgChangeRoleRes>(
        [&](result_cb cb) { world_change_role("安", 1, 9, 1, 1, 1, 4, faces, 3, "hat", "tall", cb, this); });
    UntilEvent(24);
    const auto heard = proto::Parse<proto::SCMsgSelfChangeUpd>(lastEvent[24]);
    EXPECT_EQ(heard->player().equipment(), "hat");

    restart();
    events.clear();
    world_login_by_vrtoken("ann", "secret", 0, nullptr);
    UntilEvent(0);
    const auto roles = Ask<proto::SCRoleListRes>([&](result_cb cb) { world_get_role_list(cb, this); });
    ASSERT_EQ(roles.arrplayerlist_size(), 1);
    EXPECT_EQ(roles.arrplayerlist(0).DebugString(), heard->player().DebugString());
    const uint64_t id = roles.arrplayerlist(0).nuserid();
    EXPECT_EQ(
        Ask<proto::SCMsgPlayerFacesRes>([&](result_cb cb) { world_get_player_faces(id, cb, this); }).faces(),
        std::string("\xff\0\7", 3));
    EXPECT_EQ(std::filesystem::status(kept).permissions(),
              std::filesystem::perms::owner_read | std::filesystem::perms::owner_write);
    std::filesystem::remove(kept);
}

TEST_F(LibrariesTest, ANewPortraitIsToldAtOnce) {
    SignIn();
    Fetch(server->Url("/ostrel/api/v2/vr/client/avatar/set"),
          {.headers = {"Cookie: vr-account-id=ann;X-telvovr-auth-token=secret"},
           .body = R"({"avatar":")" + server->Url("/me.png") + "\"}"});
    UntilEvent(24);
    EXPECT_EQ(proto::Parse<proto::SCMsgSelfChangeUpd>(lastEvent[24])->player().strheadicon(),
              server->Url("/me.png"));
}

TEST_F(LibrariesTest, OneCommandGoesToSeveralObjects) {
    SignIn();
    std::vector<uint64_t> ids;
    for (int i = 0; i < 2; ++i) {
        const auto made = Ask<proto::SCInteractionRes>(
            [&](result_cb cb) { world_create_npc_object(1, 0, 0, 0, 0, 0, 0, cb, this); });
        ids.push_back(made.instanceid().nid());
    }
    const auto removed = Ask<proto::SCInteractionRes>(
        [&](result_cb cb) { world_npc_request(ids.data(), 2, "#delNpc", cb, this); });
    EXPECT_EQ(removed.instanceid().nid(), ids[1]);
    for (const uint64_t id : ids) {
        Ask<proto::SCInteractionRes>([&](result_cb cb) { world_delete_npc_object(id, cb, this); });
        EXPECT_EQ(status, 1041);
    }
}

TEST_F(LibrariesTest, ThingsBelongToWhoPlacedThemAndLeaveWithThem) {
    SignIn();
    WebSocketClient bob;
    ASSERT_TRUE(
        bob.Connect(server->Url("/world"), std::chrono::steady_clock::now() + std::chrono::seconds(5)));
    bob.Send(R"({"id":0,"call":"world_login","args":["direct","bob","secret",0,null,""]})");
    bob.Send(R"({"id":1,"call":"world_create_role","args":["Bob",1,0,0,[],"",null]})");
    const auto place = [&] {
        return Ask<proto::SCInteractionRes>(
                   [&](result_cb cb) { world_create_npc_object(7, 0, 0, 0, 0, 0, 0, cb, this); })
            .instanceid()
            .nid();
    };
    const uint64_t first = place();
    const auto things = [&] {
        size_t count = 0;
        for (size_t i = 0; i < limits::PlacedObjects; ++i) count += place() != 0;
        return count;
    };
    EXPECT_EQ(things(), limits::PlacedObjects - 1);
    bob.Send(R"({"id":2,"call":"world_delete_npc_object","args":[)" + std::to_string(first) + "]}");
    EXPECT_EQ(things(), 0u) << "Bob has taken one away";
    world_logout_world_server([](int32_t, void*, int32_t, void*) {}, nullptr);
    events.clear();
    world_login_by_vrtoken("ann", "secret", 0, nullptr);
    UntilEvent(0);
    Ask<proto::SCRoleListRes>([&](result_cb cb) { world_get_role_list(cb, this); });
    EXPECT_EQ(things(), limits::PlacedObjects) << "they have stayed";
}

TEST_F(LibrariesTest, TheTownsGuideFollowsOneVisitorAndThenAnother) {
    SignIn();
    Ask<proto::SCEnterWorldRes>([&](result_cb cb) { world_enter_world_space(1, 101, 0, nullptr, cb, this); });
    world_active_role([](int32_t, void* data, int32_t, void*) { world_memory_free(data); }, nullptr);
    const auto roles = Ask<proto::SCRoleListRes>([&](result_cb cb) { world_get_role_list(cb, this); });
    const uint64_t ann = roles.arrplayerlist(0).nuserid();

    proto::GameObject::MsgNpc guide;
    const auto look = [&] {
        const auto nearby = proto::Parse<proto::SCMsgNearbyUpd>(lastEvent[16]).value();
        std::vector<proto::GameObject::MsgAnyMapObject> all(nearby.arraddorupdobjs().begin(),
                                                            nearby.arraddorupdobjs().end());
        for (const std::string& packed : nearby.bytesaddorupdobjs())
            all.push_back(proto::Parse<proto::GameObject::MsgAnyMapObject>(packed).value());
        for (const auto& one : all) {
            if (one.msgnpc().msgchar().staticid() == 2) guide = one.msgnpc();
        }
        return guide.ownerid().nid();
    };
    Until([&] { return look() == ann; });
    const uint64_t id = guide.msgchar().msgmapobj().msgobject().instanceid().nid();
    const auto order = [&](const char* command) {
        Ask<proto::SCInteractionRes>(
            [&](result_cb cb) { world_interaction_request(id, command, proto::GameObject::Npc, cb, this); });
        look();
        return guide.msgchar().msgmapobj().msgposdir().msgposition().x();
    };
    EXPECT_EQ(order("#moveNpc 5 0 0 0 0 0"), 5);
    {
        WebSocketClient bob;
        ASSERT_TRUE(
            bob.Connect(server->Url("/world"), std::chrono::steady_clock::now() + std::chrono::seconds(5)));
        bob.Send(R"({"id":0,"call":"world_login","args":["direct","bob","secret",0,null,""]})");
        bob.Send(R"({"id":1,"call":"world_create_role","args":["Bob",1,0,0,[],"",null]})");
        bob.Send(R"({"id":2,"call":"world_enter_world_space","args":[1,101,0,null]})");
        bob.Send(R"({"id":3,"call":"world_active_role","args":[]})");
        bob.Send(R"({"id":4,"call":"world_interaction_request","args":[)" + std::to_string(id) +
                 R"(,"#setOwner"]})");
        Until([&] { return look() != ann; });
        EXPECT_EQ(order("#moveNpc 7 0 0 0 0 0"), 5) << "he is led by somebody else";
        EXPECT_EQ(order("#delNpc"), 5);
    }
    Until([&] { return look() == ann; });
}

TEST_F(LibrariesTest, NobodyTakesAwayWhatBelongsToTheSpace) {
    SignIn();
    Ask<proto::SCEnterWorldRes>([&](result_cb cb) { world_enter_world_space(1, 103, 0, nullptr, cb, this); });
    world_active_role([](int32_t, void* data, int32_t, void*) { world_memory_free(data); }, nullptr);
    UntilEvent(16);
    const auto nearby = proto::Parse<proto::SCMsgNearbyUpd>(lastEvent[16]);
    proto::GameObject::MsgAnyMapObject theatre;
    if (nearby->bytesaddorupdobjs_size() == 1)
        theatre.ParseFromString(nearby->bytesaddorupdobjs(0));
    else
        theatre = nearby->arraddorupdobjs(0);
    uint64_t id = theatre.msgnpc().msgchar().msgmapobj().msgobject().instanceid().nid();
    ASSERT_NE(id, 0u);
    for (const char* command : {"#setOwner", "#delNpc"}) {
        const auto refused =
            Ask<proto::SCInteractionRes>([&](result_cb cb) { world_npc_request(&id, 1, command, cb, this); });
        EXPECT_EQ(refused.instanceid().nid(), 0u) << command;
    }
    Ask<proto::SCInteractionRes>([&](result_cb cb) { world_delete_npc_object(id, cb, this); });
    EXPECT_EQ(status, 1041);
}

TEST_F(LibrariesTest, OneResidentTakesCallsAndWhoVanishesHangsUp) {
    SignIn();
    const auto call = [&](uint64_t resident) {
        calls.clear();
        const auto room =
            Ask<proto::SCMsgPhoneCallRes>([&](result_cb cb) { world_phone_call(resident, cb, this); });
        EXPECT_EQ(room.chattoken().size(), 32u);
        EXPECT_TRUE(calls.empty()) << "it rings first";
        Until([&] { return !calls.empty(); });
        return proto::Parse<proto::SCMsgPhoneAnswerUpd>(lastCall)->enumanswer();
    };
    constexpr uint64_t FirstResident = 100'001;
    EXPECT_EQ(call(FirstResident), proto::EnumPhoneAnswer_Accept);
    EXPECT_EQ(call(FirstResident + 1), proto::EnumPhoneAnswer_Refuse);

    calls.clear();
    uint64_t ann = 0;
    const auto roles = Ask<proto::SCRoleListRes>([&](result_cb cb) { world_get_role_list(cb, this); });
    ann = roles.arrplayerlist(0).nuserid();
    {
        WebSocketClient bob;
        const auto limit = std::chrono::steady_clock::now() + std::chrono::seconds(5);
        ASSERT_TRUE(bob.Connect(server->Url("/world"), limit));
        bob.Send(R"({"id":0,"call":"world_login","args":["direct","bob","secret",0,null,""]})");
        bob.Send(R"({"id":1,"call":"world_create_role","args":["Bob",1,0,0,[],"",null]})");
        bob.Send(R"({"id":2,"call":"world_phone_call","args":[)" + std::to_string(ann) + "]}");
        Until([&] { return calls == std::vector<int>{0}; });
    }
    Until([&] { return calls == std::vector<int>{0, 2}; });
}

TEST_F(LibrariesTest, CallsFindEachOtherAndTellWhenNobodyAnswers) {
    SignIn();
    const auto roles = Ask<proto::SCRoleListRes>([&](result_cb cb) { world_get_role_list(cb, this); });
    const std::string ann = std::to_string(roles.arrplayerlist(0).nuserid());
    WebSocketClient bob;
    ASSERT_TRUE(
        bob.Connect(server->Url("/world"), std::chrono::steady_clock::now() + std::chrono::seconds(5)));
    bob.Send(R"({"id":0,"call":"world_login","args":["direct","bob","secret",0,null,""]})");
    bob.Send(R"({"id":1,"call":"world_create_role","args":["Bob",1,0,0,[],"",null]})");
    bob.Send(R"({"id":2,"call":"world_phone_call","args":[)" + ann + "]}");
    Until([&] { return calls == std::vector<int>{0}; });
    const uint64_t caller = proto::Parse<proto::SCMsgPhoneCallUpd>(lastCall)->msgsrcobjid().nid();
    const auto room =
        Ask<proto::SCMsgPhoneCallRes>([&](result_cb cb) { world_phone_call(caller, cb, this); });
    EXPECT_EQ(room.chattoken().size(), 32u);
    const auto answer = [&] { return proto::Parse<proto::SCMsgPhoneAnswerUpd>(lastCall)->enumanswer(); };
    Until([&] { return calls == std::vector<int>{0, 1}; });
    EXPECT_EQ(answer(), proto::EnumPhoneAnswer_Accept);

    // Ann calls again. Bob's client reports that he hasn't answered in time.
    Ask<proto::SCMsgPhoneCallRes>([&](result_cb cb) { world_phone_call(caller, cb, this); });
    bob.Send(R"({"id":3,"call":"world_phone_answer","args":[)" + ann + ",0,3]}");
    Until([&] { return calls == std::vector<int>{0, 1, 1}; });
    EXPECT_EQ(answer(), proto::EnumPhoneAnswer_TimeoutRefuse);
}

TEST_F(LibrariesTest, BannedVoicesGetNoRoom) {
    SignIn();
    const auto enter = [&] {
        return Ask<proto::SCMsgChatTokenRes>([&](result_cb cb) { world_get_rtc_token(cb, this); });
    };
    enter();
    EXPECT_NE(status, 0) << "she is in no space";
    Ask<proto::SCEnterWorldRes>([&](result_cb cb) { world_enter_world_space(1, 101, 0, nullptr, cb, this); });
    const auto token = enter();
    EXPECT_EQ(status, 0);
    EXPECT_TRUE(token.msgbackgroundinfo().spacelevel() && token.msgbackgroundinfo().celllevel());
    EXPECT_NE(token.chattoken(), enter().chattoken());

    const auto banned =
        Ask<proto::SCChatForbidRes>([&](result_cb cb) { world_chat_forbid("words", cb, this); });
    EXPECT_GT(banned.unforbidtime(), std::time(nullptr));
    EXPECT_LT(banned.unforbidtime(), std::time(nullptr) + 100);

    const auto control = [&](const std::string& order) {
        const std::string key = "X-Control-Key: " + server->Options().controlKey;
        return Fetch(server->Url("/control/voices"), {.headers = {key}, .body = order}).status;
    };
    EXPECT_EQ(control(R"({"role":"Ann","ban":60})"), 200);
    enter();
    EXPECT_EQ(status, 1087);
    EXPECT_EQ(control(R"({"role":"Ann","ban":0})"), 200);
    enter();
    EXPECT_EQ(status, 0);
    EXPECT_EQ(control(R"({"role":"Ann","words":["x"]})"), 400) << "she is in no room";
}

TEST_F(LibrariesTest, AWrongTokenIsRefused) {
    world_login_by_vrtoken("ann", "guess", 0, nullptr);
    UntilEvent(7);
    EXPECT_EQ(std::count(events.begin(), events.end(), 0), 0);
}

TEST_F(LibrariesTest, ABrokenLineComesBackAlsoBeforeARoleIsChosen) {
    world_login_by_vrtoken("ann", "secret", 0, nullptr);
    UntilEvent(0);
    events.clear();
    // The library must refuse a request that is too long, since the server would close the connection.
    const std::string tooLong(limits::Message, 'x');
    Ask<proto::SCInteractionRes>(
        [&](result_cb cb) { world_interaction_request(1, tooLong.c_str(), 0, cb, this); });
    EXPECT_EQ(status, 3);
    Ask<proto::SCRoleListRes>([&](result_cb cb) { world_get_role_list(cb, this); });
    EXPECT_EQ(events, std::vector<int>());
    BreakConnections(server->Options().port);
    UntilEvent(11);
    EXPECT_EQ(events, (std::vector<int>{10, 11}));
    EXPECT_EQ(
        Ask<proto::SCRoleListRes>([&](result_cb cb) { world_get_role_list(cb, this); }).arrplayerlist_size(),
        0);
}

TEST_F(LibrariesTest, ALineThatBreaksOnTheWayToASpaceForgetsWhoStoodInTheLastOne) {
    SignIn();
    Ask<proto::SCEnterWorldRes>([&](result_cb cb) { world_enter_world_space(1, 103, 0, nullptr, cb, this); });
    UntilEvent(25);
    events.clear();
    BreakConnections(server->Options().port);
    UntilEvent(25);
    EXPECT_EQ(events, (std::vector<int>{10, 11, 18, 8, 25}));
}

TEST_F(LibrariesTest, AServerThatWasRestartedEndsTheVisitAndAnswersNothingTwice) {
    SignIn();
    events.clear();
    // Make requests before the library notices that the server is gone, while it tries to reconnect, and
    // after it has given up.
    int asked = 0;
    std::vector<int> statuses;
    const auto ask = [&] {
        ++asked;
        world_get_world_list(
            [](int32_t code, void* data, int32_t, void* host) {
                static_cast<std::vector<int>*>(host)->push_back(code);
                frame_memory_free(data);
            },
            &statuses);
    };
    const uint16_t port = server->Options().port;
    server.reset();
    ask();
    UntilEvent(10);
    ask();
    StartServer(port);
    Until([&] {
        ask();
        return events.back() == 12;
    });
    Until([&] { return qelb_open_requests() == 0; });
    EXPECT_EQ(events, (std::vector<int>{10, 12}));
    EXPECT_EQ(statuses, std::vector<int>(static_cast<size_t>(asked), 3));
    EXPECT_EQ(server->Requests().size(), 1u);
}

TEST_F(LibrariesTest, AServerThatSaysNothingHoldsNothingUp) {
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
             {"", "7", "{", "[[]]", "\xFF", R"({"time":"noon"})",
              R"({"time":-9223372036854775808,"resume":5})", R"({"event":7,"type":3})",
              R"({"event":"world","type":1e300,"data":"yes"})", R"({"event":"nobody","type":3,"data":true})",
              R"({"id":"a","status":[],"data":{}})", R"({"id":18446744073709551615})",
              R"({"event":"world","type":0,"resume":"r","data":true})"})
            socket.SendText(message);
    });
    // The cookie for signing in may contain bytes that aren't valid UTF-8.
    world_login("\xFF\xFE", 0, nullptr);
    Until([&] { return events.size() == 2; });
    EXPECT_EQ(events, (std::vector<int>{0, 0}));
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

TEST_F(LibrariesTest, LengthsThatNobodyCanSendEndTheLine) {
    using namespace std::string_literals;
    const std::string opening = "HTTP/1.1 101 Switching Protocols\r\n\r\n", huge(8, '\xFF');
    for (const std::string& frames : {"\x82\x7F"s + huge,
                                      "\x02\x01"
                                      "a\x80\x7F"s +
                                          huge,
                                      "\x89\x7F"s + huge}) {
        events.clear();
        const RawServer raw(opening + frames);
        CallServer(raw.address);
        world_login_by_vrtoken("ann", "secret", 0, nullptr);
        UntilEvent(7);
    }
}

TEST_F(LibrariesTest, AServerThatFallsSilentCountsAsLost) {
    const std::string welcome = R"({"event":"world","type":0,"resume":"r"})";
    RawServer raw("HTTP/1.1 101 Switching Protocols\r\n\r\n\x81" +
                  std::string(1, static_cast<char>(welcome.size())) + welcome);
    CallServer(raw.address);
    world_login_by_vrtoken("ann", "secret", 0, nullptr);
    UntilEvent(0);
    UntilEvent(10);
    // The client's last message must be an empty ping, which has six bytes. A close message would make the
    // server end the visit, but the visit should continue after the reconnect.
    const std::string sent = raw.Received();
    EXPECT_EQ(sent.substr(sent.size() - 6, 2), "\x89\x80");
}

TEST_F(LibrariesTest, ALongRecordingHoldsNothingUp) {
    constexpr size_t Long = 16 << 20;
    const auto within = [](int seconds) {
        return std::chrono::steady_clock::now() + std::chrono::seconds(seconds);
    };
    RawServer raw("HTTP/1.1 101 Switching Protocols\r\n\r\n");
    auto socket = std::make_unique<WebSocketClient>();
    ASSERT_TRUE(socket->Connect(raw.address, within(5)));
    EXPECT_TRUE(socket->Send(std::string(Long, 'a'), true));
    EXPECT_TRUE(socket->HasUnsent());
    EXPECT_TRUE(socket->Send("b"));
    auto received = std::async(std::launch::async, [&] { return raw.Received(); });
    std::string nothing;
    for (int tries = 20; tries > 0 && socket->HasUnsent(); --tries)
        EXPECT_FALSE(socket->Receive(nothing, within(1)));
    socket = nullptr;
    EXPECT_GT(received.get().size(), Long);
}

TEST_F(LibrariesTest, TheDoorAnswersAndAsksForNothingTwice) {
    qelb_answer_next("world_get_world_list", 5, "", 0);
    Ask<proto::SCWorldListRes>([&](result_cb cb) { world_get_world_list(cb, this); });
    EXPECT_EQ(status, 5);
    // Without a sign-in there is no connection, but the library must respond all the same.
    Ask<proto::SCWorldListRes>([&](result_cb cb) { world_get_world_list(cb, this); });
    EXPECT_EQ(status, 3);
    qelb_push_event("world", 31, 77, 0, nullptr, 0);
    UntilEvent(31);
}

}  // namespace outside::test
