#include "client/media/vidmo/Player.h"

namespace Vidmo {

void Player::OnStarted() {
    if (!vidmo) vidmo = std::make_unique<OrbixVidmo>();
}

int32_t Player::OpenUrl(const std::string& url) {
    tempUrl = url;
    isVideoStartRendering = isWanosEnabled = false;
    if (!vidmo || !vidmo->GetPlayer()) vidmo = std::make_unique<OrbixVidmo>();
    if (isExternalTex) vidmo->RequestSurface();
    vidmo->SetOption(OrbixVidmo::OPT_CATEGORY_PLAYER, "vn", disableVideo ? 1 : 0);
    return vidmo->OpenUrl(url);
}

int32_t Player::Stop() {
    m_resumeWhenEnabled = false;
    if (vidmo) vidmo->Stop();
    texOES.Destroy();
    isVideoStartRendering = false;
    return 0;
}

int32_t Player::Pause() {
    m_resumeWhenEnabled = false;
    return GetDuration() > 0 ? vidmo->Pause() : Stop();
}

int32_t Player::Resume() {
    if (GetDuration() > 0) return vidmo->Resume();
    OpenUrl(tempUrl);
    return 0;
}

int32_t Player::SeekTo(int32_t time) {
    if (GetDuration() > 0) return vidmo->SeekTo(time);
    Stop();
    OpenUrl(tempUrl);
    return 0;
}

int32_t Player::SetYawAndPitch(float yaw, float pitch) {
    const bool sound = yaw >= 0 && yaw <= 360 && pitch >= -90 && pitch <= 90;
    return sound && vidmo ? vidmo->SetYawAndPitch(yaw, pitch) : -1;
}

void Player::EnableWanos(bool enable) {
    isWanosEnabled = enable;
    if (vidmo) vidmo->EnableWanos(enable);
}

void Player::SetWanosConfig(const std::string& config) {
    if (vidmo) vidmo->SetWanosConfig(config);
}

void Player::OnDisabled() {
    const int32_t status = GetStatus();
    // Also pause films that are still being prepared, since they would start to play by themselves.
    if (status < STATE_ASYNC_PREPARING || status > STATE_STARTED) return;
    Pause();
    m_resumeWhenEnabled = true;
}

void Player::OnEnabled() {
    if (std::exchange(m_resumeWhenEnabled, false)) Resume();
}

void Player::OnDestroyed() { Stop(); }

void Player::OnFrame() {
    if (!vidmo || !vidmo->GetPlayer()) return;
    if (isExternalTex && isVideoStartRendering) ShowVideoFrame();
    const auto sei = vidmo->GetSEI();
    const int32_t error = vidmo->GetErrorCode(), info = vidmo->GetInfo();
    if (info == MSG_VIDEO_RENDERING_START) isVideoStartRendering = true;
    if (sei && seiListener) seiListener->OnSEI(*sei);
    if (error != 0 && errorListener) errorListener->OnError(error);
    if (info != 0 && infoListener) infoListener->OnInfo(info);
}

void Player::ShowVideoFrame() {
    vidmo->RequestTextureUpdate();
    if (!texOES.Update(*vidmo)) return;
    for (const engine::Ref<engine::Renderer>& renderer : rendererList) {
        const auto material = renderer ? renderer->SharedMaterial() : nullptr;
        if (material) material->SetTexture("_MainTex", texOES.Texture());
    }
}

}  // namespace Vidmo
