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

    const float savedRange = engine::Preferences::Get().GetFloat(VOICERANGE, voiceRange);
    // Ignore a saved range of 0. It would silence all nearby players after every start of the client.
    if (IsValidRange(savedRange) && savedRange > 0) voiceRange = savedRange;
    voiceVolume = engine::Preferences::Get().GetInt(VOICEVOLUME, voiceVolume);
    Log("[Start]voiceRange:{0} voiceVolume:{1}", voiceRange, voiceVolume);
}

/// Subscribes to the messages that control voice chat, to the microphone, and to the events of rooms and
/// calls.
void RtcClient::OnStarted() {
    const auto enableNearMicrophone = [this](bool enable) { SetMicrophoneEnable(enable, /*isPhone=*/false); };
    const auto enableNearSpeaker = [this](bool enable) { SetSpeakerEnable(enable, /*isPhone=*/false); };
    engine::MessageBus& bus = engine::MessageBus::Get();
    bus.Subscribe(Topics::StartVoice, {this, &RtcClient::OnStartVoice}, engine::Immediately);
    bus.Subscribe(Topics::EndVoice, {this, &RtcClient::OnEndVoice}, engine::Immediately);
    bus.Subscribe(Topics::EnableMic, {this, enableNearMicrophone}, engine::Immediately);
    bus.Subscribe(Topics::EnableSpeaker, {this, enableNearSpeaker}, engine::Immediately);
    bus.Subscribe(Topics::InternalCoreEvent, {this, &RtcClient::OnCoreEvent}, engine::Immediately);

    AudioRecordManager::Instance()->Subscribe(RecordDataType::RecordTypeRtc,
                                              {this, &RtcClient::OnMicrophone});

    const auto nearRoom = ServiceManager::Get<INearRoomRtcService>();
    nearRoom->OnNearRoomLoginSuccess() += {this, &RtcClient::OnNearRoomLogin};
    nearRoom->OnNearRoomMessage() += {this, &RtcClient::OnNearRoomMessage};
    const auto phoneRoom = ServiceManager::Get<IPhoneRoomRtcService>();
    phoneRoom->OnPhoneRoomMessage() += {this, &RtcClient::OnPhoneRoomMessage};

    const auto calls = QELBase::Plugin::PhoneSDK::Instance();
    if (calls) {
        calls->PhoneAnsweredEvent() += {this, &RtcClient::OnPhoneAnswered};
        calls->PhoneAbortEvent() += {this, [this](const auto&) { StopPhone(); }};
        calls->PhoneHangUpEvent() += {this, [this](const auto&) { StopPhone(); }};
    }
}

void RtcClient::OnDestroyed() {
    // The first step leaves the near room, the second one the room of a call. Even if one of them fails, the
    // next ones must still run.
    engine::CatchAndLog("Voice", [this] { EndVoice(); });
    engine::CatchAndLog("Voice", [this] { StopPhone(); });
    Singleton2::OnDestroyed();
}

// ---- Joining and leaving the near room

/// Handles the message "StartVoice": joins the near room.
void RtcClient::OnStartVoice(const std::shared_ptr<MetaCore::Message::StartVoice>& message) {
    Log(" OnStartVoice enableMic:{0}", message->enableMic);
    m_wantsNearRoom = true;
    needEnableMic = message->enableMic;

    // Only the first message after a sign-in opens or mutes the microphone. Afterwards, the user decides.
    if (m_isFirstStart) isMicrophoneEnable = message->enableMic;
    m_isFirstStart = false;

    StartVoiceAfter(/*seconds=*/0);
}

void RtcClient::OnEndVoice() {
    m_wantsNearRoom = false;
    EndVoice();
}

/// Joins the near room after `seconds`. Replaces an earlier attempt that is still waiting.
void RtcClient::StartVoiceAfter(double seconds) {
    m_joinNearRoom.Stop();
    // Don't start a task while this component is being destroyed: that would log an error. This happens when
    // OnDestroyed() ends a call, since StopPhone() then wants to return to the near room.
    if (Owner().ActiveInHierarchy()) m_joinNearRoom = StartTask(WaitAndStartVoice(seconds));
}

/// Joins the near room after `seconds`, unless the client is paused, disconnected, or shouldn't join any
/// more.
engine::Task<> RtcClient::WaitAndStartVoice(double seconds) {
    co_await engine::Seconds(seconds);
    const bool canStart = !paused && !disconnected;
    if (canStart && m_wantsNearRoom) StartVoice();
}

