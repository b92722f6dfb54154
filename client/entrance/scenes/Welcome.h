#pragma once

#include "client/entrance/checks/TryAgain.h"
#include "client/framework/Singleton.h"
#include "engine/scene/Task.h"

namespace WelcomeScene {

/// The scene "Welcome", the first thing that anybody sees. Its place stays behind the windows of the start
/// until a space takes over.
class Welcome : public Telvo::VR::Singleton2<Welcome> {
public:
    engine::Ref<engine::SceneObject> LogoAnim;
    /// Turns while nothing is asked of the user.
    engine::Ref<engine::SceneObject> waiting;

    void SetLogoActive(bool isActive);

    void OnStarted() override {
        StartTask(Telvo::Zuzi::QEL::MetaEntrance::TryUntilDone(this, &Welcome::Show));
    }
    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(Welcome, (Telvo::VR::Singleton2<Welcome>), (LogoAnim, waiting), (), ())

private:
    engine::Task<> Show();

    bool m_wasShown = false;
};

}  // namespace WelcomeScene
