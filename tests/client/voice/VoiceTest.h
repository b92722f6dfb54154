#pragma once

#include <filesystem>

#include "client/core/Message.h"
#include "client/player/rig/Player.h"
#include "client/voice/Assembly.h"
#include "client/voice/RtcClient.h"
#include "client/voice/RtcManager.h"
#include "client/voice/rooms/IBgRoomRtcService.h"
#include "client/voice/rooms/ILiveRoomRtcService.h"
#include "client/voice/rooms/INearRoomRtcService.h"
#include "client/voice/rooms/IPhoneRoomRtcService.h"
#include "client/world/protocol/IPhoneService.h"
#include "engine/audio/Microphone.h"
#include "engine/base/Settings.h"
#include "tests/client/core/session/SessionTest.h"
#include "tests/client/voice/FakeRooms.h"

namespace Telvo::Zuzi::QEL::Rtc {

using APPFramework::ServiceManager;
using Rig = APPFramework::InputSDK::Player;
using engine::SceneObject;
using MetaCore::GlobalData;
using Topics = MetaCore::Message::Type;
namespace Proto = QELBase::Proto;

/// Fixture with an RtcClient and an RtcManager on the boot object. The local player has the id 5 and looks
/// along the z axis. Fakes replace the native libraries for the world server and for voice rooms.
class VoiceTest : public MetaCore::SessionTest {
protected:
    VoiceTest() {
        engine::Settings::Get().data = m_folder;
        engine::Microphone::SetDevices({});
        ServiceManager::RegisterServiceByAssembly(RoomServices());
        EachService([](auto& service) { service.Init(); });
        GlobalData::Instance().Me = std::make_shared<MetaCore::NetworkPlayer>(5);
        rig = SceneObject::Create("Player");
        head = SceneObject::Create("Head", rig);
        rig->AddComponent<Rig>()->hmdTransforms = {&head->Transform()};
        Rig::Instance();
        boot = SceneObject::Create("Boot");
        voice = boot->AddComponent<RtcClient>();
        settings = boot->AddComponent<RtcManager>();
        app.bus.Subscribe(
            Topics::DataAnalysisUpload,
            [this](const auto& report) {
                std::string line = engine::ToText(report->source);
                for (const auto& [key, value] : report->table)
                    line += " " + key + "=" + *value.template Get<std::string>();
                heard.push_back(line);
            },
            true);
        app.bus.Subscribe(
            Topics::VoiceUserBan, [this] { heard.push_back("banned"); }, true);
        app.RunFrame(2);
        TakeRoomCalls();
        TakeWorldCalls();
    }
    void TearDown() override {
        boot->Destroy();
        EachService([](auto& service) { service.Uninit(); });
        SessionTest::TearDown();
        std::filesystem::remove_all(m_folder);
        engine::Settings::Get() = {};
    }
    template <typename Visit>
    static void EachService(Visit visit) {
        visit(*ServiceManager::Get<World::Protocol::IPhoneService>());
        visit(*ServiceManager::Get<Protocol::INearRoomRtcService>());
        visit(*ServiceManager::Get<Protocol::IPhoneRoomRtcService>());
        visit(*ServiceManager::Get<Protocol::IBgRoomRtcService>());
        visit(*ServiceManager::Get<Protocol::ILiveRoomRtcService>());
    }

    /// Runs frames of 0.05 seconds until this time has passed.
    void Run(double seconds) {
        const double end = app.clock.Time() + seconds - 1e-6;
        while (app.clock.Time() < end) app.RunFrame(0.05);
    }
    Lines TakeWorldCalls() {
        Lines calls = SessionTest::TakeWorldCalls();
        std::erase(calls, "world_get_svr_latency");
        return calls;
    }
    /// Returns the calls of the library for voice rooms since the last TakeRoomCalls(), without the prefix
    /// "rtc_". Leaves out the calls that set callbacks.
    Lines TakeRoomCalls() {
        Lines calls = rooms.TakeCalls();
        for (std::string& call : calls) call.erase(0, 4);
        std::erase_if(calls, [](const std::string& call) { return call.find("_callback") != call.npos; });
        return calls;
    }

    enum class StartMicrophone { Muted, Open };
    /// Sends the message "StartVoice", which asks the client to join the near room. That happens when the
    /// user has entered a space.
    void RequestVoice(StartMicrophone microphone = StartMicrophone::Muted) {
        const auto wish = std::make_shared<MetaCore::Message::StartVoice>();
        wish->enableMic = microphone == StartMicrophone::Open;
        app.bus.Post(Topics::StartVoice, wish);
        Run(0.1);
    }
    /// Answers the oldest request for a token. The near room is called "Near", and the room for background
    /// sounds "Sounds".
    void GiveToken(int32_t status = Success) {
        library.Answer(
            "world_get_rtc_token", status,
            Read<Proto::SCMsgChatTokenRes>(
                "chatToken:'NearToken' roomName:'Near' "
                "msgBackgroundInfo{chatToken:'SoundsToken' roomName:'Sounds' spaceLevel:3 cellLevel:4}"));
    }
    /// Reports that the near room has been joined, as the library does.
    void ReportRoomJoined() { rooms.SendEvent("rtc_nearroom_set_event_callback", /*type=*/100); }
    /// Joins the near room, in which the user talks with nearby players. Drops the calls and events of that.
    void JoinNearRoom() {
        RequestVoice();
        GiveToken();
        ReportRoomJoined();
        Run(0.1);
        TakeRoomCalls();
        TakeWorldCalls();
        TakeHeard();
    }
    /// Sends a text message of the near room's servers.
    void SendRoomMessage(const std::string& text) {
        rooms.SendNearRoomMessage(library.Buffer(text), static_cast<int32_t>(text.size()),
                                  rooms.Callback("rtc_nearroom_set_message_callback").host);
    }
    /// Lets user 9 answer a call. `how`: a name in EnumPhoneAnswer, for example "Accept".
    void AnswerCall(const std::string& how) {
        library.SendEvent(
            "world_set_phone_event_callback", 1,
            Read<Proto::SCMsgPhoneAnswerUpd>("msgDstObjID{nID:9} enumAnswer:EnumPhoneAnswer_" + how));
    }
    /// Puts the user into a call: user 9 accepts it. Two seconds later, the client joins the call's room,
    /// "Call".
    void BeginCall() {
        voice->phoneInfo = {"Call", "CallToken"};
        AnswerCall("Accept");
    }
    /// Lets user 9 hang up.
    void HangUpCall() {
        library.SendEvent("world_set_phone_event_callback", /*type=*/2,
                          Read<Proto::SCMsgPhoneHungUpUpd>("msgHungUpObjID{nID:9}"));
    }
    /// Sends a CoreEvent of this type, for example "Logout".
    void SendCoreEvent(const char* type) { GlobalData::SendCoreEvent(type); }

    FakeRooms rooms;
    SceneObject *boot, *rig, *head;
    RtcClient* voice;
    RtcManager* settings;

private:
    const std::string m_folder = testing::TempDir() + "ostrel-voice-" + engine::ToText(getpid());
};

}  // namespace Telvo::Zuzi::QEL::Rtc
