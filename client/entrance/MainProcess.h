#pragma once

#include <string>

#include "engine/scene/SceneObject.h"
#include "engine/scene/Task.h"

namespace Telvo::Zuzi::QEL::Loading {
class LoadingPanel;
}

namespace Telvo::Zuzi::QEL::MetaEntrance {

/// Runs the scene "Initialize": asks the user to accept the terms, starts the services, signs the user in and
/// updates the content. Then sets MetaLogic::StepFinished, and the start continues with the session module,
/// which is downloaded code.
class MainProcess : public engine::Component {
public:
    // Topics of the message bus. An avatar editor posts them when the user begins to create an avatar, and
    // when the avatar is finished.
    static constexpr const char *createAvatarBeginMsg = "CreateAvatarBegin",
                                *createAvatarEnd = "CreateAvatarEnd";

    // --- For the session module

    /// Opens a new loading panel with its progress at 0. Closes the one from the last call, if it's still
    /// open.
    static engine::Maybe<Loading::LoadingPanel> OpenSlider();
    /// Closes the panel from OpenSlider(), if it's still open.
    static void CloseSlider();
    /// The next two functions report the result of a download to the analytics server, which defines the
    /// codes for the arguments. `value1003` and `value1007` aren't sent if they are empty.
    static void ReportHotfix(const std::string& value1001, const std::string& value1002,
                             const std::string& value1003);
    static void ReportOTA(const std::string& value1006, const std::string& value1007);

    void OnStarted() override { StartTask(StartStep()); }
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(MainProcess, (engine::Component), (), (), ())

private:
    engine::Task<> StartStep();
    // The steps of StartStep(). If a step fails, the user is asked whether to run it again from its
    // beginning.
    engine::Task<> CheckDiskSpace();
    engine::Task<> AskForConsent();
    engine::Task<> StartServices();
    engine::Task<> SignIn();
    engine::Task<> UpdateContent();

    /// Whether the user has accepted the terms during this start, not an earlier one.
    bool m_hasJustConsented = false;
    /// Whether the user has chosen to continue although the disk is full.
    bool m_ignoresFullDisk = false;

    /// The loading panel from OpenSlider(); null if it's closed.
    static inline engine::Ref<engine::SceneObject> s_panelObject;
};

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
