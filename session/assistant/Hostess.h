#pragma once

#include "client/voice/lips/VoiceExpression.h"
#include "engine/render/Camera.h"
#include "engine/scene/Tween.h"
#include "session/figure/Figure.h"

namespace Hotfix {

/// 诺洛 as she stands on the square: turns to whom she talks with, points, and shows her face close up.
///
/// The world changes her clothes now and then, and with them her object: Find() her anew each time.
class Hostess : public engine::Component {
public:
    /// None where she doesn't stand.
    static engine::Maybe<Hostess> Find();

    engine::Event<> OnTapped;
    /// None until she has been dressed.
    engine::Maybe<LOM::Moxel::VoiceExpression> Face() const { return m_face.Get(); }
    void TurnTo(engine::Vector3 place);
    void PointAt(engine::Vector3 place);
    /// Draws her face there, and nothing else, until it gets none.
    void ShowFace(const engine::Asset<engine::RenderTexture>& picture);

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(Hostess, (engine::Component), (), (), ())

private:
    void Wake();
    /// What she wears, too.
    void StandOut();

    engine::Ref<Figure> m_figure;
    engine::Ref<LOM::Moxel::VoiceExpression> m_face;
    engine::Ref<engine::Camera> m_camera;
    /// Her parts and their own layers, while that camera sees her alone.
    std::vector<std::pair<engine::Ref<engine::SceneObject>, int>> m_layers;
    engine::TweenHandle m_turn;
};

}  // namespace Hotfix
