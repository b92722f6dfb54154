#pragma once

#include "client/ui/stacks/ViewStack.h"

namespace Telvo::Zuzi::QEL::UI {

/// The stack of open windows. When a window opens, it hides the window below it if its own
/// WindowConf::attack is greater than the WindowConf::defend of that window. Closing the top window shows the
/// one below again.
///
/// A window that is opened again while others cover it is in the stack twice. When it's closed on top of the
/// stack, only the upper entry is removed. The window appears again once the windows in between are closed.
class WindowManager {
public:
    /// `root` is the parent of all windows. If it has an Image, that image is the backdrop behind the top
    /// window.
    explicit WindowManager(engine::Transform* root = nullptr) : _root(root) {}

    void OpenWindow(BaseUI* view);
    void OpenWindow(BaseUI* view, const engine::Delegate<void(BaseUI&)>& callback);
    /// Hides the window and removes it from the stack. If it was on top, the window below appears again. Does
    /// nothing if the stack is empty.
    void HideWindow(BaseUI* view);
    void CloseAll();

    /// Returns whether the window `opened` hides the window `old` below it.
    static bool CanHideOther(const BaseUI* opened, const BaseUI* old);
    bool InStack(const BaseUI& view) const;
    /// Returns whether any open window with the component T is visible.
    template <typename T>
    bool HasShowing() const {
        for (const engine::Ref<BaseUI>& view : m_windows.All()) {
            if (view && view->Owner().Active() && view->template GetComponent<T>()) return true;
        }
        return false;
    }
    /// Returns the number of entries in the stack. Can include destroyed windows: OpenWindow() and
    /// HideWindow() only remove those at the top.
    size_t WindowCount() const { return m_windows.Count(); }

private:
    static void Hide(BaseUI& view);
    void OnWindowCountUpdate();
    void SortRenderLayer();

    engine::Ref<engine::Transform> _root;
    ViewStack m_windows;
};

}  // namespace Telvo::Zuzi::QEL::UI
