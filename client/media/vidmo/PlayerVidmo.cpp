#include "client/media/vidmo/PlayerVidmo.h"

#include <algorithm>
#include <cmath>

#include "client/framework/LoggerUtils.h"

namespace Telvo::Zuzi::QEL::MediaPlayer::Vidmo {

namespace {

void LogTexture(const std::string& line) { APPFramework::Utility::LoggerUtils::Log(line, "PlayerVidmo"); }

/// Returns how far the direction (`side`, `ahead`) is turned away from (0, 1), in degrees from 0 to 180. Both
/// sides count alike.
float AngleFromAhead(float side, float ahead) {
    const float length = std::hypot(side, ahead);
    // Don't divide by 0 if both positions are the same.
    if (length < 1e-15f) return 0;
    constexpr float DegreesPerRadian = 57.29578f;
    return std::acos(std::clamp(ahead / length, -1.0f, 1.0f)) * DegreesPerRadian;
}

/// Returns from which direction a listener hears the screen, in degrees to the left: 0 is ahead, 90 is left,
/// 180 is behind. `toListener`: vector from the screen to the listener. `listenerYaw`: how far the listener
/// is turned right.
float SoundYaw(engine::Vector3 toListener, float listenerYaw) {
    const float angle = AngleFromAhead(toListener.x, toListener.z);
    const float angleToLeft = toListener.x > 0 ? -angle : angle;
    // The screen lies opposite to `toListener`, hence the 180 degrees. If the listener turns right, the sound
    // moves to the left.
    const float yaw = std::fmod(180 + angleToLeft + listenerYaw, 360.0f);
    return yaw < 0 ? yaw + 360 : yaw;
}

/// Returns how far above the horizon somebody looks who is tilted down by `tilt`, in degrees.
float ViewElevation(float tilt) {
    if (tilt < 0) tilt += 360;
    if (tilt <= 90) return -tilt;        // down
    if (tilt <= 270) return tilt - 180;  // backwards, upside down
    return 360 - tilt;                   // up
}

/// Returns how far above the line of sight a listener hears the screen, in degrees. `toListener`: vector from
/// the screen to the listener. `tilt`: how far the listener is tilted down.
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

/// Shows the current video frame on all targets. Also updates the direction of the sound, because this
/// function is called in every frame.
void PlayerVidmo::ShowVideoFrame() {
    vidmo->RequestNewestFrame();
    updateYawAndPitch();
    const bool hasVideo = m_sdkTexture.Update(*vidmo);
    if (!hasVideo) return;

    // Only a special shader can read the SDK's texture. So copy the frame to a normal one for the targets.
    if (!material)
        material = engine::Asset<engine::Material>::Make(engine::Shader::Find("Vidmo/AndroidOESShader"));
    CopyVideoFrame(m_sdkTexture.Texture(), m_videoFrame, material.Get());
    UpdateRenderTarget();
}

/// Tells the SDK's player from which direction the listener hears the screen.
void PlayerVidmo::updateYawAndPitch() {
    if (!listenerTransform) return;
    const engine::Vector3 toListener = listenerTransform->Position() - Transform().Position();
    const engine::Vector3 listenerAngles = listenerTransform->Euler();
    // A tilt of the screen counts like one of the listener.
    const float tilt = listenerAngles.x + Transform().Euler().x;
    vidmo->SetYawAndPitch(SoundYaw(toListener, listenerAngles.y), SoundPitch(toListener, tilt));
}

}  // namespace Telvo::Zuzi::QEL::MediaPlayer::Vidmo
