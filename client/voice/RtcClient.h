#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "client/core/CoreEvent.h"
#include "client/core/NetworkEvent.h"
#include "client/core/SessionRecords.h"
#include "client/framework/LoggerUtils.h"
#include "client/framework/Singleton.h"
#include "engine/base/Event.h"

namespace Telvo::Zuzi::QEL::World::Protocol::Defines {
struct PhoneAnswerUpd;
}

namespace Telvo::Zuzi::QEL::Rtc {

enum class RecordSourceType : int32_t;

BOOST_DEFINE_ENUM_CLASS(RtcUseMode, Rtc, Phone)

/// Which voice room the user is in, and the user's wishes about voices.
///
/// In a space the user talks in the near room. A call that was accepted takes its place and gives it back at
/// the end. Both are left while the application is paused or has no connection, and come back afterwards.
/// Whom the user hears in the near room is RtcManager's business; the boot object has both.
///
/// The topics "StartVoice", "EndVoice", "EnableMic" and "EnableSpeaker" rule the near room. A call:
///
///     const auto enter = [](int32_t status, const std::shared_ptr<PhoneCallInfo>& room) {
///         if (room) RtcClient::Instance()->phoneInfo = {room->RoomName, room->Token};
///     };
///     PhoneSDK::Instance()->Call(role, enter);
///     PhoneSDK::Instance()->Answer(role, true, PhoneAnswerStatus::Accept, enter);    // the other side
///
/// Both are in the call two seconds after the answer. Who ends it tells the other one with
/// PhoneSDK::Instance()->HangUp(), and leaves with StopPhone().
///
/// RtcClient.cpp has the user's wishes and the near room, RtcCalls.cpp calls and interruptions.
class RtcClient : public VR::Singleton2<RtcClient> {
public:
    static constexpr const char* VOICERANGE = "VOICERANGE";
    static constexpr const char* VOICEVOLUME = "VOICEVOLUME";

    /// What a room's servers write when they heard something forbidden: type "audio", and the words.
    struct Result {
        std::vector<std::string> words;
    };
    struct Data {
        std::string type;
        Result result;
    };

    // --- Of the room in use. The tokens are secrets.

    std::string QRTCToken, roomName;
    std::string BGToken, bgRoomName;
    uint32_t BGCellLevel = 0, BGSpaceLevel = 0;
    /// The room was started; its own login comes later.
    bool QRTCIsLogin = false, PhoneIsLogin = false;
    bool GetQRTCIsLogin() const { return QRTCIsLogin; }
    bool GetPhoneIsLogin() const { return PhoneIsLogin; }
    /// From the moment a call was accepted, before its room is joined.
    bool IsInCall() const { return curUseMode == RtcUseMode::Phone; }
    /// False without a client.
    static bool IsInNearRoom() { return IsInstanceValid() && Instance()->QRTCIsLogin; }

    /// The call that is being set up. Whoever calls or answers fills them in first.
    std::optional<MetaCore::PhoneCallInfo> phoneInfo;
    std::string phoneCallID;
    /// The last wish that came with "StartVoice". Only the first one counts.
    bool needEnableMic = false;

    // --- The near room, with its background sounds. Only outside of calls.

    void StartVoice();
    void EndVoice();
    /// Once the near room has been started, where the space has such sounds.
    void LoginBgRoom();

    // --- The call room

    /// Whoever ended it.
    engine::Event<> OnCallEnded;
    void StartPhone();
    void StopPhone();
    /// Tells the analytics which call it was, and its beginning and end.
    void ReportFriendPhoneData(const std::string& p3001, const std::string& p3003, const std::string& p3004);

    // --- Both, for pauses

    void PauseRtc();
    void ResumeRtc();

    // --- The user's wishes. They are kept and count whenever a room is joined. Without naming a room, the
    // microphone is the near room's and the speaker is the call's.

