#include "client/voice/lips/VoiceExpression.h"

#include <cmath>

#include "client/avatar/kit/UpdateManager.h"
#include "engine/base/Log.h"
#include "engine/scene/Application.h"

namespace LOM::Moxel {

void VoiceExpression::OnEnabled() {
    if (!m_source) m_source = Owner().AddComponent<engine::AudioSource>().Get();
}

void VoiceExpression::OnStarted() {
    BlendShapeModel::OnStarted();
    // The face smiles whenever it isn't speaking.
    Smile();
}

void VoiceExpression::OnDisabled() {
    m_playing.Stop();
    if (m_source) m_source->Stop();
    // The sentence may have stopped in the middle of a word. Return to the smile of a silent face.
    ResetBlendShape();
    Smile();
}

/// Speaks a sentence.
void VoiceExpression::SetBlendShapeValues(std::shared_ptr<const BlendShapesData> data) {
    if (!data) return engine::LogError("输入的BlendShape数据为空！");
    m_playing.Stop();
    m_playing = StartTask(Play(std::move(data)));
}

/// Plays the sentence's sound, and moves the face along with it.
engine::Task<> VoiceExpression::Play(std::shared_ptr<const BlendShapesData> data) {
    m_source->Stop();
    m_source->SetClip(data->AudioClipMV);
    if (data->AudioClipMV) m_source->Play();

    // Without frames, reset the face: the previous sentence may have stopped in the middle of a word.
    if (data->Length() == 0) ResetBlendShape();

    const double startTime = engine::Now();
    size_t frame = 0;
    while (frame < data->Length()) {
        // The sentence has weights from 0 to 1, but the meshes expect percent.
        for (const auto& [shape, weight] : data->BsValues[frame])
            SetShapeWeight(static_cast<size_t>(shape), weight * 100);
        co_await Ivra::CoroWaitManager::WaitForEndOfFrame();

        // Choose the frame by the time, so that the face keeps up with the sound even if some are skipped.
        const double elapsed = engine::Now() - startTime;
        const float frameDuration = data->BsGap;
        frame = static_cast<size_t>(std::nearbyint(elapsed / frameDuration));
    }

    // The face smiles whenever it isn't speaking.
    Smile();
}

}  // namespace LOM::Moxel
