#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <thread>

#include "client/core/GlobalData.h"
#include "client/core/objects/NetworkPlayer.h"
#include "client/core/objects/NetworkSetting.h"
#include "client/core/session/NetworkManager.h"
#include "client/entrance/Client.h"
#include "client/entrance/MetaEntrance.h"
#include "client/framework/ServiceManager.h"
#include "client/protocol/world_protocal_define.pb.h"
#include "engine/assets/Content.h"
#include "engine/audio/AudioSource.h"
#include "engine/base/Settings.h"
#include "engine/device/Files.h"
#include "engine/input/Input.h"
#include "engine/physics/Physics.h"
#include "engine/render/Drawing.h"
#include "engine/render/animation/Animator.h"
#include "engine/scene/Application.h"
#include "outside/libs/include/qelb_door.h"
#include "outside/server/LocalServer.h"
#include "outside/server/routes/Routes.h"

// The whole client without a window, from the boot scene to the square, against the local server.

namespace Telvo::Zuzi::QEL::MetaEntrance {

namespace fs = std::filesystem;
using MetaCore::GlobalData;
using MetaCore::NetworkManager;
using MetaCore::NetworkSetting;
using Lines = std::vector<std::string>;

class StartTest : public testing::Test {
protected:
    StartTest() {
        outside::AddRoutes(server);
        server.Start();
        Ship();
        m_sink = engine::Logger::Shared().SetSink(
            [this](engine::Severity, std::string_view line) { log += std::string(line) + "\n"; });
        // Signatures carry the time.
        app.clock.SetManual(app.clock.UtcMilliseconds());
        engine::assets::Start(app);
        engine::input::Start(app);
        engine::physics::Start(app);
        engine::animation::Start(app);
        engine::render::RegisterRenderTypes();
        engine::audio::Start(app);
        static const bool registered = (RegisterClient(), true);
        EXPECT_TRUE(registered);
        app.bus.Subscribe(
            "NewCoreEvent", [this](const auto& message) { Hear(message); }, true);
        app.bus.Subscribe(
            "NewInternalCoreEvent", [this](const auto& message) { Hear(message); }, true);
    }
    ~StartTest() override {
        engine::Scenes::Get().DestroyAll();
        APPFramework::ServiceManager::ClearService();
        GlobalData::Instance().Me = nullptr;
        GlobalData::Instance().SetIsLogin(false);
        engine::audio::Stop();
        engine::Logger::Shared().SetSink(m_sink);
    }

    /// What the build ships, with the addresses and keys of this server.
    void Ship() {
        const fs::path content = m_folder / "content";
        fs::create_directories(content / "config");
        for (const auto& entry : fs::directory_iterator(BUILD_FOLDER "/content")) {
            if (entry.path().filename() != "config")
                fs::create_symlink(entry.path(), content / entry.path().filename());
        }
        engine::JsonData environment, deployment;
        environment["id"] = 7;
        for (const char* name : {"bussiness_domain", "apigateway_domain", "vr_server_login_domain",
                                 "vr_server_anonymous_login_domain"})
            environment[name] = server.Url("");
        engine::JsonData table;
        table["envs"].Add(environment);
        engine::files::Write(content / "config/envConfig.json", table.Write());
        deployment["accessKey"] = server.Options().accessKey;
        deployment["secretKey"] = server.Options().secretKey;
        engine::files::Write(m_folder / "deployment.json", deployment.Write(), 0600);

        engine::Settings& settings = engine::Settings::Get();
        settings.content = content;
        settings.data = m_folder / "data";
        settings.deployment = m_folder / "deployment.json";
        settings.log = "always";
    }

    void Hear(const engine::Message& message) {
        const auto event = message.payload.Record<MetaCore::Message::CoreEvent>();
        if (!event) return;
        heard.push_back(event->type);
        if (const auto ban = event->data.Record<MetaCore::Message::VoiceForbid>())
            bans.push_back(engine::Format("{0} {1} {2}", ban->forbid, ban->num, ban->countdown));
    }
    void Run(double seconds) {
        const double end = app.clock.Time() + seconds;
        while (app.clock.Time() < end) app.Step();
    }

    /// Frames at about their real length, so that the server can keep up.
    void Until(const char* what, const std::function<bool()>& done) {
        const auto limit = std::chrono::steady_clock::now() + std::chrono::seconds(60);
        while (!done() && std::chrono::steady_clock::now() < limit) {
            app.Step();
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        }
        ASSERT_TRUE(done()) << what << "\n" << log;
    }
    void UntilHeard(const std::string& event) {
        Until(event.c_str(), [&] { return std::count(heard.begin(), heard.end(), event) > 0; });
    }

