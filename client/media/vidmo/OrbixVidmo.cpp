#include "client/media/vidmo/OrbixVidmo.h"

#include "engine/base/Log.h"
#include "engine/render/Drawing.h"

namespace Vidmo {

using Native = IVidmoNativeAndroid;

OrbixVidmo::OrbixVidmo() {
    engine::CatchAndLog("The cloud player", [this] { player = Native::vidmo_init(); });
}

void OrbixVidmo::SetOption(int32_t category, const std::string& key, int64_t value) {
    if (player) Native::vidmo_set_option(*player, category, key, value);
}
int32_t OrbixVidmo::OpenUrl(const std::string& url) {
    return player ? Native::vidmo_open_url(*player, url) : -1;
}
int32_t OrbixVidmo::Pause() { return player ? Native::vidmo_pause(*player) : -1; }
int32_t OrbixVidmo::Resume() { return player ? Native::vidmo_resume(*player) : -1; }
int32_t OrbixVidmo::IsPlaying() const { return player ? Native::vidmo_is_playing(*player) : -1; }
int32_t OrbixVidmo::IsLooping() const { return player ? Native::vidmo_is_looping(*player) : -1; }
int32_t OrbixVidmo::GetDuration() const { return player ? Native::vidmo_get_duration(*player) : -1; }
int32_t OrbixVidmo::GetCurrentPosition() const {
    return player ? Native::vidmo_get_current_position(*player) : -1;
}
int32_t OrbixVidmo::GetStatus() const { return player ? Native::vidmo_get_status(*player) : -1; }
int32_t OrbixVidmo::SeekTo(int32_t time) { return player ? Native::vidmo_seek_to(*player, time) : -1; }

int32_t OrbixVidmo::Stop() {
    const Native::Handle stopped = std::exchange(player, nullptr);
    return stopped ? Native::vidmo_stop(*stopped) : 0;
}

int32_t OrbixVidmo::SetVolume(float volume) {
    return player ? Native::vidmo_set_volume(*player, volume) : -1;
}
int32_t OrbixVidmo::SetLooping(int32_t looping) {
    return player ? Native::vidmo_set_looping(*player, looping) : -1;
}
void OrbixVidmo::EnableWanos(bool enable) {
    if (player) Native::vidmo_enable_wanos(*player, enable);
}
void OrbixVidmo::SetWanosConfig(const std::string& config) {
    if (player) Native::vidmo_set_wanos_config(*player, config);
}
int32_t OrbixVidmo::SetYawAndPitch(float yaw, float pitch) {
    return player ? Native::vidmo_set_yaw_and_pitch(*player, yaw, pitch) : -1;
}
int32_t OrbixVidmo::GetVideoWidth() const { return player ? Native::vidmo_get_video_width(*player) : 0; }
int32_t OrbixVidmo::GetVideoHeight() const { return player ? Native::vidmo_get_video_height(*player) : 0; }
int32_t OrbixVidmo::CreateSurface() { return player ? Native::vidmo_create_surface(*player) : -1; }
int32_t OrbixVidmo::GetOesTex() const { return player ? Native::vidmo_get_oes_tex(*player) : -1; }
int32_t OrbixVidmo::DestroySurface() { return player ? Native::vidmo_destroy_surface(*player) : -1; }
int32_t OrbixVidmo::GetErrorCode() { return player ? Native::vidmo_get_error(*player) : 0; }
int32_t OrbixVidmo::GetInfo() { return player ? Native::vidmo_get_info(*player) : 0; }
std::optional<std::string> OrbixVidmo::GetSEI() {
    return player ? Native::vidmo_get_sei(*player) : std::nullopt;
}

void OrbixVidmo::RequestSurface() { RunOnRenderThread(CREATE_SURFACE_INTERNAL); }
void OrbixVidmo::RequestNewestFrame() { RunOnRenderThread(UPDATE_TEX); }

/// Calls the SDK once the current frame has been drawn, since its functions for the surface need OpenGL. In
/// spite of the name, this happens on the main thread.
void OrbixVidmo::RunOnRenderThread(RenderEvent event) {
    if (!player) return;
    const auto handleEvent = [](int id, void* handle) {
        auto& instance = *static_cast<Native::VidmoInstance*>(handle);
        if (id == CREATE_SURFACE_INTERNAL) Native::vidmo_create_surface(instance);
        if (id == UPDATE_TEX) Native::vidmo_update_tex(instance);
    };
    engine::render::QueueEvent(handleEvent, event, player);
}

bool OesTexture::Update(const OrbixVidmo& vidmo) {
    const int32_t textureId = vidmo.GetOesTex();
    const int32_t width = vidmo.GetVideoWidth(), height = vidmo.GetVideoHeight();
    const bool hasVideo = textureId > 0 && width > 0 && height > 0;
    if (!hasVideo) {
        LogMissingVideo(textureId);
        return false;
    }
    m_hasLoggedMissingVideo = false;

    if (!m_texture) {
        m_textureId = textureId;
        m_log(m_logPrefix + "CreateExternalTexture for oestex");
        m_texture = engine::Texture::FromNative(static_cast<uint32_t>(textureId), width, height);
        return true;
    }

    const bool isResized = m_texture->Width() != width || m_texture->Height() != height;
    if (isResized) m_log(m_logPrefix + engine::Format("Video Size Changed to {0}x {1}", width, height));
    if (isResized || m_textureId != textureId) {
        m_textureId = textureId;
        m_texture->SetNative(static_cast<uint32_t>(textureId), width, height);
    }
    return true;
}

/// Logs that the SDK's player has no texture with video ("oesTex"). `textureId`: what it has returned
/// instead.
void OesTexture::LogMissingVideo(int32_t textureId) {
    // Update() is called in each frame, so log only the first failure.
    if (m_hasLoggedMissingVideo) return;
    m_hasLoggedMissingVideo = true;

    if (m_texture)
        m_log(m_logPrefix + "Failed to get valid oesTex, skip UpdateExternalTexture");
    else
        m_log(engine::Format("Failed to get valid oesTex {0}, skip CreateExternalTexture", textureId));
}

void OesTexture::Destroy() {
    m_texture.Destroy();
    m_texture = nullptr;
}

}  // namespace Vidmo
