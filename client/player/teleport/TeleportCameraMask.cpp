#include "client/player/teleport/TeleportCameraMask.h"

#include "engine/base/Text.h"
#include "engine/scene/Application.h"

namespace Telvo::APPFramework::InputSDK {

using engine::Asset;
using engine::Material;

const Asset<Material>& TeleportCameraMask::material() {
    if (!_material && _shader) {
        _material = Asset<Material>::Make(_shader, "TeleportCameraMask");
        if (m_mask) _material->SetTexture("_Mask", m_mask);
    }
    return _material;
}

namespace {

using Type = TeleportCameraMask::TeleportCameraMaskType;

Type TypeByName(const std::string& camera) {
    const std::string name = engine::ToLower(camera);
    if (name.find("left") != name.npos) return Type::LeftEye;
    return name.find("right") != name.npos ? Type::RightEye : Type::Both;
}

}  // namespace

void TeleportCameraMask::SetMaskShaderAndTextureAndInit(Asset<engine::Shader> shader,
                                                        Asset<engine::Texture> maskTex, bool findSubCamera,
                                                        TeleportCameraMaskType type) {
    m_mask = std::move(maskTex);
    _shader = std::move(shader);
    m_type = type;
    _material = nullptr;
    material();
    if (findSubCamera) {
        const auto cameras = Owner().GetComponentsBelow<engine::Camera>(true);
        if (cameras.empty()) return;
        for (const engine::Camera* camera : cameras) {
            if (&camera->Owner() == &Owner()) continue;
            const auto mask = camera->Owner().GetOrAddComponent<TeleportCameraMask>();
            mask->SetMaskShaderAndTextureAndInit(_shader, m_mask, false, TypeByName(camera->Owner().Name()));
            m_subMasks.emplace_back(mask);
        }
    }
    SetEnabled(false);
}

void TeleportCameraMask::StartMaskEffect(float duration, float targetDist) {
    if (duration <= 0) return;
    SetEnabled(true);
    m_effectAccumTime = 0;
    m_effectDuration = duration;
    m_inMaskEffect = true;
    UpdateMaterial();
    for (const auto& mask : m_subMasks) {
        if (mask) mask->StartMaskEffect(duration, targetDist);
    }
}

void TeleportCameraMask::OnFrame() {
    if (!m_inMaskEffect) return SetEnabled(false);
    m_effectAccumTime += engine::FrameTime();
    constexpr float Tolerance = 1e-4f;  // seconds
    if (m_effectAccumTime > m_effectDuration - Tolerance) {
        m_effectAccumTime = m_effectDuration;
        m_inMaskEffect = false;
    }
    UpdateMaterial();
}

void TeleportCameraMask::UpdateMaterial() {
    if (!material()) return;
    constexpr float Least = TARGET_MATERIAL_RANGE, Turn = TARGET_TO_ORIGIN_TIME_PERCENT;
    const float part = m_effectAccumTime / m_effectDuration;
    _material->SetFloat("_MaskRange", part < Turn ? engine::Lerp(Least, 1, part / Turn)
                                                  : engine::Lerp(1, Least, (part - Turn) / (1 - Turn)));
}

float TeleportCameraMask::CenterOffset() {
    if (m_type != Type::Both) return m_type == Type::LeftEye ? -MASK_UV_OFFSET : MASK_UV_OFFSET;
    if (!_curCamera) _curCamera = GetComponent<engine::Camera>();
    if (!_curCamera || _curCamera->eye == engine::CameraEye::Both) return 0;
    return _curCamera->eye == engine::CameraEye::Left ? -MASK_UV_OFFSET : MASK_UV_OFFSET;
}

void TeleportCameraMask::OnImage(const Asset<engine::RenderTexture>& source,
                                 const Asset<engine::RenderTexture>& destination) {
    if (!m_inMaskEffect || !material()) return engine::DrawTexture(source, destination);
    _material->SetFloat("_CenterOffset", CenterOffset());
    engine::DrawTexture(source, destination, *_material);
}

}  // namespace Telvo::APPFramework::InputSDK
