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

    // Views may have been destroyed without being closed. Remove their entries, so that Top() returns a view
    // that still exists.
    const bool hadDestroyedTops = m_views.RemoveDestroyedTops();
    const bool wasTop = m_views.Top() == view;
    if (wasTop) {
        m_views.Pop();
        m_views.RemoveDestroyedTops();
        ViewStack::Hide(*view);
    } else if (!m_views.Empty()) {
        // The view stays in the stack, and appears again once it's on top.
        ViewStack::Hide(*view);
    }

    // Only the top view is visible, so show the new one.
    const bool hasNewTop = hadDestroyedTops || wasTop;
    if (!hasNewTop) return;
    if (BaseUI* top = m_views.Top()) top->Owner().SetActive(true);
}

void SuspensionManagr::CloseAll() {
    for (const engine::Ref<BaseUI>& view : std::views::reverse(m_views.TakeAll())) {
        if (!view) continue;
        // If the view is in the stack again, other code has opened it while this loop was hiding the others.
        // Leave it open.
        const bool isOpenAgain = m_views.Has(*view);
        if (!isOpenAgain) ViewStack::Hide(*view);
    }
}

}  // namespace Telvo::Zuzi::QEL::UI
