#pragma once

#include <vector>

#include "engine/render/Camera.h"
#include "engine/render/Material.h"

namespace Telvo::APPFramework::InputSDK {

/// Darkens the edges of its camera's view while a teleport or turn moves the user. This helps against motion
/// sickness.
///
/// The mask on the head's camera also starts the masks on the cameras of the eyes. Each mask is disabled
/// while it has nothing to darken.
class TeleportCameraMask : public engine::Component, public engine::ImageHook {
public:
    /// The eye whose view is masked. With Both, the `eye` of the camera on the same object decides.
    enum class TeleportCameraMaskType : int32_t { Both, LeftEye, RightEye };

    static constexpr float TARGET_TO_ORIGIN_TIME_PERCENT = 0.5f, TARGET_MATERIAL_RANGE = 0.3f,
                           MASK_UV_OFFSET = 0.1f;

    /// Returns the material that draws the mask, or null if no shader is set.
    const engine::Asset<engine::Material>& material();
    /// Sets the shader and the texture. With `findSubCamera`, also adds a mask to each other camera below
    /// this object, such as those of the eyes.
    void SetMaskShaderAndTextureAndInit(engine::Asset<engine::Shader> shader,
                                        engine::Asset<engine::Texture> maskTex, bool findSubCamera,
                                        TeleportCameraMaskType type);
    /// Darkens the edges of the view for `duration` seconds, also in SubMasks(). `targetDist` has no effect.
    void StartMaskEffect(float duration, float targetDist = -1);
    const std::vector<engine::Ref<TeleportCameraMask>>& SubMasks() const { return m_subMasks; }
    TeleportCameraMaskType MaskType() const { return m_type; }

    void OnFrame() override;
    void OnImage(const engine::Asset<engine::RenderTexture>& source,
                 const engine::Asset<engine::RenderTexture>& destination) override;

    BOOST_DESCRIBE_CLASS(TeleportCameraMask, (engine::Component), (), (), ())

private:
    void MakeMaterial();
    void AddSubMasks(const std::vector<engine::Camera*>& cameras);
    void UpdateMaterial();
    float CenterOffset();

    engine::Asset<engine::Texture> m_maskTexture;
    engine::Asset<engine::Shader> m_shader;
    TeleportCameraMaskType m_type = TeleportCameraMaskType::Both;
    engine::Asset<engine::Material> m_material;
    engine::Ref<engine::Camera> m_camera;
    bool m_isEffectRunning = false;
    float m_elapsedSeconds = 0, m_duration = 0;
    std::vector<engine::Ref<TeleportCameraMask>> m_subMasks;
};

}  // namespace Telvo::APPFramework::InputSDK
