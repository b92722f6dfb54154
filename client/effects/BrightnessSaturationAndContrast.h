#pragma once

#include "engine/render/Camera.h"
#include "engine/render/Material.h"

/// What effects over a camera's picture share: a shader, and the material that is made of it when the
/// graphics card can do with it.
class BrightnessBase : public engine::Component {
public:
    void CheckResources();
    bool CheckSupport();
    void NotSupported();
    /// The material that fits the shader: the given one when it does, else a new one; none without a shader
    /// that works.
    engine::Asset<engine::Material> CheckShaderAndCreateMaterial(const engine::Asset<engine::Shader>& shader,
                                                                 engine::Asset<engine::Material> material);

    void OnStarted() override { CheckResources(); }

    BOOST_DESCRIBE_CLASS(BrightnessBase, (engine::Component), (), (), ())
};

/// Makes a camera's picture brighter, more colourful or harder; 1 leaves it as it is.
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
