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

/// Degrees to the right.
float Look() {
    const std::optional<Ears> ears = Ears::Find();
    return ears ? ears->euler.y : 0;
}

void Say(const char* what, const char* who, uint64_t userId) {
    LoggerUtils::Log(engine::Format("[Vask][RtcSubscribeManager]{0}{1}, userid:{2}", what, who, userId));
}

}  // namespace

// ---- Whom others want to hear

void RtcSubscribeManager::SubscribeNearby(uint64_t userId, float horiAngle, float vertAngle, float distance,
                                          int32_t nearVolume, int32_t mixerVolume) {
    if (!RtcClient::IsInNearRoom() || m_speakers.wanted.Has(userId)) return;
    const auto places = static_cast<size_t>(std::max(0, RtcManager::Instance()->CHANNELCOUNT()));
    if (!m_nearby.wanted.Has(userId) && m_nearby.wanted.Count() >= places) return;
    m_nearby.wanted.Set(userId, {userId, horiAngle, vertAngle, distance, nearVolume, mixerVolume, Look()});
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

// ---- What the room is told

void RtcSubscribeManager::OnFrame() {
    const double now = engine::Application::Get().clock.RealTime();
    if (now - lastUpdateTime < UpdateInterval) return;
    lastUpdateTime = now;
    Reconcile();
}

void RtcSubscribeManager::Reconcile() {
    if (!RtcClient::IsInNearRoom()) {
        // The room has forgotten them by itself.
        for (Group* group : {&m_speakers, &m_nearby}) {
            group->wanted.Clear();
            group->subscribed.clear();
        }
        return;
    }
    const auto room = ServiceManager::Get<INearRoomRtcService>();
    DropUnwanted(m_speakers, *room);
    DropUnwanted(m_nearby, *room);
    const RtcManager& settings = *RtcManager::Instance();
    Update(m_speakers, 100, *room);
    Update(m_nearby, settings.IsEnterMeeting() ? settings.MEETINGNEARVOLUMEPERCENT() : 100, *room);
}

/// Who only changes the group stays.
void RtcSubscribeManager::DropUnwanted(Group& group, INearRoomRtcService& room) const {
    for (const uint64_t userId : group.subscribed) {
        if (IsWanted(userId)) continue;
        Say("Unsubscribe", group.name, userId);
        room.UnsubscribeStream(userId);
    }
}

void RtcSubscribeManager::Update(Group& group, int32_t volume, INearRoomRtcService& room) {
    const float look = Look();
    for (const auto& [userId, info] : group.wanted) {
        // Who has turned since it was measured has the voice on another side. Speakers have none.
        const bool isPlaced = info.userId != 0;
        const float angle = isPlaced ? engine::FoldDegrees(info.horiAngle + look - info.look) : 0;
        const bool known = std::ranges::find(group.subscribed, userId) != group.subscribed.end();
        if (!known) Say("Subscribe", group.name, userId);
        const auto tell = known ? &INearRoomRtcService::UpdateSubscribeStreamWithPosition
                                : &INearRoomRtcService::SubscribeStreamWithPosition;
        (room.*tell)(userId, angle, info.vertAngle, info.distance, info.nearVolume, info.mixerVolume);
        room.SetUserPlaybackVolume(userId, volume);
    }
    group.subscribed.clear();
    for (const auto& [userId, info] : group.wanted) group.subscribed.push_back(userId);
}

/// It goes with its scene, and the room may stay.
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
