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
    const auto onLoaded = [message](const engine::Asset<engine::Template>& panel) {
        if (!panel) return;
        engine::Instantiate(panel->Root())->GetComponent<MessageTipsPanel>()->ShowMsg(message);
    };
    LoadTemplate(AssetsCenter::GetAssetsPath("UI/MessageTipsPanel.prefab"), onLoaded);
}

void TipsManager::ShowVRTips(SceneObject* obj, float /*time*/) {
    if (!obj) APPFramework::Utility::LoggerUtils::LogError("@TipsManager ShowVRTips Error, obj == null!");
}

void TipsManager::ShowCustomTips(const std::string& assetsPath, bool /*isAutoDestroy*/,
                                 const engine::Delegate<void(SceneObject&)>& extraAction) {
    const auto onLoaded = [extraAction](const engine::Asset<engine::Template>& tip) {
        if (!tip) return;
        const engine::Ref<SceneObject> object = engine::Instantiate(tip->Root());
        UIManager::Instance()->Open(object.Get());
        // A handler of that call may have destroyed the object.
        if (object) extraAction(*object);
    };
    LoadTemplate(AssetsCenter::GetAssetsPath(assetsPath), onLoaded);
}

void TipsManager::DelayInvoke(float delay, std::function<void()> action) {
    const double seconds = std::trunc(delay * 1000) / 1000;  // whole milliseconds
    engine::Tweens::Get().Start(
        engine::Sequence().Append(engine::Tween::Wait(seconds)).OnComplete(std::move(action)));
}

}  // namespace Telvo::Zuzi::QEL::UI
