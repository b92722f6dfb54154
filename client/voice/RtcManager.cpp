#include "client/voice/RtcManager.h"

#include "client/core/GlobalData.h"
#include "client/framework/LoggerUtils.h"
#include "client/voice/RtcClient.h"
#include "client/voice/RtcHandlers.h"
#include "client/voice/RtcSubscribeManager.h"

namespace Telvo::Zuzi::QEL::Rtc {

using APPFramework::Utility::LoggerUtils;

namespace {

/// Flag that is added to a volume during a conference. The voice then doesn't get quieter with the distance.
constexpr int32_t ConferenceFlag = 0x8000;

}  // namespace

void RtcManager::OnStarted() {
    meetingSpeakerhandler = Owner().GetOrAddComponent<RtcMeetingSpeakerHandler>();
}

// ---- Volumes

int32_t RtcManager::PLAYERCOUNT() const { return RtcSubscribeManager::Instance()->NearbyCount(); }

int32_t RtcManager::NEARVOLUME() const {
    const bool hasUserVolume = voiceVolume >= 0;
    if (!hasUserVolume) return nearVolume;
    return isEnterConference ? voiceVolume | ConferenceFlag : voiceVolume;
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
    // Both numbers hold the volume for conferences in their upper half, and the usual volume in the lower
    // one.
    const int shift = isEnterConference ? 16 : 0;
    nearVolume = static_cast<int32_t>((cloudNearVolume >> shift) & 0xffff);
    mixerVolume = static_cast<int32_t>((cloudMixerVolume >> shift) & 0xffff);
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

void RtcManager::AddPlayersToSpeakerWhiteList(const std::vector<int64_t>& uids) {
    if (!isEnterMeeting) return;
    for (const int64_t uid : uids) {
        if (std::ranges::find(meetingSpeakerList, uid) == meetingSpeakerList.end())
            meetingSpeakerList.push_back(uid);
    }
}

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
