#pragma once

#include "client/facade/NetworkObject.h"
#include "client/facade/scripts/XRBehaviour.h"
#include "engine/base/JsonData.h"
#include "engine/render/animation/Animator.h"

namespace Square {

/// Shows visitors around: goes from place to place and rests there, and tells whoever taps him something
/// about the town. Where he goes and what he says are his variables in the world.
///
/// One visitor's client leads him, and all others see him walk. Whoever taps him takes him over, so that he
/// stops and turns to them.
class TownGuide final : public Telvo::VR::Vask::XRBehaviour {
public:
    void OnCreated() override;
    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(TownGuide, (Telvo::VR::Vask::XRBehaviour), (), (), ())

private:
    using NetworkObject = Telvo::VR::Vask::NetworkObject;

    struct Place {
        engine::Vector3 position;
        /// Where he looks there, in degrees.
        float turn;
    };

    static Place ReadPlace(const engine::JsonData& json);
    void GoOn();
    void Walk();

    void Answer();
    /// Stops, and looks at the user.
    void Attend();
    void PlaceWords();

    engine::Ref<NetworkObject> m_self;
    engine::Ref<engine::Animator> m_body;
    engine::Ref<engine::SceneObject> m_words;
    std::vector<Place> m_places;
    std::vector<std::string> m_tips;
    size_t m_nextTip = 0;
    /// Where the world says that he stands; he may still be on his way there.
    Place m_goal{};
    /// He is under way, and his body shows it.
    bool m_walks = false, m_steps = false;
    /// Until then he stays where he is, and his words can be read.
    double m_restsUntil = 0, m_speaksUntil = 0;
};

}  // namespace Square
