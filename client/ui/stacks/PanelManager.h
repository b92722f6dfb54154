#pragma once

#include "client/ui/stacks/ViewStack.h"

namespace Telvo::Zuzi::QEL::UI {

/// The list of open panels. Several panels can be visible at once. Closing the panel that was opened last
/// opens the previous one again.
class PanelManager {
public:
    explicit PanelManager(engine::Transform* root = nullptr) : _root(root) {}

    /// Opens the panel in front of the others, which stay visible.
    void OpenPanel(BaseUI* view);
    /// Hides the panel, but keeps it in the list.
    void HidePanel(BaseUI* view);
    /// Closes the panel. If it was opened last, opens the previous one again.
    void BackPanel(BaseUI* view);
    void CloseAll();
    size_t PanelCount();

private:
    engine::Ref<engine::Transform> _root;
    ViewStack m_panels;
    /// The panel that was opened last. Null once that panel has been destroyed, even if others are still
    /// open.
    engine::Ref<BaseUI> m_currentPanel;
};

}  // namespace Telvo::Zuzi::QEL::UI
