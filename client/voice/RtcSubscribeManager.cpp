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

/// Seconds between two updates of the room.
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
    // A speaker of a meeting never counts as a nearby player.
    if (!RtcClient::IsInNearRoom() || m_speakers.wanted.Has(userId)) return;

    // The user only hears a limited number of nearby players at once. Ignore further ones, but update those
    // who are in the list.
    const auto maxPlayers = static_cast<size_t>(std::max(0, RtcManager::Instance()->CHANNELCOUNT()));
    const bool isFull = m_nearby.wanted.Count() >= maxPlayers;
    if (isFull && !m_nearby.wanted.Has(userId)) return;

    m_nearby.wanted.Set(userId, {.userId = userId,
                                 .horiAngle = horiAngle,
                                 .vertAngle = vertAngle,
                                 .distance = distance,
                                 .nearVolume = nearVolume,
                                 .mixerVolume = mixerVolume,
                                 .viewAngleBefore = ViewAngle()});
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

/// Once a second, passes on to the near room which players the user should hear, and from where.
void RtcSubscribeManager::OnFrame() {
    const double now = engine::Application::Get().clock.RealTime();
    if (now - lastUpdateTime < UpdateInterval) return;
    lastUpdateTime = now;
    UpdateSubscriptions();
}

/// Subscribes the near room to the voices of all players whom the user should hear, and unsubscribes all
/// others.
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

    constexpr int32_t FullPercent = 100;
    const RtcManager& settings = *RtcManager::Instance();
    SubscribeWanted(m_speakers, FullPercent, *room);
    // During a meeting, the speakers are louder than everybody else.
    const int32_t nearbyPercent =
        settings.IsEnterMeeting() ? settings.MEETINGNEARVOLUMEPERCENT() : FullPercent;
    SubscribeWanted(m_nearby, nearbyPercent, *room);
}

/// Unsubscribes the players in `group` whom the user shouldn't hear any more. A player who has moved to the
/// other group, for example from the nearby players to the speakers, stays subscribed. SubscribeWanted()
/// updates `group.subscribed` afterwards.
void RtcSubscribeManager::UnsubscribeUnwanted(Group& group, INearRoomRtcService& room) const {
    for (const uint64_t userId : group.subscribed) {
        if (IsWanted(userId)) continue;
        LogUser("Unsubscribe", group.name, userId);
        room.UnsubscribeStream(userId);
    }
}

/// Subscribes the new players in `group`, and updates the positions and volumes of the others.
/// `volumePercent` applies to the whole group.
void RtcSubscribeManager::SubscribeWanted(Group& group, int32_t volumePercent, INearRoomRtcService& room) {
    const float viewAngle = ViewAngle();
    for (const auto& [userId, info] : group.wanted) {
        // Speakers of a meeting are heard without a direction. Their `info.userId` is 0.
        const bool hasDirection = info.userId != 0;
        // If the user has turned to the right since `horiAngle` was measured, the voice is further to the
        // left.
        const float angle =
            hasDirection ? engine::WrapDegrees(info.horiAngle + viewAngle - info.viewAngleBefore) : 0;

        const bool isSubscribed = std::ranges::find(group.subscribed, userId) != group.subscribed.end();
        if (isSubscribed) {
            room.UpdateSubscribeStreamWithPosition(userId, angle, info.vertAngle, info.distance,
                                                   info.nearVolume, info.mixerVolume);
        } else {
            LogUser("Subscribe", group.name, userId);
            room.SubscribeStreamWithPosition(userId, angle, info.vertAngle, info.distance, info.nearVolume,
                                             info.mixerVolume);
        }
        room.SetUserPlaybackVolume(userId, volumePercent);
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

/// Lets the user hear nobody in `group` any more. Takes effect at once, not just with the next update of the
/// room.
void RtcSubscribeManager::UnsubscribeAll(Group& group) {
    if (!RtcClient::IsInNearRoom()) return;
    const auto room = ServiceManager::Get<INearRoomRtcService>();
    for (const uint64_t userId : group.subscribed) room->UnsubscribeStream(userId);
    group.subscribed.clear();
    group.wanted.Clear();
}

}  // namespace Telvo::Zuzi::QEL::Rtc
