#pragma once

#include "client/entrance/checks/TryAgain.h"
#include "client/framework/Singleton.h"
#include "engine/scene/Task.h"

namespace WelcomeScene {

/// Runs the scene "Welcome", the first one that users see. It stays open until the first space opens, as a
/// background for the windows that appear during the start.
class Welcome : public Telvo::VR::Singleton2<Welcome> {
public:
    engine::Ref<engine::SceneObject> LogoAnim;
    /// The turning symbol that shows that the client is loading. Hidden while a window asks the user
    /// something.
    engine::Ref<engine::SceneObject> waiting;

    void SetLogoActive(bool isActive);

    void OnStarted() override {
        StartTask(Telvo::Zuzi::QEL::MetaEntrance::TryUntilDone(this, &Welcome::Show));
    }
    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(Welcome, (Telvo::VR::Singleton2<Welcome>), (LogoAnim, waiting), (), ())

private:
    engine::Task<> Show();

    /// Whether the picture has been visible for long enough, so that the client's start may continue.
    bool m_canStartContinue = false;
};

}  // namespace WelcomeScene
