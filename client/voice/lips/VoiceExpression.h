#pragma once

#include "client/avatar/kit/BlendShapeModel.h"
#include "client/voice/lips/BlendShapesData.h"
#include "engine/audio/AudioSource.h"

namespace LOM::Moxel {

/// A face that speaks. Stands on an object above the face's meshes; the voice comes from there.
class VoiceExpression : public Ivra::BlendShapeModel {
public:
    /// Says a sentence in place of the one that is being said. One without frames makes the face silent.
    void SetBlendShapeValues(std::shared_ptr<const BlendShapesData> data);
    bool Speaking() const { return m_playing.Running(); }

    void OnEnabled() override;
    void OnStarted() override;
    void OnDisabled() override;

    BOOST_DESCRIBE_CLASS(VoiceExpression, (Ivra::BlendShapeModel), (), (m_source), ())

protected:
    /// Made where the template names none.
    engine::Ref<engine::AudioSource> m_source;

private:
    engine::Task<> Play(std::shared_ptr<const BlendShapesData> data);

    engine::TaskHandle m_playing;
};

}  // namespace LOM::Moxel
