#include "client/ui/tips/TipsManager.h"

#include <cmath>

#include "client/core/assets/AssetsCenter.h"
#include "client/framework/LoggerUtils.h"
#include "client/ui/Templates.h"
#include "client/ui/UIManager.h"
#include "client/ui/tips/MessageTipsPanel.h"
#include "engine/scene/Tween.h"

namespace Telvo::Zuzi::QEL::UI {

using engine::SceneObject;
using MetaCore::AssetsCenter;

TipsManager& TipsManager::Instance() {
    static TipsManager instance;
    return instance;
}

void TipsManager::ShowVRTips(const std::string& message) {
    LoadTemplate(AssetsCenter::GetAssetsPath("UI/MessageTipsPanel.prefab"),
                 [message](const engine::Asset<engine::Template>& panel) {
                     if (!panel) return;
                     engine::Instantiate(panel->Root())->GetComponent<MessageTipsPanel>()->ShowMsg(message);
                 });
}

void TipsManager::ShowVRTips(SceneObject* obj, float) {
    if (!obj) APPFramework::Utility::LoggerUtils::LogError("@TipsManager ShowVRTips Error, obj == null!");
}

void TipsManager::ShowCustomTips(const std::string& assetsPath, bool,
                                 const engine::Delegate<void(SceneObject&)>& extraAction) {
    LoadTemplate(AssetsCenter::GetAssetsPath(assetsPath),
                 [extraAction](const engine::Asset<engine::Template>& tip) {
                     if (!tip) return;
                     const engine::Ref<SceneObject> object = engine::Instantiate(tip->Root());
                     UIManager::Instance()->Open(object.Get());
                     if (object) extraAction(*object);
                 });
}

void TipsManager::DelayInvoke(float delay, std::function<void()> action) {
    const double seconds = std::trunc(delay * 1000) / 1000;
    engine::Tweens::Get().Start(
        engine::Sequence().Append(engine::Tween::Wait(seconds)).OnComplete(std::move(action)));
}

}  // namespace Telvo::Zuzi::QEL::UI
