#include <chrono>
#include <thread>

#include "bench/Benchmark.h"
#include "client/backend/Assembly.h"
#include "client/backend/HttpProtocol.h"
#include "client/backend/IRestApiManager.h"
#include "client/entrance/MetaLogic.h"
#include "client/framework/App.h"
#include "client/voice/chat/Assembly.h"
#include "engine/base/JsonData.h"
#include "engine/base/Log.h"
#include "engine/base/Settings.h"
#include "engine/device/Files.h"
#include "engine/scene/Application.h"
#include "outside/server/ClientFiles.h"
#include "outside/server/LocalServer.h"
#include "outside/server/routes/Routes.h"
#include "session/assistant/Assistant.h"

// Measures the time from a typed question to the first sound of the assistant's answer. Uses the real client,
// server and voice.

namespace {

using namespace Telvo::Zuzi::QEL;
using Telvo::APPFramework::ServiceManager;
using Steady = std::chrono::steady_clock;

/// A client with only the parts that the assistant needs, and its own server.
class AssistantClient {
public:
    AssistantClient() {
        engine::Logger::Shared().SetFilter(engine::Severity::Error);
        AddRoutes(m_server);
        m_server.Start();
        const outside::ServerOptions& own = m_server.Options();
        outside::WriteClientFiles(m_folder + "/config", own);
        engine::JsonData deployment;
        deployment["smartChatSkillId"] = own.smartChatSkillId;
        engine::files::Write(m_folder + "/server.json", deployment.Write());
        engine::audio::Start(app);
        ServiceManager::RegisterServiceByAssembly(RestApi::BackendServices());
        ServiceManager::RegisterServiceByAssembly(AIChat::AIChatServices());
        RestApi::Protocol::RestApiManager::SetAppId(own.accessKey);
        RestApi::Protocol::RestApiManager::SetAppSecretId(own.secretKey);
        const auto environments = ServiceManager::Get<Environment::Protocol::IEnvironmentManager>();
        environments->SetEnvironment(Environment::Protocol::ONLINE_ENVIRONMENT);
        const auto readingServers =
            Telvo::APPFramework::Utility::App::Instance()->StartTask(environments->InitLocalConfig());
        Await([&] { return !readingServers.Running(); });
        engine::SceneObject::Create("Logic")->AddComponent<MetaEntrance::MetaLogic>();
        m_assistant = engine::SceneObject::Create("Module")->AddComponent<Hotfix::Assistant>();
        app.RunFrame();
    }
    ~AssistantClient() {
        engine::Scenes::Get().DestroyAll();
        ServiceManager::ClearService();
        engine::audio::Stop();
        engine::Settings::Get() = m_originalSettings;
        engine::files::Remove(m_folder);
    }

    /// Asks a question, and returns the seconds until the first sound of the answer.
    double Ask(const std::string& question) {
        const auto start = Steady::now();
        m_assistant->Ask(question);
        Await([&] {
            const auto voice = m_assistant->Owner().GetComponent<engine::AudioSource>();
            return voice && voice->IsPlaying();
        });
        return std::chrono::duration<double>(Steady::now() - start).count();
    }

private:
    /// Runs frames until `done` returns true. Throws after 20 seconds.
    template <typename Done>
    void Await(const Done& done) {
        const auto end = Steady::now() + std::chrono::seconds(20);
        while (!done()) {
            if (Steady::now() > end) throw std::runtime_error("Timed out while waiting for the assistant");
            app.RunFrame();
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        }
    }
    /// Creates a temporary folder for all files of client and server, and makes the settings use it. Returns
    /// its path.
    std::string MakeFolder() {
        char pattern[] = "/tmp/ostrel-bench-XXXXXX";
        const std::string folder = mkdtemp(pattern);
        engine::Settings& settings = engine::Settings::Get();
        settings.headless = true;
        settings.content = folder;
        settings.data = folder + "/data";
        settings.deployment = folder + "/server.json";
        return folder;
    }

    /// The settings before MakeFolder() changes them.
    const engine::Settings m_originalSettings = engine::Settings::Get();
    const std::string m_folder = MakeFolder();
    engine::Application app;
    outside::LocalServer m_server;
    Hotfix::Assistant* m_assistant;
};

/// Measures the time from a question until the first sound of the assistant's answer.
const bench::Benchmark answer("answer", [] {
    AssistantClient client;
    double best = 1e9;
    for (int i = 0; i < 5; ++i) best = std::min(best, client.Ask("喷泉在哪里？"));
    constexpr double GoalSeconds = 0.5;
    bench::Report("question-to-first-sound", best / GoalSeconds, 1);
});

}  // namespace
