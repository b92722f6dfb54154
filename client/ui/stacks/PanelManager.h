#pragma once

#include "client/ui/stacks/Views.h"

namespace Telvo::Zuzi::QEL::UI {

/// The panels: several may be seen at once. Going back from the one opened last opens the one before it
/// again.
class PanelManager {
public:
    explicit PanelManager(engine::Transform* root = nullptr) : _root(root) {}

    void OpenPanel(BaseUI* view);
    /// Leaves it in the list.
    void HidePanel(BaseUI* view);
    void BackPanel(BaseUI* view);
    void CloseAll();
    size_t PanelCount();

private:
    engine::Ref<engine::Transform> _root;
    Views m_panels;
    engine::Ref<BaseUI> m_currentPanel;
};

}  // namespace Telvo::Zuzi::QEL::UI
