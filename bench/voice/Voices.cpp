#include <algorithm>

#include "bench/Benchmark.h"
#include "client/core/GlobalData.h"
#include "client/core/objects/NetworkPlayer.h"
#include "client/framework/ServiceManager.h"
#include "client/player/rig/Player.h"
#include "client/voice/Assembly.h"
#include "client/voice/RtcClient.h"
#include "client/voice/RtcHandlers.h"
#include "client/voice/RtcManager.h"
#include "client/voice/record/AudioRecordManager.h"
#include "client/voice/rooms/INearRoomRtcService.h"
#include "client/voice/rooms/RtcAdapters.h"
#include "client/world/Assembly.h"
#include "engine/scene/Application.h"

// Measures what voice chat with many people around costs the main thread: choosing whom to hear, and sending
// the user's own voice. Leaves out the native voice library, which has its own threads.

namespace {

using namespace Telvo::Zuzi::QEL;
using namespace Rtc::Core::Adapter;
using engine::SceneObject;
using Telvo::APPFramework::ServiceManager;

/// A function with the type `Pointer` that does nothing.
template <typename Pointer>
struct Nothing;
template <typename R, typename... Args>
struct Nothing<R (*)(Args...)> {
    static R Do(Args...) { return R(); }
};
/// Replaces a function of the native voice library by one that does nothing.
template <typename Function>
void StubFunction(Function& function) {
    function = &Nothing<typename Function::Pointer>::Do;
}

/// Number of audio frames that the client has passed to the native voice library.
int g_sent = 0;

/// A space with the local player, who speaks in the voice room for people nearby, and with `people` others
/// within earshot.
class Square {
public:
    explicit Square(int people) {
        engine::Logger::Shared().SetFilter(engine::Severity::Error);
        // Replace all functions of the native voice library.
#define STUB_LIBRARY(entry, function) StubFunction(RtcAdapter::entry);
#define STUB_NEAR(entry, function) StubFunction(NearRoomAdapter::entry);
#define STUB_BG(entry, function) StubFunction(BGRoomAdapter::entry);
        RTC_LIBRARY_FUNCTIONS(STUB_LIBRARY)
        NEAR_ROOM_FUNCTIONS(STUB_NEAR)
        BG_ROOM_FUNCTIONS(STUB_BG)
        NearRoomAdapter::SendExternalAudioSample = [](const void*, int32_t) { ++g_sent; };

        // A microphone that always hears a hum.
        app.clock.SetManual();
        app.AddStep(engine::FrameMoment::Devices,
                    [this] { engine::Microphone::Update(app.clock.UnscaledFrameTime()); });
        engine::Microphone::SetDevices(
            {engine::MicrophoneFromClip(engine::Asset<engine::AudioClip>::Make("Hum", 16000, 1, 16000))});

        // The local player, who speaks.
        ServiceManager::RegisterServiceByAssembly(World::WorldServices());
        ServiceManager::RegisterServiceByAssembly(Rtc::RoomServices());
        ServiceManager::Get<Rtc::Protocol::INearRoomRtcService>()->Init();
        MetaCore::GlobalData::Instance().Me = std::make_shared<MetaCore::NetworkPlayer>(100'000);
        SceneObject* rig = SceneObject::Create("Player");
        SceneObject* head = SceneObject::Create("Head", rig);
        rig->AddComponent<Telvo::APPFramework::InputSDK::Player>()->hmdTransforms = {&head->Transform()};
        // The first call of Instance() finds the player.
        Telvo::APPFramework::InputSDK::Player::Instance();
        SceneObject* boot = SceneObject::Create("Boot");
        voice = boot->AddComponent<Rtc::RtcClient>();
        boot->AddComponent<Rtc::RtcManager>()->limitDistance = 100;
        voice->QRTCIsLogin = true;
        Rtc::AudioRecordManager::Instance()->StartRecord(Rtc::RecordSourceType::RecordTypeRtcNearby);

        // The others stand in rows of 25, a metre apart.
        for (int i = 0; i < people; ++i) {
            SceneObject* other = SceneObject::Create("Other");
            const auto avatar = other->AddComponent<MetaCore::NetworkAvatar>();
            avatar->Id = static_cast<uint64_t>(i + 1);
            avatar->HeadAnchor = &SceneObject::Create("Head", other)->Transform();
            other->Transform().SetPosition({static_cast<float>(i % 25), 0, static_cast<float>(i / 25)});
            other->AddComponent<Rtc::RtcOtherPlayerHandler>();
        }
        // Don't measure the first three seconds, in which voice chat starts.
        for (int i = 0; i < 180; ++i) app.RunFrame();
    }
    ~Square() {
        engine::Scenes::Get().DestroyAll();
        ServiceManager::ClearService();
        MetaCore::GlobalData::Instance().Me = nullptr;
        engine::Microphone::SetDevices({});
    }

    engine::Application app;
    Rtc::RtcClient* voice;
};

/// Measures what voice chat costs the main thread with 500 people around.
const bench::Benchmark voices("voice", [] {
    Square square(500);
    // Twice a second, the client checks in a single frame who of all these people is near enough to be heard.
    // Measure this frame. Other programs can only make frames longer, so take the second whose longest frame
    // is shortest.
    double bestLongest = 1;
    for (int second = 0; second < 10; ++second) {
        double longest = 0;
        for (int frame = 0; frame < 60; ++frame)
            longest = std::max(longest, bench::SecondsFor([&] { square.app.RunFrame(); }));
        bestLongest = std::min(bestLongest, longest);
    }
    constexpr double LimitSeconds = 0.8e-3;
    bench::Report("voice-500-around-longest-frame", bestLongest / LimitSeconds, 1);

    // Apart from the check for people nearby, which runs twice a second, only the microphone has work. So
    // nine in ten frames should allocate nothing.
    int allocations[120];
    for (int& count : allocations) count = bench::AllocationsIn([&] { square.app.RunFrame(); });
    std::ranges::sort(allocations);
    if (g_sent == 0) throw std::logic_error("The microphone is silent");
    bench::Report("microphone-allocations", allocations[std::size(allocations) * 9 / 10], 0);
});

}  // namespace
