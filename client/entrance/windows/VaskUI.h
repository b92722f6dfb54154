#pragma once

#include <vector>

#include "client/framework/Singleton.h"
#include "engine/scene/MessageBus.h"

namespace Telvo::Vask::Internal::UI {

/// Manages the entry windows, which open before the user enters the first space. They form a stack in front
/// of everything else. Only the top window of the stack is visible.
///
///     VaskUI::Instance()->Open(question);     // hides the previous window
///     VaskUI::Instance()->Close(question);    // shows it again
///     question->Destroy();
///
/// Callers own the windows that they open. The boot scene contains this component. From the first space on,
/// UIManager manages the windows.
class VaskUI : public VR::Singleton2<VaskUI> {
public:
    /// `UI_FAR`: the largest distance from the head to the windows, in metres. `DISTANCE`: the windows follow
    /// the head once they are more than this many metres away from their place in front of it.
    static constexpr float UI_FAR = 3, DISTANCE = 2;

    // --- Fields that the boot scene sets

    /// Marks the place of the windows in the world, in front of the user. Only used in a headset.
    engine::Ref<engine::Transform> VRTrans;
    /// The parent of the windows: on the screen or, in a headset, below `VRTrans`.
    engine::Ref<engine::Transform> MobileTrans;

    /// The next two functions show a window and put it on top of the stack of windows. If the window is in
    /// the stack already, it keeps its place there.
    void Open(engine::Transform* window);
    void Open(engine::SceneObject* window);
    /// Shows a window without adding it to the stack of windows. If `isHideShowingUI` is true, hides the
    /// current window. If it's false, the new window stays in front of the stack, even if other windows are
    /// opened later.
    void Open(engine::Transform* window, bool isHideShowingUI);
    /// The next two functions hide a window and remove it from the stack of windows. If it was the visible
    /// window, the next one in the stack appears.
    void HideWindow(engine::Transform* window);
    void Close(engine::SceneObject* window);
    /// Hides a window without removing it from the stack of windows.
    void HideWindowOnly(engine::Transform* window);
    /// Hides all windows of the stack, and removes them from it. Windows that were opened with Open(window,
    /// false) stay open.
    void CloseAll();
    size_t WindowCount();
    /// Returns whether a window that was opened with Open(window, false) is visible.
    bool HasNotice();

    void OnCreated() override;
    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(VaskUI, (VR::Singleton2<VaskUI>), (VRTrans, MobileTrans), (), ())

private:
    using Window = engine::Ref<engine::Transform>;

    void OnOpen(const engine::Message& message);
    void OnClose(const engine::Message& message);
    void PlaceInWorld(engine::SceneObject& screen);
    void PlaceInFrontOfHead();
    void Show(engine::Transform& window);
    std::vector<Window>& LiveStack();
    std::vector<Window>& LiveOverlays();

    /// The parent of the windows. Set to `MobileTrans` when this component is created.
    Window m_parent;
    /// The window of the stack that is shown; null if there is none. Windows outside the stack may hide it.
    Window m_currentWindow;
    /// The stack of windows. The last one is on top.
    std::vector<Window> m_stack;
    /// Windows that were opened with Open(window, false). They are in front of the stack of windows, but not
    /// part of it.
    std::vector<Window> m_overlays;
    /// Position of UIManager's windows in the last frame.
    engine::Vector3 m_uiManagerPosition;
};

}  // namespace Telvo::Vask::Internal::UI
