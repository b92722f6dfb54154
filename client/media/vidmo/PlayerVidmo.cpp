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
    return std::acos(std::clamp(ahead / length, -1.0f, 1.0f)) * 57.29578f;
}

}  // namespace

PlayerVidmo::PlayerVidmo() : VidmoPlayer("PlayerVidmo"), texOES("PlayerVidmo ", &LogTexture) {}

void PlayerVidmo::OnDisabled() {
    VidmoPlayer::OnDisabled();
    texOES.Destroy();
    renderTexture.Destroy();
}

void PlayerVidmo::ShowVideoFrame() {
    vidmo->RequestTextureUpdate();
    updateYawAndPitch();
    if (!texOES.Update(*vidmo)) return;
    if (!material)
        material = engine::Asset<engine::Material>::Make(engine::Shader::Find("Vidmo/AndroidOESShader"));
    CopyVideoFrame(texOES.Texture(), renderTexture, material.Get());
    UpdateRenderTarget();
}

void PlayerVidmo::updateYawAndPitch() {
    if (!listenerTransform) return;
    const engine::Vector3 way = listenerTransform->Position() - Transform().Position();
    const engine::Vector3 turned = listenerTransform->Euler();

    const float aside = AngleFromAhead(way.x, way.z);
    float yaw = std::fmod(180 + (way.x > 0 ? -aside : aside) + turned.y, 360.0f);
    if (yaw < 0) yaw += 360;

    const float elevation = AngleFromAhead(way.y, std::abs(way.z));
    float nod = turned.x + Transform().Euler().x;
    if (nod < 0) nod += 360;
    if (nod <= 180)
        nod = nod > 90 ? nod - 180 : -nod;
    else
        nod = nod > 270 ? 360 - nod : nod - 180;
    vidmo->SetYawAndPitch(yaw, (way.y > 0 ? -elevation : elevation) - nod);
}

}  // namespace Telvo::Zuzi::QEL::MediaPlayer::Vidmo
