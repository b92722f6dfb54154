#pragma once

#include "client/ui/stacks/ViewStack.h"

namespace Telvo::Zuzi::QEL::UI {

/// The stack of floating views. Only the top view is visible.
class SuspensionManagr {
public:
    explicit SuspensionManagr(engine::Transform* root = nullptr) : _root(root) {}

    /// Opens a floating view. Hides the one that was on top before.
    void OpenSuspention(BaseUI* view);
    void OpenWindow(BaseUI* view, const engine::Delegate<void(BaseUI&)>& callback);
    /// Hides the view. If it's the top view, also removes it from the stack and shows the one below.
    /// Otherwise, it stays in the stack, and appears again once it's on top. Does nothing if the
    /// stack is empty.
    void Hide(BaseUI* view);
    void CloseAll();
    size_t Count() const { return m_views.Count(); }

private:
    engine::Ref<engine::Transform> _root;
    ViewStack m_views;
};

}  // namespace Telvo::Zuzi::QEL::UI
