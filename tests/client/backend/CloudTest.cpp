#include "client/backend/ICloudControllerManager.h"
#include "client/protocol/ConnectService.h"
#include "engine/scene/MessageBus.h"
#include "outside/server/cloud/CloudControl.h"
#include "tests/client/backend/BackendTest.h"

namespace Telvo::Zuzi::QEL::test {

using CloudController::Protocol::GRPCChannelStatusMsg;
using CloudController::Protocol::ICloudControllerManager;
using Com::Telvo::Vask::Proto::Lib::TaskRequest;
using Com::Telvo::Vask::Proto::Lib::TaskResponse;
using outside::CloudControl;

/// Fixture with the client's cloud control, which isn't connected yet, and with a server for it. The server
/// pushes configuration texts, each with a name.
class CloudTest : public BackendTest {
protected:
    CloudTest() {
        for (const char* topic : {"Connected", "Disconnected"}) {
            app.bus.Subscribe(
                topic, [this](const engine::Message& message) { heard.push_back("bus: " + message.topic); },
                true);
        }
    }
    ~CloudTest() override { cloud->Dispose(); }

    void Connect(const std::string& secretKey) {
        cloud->Init({"127.0.0.1", service->Port()}, keys.accessKey, secretKey, /*channel=*/"1", ClientVersion,
                    "device", /*osVersion=*/"", "Android", Stage, /*clientHotFixVersion=*/"0.0.0.0");
    }
    /// Connects, and waits until the server has got the client's request.
    void ConnectToServer() {
        Connect(keys.secretKey);
        ASSERT_TRUE(Await([this] { return TakeHeard("bus: Connected"); }));
        ASSERT_TRUE(Await([this] { return !service->Requests().empty(); }));
    }
    /// Waits until the stream to the server has ended, and until everybody has been told.
    void AwaitEndOfStream() {
        EXPECT_TRUE(Await([this] { return !cloud->IsStarted(); }));
        for (int i = 0; i < 5; ++i) app.RunFrame(0);
    }
    /// Advances the client's clock, with ten frames a second.
    void RunFrames(double seconds) {
        for (int i = 0; i < std::lround(seconds * 10); ++i) app.RunFrame(0.1);
    }

    /// Returns a callback that adds a line to `heard`: "WHO: TEXT", or "WHO: no text" for an empty text. If
    /// the status is Disconnected, the line ends with ", disconnected".
    ICloudControllerManager::Callback AddToHeardAs(const std::string& who) {
        return [this, who](const std::string& text, GRPCChannelStatusMsg status) {
            const bool isConnected = status == GRPCChannelStatusMsg::Connected;
            heard.push_back(who + ": " + (text.empty() ? "no text" : text) +
                            (isConnected ? "" : ", disconnected"));
        };
    }
    void RequestText(const std::string& name) { cloud->GetCloudControl(name, AddToHeardAs(name)); }
    void SubscribeTo(const std::string& name) { cloud->Subscribe(name, AddToHeardAs(name)); }
    /// Removes the line from `heard`. Returns false if it isn't there.
    bool TakeHeard(const std::string& line) {
        const auto found = std::find(heard.begin(), heard.end(), line);
        if (found == heard.end()) return false;
        heard.erase(found);
        return true;
    }

    /// Pushes a text, and waits until it has arrived.
    void PushText(const std::string& name, const std::string& text) {
        service->Push(name, text);
        AwaitPushes();
    }
    /// Pushes a task, an entry of the remote configuration, to the client. `text` is the configuration itself
    /// or, with the types Url and OtherUrl, the URL from which the client has to download it. If `type` is
    /// empty, the message has no type.
    void PushTask(const std::string& name, std::optional<int> type, const std::string& status,
                  const std::string& text) {
        TaskResponse response;
        auto& task = *response.mutable_task_info();
        task.set_config_name(name);
        if (type) task.set_task_type(*type);
        task.set_task_status(status);
        type == Content ? task.set_content(text) : task.set_url(text);
        service->PushBytes(response.SerializeAsString());
    }
    /// Waits until everything that was pushed so far has arrived.
    void AwaitPushes() {
        const std::string mark = "mark " + engine::ToText(++m_marks);
        service->Push(mark, "");
        EXPECT_TRUE(Await([&] { return cloud->CheckHasConfig(mark); }));
        app.RunFrame(0);
    }

