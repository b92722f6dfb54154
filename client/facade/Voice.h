#pragma once

#include <string>
#include <type_traits>
#include <vector>

#include "client/facade/Records.h"
#include "client/voice/RtcClient.h"
#include "client/voice/RtcManager.h"

namespace Telvo::VR::Vask {

/// Base class that passes calls on to the client's own singleton `Core`. If that singleton doesn't exist,
/// calls do nothing and return default values.
template <typename Core>
class Forwarder : public engine::Component {
protected:
    /// Calls `method` of the client's own singleton `Core`, and returns its result. Returns a default value,
    /// such as 0, if that singleton doesn't exist.
    template <typename Method, typename... Args>
    static auto QueryCore(Method method, const Args&... args) {
        using Answer = std::remove_cvref_t<decltype((std::declval<Core&>().*method)(args...))>;
        if (!HasCore()) return Answer();
        Core& core = *Core::Instance();
        return Answer((core.*method)(args...));
    }
    /// Calls `method`, a member function of `Core`.
    template <typename Method, typename... Args>
    static void CallCore(Method method, const Args&... args) {
        if (!HasCore()) return;
        Core& core = *Core::Instance();
        (core.*method)(args...);
    }

private:
    static bool HasCore() { return Core::IsInstanceValid() && Core::Instance(); }
};

/// Controls voice chat and calls, for scene scripts. See the client's own RtcClient.
class RtcClient : public Forwarder<Zuzi::QEL::Rtc::RtcClient> {
public:
    using Core = Zuzi::QEL::Rtc::RtcClient;
    using Data = Core::Data;
    using Result = Core::Result;

    // Scripts share values with each other through the next two fields. The client doesn't use them.
    PhoneCallInfo phoneInfo;
    std::string phoneCallID;

    bool GetQRTCIsLogin() const { return QueryCore(&Core::GetQRTCIsLogin); }
    bool GetPhoneIsLogin() const { return QueryCore(&Core::GetPhoneIsLogin); }
    void LoginBgRoom() { CallCore(&Core::LoginBgRoom); }
    void EnableNearVolume() { CallCore(&Core::EnableNearVolume); }
    void DisableNearVolume() { CallCore(&Core::DisableNearVolume); }
    void EnableBGM() { CallCore(&Core::EnableBGM); }
    void DisableBGM() { CallCore(&Core::DisableBGM); }
    void StartPhone() { CallCore(&Core::StartPhone); }
    void StopPhone() { CallCore(&Core::StopPhone); }
    float GetVoiceRange() const { return QueryCore(&Core::GetVoiceRange); }
    void SetVoiceRange(float range) { CallCore(&Core::SetVoiceRange, range); }
    int32_t GetVoiceVolume() const { return QueryCore(&Core::GetVoiceVolume); }
    void SetVoiceVolume(int32_t volume) { CallCore(&Core::SetVoiceVolume, volume); }
    // The next four functions apply to the current phone call if `isPhone` is true, otherwise to the voice
    // room for nearby players. Mind the defaults: microphone functions use the room, speaker functions the
    // call.
    bool GetMicrophoneEnable(bool isPhone = false) const {
        return QueryCore(&Core::GetMicrophoneEnable, isPhone);
    }
    void SetMicrophoneEnable(bool enable, bool isPhone = false) {
        CallCore(&Core::SetMicrophoneEnable, enable, isPhone);
    }
    bool GetSpeakerEnable(bool isPhone = true) const { return QueryCore(&Core::GetSpeakerEnable, isPhone); }
    void SetSpeakerEnable(bool enable, bool isPhone = true) {
        CallCore(&Core::SetSpeakerEnable, enable, isPhone);
    }
    void SetMuteUser(int64_t id, bool isMute) { CallCore(&Core::SetMuteUser, id, isMute); }
    void ReportFriendPhoneData(const std::string& p3001, const std::string& p3003, const std::string& p3004) {
        CallCore(&Core::ReportFriendPhoneData, p3001, p3003, p3004);
    }

    BOOST_DESCRIBE_CLASS(RtcClient, (engine::Component), (), (), ())
};

/// Controls whom the user hears and how loud, for scene scripts. See the client's own RtcManager.
class RtcManager : public Forwarder<Zuzi::QEL::Rtc::RtcManager> {
public:
    using Core = Zuzi::QEL::Rtc::RtcManager;

    int32_t voiceVolume = -1;

    int32_t CHANNELCOUNT() const { return QueryCore(&Core::CHANNELCOUNT); }
    int32_t PLAYERCOUNT() const { return QueryCore(&Core::PLAYERCOUNT); }
    int32_t NEARVOLUME() const { return QueryCore(&Core::NEARVOLUME); }
    int32_t MIXERVOLUME() const { return QueryCore(&Core::MIXERVOLUME); }
    bool IsEnterMeeting() const { return QueryCore(&Core::IsEnterMeeting); }
    std::vector<int64_t> MeetingSpeakerList() const { return QueryCore(&Core::MeetingSpeakerList); }
    float LIMITDISTANCE() const { return QueryCore(&Core::LIMITDISTANCE); }
    void SetLIMITDISTANCE(float value) { CallCore(&Core::SetLIMITDISTANCE, value); }
    int32_t MEETINGNEARVOLUMEPERCENT() const { return QueryCore(&Core::MEETINGNEARVOLUMEPERCENT); }
    void SetMEETINGNEARVOLUMEPERCENT(int32_t value) { CallCore(&Core::SetMEETINGNEARVOLUMEPERCENT, value); }
    bool ENABLENEARVOICE() const { return QueryCore(&Core::ENABLENEARVOICE); }
    void SetENABLENEARVOICE(bool value) { CallCore(&Core::SetENABLENEARVOICE, value); }
    void EnterConference() { CallCore(&Core::EnterConference); }
    void LeaveConference() { CallCore(&Core::LeaveConference); }
    void SwitchConference() { CallCore(&Core::SwitchConference); }
    void EnterMeeting() { CallCore(&Core::EnterMeeting); }
    void LeaveMeeting() { CallCore(&Core::LeaveMeeting); }
    void AddPlayersToSpeakerWhiteList(const std::vector<int64_t>& uids) {
        CallCore(&Core::AddPlayersToSpeakerWhiteList, uids);
    }
    void RemovePlayersFromSpeakerWhiteList(const std::vector<int64_t>& uids) {
        CallCore(&Core::RemovePlayersFromSpeakerWhiteList, uids);
    }
    void SetMeetingWhiteList(const std::vector<int64_t>& list) { CallCore(&Core::SetMeetingWhiteList, list); }
    void StopSubscribeAllMeetingSpeakers() { CallCore(&Core::StopSubscribeAllMeetingSpeakers); }
    void StopSubscribeAllNearbyPlayers() { CallCore(&Core::StopSubscribeAllNearbyPlayers); }

    BOOST_DESCRIBE_CLASS(RtcManager, (engine::Component), (), (), ())
};

}  // namespace Telvo::VR::Vask
