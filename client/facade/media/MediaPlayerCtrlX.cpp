#include "client/facade/media/MediaPlayerCtrlX.h"

#include "client/facade/media/Domains.h"
#include "client/facade/sound/AudioManager.h"
#include "engine/base/Log.h"

namespace Telvo::VR::Vask {

namespace {

/// Returns the name of the media player for the mode that the scene has chosen. An empty name selects the
/// default player.
const char* ProviderOf(PlayerMode mode) {
    switch (mode) {
        case PlayerMode::MODE_X:
            return "Vidmo";
        case PlayerMode::MODE_A:
        case PlayerMode::MODE_E:
        case PlayerMode::MODE_R:
            return "Cinevo";
        case PlayerMode::MODE_O:
            return "Vidmo_Audio";
        default:
            return "";
    }
}

}  // namespace

void MediaPlayerCtrlX::OnStarted() {
    if (preferredProvider.empty()) preferredProvider = ProviderOf(mode);
    // This creates `player`, which plays the film.
    Base::OnStarted();
    if (!player) return;
    player->useAndroidMediaPlayer = useAndroidMediaPlayer;
    player->useOrbixAudio = useResonanceAudio;
    player->autoFlipTexture = autoFlipTexture;
    // If the film doesn't start by itself, Play() registers its sound.
    if (autoPlay) RegisterSound();
    // An AudioDefinition on this object sets the user's volume when it's registered. That may have happened
    // before `player` existed, so register it again.
    const auto sound = GetComponent<Global::AudioDefinition>();
    if (sound && sound->originType == Global::AudioOrigin::BasePlayer)
        Global::AudioManager::Instance()->Regist(*sound);
}

void MediaPlayerCtrlX::OnFrame() {
    if (!player) return;
    Base::OnFrame();
    // Scripts may change this field at any time.
    player->autoFlipTexture = autoFlipTexture;
}

/// Lets AudioManager set the volume of the film.
void MediaPlayerCtrlX::RegisterSound() {
    Global::AudioManager::Instance()->SetAudioIfNotPresent(Owner(), Global::AudioOrigin::BasePlayer,
                                                           Global::SoundType::Sound_Player);
}

engine::AddressCheck MediaPlayerCtrlX::Check() const { return ScreenAddressCheck(); }

void MediaPlayerCtrlX::LoadWithSeek(const std::string& address, int64_t positionInMilliSeconds) {
    // Video screens may play only some addresses; see ScreenAddressCheck().
    if (!ApplyCheck(address)) return;
    url = address;
    if (player) player->LoadWithSeek(address, positionInMilliSeconds);
}

void MediaPlayerCtrlX::Play() {
    // Play the film even if its sound can't be registered with AudioManager.
    engine::CatchAndLog("Can't register the sound of a film", [this] { RegisterSound(); });
    Base::Play();
}

void MediaPlayerCtrlX::SetWanosEnable(bool wanosEnable) {
    if (player) player->SetWanosEnable(wanosEnable);
}
void MediaPlayerCtrlX::SetWanosTargetTransform(engine::Transform* transform) {
    if (player) player->SetWanosTargetTransform(transform);
}
void MediaPlayerCtrlX::SetWanosConfig(const std::string& config) {
    if (player) player->SetWanosConfig(config);
}
void MediaPlayerCtrlX::SetAccurateSeek(bool enableAccurateSeek) {
    if (player) player->SetAccurateSeek(enableAccurateSeek);
}
void MediaPlayerCtrlX::SetMaxProbeSize(int64_t maxProbeSize) {
    if (player) player->SetMaxProbeSize(maxProbeSize);
}

}  // namespace Telvo::VR::Vask
