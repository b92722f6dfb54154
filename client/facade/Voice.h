#pragma once

#include <string>
#include <type_traits>
#include <vector>

#include "client/facade/Records.h"
#include "client/voice/RtcClient.h"
#include "client/voice/RtcManager.h"

namespace Telvo::VR::Vask {

/// Passes calls on to the one object of the session's class, once that is there.
template <typename Core>
class Forwarder : public engine::Component {
protected:
    template <typename Method, typename... Args>
    static auto Ask(Method method, const Args&... args) {
        using Answer = std::remove_cvref_t<decltype((std::declval<Core&>().*method)(args...))>;
        return Core::IsInstanceValid() && Core::Instance() ? Answer((*Core::Instance().*method)(args...))
                                                           : Answer();
    }
    template <typename Method, typename... Args>
    static void Tell(Method method, const Args&... args) {
        if (Core::IsInstanceValid() && Core::Instance()) (*Core::Instance().*method)(args...);
    }
};

/// The user's voice as scene scripts know it; see the session's class of the same name for what each does.
/// Before that one is there, wishes are dropped and answers are those of silence.
class RtcClient : public Forwarder<Zuzi::QEL::Rtc::RtcClient> {
public:
    using Core = Zuzi::QEL::Rtc::RtcClient;
    using Data = Core::Data;
    using Result = Core::Result;

    // For scripts among themselves.
    PhoneCallInfo phoneInfo;
    std::string phoneCallID;

    bool GetQRTCIsLogin() const { return Ask(&Core::GetQRTCIsLogin); }
    bool GetPhoneIsLogin() const { return Ask(&Core::GetPhoneIsLogin); }
    void LoginBgRoom() { Tell(&Core::LoginBgRoom); }
    void EnableNearVolume() { Tell(&Core::EnableNearVolume); }
    void DisableNearVolume() { Tell(&Core::DisableNearVolume); }
    void EnableBGM() { Tell(&Core::EnableBGM); }
    void DisableBGM() { Tell(&Core::DisableBGM); }
    void StartPhone() { Tell(&Core::StartPhone); }
    void StopPhone() { Tell(&Core::StopPhone); }
    float GetVoiceRange() const { return Ask(&Core::GetVoiceRange); }
    void SetVoiceRange(float range) { Tell(&Core::SetVoiceRange, range); }
    int32_t GetVoiceVolume() const { return Ask(&Core::GetVoiceVolume); }
    void SetVoiceVolume(int32_t volume) { Tell(&Core::SetVoiceVolume, volume); }
    // Without naming a room, the microphone is the near room's and the speaker is the call's.
    bool GetMicrophoneEnable(bool isPhone = false) const { return Ask(&Core::GetMicrophoneEnable, isPhone); }
    void SetMicrophoneEnable(bool enable, bool isPhone = false) {
        Tell(&Core::SetMicrophoneEnable, enable, isPhone);
    }
    bool GetSpeakerEnable(bool isPhone = true) const { return Ask(&Core::GetSpeakerEnable, isPhone); }
    void SetSpeakerEnable(bool enable, bool isPhone = true) {
        Tell(&Core::SetSpeakerEnable, enable, isPhone);
    }
    void SetMuteUser(int64_t id, bool isMute) { Tell(&Core::SetMuteUser, id, isMute); }
    void ReportFriendPhoneData(const std::string& p3001, const std::string& p3003, const std::string& p3004) {
        Tell(&Core::ReportFriendPhoneData, p3001, p3003, p3004);
    }

    BOOST_DESCRIBE_CLASS(RtcClient, (engine::Component), (), (), ())
};

/// Whom the user hears, likewise.
class RtcManager : public Forwarder<Zuzi::QEL::Rtc::RtcManager> {
public:
    using Core = Zuzi::QEL::Rtc::RtcManager;

    int32_t voiceVolume = -1;

    int32_t CHANNELCOUNT() const { return Ask(&Core::CHANNELCOUNT); }
    int32_t PLAYERCOUNT() const { return Ask(&Core::PLAYERCOUNT); }
    int32_t NEARVOLUME() const { return Ask(&Core::NEARVOLUME); }
    int32_t MIXERVOLUME() const { return Ask(&Core::MIXERVOLUME); }
    bool IsEnterMeeting() const { return Ask(&Core::IsEnterMeeting); }
    std::vector<int64_t> MeetingSpeakerList() const { return Ask(&Core::MeetingSpeakerList); }
    float LIMITDISTANCE() const { return Ask(&Core::LIMITDISTANCE); }
    void SetLIMITDISTANCE(float value) { Tell(&Core::SetLIMITDISTANCE, value); }
    int32_t MEETINGNEARVOLUMEPERCENT() const { return Ask(&Core::MEETINGNEARVOLUMEPERCENT); }
    void SetMEETINGNEARVOLUMEPERCENT(int32_t value) { Tell(&Core::SetMEETINGNEARVOLUMEPERCENT, value); }
    bool ENABLENEARVOICE() const { return Ask(&Core::ENABLENEARVOICE); }
    void SetENABLENEARVOICE(bool value) { Tell(&Core::SetENABLENEARVOICE, value); }
    void EnterConference() { Tell(&Core::EnterConference); }
    void LeaveConference() { Tell(&Core::LeaveConference); }
    void SwitchConference() { Tell(&Core::SwitchConference); }
    void EnterMeeting() { Tell(&Core::EnterMeeting); }
    void LeaveMeeting() { Tell(&Core::LeaveMeeting); }
    void AddPlayersToSpeakerWhiteList(const std::vector<int64_t>& uids) {
        Tell(&Core::AddPlayersToSpeakerWhiteList, uids);
    }
    void RemovePlayersFromSpeakerWhiteList(const std::vector<int64_t>& uids) {
        Tell(&Core::RemovePlayersFromSpeakerWhiteList, uids);
    }
    void SetMeetingWhiteList(const std::vector<int64_t>& list) { Tell(&Core::SetMeetingWhiteList, list); }
    void StopSubscribeAllMeetingSpeakers() { Tell(&Core::StopSubscribeAllMeetingSpeakers); }
    void StopSubscribeAllNearbyPlayers() { Tell(&Core::StopSubscribeAllNearbyPlayers); }

    BOOST_DESCRIBE_CLASS(RtcManager, (engine::Component), (), (), ())
};

}  // namespace Telvo::VR::Vask
