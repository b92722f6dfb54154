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
uint32_t s_closeCalls = 0;
}  // namespace

struct Utils::Dialog {
    std::string title, message;
    /// Text of the cancel button; `std::nullopt` for a dialog with only one button.
    std::optional<std::string> cancel;
    std::string confirm;
    Action onCancel, onConfirm;
    int layer = -1;
    OnCreate onCreate;
    /// Whether the dialog opens in VaskUI, on top of the entry windows, and not in UIManager.
    bool isEntryWindow = false;
    /// Called when the dialog's template has loaded. If this returns false, the dialog doesn't open. If this
    /// is null, the dialog always opens.
    std::function<bool()> shouldOpen;
};

void Utils::ShowOneChooseWindow(const std::string& title, const std::string& text, const std::string& button,
                                Action onPress, int layer, OnCreate onCreate) {
    Open({.title = title,
          .message = text,
          .confirm = button,
          .onConfirm = std::move(onPress),
          .layer = layer,
          .onCreate = std::move(onCreate)});
}

void Utils::ShowTwoChooseWindow(const std::string& title, const std::string& text, const std::string& cancel,
                                Action onCancel, const std::string& confirm, Action onConfirm, int layer,
                                OnCreate onCreate) {
    Open({.title = title,
          .message = text,
          .cancel = cancel,
          .confirm = confirm,
          .onCancel = std::move(onCancel),
          .onConfirm = std::move(onConfirm),
          .layer = layer,
          .onCreate = std::move(onCreate)});
}

void Utils::ShowNotice(const engine::Component& view, const std::string& title, const std::string& text,
                       const std::string& confirm) {
    Dialog notice{.title = title, .message = text, .confirm = confirm};
    notice.isEntryWindow = static_cast<bool>(view.Owner().GetComponentAbove<VaskUI>());
    // While the template loads, CloseNotice() may be called or another notice may open. In both cases, this
    // notice must not open.
    notice.shouldOpen = [closeCallsBefore = s_closeCalls] {
        const bool wasClosed = s_closeCalls != closeCallsBefore;
        return !s_notice && !wasClosed;
    };
    notice.onCreate = [](SceneObject& window) { s_notice = &window; };
    Open(notice);
}

void Utils::CloseNotice() {
    ++s_closeCalls;
    DestroyUI(s_notice.Get());
}

/// Opens the dialog as soon as its template has loaded.
void Utils::Open(const Dialog& dialog) {
    const auto onLoaded = [dialog](const engine::Asset<engine::Template>& source) {
        if (!source) return;
        // The dialog may have become unnecessary while the template was loading.
        if (dialog.shouldOpen && !dialog.shouldOpen()) return;
        Create(dialog, *source);
    };
    // Despite its name, this is a template for any dialog with one or two buttons.
    UI::LoadTemplate(MetaCore::AssetsCenter::GetAssetsPath("UI/ServiceRetaining.prefab"), onLoaded);
}

/// Creates the dialog from its template, and shows it.
void Utils::Create(const Dialog& dialog, const engine::Template& source) {
    const engine::Ref<SceneObject> window = engine::Instantiate(source.Root());
    constexpr int KeepTemplateLayers = -1;
    if (dialog.layer != KeepTemplateLayers) SetLayer(*window, dialog.layer);

    const bool hasCancelButton = dialog.cancel.has_value();
    const auto remind = window->GetComponent<CommonRemindWindow>();
    remind->Init(dialog.title, dialog.message,
                 hasCancelButton ? RemindWindowType::TwoChoosen : RemindWindowType::OneChoosen,
                 dialog.cancel.value_or(""), dialog.confirm, UI::RemindWindowColor::bule);

    const auto onConfirm = [window, isEntryWindow = dialog.isEntryWindow, action = dialog.onConfirm] {
        ActAndClose(window, isEntryWindow, action);
    };
    const auto onCancel = [window, isEntryWindow = dialog.isEntryWindow, action = dialog.onCancel] {
        ActAndClose(window, isEntryWindow, action);
    };
    remind->onConfirmClick() += engine::Delegate<void()>(onConfirm);
    if (hasCancelButton) remind->onCancelClick() += engine::Delegate<void()>(onCancel);

    // VaskUI manages the entry windows, UIManager all others.
    if (dialog.isEntryWindow)
        VaskUI::Instance()->Open(&window->Transform(), /*isHideShowingUI=*/false);
    else
        UI::Protocol::UIManager::Open(window.Get());
    if (dialog.onCreate) dialog.onCreate(*window);
}

/// Called when the user presses a button of a dialog: calls `action`, then closes the dialog, unless `action`
/// has destroyed it already.
void Utils::ActAndClose(const engine::Ref<SceneObject>& window, bool isEntryWindow, const Action& action) {
    if (action) action();
    if (isEntryWindow && window) {
        // Create() hasn't added the dialog to VaskUI's stack of windows, so hiding it is enough.
        VaskUI::Instance()->HideWindowOnly(&window->Transform());
        window->Destroy();
    } else {
        DestroyUI(window.Get());
    }
}

void Utils::DestroyUI(SceneObject* window) {
    if (!window) return;
    // Closing the window may destroy it already.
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
    object.Walk(/*withInactive=*/true, [&](SceneObject& each) {
        if (before) (*before)[&each] = each.Layer();
        each.SetLayer(layer);
    });
}

void Utils::RecoverLayer(SceneObject& object, const Layers& before) {
    object.Walk(/*withInactive=*/true, [&](SceneObject& each) {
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
    if (layer == m_layer) return;
    m_layer = layer;
    MoveHand(VRLeftHand(), layer, m_formerLeftLayers);
    MoveHand(VRRightHand(), layer, m_formerRightLayers);
}

/// Moves a hand to `layer`, and stores its previous layers in `before`. If `layer` is `FormerLayers`,
/// restores the layers in `before` instead.
void Utils::HandLayerMgr::MoveHand(Hand hand, int layer, Layers& before) {
    const bool movesBack = layer == FormerLayers;
    if (movesBack) {
        if (hand) RecoverLayer(hand->Owner(), before);
        before.clear();
    } else {
        before.clear();
        if (hand) SetLayer(hand->Owner(), layer, &before);
    }
}

}  // namespace Telvo::Zuzi::QEL::Loading
