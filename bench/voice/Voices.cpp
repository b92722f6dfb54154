#include <algorithm>

#include "bench/Ratio.h"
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

// What voice costs the main thread with many people around: choosing whom to hear, and the own microphone.
// The room's library works on threads of its own and is left out.

namespace {

using namespace Telvo::Zuzi::QEL;
using namespace Rtc::Core::Adapter;
using engine::SceneObject;
using Telvo::APPFramework::ServiceManager;

template <typename Pointer>
struct Nothing;
template <typename R, typename... Args>
struct Nothing<R (*)(Args...)> {
    static R Do(Args...) { return R(); }
};
template <typename Function>
void Silence(Function& function) {
    function = &Nothing<typename Function::Pointer>::Do;
}

/// Frames of sound that have reached the library.
int g_sent = 0;

/// Of the own player, who is in the near room and speaks, and everybody else within earshot.
class Square {
public:
    explicit Square(int people) {
        engine::Logger::Shared().SetFilter(engine::Severity::Error);
#define SILENCE_LIBRARY(entry, function) Silence(RtcAdapter::entry);
#define SILENCE_NEAR(entry, function) Silence(NearRoomAdapter::entry);
#define SILENCE_BG(entry, function) Silence(BGRoomAdapter::entry);
        RTC_LIBRARY_FUNCTIONS(SILENCE_LIBRARY)
        NEAR_ROOM_FUNCTIONS(SILENCE_NEAR)
        BG_ROOM_FUNCTIONS(SILENCE_BG)
        NearRoomAdapter::SendExternalAudioSample = [](const void*, int32_t) { ++g_sent; };
        app.clock.SetManual();
        app.AddStep(engine::FrameMoment::Devices,
                    [this] { engine::Microphone::Step(app.clock.UnscaledFrameTime()); });
        engine::Microphone::SetDevices(
            {engine::MicrophoneFromClip(engine::Asset<engine::AudioClip>::Make("Hum", 16000, 1, 16000))});
        ServiceManager::RegisterServiceByAssembly(World::WorldServices());
        ServiceManager::RegisterServiceByAssembly(Rtc::RoomServices());
        ServiceManager::Get<Rtc::Protocol::INearRoomRtcService>()->Init();
        MetaCore::GlobalData::Instance().Me = std::make_shared<MetaCore::NetworkPlayer>(100'000);
        SceneObject* rig = SceneObject::Create("Player");
        SceneObject* head = SceneObject::Create("Head", rig);
        rig->AddComponent<Telvo::APPFramework::InputSDK::Player>()->hmdTransforms = {&head->Transform()};
        Telvo::APPFramework::InputSDK::Player::Instance();
        SceneObject* boot = SceneObject::Create("Boot");
        voice = boot->AddComponent<Rtc::RtcClient>();
        boot->AddComponent<Rtc::RtcManager>()->limitDistance = 100;
        voice->QRTCIsLogin = true;
        Rtc::AudioRecordManager::Instance()->StartRecord(Rtc::RecordSourceType::RecordTypeRtcNearby);
        for (int i = 0; i < people; ++i) {
            SceneObject* other = SceneObject::Create("Other");
            const auto avatar = other->AddComponent<MetaCore::NetworkAvatar>();
            avatar->Id = static_cast<uint64_t>(i + 1);
            avatar->HeadAnchor = &SceneObject::Create("Head", other)->Transform();
            other->Transform().SetPosition({static_cast<float>(i % 25), 0, static_cast<float>(i / 25)});
            other->AddComponent<Rtc::RtcOtherPlayerHandler>();
        }
        for (int i = 0; i < 180; ++i) app.Step();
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

const bench::Benchmark voices("voice", [] {
    Square square(500);
    // All of them look around in the same frame: that one counts.
    double worst = 1;
    for (int second = 0; second < 10; ++second) {
        double longest = 0;
        for (int frame = 0; frame < 60; ++frame)
            longest = std::max(longest, bench::SecondsFor([&] { square.app.Step(); }));
        worst = std::min(worst, longest);
    }
    constexpr double Limit = 0.8e-3;
    bench::Report("voice-500-around-longest-frame", worst / Limit, 1);

    // Between two looks around there is only the microphone.
    int allocations[120];
    for (int& count : allocations) count = bench::AllocationsIn([&] { square.app.Step(); });
    std::ranges::sort(allocations);
    if (g_sent == 0) throw std::logic_error("The microphone is silent");
    bench::Report("microphone-allocations", allocations[std::size(allocations) * 9 / 10], 0);
});

}  // namespace
