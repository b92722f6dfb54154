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

/// Fixture with a server that answers every POST request with `status` and `answer`. The clock starts in
/// 2023. At the end, the log must not contain any photo, sentence or token.
class ClientsTest : public testing::Test {
protected:
    ClientsTest() {
        app.clock.SetManual(1'700'000'000'400);
        m_sink = engine::Logger::Shared().SetSink(
            [this](engine::Severity, std::string_view line) { log += std::string(line) + "\n"; });
        server.Route("POST", "/*", [this](const outside::Request&, outside::Reply reply) {
            reply.Status(status).Send(answer);
        });
        server.Start();
        const std::string file = testing::TempDir() + "ostrel-makers.json";
        engine::files::Write(file, R"({"photoSalt":"5","sentenceSalt":"00000000000000000000000000000000"})");
        engine::Settings::Get().deployment = file;
    }
    ~ClientsTest() override {
        engine::Logger::Shared().SetSink(m_sink);
        engine::files::Remove(engine::Settings::Get().deployment);
        engine::Settings::Get().deployment.clear();
        for (const char* secret : {"UE5H", "PNG", "token-", "毛衣"}) {
            EXPECT_THAT(log, testing::Not(testing::HasSubstr(secret)));
        }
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
    int status = 200;
    std::string answer;
    outside::LocalServer server;

private:
    engine::Logger::Sink m_sink;
};

}  // namespace LOM::test
