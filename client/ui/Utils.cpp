#include "client/ui/Utils.h"

#include "client/ui/tips/Tips.h"
#include "client/ui/tips/TipsQueManager.h"

namespace Telvo::Zuzi::QEL::UI {

void Utils::OpenWindow(const std::string& path, const UIManager::ViewCallback& callback, bool absolutePath) {
    UIManager::Instance()->OpenWindow(path, callback, absolutePath);
}

void Utils::Close(BaseUI& ui) { UIManager::Instance()->Close(ui); }

void Utils::Enqueue(std::function<std::string()> text) {
    TipsQueManager::Instance().Enqueue([text = std::move(text)] { Tips::ShowTips(text()); });
}

engine::TweenHandle Utils::InvokeRepeat(float delayedTimer, std::function<void()> callback,
                                        int32_t loopTimes) {
    return engine::Tweens::Get().Repeat(/*owner=*/nullptr, /*delay=*/delayedTimer, /*period=*/delayedTimer,
                                        loopTimes, std::move(callback));
}

}  // namespace Telvo::Zuzi::QEL::UI
