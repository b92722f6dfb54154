#pragma once

#include "engine/render/Pipeline.h"

/// Blurs a camera's whole frame by blurring a small copy and enlarging it again. The copy's height is always
/// the same, whatever the size of the frame is.
class GaussianBlurRenderPass : public engine::RenderPass {
public:
    /// Blurs the frame of the camera named `cameraName`, in a small copy that is 2^heightExponent pixels
    /// high. `size`: radius of the blur; 0 turns it off.
    GaussianBlurRenderPass(const engine::Asset<engine::Shader>& shader, float size, std::string cameraName,
                           float heightExponent);

    void setTarget(engine::TargetHandle target) { m_ColorSource = std::move(target); }
    /// Returns whether `data` is for the camera `cameraBGName`. Always false if the blur is turned off.
    bool ShouldRender(const engine::RenderingData& data) const;
    void Execute(engine::DrawContext& context, const engine::RenderingData& data) override;

private:
    engine::Asset<engine::Material> BlurBoxMaterial;
    float BlurSize = 0;
    /// The pass blurs a small copy of the frame, which is 2^m_heightExponent pixels high.
    int32_t m_heightExponent = 2;
    std::string cameraBGName;
    engine::TargetHandle m_ColorSource;
};

/// Blurs the frame of the camera named `BGCameraName`, so that it can be the background for other cameras.
class GaussianBlurRenderPassFeature : public engine::RenderFeature {
public:
    std::string BGCameraName;
    engine::Asset<engine::Shader> gaussianBlurShader;
    /// Radius of the blur: 0 turns the blur off, 1 is twelve pixels of the small copy in which the frame is
    /// blurred.
    float _blurSize = 0.5f;
    /// Height of the small copy in which the frame is blurred: 2^_rate pixels, so 7 means 128 pixels.
    float _rate = 1;

    void Create() override;
    void Release() override { m_ScriptablePass = nullptr; }
    void AddRenderPasses(engine::PassQueue& queue, const engine::RenderingData& data) override;

    BOOST_DESCRIBE_CLASS(GaussianBlurRenderPassFeature, (engine::RenderFeature),
                         (BGCameraName, gaussianBlurShader, _blurSize, _rate), (), ())

private:
    std::unique_ptr<GaussianBlurRenderPass> m_ScriptablePass;
};
