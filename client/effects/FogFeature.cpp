#include "client/effects/FogFeature.h"

#include "client/effects/ProcessingManager.h"

namespace {
constexpr const char *Texture = "_FogTexture1", *Tag = "FogPostProcessing Pass";
}

bool FogRenderPass::Setup(const FogSetting& fog, const engine::Asset<engine::Material>& shows,
                          engine::TargetHandle target) {
    setting = fog;
    material = shows;
    m_ColorSource = std::move(target);
    return static_cast<bool>(material);
}

void FogRenderPass::Configure(engine::CommandBuffer&, const engine::TextureDescription&) {
    material->SetVector("_FogParams",
                        {setting.FarStart, setting.FarEnd, setting.HeightStart, setting.HeightEnd});
    material->SetVector("_FogParams2", {setting.FogIntensity, setting.HeightFarStart, setting.HeightFarEnd,
                                        setting.colorOffset});
    material->SetColour("_FogColor", setting.FogColor);
    material->SetColour("_SunFogColor", setting.SunFogColor);
}

void FogRenderPass::Execute(engine::DrawContext& context, const engine::RenderingData& data) {
    engine::CommandBuffer& commands = engine::CommandBuffer::TakeFromPool(Tag);
    commands.RequestTemporary(Texture, ColourDescription(data));
    commands.SetGlobalTexture("_SourceTex", m_ColorSource);
    commands.DrawTexture(m_ColorSource, Texture, material);
    commands.DrawTexture(Texture, m_ColorSource);
    commands.SetGlobalTexture("_SourceTex", nullptr);
    context.Execute(commands);
    engine::CommandBuffer::ReturnToPool(commands);
}

void FogRenderPass::FrameCleanup(engine::CommandBuffer& commands) { commands.ReleaseTemporary(Texture); }

void FogFeature::AddRenderPasses(engine::PassQueue& queue, const engine::RenderingData& data) {
    // Queue the pass only if it draws something: if any pass is queued, the engine also copies the camera's
    // depth, which takes time.
    if (!ProcessingManager::Instance().OpenProcessing || !IsThirdPersonCamera(data) ||
        !EnsureMaterial("FogRenderPass"))
        return;
    if (m_ScriptablePass.Setup(setting, Material(), queue.ColourTarget())) queue.Add(m_ScriptablePass);
}
