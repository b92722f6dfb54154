#include <spawn.h>
#include <sys/wait.h>

#include <set>
#include <thread>

#include "bench/Benchmark.h"
#include "bench/session/Social.h"
#include "client/core/GlobalData.h"
#include "client/core/session/NetworkManager.h"
#include "client/world/Assembly.h"
#include "client/world/protocol/IFrameService.h"
#include "client/world/protocol/IFriendService.h"
#include "client/world/protocol/IMessageService.h"
#include "client/world/protocol/IWorldService.h"
#include "client/world/replica/PlayerInfo.h"
#include "outside/server/LocalServer.h"
#include "outside/server/routes/Routes.h"
#include "session/TextField.h"
#include "tests/client/ui/UiTest.h"

// Measures the time from a click on the chat's send button until the other user sees the message. Each of the
// two users is a process with the shipped social panel and the native libraries. One of the processes also
// runs the local server.

namespace {

using namespace Telvo::Zuzi::QEL;
using Hotfix::SocialPanel;
using Telvo::APPFramework::ServiceManager;
using Steady = std::chrono::steady_clock;

constexpr const char* Name = "message-delivery";
/// Environment variable with the server's address, for the process that sends the messages.
constexpr const char* ServerVariable = "BENCH_SERVER";
constexpr size_t Deliveries = 15;

/// A client that is in a space and has the conversation with the user `other` open.
class Person : UI::UiTest {
    /// Returns a handler for any request, which counts the responses and throws if the request has failed.
    auto CountingHandler() {
        return [this](int32_t status, const auto&...) {
            if (status != 0) throw std::runtime_error("A request failed: " + engine::ToText(status));
            ++m_responses;
        };
    }

public:
    Person(const std::string& server, const std::string& name, const std::string& other) : UiTest("desktop") {
        ServiceManager::RegisterServiceByAssembly(World::WorldServices());
        m_frame = ServiceManager::Get<Frame::Protocol::IFrameService>();
        m_world = ServiceManager::Get<World::Protocol::IWorldService>();
        m_frame->Init({.business_domain = server}, CountingHandler());
        AwaitResponses(1);
        m_world->Init();
        ServiceManager::Get<World::Protocol::IFriendService>()->Init();
        ServiceManager::Get<World::Protocol::IMessageService>()->Init();
        engine::SceneObject* client = engine::SceneObject::Create("Client");
        client->AddComponent<MetaCore::NetworkManager>();
        bench::AddSocial(*client);
        Enter(name);
        MetaCore::GlobalData::SendCoreEvent(MetaCore::Message::CoreEventType::EnterWorldSpaceSuccessed);
        // Wait until the other user is nearby, and open the conversation with them.
        uint64_t role = 0;
        Until([&] {
            for (const auto& [id, player] : m_world->GetNearbyPlayerDictionary())
                if (player->Name == other) role = id;
            return role != 0;
        });
        SocialPanel::OpenTalk(role, other);
        Until([] { return bool(SocialPanel::Find()); });
    }
    ~Person() override {
        ServiceManager::Get<World::Protocol::IMessageService>()->Uninit();
        ServiceManager::Get<World::Protocol::IFriendService>()->Uninit();
        m_world->Uninit();
        m_frame->Uninit();
        engine::Scenes::Get().DestroyAll();
        ServiceManager::ClearService();
    }

