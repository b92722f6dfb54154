#include "client/player/teleport/TeleportCameraMask.h"

#include "engine/base/Text.h"
#include "engine/scene/Application.h"

namespace Telvo::APPFramework::InputSDK {

using engine::Asset;
using engine::Material;

const Asset<Material>& TeleportCameraMask::material() {
    if (!m_material) MakeMaterial();
    return m_material;
}

/// Creates the material from the current shader and texture. Without a shader, there is none.
void TeleportCameraMask::MakeMaterial() {
    m_material = nullptr;
    if (!m_shader) return;
    m_material = Asset<Material>::Make(m_shader, "TeleportCameraMask");
    if (m_maskTexture) m_material->SetTexture("_Mask", m_maskTexture);
}

namespace {

using Type = TeleportCameraMask::TeleportCameraMaskType;

/// Returns the eye that a camera's name mentions, or Both.
Type TypeByName(const std::string& camera) {
    const std::string name = engine::ToLower(camera);
    if (name.find("left") != name.npos) return Type::LeftEye;
    if (name.find("right") != name.npos) return Type::RightEye;
    return Type::Both;
}

}  // namespace

void TeleportCameraMask::SetMaskShaderAndTextureAndInit(Asset<engine::Shader> shader,
                                                        Asset<engine::Texture> maskTex, bool findSubCamera,
                                                        TeleportCameraMaskType type) {
    m_maskTexture = std::move(maskTex);
    m_shader = std::move(shader);
    m_type = type;
    MakeMaterial();

    if (findSubCamera) {
        const auto cameras = Owner().GetComponentsBelow<engine::Camera>(/*withInactive=*/true);
        // Without cameras, leave it to OnFrame() to disable this mask.
        if (cameras.empty()) return;
        AddSubMasks(cameras);
    }

    // StartMaskEffect() enables the mask when it's needed.
    SetEnabled(false);
}

/// Adds a mask with the same shader and texture to each of these cameras, except this object's own one.
void TeleportCameraMask::AddSubMasks(const std::vector<engine::Camera*>& cameras) {
    for (const engine::Camera* camera : cameras) {
        const bool isOwnCamera = &camera->Owner() == &Owner();
        if (isOwnCamera) continue;
        const auto mask = camera->Owner().GetOrAddComponent<TeleportCameraMask>();
        mask->SetMaskShaderAndTextureAndInit(m_shader, m_maskTexture, /*findSubCamera=*/false,
                                             TypeByName(camera->Owner().Name()));
        m_subMasks.emplace_back(mask);
    }
}

void TeleportCameraMask::StartMaskEffect(float duration, float targetDist) {
    if (duration <= 0) return;
    SetEnabled(true);
    m_elapsedSeconds = 0;
    m_duration = duration;
    m_isEffectRunning = true;
    UpdateMaterial();
    for (const auto& mask : m_subMasks) {
        if (mask) mask->StartMaskEffect(duration, targetDist);
    }
}

void TeleportCameraMask::OnFrame() {
    // The effect ended in the last frame, or hasn't been started yet.
    if (!m_isEffectRunning) {
        SetEnabled(false);
        return;
    }

    constexpr float Tolerance = 1e-4f;  // seconds
    m_elapsedSeconds += engine::FrameTime();
    const bool isOver = m_elapsedSeconds > m_duration - Tolerance;
    if (isOver) {
        m_elapsedSeconds = m_duration;
        m_isEffectRunning = false;
    }
    UpdateMaterial();
}

/// Sets how far the darkness has spread from the edges of the view: it grows until the middle of the effect,
/// then shrinks again.
void TeleportCameraMask::UpdateMaterial() {
    const Asset<Material>& maskMaterial = material();
    if (!maskMaterial) return;
    constexpr float Lowest = TARGET_MATERIAL_RANGE, TurningPoint = TARGET_TO_ORIGIN_TIME_PERCENT;
    const float progress = m_elapsedSeconds / m_duration;
    const float range = progress < TurningPoint
                            ? engine::Lerp(Lowest, 1, progress / TurningPoint)
                            : engine::Lerp(1, Lowest, (progress - TurningPoint) / (1 - TurningPoint));
    maskMaterial->SetFloat("_MaskRange", range);
}

/// Returns by how much the middle of the mask is shifted: to opposite sides for the two eyes. Without an eye
/// of its own, the mask takes that of its camera.
float TeleportCameraMask::CenterOffset() {
    if (m_type == Type::LeftEye) return -MASK_UV_OFFSET;
    if (m_type == Type::RightEye) return MASK_UV_OFFSET;

    if (!m_camera) m_camera = GetComponent<engine::Camera>();
    if (!m_camera || m_camera->eye == engine::CameraEye::Both) return 0;
    return m_camera->eye == engine::CameraEye::Left ? -MASK_UV_OFFSET : MASK_UV_OFFSET;
}

/// Draws the camera's picture with darkened edges.
void TeleportCameraMask::OnImage(const Asset<engine::RenderTexture>& source,
                                 const Asset<engine::RenderTexture>& destination) {
    // Without a mask to draw, copy the picture as it is.
    if (!m_isEffectRunning || !material()) {
        engine::DrawTexture(source, destination);
        return;
    }
    m_material->SetFloat("_CenterOffset", CenterOffset());
    engine::DrawTexture(source, destination, *m_material);
}

}  // namespace Telvo::APPFramework::InputSDK
