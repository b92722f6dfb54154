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
struct ChatTokenResponse;
struct PhoneAnswerUpd;
}  // namespace Telvo::Zuzi::QEL::World::Protocol::Defines

namespace Telvo::Zuzi::QEL::Rtc {

enum class RecordSourceType : int32_t;

BOOST_DEFINE_ENUM_CLASS(RtcUseMode, Rtc, Phone)

/// Joins and leaves voice rooms, which are channels for voice chat, and keeps the user's voice settings.
///
/// In a space, the user talks with nearby players in the near room. During a call, the user is in the call's
/// room instead. When the application is paused or the connection is lost, RtcClient ends the call or leaves
/// the near room. It joins the near room again when the application resumes or the connection is back. But
/// after the events "Disconnected" and "Logout", it first waits for the next "StartVoice" message.
///
/// The topics "StartVoice", "EndVoice", "EnableMic" and "EnableSpeaker" control the near room. A call is made
/// like this:
///
///     const auto enter = [](int32_t status, const std::shared_ptr<PhoneCallInfo>& room) {
///         if (room) RtcClient::Instance()->phoneInfo = {room->RoomName, room->Token};
///     };
///     PhoneSDK::Instance()->Call(role, enter);
///     PhoneSDK::Instance()->Answer(role, true, PhoneAnswerStatus::Accept, enter);    // on the called client
///
/// Both clients join the call's room two seconds after the call was accepted. To end the call, a client calls
/// PhoneSDK::Instance()->HangUp(), which informs the other client. Then it calls StopPhone().
///
/// RtcManager has the settings for whom the user hears in the near room. Both components are on the same
/// object as MetaEntrance, which starts the client.
///
/// RtcClient.cpp implements the settings and the near room, RtcCalls.cpp calls and interruptions.
class RtcClient : public VR::Singleton2<RtcClient> {
public:
    static constexpr const char* VOICERANGE = "VOICERANGE";
    static constexpr const char* VOICEVOLUME = "VOICEVOLUME";

    /// The part of `Data` that contains the forbidden words.
    struct Result {
        std::vector<std::string> words;
    };
    /// The message that the servers of a voice room send when the user has said forbidden words. Its type is
    /// "audio".
    struct Data {
        std::string type;
        Result result;
    };

    // --- The current room. The tokens are secret: never log them.

    std::string QRTCToken, roomName;
    std::string BGToken, bgRoomName;
    uint32_t BGCellLevel = 0, BGSpaceLevel = 0;
    /// `QRTCIsLogin`: whether the client is in the near room. `PhoneIsLogin`: whether it's in the room of a
    /// call. Both become true as soon as the client starts to join, while the login to the room is still
    /// running.
    bool QRTCIsLogin = false, PhoneIsLogin = false;
    bool GetQRTCIsLogin() const { return QRTCIsLogin; }
    bool GetPhoneIsLogin() const { return PhoneIsLogin; }
    /// Returns whether the user is in a voice call. True as soon as the call is accepted, even before its
    /// room is joined.
    bool IsInCall() const { return m_mode == RtcUseMode::Phone; }
    /// Returns whether the client has joined the near room or is joining it. Returns false if there's no
    /// RtcClient.
    static bool IsInNearRoom() { return IsInstanceValid() && Instance()->QRTCIsLogin; }

    /// The room and token of the current call. Code that makes or answers a call must set this before the
    /// call starts.
    std::optional<MetaCore::PhoneCallInfo> phoneInfo;
    /// The current call's id for the usage report. Set it together with `phoneInfo`.
    std::string phoneCallID;
    /// Whether the latest "StartVoice" message asked for an open microphone. RtcClient only obeys the first
    /// such message after a sign-in. Later ones leave the microphone as the user has set it.
    bool needEnableMic = false;

    // --- The near room and its background sounds. StartVoice() and EndVoice() do nothing during a call.

    /// Starts to join the near room.
    void StartVoice();
    /// Leaves the near room, or cancels joining it, and stops the background sounds.
    void EndVoice();
    /// Starts the space's background sounds, if it has any. Call this after joining the near room.
    void LoginBgRoom();

    // --- Calls

    /// Raised when a call has ended, no matter which side ended it.
    engine::Event<> OnCallEnded;
    void StartPhone();
    void StopPhone();
    /// Sends a usage report about a call. `startTime` and `endTime` are in milliseconds since 1970 UTC.
    void ReportFriendPhoneData(const std::string& callId, const std::string& startTime,
                               const std::string& endTime);

    // --- Interruptions of calls and of the near room

    void PauseRtc();
    void ResumeRtc();

    // --- The user's settings. They stay when the client joins another room. `isPhone` selects the setting
    // for calls instead of the one for the near room. The defaults differ: the microphone functions use the
    // near room, the speaker functions use calls.

    bool GetMicrophoneEnable(bool isPhone = false) const {
        return isPhone ? isMicrophoneEnablePhone : isMicrophoneEnable;
    }
    void SetMicrophoneEnable(bool enable, bool isPhone = false);
    bool GetSpeakerEnable(bool isPhone = true) const {
        return isPhone ? isSpeakerEnablePhone : isSpeakerEnable;
    }
    void SetSpeakerEnable(bool enable, bool isPhone = true);
    /// In spite of its name, mutes other players while the user isn't in a call. DisableNearVolume() unmutes
    /// them.
    void EnableNearVolume();
    void DisableNearVolume();
    // The next two functions only write to the log. They're kept because scripts call them.
    void EnableBGM();
    void DisableBGM();

