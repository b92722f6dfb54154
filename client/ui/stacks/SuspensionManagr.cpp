#include "client/ui/stacks/SuspensionManagr.h"

#include <ranges>

namespace Telvo::Zuzi::QEL::UI {

void SuspensionManagr::OpenSuspention(BaseUI* view) {
    if (!view) return;
    m_views.DropDeadTops();
    if (BaseUI* top = m_views.Top()) {
        if (top == view) return;
        Views::Hide(*top);
    }
    m_views.Push(*view);
    Views::Show(*view, _root);
}

void SuspensionManagr::OpenWindow(BaseUI* view, const engine::Delegate<void(BaseUI&)>& callback) {
    OpenSuspention(view);
    if (view) callback(*view);
}

void SuspensionManagr::Hide(BaseUI* view) {
    if (!view) return;
    bool next = m_views.DropDeadTops();
    if (m_views.Top() == view) {
        m_views.Pop();
        m_views.DropDeadTops();
        Views::Hide(*view);
        next = true;
    } else if (!m_views.Empty()) {
        Views::Hide(*view);
    }
    if (BaseUI* top = next ? m_views.Top() : nullptr) top->Owner().SetActive(true);
}

void SuspensionManagr::CloseAll() {
    for (const engine::Ref<BaseUI>& view : std::views::reverse(m_views.TakeAll())) {
        if (view && !m_views.Has(*view)) Views::Hide(*view);
    }
}

}  // namespace Telvo::Zuzi::QEL::UI
