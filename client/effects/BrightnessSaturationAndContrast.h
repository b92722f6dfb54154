#pragma once

#include "engine/render/Camera.h"
#include "engine/render/Material.h"

/// Base class for components that process a camera's finished frame with a shader. The component disables
/// itself if the client runs without rendering.
class BrightnessBase : public engine::Component {
public:
    void CheckResources();
    bool CheckSupport();
    void NotSupported();
    /// Returns `material` if it uses `shader`, otherwise a new material for `shader`. Returns null if
    /// `shader` is null or the graphics card doesn't support it.
    engine::Asset<engine::Material> CheckShaderAndCreateMaterial(const engine::Asset<engine::Shader>& shader,
                                                                 engine::Asset<engine::Material> material);

    void OnStarted() override { CheckResources(); }

    BOOST_DESCRIBE_CLASS(BrightnessBase, (engine::Component), (), (), ())
};

/// Changes the brightness, saturation and contrast of a camera's frame. The value 1 changes nothing.
class BrightnessSaturationAndContrast : public BrightnessBase, public engine::ImageHook {
public:
    engine::Asset<engine::Shader> briSatConShader;
    float brightness = 1, saturation = 1, contrast = 1;

    void Set(float newBrightness, float newSaturation, float newContrast);
    void OnImage(const engine::Asset<engine::RenderTexture>& source,
                 const engine::Asset<engine::RenderTexture>& destination) override;

    BOOST_DESCRIBE_CLASS(BrightnessSaturationAndContrast, (BrightnessBase),
                         (briSatConShader, brightness, saturation, contrast), (), ())

private:
    engine::Asset<engine::Material> briSatConMaterial;
};