    /// Runs 60 frames per second until `done` returns true. Throws after 20 seconds.
    void Until(const std::function<bool()>& done) {
        const auto limit = Steady::now() + std::chrono::seconds(20);
        while (!done()) {
            const auto next = Steady::now() + std::chrono::microseconds(16'667);
            if (next > limit) throw std::runtime_error("Timed out while waiting for the other user");
            m_frame->Update();
            app->RunFrame(1.0 / 60);
            if (done()) return;
            std::this_thread::sleep_until(next);
        }
    }
    /// Runs frames for this long.
    void Wait(double seconds) {
        const double end = app->clock.Time() + seconds;
        Until([&] { return app->clock.Time() >= end; });
    }

    /// Types a message and presses the send button.
    void Send(const std::string& text) {
        Hotfix::TalkPage& page = *SocialPanel::Find()->talk;
        Hotfix::SetTextIn(*page.field, text);
        page.send->Press();
    }
    /// Returns the other user's messages, as far as the panel shows them.
    static std::vector<std::string> Read() {
        std::vector<std::string> texts;
        const engine::SceneObject& column = SocialPanel::Find()->talk->column->Owner();
        for (const auto* line : column.GetComponentsBelow<Hotfix::MessageLine>())
            if (line->Owner().Active() && line->ShownLine() && !line->ShownLine()->isOwn)
                texts.push_back(line->text->Text());
        return texts;
    }

private:
    void TestBody() override {}

    /// Waits for the responses to this number of requests.
    void AwaitResponses(int count) {
        Until([&] { return m_responses == count; });
        m_responses = 0;
    }

    /// Logs in as the user `name`, creates their role, and enters the first space.
    void Enter(const std::string& name) {
        using enum World::Protocol::WorldEventType;
        std::set<World::Protocol::WorldEventType> heard;
        const auto hear = [&](World::Protocol::WorldEventType type, const auto&...) { heard.insert(type); };
        const engine::Subscription events = m_world->WorldEvent().Subscribe(hear);
        m_world->Login(name, "token of " + name, false, std::nullopt);
        Until([&] { return heard.contains(LOGIN_SUCCESS); });
        m_world->CreateRole(name, 1, 1, 0, {}, "", std::nullopt, CountingHandler());
        m_world->GetRoleList(CountingHandler());
        AwaitResponses(2);
        uint64_t world = 0, space = 0;
        m_world->GetWorldList([&](int32_t, const auto& list) { world = list->List->at(0)->Id; });
        Until([&] { return world != 0; });
        m_world->GetSpaceList(world, [&](int32_t, const auto& list) { space = list->List->at(0)->Id; });
        Until([&] { return space != 0; });
        m_world->EnterWorld(world, space, 0, std::nullopt, CountingHandler());
        Until([&] { return heard.contains(ENTER_WORLD_SUCCESS); });
        m_world->ActiveRole(CountingHandler());
        AwaitResponses(2);
    }

    std::shared_ptr<Frame::Protocol::IFrameService> m_frame;
    std::shared_ptr<World::Protocol::IWorldService> m_world;
    /// Number of responses since the last AwaitResponses().
    int m_responses = 0;
};

/// Sends messages whose text is the time at which they were sent, so that the receiver can measure the delay.
void SendMessages(const std::string& server) {
    Person ann(server, "Ann", "Bob");
    ann.Until([] { return !Person::Read().empty(); });
    for (size_t i = 0; i < Deliveries; ++i) {
        ann.Wait(0.5);
        // Wait a little longer each time, so that the messages arrive at different moments of the receiver's
        // frame.
        std::this_thread::sleep_for(std::chrono::milliseconds(i));
        ann.Send(engine::ToText(Steady::now().time_since_epoch().count()));
    }
    ann.Wait(1);
}

/// Measures the median time from sending a message until the other user sees it.
const bench::Benchmark delivery(Name, [] {
    // This is the second process, which the code below has started.
    if (const char* server = std::getenv(ServerVariable)) return SendMessages(server);

    outside::LocalServer server({.residents = 0, .queue = 0});
    for (const std::string name : {"Ann", "Bob"}) server.Options().accounts->Set(name, "token of " + name);
    outside::AddRoutes(server);
    server.Start();

    setenv(ServerVariable, server.Url("").c_str(), 1);
    const char* arguments[] = {"bench", Name, nullptr};
    pid_t ann = 0;
    if (posix_spawn(&ann, "/proc/self/exe", nullptr, nullptr, const_cast<char**>(arguments), environ) != 0)
        throw std::runtime_error("Can't start the process for Ann");
    unsetenv(ServerVariable);

    std::vector<double> delays;
    {
        // Ann begins when she has seen the first message.
        Person bob(server.Url(""), "Bob", "Ann");
        bob.Send("hello");
        while (delays.size() < Deliveries) {
            bob.Until([&] { return Person::Read().size() > delays.size(); });
            const Steady::duration sent(std::stoll(Person::Read().back()));
            const std::chrono::duration<double, std::milli> delay = Steady::now().time_since_epoch() - sent;
            delays.push_back(delay.count());
        }
    }
    waitpid(ann, nullptr, 0);
    // Report the median.
    std::ranges::nth_element(delays, delays.begin() + Deliveries / 2);
    bench::Report("message-delivery-50-ms", delays[Deliveries / 2] / 50, 1);
});

}  // namespace
