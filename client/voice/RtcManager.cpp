#include "client/voice/RtcManager.h"

#include "client/core/GlobalData.h"
#include "client/framework/LoggerUtils.h"
#include "client/voice/RtcClient.h"
#include "client/voice/RtcHandlers.h"
#include "client/voice/RtcSubscribeManager.h"

namespace Telvo::Zuzi::QEL::Rtc {

using APPFramework::Utility::LoggerUtils;

namespace {

/// Flag that is added to a volume during a conference, so that voices don't get quieter with the distance.
constexpr int32_t SameVolumeAtAnyDistance = 0x8000;

}  // namespace

void RtcManager::OnStarted() {
    meetingSpeakerhandler = Owner().GetOrAddComponent<RtcMeetingSpeakerHandler>();
}

// ---- Volumes

int32_t RtcManager::PLAYERCOUNT() const { return RtcSubscribeManager::Instance()->NearbyCount(); }

int32_t RtcManager::NEARVOLUME() const {
    const bool hasUserVolume = voiceVolume >= 0;
    // ShiftVolumn() has set `nearVolume`. During a conference, it already contains the flag.
    if (!hasUserVolume) return nearVolume;
    return isEnterConference ? voiceVolume | SameVolumeAtAnyDistance : voiceVolume;
}

void RtcManager::EnterConference() {
    isEnterConference = true;
    ShiftVolumn();
    RtcClient::Instance()->EnableBGM();
}

void RtcManager::LeaveConference() {
    isEnterConference = false;
    ShiftVolumn();
    RtcClient::Instance()->DisableBGM();
}

void RtcManager::ShiftVolumn() {
    // `cloudNearVolume` and `cloudMixerVolume` hold both: the volume for conferences in bits 16 to 31, the
    // usual one in bits 0 to 15.
    const int lowestBit = isEnterConference ? 16 : 0;
    nearVolume = static_cast<int32_t>((cloudNearVolume >> lowestBit) & 0xffff);
    mixerVolume = static_cast<int32_t>((cloudMixerVolume >> lowestBit) & 0xffff);
}

// ---- Meetings

void RtcManager::EnterMeeting() {
    LoggerUtils::Log("[Vask][RtcManager]EnterMeeting");
    isEnterMeeting = true;
}

void RtcManager::LeaveMeeting() {
    LoggerUtils::Log("[Vask][RtcManager]LeaveMeeting");
    isEnterMeeting = false;
    meetingSpeakerList.clear();
}

/// Lets the user hear these players as speakers of the meeting. Does nothing outside a meeting.
void RtcManager::AddPlayersToSpeakerWhiteList(const std::vector<int64_t>& uids) {
    if (!isEnterMeeting) return;
    for (const int64_t uid : uids) {
        if (std::ranges::find(meetingSpeakerList, uid) == meetingSpeakerList.end())
            meetingSpeakerList.push_back(uid);
    }
}

/// Makes speakers of the meeting normal participants again. Does nothing outside a meeting.
void RtcManager::RemovePlayersFromSpeakerWhiteList(const std::vector<int64_t>& uids) {
    if (!isEnterMeeting) return;
    for (const int64_t uid : uids) {
        const auto found = std::ranges::find(meetingSpeakerList, uid);
        if (found != meetingSpeakerList.end()) meetingSpeakerList.erase(found);
    }
}

void RtcManager::SetMeetingWhiteList(const std::vector<int64_t>& list) {
    if (isEnterMeeting) meetingSpeakerList = list;
}

// ---- Muted players and bans

bool RtcManager::GetMuteUser(uint64_t userId) const {
    const auto found = muteUsers.find(userId);
    return found != muteUsers.end() && found->second;
}

bool RtcManager::ChatForbid() const { return MetaCore::GlobalData::Instance().ChatForbid(); }

void RtcManager::StopSubscribeAllNearbyPlayers() {
    if (RtcSubscribeManager::IsInstanceValid()) RtcSubscribeManager::Instance()->UnsubscribeAllNearby();
}
void RtcManager::StopSubscribeAllMeetingSpeakers() {
    if (RtcSubscribeManager::IsInstanceValid()) RtcSubscribeManager::Instance()->UnsubscribeAllSpeakers();
}

void RtcManager::SendVoiceUserBanEvent() {
    voiceUserBan = true;
    engine::MessageBus::Get().Post(MetaCore::Message::Type::VoiceUserBan);
}

}  // namespace Telvo::Zuzi::QEL::Rtc
