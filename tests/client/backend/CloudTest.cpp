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
    void Start() {
        Connect();
        ASSERT_TRUE(Await([this] { return Take("bus Connected"); }));
        ASSERT_TRUE(Await([this] { return !service->Requests().empty(); }));
    }
    bool Take(const std::string& line) {
        const auto found = std::find(heard.begin(), heard.end(), line);
        if (found == heard.end()) return false;
        heard.erase(found);
        return true;
    }
    /// Returns a callback that adds "WHO TEXT STATUS" to `heard`.
    ICloudControllerManager::Callback Note(const std::string& who) {
        return [this, who](const std::string& text, GRPCChannelStatusMsg status) {
            heard.push_back(who + " " + text + " " + engine::EnumName(status));
        };
    }
    void Wait(double seconds) {
        for (int i = 0; i < std::lround(seconds * 10); ++i) app.RunFrame(0.1);
    }
    /// Pushes a task, an entry of the remote configuration, to the client. If `type` is empty, the message
    /// has no type.
    void Push(const std::string& name, std::optional<int> type, const std::string& status,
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

    std::unique_ptr<CloudControl> service = std::make_unique<CloudControl>(server);
    std::shared_ptr<ICloudControllerManager> cloud = ServiceManager::Get<ICloudControllerManager>();
    Lines heard;

private:
    int m_marks = 0;
};

TEST_F(CloudTest, ASilentServerHasNothing) {
    cloud->GetCloudControl("x", Note("x"));
    Start();
    EXPECT_EQ(server.OpenConnectionCount(), 1u) << "the stream keeps the server alive";
    Wait(1.9);
    EXPECT_EQ(heard, Lines{});
    Wait(0.3);
    EXPECT_EQ(heard, Lines{"x  Connected"});
    cloud->GetCloudControl("x", Note("again"));
    EXPECT_EQ(heard, (Lines{"x  Connected", "again  Connected"}));
    service->Push("x", "tea");
    AwaitPushes();
    EXPECT_EQ(heard, (Lines{"x  Connected", "again  Connected", "again tea Connected"}));

    TaskRequest request;
    const std::string said = service->Requests().at(0);
    ASSERT_TRUE(request.ParseFromString(said));
    EXPECT_EQ(request.device_info().client_version() + request.device_info().stage(), "1.0.1online");
    EXPECT_THAT(said, testing::EndsWith(std::string("\x12\0", 2))) << "the empty message is there";
}

TEST_F(CloudTest, TextsReachWhoeverWantsThem) {
    server.Route("GET", "/text", [](const outside::Request&, outside::Reply reply) { reply.Send("by url"); });
    const auto both = Note("both");
    cloud->Subscribe("a", Note("a"));
    cloud->Subscribe("a", both);
    cloud->Subscribe("b", both);
    cloud->GetCloudControl("url", Note("url"));
    cloud->GetCloudControl("broken", Note("broken"));
    cloud->GetCloudControl("file", Note("file"));
    cloud->GetCloudControl("silent", Note("silent"));
    server.AddFault("/silent", {.silent = true});
    Start();
    Push("silent", 0, "status_issueding", server.Url("/silent"));
    Push("a", 1, "status_issueding", "early");
    Push("a", 1, "status_issueding", "late");
    Push("b", 1, "status_pause", "hidden");
    Push("url", {}, "status_issueding", server.Url("/text"));
    Push("broken", 2, "status_issueding", server.Url("/nowhere"));
    Push("file", 0, "status_issueding", "/etc/hostname");
    Push("plain", 0, "status_issueding", "http://192.0.2.1/from-anybody-on-the-way");
    Push("a", 3, "status_issueding", "unknown type");
    Push("url", 0, "other", "unknown status");
    service->PushBytes(TaskResponse().SerializeAsString());
    // Wait without running frames, so that the next frame gets all messages together.
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    AwaitPushes();
    EXPECT_TRUE(Await([&] { return heard.size() >= 6; }));
    EXPECT_THAT(heard, testing::UnorderedElementsAre("a late Connected", "both late Connected",
                                                     "both  Connected", "url by url Connected",
                                                     "broken  Connected", "file  Connected"));
    EXPECT_TRUE(cloud->CheckHasConfig("b"));
    EXPECT_FALSE(cloud->CheckHasConfig("broken") || cloud->CheckHasConfig("file") ||
                 cloud->CheckHasTaskURL("url"));
    EXPECT_TRUE(Await([&] { return !cloud->CheckHasTaskURL("plain"); })) << "refused at once";
    EXPECT_TRUE(cloud->CheckHasTaskURL("silent"));

    heard.clear();
    cloud->UnSubscribe("a", both);
    service->Push("a", "more");
    AwaitPushes();
    EXPECT_EQ(heard, Lines{"a more Connected"});
}

