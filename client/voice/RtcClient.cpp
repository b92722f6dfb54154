#include "client/voice/RtcClient.h"

#include <cmath>

#include "client/core/GlobalData.h"
#include "client/core/Message.h"
#include "client/core/WorldSDK.h"
#include "client/core/objects/NetworkPlayer.h"
#include "client/core/session/NetworkManager.h"
#include "client/framework/ServiceManager.h"
#include "client/voice/Ears.h"
#include "client/voice/RtcManager.h"
#include "client/voice/record/AudioRecordManager.h"
#include "client/voice/rooms/IBgRoomRtcService.h"
#include "client/voice/rooms/INearRoomRtcService.h"
#include "client/voice/rooms/IPhoneRoomRtcService.h"
#include "client/world/PhoneService.h"
#include "client/world/records/WorldRecords.h"
#include "engine/base/JsonMapping.h"
#include "engine/device/Preferences.h"
#include "engine/scene/Application.h"

namespace Telvo::Zuzi::QEL::Rtc {

using APPFramework::ServiceManager;
using APPFramework::Utility::LoggerUtils;
using MetaCore::GlobalData;
using MetaCore::NetworkErrorCode;
using MetaCore::NetworkManager;
using Protocol::IBgRoomRtcService;
using Protocol::INearRoomRtcService;
using Protocol::IPhoneRoomRtcService;
using Topics = MetaCore::Message::Type;

namespace {

const engine::Clock& TheClock() { return engine::Application::Get().clock; }

bool IsValidRange(float range) { return std::isfinite(range) && range >= 0; }

}  // namespace

uint64_t RtcClient::OwnId() {
    const auto& me = GlobalData::Instance().Me;
    return me ? me->NetworkId : 0;
}

// ---- Start and end

void RtcClient::OnCreated() {
    // Register this component as the singleton, so that IsInstanceValid() returns true from now on.
    Instance();
    const float range = engine::Preferences::Get().GetFloat(VOICERANGE, voiceRange);
    // Ignore a saved range of 0. It would silence all nearby players after every start of the client.
    if (IsValidRange(range) && range > 0) voiceRange = range;
    voiceVolume = engine::Preferences::Get().GetInt(VOICEVOLUME, voiceVolume);
    Log("[Start]voiceRange:{0} voiceVolume:{1}", voiceRange, voiceVolume);
}

void RtcClient::OnStarted() {
    engine::MessageBus& bus = engine::MessageBus::Get();
    bus.Subscribe(Topics::StartVoice, {this, &RtcClient::OnStartVoice}, true);
    bus.Subscribe(Topics::EndVoice, {this, &RtcClient::OnEndVoice}, true);
    bus.Subscribe(Topics::EnableMic, {this, [this](bool on) { SetMicrophoneEnable(on, false); }}, true);
    bus.Subscribe(Topics::EnableSpeaker, {this, [this](bool on) { SetSpeakerEnable(on, false); }}, true);
    bus.Subscribe(Topics::InternalCoreEvent, {this, &RtcClient::OnCoreEvent}, true);
    AudioRecordManager::Instance()->Subscribe(RecordDataType::RecordTypeRtc,
                                              {this, &RtcClient::OnMicrophone});

    const auto nearRoom = ServiceManager::Get<INearRoomRtcService>();
    nearRoom->OnNearRoomLoginSuccess() += {this, &RtcClient::OnNearRoomLogin};
    nearRoom->OnNearRoomMessage() += {this, &RtcClient::OnNearRoomMessage};
    ServiceManager::Get<IPhoneRoomRtcService>()->OnPhoneRoomMessage() +=
        {this, &RtcClient::OnPhoneRoomMessage};
    if (const auto calls = QELBase::Plugin::PhoneSDK::Instance()) {
        calls->PhoneAnsweredEvent() += {this, &RtcClient::OnPhoneAnswered};
        calls->PhoneAbortEvent() += {this, [this](const auto&) { StopPhone(); }};
        calls->PhoneHangUpEvent() += {this, [this](const auto&) { StopPhone(); }};
    }
}

void RtcClient::OnDestroyed() {
    engine::CatchAndLog("Voice", [this] { EndVoice(); });
    engine::CatchAndLog("Voice", [this] { StopPhone(); });
    Singleton2::OnDestroyed();
}

// ---- Joining and leaving the near room

void RtcClient::OnStartVoice(const std::shared_ptr<MetaCore::Message::StartVoice>& wish) {
    Log(" OnStartVoice enableMic:{0}", wish->enableMic);
    shouldStartVoice = true;
    needEnableMic = wish->enableMic;
    if (std::exchange(firstStartVoice, false)) isMicrophoneEnable = wish->enableMic;
    StartVoiceAfter(0);
}

void RtcClient::OnEndVoice() {
    shouldStartVoice = false;
    EndVoice();
}

void RtcClient::StartVoiceAfter(double seconds) {
    restartVoice.Stop();
    // Don't start a task while this component is being destroyed: that would log an error. OnDestroyed()
    // calls this function indirectly if it ends a voice call.
    if (Owner().ActiveInHierarchy()) restartVoice = StartTask(RestartVoice(seconds));
}

engine::Task<> RtcClient::RestartVoice(double seconds) {
    co_await engine::Seconds(seconds);
    if (!paused && !disconnected && shouldStartVoice) StartVoice();
}

void RtcClient::StartVoice() {
    Log("StartVoice");
    if (paused || disconnected) return;
    if (QRTCIsLogin) return Log(" StartVoice:already login");
    if (curUseMode == RtcUseMode::Phone) return;
    if (!GlobalData::Instance().Me) return Log(" qrtc StartVoice() fail: Instance.Me is null");
    Log(" startLoginRoom networkId:{0}", OwnId());
    EndTokenRequests();
    // Each series of token requests needs its own id, even if two series begin within the same millisecond.
    tryStartLoginRoomTs = m_lastSeries = std::max(m_lastSeries + 1, TheClock().UtcMilliseconds());
    tryStartLoginRoom = StartTask(RequestToken(tryStartLoginRoomTs));
    RequestMicrophone(RecordSourceType::RecordTypeRtcNearby, true);
}

/// Requests the token that is needed to join the voice room. Repeats the request if there is no response, but
/// not after an error response.
engine::Task<> RtcClient::RequestToken(int64_t ts) {
    constexpr int Retries = 10;
    constexpr double Limit = 5;
    for (int attempt = 0; attempt <= Retries; ++attempt) {
        Log(" startLoginRoom attemp:{0} ts:{1}", attempt, ts);
        const double asked = TheClock().RealTime();
        NetworkManager::Instance()->GetVoiceToken(
            "004", roomName, engine::ToText(OwnId()), 0,
            {this, [this, ts](NetworkErrorCode code, const engine::Payload& answer) {
                 OnToken(ts, code, answer);
             }});
        while (tryStartLoginRoomTs == ts && TheClock().RealTime() - asked <= Limit)
            co_await engine::NextFrame();
        if (tryStartLoginRoomTs != ts) co_return;
    }
    tryStartLoginRoomTs = 0;
    RequestMicrophone(RecordSourceType::RecordTypeRtcNearby, false);
}

void RtcClient::OnToken(int64_t ts, NetworkErrorCode code, const engine::Payload& answer) {
    Log(" startLoginRoom onResponse");
    if (tryStartLoginRoomTs != ts) return Log(" startLoginRoom onResponse ignore");
    tryStartLoginRoomTs = 0;
    using World::Protocol::Defines::ChatTokenResponse;
    if (const auto token = answer.GetShared<ChatTokenResponse>();
        token && code == NetworkErrorCode::Success) {
        QRTCToken = token->ChatToken;
        roomName = token->RoomName;
        const auto& sounds = token->Background;
        BGToken = sounds ? sounds->ChatToken : "";
        bgRoomName = sounds ? sounds->RoomName : "";
        BGCellLevel = sounds ? sounds->CellLevel : 0;
        BGSpaceLevel = sounds ? sounds->SpaceLevel : 0;
        Log(" startLoginRoom roomName:{0} bgRoomName:{1} BGCellLevel:{2} BGSpaceLevel:{3}", roomName,
            bgRoomName, BGCellLevel, BGSpaceLevel);
        engine::CatchAndLog("Near room", [this] { LoginRTCRoom(); });
    } else if (code == NetworkErrorCode::VoiceUserBan) {
        LoggerUtils::LogError("[Vask][RtcClient] startLoginRoom User Banned");
        RtcManager::Instance()->SendVoiceUserBanEvent();
    } else {
        LoggerUtils::LogError("[Vask][RtcClient] startLoginRoom NetworkErrorCode:" + ToString(code));
    }
    // If the client hasn't joined the room, release the microphone. Keep it if another token request is
    // running: listeners may start one when they hear that the user is banned.
    if (!QRTCIsLogin && tryStartLoginRoomTs == 0)
        RequestMicrophone(RecordSourceType::RecordTypeRtcNearby, false);
}

void RtcClient::EndTokenRequests() {
    tryStartLoginRoomTs = 0;
    tryStartLoginRoom.Stop();
}

void RtcClient::LoginRTCRoom() {
    Log(" LoginRTCRoom roomName:{0}", roomName);
    if (QRTCIsLogin) return Log(" LoginRTCRoom already login, skip");
    const auto room = ServiceManager::Get<INearRoomRtcService>();
    if (!room->Inited() || !OwnId()) return Log(" LoginRTCRoom: no room service or no player");
    room->Start(QRTCCerPath, QRTCToken, roomName, OwnId(), true);
    QRTCIsLogin = true;
    ApplySettings(false);
    m_loginTimeout = StartTask(RejoinAfterTimeout());
}

/// If the login to the voice room takes longer than `Limit` seconds, leaves the room and joins it again with
/// a new token. This is necessary because a room that rejects a token sends no response. OnNearRoomLogin()
/// stops this task when the login has succeeded.
engine::Task<> RtcClient::RejoinAfterTimeout() {
    constexpr double Limit = 15;
    co_await engine::Seconds(Limit);
    LoggerUtils::LogError("[Vask][RtcClient] LoginRTCRoom: no response to the login, requesting a new token");
    EndVoice();
    StartVoiceAfter(0);
}

void RtcClient::OnNearRoomLogin() {
    m_loginTimeout.Stop();
    _lastUpdateTime = 0;
    ApplySettings(false);
}

void RtcClient::LoginBgRoom() {
    if (bgRoomName.empty() || BGToken.empty() || BGSpaceLevel == 0 || BGCellLevel == 0) return;
    if (!std::in_range<int32_t>(BGSpaceLevel) || !std::in_range<int32_t>(BGCellLevel))
        return engine::LogError("The background room's levels are out of range");
    const auto room = ServiceManager::Get<IBgRoomRtcService>();
    room->SetConvertArgs(static_cast<int32_t>(BGSpaceLevel), static_cast<int32_t>(BGCellLevel));
    room->Start(QRTCCerPath, BGToken, bgRoomName, OwnId());
    room->EnableBgm(isBgmEnable);
}

void RtcClient::EndVoice() {
    Log(" EndVoice");
    if (curUseMode != RtcUseMode::Rtc) return;
    const auto sounds = ServiceManager::Get<IBgRoomRtcService>();
    sounds->EnableBgm(false);
    if (QRTCIsLogin) {
        // Unsubscribe while `QRTCIsLogin` is still true. Afterwards, these two calls would do nothing.
        RtcManager::Instance()->StopSubscribeAllNearbyPlayers();
        RtcManager::Instance()->StopSubscribeAllMeetingSpeakers();
    }
    QRTCIsLogin = false;
    restartVoice.Stop();
    m_loginTimeout.Stop();
    EndTokenRequests();
    sounds->Stop();
    RequestMicrophone(RecordSourceType::RecordTypeRtcNearby, false);
    ServiceManager::Get<INearRoomRtcService>()->Stop();
}

// ---- In a room

void RtcClient::OnAfterFrame() {
    constexpr double Interval = 1;
    const double now = TheClock().RealTime();
    if (!QRTCIsLogin || now - _lastUpdateTime < Interval) return;
    const uint64_t id = OwnId();
    const std::optional<Ears> ears = Ears::Find();
    if (!id || !ears) return;
    _lastUpdateTime = now;
    const auto [x, y, z] = ears->place;
    const auto [down, right, roll] = ears->euler;
    ServiceManager::Get<INearRoomRtcService>()->PublishStreamPosition(
        id, static_cast<int32_t>(x), static_cast<int32_t>(y), static_cast<int32_t>(z));
    ServiceManager::Get<IBgRoomRtcService>()->UpdateBgSound(x, y, z, down, right, roll);
}

void RtcClient::OnMicrophone(std::span<const uint8_t> frame) {
    if (QRTCIsLogin) ServiceManager::Get<INearRoomRtcService>()->SendExternalAudioSample(frame);
    if (PhoneIsLogin) ServiceManager::Get<IPhoneRoomRtcService>()->SendExternalAudioSample(frame);
}

void RtcClient::RequestMicrophone(RecordSourceType source, bool on) {
    if (on)
        AudioRecordManager::Instance()->StartRecord(source);
    else if (AudioRecordManager::IsInstanceValid())
        AudioRecordManager::Instance()->StopRecord(source);
}

/// Handles a message from the servers of a voice room. If the user has said forbidden words, reports them to
/// the world server, which decides on a ban. NetworkManager receives the decision.
void RtcClient::OnRoomMessage(const char* where, const std::string& message) {
    // Don't log the message: it quotes what the user said.
    Log(" ClientManager::{0} msg:***", where);
    Data data;
    try {
        data = engine::FromJson<Data>(engine::JsonData::Parse(message));
    } catch (const engine::JsonError&) {
        return;
    }
    if (data.type != "audio" || data.result.words.empty()) return;
    NetworkManager::Instance()->ChatForbid(message, nullptr);
    Log(" ClientManager::{0} 话语中有违规词", where);
}

// ---- The user's settings

void RtcClient::SetMicrophoneEnable(bool enable, bool isPhone) {
    Log("SetMicrophoneEnable, enable={0}, isPhone={1}, QRTCIsLogin={2}, PhoneIsLogin={3}", enable, isPhone,
        QRTCIsLogin, PhoneIsLogin);
    (isPhone ? isMicrophoneEnablePhone : isMicrophoneEnable) = enable;
    UpdateMicrophoneMute(isPhone);
}

void RtcClient::SetSpeakerEnable(bool enable, bool isPhone) {
    (isPhone ? isSpeakerEnablePhone : isSpeakerEnable) = enable;
    UpdateSpeakerMute(isPhone);
}

void RtcClient::ApplySettings(bool isPhone) {
    UpdateMicrophoneMute(isPhone);
    UpdateSpeakerMute(isPhone);
}

/// Mutes or unmutes the microphone: if `isPhone` is true, in the voice room of the call, otherwise in that
/// for nearby players. A ban from talking doesn't apply to calls.
void RtcClient::UpdateMicrophoneMute(bool isPhone) {
    if (isPhone && PhoneIsLogin)
        ServiceManager::Get<IPhoneRoomRtcService>()->MuteMicrophone(paused || !isMicrophoneEnablePhone);
    if (!isPhone && QRTCIsLogin)
        ServiceManager::Get<INearRoomRtcService>()->MuteMicrophone(paused || !isMicrophoneEnable ||
                                                                   RtcManager::Instance()->ChatForbid());
}

void RtcClient::UpdateSpeakerMute(bool isPhone) {
    if (isPhone && PhoneIsLogin)
        ServiceManager::Get<IPhoneRoomRtcService>()->MuteSpeaker(paused || !isSpeakerEnablePhone);
    if (!isPhone && QRTCIsLogin)
        ServiceManager::Get<INearRoomRtcService>()->MuteSpeaker(paused || !isSpeakerEnable);
}

void RtcClient::EnableNearVolume() {
    Log("EnableNearVolume");
    SetSpeakerEnable(false, false);
}
void RtcClient::DisableNearVolume() {
    Log("DisableNearVolume");
    SetSpeakerEnable(true, false);
}
void RtcClient::EnableBGM() { Log("EnableBGM"); }
void RtcClient::DisableBGM() { Log("DisableBGM"); }

float RtcClient::GetVoiceRange() const {
    const float range = m_rangeOverride.value_or(voiceRange);
    Log("GetVoiceRange:{0}", range);
    return range;
}

void RtcClient::SetVoiceRange(float range) {
    if (!IsValidRange(range)) return;
    engine::Preferences::Get().SetFloat(VOICERANGE, range);
    voiceRange = range;
    OverrideVoiceRange(m_rangeOverride);
}

void RtcClient::OverrideVoiceRange(std::optional<float> range) {
    m_rangeOverride = range;
    RtcManager::Instance()->limitDistance = range.value_or(voiceRange);
}

int32_t RtcClient::GetVoiceVolume() const {
    Log("GetVoiceVolume:{0}", voiceVolume);
    return voiceVolume;
}

void RtcClient::SetVoiceVolume(int32_t volume) {
    engine::Preferences::Get().SetInt(VOICEVOLUME, volume);
    RtcManager::Instance()->voiceVolume = voiceVolume = volume;
}

void RtcClient::SetMuteUser(int64_t id, bool isMute) {
    Log(" SetMuteUser id={0} isMute={1}", id, isMute);
    RtcManager::Instance()->SetMuteUser(static_cast<uint64_t>(id), isMute);
}

}  // namespace Telvo::Zuzi::QEL::Rtc
