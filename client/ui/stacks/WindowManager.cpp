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
    bool next = m_windows.RemoveDestroyedTops();
    bool changed = next;
    if (m_windows.Top() == view) {
        m_windows.Pop();
        m_windows.RemoveDestroyedTops();
        Hide(*view);
        next = changed = true;
    } else if (!m_windows.Empty()) {
        Hide(*view);
        changed |= InStack(*view) && m_windows.Remove(*view);
    }
    if (BaseUI* top = next ? m_windows.Top() : nullptr) top->Owner().SetActive(true);
    if (changed) OnWindowCountUpdate();
}

void WindowManager::CloseAll() {
    for (const engine::Ref<BaseUI>& view : std::views::reverse(m_windows.TakeAll())) {
        if (!view)
            engine::LogError("@WindowManager CloseAll Error, window is null!");
        else if (!m_windows.Has(*view))
            ViewStack::Hide(*view);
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

void WindowManager::OnWindowCountUpdate() {
    const auto backdrop = _root ? _root->GetComponent<engine::ui::Image>() : nullptr;
    if (backdrop && App::Platform() != App::VR) {
        const BaseUI* top = m_windows.Top();
        backdrop->SetEnabled(top && top->hasModel);
    }
    SortRenderLayer();
}

void WindowManager::SortRenderLayer() {
    // If several windows have the same layer, the one that was opened last goes on top.
    for (const engine::Ref<BaseUI>& view : m_windows.All()) {
        if (!view) continue;
        const auto place = std::upper_bound(
            m_sorted.begin(), m_sorted.end(), view->windowConf.layer,
            [](int32_t layer, const BaseUI* other) { return layer < other->windowConf.layer; });
        m_sorted.insert(place, view.Get());
    }
    for (const BaseUI* view : m_sorted) view->Owner().SetSiblingIndex(SIZE_MAX);
    m_sorted.clear();
}

}  // namespace Telvo::Zuzi::QEL::UI
