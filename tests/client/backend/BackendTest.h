#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <ctime>
#include <thread>

#include "client/backend/Assembly.h"
#include "client/backend/HttpProtocol.h"
#include "client/backend/IRestApiManager.h"
#include "client/framework/App.h"
#include "engine/base/JsonData.h"
#include "engine/base/Settings.h"
#include "engine/device/Files.h"
#include "engine/scene/Application.h"
#include "outside/server/ClientFiles.h"
#include "outside/server/LocalServer.h"
#include "outside/server/routes/Routes.h"

namespace Telvo::Zuzi::QEL::test {

using APPFramework::ServiceManager;
using Environment::Protocol::IEnvironmentManager;
using RestApi::Protocol::RestApiManager;
using Lines = std::vector<std::string>;

/// Fixture with the client's back-end services and a local server. Time passes only in app.RunFrame(). At the
/// end, no log may contain any of the `secrets`.
class BackendTest : public testing::Test {
protected:
    BackendTest() {
        std::string pattern = testing::TempDir() + "ostrel-backend-XXXXXX";
        root = mkdtemp(pattern.data());
        engine::Settings::Get().data = root + "/data";
        engine::Settings::Get().content = root;
        engine::Settings::Get().deployment = root + "/server.json";
        app.clock.SetManual(std::time(nullptr) * 1000);
        m_sink = engine::Logger::Shared().SetSink([this](engine::Severity severity, std::string_view line) {
            log += std::string(line) + "\n";
            if (severity != engine::Severity::Log) errors.emplace_back(line);
        });
        ServiceManager::RegisterServiceByAssembly(RestApi::BackendServices());
        AddRoutes(server);
        server.Start();
        keys = server.Options();
        RestApiManager::SetAppId(keys.accessKey);
        RestApiManager::SetAppSecretId(keys.secretKey);
        secrets.push_back(keys.secretKey);
        UseServer(keys);
    }
    ~BackendTest() override {
        std::lock_guard lock(logMutex);
        for (const std::string& secret : secrets) {
            EXPECT_THAT(log + serverLog, testing::Not(testing::HasSubstr(secret))) << "a secret in a log";
        }
        ServiceManager::ClearService();
        engine::Logger::Shared().SetSink(m_sink);
        engine::Settings::Get() = m_settings;
        engine::files::Remove(root);
    }

    void UseServer(const outside::ServerOptions& options) {
        outside::WriteClientFiles(root + "/config", options);
        const auto environments = ServiceManager::Get<IEnvironmentManager>();
        environments->SetEnvironment(Environment::Protocol::ONLINE_ENVIRONMENT);
        Run(environments->InitLocalConfig());
    }

    /// Runs frames until `done` returns true, without advancing the clock. Returns false after about ten
    /// seconds.
    bool Await(const std::function<bool()>& done) {
        for (int i = 0; i < 10000; ++i) {
            if (done()) return true;
            app.RunFrame(0);
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        return false;
    }
    void Run(engine::Task<> task) {
        const auto handle = APPFramework::Utility::App::Instance()->StartTask(std::move(task));
        EXPECT_TRUE(Await([&] { return !handle.Running(); }));
    }

    std::string root, log;
    Lines errors, secrets;
    engine::Application app;
    /// The server's log. Declared before `server`, which writes to it until it's destroyed.
    std::string serverLog;
    std::mutex logMutex;
    outside::LocalServer server{{.log = [this](const std::string& line) {
        std::lock_guard lock(logMutex);
        serverLog += line + "\n";
    }}};
    outside::ServerOptions keys;

private:
    const engine::Settings m_settings = engine::Settings::Get();
    engine::Logger::Sink m_sink;
};

}  // namespace Telvo::Zuzi::QEL::test
