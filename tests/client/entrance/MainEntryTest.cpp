#include "client/entrance/MainEntry.h"

#include "client/backend/ICloudControllerManager.h"
#include "client/core/WorldSDK.h"
#include "client/framework/ServiceManager.h"
#include "client/voice/rooms/RoomServices.h"
#include "client/world/FriendService.h"
#include "client/world/MessageService.h"
#include "client/world/PhoneService.h"
#include "client/world/WorldService.h"
#include "client/world/protocol/IFrameService.h"
#include "tests/engine/scene/Recorder.h"

namespace {

using namespace Telvo::Zuzi::QEL;
using engine::test::Record;
using engine::test::TakeRecord;
using QELBase::Plugin::MainEntry;
using Telvo::APPFramework::ServiceManager;
using testing::ElementsAre;
using testing::ElementsAreArray;
using testing::IsEmpty;

/// Fake of the service that starts the native core, the library for the network traffic. Init() calls its
/// callback with the next of `answers`, before it returns. If `answersLater` is true, the next Update() calls
/// the callback instead. The risk text is data with which the server detects fraud.
class FakeFrameService : public Frame::Protocol::IFrameService {
public:
    void Init(const Frame::Protocol::FrameOptions& frameOptions, InitCallback initCallback) override {
        Record().push_back("native core start");
        options = frameOptions.JsonString();
        m_answer = std::move(initCallback);
        if (!answersLater) Answer();
    }
    void Update() override {
        if (answersLater) Answer();
    }
    void Uninit() override { Record().push_back("native core stop"); }
    void MemoryFree(void*) override {}
    void SetRisk(const std::optional<std::string>& param) override {
        Record().push_back(param ? "risk '" + *param + "'" : "no risk");
    }
    void SetLogCallback(LogCallback) override {}

    inline static std::vector<int32_t> answers;
    inline static bool answersLater = false;
    inline static std::string options;

private:
    void Answer() {
        if (!m_answer) return;
        const int32_t code = answers.front();
        answers.erase(answers.begin());
        std::exchange(m_answer, nullptr)(code);
    }
    InitCallback m_answer;
};

class CloudControl : public CloudController::Protocol::ICloudControllerManager {
    using Text = const std::string&;

public:
    void Init(const CloudController::Protocol::IPEndPoint&, Text, Text, Text, Text, Text, Text, Text, Text,
              Text) override {}
    void Dispose() override {}
    void Subscribe(Text, Callback) override {}
    void UnSubscribe(Text, const Callback&) override {}
    void GetCloudControl(Text, Callback) override {}
    bool CheckHasConfig(Text) override { return false; }
    bool CheckHasTaskURL(Text) override { return false; }
    void SwitchEnviroment(const CloudController::Protocol::IPEndPoint&) override {}
    void Disconnect() override {}
    void Reconnect() override { Record().push_back("cloud control reconnects"); }
    bool IsStarted() override { return started; }

    inline static bool started = false;
};

/// Replaces a service that uses a native library, and records when the service is started and stopped.
template <typename Service>
class RecordingService : public Service {
public:
    void Init() override { Note(" start"); }
    void Uninit() override { Note(" stop"); }

private:
    static void Note(const char* what) {
        const std::string& name = engine::TypeName<Service>();
        Record().push_back(name.substr(name.find_last_of('.') + 1) + what);
    }
};

template <typename Interface, typename Service>
class Fetcher : public Telvo::APPFramework::Core::CachedServiceFetcher<Interface> {
public:
    static Telvo::APPFramework::Core::ServiceProviderAttribute Provider() {
        const auto key = Interface::Reference();
        return {key.Module(), key.Name()};
    }

private:
    std::shared_ptr<Interface> CreateService() override { return std::make_shared<Service>(); }
};
template <typename Interface, typename Service = RecordingService<Interface>>
void Provide() {
    ServiceManager::RegisterService(std::make_shared<Fetcher<Interface, Service>>());
}

const std::vector<std::string> Services = {"WorldService",     "FriendService",      "MessageService",
                                           "PhoneService",     "NearRoomRtcService", "PhoneRoomRtcService",
                                           "BgRoomRtcService", "LiveRoomRtcService"};

/// Fixture with fakes in place of the services that use a native library. Each start of the native core
/// succeeds at once, and cloud control isn't connected.
class MainEntryTest : public engine::test::SceneTest {
protected:
    MainEntryTest() {
        ServiceManager::ClearService();
        Provide<Frame::Protocol::IFrameService, FakeFrameService>();
        Provide<CloudController::Protocol::ICloudControllerManager, CloudControl>();
        Provide<World::Protocol::IWorldService, RecordingService<World::WorldService>>();
        Provide<World::Protocol::IFriendService, RecordingService<World::FriendService>>();
        Provide<World::Protocol::IMessageService, RecordingService<World::MessageService>>();
        Provide<World::Protocol::IPhoneService, RecordingService<World::PhoneService>>();
        Provide<Rtc::Protocol::INearRoomRtcService, RecordingService<Rtc::NearRoomRtcService>>();
        Provide<Rtc::Protocol::IPhoneRoomRtcService, RecordingService<Rtc::PhoneRoomRtcService>>();
        Provide<Rtc::Protocol::IBgRoomRtcService, RecordingService<Rtc::BgRoomRtcService>>();
        Provide<Rtc::Protocol::ILiveRoomRtcService, RecordingService<Rtc::LiveRoomRtcService>>();
        FakeFrameService::answers = {0};
        FakeFrameService::answersLater = false;
        CloudControl::started = false;
    }
    static void TearDownTestSuite() { ServiceManager::ClearService(); }