TEST_F(CloudTest, AKilledServerComesBackWithOneReconnect) {
    service->Push("x", "old");
    Start();
    AwaitPushes();
    cloud->GetCloudControl("waiting", Note("waiting"));
    cloud->Subscribe("x", Note("x"));
    EXPECT_EQ(std::exchange(heard, {}), Lines{"x old Connected"});

    const uint16_t port = service->Port();
    service.reset();
    EXPECT_TRUE(Await([&] { return !cloud->IsStarted(); }));
    EXPECT_EQ(std::exchange(heard, {}), (Lines{"waiting  Disconnected", "bus Disconnected"}));
    cloud->Reconnect();
    EXPECT_TRUE(Await([&] { return !cloud->IsStarted(); })) << "nobody is there yet";
    heard.clear();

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

TEST_F(CloudTest, AnOldStreamLeavesTheNewOneAlone) {
    service->Push("x", "tea");
    Start();
    AwaitPushes();
    cloud->Reconnect();
    EXPECT_FALSE(cloud->CheckHasConfig("x"));
    Wait(1);
    EXPECT_TRUE(Await([&] { return cloud->CheckHasConfig("x"); }));
    EXPECT_TRUE(Await([&] { return Take("bus Connected"); }));
    EXPECT_TRUE(cloud->IsStarted());
    EXPECT_EQ(heard, Lines{});
    cloud->Disconnect();
    EXPECT_FALSE(cloud->IsStarted());
    EXPECT_TRUE(Await([&] { return Take("bus Disconnected"); }));
}

TEST_F(CloudTest, AServerMaySayAllAndHangUp) {
    server.Route("GET", "/text", [](const outside::Request&, outside::Reply reply) { reply.Send("by url"); });
    cloud->GetCloudControl("url", Note("url"));
    cloud->GetCloudControl("x", Note("x"));
    Start();
    Push("url", 0, "status_issueding", server.Url("/text"));
    service->EndStreams(true);
    EXPECT_TRUE(Await([&] { return !cloud->IsStarted(); }));
    EXPECT_TRUE(Await([&] { return Take("url by url Connected"); }));
    Wait(2.2);
    EXPECT_EQ(heard, Lines{"x  Connected"});
}

TEST_F(CloudTest, StreamsThatFailEndOnce) {
    const std::pair<const char*, std::function<void()>> faults[] = {
        {"a damaged message", [this] { service->PushBytes("\x1A\x7F{"); }},
        {"an error", [this] { service->EndStreams(false); }},
        {"more than anybody can read",
         [this] {
             for (int i = 0; i < 3000; ++i) Push("flood", 3, "", "");
             std::this_thread::sleep_for(std::chrono::milliseconds(500));
         }},
    };
    for (const auto& [name, happen] : faults) {
        service = std::make_unique<CloudControl>(server);
        cloud->GetCloudControl("x", Note("x"));
        Start();
        happen();
        EXPECT_TRUE(Await([&] { return !cloud->IsStarted(); })) << name;
        for (int i = 0; i < 5; ++i) app.RunFrame(0);
        EXPECT_EQ(std::exchange(heard, {}), (Lines{"x  Disconnected", "bus Disconnected"})) << name;
    }
    cloud->GetCloudControl("x", Note("x"));
    Connect("another key");
    EXPECT_TRUE(Await([&] { return Take("x  Disconnected"); })) << "the server checks the signature";
    cloud->SwitchEnviroment({"localhost", service->Port()});
    EXPECT_FALSE(cloud->IsStarted()) << "only numbers are addresses";
}

TEST_F(CloudTest, CallbacksMayAskAgainAndFail) {
    int asked = 0;
    ICloudControllerManager::Callback ask;
    ask = [&](const std::string&, GRPCChannelStatusMsg) {
        if (++asked < 3) cloud->GetCloudControl("x" + engine::ToText(asked), ask);
        throw std::runtime_error("a callback fails");
    };
    cloud->GetCloudControl("x", ask);
    cloud->GetCloudControl("y", Note("y"));
    cloud->Subscribe(
        "z", [&](const std::string&, GRPCChannelStatusMsg) { cloud->GetCloudControl("z1", Note("z1")); });
    Start();
    Wait(2.2);
    EXPECT_EQ(asked, 3) << "at once for a name that isn't there";
    EXPECT_EQ(heard, (Lines{"z1  Connected", "y  Connected"}));
    service->Push("x1", "1");
    AwaitPushes();
    EXPECT_EQ(asked, 4) << "with the text";
    service.reset();
    EXPECT_TRUE(Await([&] { return Take("bus Disconnected"); }));
    EXPECT_EQ(asked, 5);
}

TEST_F(CloudTest, SpeaksTlsWhenToldTo) {
    service = std::make_unique<CloudControl>(server, 0, true);
    const auto setUp = [this](const std::string& host) {
        engine::files::Write(root + "/server.json",
                             R"({"cloudControlSecure":true,"cloudControlHost":")" + host + R"("})");
    };
    engine::Settings::Get().authority = server.AuthorityFile();
    setUp("localhost");
    Start();
    setUp("elsewhere");
    Connect();
    EXPECT_TRUE(Await([&] { return !cloud->IsStarted(); })) << "the certificate is for another name";
}

TEST_F(CloudTest, BringsTheEnvironmentTable) {
    const auto environments = ServiceManager::Get<IEnvironmentManager>();
    service->Push("envConfig", R"({"envs":[{"id":7,"bussiness_domain":"http://new"}]})");
    Start();
    Run(environments->InitCloudConfig());
    EXPECT_EQ(environments->CurEnvironmentConfig()->bussiness_domain, "http://new");
    for (const auto& entry : environments->ShippedConfigList())
        EXPECT_NE(entry->bussiness_domain, "http://new") << "whoever it may name counts only as what it is";
}

}  // namespace Telvo::Zuzi::QEL::test
