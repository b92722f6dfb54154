#include "client/framework/ServiceManager.h"
#include "client/world/Assembly.h"
#include "client/world/native/FrameService.h"
#include "client/world/native/SocialPb.h"
#include "client/world/native/WorldPb.h"
#include "client/world/protocol/IPhoneService.h"
#include "engine/base/Settings.h"
#include "tests/client/world/WorldTest.h"

using namespace Telvo::Zuzi::QEL;
using namespace Telvo::Zuzi::QEL::World::Core;
using Frame::Common::HostHandles;
using World::Protocol::Defines::WorldEventType;

namespace {

std::string RoomIn(const Proto::SCMsgPhoneCallRes& reply) { return "room '" + reply.roomname() + "'"; }

Proto::SCMsgPhoneCallRes RoomReply(const char* name) {
    Proto::SCMsgPhoneCallRes reply;
    reply.set_roomname(name);
    return reply;
}

class BorderTest : public WorldTest {};

TEST_F(BorderTest, EachResponseReachesItsHandlerOnce) {
    const struct {
        const char* response;
        int32_t status;
        FakeLibrary::Bytes bytes;
        const char* heard;
        size_t errors;
    } cases[] = {
        {"success", Success, RoomReply("A"), "call succeeded: room 'A'", 0},
        {"empty message", Success, "", "call succeeded: room ''", 0},
        {"no message", Success, {}, "call succeeded: no data", 0},
        {"failure with a message", 1074, RoomReply("A"), "call failed with 1074: room 'A'", 0},
        {"damaged message", Success, DamagedMessage, "call succeeded: no data", 1},
    };
    for (const auto& [response, status, bytes, expected, errorCount] : cases) {
        SCOPED_TRACE(response);
        PhonePb::Call(NoteResponse("call", RoomIn), uint64_t(5));
        EXPECT_EQ(HostHandles::Count(), 1u) << "the library must have a handle for the response";
        library.Answer("world_phone_call", status, bytes);
        EXPECT_EQ(TakeHeard(), Lines{expected});
        EXPECT_EQ(TakeErrors().size(), errorCount);

        library.AnswerAgain(status, bytes);
        EXPECT_EQ(TakeHeard(), Lines{});
        TakeErrors();
    }
    // These buffers must be released with frame_memory_free().
    EXPECT_EQ(library.worldFrees, 0);
}

TEST_F(BorderTest, UnneededDataOfResponseIsReleased) {
    // The client only needs the status of this response. Its data must be released with world_memory_free().
    FriendPb::DeleteFriend(NoteResponse("delete"), uint64_t(5));
    library.Answer("world_delete_friend", Failure, "unneeded");
    EXPECT_EQ(TakeHeard(), Lines{"delete failed"});
    EXPECT_EQ(library.worldFrees, 1);
}

TEST_F(BorderTest, ResponseHandlerMayThrowOrBeMissing) {
    PhonePb::Call([](int32_t, auto) { throw std::runtime_error("clumsy"); }, uint64_t(5));
    library.Answer("world_phone_call", Success);
    EXPECT_EQ(TakeErrors(), Lines{"[QELBase][FunctionWrapper.HandleInvoke]Error:clumsy"});

    FriendPb::DeleteFriend(nullptr, uint64_t(5));
    library.Answer("world_delete_friend", Success);
    EXPECT_EQ(TakeErrors(), Lines{});
}

TEST_F(BorderTest, InvalidCallbackArgumentsAreHarmless) {
    // Calls the client's function for the response to a phone call, as the library does. `request` is the
    // handle that the library got with the request.
    const auto respond = [&](int32_t length, void* request) {
        Utils::FunctionAssistant<Proto::SCMsgPhoneCallRes>::Callback(Success, library.Buffer("abc"), length,
                                                                     request);
        return TakeHeard();
    };
    void* const call = HostHandles::Register(
        std::make_shared<Utils::FunctionWrapper<Proto::SCMsgPhoneCallRes>>(NoteResponse("call", RoomIn)));
    EXPECT_EQ(respond(/*length=*/-3, call), Lines{"call succeeded: no data"});

    EXPECT_EQ(respond(/*length=*/3, /*request=*/nullptr), Lines{});
    void* const otherRequest =
        HostHandles::Register(std::make_shared<Utils::FunctionWrapper<>>(NoteResponse("delete")));
    EXPECT_EQ(respond(/*length=*/3, otherRequest), Lines{});
}

TEST_F(BorderTest, MissingFunctionOfLibraryFailsWhenCalled) {
    // Call() has to be loaded again, from a folder that doesn't exist.
    PhonePb::Adapter::Call = nullptr;
    engine::Settings::Get().libraries = "/nowhere";
    EXPECT_THROW(PhonePb::Call(NoteResponse("call", RoomIn), uint64_t(5)), Frame::Common::NativeError);
    engine::Settings::Get().libraries = "";
    EXPECT_EQ(HostHandles::Count(), 0u) << "the failed call must leave no handle";

    // Other functions still work.
    PhonePb::HangUp();
    EXPECT_EQ(library.TakeCalls(), Lines{"world_phone_hang_up"});
}

TEST_F(BorderTest, FrameServiceReportsStartAndLogUntilUninit) {
    Frame::FrameService frame;
    // The library gets all options as JSON. Those that aren't set are null.
    Frame::Protocol::FrameOptions options{.platform = "3", .ak = "key", .log_level = "-1"};
    frame.Init(options, [&](int32_t) { heard.push_back("replaced handler"); });
    EXPECT_EQ(library.TakeCalls(),
              Lines{R"(frame_init '{"platform":"3","ak":"key","sk":null,"env":null,"data_path":null,)"
                    R"("device_id":null,"device_name":null,"client_version":null,"client_channel":null,)"
                    R"("api_gateway_domain":null,"business_domain":null,"log":null,"log_level":"-1",)"
                    R"("meta_capability_domain":null}')"});

    frame.Init(options, [&](int32_t code) { heard.push_back("started " + engine::ToText(code)); });
    library.started(/*code=*/5);
    EXPECT_EQ(TakeHeard(), Lines{"started 5"});

    frame.SetLogCallback([&](int32_t level, const std::string& text) {
        heard.push_back(engine::Format("level {0}: '{1}'", level, text));
    });
    library.log(/*level=*/1, library.Buffer("hello, and what isn't in the text"), /*len=*/5);
    library.log(/*level=*/3, nullptr, /*len=*/0);
    EXPECT_EQ(TakeHeard(), (Lines{"level 1: 'hello'", "level 3: ''"}));

    frame.Uninit();
    library.started(/*code=*/0);
    library.log(/*level=*/1, library.Buffer("bye"), /*len=*/3);
    EXPECT_EQ(TakeHeard(), Lines{});
}

TEST_F(BorderTest, OpenRequestsFailWhenFrameServiceStops) {
    PhonePb::Call(NoteResponse("call", RoomIn), uint64_t(5));
    FriendPb::DeleteFriend(NoteResponse("delete"), uint64_t(5));
    Frame::FrameService().Uninit();
    EXPECT_EQ(TakeHeard(), (Lines{"call failed: no data", "delete failed"}));

    // The response to the second request comes too late.
    library.AnswerAgain(Success);
    EXPECT_EQ(TakeHeard(), Lines{});
}

TEST_F(BorderTest, WorldEventHasDataOfItsType) {
    using enum World::Protocol::Defines::WorldEventType;
    WorldPb& pb = WorldPb::Instance();
    pb.Init();
    const auto send = [&](WorldEventType type, const FakeLibrary::Bytes& bytes = {}) {
        return SendAndReceive(pb.WorldPbEvent, type, bytes).value();
    };
    Proto::SCMsgChangeSessionIDUpd session;
    session.set_nsessionid(42);

    // Most events have a message. If it's missing or damaged, listeners get an empty one.
    EXPECT_EQ(send(SESSION_ID_UPD, session).GetShared<Proto::SCMsgChangeSessionIDUpd>()->nsessionid(), 42u);
    EXPECT_TRUE(send(LOGIN_DIRECT_SUCCESS).GetShared<Proto::CSMsgLoginRes>());
    EXPECT_EQ(TakeErrors(), Lines{});
    EXPECT_TRUE(send(NEARBY_UPD, DamagedMessage).GetShared<Proto::SCMsgNearbyUpd>());
    EXPECT_EQ(TakeErrors(),
              Lines{"[QELBase][World.WorldEventCallback]Error:2 bytes can't be parsed as SCMsgNearbyUpd"});

    // A failed login has a text. Other events, also unknown ones such as 31 and -1, have nothing.
    EXPECT_THAT(send(LOGIN_FAILED, "banned").Get<std::string>(), testing::Pointee(std::string("banned")));
    EXPECT_THAT(send(LOGIN_FAILED).Get<std::string>(), testing::Pointee(std::string()));
    for (const auto type : {WORLD_DISCONNECTED, WorldEventType(31), WorldEventType(-1)})
        EXPECT_TRUE(send(type, "unread").Empty()) << engine::ToText(type);
    EXPECT_EQ(TakeErrors(), Lines{});

    pb.Uninit();
    EXPECT_FALSE(SendAndReceive(pb.WorldPbEvent, SESSION_ID_UPD, session));
}

TEST(WorldServices, EachServiceIsCreatedOnce) {
    using Telvo::APPFramework::ServiceManager;
    ServiceManager::RegisterServiceByAssembly(World::WorldServices());
    EXPECT_EQ(ServiceManager::Get<Frame::Protocol::IFrameService>(),
              ServiceManager::Get<Frame::Protocol::IFrameService>());
    EXPECT_TRUE(ServiceManager::Get<World::Protocol::IPhoneService>());
    ServiceManager::ClearService();
}

}  // namespace
