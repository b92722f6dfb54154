#include "client/media/vidmo/PlayerVidmo.h"

#include <algorithm>
#include <cmath>

#include "client/framework/LoggerUtils.h"

namespace Telvo::Zuzi::QEL::MediaPlayer::Vidmo {

namespace {

void LogTexture(const std::string& line) { APPFramework::Utility::LoggerUtils::Log(line, "PlayerVidmo"); }

/// Returns the angle between the directions (`side`, `ahead`) and (0, 1), in degrees.
float AngleFromAhead(float side, float ahead) {
    const float length = std::hypot(side, ahead);
    if (length < 1e-15f) return 0;
    constexpr float DegreesPerRadian = 57.29578f;
    return std::acos(std::clamp(ahead / length, -1.0f, 1.0f)) * DegreesPerRadian;
}

/// Returns the yaw of the sound for a listener who is turned by `listenerYaw`, from 0 to 360 degrees.
/// `toListener`: vector from the screen to the listener.
float SoundYaw(engine::Vector3 toListener, float listenerYaw) {
    const float angle = AngleFromAhead(toListener.x, toListener.z);
    const float signedAngle = toListener.x > 0 ? -angle : angle;
    const float yaw = std::fmod(180 + signedAngle + listenerYaw, 360.0f);
    return yaw < 0 ? yaw + 360 : yaw;
}

/// Returns how far above the horizon somebody looks who is tilted down by `tilt`, in degrees. Somebody who is
/// tilted by more than 90 degrees looks backwards, and so nearer to the horizon again.
float ViewElevation(float tilt) {
    if (tilt < 0) tilt += 360;
    if (tilt <= 90) return -tilt;
    if (tilt <= 270) return tilt - 180;
    return 360 - tilt;
}

/// Returns the pitch of the sound for a listener who is tilted down by `tilt`, in degrees.
float SoundPitch(engine::Vector3 toListener, float tilt) {
    const float angle = AngleFromAhead(toListener.y, std::abs(toListener.z));
    const float soundElevation = toListener.y > 0 ? -angle : angle;
    return soundElevation - ViewElevation(tilt);
}

}  // namespace

PlayerVidmo::PlayerVidmo() : VidmoPlayer("PlayerVidmo"), m_sdkTexture("PlayerVidmo ", &LogTexture) {}

void PlayerVidmo::OnDisabled() {
    VidmoPlayer::OnDisabled();
    m_sdkTexture.Destroy();
    m_videoFrame.Destroy();
}

void PlayerVidmo::ShowVideoFrame() {
    vidmo->RequestTextureUpdate();
    updateYawAndPitch();
    if (!m_sdkTexture.Update(*vidmo)) return;

    // Copy the frame from the SDK's texture to our own, which the targets show.
    if (!material)
        material = engine::Asset<engine::Material>::Make(engine::Shader::Find("Vidmo/AndroidOESShader"));
    CopyVideoFrame(m_sdkTexture.Texture(), m_videoFrame, material.Get());
    UpdateRenderTarget();
}

void PlayerVidmo::updateYawAndPitch() {
    if (!listenerTransform) return;
    const engine::Vector3 toListener = listenerTransform->Position() - Transform().Position();
    const engine::Vector3 listenerAngles = listenerTransform->Euler();
    const float tilt = listenerAngles.x + Transform().Euler().x;
    vidmo->SetYawAndPitch(SoundYaw(toListener, listenerAngles.y), SoundPitch(toListener, tilt));
}

}  // namespace Telvo::Zuzi::QEL::MediaPlayer::Vidmo
