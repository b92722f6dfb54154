#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "client/framework/App.h"
#include "engine/base/JsonData.h"
#include "engine/base/Settings.h"
#include "engine/device/Files.h"
#include "engine/scene/Application.h"
#include "outside/server/LocalServer.h"

namespace LOM::test {

/// Makes a client's constructor public, so that each test has its own client without earlier results.
template <typename Client>
struct TestClient : Client {
    explicit TestClient(std::string url) : Client(std::move(url)) {}
};

/// Fixture with a server that answers every POST request with `responseStatus` and `response`. At the end,
/// the log must not contain any photo, sentence or token.
class ClientsTest : public testing::Test {
protected:
    ClientsTest() {
        app.clock.SetManual();
        m_sink = engine::Logger::Shared().SetSink(
            [this](engine::Severity, std::string_view line) { log += std::string(line) + "\n"; });
        server.Route("POST", "/*", [this](const outside::Request&, outside::Reply reply) {
            reply.Status(responseStatus).Send(response);
        });
        server.Start();
        engine::Settings::Get().deployment = testing::TempDir() + "ostrel-makers.json";
        WriteSettings("{}");
    }
    ~ClientsTest() override {
        engine::Logger::Shared().SetSink(m_sink);
        engine::files::Remove(engine::Settings::Get().deployment);
        engine::Settings::Get().deployment.clear();
        for (const char* secret : {"UE5H", "PNG", "token-", "longer hair", "毛衣"}) {
            EXPECT_THAT(log, testing::Not(testing::HasSubstr(secret)));
        }
    }

    /// Writes the file from which clients read their salts.
    static void WriteSettings(const std::string& json) {
        engine::files::Write(engine::Settings::Get().deployment, json);
    }
    engine::TaskHandle Start(engine::Task<> task) {
        return Telvo::APPFramework::Utility::App::Instance()->StartTask(std::move(task));
    }
    void Await(const engine::TaskHandle& handle) {
        for (int i = 0; handle.Running() && i < 10000; ++i) {
            app.RunFrame(0);
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        EXPECT_FALSE(handle.Running());
    }
    void Run(engine::Task<> task) { Await(Start(std::move(task))); }
    /// Returns the body of the last request.
    std::string LastRequestBody() const { return server.Requests().back().body; }

    engine::Application app;
    std::string log;
    int responseStatus = 200;
    std::string response;
    outside::LocalServer server;

private:
    engine::Logger::Sink m_sink;
};

}  // namespace LOM::test
