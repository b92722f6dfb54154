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
/// `SecondsBetweenRooms` applies when a call begins or ends, `SecondsAfterInterruption` after a pause or a
/// lost connection.
constexpr double SecondsBetweenRooms = 2, SecondsAfterInterruption = 1;

}  // namespace

// ---- Calls

/// Called when a call was answered. Begins it if it was accepted, otherwise ends it.
void RtcClient::OnPhoneAnswered(std::shared_ptr<World::Protocol::Defines::PhoneAnswerUpd> answer) {
    if (answer->AnswerStatus == World::Protocol::PhoneAnswerStatus::Accept)
        StartPhone();
    else
        StopPhone();
}

/// Leaves the near room, and joins the room of the call in `phoneInfo` a little later.
void RtcClient::StartPhone() {
    Log("StartPhone");
    if (m_mode == RtcUseMode::Phone) return;
    if (!phoneInfo) return Log(" StartPhone:phoneInfo is null");
    if (PhoneIsLogin) return Log(" StartPhone:already login");

    // Leave the near room before the mode changes: in phone mode, EndVoice() does nothing.
    EndVoice();
    m_callStartTime = engine::ToText(DataAnalysis::currentTime());
    m_mode = RtcUseMode::Phone;

    QRTCToken = phoneInfo->token.value_or("");
    roomName = phoneInfo->roomName.value_or("");
    Log(" qrtc phone networkId:{0} room name:{1}", OwnId(), roomName);
    StartPhoneAfter(SecondsBetweenRooms);
    RequestMicrophone(RecordSourceType::RecordTypeRtcCall, /*on=*/true);
}

void RtcClient::StartPhoneAfter(double seconds) {
    m_joinCallRoom.Stop();
    m_joinCallRoom = StartTask(JoinCallRoom(seconds));
}

/// Joins the room of the current call after a delay.
engine::Task<> RtcClient::JoinCallRoom(double seconds) {
    co_await engine::Seconds(seconds);
    const bool hasCallEnded = m_mode != RtcUseMode::Phone;
    if (paused || disconnected || hasCallEnded) co_return;

    Log(" LoginRTCNormalRoom");
    if (PhoneIsLogin) {
        Log(" LoginRTCNormalRoom already login, skip");
        co_return;
    }
    const auto room = ServiceManager::Get<IPhoneRoomRtcService>();
    if (!room->Inited()) co_return;

    room->Start(QRTCCerPath, QRTCToken, roomName, OwnId(), /*isEnable=*/true);
    PhoneIsLogin = true;
    ApplySettings(/*isPhone=*/true);
}

/// Leaves the room of the call, and returns to the near room a little later. Does nothing without a call.
void RtcClient::StopPhone() {
    Log(" StopPhone");
    if (m_mode != RtcUseMode::Phone) return;

    ServiceManager::Get<IPhoneRoomRtcService>()->Stop();
    phoneInfo.reset();
    m_mode = RtcUseMode::Rtc;
    PhoneIsLogin = false;

    // Return to the near room, and cancel a login to the call's room that is still waiting.
    StartVoiceAfter(SecondsBetweenRooms);
    m_joinCallRoom.Stop();

    ReportFriendPhoneData(phoneCallID, m_callStartTime, engine::ToText(DataAnalysis::currentTime()));
    RequestMicrophone(RecordSourceType::RecordTypeRtcCall, /*on=*/false);
    OnCallEnded.Raise();
}

/// Reports a call for the usage statistics. `startTime` and `endTime` are in milliseconds since 1970 UTC.
void RtcClient::ReportFriendPhoneData(const std::string& callId, const std::string& startTime,
                                      const std::string& endTime) {
    const auto report = std::make_shared<MetaCore::Message::DataAnalysisUpload>();
    // In these reports, numbers stand for the names of the values.
    report->table = {{"003001", callId}, {"003003", startTime}, {"003004", endTime}};
    report->source = MetaCore::DataSource::LOGID_1094107;
    // The module that sends the report adds these values.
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

    // Normally, PauseRtc() has left all rooms. If the client is still in one, mute the microphone and the
    // speakers there until the pause ends.
    ApplySettings(/*isPhone=*/false);
    ApplySettings(/*isPhone=*/true);
}

/// Ends the call or leaves the near room. Called when the application is paused, the connection is lost or
/// the user signs out.
void RtcClient::PauseRtc() {
    Log(" PauseRtc");
    // HangUp() tells the other client that the call has ended, and StopPhone() leaves its room.
    if (phoneInfo) HangUp();
    StopPhone();
    // This also cancels the return to the near room that StopPhone() has just scheduled.
    EndVoice();
}

/// Joins the near room again or, if a call was accepted during the interruption, the room of that call. An
/// earlier call isn't continued: PauseRtc() has ended it.
void RtcClient::ResumeRtc() {
    Log(" ResumeRtc");
    if (m_mode == RtcUseMode::Phone)
        StartPhoneAfter(SecondsAfterInterruption);
    else
        StartVoiceAfter(SecondsAfterInterruption);
}

/// Ends the call or leaves the near room when the connection is lost or the user signs out. Returns to the
/// near room when the connection is back.
void RtcClient::OnCoreEvent(const std::shared_ptr<MetaCore::Message::CoreEvent>& event) {
    const std::string& type = event->type;
    if (type == Events::Logout) ResetForNextUser();

    const bool isConnectionLost = type == Events::Reconnecting || type == Events::Disconnected;
    const bool isConnectionBack = type == Events::ReconnectSussess || type == Events::LoginSuccessed;
    if (!isConnectionLost && !isConnectionBack) return;
    Log(" {0}", type);
    disconnected = isConnectionLost;
    // After "Disconnected", the near room isn't joined again before the next "StartVoice" message.
    if (type == Events::Disconnected) m_wantsNearRoom = false;

    if (isConnectionLost) {
        PauseRtc();
    } else {
        // The server may still have the call: when PauseRtc() ended it, the connection was already lost.
        HangUp();
        ResumeRtc();
    }
}

/// Leaves all rooms when the user signs out. Resets the microphone, the speakers, muted players and the ban.
void RtcClient::ResetForNextUser() {
    PauseRtc();
    m_wantsNearRoom = false;
    // The next user's first "StartVoice" message sets the microphone for the near room.
    m_isFirstStart = true;
    isMicrophoneEnablePhone = true;
    isSpeakerEnable = true;
    isSpeakerEnablePhone = true;
    m_joinNearRoom.Stop();
    RtcManager::Instance()->voiceUserBan = false;
    RtcManager::Instance()->ForgetMutedUsers();
}

}  // namespace Telvo::Zuzi::QEL::Rtc
