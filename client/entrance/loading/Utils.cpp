#include "client/entrance/loading/Utils.h"

#include <optional>

#include "client/core/assets/AssetsCenter.h"
#include "client/entrance/windows/VaskUI.h"
#include "client/framework/App.h"
#include "client/framework/ServiceManager.h"
#include "client/player/rig/InputManager.h"
#include "client/player/rig/MotionController.h"
#include "client/ui/Templates.h"
#include "client/ui/UIManager.h"
#include "client/ui/remind/CommonRemindWindow.h"

namespace Telvo::Zuzi::QEL::Loading {

using APPFramework::InputSDK::InputManager;
using APPFramework::InputSDK::MotionController;
using APPFramework::Utility::App;
using engine::SceneObject;
using UI::CommonRemindWindow;
using UI::RemindWindowType;
using Vask::Internal::UI::VaskUI;
using GazeType = MotionController::GazeType;

std::shared_ptr<ILoadingService> Utils::Service() {
    std::shared_ptr<ILoadingService> service;
    APPFramework::ServiceManager::TryGet(service);
    return service;
}

// ---- Dialogs

namespace {
engine::Ref<SceneObject> s_notice;
/// Number of CloseNotice() calls. If this changes while a notice is loading, the notice doesn't open.
uint32_t s_closings = 0;
}  // namespace

struct Utils::Dialog {
    std::string title, message;
    /// Text of the cancel button; `std::nullopt` for a dialog with only one button.
    std::optional<std::string> cancel;
    std::string confirm;
    Action onCancel, onConfirm;
    int layer = -1;
    OnCreate onCreate;
    /// Whether the dialog opens in VaskUI, on top of the windows of the client's start.
    bool inVaskUI = false;
    /// Called when the dialog's template has loaded. If this returns false, the dialog doesn't open. If this
    /// is null, the dialog always opens.
    std::function<bool()> shouldOpen;
};

void Utils::ShowOneChooseWindow(const std::string& title, const std::string& desc,
                                const std::string& chooseDesc1, Action onChoose1, int layer,
                                OnCreate onCreate) {
    Open({title, desc, std::nullopt, chooseDesc1, nullptr, std::move(onChoose1), layer, std::move(onCreate)});
}

void Utils::ShowTwoChooseWindow(const std::string& title, const std::string& desc,
                                const std::string& chooseDesc1, Action onChoose1,
                                const std::string& chooseDesc2, Action onChoose2, int layer,
                                OnCreate onCreate) {
    Open({title, desc, chooseDesc1, chooseDesc2, std::move(onChoose1), std::move(onChoose2), layer,
          std::move(onCreate)});
}

void Utils::ShowNotice(const engine::Component& view, const std::string& title, const std::string& desc,
                       const std::string& confirm) {
    Dialog notice{title, desc, std::nullopt, confirm};
    notice.inVaskUI = bool(view.Owner().GetComponentAbove<VaskUI>());
    notice.shouldOpen = [closings = s_closings] { return !s_notice && closings == s_closings; };
    notice.onCreate = [](SceneObject& window) { s_notice = &window; };
    Open(notice);
}

void Utils::CloseNotice() {
    ++s_closings;
    DestroyUI(s_notice.Get());
}

void Utils::Open(const Dialog& dialog) {
    const auto show = [dialog](const engine::Asset<engine::Template>& source) {
        if (!source || (dialog.shouldOpen && !dialog.shouldOpen())) return;
        const bool single = !dialog.cancel;
        const engine::Ref<SceneObject> window = engine::Instantiate(source->Root());
        if (dialog.layer != -1) SetLayer(*window, dialog.layer);
        const auto remind = window->GetComponent<CommonRemindWindow>();
        remind->Init(dialog.title, dialog.message,
                     single ? RemindWindowType::OneChoosen : RemindWindowType::TwoChoosen,
                     dialog.cancel.value_or(""), dialog.confirm, UI::RemindWindowColor::bule);
        const auto answer = [window, atStart = dialog.inVaskUI](const Action& action) {
            return [=] {
                if (action) action();
                if (atStart && window) {
                    VaskUI::Instance()->HideWindowOnly(&window->Transform());
                    window->Destroy();
                } else {
                    DestroyUI(window.Get());
                }
            };
        };
        remind->onConfirmClick() += engine::Delegate<void()>(answer(dialog.onConfirm));
        if (!single) remind->onCancelClick() += engine::Delegate<void()>(answer(dialog.onCancel));
        if (dialog.inVaskUI)
            VaskUI::Instance()->Open(&window->Transform(), false);
        else
            UI::Protocol::UIManager::Open(window.Get());
        if (dialog.onCreate) dialog.onCreate(*window);
    };
    UI::LoadTemplate(MetaCore::AssetsCenter::GetAssetsPath("UI/ServiceRetaining.prefab"), show);
}

void Utils::DestroyUI(SceneObject* window) {
    if (!window) return;
    const engine::Ref<SceneObject> closed = window;
    UI::Protocol::UIManager::Close(window);
    if (closed) closed->Destroy();
}

bool Utils::CanInput() {
    using Mode = InputManager::Mode;
    const Mode mode = InputManager::Instance()->CurMode();
    return App::IsVR() ? mode == Mode::Hand || mode == Mode::ReticleCountDown : mode == Mode::Touch;
}

void Utils::Stop(engine::TaskHandle& task) {
    task.Stop();
    task = {};
}

// ---- Layers

Utils::HandLayerMgr Utils::handLayerMgr;

void Utils::SetLayer(SceneObject& object, int layer, Layers* before) {
    object.Walk(true, [&](SceneObject& each) {
        if (before) (*before)[&each] = each.Layer();
        each.SetLayer(layer);
    });
}

void Utils::RecoverLayer(SceneObject& object, const Layers& before) {
    object.Walk(true, [&](SceneObject& each) {
        if (const auto found = before.find(&each); found != before.end()) each.SetLayer(found->second);
    });
}

Utils::HandLayerMgr::Hand Utils::HandLayerMgr::VRLeftHand() {
    return MotionController::Instance()->GetHand(GazeType::LeftHand);
}

Utils::HandLayerMgr::Hand Utils::HandLayerMgr::VRRightHand() {
    return MotionController::Instance()->GetHand(GazeType::RightHand);
}

int Utils::HandLayerMgr::VRHandLayer() const {
    if (const auto left = VRLeftHand()) return left->Owner().Layer();
    if (const auto right = VRRightHand()) return right->Owner().Layer();
    return -1;
}

void Utils::HandLayerMgr::SetVRHandlayer(int layer) {
    if (layer == curHandLayer) return;
    curHandLayer = layer;
    for (const auto& [hand, before] :
         {std::pair(VRLeftHand(), &oriVRLeftHandLayers), std::pair(VRRightHand(), &oriVRRightHandLayers)}) {
        if (layer != oriHandLayer) {
            before->clear();
            if (hand) SetLayer(hand->Owner(), layer, before);
        } else {
            if (hand) RecoverLayer(hand->Owner(), *before);
            before->clear();
        }
    }
}

}  // namespace Telvo::Zuzi::QEL::Loading
