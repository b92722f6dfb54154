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
/// callback with the next of `codes`, before it returns. If `later` is true, the next Update() calls the
/// callback instead.
class FakeFrameService : public Frame::Protocol::IFrameService {
public:
    void Init(const Frame::Protocol::FrameOptions& frameOptions, InitCallback initCallback) override {
        Record().push_back("frame start");
        options = frameOptions.JsonString();
        m_answer = std::move(initCallback);
        if (!later) Answer();
    }
    void Update() override {
        if (later) Answer();
    }
    void Uninit() override { Record().push_back("frame stop"); }
    void MemoryFree(void*) override {}
    void SetRisk(const std::optional<std::string>& param) override {
        Record().push_back("risk " + param.value_or("none"));
    }
    void SetLogCallback(LogCallback) override {}

    inline static std::vector<int32_t> codes;
    inline static bool later = false;
    inline static std::string options;

private:
    void Answer() {
        if (!m_answer) return;
        const int32_t code = codes.front();
        codes.erase(codes.begin());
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
    void Reconnect() override { Record().push_back("cloud control"); }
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
        FakeFrameService::codes = {0};
        FakeFrameService::later = false;
        CloudControl::started = false;
    }
    static void TearDownTestSuite() { ServiceManager::ClearService(); }

    static MainEntry* AddEntry() { return engine::SceneObject::Create("Boot")->AddComponent<MainEntry>(); }
    /// Returns the lines that Record() should contain after all services were started or stopped: `before`,
    /// the name of each service followed by `what` (" start" or " stop"), and `after`.
    static engine::test::Lines LinesOfAllServices(const char* before, const char* what, const char* after) {
        engine::test::Lines lines;
        if (*before) lines.push_back(before);
        for (const std::string& service : Services) lines.push_back(service + what);
        lines.push_back(after);
        return lines;
    }
    static engine::Task<> ErrorStep() {
        Record().push_back("error step");
        co_await engine::Seconds(1);
    }
};

TEST_F(MainEntryTest, FailedStartIsRepeatedTwoSecondsAfterTheErrorStep) {
    for (const bool later : {false, true}) {
        SCOPED_TRACE(later ? "result in the next frame" : "result at once");
        // The first start fails, the second one succeeds.
        FakeFrameService::codes = {5, 0};
        FakeFrameService::later = later;
        MainEntry* entry = AddEntry();
        entry->Setrisk("{}");
        const auto start = entry->StartTask(entry->Init(&ErrorStep));

        app.RunFrame(0.25);
        app.RunFrame(0.25);
        EXPECT_THAT(TakeRecord(), ElementsAre("frame start", "error step"));
        // ErrorStep() takes one second, and the next attempt follows two seconds later. So nothing happens in
        // the next 2.25 seconds, but the attempt has been made 1.25 seconds after that.
        for (int i = 0; i < 9; ++i) app.RunFrame(0.25);
        EXPECT_THAT(TakeRecord(), IsEmpty());
        for (int i = 0; i < 5; ++i) app.RunFrame(0.25);

        engine::test::Lines started = LinesOfAllServices("frame start", " start", "cloud control");
        started.push_back("risk {}");
        EXPECT_THAT(TakeRecord(), ElementsAreArray(started));
        EXPECT_FALSE(start.Running());

        // The end of the entry stops everything, the native core last.
        entry->Owner().Destroy();
        EXPECT_THAT(TakeRecord(), ElementsAreArray(LinesOfAllServices("", " stop", "frame stop")));
    }
}

TEST_F(MainEntryTest, NativeCoreStartsOnceForAllEntriesAndAgainAfterTheirEnd) {
    CloudControl::started = true;  // so there's no reconnect to record
    MainEntry* first = AddEntry();
    first->StartTask(first->Init(nullptr));
    EXPECT_THAT(TakeRecord(), ElementsAreArray(LinesOfAllServices("frame start", " start", "risk ")));

    // The second entry only passes on its risk text, and only when the text changes.
    MainEntry* second = AddEntry();
    second->Setrisk("a");
    EXPECT_THAT(TakeRecord(), IsEmpty());
    second->StartTask(second->Init(nullptr));
    second->Setrisk("a");
    second->Setrisk(std::nullopt);
    EXPECT_THAT(TakeRecord(), ElementsAre("risk a", "risk none"));

    // A new entry starts the native core again.
    second->Owner().Destroy();
    first->Owner().Destroy();
    TakeRecord();
    FakeFrameService::codes = {0};
    MainEntry* third = AddEntry();
    third->StartTask(third->Init(nullptr));
    EXPECT_EQ(TakeRecord().front(), "frame start");
}

TEST_F(MainEntryTest, SettingsReachTheNativeCoreButNotTheLog) {
    MainEntry* entry = AddEntry();
    entry->platform = "3";
    entry->ak = "key";
    entry->sk = "secret";
    entry->dataPath = "/data";
    entry->businessDomain = "b";
    entry->StartTask(entry->Init(nullptr));

    EXPECT_EQ(FakeFrameService::options,
              R"({"platform":"3","ak":"key","sk":"secret","env":null,"data_path":"/data","device_id":null,)"
              R"("device_name":null,"client_version":null,"client_channel":"","api_gateway_domain":"",)"
              R"("business_domain":"b","log":"0","log_level":"-1","meta_capability_domain":""})");
    EXPECT_THAT(log, IsEmpty());
}

TEST_F(MainEntryTest, SdkClassesHaveOneInstance) {
    EXPECT_TRUE(QELBase::Plugin::WorldSDK::Instance());
    EXPECT_EQ(QELBase::Plugin::WorldSDK::Instance(), QELBase::Plugin::WorldSDK::Instance());
    EXPECT_TRUE(QELBase::Plugin::PhoneSDK::Instance());
}

}  // namespace
