#include "client/venue/skinning/ECS_GPUAnimator.h"

#include <algorithm>

#include "client/venue/skinning/ECS_GPUAnimatorManager.h"
#include "engine/scene/Application.h"

void ECS_GPUAnimator::Init() {
    if (isInit) return;
    isInit = true;
    ECS_GPUAnimatorManager::Instance()->Register(*this);
    Play("idle");
}

void ECS_GPUAnimator::OnDestroyed() {
    if (const auto manager = ECS_GPUAnimatorManager::ExistingInstance()) manager->UnRegister(*this);
}

const ECS_GPUAniamtionClip_Data* ECS_GPUAnimator::Clip() const {
    const auto index = static_cast<size_t>(m_CurrentClipIndex);
    const bool exists = animationData && index < animationData->clips.size();
    return exists ? &animationData->clips[index] : nullptr;
}

int32_t ECS_GPUAnimator::FindAnimationInfo(int32_t hash) const {
    if (!animationData) return -1;
    // The clips are sorted by their hashes.
    const auto& clips = animationData->clips;
    const auto clip = std::ranges::lower_bound(clips, hash, {}, &ECS_GPUAniamtionClip_Data::clipNameHash);
    const bool exists = clip != clips.end() && clip->clipNameHash == hash;
    return exists ? static_cast<int32_t>(clip - clips.begin()) : -1;
}

bool ECS_GPUAnimator::Play(const std::string& name) {
    return Play(FindAnimationInfo(GPUAnimationHash(name)));
}

bool ECS_GPUAnimator::Play(int32_t index) {
    if (!animationData) return false;
    if (index == m_CurrentClipIndex && IsPlaying()) return true;
    if (index < 0 || static_cast<size_t>(index) >= animationData->clips.size()) return false;

    // Keep m_CurrentFrameIndex, so that a paused clip goes on where it was. Another clip therefore doesn't
    // begin at its start, but at the frame number that the previous one had reached.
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
    if (!clip) return m_CurrentStartFrame;

    const int32_t lastFrame = std::max(clip->totalFrame - 1, 0);
    return m_CurrentStartFrame + std::clamp(m_CurrentFrameIndex, 0, lastFrame);
}

/// Goes on to the clip's next frame if the current one is over.
void ECS_GPUAnimator::OnFrame() {
    const double now = engine::Application::Get().clock.RealTime();
    const auto* clip = Clip();
    if (!IsPlaying() || !clip) {
        // Don't count this time for the frame that is shown when the animation goes on.
        m_frameStart = now;
        return;
    }

    const double framesSinceStart = (now - m_frameStart) * clip->fps;
    const bool isFrameOver = framesSinceStart > 1;
    if (!isFrameOver) return;
    m_frameStart = now;
    ++m_CurrentFrameIndex;

    const bool hasEnded = m_CurrentFrameIndex >= clip->totalFrame;
    if (!hasEnded) return;
    if (clip->wrapMode == GPUWrapMode::Once) {
        // Stay one past the last frame. ShownFrame() still returns the last one.
        status = Animation_Status::Stop;
        m_CurrentFrameIndex = clip->totalFrame;
    } else {
        m_CurrentFrameIndex = 0;
    }
}

engine::Asset<engine::Texture> ECS_GPUAnimator::GetCurrentAnimatorTexture() const {
    if (!animationData) return nullptr;
    return ECS_GPUAnimatorManager::Instance()->GetAnimationTexture(animationData->animationNameHash);
}

const engine::Asset<engine::Texture>& ECS_GPUAnimator::GetScaleAnimatorTexture() const {
    return ECS_GPUAnimatorManager::Instance()->GetScaleTexture();
}