    static constexpr const char *ClientVersion = "1.0.1", *Stage = "online";
    // Types and statuses of tasks.
    static constexpr int Url = 0, Content = 1, OtherUrl = 2, UnknownType = 3;
    static constexpr const char *Issued = "status_issueding", *Paused = "status_pause";

    std::unique_ptr<CloudControl> service = std::make_unique<CloudControl>(server);
    std::shared_ptr<ICloudControllerManager> cloud = ServiceManager::Get<ICloudControllerManager>();
    Lines heard;

private:
    int m_marks = 0;
};

// --- Texts

TEST_F(CloudTest, MissingTextIsReportedAfterTwoSilentSeconds) {
    RequestText("drink");
    ConnectToServer();
    RunFrames(/*seconds=*/1.9);
    EXPECT_EQ(heard, Lines{});
    RunFrames(/*seconds=*/0.3);
    EXPECT_EQ(std::exchange(heard, {}), Lines{"drink: no text"});

    // From now on, requests are told at once that a text is missing, but still wait for it.
    cloud->GetCloudControl("drink", AddToHeardAs("later request"));
    RequestText("food");
    EXPECT_EQ(std::exchange(heard, {}), (Lines{"later request: no text", "food: no text"}));
    PushText("drink", "tea");
    EXPECT_EQ(std::exchange(heard, {}), Lines{"later request: tea"});
    service.reset();
    AwaitEndOfStream();
    EXPECT_EQ(heard, (Lines{"food: no text, disconnected", "bus: Disconnected"}));
}

TEST_F(CloudTest, CallbacksMayRequestAnotherTextAndThrow) {
    // This callback passes itself to its next request.
    int calls = 0;
    ICloudControllerManager::Callback requestNext;
    requestNext = [&](const std::string&, GRPCChannelStatusMsg) {
        if (++calls < 3) cloud->GetCloudControl("text " + engine::ToText(calls), requestNext);
        throw std::runtime_error("on purpose");
    };
    cloud->GetCloudControl("drink", requestNext);
    RequestText("drink");
    RequestText("food");
    cloud->Subscribe("sugar", [&](const std::string&, GRPCChannelStatusMsg) { RequestText("salt"); });
    ConnectToServer();
    RunFrames(/*seconds=*/2.2);
    EXPECT_EQ(calls, 3);
    EXPECT_THAT(heard, testing::UnorderedElementsAre("drink: no text", "food: no text", "salt: no text"));
}

TEST_F(CloudTest, SubscribersGetLastTextOfFrameUntilTheyUnsubscribe) {
    const auto callback = AddToHeardAs("callback");
    cloud->Subscribe("drink", callback);
    cloud->Subscribe("food", callback);
    SubscribeTo("drink");
    ConnectToServer();

    service->Push("drink", "tea");
    service->Push("drink", "coffee");
    PushTask("food", Content, Paused, "rice");               // is stored, but hidden from subscribers
    PushTask("drink", UnknownType, Issued, "milk");          // is ignored
    service->PushBytes(TaskResponse().SerializeAsString());  // has no task
    // Wait without running frames, so that the next frame gets all messages together.
    std::this_thread::sleep_for(std::chrono::seconds(1));
    AwaitPushes();
    EXPECT_THAT(heard,
                testing::UnorderedElementsAre("callback: coffee", "drink: coffee", "callback: no text"));
    EXPECT_TRUE(cloud->CheckHasConfig("food"));

    heard.clear();
    cloud->UnSubscribe("drink", callback);
    PushText("drink", "water");
    PushText("food", "bread");
    EXPECT_EQ(heard, (Lines{"drink: water", "callback: bread"}));
}

TEST_F(CloudTest, TextIsDownloadedIfServerSendsItsUrl) {
    server.Route("GET", "/tea", [](const outside::Request&, outside::Reply reply) { reply.Send("tea"); });
    SubscribeTo("drink");
    ConnectToServer();
    const std::optional<int> noType;
    for (const std::optional<int> type : {std::optional(Url), std::optional(OtherUrl), noType}) {
        PushTask("drink", type, Issued, server.Url("/tea"));
        PushTask("drink", Url, "unknown status", server.Url("/nowhere"));  // is ignored
        AwaitPushes();
        EXPECT_TRUE(Await([&] { return TakeHeard("drink: tea"); }));
        EXPECT_FALSE(cloud->CheckHasTaskURL("drink"));
    }
    EXPECT_EQ(heard, Lines{});
}

TEST_F(CloudTest, FailedDownloadGivesEmptyText) {
    SubscribeTo("drink");
    ConnectToServer();
    server.AddFault("/silent", {.silent = true});
    PushTask("food", Url, Issued, server.Url("/silent"));
    const std::pair<const char*, std::string> cases[] = {
        {"no such page", server.Url("/nowhere")},
        {"a file of the client, which must not be read", "/etc/hostname"},
        {"another host without TLS", "http://192.0.2.1/text"},
    };
    for (const auto& [what, url] : cases) {
        PushTask("drink", Url, Issued, url);
        EXPECT_TRUE(Await([&] { return TakeHeard("drink: no text"); })) << what;
        EXPECT_FALSE(cloud->CheckHasConfig("drink")) << what;
    }
    // None of them took until the timeout, for which the download from the silent page is still waiting.
    EXPECT_TRUE(cloud->CheckHasTaskURL("food"));
}

TEST_F(CloudTest, EnvironmentTableIsReadFromCloudControl) {
    const auto environments = ServiceManager::Get<IEnvironmentManager>();
    environments->SetEnvironment(7);
    service->Push("envConfig", R"({"envs":[{"id":7,"bussiness_domain":"http://new"}]})");
    ConnectToServer();
    Run(environments->InitCloudConfig());
    EXPECT_EQ(environments->CurEnvironmentConfig()->bussiness_domain, "http://new");

    // The list of shipped entries stays as it was.
    for (const auto& entry : environments->ShippedConfigList())
        EXPECT_NE(entry->bussiness_domain, "http://new");
}

// --- The stream

TEST_F(CloudTest, ClientAnnouncesItsVersionAndStage) {
    ConnectToServer();
    EXPECT_EQ(server.OpenConnectionCount(), 1u);

    const std::string bytes = service->Requests().at(0);
    TaskRequest request;
    ASSERT_TRUE(request.ParseFromString(bytes));
    EXPECT_EQ(request.device_info().client_version(), ClientVersion);
    EXPECT_EQ(request.device_info().stage(), Stage);
    // The last field, with the number 2, is sent although it's empty.
    EXPECT_THAT(bytes, testing::EndsWith(std::string("\x12\0", 2)));
}

TEST_F(CloudTest, ReconnectReplacesRunningStream) {
    ConnectToServer();
    PushText("drink", "tea");

    // The client forgets the text, and gets it again.
    cloud->Reconnect();
    EXPECT_FALSE(cloud->CheckHasConfig("drink"));
    EXPECT_TRUE(Await([&] { return cloud->CheckHasConfig("drink"); }));
    EXPECT_TRUE(Await([&] { return TakeHeard("bus: Connected"); }));
    EXPECT_TRUE(cloud->IsStarted());
    EXPECT_EQ(heard, Lines{});  // the end of the old stream isn't reported

    cloud->Disconnect();
    EXPECT_FALSE(cloud->IsStarted());
    EXPECT_TRUE(Await([&] { return TakeHeard("bus: Disconnected"); }));
}

TEST_F(CloudTest, ReconnectFindsRestartedServer) {
    SubscribeTo("drink");
    RequestText("food");
    ConnectToServer();
    PushText("drink", "tea");
    EXPECT_EQ(std::exchange(heard, {}), Lines{"drink: tea"});

    // The server ends. The request is told, but not the subscriber.
    const uint16_t port = service->Port();
    service.reset();
    AwaitEndOfStream();
    EXPECT_EQ(heard, (Lines{"food: no text, disconnected", "bus: Disconnected"}));

    // There is no server yet, so reconnecting fails.
    cloud->Reconnect();
    AwaitEndOfStream();
    heard.clear();

    service = std::make_unique<CloudControl>(server, port);
    ASSERT_EQ(service->Port(), port);
    service->Push("drink", "coffee");
    cloud->Reconnect();
    EXPECT_FALSE(cloud->CheckHasConfig("drink"));
    EXPECT_TRUE(Await([&] { return heard.size() == 2; }));
    EXPECT_TRUE(cloud->IsStarted());
    EXPECT_THAT(heard, testing::UnorderedElementsAre("bus: Connected", "drink: coffee"));
}

TEST_F(CloudTest, RequestsAreAnsweredAfterServerHasEndedTheStream) {
    server.Route("GET", "/tea", [](const outside::Request&, outside::Reply reply) { reply.Send("tea"); });
    RequestText("drink");
    RequestText("food");
    ConnectToServer();
    PushTask("drink", Url, Issued, server.Url("/tea"));
    service->EndStreams(/*properly=*/true);
    AwaitEndOfStream();

    EXPECT_TRUE(Await([&] { return TakeHeard("drink: tea"); }));
    RunFrames(/*seconds=*/2.2);
    EXPECT_EQ(heard, Lines{"food: no text"});
}

TEST_F(CloudTest, FailedStreamIsReportedOnce) {
    const std::pair<const char*, std::function<void()>> faults[] = {
        {"an error of the server", [this] { service->EndStreams(/*properly=*/false); }},
        {"a damaged message", [this] { service->PushBytes("\x1A\x7F{"); }},
        {"too many messages during one frame",
         [this] {
             for (int i = 0; i < 3000; ++i) PushTask("flood", UnknownType, "", "");
             // Run no frame until the client has ended the stream.
             for (int i = 0; i < 10000 && server.OpenConnectionCount() > 0; ++i)
                 std::this_thread::sleep_for(std::chrono::milliseconds(1));
         }},
    };
    for (const auto& [what, causeFault] : faults) {
        service = std::make_unique<CloudControl>(server);
        RequestText("drink");
        ConnectToServer();
        causeFault();
        AwaitEndOfStream();
        EXPECT_EQ(std::exchange(heard, {}), (Lines{"drink: no text, disconnected", "bus: Disconnected"}))
            << what;
    }
}

TEST_F(CloudTest, ServerRefusesSignatureWithAnotherKey) {
    RequestText("drink");
    Connect("another key");
    EXPECT_TRUE(Await([&] { return TakeHeard("drink: no text, disconnected"); }));
}

TEST_F(CloudTest, HostNameIsNoServerAddress) {
    ConnectToServer();
    cloud->SwitchEnviroment({"localhost", service->Port()});
    EXPECT_FALSE(cloud->IsStarted());
}

TEST_F(CloudTest, TlsServerNeedsCertificateForTheConfiguredHost) {
    service = std::make_unique<CloudControl>(server, /*port=*/0, /*secure=*/true);
    engine::Settings::Get().authority = server.AuthorityFile();
    const auto configureHost = [this](const std::string& host) {
        engine::files::Write(root + "/server.json",
                             R"({"cloudControlSecure":true,"cloudControlHost":")" + host + R"("})");
    };

    // The server's certificate is for "localhost".
    configureHost("localhost");
    ConnectToServer();

    configureHost("elsewhere");
    Connect(keys.secretKey);
    EXPECT_TRUE(Await([&] { return !cloud->IsStarted(); }));
}

}  // namespace Telvo::Zuzi::QEL::test
