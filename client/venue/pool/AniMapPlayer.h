#pragma once

#include <string>
#include <vector>

#include "engine/render/Renderer.h"

/// Plays clips that the renderer's shader works out by itself from a start time: those for crowds know how.
class AniMapPlayer : public engine::Component {
public:
    struct AniMapClip {
        std::string name;
        /// Seconds.
        float length = 0;
        /// The end is the next clip's first.
        int32_t frameStart = 0, frameEnd = 0;
        /// 0 repeats, 1 plays once, 2 holds the last frame.
        int32_t wrap = 0;

        BOOST_DESCRIBE_CLASS(AniMapClip, (), (name, length, frameStart, frameEnd, wrap), (), ())
    };
    std::vector<AniMapClip> clips;
    /// From the start. -1 for none: then an ECS_GPUAnimator goes on moving the figure until somebody asks.
    int32_t defaultAnimationIdx = 0;

    /// Parallel lists; each clip's frames follow those of the one before.
    void SetClips(const std::vector<std::string>& names, const std::vector<float>& lengths,
                  const std::vector<int32_t>& frames, const std::vector<int32_t>& wraps);
    void PlayAnimation(int32_t idx, bool randomStart);
    /// Shows this frame of all renderers with the material; -1 lets them play again.
    void UpdateFrameIdx(int32_t frameIdx);

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(AniMapPlayer, (engine::Component), (clips, defaultAnimationIdx), (), ())

private:
    engine::Ref<engine::Renderer> _renderer;
};
