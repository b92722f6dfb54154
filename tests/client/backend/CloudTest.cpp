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
/// pushes configuration texts, each with a name. Names without a text count as missing once the server has
/// been silent for two seconds (RESPONSE_TIMEOUT).
class CloudTest : public BackendTest {
protected:
    CloudTest() {
        for (const char* topic : {"Connected", "Disconnected"}) {
            app.bus.Subscribe(
                topic, [this](const engine::Message& message) { heard.push_back("bus " + message.topic); },
                true);
        }
    }
    ~CloudTest() override { cloud->Dispose(); }

    void Connect(const std::string& secretKey = "") {
        cloud->Init({"127.0.0.1", service->Port()}, keys.accessKey,
                    secretKey.empty() ? keys.secretKey : secretKey, "1", "1.0.1", "device", "", "Android",
                    "online", "0.0.0.0");
    }
    /// Connects, and waits until the server has got the client's request.
    void ConnectAndAwaitServer() {
        Connect();
        ASSERT_TRUE(Await([this] { return TakeHeard("bus Connected"); }));
        ASSERT_TRUE(Await([this] { return !service->Requests().empty(); }));
    }
    /// Removes the line from `heard`. Returns false if it isn't there.
    bool TakeHeard(const std::string& line) {
        const auto found = std::find(heard.begin(), heard.end(), line);
        if (found == heard.end()) return false;
        heard.erase(found);
        return true;
    }
    /// Returns a callback that adds "WHO TEXT STATUS" to `heard`. The text is empty if the server has none.
    ICloudControllerManager::Callback AddToHeardAs(const std::string& who) {
        return [this, who](const std::string& text, GRPCChannelStatusMsg status) {
            heard.push_back(who + " " + text + " " + engine::EnumName(status));
        };
    }
    /// Advances the client's clock, with ten frames a second.
    void RunFrames(double seconds) {
        for (int i = 0; i < std::lround(seconds * 10); ++i) app.RunFrame(0.1);
    }
    /// Pushes a task, an entry of the remote configuration, to the client. If `type` is empty, the message
    /// has no type. Type 1 means that `text` is the configuration itself. With 0 and 2, it's the URL from
    /// which the client has to download it.
    void PushTask(const std::string& name, std::optional<int> type, const std::string& status,
                  const std::string& text) {
        TaskResponse response;
        auto& task = *response.mutable_task_info();
        task.set_config_name(name);
        if (type) task.set_task_type(*type);
        task.set_task_status(status);
        type == 1 ? task.set_content(text) : task.set_url(text);
        service->PushBytes(response.SerializeAsString());
    }
    /// Waits until everything that was pushed so far has arrived.
    void AwaitPushes() {
        const std::string mark = "mark " + engine::ToText(++m_marks);
        service->Push(mark, "");
        EXPECT_TRUE(Await([&] { return cloud->CheckHasConfig(mark); }));
        app.RunFrame(0);
    }
    /// Waits without running frames, so that the next frame gets all messages together. Then waits like
    /// AwaitPushes().
    void AwaitPushesInOneFrame() {
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
        AwaitPushes();
    }

    std::unique_ptr<CloudControl> service = std::make_unique<CloudControl>(server);
    std::shared_ptr<ICloudControllerManager> cloud = ServiceManager::Get<ICloudControllerManager>();
    Lines heard;

private:
    int m_marks = 0;
};

// --- Texts

TEST_F(CloudTest, MissingTextIsReportedAfterTwoSilentSeconds) {
    cloud->GetCloudControl("x", AddToHeardAs("x"));
    ConnectAndAwaitServer();
    RunFrames(1.9);
    EXPECT_EQ(heard, Lines{});
    RunFrames(0.3);
    EXPECT_EQ(heard, Lines{"x  Connected"});

    // Now it's known that the text is missing, so the next request is answered at once.
    cloud->GetCloudControl("x", AddToHeardAs("again"));
    EXPECT_EQ(heard, (Lines{"x  Connected", "again  Connected"}));

    // The text arrives after all. Only the later request still waits for it.
    service->Push("x", "tea");
    AwaitPushes();
    EXPECT_EQ(heard, (Lines{"x  Connected", "again  Connected", "again tea Connected"}));
}

