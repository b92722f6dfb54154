#include "client/ui/stacks/PanelManager.h"

namespace Telvo::Zuzi::QEL::UI {

void PanelManager::OpenPanel(BaseUI* view) {
    if (!view) return;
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
    const bool current = m_currentPanel == view;
    m_panels.Remove(*view);
    ViewStack::Hide(*view);
    if (!current || m_panels.Empty()) return;
    m_currentPanel = nullptr;
    OpenPanel(m_panels.Top());
}

void PanelManager::CloseAll() {
    for (const engine::Ref<BaseUI>& view : m_panels.TakeAll()) {
        if (!view)
            engine::LogError("PanelManager CloseAll Error, Panel is null!");
        else if (!m_panels.Has(*view))
            ViewStack::Hide(*view);
    }
}

size_t PanelManager::PanelCount() {
    m_panels.RemoveDestroyed();
    return m_panels.Count();
}

}  // namespace Telvo::Zuzi::QEL::UI
