#include "client/venue/skinning/ECS_GPUAvatar.h"

#include <algorithm>

#include "client/venue/skinning/ECS_LodGroupSystem.h"

void ECS_GPUAvatar::OnCreated() {
    if (!Animator) Animator = GetComponent<ECS_GPUAnimator>();
    if (Animator) Animator->boneScaleIndexChange += {this, &ECS_GPUAvatar::BoneScaleIndexChange};
    ECS_LodGroupSystem::Instance()->RegisterAvatar(*this);
}

void ECS_GPUAvatar::OnDestroyed() {
    if (const auto system = ECS_LodGroupSystem::ExistingInstance()) system->UnRegisterAvatar(*this);
}

void ECS_GPUAvatar::Attach(ECS_GPUSkinMesh& part) {
    const bool isAttached =
        std::ranges::find(m_Parts, &part, &engine::Ref<ECS_GPUSkinMesh>::Get) != m_Parts.end();
    if (isAttached) return;

    if (Animator && Animator->animationData)
        part.Init(Animator->GetCurrentAnimatorTexture(),
                  static_cast<float>(Animator->animationData->boneLength));
    m_Parts.emplace_back(&part);
    part.Owner().SetParent(&Owner(), /*keepWorld=*/false);
    part.SetLodLevel(m_CurrentLodLevel);
    SendFrameIndexToSkinMesh(part);
}

void ECS_GPUAvatar::Deattach(ECS_GPUSkinMesh& part) {
    const bool wasAttached = std::erase(m_Parts, engine::Ref<ECS_GPUSkinMesh>(&part)) > 0;
    if (wasAttached) part.Owner().SetParent(nullptr, /*keepWorld=*/false);
}

void ECS_GPUAvatar::ReplaceAvatarShader() {
    for (const auto& part : m_Parts) {
        if (part) part->ReplaceShader();
    }
}

void ECS_GPUAvatar::SetLodLevel(int32_t level) {
    m_Changed |= level != m_CurrentLodLevel;
    m_CurrentLodLevel = level;
}

void ECS_GPUAvatar::SetIsVisable(bool visible) {
    m_Changed |= visible != m_isVisiable;
    m_isVisiable = visible;
}

void ECS_GPUAvatar::SendFrameIndexToSkinMesh(ECS_GPUSkinMesh& part) {
    if (Animator) part.SetFrameIndex(Animator->ShownFrame());
}

/// Only stores the current frame. OnFrame() passes it to the parts.
void ECS_GPUAvatar::SendFrameIndexToSkinMeshes() {
    const int32_t frame = Animator->ShownFrame();
    m_Changed |= frame != m_CurrentFrame;
    m_CurrentFrame = frame;
}

void ECS_GPUAvatar::OnFrame() {
    // Do nothing while no animation is playing, not even for a new level of detail.
    if (!Animator || !Animator->IsPlaying()) return;

    SendFrameIndexToSkinMeshes();
    if (!m_Changed) return;
    m_Changed = false;
    for (const auto& part : m_Parts) {
        if (!part) continue;
        part->SetLodLevel(m_CurrentLodLevel);
        part->SetFrameIndex(m_CurrentFrame);
        part->SetVisiable(m_isVisiable);
    }
}