TEST_F(CloudTest, ClientAnnouncesItsVersionAndStage) {
    ConnectAndAwaitServer();
    EXPECT_EQ(server.OpenConnectionCount(), 1u);  // the stream keeps the server from ending by itself

    TaskRequest request;
    const std::string bytes = service->Requests().at(0);
    ASSERT_TRUE(request.ParseFromString(bytes));
    EXPECT_EQ(request.device_info().client_version(), "1.0.1");
    EXPECT_EQ(request.device_info().stage(), "online");

    // The last field is an embedded message. It's sent although it's empty.
    EXPECT_THAT(bytes, testing::EndsWith(std::string("\x12\0", 2)));
}

TEST_F(CloudTest, SubscribersGetLatestTextUntilTheyUnsubscribe) {
    const auto both = AddToHeardAs("both");
    cloud->Subscribe("a", AddToHeardAs("a"));
    cloud->Subscribe("a", both);
    cloud->Subscribe("b", both);
    ConnectAndAwaitServer();

    PushTask("a", 1, "status_issueding", "early");
    PushTask("a", 1, "status_issueding", "late");
    PushTask("b", 1, "status_pause", "hidden");  // subscribers get an empty text while it's paused
    PushTask("a", 3, "status_issueding", "unknown type");
    service->PushBytes(TaskResponse().SerializeAsString());  // a message without a task
    AwaitPushesInOneFrame();
    EXPECT_TRUE(Await([&] { return heard.size() >= 3; }));
    EXPECT_THAT(heard,
                testing::UnorderedElementsAre("a late Connected", "both late Connected", "both  Connected"));
    EXPECT_TRUE(cloud->CheckHasConfig("b"));

    heard.clear();
    cloud->UnSubscribe("a", both);
    service->Push("a", "more");
    AwaitPushes();
    EXPECT_EQ(heard, Lines{"a more Connected"});
}

TEST_F(CloudTest, TextIsDownloadedIfServerSendsItsUrl) {
    server.Route("GET", "/text", [](const outside::Request&, outside::Reply reply) { reply.Send("by url"); });
    server.AddFault("/silent", {.silent = true});
    for (const char* name : {"url", "broken", "file", "silent"})
        cloud->GetCloudControl(name, AddToHeardAs(name));
    ConnectAndAwaitServer();

    PushTask("silent", 0, "status_issueding", server.Url("/silent"));
    PushTask("url", {}, "status_issueding", server.Url("/text"));
    PushTask("broken", 2, "status_issueding", server.Url("/nowhere"));
    PushTask("file", 0, "status_issueding", "/etc/hostname");
    PushTask("plain", 0, "status_issueding", "http://192.0.2.1/from-anybody-on-the-way");
    PushTask("url", 0, "other", "unknown status");
    AwaitPushesInOneFrame();

    // Where the download has failed, the callback gets an empty text. The client never reads its own files.
    EXPECT_TRUE(Await([&] { return heard.size() >= 3; }));
    EXPECT_THAT(
        heard, testing::UnorderedElementsAre("url by url Connected", "broken  Connected", "file  Connected"));
    EXPECT_FALSE(cloud->CheckHasConfig("broken"));
    EXPECT_FALSE(cloud->CheckHasConfig("file"));

    // CheckHasTaskURL() returns whether a download waits or runs. Only that from the silent address still
    // does: a request to another host without TLS is refused at once.
    EXPECT_FALSE(cloud->CheckHasTaskURL("url"));
    EXPECT_TRUE(Await([&] { return !cloud->CheckHasTaskURL("plain"); }));
    EXPECT_TRUE(cloud->CheckHasTaskURL("silent"));
}

