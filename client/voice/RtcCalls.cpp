#include "client/core/Message.h"
#include "client/core/WorldSDK.h"
#include "client/core/analytics/DataAnalysis.h"
#include "client/framework/ServiceManager.h"
#include "client/voice/RtcClient.h"
#include "client/voice/RtcManager.h"
#include "client/voice/record/AudioRecordManager.h"
#include "client/voice/rooms/IPhoneRoomRtcService.h"
#include "client/world/PhoneService.h"

// The parts of RtcClient that handle calls, pauses and lost connections.

namespace Telvo::Zuzi::QEL::Rtc {

using APPFramework::ServiceManager;
using MetaCore::DataAnalysis;
using Protocol::IPhoneRoomRtcService;
using Events = MetaCore::Message::CoreEventType;

namespace {

/// Seconds to wait before joining a room, so that the client has left the previous room completely.
/// `BetweenRooms` applies when a call begins or ends, `AfterInterruption` after a pause or a lost connection.
constexpr double BetweenRooms = 2, AfterInterruption = 1;

}  // namespace

// ---- Calls

void RtcClient::OnPhoneAnswered(std::shared_ptr<World::Protocol::Defines::PhoneAnswerUpd> answer) {
    if (answer->AnswerStatus == World::Protocol::PhoneAnswerStatus::Accept)
        StartPhone();
    else
        StopPhone();
}

void RtcClient::StartPhone() {
    Log("StartPhone");
    if (curUseMode == RtcUseMode::Phone) return;
    if (!phoneInfo) return Log(" StartPhone:phoneInfo is null");
    if (PhoneIsLogin) return Log(" StartPhone:already login");
    EndVoice();
    startPhoneTime = engine::ToText(DataAnalysis::currentTime());
    curUseMode = RtcUseMode::Phone;
    QRTCToken = phoneInfo->token.value_or("");
    roomName = phoneInfo->roomName.value_or("");
    Log(" qrtc phone networkId:{0} room name:{1}", OwnId(), roomName);
    StartPhoneAfter(BetweenRooms);
    RequestMicrophone(RecordSourceType::RecordTypeRtcCall, true);
}

void RtcClient::StartPhoneAfter(double seconds) {
    reloginNormalRoom.Stop();
    reloginNormalRoom = StartTask(LoginRTCNormalRoom(seconds));
}

engine::Task<> RtcClient::LoginRTCNormalRoom(double seconds) {
    co_await engine::Seconds(seconds);
    if (paused || disconnected || curUseMode != RtcUseMode::Phone) co_return;
    Log(" LoginRTCNormalRoom");
    if (PhoneIsLogin) {
        Log(" LoginRTCNormalRoom already login, skip");
        co_return;
    }
    const auto room = ServiceManager::Get<IPhoneRoomRtcService>();
    if (!room->Inited()) co_return;
    room->Start(QRTCCerPath, QRTCToken, roomName, OwnId(), true);
    PhoneIsLogin = true;
    ApplySettings(true);
}

void RtcClient::StopPhone() {
    Log(" StopPhone");
    if (curUseMode != RtcUseMode::Phone) return;
    ServiceManager::Get<IPhoneRoomRtcService>()->Stop();
    phoneInfo.reset();
    curUseMode = RtcUseMode::Rtc;
    PhoneIsLogin = false;
    StartVoiceAfter(BetweenRooms);
    reloginNormalRoom.Stop();
    ReportFriendPhoneData(phoneCallID, startPhoneTime, engine::ToText(DataAnalysis::currentTime()));
    RequestMicrophone(RecordSourceType::RecordTypeRtcCall, false);
    OnCallEnded.Raise();
}

void RtcClient::ReportFriendPhoneData(const std::string& p3001, const std::string& p3003,
                                      const std::string& p3004) {
    const auto report = std::make_shared<MetaCore::Message::DataAnalysisUpload>();
    report->table = {{"003001", p3001}, {"003003", p3003}, {"003004", p3004}};
    report->source = MetaCore::DataSource::LOGID_1094107;
    report->hasTimeStamp = report->hasSpaceId = report->hasSpaceName = report->hasUUID = true;
    engine::MessageBus::Get().Post(MetaCore::Message::Type::DataAnalysisUpload, report);
}

void RtcClient::HangUp() {
    if (const auto calls = QELBase::Plugin::PhoneSDK::Instance()) calls->HangUp();
}

// ---- Pauses and lost connections

void RtcClient::OnPause(bool isPaused) {
    Log(" OnApplicationPause:{0}", isPaused);
    paused = isPaused;
    if (paused)
        PauseRtc();
    else
        ResumeRtc();
    ApplySettings(false);
    ApplySettings(true);
}

void RtcClient::PauseRtc() {
    Log(" PauseRtc");
    if (phoneInfo) HangUp();
    StopPhone();
    EndVoice();
}

void RtcClient::ResumeRtc() {
    Log(" ResumeRtc");
    if (curUseMode == RtcUseMode::Phone)
        StartPhoneAfter(AfterInterruption);
    else
        StartVoiceAfter(AfterInterruption);
}

void RtcClient::OnCoreEvent(const std::shared_ptr<MetaCore::Message::CoreEvent>& event) {
    const std::string& type = event->type;
    const bool lost = type == Events::Reconnecting || type == Events::Disconnected;
    if (type == Events::Logout) {
        // Reset the microphone, the speakers, muted players and the ban for the next user.
        PauseRtc();
        shouldStartVoice = false;
        firstStartVoice = true;
        isMicrophoneEnablePhone = isSpeakerEnable = isSpeakerEnablePhone = true;
        restartVoice.Stop();
        RtcManager::Instance()->voiceUserBan = false;
        RtcManager::Instance()->ForgetMutedUsers();
    }
    const bool back = type == Events::ReconnectSussess || type == Events::LoginSuccessed;
    if (!lost && !back) return;
    Log(" {0}", type);
    disconnected = lost;
    if (type == Events::Disconnected) shouldStartVoice = false;
    if (lost) return PauseRtc();
    HangUp();
    ResumeRtc();
}

}  // namespace Telvo::Zuzi::QEL::Rtc
