#pragma once

#include "engine/render/Pipeline.h"

/// Blurs a camera's whole picture at a small size, whose height doesn't depend on the picture's.
class GaussianBlurRenderPass : public engine::RenderPass {
public:
    GaussianBlurRenderPass(const engine::Asset<engine::Shader>& shader, float size, std::string camera,
                           float power);

    void setTarget(engine::TargetHandle target) { m_ColorSource = std::move(target); }
    /// Whether this camera is the one.
    bool IsFor(const engine::RenderingData& data) const;
    void Execute(engine::DrawContext& context, const engine::RenderingData& data) override;

private:
    engine::Asset<engine::Material> BlurBoxMaterial;
    float BlurSize = 0;
    /// The picture's height by that of the blurred one, which is 2 to the power of `ratePow`.
    float rate = 2;
    int32_t ratePow = 2;
    std::string cameraBGName;
    engine::TargetHandle m_ColorSource;
};

/// Blurs what one camera sees, as a background for others.
class GaussianBlurRenderPassFeature : public engine::RenderFeature {
public:
    std::string BGCameraName;
    engine::Asset<engine::Shader> gaussianBlurShader;
    /// 0 blurs nothing.
    float _blurSize = 0.5f;
    /// The power of two that is the blurred picture's height.
    float _rate = 1;

    void Create() override;
    void End() override { m_ScriptablePass = nullptr; }
    void AddRenderPasses(engine::PassQueue& queue, const engine::RenderingData& data) override;

    BOOST_DESCRIBE_CLASS(GaussianBlurRenderPassFeature, (engine::RenderFeature),
                         (BGCameraName, gaussianBlurShader, _blurSize, _rate), (), ())

private:
    std::unique_ptr<GaussianBlurRenderPass> m_ScriptablePass;
};
