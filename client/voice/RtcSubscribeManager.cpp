#include "client/voice/RtcSubscribeManager.h"

#include <algorithm>

#include "client/framework/LoggerUtils.h"
#include "client/framework/ServiceManager.h"
#include "client/voice/Ears.h"
#include "client/voice/RtcClient.h"
#include "client/voice/RtcManager.h"
#include "client/voice/rooms/INearRoomRtcService.h"
#include "engine/scene/Application.h"

namespace Telvo::Zuzi::QEL::Rtc {

using APPFramework::ServiceManager;
using APPFramework::Utility::LoggerUtils;
using Protocol::INearRoomRtcService;

namespace {

constexpr double UpdateInterval = 1;

/// Returns the camera's rotation around the vertical axis in degrees, or 0 if there is no local player.
float ViewAngle() {
    const std::optional<Ears> ears = Ears::Find();
    return ears ? ears->euler.y : 0;
}

void LogUser(const char* what, const char* who, uint64_t userId) {
    LoggerUtils::Log(engine::Format("[Vask][RtcSubscribeManager]{0}{1}, userid:{2}", what, who, userId));
}

}  // namespace

// ---- Changes to the list

void RtcSubscribeManager::SubscribeNearby(uint64_t userId, float horiAngle, float vertAngle, float distance,
                                          int32_t nearVolume, int32_t mixerVolume) {
    if (!RtcClient::IsInNearRoom() || m_speakers.wanted.Has(userId)) return;
    const auto places = static_cast<size_t>(std::max(0, RtcManager::Instance()->CHANNELCOUNT()));
    if (!m_nearby.wanted.Has(userId) && m_nearby.wanted.Count() >= places) return;
    m_nearby.wanted.Set(userId,
                        {userId, horiAngle, vertAngle, distance, nearVolume, mixerVolume, ViewAngle()});
}

void RtcSubscribeManager::UnsubscribeNearby(uint64_t userId) {
    if (RtcClient::IsInNearRoom()) m_nearby.wanted.Remove(userId);
}

void RtcSubscribeManager::SubscribeSpeaker(uint64_t userId, int32_t nearVolume, int32_t mixerVolume) {
    if (!RtcClient::IsInNearRoom()) return;
    m_nearby.wanted.Remove(userId);
    m_speakers.wanted.Set(userId, {.nearVolume = nearVolume, .mixerVolume = mixerVolume});
}

void RtcSubscribeManager::UnsubscribeSpeaker(uint64_t userId) {
    if (RtcClient::IsInNearRoom()) m_speakers.wanted.Remove(userId);
}

// ---- Updates of the room

void RtcSubscribeManager::OnFrame() {
    const double now = engine::Application::Get().clock.RealTime();
    if (now - lastUpdateTime < UpdateInterval) return;
    lastUpdateTime = now;
    UpdateSubscriptions();
}

void RtcSubscribeManager::UpdateSubscriptions() {
    if (!RtcClient::IsInNearRoom()) {
        // No need to unsubscribe: the room has dropped all subscriptions when the user left it.
        for (Group* group : {&m_speakers, &m_nearby}) {
            group->wanted.Clear();
            group->subscribed.clear();
        }
        return;
    }
    const auto room = ServiceManager::Get<INearRoomRtcService>();
    UnsubscribeUnwanted(m_speakers, *room);
    UnsubscribeUnwanted(m_nearby, *room);
    const RtcManager& settings = *RtcManager::Instance();
    Update(m_speakers, 100, *room);
    Update(m_nearby, settings.IsEnterMeeting() ? settings.MEETINGNEARVOLUMEPERCENT() : 100, *room);
}

/// Unsubscribes the players in `group` whom the user shouldn't hear any more. A player who has moved to the
/// other group, for example from the nearby players to the speakers, stays subscribed.
void RtcSubscribeManager::UnsubscribeUnwanted(Group& group, INearRoomRtcService& room) const {
    for (const uint64_t userId : group.subscribed) {
        if (IsWanted(userId)) continue;
        LogUser("Unsubscribe", group.name, userId);
        room.UnsubscribeStream(userId);
    }
}

void RtcSubscribeManager::Update(Group& group, int32_t volume, INearRoomRtcService& room) {
    const float look = ViewAngle();
    for (const auto& [userId, info] : group.wanted) {
        // Correct the angle if the user has turned since it was measured. Speakers of a meeting are heard
        // without a direction: their `info.userId` is 0.
        const bool isPlaced = info.userId != 0;
        const float angle = isPlaced ? engine::WrapDegrees(info.horiAngle + look - info.look) : 0;
        const bool known = std::ranges::find(group.subscribed, userId) != group.subscribed.end();
        if (!known) LogUser("Subscribe", group.name, userId);
        const auto tell = known ? &INearRoomRtcService::UpdateSubscribeStreamWithPosition
                                : &INearRoomRtcService::SubscribeStreamWithPosition;
        (room.*tell)(userId, angle, info.vertAngle, info.distance, info.nearVolume, info.mixerVolume);
        room.SetUserPlaybackVolume(userId, volume);
    }
    group.subscribed.clear();
    for (const auto& [userId, info] : group.wanted) group.subscribed.push_back(userId);
}

/// Unsubscribes all players. This component is destroyed with its scene, but the user may stay in the voice
/// room.
void RtcSubscribeManager::OnDestroyed() {
    UnsubscribeAllNearby();
    UnsubscribeAllSpeakers();
    Singleton2::OnDestroyed();
}

void RtcSubscribeManager::UnsubscribeAllNearby() { UnsubscribeAll(m_nearby); }
void RtcSubscribeManager::UnsubscribeAllSpeakers() { UnsubscribeAll(m_speakers); }

void RtcSubscribeManager::UnsubscribeAll(Group& group) {
    if (!RtcClient::IsInNearRoom()) return;
    const auto room = ServiceManager::Get<INearRoomRtcService>();
    for (const uint64_t userId : group.subscribed) room->UnsubscribeStream(userId);
    group.subscribed.clear();
    group.wanted.Clear();
}

}  // namespace Telvo::Zuzi::QEL::Rtc