    /// Returns the distance in metres up to which the user hears nearby players.
    float GetVoiceRange() const;
    /// Sets the distance in metres up to which the user hears nearby players, and saves it on the device.
    /// Ignores negative and infinite numbers, and NaN.
    void SetVoiceRange(float range);
    /// Sets the distance up to which the user hears nearby players to `range` metres, instead of the user's
    /// own setting. Call this with std::nullopt to return to that setting. Doesn't save `range`.
    void OverrideVoiceRange(std::optional<float> range);
    /// Returns the volume of other players while the user isn't in a call: 0 is silent, 2 is normal, and
    /// higher numbers are louder.
    int32_t GetVoiceVolume() const;
    /// Sets the volume of other players while the user isn't in a call, and saves it on the device.
    void SetVoiceVolume(int32_t volume);
    void SetMuteUser(int64_t id, bool isMute);

    void OnCreated() override;
    void OnStarted() override;
    void OnAfterFrame() override;
    void OnPause(bool isPaused) override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(RtcClient, (VR::Singleton2<RtcClient>), (), (), ())

private:
    /// File name of a certificate, which the room services expect as an argument but don't use.
    static constexpr const char* QRTCCerPath = "a.cer";

    template <typename... Args>
    static void Log(std::string_view format, const Args&... args) {
        APPFramework::Utility::LoggerUtils::Log("[Vask][RtcClient]" + engine::Format(format, args...));
    }
    /// Returns the local player's network id, or 0 if there is no local player.
    static uint64_t OwnId();
    void OnStartVoice(const std::shared_ptr<MetaCore::Message::StartVoice>& message);
    void OnEndVoice();
    void StartVoiceAfter(double seconds);
    engine::Task<> WaitAndStartVoice(double seconds);
    engine::Task<> RequestToken(int64_t series);
    void OnToken(int64_t series, MetaCore::NetworkErrorCode code, const engine::Payload& response);
    void StoreToken(const World::Protocol::Defines::ChatTokenResponse& token);
    void EndTokenRequests();
    void JoinNearRoom();
    engine::Task<> RejoinAfterTimeout();
    void OnNearRoomLogin();
    void ApplySettings(bool isPhone);
    void UpdateMicrophoneMute(bool isPhone);
    void UpdateSpeakerMute(bool isPhone);
    void OnMicrophone(std::span<const uint8_t> frame);
    void OnNearRoomMessage(const std::string& message) { OnRoomMessage("OnNearRoomMessage", message); }
    void OnPhoneRoomMessage(const std::string& message) { OnRoomMessage("OnPhoneRoomMessage", message); }
    static void OnRoomMessage(const char* where, const std::string& message);
    static void RequestMicrophone(RecordSourceType source, bool on);

    void OnPhoneAnswered(std::shared_ptr<World::Protocol::Defines::PhoneAnswerUpd> answer);
    void StartPhoneAfter(double seconds);
    engine::Task<> JoinCallRoom(double seconds);
    static void HangUp();
    void OnCoreEvent(const std::shared_ptr<MetaCore::Message::CoreEvent>& event);
    void ResetForNextUser();

    bool isMicrophoneEnable = false, isMicrophoneEnablePhone = true;
    bool isSpeakerEnable = true, isSpeakerEnablePhone = true;
    bool isBgmEnable = true;
    /// The user's own setting. While `m_rangeOverride` is set, that range applies instead.
    float voiceRange = 5;
    std::optional<float> m_rangeOverride;
    int32_t voiceVolume = 1;

    /// `Phone` during a call, otherwise `Rtc`.
    RtcUseMode m_mode = RtcUseMode::Rtc;
    /// Start of the current call, in milliseconds since 1970 UTC.
    std::string m_callStartTime;
    /// Whether the application is paused, and whether the connection to the world server is lost. No room is
    /// joined while one of them is true.
    bool paused = false, disconnected = false;
    /// `m_isFirstStart`: whether no "StartVoice" message has arrived since the sign-in. `m_wantsNearRoom`:
    /// whether to join the near room again after a call or an interruption.
    bool m_isFirstStart = true, m_wantsNearRoom = false;

    /// `m_joinNearRoom` and `m_joinCallRoom` wait before they join the near room or the room of a call.
    /// `m_tokenRequests` requests a token for the near room, and `m_loginTimeout` waits for the login there.
    engine::TaskHandle m_joinNearRoom, m_joinCallRoom, m_tokenRequests, m_loginTimeout;
    /// `m_currentSeries`: id of the running series of token requests; 0 if there is none. Responses to
    /// earlier series are ignored. `m_lastSeries`: id of the latest series.
    int64_t m_currentSeries = 0, m_lastSeries = 0;
    /// Time when the local player's position was last sent to the near room, in seconds of real time.
    double _lastUpdateTime = 0;
};

BOOST_DESCRIBE_STRUCT(RtcClient::Result, (), (words))
BOOST_DESCRIBE_STRUCT(RtcClient::Data, (), (type, result))

}  // namespace Telvo::Zuzi::QEL::Rtc
