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

namespace {

std::string Room(const Proto::SCMsgPhoneCallRes& reply) { return "'" + reply.roomname() + "'"; }

Proto::SCMsgPhoneCallRes RoomReply(const char* name) {
    Proto::SCMsgPhoneCallRes reply;
    reply.set_roomname(name);
    return reply;
}

class BorderTest : public WorldTest {};

TEST_F(BorderTest, RequestIsAnsweredOnlyOnce) {
    const struct {
        int32_t status;
        FakeLibrary::Bytes bytes;
        const char* heard;
        size_t errors;
    } cases[] = {
        {0, RoomReply("A"), "call 0 'A'", 0},
        // an empty message, and none at all
        {0, "", "call 0 ''", 0},
        {0, {}, "call 0 none", 0},
        {1074, RoomReply("A"), "call 1074 'A'", 0},
        // bytes that can't be parsed
        {0, "\x0a\x7f", "call 0 none", 1},
    };
    for (const auto& [status, bytes, expected, damage] : cases) {
        PhonePb::Call(Note("call", Room), uint64_t(5));
        EXPECT_EQ(HostHandles::Count(), 1u);
        library.Answer("world_phone_call", status, bytes);
        EXPECT_EQ(TakeHeard(), Lines{expected});
        EXPECT_EQ(TakeErrors().size(), damage) << expected;

        // A second answer has no effect.
        library.AnswerAgain(status, bytes);
        EXPECT_EQ(TakeHeard(), Lines{}) << expected;
        TakeErrors();
    }
    // Buffers with a record are released by the other library.
    EXPECT_EQ(library.worldFrees, 0);
}

TEST_F(BorderTest, AnswerWithoutRecordReleasesItsBuffer) {
    FriendPb::DeleteFriend(Note("delete"), uint64_t(5));
    library.Answer("world_delete_friend", 7, "any bytes");
    EXPECT_EQ(TakeHeard(), Lines{"delete 7"});
    EXPECT_EQ(library.worldFrees, 1);

    // A request may also have no handler.
    FriendPb::DeleteFriend(nullptr, uint64_t(5));
    library.Answer("world_delete_friend", 0);
}

TEST_F(BorderTest, ThrowingResponseHandlerIsLogged) {
    PhonePb::Call([](int32_t, auto) { throw std::runtime_error("clumsy"); }, uint64_t(5));
    library.Answer("world_phone_call", 0);
    EXPECT_EQ(TakeErrors(), Lines{"[QELBase][FunctionWrapper.HandleInvoke]Error:clumsy"});
}

TEST_F(BorderTest, InvalidCallbackArgumentsAreHarmless) {
    // A negative length counts as no bytes.
    void* host = HostHandles::Register(
        std::make_shared<Utils::FunctionWrapper<Proto::SCMsgPhoneCallRes>>(Note("call", Room)));
    Utils::FunctionAssistant<Proto::SCMsgPhoneCallRes>::Callback(0, library.Buffer("abc"), -3, host);
    EXPECT_EQ(TakeHeard(), Lines{"call 0 none"});

    // Without a handle, or with one for another kind of response, nobody gets the answer.
    Utils::FunctionAssistant<Proto::SCMsgPhoneCallRes>::Callback(0, library.Buffer("abc"), 3, nullptr);
    host = HostHandles::Register(std::make_shared<Utils::FunctionWrapper<>>(Note("other")));
    Utils::FunctionAssistant<Proto::SCMsgPhoneCallRes>::Callback(0, library.Buffer("abc"), 3, host);
    EXPECT_EQ(TakeHeard(), Lines{});
}

TEST_F(BorderTest, MissingFunctionFailsOnlyItsOwnCall) {
    // Call() has to be loaded again, from a folder that doesn't exist.
    PhonePb::Adapter::Call = nullptr;
    engine::Settings::Get().libraries = "/nowhere";
    EXPECT_THROW(PhonePb::Call(Note("call", Room), uint64_t(5)), Frame::Common::NativeError);
    engine::Settings::Get().libraries = "";
    EXPECT_EQ(HostHandles::Count(), 0u);

    PhonePb::HangUp();
    EXPECT_EQ(library.TakeCalls(), Lines{"world_phone_hang_up"});
}

TEST_F(BorderTest, FrameServiceReportsStartAndLogUntilUninit) {
    Frame::FrameService frame;
    Frame::Protocol::FrameOptions options{.platform = "3", .ak = "key", .log_level = "-1"};
    frame.Init(options, [&](int32_t code) { heard.push_back("first " + engine::ToText(code)); });
    EXPECT_EQ(library.TakeCalls(),
              Lines{R"(frame_init '{"platform":"3","ak":"key","sk":null,"env":null,"data_path":null,)"
                    R"("device_id":null,"device_name":null,"client_version":null,"client_channel":null,)"
                    R"("api_gateway_domain":null,"business_domain":null,"log":null,"log_level":"-1",)"
                    R"("meta_capability_domain":null}')"});

    // Only the last handler is told when the library has started.
    frame.Init(options, [&](int32_t code) { heard.push_back("second " + engine::ToText(code)); });
    library.started(5);
    EXPECT_EQ(TakeHeard(), Lines{"second 5"});

    // The library gives the length of each line: 4 of 9 characters, and none.
    frame.SetLogCallback([&](int32_t level, const std::string& text) {
        heard.push_back(engine::ToText(level) + " '" + text + "'");
    });
    library.log(1, library.Buffer("connected"), 4);
    library.log(3, nullptr, 0);
    EXPECT_EQ(TakeHeard(), (Lines{"1 'conn'", "3 ''"}));

    // Uninit() answers all open requests with an error. Callbacks that come later have no effect.
    PhonePb::Call(Note("call", Room), uint64_t(5));
    FriendPb::DeleteFriend(Note("delete"), uint64_t(5));
    frame.Uninit();
    EXPECT_EQ(TakeHeard(), (Lines{"call 3 none", "delete 3"}));
    library.AnswerAgain(0);
    library.started(0);
    library.log(1, library.Buffer("bye"), 3);
    EXPECT_EQ(TakeHeard(), Lines{});
}

TEST_F(BorderTest, WorldEventCarriesMessageOfItsType) {
    WorldPb& pb = WorldPb::Instance();
    pb.Init();
    const auto listener = pb.WorldPbEvent.Subscribe(
        [&](auto type, auto errorCode, int32_t detail, const engine::Payload& data) {
            std::string kind = data.KindName();
            if (const auto* text = data.Get<std::string>()) kind = "'" + *text + "'";
            const auto begin = kind.rfind('.') + 1;
            heard.push_back(engine::Format("{0} {1} {2} {3}", type, errorCode, detail,
                                           kind.substr(begin, kind.find('>') - begin)));
        });

    Proto::SCMsgChangeSessionIDUpd session;
    session.set_nsessionid(42);
    // 30 is SESSION_ID_UPD, 1 LOGIN_DIRECT_SUCCESS, 7 LOGIN_FAILED and 12 WORLD_DISCONNECTED.
    library.WorldEvent(30, session);
    library.WorldEvent(1);
    library.WorldEvent(7, "banned", 30001, 20057);
    library.WorldEvent(7);
    library.WorldEvent(12, "unread", 30003);
    library.WorldEvent(31, "unread", 77);
    library.WorldEvent(-1);

    // Each line has type, error code, detail, and the kind of the message. Types 12, 31 and -1 have none.
    EXPECT_EQ(TakeHeard(),
              (Lines{"30 0 0 SCMsgChangeSessionIDUpd", "1 0 0 CSMsgLoginRes", "7 30001 20057 'banned'",
                     "7 0 0 ''", "12 30003 0 ", "31 77 0 ", "-1 0 0 "}));
    EXPECT_EQ(TakeErrors(), Lines{});

    // Bytes that can't be parsed are logged, and listeners get an empty message. 16 is NEARBY_UPD.
    library.WorldEvent(16, "\x0a\x7f");
    EXPECT_EQ(TakeHeard(), Lines{"16 0 0 SCMsgNearbyUpd"});
    EXPECT_EQ(TakeErrors(),
              Lines{"[QELBase][World.WorldEventCallback]Error:2 bytes can't be parsed as SCMsgNearbyUpd"});

    pb.Uninit();
    library.WorldEvent(30, session);
    EXPECT_EQ(TakeHeard(), Lines{});
}

TEST(WorldServices, AreRegisteredAndMadeOnce) {
    using Telvo::APPFramework::ServiceManager;
    ServiceManager::RegisterServiceByAssembly(World::WorldServices());
    EXPECT_EQ(ServiceManager::Get<Frame::Protocol::IFrameService>(),
              ServiceManager::Get<Frame::Protocol::IFrameService>());
    EXPECT_TRUE(ServiceManager::Get<World::Protocol::IPhoneService>());
    ServiceManager::ClearService();
}

}  // namespace
