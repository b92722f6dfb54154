#include "client/venue/skinning/ECS_GPUAnimator.h"

#include <algorithm>

#include "client/venue/skinning/ECS_GPUAnimatorManager.h"
#include "engine/scene/Application.h"

void ECS_GPUAnimator::Init() {
    if (std::exchange(isInit, true)) return;
    ECS_GPUAnimatorManager::Instance()->Register(*this);
    Play("idle");
}

void ECS_GPUAnimator::OnDestroyed() {
    if (const auto manager = ECS_GPUAnimatorManager::ExistingInstance()) manager->UnRegister(*this);
}

const ECS_GPUAniamtionClip_Data* ECS_GPUAnimator::Clip() const {
    const auto index = static_cast<size_t>(m_CurrentClipIndex);
    return animationData && index < animationData->clips.size() ? &animationData->clips[index] : nullptr;
}

int32_t ECS_GPUAnimator::FindAnimationInfo(int32_t hash) const {
    if (!animationData) return -1;
    const auto& clips = animationData->clips;
    const auto found = std::ranges::lower_bound(clips, hash, {}, &ECS_GPUAniamtionClip_Data::clipNameHash);
    return found != clips.end() && found->clipNameHash == hash ? static_cast<int32_t>(found - clips.begin())
                                                               : -1;
}

bool ECS_GPUAnimator::Play(const std::string& name) {
    return Play(FindAnimationInfo(GPUAnimationHash(name)));
}

bool ECS_GPUAnimator::Play(int32_t index) {
    if (!animationData) return false;
    if (index == m_CurrentClipIndex && IsPlaying()) return true;
    if (index < 0 || static_cast<size_t>(index) >= animationData->clips.size()) return false;
    status = Animation_Status::Playing;
    m_CurrentClipIndex = index;
    m_CurrentStartFrame = Clip()->startFrame;
    return true;
}

void ECS_GPUAnimator::Stop() {
    status = Animation_Status::Stop;
    if (const auto* clip = Clip()) m_CurrentStartFrame = clip->startFrame;
}

int32_t ECS_GPUAnimator::ShownFrame() const {
    const auto* clip = Clip();
    return m_CurrentStartFrame +
           (clip ? std::clamp(m_CurrentFrameIndex, 0, std::max(clip->totalFrame - 1, 0)) : 0);
}

void ECS_GPUAnimator::OnFrame() {
    const double now = engine::Application::Get().clock.RealTime();
    const auto* clip = Clip();
    if (!IsPlaying() || !clip) {
        time = now;
        return;
    }
    if ((now - time) * clip->fps <= 1) return;
    time = now;
    if (++m_CurrentFrameIndex < clip->totalFrame) return;
    if (clip->wrapMode == GPUWrapMode::Once) {
        status = Animation_Status::Stop;
        m_CurrentFrameIndex = clip->totalFrame;
    } else {
        m_CurrentFrameIndex = 0;
    }
}

engine::Asset<engine::Texture> ECS_GPUAnimator::GetCurrentAnimatorTexture() const {
    return animationData
               ? ECS_GPUAnimatorManager::Instance()->GetAnimationTexture(animationData->animationNameHash)
               : nullptr;
}

const engine::Asset<engine::Texture>& ECS_GPUAnimator::GetScaleAnimatorTexture() const {
    return ECS_GPUAnimatorManager::Instance()->GetScaleTexture();
}
