#include "client/ui/stacks/PanelManager.h"

namespace Telvo::Zuzi::QEL::UI {

void PanelManager::OpenPanel(BaseUI* view) {
    if (!view) return;
    // The list is in the order of opening, so a panel that is open already moves to the end.
    m_panels.Remove(*view);
    m_panels.Push(*view);
    m_currentPanel = view;
    ViewStack::Show(*view, _root);
}

void PanelManager::HidePanel(BaseUI* view) {
    if (view) ViewStack::Hide(*view);
}

void PanelManager::BackPanel(BaseUI* view) {
    m_panels.RemoveDestroyed();
    if (!view) return;

    const bool wasOpenedLast = m_currentPanel == view;
    m_panels.Remove(*view);
    ViewStack::Hide(*view);

    // Go back to the panel that was opened before this one.
    const bool goesBack = wasOpenedLast && !m_panels.Empty();
    if (goesBack) {
        // Hiding `view` may have destroyed that panel. Then OpenPanel() gets null and does nothing, and there
        // is no current panel.
        m_currentPanel = nullptr;
        OpenPanel(m_panels.Top());
    }
}

void PanelManager::CloseAll() {
    for (const engine::Ref<BaseUI>& view : m_panels.TakeAll()) {
        if (!view) {
            engine::LogError("PanelManager CloseAll Error, Panel is null!");
            continue;
        }
        // If the panel is in the list again, other code has opened it while this loop was hiding the others.
        // Leave it open.
        const bool isOpenAgain = m_panels.Has(*view);
        if (!isOpenAgain) ViewStack::Hide(*view);
    }
}

size_t PanelManager::PanelCount() {
    m_panels.RemoveDestroyed();
    return m_panels.Count();
}

}  // namespace Telvo::Zuzi::QEL::UI
