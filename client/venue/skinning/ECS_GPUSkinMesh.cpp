#include "client/venue/skinning/ECS_GPUSkinMesh.h"

#include "engine/base/Log.h"
#include "engine/render/Pipeline.h"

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
        const bool normal =
            material->Shader() && material->Shader()->Name().find("Normal") != std::string::npos;
        const bool configured = engine::PipelineSettings::HasCustom();
        const int queue = material->RenderQueue();
        material->SetShader(engine::Shader::Find(
            configured
                ? (normal ? "Telvo/GPUAnimation/LumoAnimatorNormal" : "Telvo/GPUAnimation/LumoAnimator")
                : (normal ? "Telvo/GPUAnimation/Standrard Surface Normal"
                          : "Telvo/GPUAnimation/Standrard Surface")));
        if (configured) material->SetRenderQueue(queue);
        material->SetTexture("_boneTexture", m_AniTexture);
        material->SetFloat("_boneTextureBlockWidth", m_boneTextureBlockWidth);
        material->SetFloat("_boneTextureSize", static_cast<float>(m_AniTexture->Width()));
    }
    SetFrameIndex(1);
}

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
    if (m_Render && level >= 0 && static_cast<size_t>(level) < Lods.size())
        m_Render->SetMesh(Lods[static_cast<size_t>(level)]);
}

void ECS_GPUSkinMesh::SetVisiable(bool visible) {
    if (m_Render && m_Render->Enabled() != visible) m_Render->SetEnabled(visible);
}
