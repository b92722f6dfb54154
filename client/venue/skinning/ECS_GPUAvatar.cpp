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

/// Adds a part to the figure. The part then shows the same frame and level of detail as the others.
void ECS_GPUAvatar::Attach(ECS_GPUSkinMesh& part) {
    const bool isAttached =
        std::ranges::find(m_Parts, &part, &engine::Ref<ECS_GPUSkinMesh>::Get) != m_Parts.end();
    if (isAttached) return;

    // Pass the texture with the animations, and the number of bones, which the shader needs to find a frame
    // in that texture.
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

/// Passes the current frame, the level of detail and the visibility to all parts, if one of them has changed.
void ECS_GPUAvatar::OnFrame() {
    // While no animation is playing, don't update the parts, even if the level of detail has changed. They
    // are updated when an animation goes on.
    if (!Animator || !Animator->IsPlaying()) return;

    // In spite of its name, this only stores the current frame, and sets `m_Changed` if it's a new one.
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
