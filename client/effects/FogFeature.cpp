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
    engine::CommandBuffer& commands = engine::CommandBuffer::Take(Tag);
    commands.RequestTemporary(Texture, PictureOf(data));
    commands.SetGlobalTexture("_SourceTex", m_ColorSource);
    commands.Draw(m_ColorSource, Texture, material);
    commands.Draw(Texture, m_ColorSource);
    commands.SetGlobalTexture("_SourceTex", nullptr);
    context.Execute(commands);
    engine::CommandBuffer::GiveBack(commands);
}

void FogRenderPass::FrameCleanup(engine::CommandBuffer& commands) { commands.ReleaseTemporary(Texture); }

void FogFeature::AddRenderPasses(engine::PassQueue& queue, const engine::RenderingData& data) {
    // A pass that does nothing would still cost the frame a copy of its depth.
    if (!ProcessingManager::Instance().OpenProcessing || !IsThirdCamera(data) || !Ready("FogRenderPass"))
        return;
    if (m_ScriptablePass.Setup(setting, Material(), queue.ColourTarget())) queue.Add(m_ScriptablePass);
}
