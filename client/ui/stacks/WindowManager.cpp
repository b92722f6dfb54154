#include "client/ui/stacks/WindowManager.h"

#include <algorithm>
#include <ranges>

#include "client/framework/App.h"
#include "engine/ui/widgets/Image.h"

namespace Telvo::Zuzi::QEL::UI {

using APPFramework::Utility::App;

void WindowManager::OpenWindow(BaseUI* view) {
    if (!view) return;
    m_windows.RemoveDestroyedTops();
    if (BaseUI* top = m_windows.Top()) {
        if (top == view) return;
        if (CanHideOther(view, top)) Hide(*top);
    }
    view->windowConf.SetShow(true);
    m_windows.Push(*view);
    ViewStack::Show(*view, _root);
    OnWindowCountUpdate();
}

void WindowManager::OpenWindow(BaseUI* view, const engine::Delegate<void(BaseUI&)>& callback) {
    OpenWindow(view);
    if (view) callback(*view);
}

void WindowManager::HideWindow(BaseUI* view) {
    if (!view) return;

    // Windows may have been destroyed without being closed. Remove their entries, so that Top() returns a
    // window that still exists.
    const bool hadDestroyedTops = m_windows.RemoveDestroyedTops();
    const bool wasTop = m_windows.Top() == view;
    bool wasBelowTop = false;
    if (wasTop) {
        m_windows.Pop();
        m_windows.RemoveDestroyedTops();
        Hide(*view);
    } else if (!m_windows.Empty()) {
        // A window that isn't in the stack is hidden, too.
        Hide(*view);
        wasBelowTop = InStack(*view);
        if (wasBelowTop) m_windows.Remove(*view);
    }

    // Show the window that is on top now, because the one above may have hidden it.
    const bool hasNewTop = hadDestroyedTops || wasTop;
    if (hasNewTop) {
        if (BaseUI* newTop = m_windows.Top()) newTop->Owner().SetActive(true);
    }
    if (hasNewTop || wasBelowTop) OnWindowCountUpdate();
}

void WindowManager::CloseAll() {
    for (const engine::Ref<BaseUI>& view : std::views::reverse(m_windows.TakeAll())) {
        if (!view) {
            engine::LogError("@WindowManager CloseAll Error, window is null!");
            continue;
        }
        // If the window is in the stack again, other code has opened it while this loop was hiding the
        // others. Leave it open.
        const bool isOpenAgain = m_windows.Has(*view);
        // Unlike Hide(), this leaves `windowConf.show` as it is.
        if (!isOpenAgain) ViewStack::Hide(*view);
    }
    OnWindowCountUpdate();
}

bool WindowManager::CanHideOther(const BaseUI* opened, const BaseUI* old) {
    return opened && old && opened->windowConf.attack - old->windowConf.defend > 0;
}

bool WindowManager::InStack(const BaseUI& view) const {
    return view.uiMode == Protocol::UIMode::Window && m_windows.Has(view);
}

void WindowManager::Hide(BaseUI& view) {
    view.windowConf.SetShow(false);
    ViewStack::Hide(view);
}

// --- Updates after a change of the stack

/// Updates the backdrop and the drawing order.
void WindowManager::OnWindowCountUpdate() {
    // In a headset, the backdrop stays as the template sets it.
    const auto backdrop = _root ? _root->GetComponent<engine::ui::Image>() : nullptr;
    if (backdrop && App::Platform() != App::VR) {
        // `hasModel` tells whether the window wants a backdrop.
        const BaseUI* top = m_windows.Top();
        backdrop->SetEnabled(top && top->hasModel);
    }
    SortRenderLayer();
}

void WindowManager::SortRenderLayer() {
    std::vector<const BaseUI*> windows;
    for (const engine::Ref<BaseUI>& view : m_windows.All()) {
        if (view) windows.push_back(view.Get());
    }
    // If several windows have the same layer, the one that was opened last stays on top.
    const auto layerOf = [](const BaseUI* window) { return window->windowConf.layer; };
    std::ranges::stable_sort(windows, {}, layerOf);

    // Each window becomes the last child in turn. Later children are drawn over earlier ones.
    constexpr size_t Last = SIZE_MAX;
    for (const BaseUI* window : windows) window->Owner().SetSiblingIndex(Last);
}

}  // namespace Telvo::Zuzi::QEL::UI