    /// Runs four frames per second.
    void Run(double seconds) {
        for (double left = seconds; left > 0; left -= 0.25) app.RunFrame(0.25);
    }
    static MainEntry* AddEntry() { return engine::SceneObject::Create("Boot")->AddComponent<MainEntry>(); }
    // The next two functions return what Record() should contain after the first entry has started with the
    // risk text "a", and after it has been destroyed.

    static engine::test::Lines StartOfEverything() {
        engine::test::Lines lines = {"native core start"};
        for (const std::string& service : Services) lines.push_back(service + " start");
        lines.push_back("cloud control reconnects");
        lines.push_back("risk 'a'");
        return lines;
    }
    static engine::test::Lines EndOfEverything() {
        engine::test::Lines lines;
        for (const std::string& service : Services) lines.push_back(service + " stop");
        lines.push_back("native core stop");
        return lines;
    }
    static engine::Task<> ErrorStep() {
        Record().push_back("error step");
        co_await engine::Seconds(1);
    }
};

TEST_F(MainEntryTest, FailedStartIsRepeatedTwoSecondsAfterTheErrorStep) {
    constexpr int32_t Failure = 5, Success = 0;
    for (const bool answersLater : {false, true}) {
        SCOPED_TRACE(answersLater ? "the native core answers in the next frame" : "it answers at once");
        FakeFrameService::answersLater = answersLater;
        FakeFrameService::answers = {Failure, Success};
        MainEntry* entry = AddEntry();
        entry->Setrisk("a");
        const auto start = entry->StartTask(entry->Init(&ErrorStep));
        Run(0.5);
        EXPECT_THAT(TakeRecord(), ElementsAre("native core start", "error step"));

        // ErrorStep() takes a second. Two seconds after that, everything starts.
        Run(2.25);
        EXPECT_THAT(TakeRecord(), IsEmpty());
        Run(1.25);
        EXPECT_THAT(TakeRecord(), ElementsAreArray(StartOfEverything()));
        EXPECT_FALSE(start.Running());

        entry->Owner().Destroy();
        EXPECT_THAT(TakeRecord(), ElementsAreArray(EndOfEverything()));
    }
}

TEST_F(MainEntryTest, NativeCoreStartsOnceForAllEntriesAndAgainAfterTheirEnd) {
    MainEntry *first = AddEntry(), *second = AddEntry();
    first->Setrisk("a");
    first->StartTask(first->Init(nullptr));
    EXPECT_THAT(TakeRecord(), ElementsAreArray(StartOfEverything()));

    // The second entry only passes on its risk text: at its start, and when the text changes.
    second->Setrisk("b");
    EXPECT_THAT(TakeRecord(), IsEmpty());
    second->StartTask(second->Init(nullptr));
    EXPECT_THAT(TakeRecord(), ElementsAre("risk 'b'"));
    second->Setrisk("b");
    second->Setrisk(std::nullopt);
    EXPECT_THAT(TakeRecord(), ElementsAre("no risk"));

    second->Owner().Destroy();
    first->Owner().Destroy();
    EXPECT_EQ(TakeRecord().back(), "native core stop");
    FakeFrameService::answers = {0};
    MainEntry* third = AddEntry();
    third->StartTask(third->Init(nullptr));
    EXPECT_EQ(TakeRecord().front(), "native core start");
}

TEST_F(MainEntryTest, ConnectedCloudControlDoesNotReconnect) {
    CloudControl::started = true;
    MainEntry* entry = AddEntry();
    entry->StartTask(entry->Init(nullptr));
    EXPECT_THAT(TakeRecord(), testing::Not(testing::Contains("cloud control reconnects")));
}

TEST_F(MainEntryTest, SettingsReachTheNativeCoreButKeysAreNotLogged) {
    // The fixture's `log` has only warnings and errors, so record all lines.
    engine::test::Lines logged;
    engine::Logger::Sink fixtureSink;
    fixtureSink = engine::Logger::Shared().SetSink([&](engine::Severity severity, std::string_view line) {
        logged.emplace_back(line);
        fixtureSink(severity, line);
    });
    MainEntry* entry = AddEntry();
    entry->platform = "3";
    entry->ak = "key-A";
    entry->sk = "key-B";
    entry->dataPath = "/data";
    entry->businessDomain = "b";
    entry->StartTask(entry->Init(nullptr));
    engine::Logger::Shared().SetSink(fixtureSink);

    EXPECT_EQ(FakeFrameService::options,
              R"({"platform":"3","ak":"key-A","sk":"key-B","env":null,"data_path":"/data","device_id":null,)"
              R"("device_name":null,"client_version":null,"client_channel":"","api_gateway_domain":"",)"
              R"("business_domain":"b","log":"0","log_level":"-1","meta_capability_domain":""})");
    EXPECT_THAT(logged, testing::Each(testing::Not(testing::HasSubstr("key-"))));
    EXPECT_THAT(log, IsEmpty());
}

TEST_F(MainEntryTest, SdkClassesHaveOneInstance) {
    EXPECT_TRUE(QELBase::Plugin::WorldSDK::Instance());
    EXPECT_EQ(QELBase::Plugin::WorldSDK::Instance(), QELBase::Plugin::WorldSDK::Instance());
    EXPECT_TRUE(QELBase::Plugin::PhoneSDK::Instance());
    EXPECT_EQ(QELBase::Plugin::PhoneSDK::Instance(), QELBase::Plugin::PhoneSDK::Instance());
}

}  // namespace
