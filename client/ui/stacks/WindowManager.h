#pragma once

#include "client/ui/stacks/Views.h"

namespace Telvo::Zuzi::QEL::UI {

/// The windows: a stack in which a new one hides the one below when its attack is greater than that one's
/// defend. Closing the top brings the one below back.
///
/// A window that is opened again from below has two places in the stack, and comes back once after its close.
class WindowManager {
public:
    /// `root` is the layer that the windows go to. An image on it is the backdrop behind them.
    explicit WindowManager(engine::Transform* root = nullptr) : _root(root) {}

    void OpenWindow(BaseUI* view);
    void OpenWindow(BaseUI* view, const engine::Delegate<void(BaseUI&)>& callback);
    /// One that isn't on top only leaves the stack.
    void HideWindow(BaseUI* view);
    void CloseAll();

    static bool CanHideOther(const BaseUI* opened, const BaseUI* old);
    bool InStack(const BaseUI& view) const;
    template <typename T>
    bool HasShowing() const {
        for (const engine::Ref<BaseUI>& view : m_windows.All()) {
            if (view && view->Owner().Active() && view->template GetComponent<T>()) return true;
        }
        return false;
    }
    /// Counts those that others destroyed, until they come to the top.
    size_t WindowCount() const { return m_windows.Count(); }

private:
    static void Hide(BaseUI& view);
    void OnWindowCountUpdate();
    void SortRenderLayer();

    engine::Ref<engine::Transform> _root;
    Views m_windows;
    /// Kept, so that sorting asks for no memory.
    std::vector<BaseUI*> m_sorted;
};

}  // namespace Telvo::Zuzi::QEL::UI
