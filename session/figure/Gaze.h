#pragma once

#include "engine/scene/SceneObject.h"
#include "session/figure/Figure.h"

namespace Hotfix {

/// Has a figure blink, and meet the eyes of who comes near: it looks at them now and then, and back to what
/// it was doing. The clips go on below that.
///
/// On the figure's own object. Whoever wears a headset turns the head alone, and only blinks.
class Gaze : public engine::Component {
public:
    /// While a camera of its own shows the face, wherever the user is: then it blinks, and looks at nobody.
    bool isPortrayed = false;

    void OnCreated() override;
    void OnAfterFrame() override;
    void OnDisabled() override { LetGo(); }

    BOOST_DESCRIBE_CLASS(Gaze, (engine::Component), (), (), ())

private:
    void LetGo();
    void Blink(float seconds);
    void Close(float share);
    /// At somebody else, or at nobody for a while.
    void Choose();
    engine::Vector3 Towards(const engine::Transform& eyes) const;
    void Look(float seconds);

    engine::Ref<Figure> m_figure;
    engine::Ref<engine::Transform> m_head;
    engine::Ref<engine::SkinnedMeshRenderer> m_face;
    /// Seconds until the lids close, below zero while they do, and how far they are.
    float m_blinksIn = 0, m_closed = 0;

    /// The eyes that it looks at, and for how many more seconds; none in between.
    engine::Ref<engine::Transform> m_other;
    float m_changesIn = 0;
    /// How far the head has turned to them, and the way there: degrees down and to the right.
    float m_turned = 0;
    engine::Vector3 m_way;
};

}  // namespace Hotfix
