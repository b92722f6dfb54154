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

/// Seconds between two updates of whom the user hears.
constexpr double UpdateSeconds = 0.5;

void LogUser(const char* what, std::optional<uint64_t> userId) {
    LoggerUtils::Log(engine::Format("[Vask][RtcOtherPlayerHandler]{0} User, {1}", what,
                                    userId ? "userid:" + engine::ToText(*userId) : "No userid"));
}

/// Returns the direction and distance from which the user hears a nearby player. Returns std::nullopt if the
/// player is too far away or muted, or if nobody may be heard.
std::optional<Ears::Direction> FindVoice(const MetaCore::NetworkAvatar& player) {
    const RtcManager& settings = *RtcManager::Instance();
    // In metres. With a range of 0, nobody is heard.
    const float range = settings.LIMITDISTANCE();
    const bool mayBeHeard = settings.ENABLENEARVOICE() && range != 0 && !settings.GetMuteUser(player.Id);
    const std::optional<Ears> ears = Ears::Find();
    if (!mayBeHeard || !ears || !player.HeadAnchor) return std::nullopt;

    const Ears::Direction voice = ears->Towards(player.HeadAnchor->Position());
    const bool isInRange = voice.distance <= range;
    if (!isInRange) return std::nullopt;
    return voice;
}

}  // namespace

// ---- Nearby players

void RtcOtherPlayerHandler::OnStarted() {
    _networkAvatar = GetComponent<MetaCore::NetworkAvatar>().Get();
    LogUser("Add", _networkAvatar ? std::optional(_networkAvatar->Id) : std::nullopt);
}

/// Twice a second, checks whether the user can still hear this player, and from which direction.
void RtcOtherPlayerHandler::OnFrame() {
    const double now = engine::Application::Get().clock.RealTime();
    if (now - lastUpdateTime < UpdateSeconds) return;
    lastUpdateTime = now;
    if (_networkAvatar && RtcClient::IsInNearRoom()) UpdateSubscription();
}

/// Subscribes to the player's voice if the user can hear the player, otherwise unsubscribes.
void RtcOtherPlayerHandler::UpdateSubscription() {
    const std::optional<Ears::Direction> voice = FindVoice(*_networkAvatar);
    if (!voice) {
        Unsubscribe();
        return;
    }

    const RtcManager& settings = *RtcManager::Instance();
    // Unsubscribe() needs this copy of the id, because the avatar may be destroyed first.
    cachedPlayerId = _networkAvatar->Id;
    RtcSubscribeManager::Instance()->SubscribeNearby(*cachedPlayerId, voice->horiAngle, voice->vertAngle,
                                                     voice->distance, settings.NEARVOLUME(),
                                                     settings.MIXERVOLUME());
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

/// Twice a second, subscribes to the meeting's speakers, so that the user hears them. Unsubscribes those who
/// were removed or muted.
void RtcMeetingSpeakerHandler::OnFrame() {
    const double now = engine::Application::Get().clock.RealTime();
    if (now - lastUpdateTime < UpdateSeconds) return;
    lastUpdateTime = now;
    if (!RtcClient::IsInNearRoom()) return;

    const RtcManager& settings = *RtcManager::Instance();
    RtcSubscribeManager& subscriptions = *RtcSubscribeManager::Instance();
    // Outside a meeting, this list is empty.
    const std::vector<int64_t>& speakers = settings.MeetingSpeakerList();
    const auto isMuted = [&](int64_t id) { return settings.GetMuteUser(static_cast<uint64_t>(id)); };

    for (const int64_t id : m_previousSpeakers) {
        const bool isStillSpeaker = std::ranges::find(speakers, id) != speakers.end();
        if (!isStillSpeaker || isMuted(id)) subscriptions.UnsubscribeSpeaker(static_cast<uint64_t>(id));
    }
    for (const int64_t id : speakers) {
        if (isMuted(id)) continue;
        subscriptions.SubscribeSpeaker(static_cast<uint64_t>(id), settings.NEARVOLUME(),
                                       settings.MIXERVOLUME());
    }
    m_previousSpeakers = speakers;
}

void RtcMeetingSpeakerHandler::OnDestroyed() {
    if (!RtcSubscribeManager::IsInstanceValid()) return;
    for (const int64_t id : m_previousSpeakers)
        RtcSubscribeManager::Instance()->UnsubscribeSpeaker(static_cast<uint64_t>(id));
}

}  // namespace Telvo::Zuzi::QEL::Rtc
