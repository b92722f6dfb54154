#pragma once

#include "client/voice/lips/VoiceExpression.h"
#include "engine/render/Camera.h"
#include "engine/scene/Tween.h"
#include "session/figure/Figure.h"

namespace Hotfix {

/// The assistant 诺洛 (Nollo) as a character on the square. The character can turn to the user, point at
/// places and show its face in a close-up.
///
/// Its object is replaced each time the server changes the character's clothes. So call Find() again instead
/// of keeping the result.
class AssistantCharacter : public engine::Component {
public:
    /// Returns the assistant's character, or null if it isn't in the current space.
    static engine::Maybe<AssistantCharacter> Find();

    engine::Event<> OnTapped;
    /// Returns the character's face, or null if the character hasn't been dressed yet.
    engine::Maybe<LOM::Moxel::VoiceExpression> Face() const { return m_face.Get(); }
    void TurnTo(engine::Vector3 position);
    void PointAt(engine::Vector3 position);
    /// Keeps drawing the character's face into `picture`, without anything around it. Null ends this.
    void RenderFaceTo(const engine::Asset<engine::RenderTexture>& picture);

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(AssistantCharacter, (engine::Component), (), (), ())

private:
    void OnDressed();
    void AddSpeakingFace();
    void CreateCloseUpCamera();
    void EndCloseUp();
    void MoveToCloseUpLayer();

    engine::Ref<Figure> m_figure;
    engine::Ref<LOM::Moxel::VoiceExpression> m_face;
    engine::Ref<engine::Camera> m_camera;
    /// The character's objects with their original layers. Empty unless RenderFaceTo() is drawing the face.
    std::vector<std::pair<engine::Ref<engine::SceneObject>, int>> m_originalLayers;
    engine::TweenHandle m_turn;
};

}  // namespace Hotfix