TEST_F(CloudTest, CallbackMayRequestMoreTextsAndThrow) {
    // Requests "x1" in the first call and "x2" in the second one, with itself as callback.
    int calls = 0;
    ICloudControllerManager::Callback requestNext;
    requestNext = [&](const std::string&, GRPCChannelStatusMsg) {
        if (++calls < 3) cloud->GetCloudControl("x" + engine::ToText(calls), requestNext);
        throw std::runtime_error("a callback fails");
    };
    cloud->GetCloudControl("x", requestNext);
    cloud->GetCloudControl("y", AddToHeardAs("y"));
    cloud->Subscribe("z", [&](const std::string&, GRPCChannelStatusMsg) {
        cloud->GetCloudControl("z1", AddToHeardAs("z1"));
    });
    ConnectAndAwaitServer();

    // After two silent seconds, all these texts count as missing, also those that a callback requests.
    RunFrames(2.2);
    EXPECT_EQ(calls, 3);
    EXPECT_EQ(heard, (Lines{"z1  Connected", "y  Connected"}));

    // The text "x1" arrives after all.
    service->Push("x1", "1");
    AwaitPushes();
    EXPECT_EQ(calls, 4);

    // The server ends. That answers the request for "x2".
    service.reset();
    EXPECT_TRUE(Await([&] { return TakeHeard("bus Disconnected"); }));
    EXPECT_EQ(calls, 5);
}

