#pragma once

#include <string>
#include <vector>

#include "engine/render/Renderer.h"

/// Plays clips on a renderer whose shader computes the current frame itself, from the clip's start time. The
/// shaders for crowds can do this.
class AniMapPlayer : public engine::Component {
public:
    struct AniMapClip {
        std::string name;
        /// Duration in seconds.
        float length = 0;
        /// The clip's first frame, and the first frame after it.
        int32_t frameStart = 0, frameEnd = 0;
        /// What happens at the end: 0 repeats the clip, 1 goes back to its first frame and stops, 2 holds its
        /// last frame.
        int32_t wrap = 0;

        BOOST_DESCRIBE_CLASS(AniMapClip, (), (name, length, frameStart, frameEnd, wrap), (), ())
    };
    std::vector<AniMapClip> clips;
    /// Index of the clip that plays from the start, or -1 for none. With -1, an ECS_GPUAnimator animates the
    /// figure until PlayAnimation() is called.
    int32_t defaultAnimationIdx = 0;

    /// Replaces all clips. Call this before OnCreated(), which passes the clips to the shader. The lists are
    /// parallel, with an entry for each clip: its name, its duration in seconds, its number of frames, and
    /// what happens at its end (see AniMapClip::wrap). Each clip begins where the previous one ends.
    void SetClips(const std::vector<std::string>& names, const std::vector<float>& lengths,
                  const std::vector<int32_t>& frames, const std::vector<int32_t>& wraps);
    /// Plays the clip `idx`, or the last one if `idx` is too high. A negative `idx` has no effect.
    void PlayAnimation(int32_t idx, bool randomStart);
    /// Shows the frame `frameIdx` on all renderers that share this renderer's material. With -1, they play
    /// their clips again.
    void UpdateFrameIdx(int32_t frameIdx);

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(AniMapPlayer, (engine::Component), (clips, defaultAnimationIdx), (), ())

private:
    engine::Ref<engine::Renderer> _renderer;
};
