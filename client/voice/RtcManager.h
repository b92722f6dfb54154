#pragma once

#include <algorithm>
#include <cstdint>
#include <unordered_map>
#include <vector>

#include "client/framework/Singleton.h"

namespace Telvo::Zuzi::QEL::Rtc {

class RtcMeetingSpeakerHandler;

/// The settings for the near room (see RtcClient): whom the user hears there, and how loud.
///
/// The user hears nearby players up to a certain distance, and only a limited number of them at once. In a
/// meeting, the user hears the speakers from any distance, and all other players more quietly. In a
/// conference, voices don't get quieter with the distance. Scripts of the space begin and end meetings and
/// conferences.
///
/// Volumes are the numbers of the native voice library: 0 is silent, 2 is normal, and higher numbers are
/// louder. If 0x8000 is added, the voice doesn't get quieter with the distance.
///
/// The only instance is on the same object as RtcClient. Changes take effect within two seconds.
class RtcManager : public VR::Singleton2<RtcManager> {
public:
    int32_t channelcount = 5;
    float limitDistance = 5;
    int32_t nearVolume = 2, mixerVolume = 1;
    /// Each of these two numbers holds two volumes: one for conferences in bits 16 to 31, and one for all
    /// other times in bits 0 to 15. A volume of 2 is normal. With 0x8000 added, as in 0x8002, voices don't
    /// get quieter with the distance.
    int64_t cloudNearVolume = 0x80020004, cloudMixerVolume = 0x10001;
    /// The volume that the user has chosen for all players. If it's negative, `nearVolume` and `mixerVolume`
    /// apply.
    int32_t voiceVolume = -1;
    /// Whether the server has refused a voice token because the user is banned.
    bool voiceUserBan = false;

    /// Returns how many nearby players can be heard at once.
    int32_t CHANNELCOUNT() const { return channelcount; }
    /// Returns how many nearby players are heard now.
    int32_t PLAYERCOUNT() const;
    /// Returns the distance in metres up to which nearby players are heard. If it's 0, none of them is heard.
    float LIMITDISTANCE() const { return limitDistance; }
    void SetLIMITDISTANCE(float value) { limitDistance = value; }
    /// Returns the volume of nearby players. During a conference, it contains the flag that keeps voices from
    /// getting quieter with the distance.
    int32_t NEARVOLUME() const;
    int32_t MIXERVOLUME() const { return voiceVolume < 0 ? mixerVolume : voiceVolume; }
    /// Returns the volume of nearby players during a meeting, in percent of their usual volume.
    int32_t MEETINGNEARVOLUMEPERCENT() const { return meetingNearVolumePercent; }
    void SetMEETINGNEARVOLUMEPERCENT(int32_t value) { meetingNearVolumePercent = std::clamp(value, 0, 100); }
    bool ENABLENEARVOICE() const { return enableNearVoice; }
    void SetENABLENEARVOICE(bool value) { enableNearVoice = value; }
    /// Returns whether the user is banned from talking at the moment.
    bool ChatForbid() const;

    void EnterConference();
    void LeaveConference();
    /// Sets `nearVolume` and `mixerVolume` from `cloudNearVolume` and `cloudMixerVolume`: during a
    /// conference, from their bits 16 to 31, otherwise from their lower 16 bits.
    void ShiftVolumn();
    /// Does nothing. Kept because scripts call it.
    void SwitchConference() {}

    void EnterMeeting();
    void LeaveMeeting();
    bool IsEnterMeeting() const { return isEnterMeeting; }
    // The next three functions do nothing outside a meeting.
    void AddPlayersToSpeakerWhiteList(const std::vector<int64_t>& uids);
    void RemovePlayersFromSpeakerWhiteList(const std::vector<int64_t>& uids);
    void SetMeetingWhiteList(const std::vector<int64_t>& list);
    const std::vector<int64_t>& MeetingSpeakerList() const { return meetingSpeakerList; }

    void SetMuteUser(uint64_t userId, bool isMuted) { muteUsers[userId] = isMuted; }
    bool GetMuteUser(uint64_t userId) const;
    void ForgetMutedUsers() { muteUsers.clear(); }

    void StopSubscribeAllNearbyPlayers();
    void StopSubscribeAllMeetingSpeakers();
    void SendVoiceUserBanEvent();

    void OnStarted() override;

    BOOST_DESCRIBE_CLASS(RtcManager, (VR::Singleton2<RtcManager>), (), (), ())

private:
    bool isEnterConference = false, isEnterMeeting = false, enableNearVoice = true;
    int32_t meetingNearVolumePercent = 40;
    std::vector<int64_t> meetingSpeakerList;
    engine::Ref<RtcMeetingSpeakerHandler> meetingSpeakerhandler;
    std::unordered_map<uint64_t, bool> muteUsers;
};

}  // namespace Telvo::Zuzi::QEL::Rtc
