#pragma once

#include "client/ui/stacks/Views.h"

namespace Telvo::Zuzi::QEL::UI {

/// The floating views: a stack of which only the top is seen.
class SuspensionManagr {
public:
    explicit SuspensionManagr(engine::Transform* root = nullptr) : _root(root) {}

    void OpenSuspention(BaseUI* view);
    void OpenWindow(BaseUI* view, const engine::Delegate<void(BaseUI&)>& callback);
    /// One that isn't on top keeps its place, and is seen again when it gets there.
    void Hide(BaseUI* view);
    void CloseAll();
    size_t Count() const { return m_views.Count(); }

private:
    engine::Ref<engine::Transform> _root;
    Views m_views;
};

}  // namespace Telvo::Zuzi::QEL::UI
