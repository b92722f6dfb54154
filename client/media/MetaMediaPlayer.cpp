#include "client/media/MetaMediaPlayer.h"

#include "client/framework/ServiceManager.h"
#include "client/media/IMediaPlayerManager.h"
#include "engine/base/Log.h"

namespace Telvo::Zuzi::QEL::MediaPlayer {

void MetaMediaPlayer::OnStarted() {
    const auto manager = APPFramework::ServiceManager::Get<Protocol::IMediaPlayerManager>();
    player = manager->CreateMediaPlayer(Owner(), preferredProvider);
    if (!player) return;
    if (!Allows(url)) url.clear();
    player->url = url;
    player->targets = targets;
    player->loop = loop;
    player->autoPlay = autoPlay;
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
    if (!UrlEquals(url, player->url)) {
        if (Allows(url))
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

bool MetaMediaPlayer::Allows(const std::string& address) {
    const engine::AddressCheck check = Check();
    if (player) player->allows = check;
    if (!check || check(address)) return true;
    if (!address.empty())
        engine::LogWarning("{0} isn't allowed to play {1}", Owner().Name(), engine::WithoutSecrets(address));
    return false;
}

void MetaMediaPlayer::Load(const std::string& address) {
    if (!Allows(address)) return;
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
    if (url.find("://") == url.npos) return ShippedMediaPath() + "/" + url == otherUrl;
    std::string path = url;
    for (size_t at; (at = path.find("file://")) != path.npos;) path.erase(at, 7);
    return path != url && path == otherUrl;
}

}  // namespace Telvo::Zuzi::QEL::MediaPlayer
