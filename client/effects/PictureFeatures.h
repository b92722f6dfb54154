#pragma once

#include "client/effects/ShaderFeature.h"

struct PictureSetting {
    /// Back into the camera's picture; else the result is a texture for other passes.
    bool CoverCamera = true;

    BOOST_DESCRIBE_CLASS(PictureSetting, (), (CoverCamera), (), ())
};

/// What the two passes below have in common.
class PictureRenderPass : public engine::RenderPass {
public:
    /// False without a material.
    bool Setup(const PictureSetting& chosen, const engine::Asset<engine::Material>& shows,
               engine::TargetHandle target);

protected:
    PictureSetting setting;
    engine::Asset<engine::Material> material;
    engine::TargetHandle m_ColorSource;
};

/// Shows the texture "_DepthTexture" in place of the picture.
class CopyRenderPass : public PictureRenderPass {
public:
    void Execute(engine::DrawContext& context, const engine::RenderingData& data) override;
    void FrameCleanup(engine::CommandBuffer& commands) override;
};

/// Makes a picture of how far away everything is, and shows it or publishes it as "_DepthTexture" until the
/// camera's frame ends.
class DepthRenderPass : public PictureRenderPass {
public:
    void Execute(engine::DrawContext& context, const engine::RenderingData& data) override;
    void FrameCleanup(engine::CommandBuffer& commands) override;
};

/// For cameras with post-processing.
template <typename Pass>
class PictureFeature : public ShaderFeature {
public:
    /// Where the pass stands in the frame; see engine::frameevent. At 0 nothing is drawn yet.
    int Event = 0;
    PictureSetting setting;

    void AddRenderPasses(engine::PassQueue& queue, const engine::RenderingData& data) override {
        if (!data.postProcessing || !Ready(m_pass)) return;
        m_ScriptablePass.event = Event;
        if (m_ScriptablePass.Setup(setting, Material(), queue.ColourTarget())) queue.Add(m_ScriptablePass);
    }

    BOOST_DESCRIBE_CLASS(PictureFeature, (ShaderFeature), (Event, setting), (), ())

protected:
    PictureFeature(const char* shader, const char* pass) : ShaderFeature(shader, "Fog"), m_pass(pass) {}

private:
    const char* m_pass;
    Pass m_ScriptablePass;
};

class CopyFeature : public PictureFeature<CopyRenderPass> {
public:
    CopyFeature() : PictureFeature("Hidden/LUMO/Copy", "CopyRenderPass") {}

    BOOST_DESCRIBE_CLASS(CopyFeature, (PictureFeature<CopyRenderPass>), (), (), ())
};

class DepthFeature : public PictureFeature<DepthRenderPass> {
public:
    DepthFeature() : PictureFeature("Hidden/LUMO/Depth", "DepthRenderPass") {}

    BOOST_DESCRIBE_CLASS(DepthFeature, (PictureFeature<DepthRenderPass>), (), (), ())
};
