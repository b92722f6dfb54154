#pragma once

#include "client/effects/ShaderFeature.h"

struct PictureSetting {
    /// If true, DepthRenderPass draws over the camera's frame. If false, it makes a texture for other passes.
    bool CoverCamera = true;

    BOOST_DESCRIBE_CLASS(PictureSetting, (), (CoverCamera), (), ())
};

/// Base class for CopyRenderPass and DepthRenderPass.
class PictureRenderPass : public engine::RenderPass {
public:
    /// Stores the arguments for Execute(). Returns false if `passMaterial` is null.
    bool Setup(const PictureSetting& chosen, const engine::Asset<engine::Material>& passMaterial,
               engine::TargetHandle target);

protected:
    PictureSetting setting;
    engine::Asset<engine::Material> material;
    engine::TargetHandle m_ColorSource;
};

/// Replaces the camera's frame with "_DepthTexture", the texture that DepthRenderPass makes.
class CopyRenderPass : public PictureRenderPass {
public:
    void Execute(engine::DrawContext& context, const engine::RenderingData& data) override;
    void FrameCleanup(engine::CommandBuffer& commands) override;
};

/// Draws the distances of all pixels as grey values. If CoverCamera is true, the result replaces the camera's
/// frame. Otherwise it becomes the texture "_DepthTexture", which exists until the end of the frame.
class DepthRenderPass : public PictureRenderPass {
public:
    void Execute(engine::DrawContext& context, const engine::RenderingData& data) override;
    void FrameCleanup(engine::CommandBuffer& commands) override;
};

/// Runs `Pass` (CopyRenderPass or DepthRenderPass) for all cameras with post-processing.
template <typename Pass>
class PictureFeature : public ShaderFeature {
public:
    /// Point in the frame at which the pass runs, see engine::frameevent. 0 means before anything is drawn.
    int Event = 0;
    PictureSetting setting;

    void AddRenderPasses(engine::PassQueue& queue, const engine::RenderingData& data) override {
        if (!data.postProcessing || !EnsureMaterial(m_passName)) return;

        m_ScriptablePass.event = Event;
        const bool isReady = m_ScriptablePass.Setup(setting, Material(), queue.ColourTarget());
        if (isReady) queue.Add(m_ScriptablePass);
    }

    BOOST_DESCRIBE_CLASS(PictureFeature, (ShaderFeature), (Event, setting), (), ())

protected:
    PictureFeature(const char* shader, const char* passName)
        : ShaderFeature(shader, "Fog"), m_passName(passName) {}

private:
    /// Name of the pass for error messages.
    const char* m_passName;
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
