#include "client/venue/pool/AniMapPlayer.h"

#include <algorithm>

#include "engine/base/Random.h"
#include "engine/scene/Application.h"

/// Passes the clips to the shader, and plays the default one.
void AniMapPlayer::OnCreated() {
    _renderer = GetComponent<engine::Renderer>();
    const auto material = _renderer ? _renderer->SharedMaterial() : nullptr;
    if (!material) return;

    // The shader reads each clip as a vector: first frame, the frame after the last one, what happens at the
    // end (see AniMapClip::wrap), and duration.
    std::vector<engine::Vector4> animations;
    for (const AniMapClip& clip : clips)
        animations.push_back({static_cast<float>(clip.frameStart), static_cast<float>(clip.frameEnd),
                              static_cast<float>(clip.wrap), clip.length});
    material->SetVectors("_Animations", animations);

    PlayAnimation(defaultAnimationIdx, /*randomStart=*/false);
}

void AniMapPlayer::SetClips(const std::vector<std::string>& names, const std::vector<float>& lengths,
                            const std::vector<int32_t>& frames, const std::vector<int32_t>& wraps) {
    clips.resize(std::min({names.size(), lengths.size(), frames.size(), wraps.size()}));
    int32_t nextFrame = 0;
    for (size_t i = 0; i < clips.size(); ++i) {
        clips[i] = {.name = names[i],
                    .length = lengths[i],
                    .frameStart = nextFrame,
                    .frameEnd = nextFrame + frames[i],
                    .wrap = wraps[i]};
        nextFrame += frames[i];
    }
}

void AniMapPlayer::PlayAnimation(int32_t idx, bool randomStart) {
    if (!_renderer || clips.empty() || idx < 0) return;
    idx = std::min(idx, static_cast<int32_t>(clips.size()) - 1);
    const float length = clips[static_cast<size_t>(idx)].length;
    // A random delay keeps figures from moving in step. Until it's over, the shader shows the first frame.
    const float secondsToWait = randomStart ? engine::Random::Range(0.0f, length) : 0;

    // Set the start time in the renderer's property block, not in the material: other figures share the
    // material, and their clips would restart, too.
    static const engine::PropertyName Start("_StartTime"), Clip("_AniIdx");
    engine::PropertyBlock block = _renderer->GetPropertyBlock();
    block.SetFloat(Start, static_cast<float>(engine::Now()) + secondsToWait);
    block.SetFloat(Clip, static_cast<float>(idx));
    _renderer->SetPropertyBlock(block);
}

void AniMapPlayer::UpdateFrameIdx(int32_t frameIdx) {
    const auto material = _renderer ? _renderer->SharedMaterial() : nullptr;
    if (material) material->SetInteger("_FrameIdx", frameIdx);
}
