#include <gtest/gtest.h>

#include <functional>
#include <thread>

#include "client/protocol/Messages.h"
#include "client/protocol/world_protocal_define.pb.h"
#include "outside/libs/include/qelb_door.h"
#include "outside/libs/include/qelb_frame.h"
#include "outside/libs/include/qelb_world.h"
#include "outside/server/LocalServer.h"
#include "outside/server/routes/Routes.h"

namespace outside::test {

namespace proto = ::QELBase::Proto;

/// Counts answers and events, and releases every buffer.
class LibrariesTest : public testing::Test {
protected:
    LibrariesTest() : server({.residents = 3}) {
        server.Options().accounts->Set("ann", "secret");
        AddRoutes(server);
        server.Start();
        static int started;
        started = -1;
        frame_init(("{\"business_domain\":\"" + server.Url("") + "\",\"ak\":null}").c_str(),
                   [](int32_t code) { started = code; });
        frame_update();
        EXPECT_EQ(started, 0);
        world_init();
        world_set_event_callback(
            [](int32_t type, int32_t, int32_t, void* data, int32_t length, void* host) {
                auto& test = *static_cast<LibrariesTest*>(host);
                test.events.push_back(type);
                if (data) test.lastEvent[type].assign(static_cast<char*>(data), static_cast<size_t>(length));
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
    /// The message that a request brings.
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

    LocalServer server;
    std::vector<int> events;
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
    EXPECT_EQ(nearby->arraddorupdobjs_size() + nearby->bytesaddorupdobjs_size(), 3 + 1) << "with the guide";
    UntilEvent(26);
}

TEST_F(LibrariesTest, AWrongTokenIsRefused) {
    world_login_by_vrtoken("ann", "guess", 0, nullptr);
    UntilEvent(7);
    EXPECT_EQ(std::count(events.begin(), events.end(), 0), 0);
}

TEST_F(LibrariesTest, TheDoorAnswersAndAsksForNothingTwice) {
    qelb_answer_next("world_get_world_list", 5, "", 0);
    Ask<proto::SCWorldListRes>([&](result_cb cb) { world_get_world_list(cb, this); });
    EXPECT_EQ(status, 5);
    // Nobody is signed in, so there is no line: an answer comes all the same.
    Ask<proto::SCWorldListRes>([&](result_cb cb) { world_get_world_list(cb, this); });
    EXPECT_EQ(status, 3);
    qelb_push_event("world", 31, 77, 0, nullptr, 0);
    UntilEvent(31);
}

}  // namespace outside::test
