#include "client/ui/stacks/SuspensionManagr.h"

#include <ranges>

namespace Telvo::Zuzi::QEL::UI {

void SuspensionManagr::OpenSuspention(BaseUI* view) {
    if (!view) return;
    m_views.RemoveDestroyedTops();
    if (BaseUI* top = m_views.Top()) {
        if (top == view) return;
        ViewStack::Hide(*top);
    }
    m_views.Push(*view);
    ViewStack::Show(*view, _root);
}

void SuspensionManagr::OpenWindow(BaseUI* view, const engine::Delegate<void(BaseUI&)>& callback) {
    OpenSuspention(view);
    if (view) callback(*view);
}

void SuspensionManagr::Hide(BaseUI* view) {
    if (!view) return;
    bool next = m_views.RemoveDestroyedTops();
    if (m_views.Top() == view) {
        m_views.Pop();
        m_views.RemoveDestroyedTops();
        ViewStack::Hide(*view);
        next = true;
    } else if (!m_views.Empty()) {
        ViewStack::Hide(*view);
    }
    if (BaseUI* top = next ? m_views.Top() : nullptr) top->Owner().SetActive(true);
}

void SuspensionManagr::CloseAll() {
    for (const engine::Ref<BaseUI>& view : std::views::reverse(m_views.TakeAll())) {
        if (view && !m_views.Has(*view)) ViewStack::Hide(*view);
    }
}

}  // namespace Telvo::Zuzi::QEL::UI
