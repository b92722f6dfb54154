#include "client/voice/RtcHandlers.h"

#include <algorithm>

#include "client/core/objects/NetworkAvatar.h"
#include "client/framework/LoggerUtils.h"
#include "client/voice/Ears.h"
#include "client/voice/RtcClient.h"
#include "client/voice/RtcManager.h"
#include "client/voice/RtcSubscribeManager.h"
#include "engine/scene/Application.h"

namespace Telvo::Zuzi::QEL::Rtc {

using APPFramework::Utility::LoggerUtils;

namespace {

constexpr double VolumeInterval = 0.5;

/// Returns whether `VolumeInterval` seconds have passed since `last`. If so, sets `last` to the current time.
bool IsUpdateDue(double& last) {
    const double now = engine::Application::Get().clock.RealTime();
    if (now - last < VolumeInterval) return false;
    last = now;
    return true;
}

void LogUser(const char* what, std::optional<uint64_t> userId) {
    LoggerUtils::Log(engine::Format("[Vask][RtcOtherPlayerHandler]{0} User, {1}", what,
                                    userId ? "userid:" + engine::ToText(*userId) : "No userid"));
}

}  // namespace

// ---- Nearby players

void RtcOtherPlayerHandler::OnStarted() {
    _networkAvatar = GetComponent<MetaCore::NetworkAvatar>().Get();
    LogUser("Add", _networkAvatar ? std::optional(_networkAvatar->Id) : std::nullopt);
}

void RtcOtherPlayerHandler::OnFrame() {
    if (IsUpdateDue(lastUpdateTime) && _networkAvatar && RtcClient::IsInNearRoom()) Check();
}

void RtcOtherPlayerHandler::Check() {
    const RtcManager& settings = *RtcManager::Instance();
    const uint64_t id = _networkAvatar->Id;
    const float range = settings.LIMITDISTANCE();
    const std::optional<Ears> ears = Ears::Find();
    if (settings.ENABLENEARVOICE() && range != 0 && ears && _networkAvatar->HeadAnchor &&
        !settings.GetMuteUser(id)) {
        const Ears::Direction from = ears->Towards(_networkAvatar->HeadAnchor->Position());
        if (from.distance <= range) {
            cachedPlayerId = id;
            return RtcSubscribeManager::Instance()->SubscribeNearby(id, from.horiAngle, from.vertAngle,
                                                                    from.distance, settings.NEARVOLUME(),
                                                                    settings.MIXERVOLUME());
        }
    }
    Unsubscribe();
}

void RtcOtherPlayerHandler::Unsubscribe() {
    if (cachedPlayerId && RtcSubscribeManager::IsInstanceValid())
        RtcSubscribeManager::Instance()->UnsubscribeNearby(*cachedPlayerId);
}

void RtcOtherPlayerHandler::OnDestroyed() {
    LogUser("Remove", cachedPlayerId);
    Unsubscribe();
}

// ---- Speakers of a meeting

void RtcMeetingSpeakerHandler::OnFrame() {
    if (!IsUpdateDue(lastUpdateTime) || !RtcClient::IsInNearRoom()) return;
    const RtcManager& settings = *RtcManager::Instance();
    RtcSubscribeManager& room = *RtcSubscribeManager::Instance();
    // Outside a meeting, this list is empty.
    const std::vector<int64_t>& speakers = settings.MeetingSpeakerList();
    const auto isMuted = [&](int64_t id) { return settings.GetMuteUser(static_cast<uint64_t>(id)); };
    for (const int64_t id : m_speakers) {
        if (std::ranges::find(speakers, id) == speakers.end() || isMuted(id))
            room.UnsubscribeSpeaker(static_cast<uint64_t>(id));
    }
    for (const int64_t id : speakers) {
        if (!isMuted(id))
            room.SubscribeSpeaker(static_cast<uint64_t>(id), settings.NEARVOLUME(), settings.MIXERVOLUME());
    }
    m_speakers = speakers;
}

void RtcMeetingSpeakerHandler::OnDestroyed() {
    if (!RtcSubscribeManager::IsInstanceValid()) return;
    for (const int64_t id : m_speakers)
        RtcSubscribeManager::Instance()->UnsubscribeSpeaker(static_cast<uint64_t>(id));
}

}  // namespace Telvo::Zuzi::QEL::Rtc
