#pragma once

#include <algorithm>
#include <cstdint>
#include <unordered_map>
#include <vector>

#include "client/framework/Singleton.h"

namespace Telvo::Zuzi::QEL::Rtc {

class RtcMeetingSpeakerHandler;

/// The settings of whom the user hears in the near room, and how loud.
///
/// Nearby players are heard up to a distance, and only so many at once. In a meeting its speakers are heard
/// wherever they are, and others more quietly. In a conference, distance makes nobody quieter.
///
/// Volumes are the library's: 0 is silence, 2 normal, more is louder; with 0x8000 added the distance doesn't
/// count. The boot object has the one manager, beside RtcClient. Changes are heard within two seconds.
class RtcManager : public VR::Singleton2<RtcManager> {
public:
    int32_t channelcount = 5;
    float limitDistance = 5;
    int32_t nearVolume = 2, mixerVolume = 1;
    /// Two volumes each: in a conference, and outside of one in the lower 16 bits.
    int64_t cloudNearVolume = 0x80020004, cloudMixerVolume = 0x10001;
    /// The user's own choice; negative for none.
    int32_t voiceVolume = -1;
    /// The server gave no voice token because the user is banned.
    bool voiceUserBan = false;

    /// The most nearby players that are heard at once, and how many are.
    int32_t CHANNELCOUNT() const { return channelcount; }
    int32_t PLAYERCOUNT() const;
    /// In metres; 0 silences everybody near.
    float LIMITDISTANCE() const { return limitDistance; }
    void SetLIMITDISTANCE(float value) { limitDistance = value; }
    int32_t NEARVOLUME() const;
    int32_t MIXERVOLUME() const { return voiceVolume < 0 ? mixerVolume : voiceVolume; }
    /// Of nearby players during a meeting: 0 to 100.
    int32_t MEETINGNEARVOLUMEPERCENT() const { return meetingNearVolumePercent; }
    void SetMEETINGNEARVOLUMEPERCENT(int32_t value) { meetingNearVolumePercent = std::clamp(value, 0, 100); }
    bool ENABLENEARVOICE() const { return enableNearVoice; }
    void SetENABLENEARVOICE(bool value) { enableNearVoice = value; }
    /// The user is banned from talking at the moment.
    bool ChatForbid() const;

    void EnterConference();
    void LeaveConference();
    /// Takes the volumes from the cloud's pairs anew.
    void ShiftVolumn();
    /// Kept for scripts that call it.
    void SwitchConference() {}

    void EnterMeeting();
    void LeaveMeeting();
    bool IsEnterMeeting() const { return isEnterMeeting; }
    // Only during a meeting.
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