    const fs::path m_folder = fs::path(testing::TempDir()) / "ostrel-start";
    struct Clean {
        explicit Clean(const fs::path& folder) : folder(folder) { fs::remove_all(folder); }
        ~Clean() { fs::remove_all(folder); }
        fs::path folder;
    } m_clean{m_folder};
    outside::LocalServer server{{.contentFolder = BUILD_FOLDER "/content", .residents = 5}};
    std::string log;
    Lines heard, bans;
    engine::Application app;

private:
    engine::Logger::Sink m_sink;
};

/// The events of `expected` that were heard, in the order heard, each at its first time.
Lines FirstTimes(const Lines& heard, const Lines& expected) {
    Lines found;
    for (const std::string& event : heard) {
        const auto has = [&](const Lines& list) {
            return std::find(list.begin(), list.end(), event) != list.end();
        };
        if (has(expected) && !has(found)) found.push_back(event);
    }
    return found;
}

TEST_F(StartTest, FromTheFirstFrameToTheOthersOnTheSquare) {
    qelb_fail_starts(2, 5);
    engine::LoadScene("Boot", engine::SceneMode::Single);
    UntilHeard("NewPlayerAdd");

    const Lines road = {"QueueProgress",       "Connected",  "LoginSuccessed", "EnterWorldSpaceSuccessed",
                        "SpaceParamChangeUpd", "EnterSpace", "NewPlayerAdd"};
    EXPECT_EQ(FirstTimes(heard, road), road);
    Until("all are there", [&] { return NetworkSetting::Instance()->GetAllPlayer().size() == 5; });

    const auto me = GlobalData::Instance().Me;
    ASSERT_TRUE(me && me->Avatar);
    engine::Transform& rig = engine::Scenes::Get().Find("Player")->Transform();
    const engine::Vector3 start = rig.Position();
    EXPECT_EQ(me->Avatar->Transform().Position(), start);
    engine::Input::Get().SetKey(engine::ui::KeyCode('w'), true);
    Run(1);
    engine::Input::Get().SetKey(engine::ui::KeyCode('w'), false);
    app.Step();
    EXPECT_NEAR(Distance(me->Avatar->Transform().Position(), start), 2, 0.1f);

    // The account signs in elsewhere, and this client leaves it at that.
    heard.clear();
    QELBase::Proto::SCInteractionUpd replaced;
    replaced.set_strcmd("$replace_logout");
    const std::string bytes = replaced.SerializeAsString();
    qelb_push_event("world", 14, 0, 0, bytes.data(), static_cast<int32_t>(bytes.size()));
    UntilHeard("Disconnected");
    Run(10);
    EXPECT_EQ(heard.back(), "Disconnected");

    const GlobalData& data = GlobalData::Instance();
    for (const std::string& secret : {server.Options().secretKey, *data.vr_token, std::string("bigworld")})
        EXPECT_EQ(log.find(secret), log.npos) << "a secret stands in the log";
}

TEST_F(StartTest, BansEndRisksAreToldAndAResetForgetsTheAccount) {
    engine::LoadScene("Boot", engine::SceneMode::Single);
    UntilHeard("EnterSpace");
    NetworkManager& session = *NetworkManager::Instance();

    // A ban of two seconds, and one that is met at the next entry.
    QELBase::Proto::SCChatForbidRes ban;
    ban.set_forbidcnt(1);
    ban.set_unforbidtime(static_cast<uint32_t>(session.GetTimeStamp() / 1000 + 2));
    const std::string bytes = ban.SerializeAsString();
    qelb_answer_next("world_chat_forbid", 0, bytes.data(), static_cast<int32_t>(bytes.size()));
    session.ChatForbid("words", nullptr);
    app.Step();
    Run(2.9);
    EXPECT_EQ(bans, Lines{"True 1 2"});
    Run(0.2);
    EXPECT_EQ(bans, (Lines{"True 1 2", "False 1 0"}));
    const auto entry = std::make_shared<MetaCore::Defines::EnterWorldUpd>();
    entry->World = session.CurrentWorld;
    entry->Space = session.CurrentSpace;
    entry->ResourcesName = "Plaza";
    entry->UnForbidTime = 2;
    session.OnReceiveData(MetaCore::Defines::WorldEventType::ENTER_WORLD_SUCCESS, {}, 0, entry);
    Run(3.1);
    EXPECT_EQ(bans.size(), 3u);

    engine::Scenes::Get().Find("Player")->Transform().SetPosition({1, 2.5f, -3});
    EXPECT_EQ(MetaEntrance::GetPlayerPosition(), "1.00_2.50_-3.00");
    EXPECT_TRUE(MetaEntrance::GetRiskJson(false).starts_with("{\"z\":"));
    EXPECT_TRUE(MetaEntrance::GetRiskJson(true).starts_with("{\"c\":"));

    GlobalData& data = GlobalData::Instance();
    const auto token = data.vr_token;
    EXPECT_FALSE(data.mapCurrency.empty());
    MetaEntrance::Instance()->Initialize(true);
    EXPECT_TRUE(data.mapCurrency.empty());
    EXPECT_EQ(data.vr_token, token);
    MetaEntrance::Instance()->Initialize(false);
    EXPECT_EQ(data.vr_token, "");
}

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
