#include "client/entrance/KeyCodeManager.h"

#include "client/framework/device/DeviceInterface.h"
#include "engine/input/Input.h"
#include "engine/scene/Application.h"

namespace Telvo::VR::Vask {

using APPFramework::Native::DeviceInterface;

/// Quits the application when the user presses the back key twice. On a keyboard, that is Escape.
void KeyCodeManager::OnFrame() {
    const double now = engine::Application::Get().clock.RealTime();
    if (engine::Input::Get().KeyWentDown(engine::ui::KeyCode::Escape)) {
        const bool isSecondPress = m_firstPress > 0;
        if (isSecondPress) {
            DeviceInterface::Instance()->ExitApp();
            return;
        }
        m_firstPress = now;
        DeviceInterface::Instance()->ShowTosat("再按一次退出应用");
    }

    // Forget the first press if the second one doesn't follow in time.
    const bool isOver = m_firstPress > 0 && now - m_firstPress >= ANDROID_QUIT_TIME;
    if (isOver) m_firstPress = 0;
}

}  // namespace Telvo::VR::Vask
