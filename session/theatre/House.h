#pragma once

#include "client/facade/NetworkObject.h"
#include "client/facade/scripts/XRBehaviour.h"
#include "session/theatre/Show.h"

namespace Hotfix::Custom {

/// A theatre while the user is in it: has stage and screen follow what the world says of them, and the
/// audience clap.
class House : public Telvo::VR::Vask::DeveloperTool::XRBehaviour {
public:
    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(House, (Telvo::VR::Vask::DeveloperTool::XRBehaviour), (), (), ())

private:
    using Variables = Telvo::VR::Vask::NetworkObject::CoreObject::VarPoolRecord;

    void Hear(const Variables& variables, uint64_t time);
    void BeginShow(uint64_t began, uint64_t now);
    engine::Task<> AwaitStroke();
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

}  // namespace Hotfix::Custom
