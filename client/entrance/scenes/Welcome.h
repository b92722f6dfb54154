#pragma once

#include "client/entrance/checks/TryAgain.h"
#include "client/framework/Singleton.h"
#include "engine/scene/Task.h"

namespace WelcomeScene {

/// The scene "Welcome", the first thing that anybody sees. Its picture stays behind the windows of the start
/// until a space takes its place.
class Welcome : public Telvo::VR::Singleton2<Welcome> {
public:
    engine::Ref<engine::SceneObject> LogoAnim;

    void SetLogoActive(bool isActive);

    void OnStarted() override {
        StartTask(Telvo::Zuzi::QEL::MetaEntrance::TryUntilDone(this, &Welcome::Show));
    }

    BOOST_DESCRIBE_CLASS(Welcome, (Telvo::VR::Singleton2<Welcome>), (LogoAnim), (), ())

private:
    engine::Task<> Show();
};

}  // namespace WelcomeScene
