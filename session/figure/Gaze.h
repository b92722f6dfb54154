#pragma once

#include "engine/scene/SceneObject.h"
#include "session/figure/Figure.h"

namespace Telvo::Zuzi::QEL::MetaCore {
class NetworkPlayer;
}

namespace Hotfix {

/// Makes a figure blink, and now and then turn its head to look a nearby player in the eyes. Apart from that,
/// the figure's animation continues.
///
/// Add this component to the figure's object. If the player wears a headset, the figure only blinks, because
/// its head follows the player's.
class Gaze : public engine::Component {
public:
    /// Set this while a separate camera shows the face. The figure then blinks even if the user is far away,
    /// and doesn't look at other players.
    bool isInCloseUp = false;

    void OnCreated() override;
    void OnAfterFrame() override;
    void OnDisabled() override { Reset(); }

    BOOST_DESCRIBE_CLASS(Gaze, (engine::Component), (), (), ())

private:
    void Reset();
    void Blink(float seconds);
    void MoveLids(float closedShare);
    void ChooseTarget();
    void ConsiderPlayer(const Telvo::Zuzi::QEL::MetaCore::NetworkPlayer* player, float& nearestDistance);
    engine::Vector3 VectorTo(const engine::Transform& eyes) const;
    void TurnHead(float seconds);
    void FollowTarget(float seconds);

    engine::Ref<Figure> m_figure;
    engine::Ref<engine::Transform> m_head;
    engine::Ref<engine::SkinnedMeshRenderer> m_face;
    /// `m_secondsToBlink`: seconds until the next blink; negative during a blink. `m_closedShare`: how far
    /// the lids are closed, from 0 to 1.
    float m_secondsToBlink = 0, m_closedShare = 0;

    /// `m_targetEyes`: the eyes that the figure looks at; null while it looks at no player.
    /// `m_secondsToNextTarget`: seconds until it looks somewhere else.
    engine::Ref<engine::Transform> m_targetEyes;
    float m_secondsToNextTarget = 0;
    /// `m_turnedShare`: how far the head has turned towards another player, from 0 to 1. `m_headAngles`: the
    /// rotation relative to the body with which the head faces that player, as degrees down (x) and to the
    /// right (y).
    float m_turnedShare = 0;
    engine::Vector3 m_headAngles;
};

}  // namespace Hotfix
