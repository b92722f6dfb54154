#pragma once

#include <map>
#include <string>
#include <vector>

#include "client/framework/Singleton.h"
#include "client/framework/modules/XRBehaviour.h"
#include "client/ui/BaseUI.h"
#include "client/ui/stacks/PanelManager.h"
#include "client/ui/stacks/SuspensionManagr.h"
#include "client/ui/stacks/WindowManager.h"
#include "engine/scene/Scenes.h"

namespace engine::ui {
class Canvas;
}

namespace Telvo::Zuzi::QEL::UI {

class HeadTopManager;

namespace Protocol {
class IBraceletUI;
}

/// The root of the UI. Opens, stacks and closes all 2D views of a space, such as windows, panels and toasts.
///
///     UIManager::Instance()->OpenWindow("UI/Friends.prefab", {});   // loaded on first use, then kept
///     UIManager::Instance()->Open(object);                          // the caller still owns the object
///
/// The boot scene contains this component, with a container for each layer. In a headset, it also places the
/// UI in front of the user. Before the user enters the first space, VaskUI manages the windows instead.
class UIManager : public VR::Singleton2<UIManager>, public APPFramework::Utility::IUIEventListener {
public:
    /// Called with the opened view, or with null if it can't be loaded or was closed before it had loaded.
    using ViewCallback = engine::Delegate<void(engine::Maybe<BaseUI>)>;
    using Names = std::vector<std::string>;

    // --- Opening and closing

    void Open(BaseUI& ui);
    /// The next two functions do nothing if the argument is null or has no BaseUI.
    void Open(engine::SceneObject* go);
    void Open(engine::Transform* trans);
    void Close(BaseUI& ui);
    void Close(engine::SceneObject* go);
    void Close(engine::Transform* trans);

    // --- Views by path. The first request for a path loads the view. While it loads, further requests for it
    // are ignored, and their callbacks aren't called.

    /// The next two functions open a view, then call `callback`. `path` is relative to the folder of the
    /// current platform (see Protocol::UIManager::GetAssetsPath()) or, if `absolutePath` is true, a full
    /// catalog key.
    void OpenPanel(const std::string& path, const ViewCallback& callback = {}, bool absolutePath = false);
    void OpenWindow(const std::string& path, const ViewCallback& callback = {}, bool absolutePath = false);
    /// Opens `go`, and remembers it as the panel with this path. If there already is such a panel, opens that
    /// one instead, and leaves `go` as it is.
    void OpenPanel(const std::string& path, engine::SceneObject& go);
    /// The next two functions return null if there is no such view, or if it's still loading.
    engine::Maybe<BaseUI> GetPanel(const std::string& path) const { return m_panels.Find(path); }
    engine::Maybe<BaseUI> GetWindow(const std::string& path) const { return m_windows.Find(path); }
    /// Returns whether any view is still loading. Each view opens as soon as it has loaded.
    bool IsLoading() const { return m_panels.IsLoading() || m_windows.IsLoading(); }
    /// The next two functions close the view and destroy its object. If the view is still loading, it won't
    /// open.
    void ClosePanelAndDestroy(const std::string& path);
    void CloseWindowAndDestroy(const std::string& path);
    /// The next two functions close and destroy the views whose objects have one of these names. An empty
    /// list means all views, including those that are still loading.
    void CloseAllPanelDestroy(const Names& names);
    void CloseAllWindowDestroy(const Names& names);

    // --- Several views at once

    void CloseAllUI();
    /// Hides or shows all layers except windows and toasts. Hiding also closes the windows that were opened
    /// by path, except those whose paths are in `names`. Showing doesn't open them again.
    void HideOrShowAllUI(bool hide, const Names& names = {});
    /// Hides or shows all layers except three: the windows, the toasts, and the layer that contains the view
    /// with the path `openPath`. If that view is a window, hiding also hides all other windows that were
    /// opened by path. The same applies to panels. If there is no such view, only the windows and the toasts
    /// stay as they are.
    void HideOrShowOtherLayerExceptThisUI(bool hide, const std::string& openPath);
    size_t GetUIWindowCount() const { return _windowManager.WindowCount(); }
    size_t GetUIPanelCount() { return _panelManager.PanelCount(); }
    size_t GetUISuspensionCount() const { return _suspensionManager.Count(); }
    template <typename T>
    bool HasShowingWindow() const {
        return _windowManager.HasShowing<T>();
    }

    // --- In a headset

    /// `UI_FAR`: distance from the head to the UI. `DISTANCE`: how far the UI may be from its place in front
    /// of the user before it's moved there again. Both in metres.
    static constexpr float UI_FAR = 3, DISTANCE = 2;
    void StartMoveUI() { m_followsHead = true; }
    /// Stops the UI from following the user's head. If the UI is too far away, moves it in front of the user
    /// one last time.
    void StopMoveUI();
    /// Sets how often to check whether the UI is still in front of the user: once in this many seconds.
    void ChangeUiFollowTime(float seconds) { uiFollowTime = seconds; }
    /// Optional function that returns the transform of the user's head. If it isn't set, the UI uses
    /// Player::hmdTransform().
    engine::Delegate<engine::Transform*()> GetHmdTrans;

