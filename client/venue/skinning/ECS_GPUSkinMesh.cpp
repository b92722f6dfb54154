#include "client/venue/skinning/ECS_GPUSkinMesh.h"

#include "engine/base/Log.h"
#include "engine/render/Pipeline.h"

namespace {

/// Returns the name of the shader that animates vertices, with or without a normal map. Custom render
/// pipelines (see engine::PipelineSettings) have their own versions.
const char* AnimationShader(bool hasCustomPipeline, bool hasNormalMap) {
    if (hasCustomPipeline)
        return hasNormalMap ? "Telvo/GPUAnimation/LumoAnimatorNormal" : "Telvo/GPUAnimation/LumoAnimator";
    return hasNormalMap ? "Telvo/GPUAnimation/Standrard Surface Normal"
                        : "Telvo/GPUAnimation/Standrard Surface";
}

}  // namespace

void ECS_GPUSkinMesh::OnCreated() { m_Render = GetComponent<engine::Renderer>(); }

void ECS_GPUSkinMesh::Init(engine::Asset<engine::Texture> aniTexture, float boneTextureBlockWidth) {
    m_AniTexture = std::move(aniTexture);
    m_boneTextureBlockWidth = boneTextureBlockWidth;
}

void ECS_GPUSkinMesh::ReplaceShader() {
    if (!m_Render || !m_AniTexture) return;
    for (const engine::Asset<engine::Material>& material : m_Render->SharedMaterials()) {
        if (!material) {
            engine::LogError("A material of {0} is missing", Owner().Name());
            continue;
        }

        const bool hasNormalMap =
            material->Shader() && material->Shader()->Name().find("Normal") != std::string::npos;
        const bool hasCustomPipeline = engine::PipelineSettings::HasCustom();
        // SetShader() resets the render queue to the new shader's. With custom pipelines, keep the old one.
        const int queue = material->RenderQueue();
        material->SetShader(engine::Shader::Find(AnimationShader(hasCustomPipeline, hasNormalMap)));
        if (hasCustomPipeline) material->SetRenderQueue(queue);

        material->SetTexture("_boneTexture", m_AniTexture);
        material->SetFloat("_boneTextureBlockWidth", m_boneTextureBlockWidth);
        material->SetFloat("_boneTextureSize", static_cast<float>(m_AniTexture->Width()));
    }

    // Show frame 1 until the avatar passes the next frame.
    SetFrameIndex(1);
}

/// Tells the shader which frame to draw, counted across all clips.
void ECS_GPUSkinMesh::SetFrameIndex(int32_t frame) {
    if (frame == m_CurrentFrameIndex) return;
    m_CurrentFrameIndex = frame;
    if (!m_Render) return;
    static const engine::PropertyName Frame("frameIndex");
    // Change a copy of the block, since it may also contain the clip that AniMapPlayer has set. The copy is
    // static to reuse its memory.
    static engine::PropertyBlock block;
    block = m_Render->GetPropertyBlock();
    block.SetInteger(Frame, frame);
    m_Render->SetPropertyBlock(block);
}

void ECS_GPUSkinMesh::SwitchLodAsset(int32_t level) {
    m_CurrentLodLevel = level;
    const bool hasMesh = level >= 0 && static_cast<size_t>(level) < Lods.size();
    if (m_Render && hasMesh) m_Render->SetMesh(Lods[static_cast<size_t>(level)]);
}

void ECS_GPUSkinMesh::SetVisiable(bool visible) {
    if (m_Render && m_Render->Enabled() != visible) m_Render->SetEnabled(visible);
}
