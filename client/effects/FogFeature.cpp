#include "client/effects/FogFeature.h"

#include "client/effects/ProcessingManager.h"

namespace {
constexpr const char *FoggyFrame = "_FogTexture1", *FogTag = "FogPostProcessing Pass";
}

bool FogRenderPass::Setup(const FogSetting& fog, const engine::Asset<engine::Material>& fogMaterial,
                          engine::TargetHandle target) {
    setting = fog;
    material = fogMaterial;
    m_ColorSource = std::move(target);
    return static_cast<bool>(material);
}

/// Passes the settings to the shader. FogSetting explains them.
void FogRenderPass::Configure(engine::CommandBuffer&, const engine::TextureDescription&) {
    material->SetVector("_FogParams",
                        {setting.FarStart, setting.FarEnd, setting.HeightStart, setting.HeightEnd});
    material->SetVector("_FogParams2", {setting.FogIntensity, setting.HeightFarStart, setting.HeightFarEnd,
                                        setting.colorOffset});
    material->SetColour("_FogColor", setting.FogColor);
    material->SetColour("_SunFogColor", setting.SunFogColor);
}

void FogRenderPass::Execute(engine::DrawContext& context, const engine::RenderingData& data) {
    engine::CommandBuffer& commands = engine::CommandBuffer::TakeFromPool(FogTag);

    // Draw into another texture and copy that back, because the shader can't read the texture it draws into.
    // FrameCleanup() releases the other texture.
    commands.RequestTemporary(FoggyFrame, ColourDescription(data));
    commands.SetGlobalTexture("_SourceTex", m_ColorSource);  // the shader reads the frame from here
    commands.DrawTexture(m_ColorSource, FoggyFrame, material);
    commands.DrawTexture(FoggyFrame, m_ColorSource);
    // Otherwise, the global value would keep the texture alive.
    commands.SetGlobalTexture("_SourceTex", nullptr);

    context.Execute(commands);
    engine::CommandBuffer::ReturnToPool(commands);
}

void FogRenderPass::FrameCleanup(engine::CommandBuffer& commands) { commands.ReleaseTemporary(FoggyFrame); }

/// Adds fog to the third-person camera's frame, if scene scripts have turned it on with OpenProcessing.
void FogFeature::AddRenderPasses(engine::PassQueue& queue, const engine::RenderingData& data) {
    // Queue the pass only if it draws something: if any pass is queued, the engine also copies the camera's
    // depth, which takes time.
    const bool isOn = ProcessingManager::Instance().OpenProcessing && IsThirdPersonCamera(data);
    if (!isOn || !EnsureMaterial("FogRenderPass")) return;

    const bool isReady = m_ScriptablePass.Setup(setting, Material(), queue.ColourTarget());
    if (isReady) queue.Add(m_ScriptablePass);
}
