#pragma once

#include "client/facade/NetworkObject.h"
#include "outside/logic/hotfix/theatre/Show.h"

namespace Hotfix {

/// A theatre while the user is in it, beside the seats: has stage and screen follow what the world says of
/// them, and the audience clap. Goes with its scene.
class House : public engine::Component {
public:
    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(House, (engine::Component), (), (), ())

private:
    using Variables = Telvo::VR::Vask::NetworkObject::CoreObject::VarPoolRecord;

    void Hear(const Variables& variables, uint64_t time);
    void BeginShow(uint64_t began, uint64_t now);
    void StrikeGong();

    /// What the world knows of the theatre.
    engine::Ref<Telvo::VR::Vask::NetworkObject> m_venue;
    engine::Ref<Show> m_show;
    engine::Ref<engine::SceneObject> m_gong;
    /// When the last show began, by the world's clock, in milliseconds.
    uint64_t m_began = 0;
    /// Game time.
    double m_struck = -1;
};

}  // namespace Hotfix