/// Requests a token, with which OnToken() then joins the near room.
void RtcClient::StartVoice() {
    Log("StartVoice");
    if (paused || disconnected) return;
    if (QRTCIsLogin) return Log(" StartVoice:already login");
    if (m_mode == RtcUseMode::Phone) return;
    if (!GlobalData::Instance().Me) return Log(" qrtc StartVoice() fail: Instance.Me is null");
    Log(" startLoginRoom networkId:{0}", OwnId());

    EndTokenRequests();
    // Each series of token requests needs its own id, even if two series begin within the same millisecond.
    m_lastSeries = std::max(m_lastSeries + 1, TheClock().UtcMilliseconds());
    m_currentSeries = m_lastSeries;
    m_tokenRequests = StartTask(RequestToken(m_currentSeries));

    // If the server doesn't send a token, RequestToken() or OnToken() releases the microphone again.
    RequestMicrophone(RecordSourceType::RecordTypeRtcNearby, /*on=*/true);
}

/// Requests the token that is needed to join the voice room. Repeats the request if there is no response, but
/// not after an error response. `series` is the id of this series of requests.
engine::Task<> RtcClient::RequestToken(int64_t series) {
    constexpr int Retries = 10;
    constexpr double SecondsToWait = 5;
    const auto onResponse = [this, series](NetworkErrorCode code, const engine::Payload& response) {
        OnToken(series, code, response);
    };

    for (int attempt = 0; attempt <= Retries; ++attempt) {
        Log(" startLoginRoom attemp:{0} ts:{1}", attempt, series);
        const double requestTime = TheClock().RealTime();
        // The arguments before the callback are ignored, because the server knows the player and the room.
        NetworkManager::Instance()->GetVoiceToken(/*version=*/"004", roomName, engine::ToText(OwnId()),
                                                  /*expertTs=*/0, {this, onResponse});

        // When a response arrives, OnToken() resets `m_currentSeries`.
        while (m_currentSeries == series && TheClock().RealTime() - requestTime <= SecondsToWait)
            co_await engine::NextFrame();
        const bool hasResponse = m_currentSeries != series;
        if (hasResponse) co_return;
    }

    // Nothing has responded to any request. Give up, and release the microphone that StartVoice() requested.
    m_currentSeries = 0;
    RequestMicrophone(RecordSourceType::RecordTypeRtcNearby, /*on=*/false);
}

/// Handles the response to a token request: joins the near room, or releases the microphone if there is no
/// token.
void RtcClient::OnToken(int64_t series, NetworkErrorCode code, const engine::Payload& response) {
    Log(" startLoginRoom onResponse");
    const bool isOutdated = m_currentSeries != series;
    if (isOutdated) return Log(" startLoginRoom onResponse ignore");
    m_currentSeries = 0;

    const auto token = response.GetShared<World::Protocol::Defines::ChatTokenResponse>();
    if (token && code == NetworkErrorCode::Success) {
        StoreToken(*token);
        engine::CatchAndLog("Near room", [this] { JoinNearRoom(); });
    } else if (code == NetworkErrorCode::VoiceUserBan) {
        LoggerUtils::LogError("[Vask][RtcClient] startLoginRoom User Banned");
        RtcManager::Instance()->SendVoiceUserBanEvent();
    } else {
        LoggerUtils::LogError("[Vask][RtcClient] startLoginRoom NetworkErrorCode:" + ToString(code));
    }

    // If the client hasn't joined the room, release the microphone that StartVoice() has requested. But keep
    // it if SendVoiceUserBanEvent() has made a listener call StartVoice() again.
    const bool isRequestRunning = m_currentSeries != 0;
    if (!QRTCIsLogin && !isRequestRunning)
        RequestMicrophone(RecordSourceType::RecordTypeRtcNearby, /*on=*/false);
}

/// Stores the names and tokens of the near room and of the space's background sounds, if it has any.
void RtcClient::StoreToken(const World::Protocol::Defines::ChatTokenResponse& token) {
    QRTCToken = token.ChatToken;
    roomName = token.RoomName;

    const auto& background = token.Background;
    BGToken = background ? background->ChatToken : "";
    bgRoomName = background ? background->RoomName : "";
    BGCellLevel = background ? background->CellLevel : 0;
    BGSpaceLevel = background ? background->SpaceLevel : 0;

    Log(" startLoginRoom roomName:{0} bgRoomName:{1} BGCellLevel:{2} BGSpaceLevel:{3}", roomName, bgRoomName,
        BGCellLevel, BGSpaceLevel);
}

void RtcClient::EndTokenRequests() {
    m_currentSeries = 0;
    m_tokenRequests.Stop();
}

