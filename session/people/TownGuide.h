#pragma once

#include "client/facade/NetworkObject.h"
#include "client/facade/scripts/XRBehaviour.h"
#include "engine/base/JsonData.h"
#include "engine/render/animation/Animator.h"

namespace Square {

/// An NPC who shows visitors around the town. He walks from place to place and rests there. If a user taps
/// him, he tells them something about the town. The places and his sentences come from the server, as
/// variables of his object.
///
/// The client of one visitor moves him, and all others see him walk. When a user taps him, their client takes
/// over, so that he can stop and turn to them.
class TownGuide final : public Telvo::VR::Vask::XRBehaviour {
public:
    void OnCreated() override;
    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(TownGuide, (Telvo::VR::Vask::XRBehaviour), (), (), ())

private:
    using NetworkObject = Telvo::VR::Vask::NetworkObject;

    struct Place {
        engine::Vector3 position;
        /// The direction in which the guide looks while he stands at this place, in degrees.
        float heading;
    };

    static Place ReadPlace(const engine::JsonData& json);
    void GoToNextPlace();
    void Walk();
    void ShowWalkingAnimation();

    void ShowNextTip();
    void FaceUser();
    void PlaceSpeechText();

    engine::Ref<NetworkObject> m_self;
    engine::Ref<engine::Animator> m_body;
    /// The object with the text above his head; inactive while he doesn't speak.
    engine::Ref<engine::SceneObject> m_speechText;
    std::vector<Place> m_places;
    std::vector<std::string> m_tips;
    size_t m_nextTip = 0;
    /// Where the guide stands according to the server. On the screen, he may still be on his way there.
    Place m_goal{};
    /// `m_isWalking`: whether the guide is walking. `m_showsWalkAnimation`: whether his body shows the
    /// walking animation.
    bool m_isWalking = false, m_showsWalkAnimation = false;
    /// `m_restsUntil`: when the guide may walk on. `m_speaksUntil`: when his words disappear. Both in seconds
    /// of game time.
    double m_restsUntil = 0, m_speaksUntil = 0;
};

}  // namespace Square
