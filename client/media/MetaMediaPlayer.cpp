#include "client/media/MetaMediaPlayer.h"

#include "client/framework/ServiceManager.h"
#include "client/media/IMediaPlayerManager.h"
#include "engine/base/Log.h"

namespace Telvo::Zuzi::QEL::MediaPlayer {

/// Creates `player`, which does the actual work, and gives it this component's settings.
void MetaMediaPlayer::OnStarted() {
    const auto manager = APPFramework::ServiceManager::Get<Protocol::IMediaPlayerManager>();
    player = manager->CreateMediaPlayer(Owner(), preferredProvider);
    if (!player) return;

    if (!ApplyCheck(url)) url.clear();
    player->url = url;
    player->targets = targets;
    player->loop = loop;
    player->autoPlay = autoPlay;

    // Forward the player's events instead of copying the handlers, because handlers may be added later.
    player->OnResize = {this, [this] { OnResize.Raise(); }};
    player->OnReady = {this, [this] { OnReady.Raise(); }};
    player->OnEnd = {this, [this] { OnEnd.Raise(); }};
    player->OnVideoError = {this, [this](int32_t errorCode) { OnVideoError.Raise(errorCode); }};
    player->OnVideoFirstFrameReady = {this, [this] { OnVideoFirstFrameReady.Raise(); }};
    player->OnVideoBuffering = {this, [this] { OnVideoBuffering.Raise(); }};
    player->OnVideoBufferingEnd = {this, [this] { OnVideoBufferingEnd.Raise(); }};
    player->OnVideoSeiData = {this, [this](std::span<const uint8_t> data) { OnVideoSeiData.Raise(data); }};
}

void MetaMediaPlayer::OnFrame() {
    if (!player) return;

    // `url` may have been assigned without a call of Load(). Pass the new address on to the player. If the
    // address isn't allowed, restore the old one.
    if (!UrlEquals(url, player->url)) {
        if (ApplyCheck(url))
            player->url = url;
        else
            url = player->url;
    }

    player->targets = targets;
    player->loop = loop;
    player->autoPlay = autoPlay;
}

void MetaMediaPlayer::OnEnabled() {
    if (player) player->SetEnabled(true);
}
void MetaMediaPlayer::OnDisabled() {
    if (player) player->SetEnabled(false);
}
void MetaMediaPlayer::OnDestroyed() {
    if (player) player->Remove();
    player = nullptr;
}

bool MetaMediaPlayer::ApplyCheck(const std::string& address) {
    const engine::AddressCheck check = Check();
    // The player needs the function for the addresses that a film leads to, such as redirect targets.
    if (player) player->allows = check;
    const bool isAllowed = !check || check(address);
    if (isAllowed) return true;

    // An empty address only means that there is no film yet.
    if (!address.empty())
        engine::LogWarning("{0} isn't allowed to play {1}", Owner().Name(), engine::WithoutSecrets(address));
    return false;
}

void MetaMediaPlayer::Load(const std::string& address) {
    if (!ApplyCheck(address)) return;
    url = address;
    if (player) player->Load(url);
}
void MetaMediaPlayer::Play() {
    if (player) player->Play();
}
void MetaMediaPlayer::Stop() {
    if (player) player->Stop();
}
void MetaMediaPlayer::Pause() {
    if (player) player->Pause();
}
void MetaMediaPlayer::UnLoad() {
    if (player) player->UnLoad();
}
void MetaMediaPlayer::SeekTo(int32_t position) {
    if (player) player->SeekTo(position);
}
void MetaMediaPlayer::SetVolume(float volume) {
    if (player) player->SetVolume(volume);
}

int32_t MetaMediaPlayer::GetVideoWidth() const { return player ? player->GetVideoWidth() : 0; }
int32_t MetaMediaPlayer::GetVideoHeight() const { return player ? player->GetVideoHeight() : 0; }
int32_t MetaMediaPlayer::GetDuration() const { return player ? player->GetDuration() : 0; }
int32_t MetaMediaPlayer::GetCurrentPosition() const { return player ? player->GetCurrentPosition() : 0; }
MediaState MetaMediaPlayer::GetCurrentState() const {
    return player ? player->GetCurrentState() : MediaState::NOT_READY;
}
engine::Asset<engine::Texture> MetaMediaPlayer::GetVideoTexture() const {
    return player ? player->GetVideoTexture() : nullptr;
}
bool MetaMediaPlayer::RequiresVerticalFlip() const { return player && player->RequiresVerticalFlip(); }

bool MetaMediaPlayer::UrlEquals(const std::string& url, const std::string& otherUrl) {
    if (url == otherUrl) return true;

    const bool isShippedPath = url.find("://") == url.npos;
    if (isShippedPath) return ShippedMediaPath() + "/" + url == otherUrl;

    // Compare only the path of a file:// address.
    constexpr std::string_view FileScheme = "file://";
    std::string path = url;
    for (size_t scheme = path.find(FileScheme); scheme != path.npos; scheme = path.find(FileScheme))
        path.erase(scheme, FileScheme.size());
    return path == otherUrl;
}

}  // namespace Telvo::Zuzi::QEL::MediaPlayer