/// Joins the near room with the token in `QRTCToken`. OnNearRoomLogin() is called when the login has
/// succeeded.
void RtcClient::JoinNearRoom() {
    Log(" LoginRTCRoom roomName:{0}", roomName);
    if (QRTCIsLogin) return Log(" LoginRTCRoom already login, skip");
    const auto room = ServiceManager::Get<INearRoomRtcService>();
    if (!room->Inited() || OwnId() == 0) return Log(" LoginRTCRoom: no room service or no player");

    // `isEnable` only means that the room doesn't mute the microphone. ApplySettings() mutes or unmutes it.
    room->Start(QRTCCerPath, QRTCToken, roomName, OwnId(), /*isEnable=*/true);
    // In spite of its name, this is already true while the login is running.
    QRTCIsLogin = true;
    ApplySettings(/*isPhone=*/false);
    m_loginTimeout = StartTask(RejoinAfterTimeout());
}

/// If the login to the voice room takes longer than `Limit` seconds, leaves the room and joins it again with
/// a new token. This is necessary because a room that rejects a token sends no response. OnNearRoomLogin()
/// stops this task when the login has succeeded.
engine::Task<> RtcClient::RejoinAfterTimeout() {
    constexpr double Limit = 15;
    co_await engine::Seconds(Limit);
    LoggerUtils::LogError("[Vask][RtcClient] LoginRTCRoom: no response to the login, requesting a new token");
    // EndVoice() also stops this task. The next line still runs, because a task only ends where it waits.
    EndVoice();
    StartVoiceAfter(/*seconds=*/0);
}

/// Called when the login to the near room has succeeded.
void RtcClient::OnNearRoomLogin() {
    m_loginTimeout.Stop();
    // Let OnAfterFrame() send the player's position at once, without waiting for the usual interval.
    _lastUpdateTime = 0;
    // JoinNearRoom() did this, too, but before the login had succeeded.
    ApplySettings(/*isPhone=*/false);
}

void RtcClient::LoginBgRoom() {
    const bool hasBackgroundRoom =
        !bgRoomName.empty() && !BGToken.empty() && BGSpaceLevel != 0 && BGCellLevel != 0;
    if (!hasBackgroundRoom) return;
    if (!std::in_range<int32_t>(BGSpaceLevel) || !std::in_range<int32_t>(BGCellLevel))
        return engine::LogError("The background room's levels are out of range");

    const auto room = ServiceManager::Get<IBgRoomRtcService>();
    // The native library may need these two numbers to convert positions. It must get them before it joins
    // the room.
    room->SetConvertArgs(static_cast<int32_t>(BGSpaceLevel), static_cast<int32_t>(BGCellLevel));
    room->Start(QRTCCerPath, BGToken, bgRoomName, OwnId());
    room->EnableBgm(isBgmEnable);
}

void RtcClient::EndVoice() {
    Log(" EndVoice");
    // During a call, the near room has already been left.
    if (m_mode != RtcUseMode::Rtc) return;

    const auto backgroundRoom = ServiceManager::Get<IBgRoomRtcService>();
    backgroundRoom->EnableBgm(false);
    if (QRTCIsLogin) {
        // Unsubscribe while `QRTCIsLogin` is still true. Afterwards, these two calls would do nothing.
        RtcManager::Instance()->StopSubscribeAllNearbyPlayers();
        RtcManager::Instance()->StopSubscribeAllMeetingSpeakers();
    }
    QRTCIsLogin = false;

    // Cancel what would join the near room later.
    m_joinNearRoom.Stop();
    m_loginTimeout.Stop();
    EndTokenRequests();

    backgroundRoom->Stop();
    RequestMicrophone(RecordSourceType::RecordTypeRtcNearby, /*on=*/false);
    ServiceManager::Get<INearRoomRtcService>()->Stop();
}

// ---- In a room

/// Once a second while the user is in the near room, sends the user's position to this room and to the
/// space's background sounds. What the user hears of these depends on the position.
void RtcClient::OnAfterFrame() {
    constexpr double Interval = 1;
    const double now = TheClock().RealTime();
    const bool isTooEarly = now - _lastUpdateTime < Interval;
    if (!QRTCIsLogin || isTooEarly) return;

    const uint64_t id = OwnId();
    const std::optional<Ears> ears = Ears::Find();
    const bool hasPlayer = id != 0 && ears;
    if (!hasPlayer) return;
    _lastUpdateTime = now;

    const auto [x, y, z] = ears->place;
    const auto [angleX, angleY, angleZ] = ears->euler;
    ServiceManager::Get<INearRoomRtcService>()->PublishStreamPosition(
        id, static_cast<int32_t>(x), static_cast<int32_t>(y), static_cast<int32_t>(z));
    ServiceManager::Get<IBgRoomRtcService>()->UpdateBgSound(x, y, z, angleX, angleY, angleZ);
}

void RtcClient::OnMicrophone(std::span<const uint8_t> frame) {
    if (QRTCIsLogin) ServiceManager::Get<INearRoomRtcService>()->SendExternalAudioSample(frame);
    if (PhoneIsLogin) ServiceManager::Get<IPhoneRoomRtcService>()->SendExternalAudioSample(frame);
}