TEST_F(CloudTest, EnvironmentTableIsReadFromCloudControl) {
    const auto environments = ServiceManager::Get<IEnvironmentManager>();
    service->Push("envConfig", R"({"envs":[{"id":7,"bussiness_domain":"http://new"}]})");
    ConnectAndAwaitServer();

    Run(environments->InitCloudConfig());
    EXPECT_EQ(environments->CurEnvironmentConfig()->bussiness_domain, "http://new");

    // The list of shipped entries stays as it was.
    for (const auto& entry : environments->ShippedConfigList())
        EXPECT_NE(entry->bussiness_domain, "http://new");
}

// --- The connection

TEST_F(CloudTest, ReconnectFindsRestartedServer) {
    service->Push("x", "old");
    ConnectAndAwaitServer();
    AwaitPushes();
    cloud->GetCloudControl("waiting", AddToHeardAs("waiting"));
    cloud->Subscribe("x", AddToHeardAs("x"));
    EXPECT_EQ(std::exchange(heard, {}), Lines{"x old Connected"});

    // The server ends. Whoever waits for a text is told.
    const uint16_t port = service->Port();
    service.reset();
    EXPECT_TRUE(Await([&] { return !cloud->IsStarted(); }));
    EXPECT_EQ(std::exchange(heard, {}), (Lines{"waiting  Disconnected", "bus Disconnected"}));

    // There is no server yet, so reconnecting fails.
    cloud->Reconnect();
    EXPECT_TRUE(Await([&] { return !cloud->IsStarted(); }));
    heard.clear();

    // The server is back at the same port, with a new text. The client has dropped the old one.
    service = std::make_unique<CloudControl>(server, port);
    ASSERT_EQ(service->Port(), port);
    service->Push("x", "new");
    cloud->Reconnect();
    EXPECT_FALSE(cloud->CheckHasConfig("x"));
    AwaitPushes();
    EXPECT_TRUE(Await([&] { return heard.size() == 2; }));
    EXPECT_TRUE(cloud->IsStarted());
    EXPECT_THAT(heard, testing::UnorderedElementsAre("bus Connected", "x new Connected"));
}

TEST_F(CloudTest, ReconnectReplacesRunningStream) {
    service->Push("x", "tea");
    ConnectAndAwaitServer();
    AwaitPushes();

    // The new stream brings all texts again. The end of the old stream isn't reported.
    cloud->Reconnect();
    EXPECT_FALSE(cloud->CheckHasConfig("x"));
    RunFrames(1);
    EXPECT_TRUE(Await([&] { return cloud->CheckHasConfig("x"); }));
    EXPECT_TRUE(Await([&] { return TakeHeard("bus Connected"); }));
    EXPECT_TRUE(cloud->IsStarted());
    EXPECT_EQ(heard, Lines{});

    // Disconnect() ends the new stream.
    cloud->Disconnect();
    EXPECT_FALSE(cloud->IsStarted());
    EXPECT_TRUE(Await([&] { return TakeHeard("bus Disconnected"); }));
}

TEST_F(CloudTest, RequestsAreAnsweredAfterServerHasEndedTheStream) {
    server.Route("GET", "/text", [](const outside::Request&, outside::Reply reply) { reply.Send("by url"); });
    cloud->GetCloudControl("url", AddToHeardAs("url"));
    cloud->GetCloudControl("x", AddToHeardAs("x"));
    ConnectAndAwaitServer();

    // The server ends the stream without an error, so everything that it has to say has arrived.
    PushTask("url", 0, "status_issueding", server.Url("/text"));
    const bool properly = true;
    service->EndStreams(properly);
    EXPECT_TRUE(Await([&] { return !cloud->IsStarted(); }));

    // The client still downloads the one text, and reports after two seconds that the other is missing.
    EXPECT_TRUE(Await([&] { return TakeHeard("url by url Connected"); }));
    RunFrames(2.2);
    EXPECT_EQ(heard, Lines{"x  Connected"});
}

TEST_F(CloudTest, FailedStreamIsReportedOnce) {
    const std::pair<const char*, std::function<void()>> faults[] = {
        {"a damaged message", [this] { service->PushBytes("\x1A\x7F{"); }},
        {"an error from the server", [this] { service->EndStreams(false); }},
        {"more messages than the client keeps while no frame runs",
         [this] {
             for (int i = 0; i < 3000; ++i) PushTask("flood", 3, "", "");
             std::this_thread::sleep_for(std::chrono::milliseconds(500));
         }},
    };
    for (const auto& [what, causeFault] : faults) {
        service = std::make_unique<CloudControl>(server);
        cloud->GetCloudControl("x", AddToHeardAs("x"));
        ConnectAndAwaitServer();

        causeFault();
        EXPECT_TRUE(Await([&] { return !cloud->IsStarted(); })) << what;
        for (int i = 0; i < 5; ++i) app.RunFrame(0);
        EXPECT_EQ(std::exchange(heard, {}), (Lines{"x  Disconnected", "bus Disconnected"})) << what;
    }
}

TEST_F(CloudTest, ServerRefusesSignatureWithAnotherKey) {
    cloud->GetCloudControl("x", AddToHeardAs("x"));
    Connect("another key");
    EXPECT_TRUE(Await([&] { return TakeHeard("x  Disconnected"); }));
}

TEST_F(CloudTest, HostNameIsNoServerAddress) {
    ConnectAndAwaitServer();
    // Only an IP address is accepted.
    cloud->SwitchEnviroment({"localhost", service->Port()});
    EXPECT_FALSE(cloud->IsStarted());
}

TEST_F(CloudTest, TlsServerNeedsCertificateForTheConfiguredHost) {
    service = std::make_unique<CloudControl>(server, 0, /*secure=*/true);
    engine::Settings::Get().authority = server.AuthorityFile();
    const auto configureHost = [this](const std::string& host) {
        engine::files::Write(root + "/server.json",
                             R"({"cloudControlSecure":true,"cloudControlHost":")" + host + R"("})");
    };

    // The server's certificate is for "localhost".
    configureHost("localhost");
    ConnectAndAwaitServer();

    configureHost("elsewhere");
    Connect();
    EXPECT_TRUE(Await([&] { return !cloud->IsStarted(); }));
}

}  // namespace Telvo::Zuzi::QEL::test
