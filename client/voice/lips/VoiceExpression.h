#pragma once

#include "client/avatar/kit/BlendShapeModel.h"
#include "client/voice/lips/BlendShapesData.h"
#include "engine/audio/AudioSource.h"

namespace LOM::Moxel {

/// A face that speaks. Add this component to the parent of the face's meshes, or to another object above them
/// in the hierarchy. The voice comes from that object.
class VoiceExpression : public Ivra::BlendShapeModel {
public:
    /// Stops the previous sentence, and speaks a new one. To silence the face, pass a sentence without
    /// frames.
    void SetBlendShapeValues(std::shared_ptr<const BlendShapesData> data);
    bool Speaking() const { return m_playing.Running(); }

    void OnEnabled() override;
    void OnStarted() override;
    void OnDisabled() override;

    BOOST_DESCRIBE_CLASS(VoiceExpression, (Ivra::BlendShapeModel), (), (m_source), ())

protected:
    /// The voice's audio source. OnEnabled() creates it if the object's template doesn't set this field.
    engine::Ref<engine::AudioSource> m_source;

private:
    engine::Task<> Play(std::shared_ptr<const BlendShapesData> data);

    engine::TaskHandle m_playing;
};

}  // namespace LOM::Moxel