    bool GetMicrophoneEnable(bool isPhone = false) const {
        return isPhone ? isMicrophoneEnablePhone : isMicrophoneEnable;
    }
    void SetMicrophoneEnable(bool enable, bool isPhone = false);
    bool GetSpeakerEnable(bool isPhone = true) const {
        return isPhone ? isSpeakerEnablePhone : isSpeakerEnable;
    }
    void SetSpeakerEnable(bool enable, bool isPhone = true);
    /// Silences the near room.
    void EnableNearVolume();
    void DisableNearVolume();
    // Kept for scripts that call them.
    void EnableBGM();
    void DisableBGM();

    /// How far voices carry, in metres. Survives a restart. What is no distance changes nothing.
    float GetVoiceRange() const;
    void SetVoiceRange(float range);
    /// Counts instead of the user's range until it is taken back with none. Lost with the process.
    void OverrideVoiceRange(std::optional<float> range);
    /// 0 is silence, 2 normal, more is louder. Survives a restart.
    int32_t GetVoiceVolume() const;
    void SetVoiceVolume(int32_t volume);
    void SetMuteUser(int64_t id, bool isMute);

    void OnCreated() override;
    void OnStarted() override;
    void OnAfterFrame() override;
    void OnPause(bool isPaused) override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(RtcClient, (VR::Singleton2<RtcClient>), (), (), ())

private:
    /// The rooms' certificate, by name; the library has none.
    static constexpr const char* QRTCCerPath = "a.cer";

    template <typename... Args>
    static void Log(std::string_view format, const Args&... args) {
        APPFramework::Utility::LoggerUtils::Log("[Vask][RtcClient]" + engine::Format(format, args...));
    }
    /// 0 for none.
    static uint64_t OwnId();
    void OnStartVoice(const std::shared_ptr<MetaCore::Message::StartVoice>& wish);
    void OnEndVoice();
    void StartVoiceIn(double seconds);
    engine::Task<> RestartVoice(double seconds);
    engine::Task<> RequestToken(int64_t ts);
    void OnToken(int64_t ts, MetaCore::NetworkErrorCode code, const engine::Payload& answer);
    void EndTokenRequests();
    void LoginRTCRoom();
    engine::Task<> AwaitLogin();
    void OnNearRoomLogin();
    void ApplyWishes(bool isPhone);
    void ApplyMicrophone(bool isPhone);
    void ApplySpeaker(bool isPhone);
    void OnMicrophone(std::span<const uint8_t> frame);
    void OnNearRoomMessage(const std::string& message) { OnRoomMessage("OnNearRoomMessage", message); }
    void OnPhoneRoomMessage(const std::string& message) { OnRoomMessage("OnPhoneRoomMessage", message); }
    static void OnRoomMessage(const char* where, const std::string& message);
    static void Record(RecordSourceType source, bool on);

    void OnPhoneAnswered(std::shared_ptr<World::Protocol::Defines::PhoneAnswerUpd> answer);
    void StartPhoneIn(double seconds);
    engine::Task<> LoginRTCNormalRoom(double seconds);
    static void HangUp();
    void OnCoreEvent(const std::shared_ptr<MetaCore::Message::CoreEvent>& event);

    bool isMicrophoneEnable = false, isMicrophoneEnablePhone = true;
    bool isSpeakerEnable = true, isSpeakerEnablePhone = true;
    bool isBgmEnable = true;
    float voiceRange = 5;
    std::optional<float> m_override;
    int32_t voiceVolume = 1;

    RtcUseMode curUseMode = RtcUseMode::Rtc;
    std::string startPhoneTime;
    bool paused = false, disconnected = false;
    bool firstStartVoice = true, shouldStartVoice = false;

    engine::TaskHandle restartVoice, reloginNormalRoom, tryStartLoginRoom, m_awaitLogin;
    /// Names the running series of token requests; 0 for none. Answers to earlier ones don't count.
    int64_t tryStartLoginRoomTs = 0, m_lastSeries = 0;
    /// Of real time: when the own place was last published.
    double _lastUpdateTime = 0;
};

BOOST_DESCRIBE_STRUCT(RtcClient::Result, (), (words))
BOOST_DESCRIBE_STRUCT(RtcClient::Data, (), (type, result))

}  // namespace Telvo::Zuzi::QEL::Rtc
