#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <thread>

#include "client/core/GlobalData.h"
#include "client/core/session/NetworkManager.h"
#include "client/entrance/Client.h"
#include "client/entrance/loading/SceneLoadingManager.h"
#include "client/framework/ServiceManager.h"
#include "engine/assets/Content.h"
#include "engine/audio/AudioSource.h"
#include "engine/base/Settings.h"
#include "engine/device/Files.h"
#include "engine/input/Input.h"
#include "engine/input/Robot.h"
#include "engine/media/web/WebPage.h"
#include "engine/physics/Physics.h"
#include "engine/render/Drawing.h"
#include "engine/render/animation/Animator.h"
#include "engine/scene/Application.h"
#include "engine/ui/Ui.h"
#include "outside/server/ClientFiles.h"
#include "outside/server/LocalServer.h"
#include "outside/server/cloud/CloudControl.h"
#include "outside/server/routes/Routes.h"

using Lines = std::vector<std::string>;

/// The local server, and a folder with all files that its clients need.
struct Site {
    Site() {
        StartServer({.contentFolder = BUILD_FOLDER "/content", .residents = 5});
        const std::filesystem::path content = folder / "content";
        const outside::ServerOptions& options = server->Options();
        std::filesystem::remove_all(folder);
        std::filesystem::create_directories(content / "config");
        const std::filesystem::path shipped = BUILD_FOLDER "/content";
        const auto link = [](const std::filesystem::path& from, const std::filesystem::path& to,
                             const char* except) {
            for (const auto& entry : std::filesystem::directory_iterator(from)) {
                if (entry.path().filename() != except)
                    std::filesystem::create_symlink(entry.path(), to / entry.path().filename());
            }
        };
        link(shipped, content, "config");
        link(shipped / "config", content / "config", "envConfig.json");
        outside::ServerOptions found = options;
        found.cloudPort = cloud->Port();
        outside::WriteClientFiles(content / "config", found);
        engine::JsonData deployment;
        deployment["accessKey"] = options.accessKey;
        deployment["secretKey"] = options.secretKey;
        deployment["accountKey"] = options.accountKey;
        deployment["analyticsKey"] = options.analyticsKey;
        engine::files::Write(folder / "deployment.json", deployment.Write(), 0600);
    }
    ~Site() { std::filesystem::remove_all(folder); }

    void StartServer(const outside::ServerOptions& options) {
        server.emplace(options);
        outside::AddRoutes(*server);
        cloud.emplace(*server, options.cloudPort);
        server->Start();
        outside::PushConfigurations(*server, *cloud);
    }
    /// Stops the server. Returns the options with which StartServer() starts it again, at the same addresses
    /// and with the same keys, but without any accounts.
    outside::ServerOptions StopServer() {
        outside::ServerOptions options = server->Options();
        options.accounts = std::make_shared<outside::Accounts>();
        options.cloudPort = cloud->Port();
        cloud.reset();
        server.reset();
        return options;
    }

    const std::filesystem::path folder =
        std::filesystem::path(testing::TempDir()) / ("ostrel-site-" + std::to_string(getpid()));
    std::optional<outside::LocalServer> server;
    std::optional<outside::CloudControl> cloud;
};

/// A complete client without a window, started from the boot scene.
class Client {
    using CoreEvent = Telvo::Zuzi::QEL::MetaCore::Message::CoreEvent;
    using GlobalData = Telvo::Zuzi::QEL::MetaCore::GlobalData;

public:
    /// The main world, and its spaces.
    static constexpr uint64_t MainWorld = 1, Square = 101, Garden = 102, Theatre = 103;

