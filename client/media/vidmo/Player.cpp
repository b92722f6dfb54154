#include "client/media/vidmo/Player.h"

namespace Vidmo {

void Player::OnStarted() {
    if (!vidmo) vidmo = std::make_unique<OrbixVidmo>();
}

int32_t Player::OpenUrl(const std::string& url) {
    m_lastUrl = url;
    m_hasStartedRendering = false;
    // "Wanos" is the SDK's spatial sound. The film may get a new player, in which it's off.
    isWanosEnabled = false;
    // An OrbixVidmo can't play again after Stop(), so take a new one.
    if (!vidmo || !vidmo->GetPlayer()) vidmo = std::make_unique<OrbixVidmo>();
    // If renderers show the video, the SDK's player needs a surface on which it draws.
    if (isExternalTex) vidmo->RequestSurface();
    // The option "vn" turns the video off.
    vidmo->SetOption(OrbixVidmo::OPT_CATEGORY_PLAYER, "vn", disableVideo ? 1 : 0);
    return vidmo->OpenUrl(url);
}

int32_t Player::Stop() {
    // If the component is disabled, OnEnabled() mustn't start the film again.
    m_resumeWhenEnabled = false;
    if (vidmo) vidmo->Stop();
    m_sdkTexture.Destroy();
    m_hasStartedRendering = false;
    return 0;
}

int32_t Player::Pause() {
    // If the component is disabled, OnEnabled() mustn't resume the film.
    m_resumeWhenEnabled = false;
    if (HasDuration()) return vidmo->Pause();
    // A live stream can't pause. Stop it instead; Resume() opens it again.
    return Stop();
}

int32_t Player::Resume() {
    if (HasDuration()) return vidmo->Resume();
    OpenUrl(m_lastUrl);
    return 0;
}

int32_t Player::SeekTo(int32_t time) {
    if (HasDuration()) return vidmo->SeekTo(time);
    // A live stream can't seek. Open it again instead.
    Stop();
    OpenUrl(m_lastUrl);
    return 0;
}

int32_t Player::SetYawAndPitch(float yaw, float pitch) {
    const bool isInRange = yaw >= 0 && yaw <= 360 && pitch >= -90 && pitch <= 90;
    if (!isInRange || !vidmo) return -1;
    return vidmo->SetYawAndPitch(yaw, pitch);
}

void Player::EnableWanos(bool enable) {
    isWanosEnabled = enable;
    if (vidmo) vidmo->EnableWanos(enable);
}

void Player::SetWanosConfig(const std::string& config) {
    if (vidmo) vidmo->SetWanosConfig(config);
}

/// Pauses the film until the component is enabled again.
void Player::OnDisabled() {
    const int32_t status = GetStatus();
    const bool isPlaying = status == STATE_STARTED;
    // Also pause films that are still being prepared, since they would start to play by themselves.
    const bool willPlay = status == STATE_ASYNC_PREPARING || status == STATE_PREPARED;
    if (!isPlaying && !willPlay) return;

    // Set the flag after the call of Pause(), which resets it.
    Pause();
    m_resumeWhenEnabled = true;
}

void Player::OnEnabled() {
    if (!m_resumeWhenEnabled) return;
    m_resumeWhenEnabled = false;
    Resume();
}

void Player::OnDestroyed() { Stop(); }

void Player::OnFrame() {
    if (!vidmo || !vidmo->GetPlayer()) return;
    if (isExternalTex && m_hasStartedRendering) ShowVideoFrame();

    // Take one message of each kind per frame. SEI messages are user data from the video stream.
    const std::optional<std::string> sei = vidmo->GetSEI();
    const int32_t error = vidmo->GetErrorCode();
    const int32_t info = vidmo->GetInfo();
    if (info == MSG_VIDEO_RENDERING_START) m_hasStartedRendering = true;

    if (sei && seiListener) seiListener->OnSEI(*sei);
    if (error != 0 && errorListener) errorListener->OnError(error);
    if (info != 0 && infoListener) infoListener->OnInfo(info);
}

/// Shows the current video frame on all renderers in `rendererList`.
void Player::ShowVideoFrame() {
    vidmo->RequestNewestFrame();
    const bool hasVideo = m_sdkTexture.Update(*vidmo);
    if (!hasVideo) return;
    for (const engine::Ref<engine::Renderer>& renderer : rendererList) {
        const auto material = renderer ? renderer->SharedMaterial() : nullptr;
        if (material) material->SetTexture("_MainTex", m_sdkTexture.Texture());
    }
}

}  // namespace Vidmo
