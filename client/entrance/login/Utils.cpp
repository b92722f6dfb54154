#include "client/entrance/login/Utils.h"

#include "client/core/assets/AssetsCenter.h"
#include "client/entrance/windows/VaskUI.h"
#include "client/framework/ServiceManager.h"
#include "client/ui/UIManager.h"
#include "engine/assets/Resources.h"
#include "engine/base/Log.h"
#include "engine/scene/SceneTree.h"

namespace Telvo::Zuzi::QEL::Login {

std::shared_ptr<ILoginService> Utils::Service() {
    // Keep the service, so that the ServiceManager needn't search for it at each call. Use a weak pointer, to
    // leave the service's lifetime to the ServiceManager.
    static std::weak_ptr<ILoginService> cached;
    std::shared_ptr<ILoginService> service = cached.lock();
    if (!service && APPFramework::ServiceManager::TryGet(service)) cached = service;
    return service;
}

engine::TweenHandle Utils::Fade(engine::ui::CanvasGroup& group, float alpha, double seconds,
                                std::function<void()> onComplete) {
    const auto step = [&group, from = group.Alpha(), alpha](float done) {
        group.SetAlpha(from + (alpha - from) * done);
    };
    engine::Sequence fade(&group);
    fade.Append(engine::Tween::Animate(seconds, step));
    if (onComplete) fade.OnComplete(std::move(onComplete));
    return engine::Tweens::Get().Start(std::move(fade));
}

engine::SceneObject* Utils::MakeWindow(const std::string& name) {
    const auto source =
        engine::Resources::Load<engine::Template>(MetaCore::AssetsCenter::GetAssetsPath(name));
    if (source) return engine::Instantiate(source->Root());
    engine::LogError("There is no login window {0}", name);
    return nullptr;
}

void Utils::CloseWindow(engine::SceneObject* window) {
    if (!window) return;
    const engine::Ref<engine::SceneObject> object = window;
    using Vask::Internal::UI::VaskUI;
    const auto vaskUI = VaskUI::IsInstanceValid() ? VaskUI::Instance() : nullptr;
    const bool isInVaskUI = vaskUI && vaskUI->MobileTrans && window->IsWithin(vaskUI->MobileTrans->Owner());
    if (isInVaskUI)
        vaskUI->Close(window);
    else
        UI::Protocol::UIManager::Close(window);
    // A callback of Close() may have destroyed the window already.
    if (object) object->Destroy();
}

}  // namespace Telvo::Zuzi::QEL::Login
