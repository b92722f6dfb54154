#pragma once

#include <string>

#include "engine/scene/SceneObject.h"
#include "engine/scene/Task.h"

namespace Telvo::Zuzi::QEL::Loading {
class LoadingPanel;
}

namespace Telvo::Zuzi::QEL::MetaEntrance {

/// The scene "Initialize": from the user's consent to a signed-in account and the newest content. Its end
/// finishes the host logic's step (MetaLogic::StepFinished), and the session module begins.
class MainProcess : public engine::Component {
public:
    // Posted by those who make the user's avatar.
    static constexpr const char *createAvatarBeginMsg = "CreateAvatarBegin",
                                *createAvatarEnd = "CreateAvatarEnd";

    // --- For the session module

    /// A loading panel of its own, at 0.
    static engine::Maybe<Loading::LoadingPanel> OpenSlider();
    static void CloseSlider();
    /// What a download was about: codes that the collector knows. Empty ones are left out but for the first
    /// two, or the first.
    static void ReportHotfix(const std::string& p1001, const std::string& p1002, const std::string& p1003);
    static void ReportOTA(const std::string& p1006, const std::string& p1007);

    void OnStarted() override { StartTask(StartStep()); }
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(MainProcess, (engine::Component), (), (), ())

private:
    engine::Task<> StartStep();
    // Its steps. One that fails runs again from its beginning.
    engine::Task<> LookForRoom();
    engine::Task<> Agree();
    engine::Task<> StartServices();
    engine::Task<> SignIn();
    engine::Task<> UpdateContent();

    /// The user was asked in this run.
    bool m_protocolWindow = false;
    bool m_goesOnWithoutRoom = false;

    static inline engine::Ref<engine::SceneObject> _loadingSlider;
};

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