    // --- Events

    engine::Event<BaseUI&> OnOpenUI, OnCloseUI;
    /// Raised in a headset when a view opens while no window or panel is open. The argument is the point in
    /// front of the user where the UI has been placed.
    engine::Event<engine::Vector3> OnOpenVrUI;
    /// The client never raises this event.
    engine::Event<> OnCloseAllPanel;
    static inline engine::Event<> OnWiondowClick, OnBlankClick;
    /// Handles the UI events that no listener below the root has stopped: raises OnWiondowClick for "Window"
    /// and OnBlankClick for "Blank". Templates choose the event type of each element. Always returns false,
    /// so the events end here.
    bool OnUIEventListener(const std::string& EventType, engine::SceneObject& go) override;

    // --- Parts of the UI

    /// Returns the manager of the name tags above heads; null before OnCreated() has run.
    engine::Maybe<HeadTopManager> HeadTop() const;
    Protocol::IBraceletUI* braceletUI() const { return _braceletUI; }
    /// Registers the wrist menu. Call this with null before the menu is destroyed.
    void SetBraceletUI(Protocol::IBraceletUI* value) { _braceletUI = value; }
    engine::Maybe<engine::ui::Canvas> mCanvas() const;
    /// Half the width of the root's canvas, in canvas units.
    static inline float canvasW = 0;

    void OnCreated() override;
    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(UIManager, (VR::Singleton2<UIManager>), (), (),
                         (panelTrans, windowTrans, tipsTrans, suspensionTrans, bgTrans, interactiveTrans,
                          headPrefab, uiFollowTime))

private:
    /// The views that were opened by path, including those that are still loading.
    class Cache {
    public:
        engine::Maybe<BaseUI> Find(const std::string& path) const;
        std::vector<std::string> Paths() const;
        bool IsLoading() const;

        struct Entry {
            engine::Ref<BaseUI> view;
            /// Number of the request that is loading the view; 0 once the view exists. If the view is closed
            /// and requested again while it loads, the number changes, so that the first request doesn't open
            /// the view.
            uint32_t request = 0;
        };
        std::map<std::string, Entry> entries;
    };

    void PlaceBeforeOpening();
    void OpenByPath(Cache& cache, const std::string& path, const ViewCallback& callback, bool absolutePath);
    void OpenLoaded(Cache& cache, const std::string& path, uint32_t request,
                    const engine::Asset<engine::Template>& source, const ViewCallback& callback);
    void CloseAndDestroy(Cache& cache, const std::string& path);
    void CloseAllDestroy(Cache& cache, const Names& names);
    engine::SceneObject* LayerOf(const std::string& path) const;
    void HideOthersInLayer(const engine::SceneObject& layer, const std::string& openPath);

    engine::Transform* Head();
    void MoveUI();

    engine::Ref<engine::Transform> panelTrans, windowTrans, tipsTrans, suspensionTrans, bgTrans,
        interactiveTrans;
    engine::Asset<engine::Template> headPrefab;

    WindowManager _windowManager;
    PanelManager _panelManager;
    SuspensionManagr _suspensionManager;
    engine::Ref<engine::SceneObject> m_headTop;
    Protocol::IBraceletUI* _braceletUI = nullptr;
    Cache m_panels, m_windows;
    /// Number of the last request to load a view.
    uint32_t m_requests = 0;

    /// `uiFollowTime`: how often to check whether the UI is still in front of the user. `m_sinceLastCheck`:
    /// time since the last check. Both in seconds.
    float uiFollowTime = 1, m_sinceLastCheck = 0;
    /// Whether the UI follows the user's head.
    bool m_followsHead = true;
    /// How the view that was opened last wants the UI to stay in front of the user.
    Protocol::VRUILocationType m_followMode = Protocol::VRUILocationType::Location2Dof;
    engine::Ref<engine::Transform> m_head;
};

}  // namespace Telvo::Zuzi::QEL::UI

namespace Telvo::Zuzi::QEL::UI::Protocol {

/// Shortcuts to functions of UI::UIManager.
class UIManager {
public:
    static void Open(engine::SceneObject* go);
    static void Open(BaseUI& ui);
    static void Close(engine::SceneObject* go);
    static void Close(BaseUI& ui);

    /// Returns the catalog key of the view with this path: on a phone, "mobile/UI/Friends.prefab" for
    /// "UI/Friends.prefab". Empty on platforms without views.
    static std::string GetAssetsPath(const std::string& name);
};

}  // namespace Telvo::Zuzi::QEL::UI::Protocol
