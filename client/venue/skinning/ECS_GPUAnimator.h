#pragma once

#include <string>

#include "client/venue/skinning/GPUAnimationData.h"
#include "engine/base/Event.h"
#include "engine/render/Texture.h"
#include "engine/scene/SceneObject.h"

enum class Animation_Status { Playing = 0, Stop = 1, Pause = 2 };

/// Plays the precomputed animations of a figure by counting their frames. ECS_GPUAvatar passes the current
/// frame to the shader.
class ECS_GPUAnimator : public engine::Component {
public:
    engine::Asset<ECS_GPUAnimation_Data> animationData;
    engine::Event<engine::Asset<engine::Texture>> onAnimatorTextureChange;
    engine::Event<> boneScaleIndexChange;

    /// Registers this animator, so that GetCurrentAnimatorTexture() finds its animations, and plays the clip
    /// "idle". Later calls do nothing.
    void Init();

    /// Plays a clip, beginning at the frame number that the previous clip had reached. Does nothing if the
    /// clip is already playing. Returns false if there is no such clip.
    bool Play(const std::string& name);
    bool Play(int32_t index);
    /// Stops the clip. The next Play() continues at the same frame number.
    void Stop();
    void Pause() { status = Animation_Status::Pause; }
    bool IsPlaying() const { return status == Animation_Status::Playing; }
    bool IsPause() const { return status == Animation_Status::Pause; }

    /// Returns the number of the current frame, counted across all clips of `animationData`. When a clip has
    /// ended, this is one past the clip's last frame.
    int32_t FrameIndex() const { return m_CurrentStartFrame + m_CurrentFrameIndex; }
    /// Returns the number of the frame to draw, counted across all clips: the same as FrameIndex(), but never
    /// past the end of the clip.
    int32_t ShownFrame() const;
    /// Returns the figure's row in the texture with bone scales. Row 0 leaves the bones unchanged.
    int32_t BoneScale() const { return std::max(m_CurrentBoneScaleIndex, 0); }

    engine::Asset<engine::Texture> GetCurrentAnimatorTexture() const;
    const engine::Asset<engine::Texture>& GetScaleAnimatorTexture() const;
    /// Returns the index of the clip whose name has this GPUAnimationHash(), or -1 if there is none.
    int32_t FindAnimationInfo(int32_t hash) const;
    void SetBonesScale(const std::vector<engine::Colour>& /*scales*/) {}

    void OnCreated() override { Init(); }
    void OnFrame() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(ECS_GPUAnimator, (engine::Component), (animationData), (), ())

private:
    const ECS_GPUAniamtionClip_Data* Clip() const;

    /// `m_CurrentFrameIndex`: the current frame, counted from the start of its clip. `m_CurrentStartFrame`:
    /// the number of the clip's first frame, counted across all clips.
    int32_t m_CurrentFrameIndex = 0, m_CurrentClipIndex = 0, m_CurrentStartFrame = 0;
    int32_t m_CurrentBoneScaleIndex = -1;
    Animation_Status status = Animation_Status::Stop;
    /// Time at which the current frame began, in seconds of real time.
    double m_frameStart = 0;
    bool isInit = false;
};