    Client(const std::filesystem::path& folder, const std::string& name) {
        engine::Settings& settings = engine::Settings::Get();
        settings.content = folder / "content";
        settings.data = folder / name;
        settings.user = name;
        settings.deployment = folder / "deployment.json";
        settings.log = "always";
        // Don't open the sound card.
        settings.headless = true;
        m_sink = engine::Logger::Shared().SetSink(
            [this](engine::Severity, std::string_view line) { log += std::string(line) + "\n"; });
        // Begin at the real time, because the signatures of requests contain it.
        app.clock.SetManual(app.clock.UtcMilliseconds());
        engine::assets::Start(app);
        engine::input::Start(app);
        engine::physics::Start(app);
        engine::animation::Start(app);
        engine::ui::Start(app);
        engine::render::RegisterRenderTypes();
        engine::audio::Start(app);
        engine::web::Start(app);
        app.AddStep(engine::FrameMoment::Devices, [this] { m_user.Update(); });
        static const bool registered = (Telvo::Zuzi::QEL::RegisterClient(), true);
        EXPECT_TRUE(registered);
        for (const char* topic : {"NewCoreEvent", "NewInternalCoreEvent"}) {
            const auto hear = [this](const engine::Message& message) {
                if (const auto event = message.payload.GetShared<CoreEvent>()) heard.push_back(*event);
            };
            app.bus.Subscribe(topic, hear, true);
        }
        app.bus.Subscribe(
            Telvo::Zuzi::QEL::Loading::LoadingMessages::OnLoadingPanelEnd, [this](bool) { m_arrived = true; },
            true);
        engine::LoadScene("Boot", engine::SceneMode::Single);
    }
    ~Client() {
        engine::Scenes::Get().DestroyAll();
        Telvo::APPFramework::ServiceManager::ClearService();
        GlobalData::Instance().Me = nullptr;
        GlobalData::Instance().SetIsLogin(false);
        engine::web::Stop();
        engine::audio::Stop();
        engine::Logger::Shared().SetSink(m_sink);
    }

    void Run(double seconds) {
        const double end = app.clock.Time() + seconds;
        while (app.clock.Time() < end) app.RunFrame();
    }
    /// Runs frames until `done` returns true, about as fast as in real time, so that the server can keep up.
    /// Throws after a minute; `what` is for the error's text.
    void Until(const std::string& what, const std::function<bool()>& done) {
        const auto limit = std::chrono::steady_clock::now() + std::chrono::seconds(60);
        while (!done()) {
            if (std::chrono::steady_clock::now() > limit)
                throw std::runtime_error("waited in vain for: " + what + "\n" + log);
            app.RunFrame();
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        }
    }
    size_t Count(const std::string& event) const {
        return static_cast<size_t>(std::count_if(heard.begin(), heard.end(),
                                                 [&](const CoreEvent& one) { return one.type == event; }));
    }
    void UntilHeard(const std::string& event) {
        Until(event, [&] { return Count(event) > 0; });
    }
    /// Forgets the events so far, and asks the server to let the user into a space of the main world.
    void GoTo(uint64_t space) {
        heard.clear();
        Telvo::Zuzi::QEL::MetaCore::NetworkManager::Instance()->EnterScene(MainWorld, space, /*zoneId=*/0,
                                                                           nullptr);
    }
    /// Waits until the loading screen has closed and the user can walk.
    void AwaitWalking() {
        Until("the end of the loading screen", [this] { return m_arrived; });
    }
    /// Returns those of `events` that the client has posted, in the order of their first occurrence.
    Lines FirstTimes(const Lines& events) const {
        Lines found;
        for (const CoreEvent& event : heard) {
            const auto has = [&](const Lines& list) {
                return std::find(list.begin(), list.end(), event.type) != list.end();
            };
            if (has(events) && !has(found)) found.push_back(event.type);
        }
        return found;
    }

    std::string log;
    /// All events that the client has posted since the test has last cleared them.
    std::vector<CoreEvent> heard;
    engine::Application app;

private:
    bool m_arrived = false;
    /// Presses buttons as a user would: agrees to the terms of use, enters as a visitor, and closes windows
    /// that open by themselves.
    engine::ui::Robot m_user{"", engine::files::Read(BUILD_FOLDER "/content/config/usual.robot")};
    engine::Logger::Sink m_sink;
};
