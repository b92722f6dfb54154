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
constexpr double VolumeInterval = 0.5;

void LogUser(const char* what, std::optional<uint64_t> userId) {
    LoggerUtils::Log(engine::Format("[Vask][RtcOtherPlayerHandler]{0} User, {1}", what,
                                    userId ? "userid:" + engine::ToText(*userId) : "No userid"));
}

/// Returns where the player's voice comes from. Returns null if the player is too far away or mustn't be
/// heard.
std::optional<Ears::Direction> FindVoice(const MetaCore::NetworkAvatar& player) {
    const RtcManager& settings = *RtcManager::Instance();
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

void RtcOtherPlayerHandler::OnFrame() {
    const double now = engine::Application::Get().clock.RealTime();
    if (now - lastUpdateTime < VolumeInterval) return;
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

void RtcMeetingSpeakerHandler::OnFrame() {
    const double now = engine::Application::Get().clock.RealTime();
    if (now - lastUpdateTime < VolumeInterval) return;
    lastUpdateTime = now;
    if (!RtcClient::IsInNearRoom()) return;

    const RtcManager& settings = *RtcManager::Instance();
    RtcSubscribeManager& subscriptions = *RtcSubscribeManager::Instance();
    // Outside a meeting, this list is empty.
    const std::vector<int64_t>& speakers = settings.MeetingSpeakerList();
    const auto isMuted = [&](int64_t id) { return settings.GetMuteUser(static_cast<uint64_t>(id)); };

    for (const int64_t id : m_speakers) {
        const bool isStillSpeaker = std::ranges::find(speakers, id) != speakers.end();
        if (!isStillSpeaker || isMuted(id)) subscriptions.UnsubscribeSpeaker(static_cast<uint64_t>(id));
    }
    for (const int64_t id : speakers) {
        if (isMuted(id)) continue;
        subscriptions.SubscribeSpeaker(static_cast<uint64_t>(id), settings.NEARVOLUME(),
                                       settings.MIXERVOLUME());
    }
    m_speakers = speakers;
}

void RtcMeetingSpeakerHandler::OnDestroyed() {
    if (!RtcSubscribeManager::IsInstanceValid()) return;
    for (const int64_t id : m_speakers)
        RtcSubscribeManager::Instance()->UnsubscribeSpeaker(static_cast<uint64_t>(id));
}

}  // namespace Telvo::Zuzi::QEL::Rtc
