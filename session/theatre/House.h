#pragma once

#include "client/facade/NetworkObject.h"
#include "client/facade/scripts/XRBehaviour.h"
#include "session/theatre/Show.h"

namespace Hotfix::Custom {

/// Controls the theatre while the user is there: starts the show when the server says so, and makes the
/// audience clap after it.
class House : public Telvo::VR::Vask::DeveloperTool::XRBehaviour {
public:
    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(House, (Telvo::VR::Vask::DeveloperTool::XRBehaviour), (), (), ())

private:
    using Variables = Telvo::VR::Vask::NetworkObject::CoreObject::VarPoolRecord;

    void CreateShow();
    void ListenToGong();
    void ListenToServer();
    void OnVariables(const Variables& variables, uint64_t serverTime);
    void BeginShow(uint64_t began, uint64_t now);
    engine::Task<> AwaitGongTap();
    void StrikeGong();

    /// The networked object with the theatre's variables, which the server sets.
    engine::Ref<Telvo::VR::Vask::NetworkObject> m_venue;
    engine::Ref<Show> m_show;
    engine::Ref<engine::SceneObject> m_gong;
    /// Start of the last show, in milliseconds of server time.
    uint64_t m_showBegan = 0;
    /// When the user struck the gong last, in seconds of game time; negative if they haven't yet.
    double m_struckAt = -1;
};

}  // namespace Hotfix::Custom