/// Requests the shared microphone for `source`, or releases it if `on` is false.
void RtcClient::RequestMicrophone(RecordSourceType source, bool on) {
    if (on) {
        AudioRecordManager::Instance()->StartRecord(source);
    } else if (AudioRecordManager::IsInstanceValid()) {
        // Without this check, Instance() would create a manager just to release its microphone.
        AudioRecordManager::Instance()->StopRecord(source);
    }
}

/// Handles a message from the servers of a voice room. If the user has said forbidden words, reports them to
/// the world server, which decides on a ban. `where`: the calling function's name, for the log.
void RtcClient::OnRoomMessage(const char* where, const std::string& message) {
    // Don't log the message: it quotes what the user said.
    Log(" ClientManager::{0} msg:***", where);
    Data data;
    try {
        data = engine::FromJson<Data>(engine::JsonData::Parse(message));
    } catch (const engine::JsonError&) {
        // Messages in other formats don't report forbidden words.
        return;
    }
    const bool hasForbiddenWords = data.type == "audio" && !data.result.words.empty();
    if (!hasForbiddenWords) return;
    // No callback is needed: NetworkManager stores the answer.
    NetworkManager::Instance()->ChatForbid(message, /*answer=*/nullptr);
    Log(" ClientManager::{0} 话语中有违规词", where);
}

// ---- The user's settings

void RtcClient::SetMicrophoneEnable(bool enable, bool isPhone) {
    Log("SetMicrophoneEnable, enable={0}, isPhone={1}, QRTCIsLogin={2}, PhoneIsLogin={3}", enable, isPhone,
        QRTCIsLogin, PhoneIsLogin);
    bool& setting = isPhone ? isMicrophoneEnablePhone : isMicrophoneEnable;
    setting = enable;
    UpdateMicrophoneMute(isPhone);
}

void RtcClient::SetSpeakerEnable(bool enable, bool isPhone) {
    bool& setting = isPhone ? isSpeakerEnablePhone : isSpeakerEnable;
    setting = enable;
    UpdateSpeakerMute(isPhone);
}

/// Applies the user's settings for the microphone and the speakers: if `isPhone` is true, to the voice room
/// of the call, otherwise to that for nearby players. Does nothing if the client isn't in that room.
void RtcClient::ApplySettings(bool isPhone) {
    UpdateMicrophoneMute(isPhone);
    UpdateSpeakerMute(isPhone);
}

/// Mutes the microphone while the application is paused or the user doesn't want to be heard, otherwise
/// unmutes it. `isPhone`: for the call, not for nearby players. A ban from talking doesn't apply to calls.
void RtcClient::UpdateMicrophoneMute(bool isPhone) {
    const bool isInRoom = isPhone ? PhoneIsLogin : QRTCIsLogin;
    if (!isInRoom) return;

    if (isPhone) {
        const bool isMute = paused || !isMicrophoneEnablePhone;
        ServiceManager::Get<IPhoneRoomRtcService>()->MuteMicrophone(isMute);
    } else {
        const bool isMute = paused || !isMicrophoneEnable || RtcManager::Instance()->ChatForbid();
        ServiceManager::Get<INearRoomRtcService>()->MuteMicrophone(isMute);
    }
}

/// Mutes the voices of others while the application is paused or the user doesn't want to hear them,
/// otherwise unmutes them. `isPhone`: for the call, not for nearby players.
void RtcClient::UpdateSpeakerMute(bool isPhone) {
    const bool isInRoom = isPhone ? PhoneIsLogin : QRTCIsLogin;
    if (!isInRoom) return;

    const bool isMute = paused || !GetSpeakerEnable(isPhone);
    if (isPhone)
        ServiceManager::Get<IPhoneRoomRtcService>()->MuteSpeaker(isMute);
    else
        ServiceManager::Get<INearRoomRtcService>()->MuteSpeaker(isMute);
}

// In spite of their names, EnableNearVolume() mutes nearby players, and DisableNearVolume() unmutes them.
void RtcClient::EnableNearVolume() {
    Log("EnableNearVolume");
    SetSpeakerEnable(/*enable=*/false, /*isPhone=*/false);
}
void RtcClient::DisableNearVolume() {
    Log("DisableNearVolume");
    SetSpeakerEnable(/*enable=*/true, /*isPhone=*/false);
}

// These two only write to the log. Scripts call them.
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
    // Pass the new range on to RtcManager, unless another range overrides it at the moment.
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
    voiceVolume = volume;
    RtcManager::Instance()->voiceVolume = volume;
}

void RtcClient::SetMuteUser(int64_t id, bool isMute) {
    Log(" SetMuteUser id={0} isMute={1}", id, isMute);
    RtcManager::Instance()->SetMuteUser(static_cast<uint64_t>(id), isMute);
}

}  // namespace Telvo::Zuzi::QEL::Rtc
