#include "client/entrance/KeyCodeManager.h"

#include "client/framework/device/DeviceInterface.h"
#include "engine/input/Input.h"
#include "engine/scene/Application.h"

namespace Telvo::VR::Vask {

using APPFramework::Native::DeviceInterface;

void KeyCodeManager::OnFrame() {
    const double now = engine::Application::Get().clock.RealTime();
    if (engine::Input::Get().KeyWentDown(engine::ui::KeyCode::Escape)) {
        if (quitTime > 0) return DeviceInterface::Instance()->ExitApp();
        quitTime = now;
        DeviceInterface::Instance()->ShowTosat("再按一次退出应用");
    }
    if (quitTime > 0 && now - quitTime >= ANDROID_QUIT_TIME) quitTime = 0;
}

}  // namespace Telvo::VR::Vask
