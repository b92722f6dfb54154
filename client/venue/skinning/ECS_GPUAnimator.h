#pragma once

#include <string>

#include "client/venue/skinning/GPUAnimationData.h"
#include "engine/base/Event.h"
#include "engine/render/Texture.h"
#include "engine/scene/SceneObject.h"

enum class Animation_Status { Playing = 0, Stop = 1, Pause = 2 };

/// Counts the frames of a figure whose animations were worked out ahead. Whoever draws the figure hands the
/// number to the shader; see ECS_GPUAvatar.
class ECS_GPUAnimator : public engine::Component {
public:
    engine::Asset<ECS_GPUAnimation_Data> animationData;
    engine::Event<engine::Asset<engine::Texture>> onAnimatorTextureChange;
    engine::Event<> boneScaleIndexChange;

    /// Once; begins with the clip "idle".
    void Init();

    /// False when there is no such clip. One that plays already goes on.
    bool Play(const std::string& name);
    bool Play(int32_t index);
    /// The next Play() goes on where this one was.
    void Stop();
    void Pause() { status = Animation_Status::Pause; }
    bool IsPlaying() const { return status == Animation_Status::Playing; }
    bool IsPause() const { return status == Animation_Status::Pause; }

    /// Among all frames of the set. One past the clip when it has ended.
    int32_t FrameIndex() const { return m_CurrentStartFrame + m_CurrentFrameIndex; }
    /// The same, but never beyond the clip: what is drawn.
    int32_t ShownFrame() const;
    /// The row of bone sizes; 0 changes nothing.
    int32_t BoneScale() const { return std::max(m_CurrentBoneScaleIndex, 0); }

    engine::Asset<engine::Texture> GetCurrentAnimatorTexture() const;
    const engine::Asset<engine::Texture>& GetScaleAnimatorTexture() const;
    /// Below 0 when there is none.
    int32_t FindAnimationInfo(int32_t hash) const;
    void SetBonesScale(const std::vector<engine::Colour>& /*scales*/) {}

    void OnCreated() override { Init(); }
    void OnFrame() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(ECS_GPUAnimator, (engine::Component), (animationData), (), ())

private:
    const ECS_GPUAniamtionClip_Data* Clip() const;

    int32_t m_CurrentFrameIndex = 0, m_CurrentClipIndex = 0, m_CurrentStartFrame = 0;
    int32_t m_CurrentBoneScaleIndex = -1;
    Animation_Status status = Animation_Status::Stop;
    /// When the last frame began.
    double time = 0;
    bool isInit = false;
};
