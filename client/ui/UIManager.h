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

/// The UI root: opens, stacks and closes every 2D view of a space.
///
///     UIManager::Instance()->OpenWindow("UI/Friends.prefab", {});   // loaded on first use, then kept
///     UIManager::Instance()->Open(object);                          // whoever made the object owns it
///
/// The boot scene has it, with a container for each layer. In a headset it places the UI before the user.
/// The entry windows before the first space are VaskUI's.
class UIManager : public VR::Singleton2<UIManager>, public APPFramework::Utility::IUIEventListener {
public:
    /// Gets none when the view can't be had.
    using ViewCallback = engine::Delegate<void(engine::Maybe<BaseUI>)>;
    using Names = std::vector<std::string>;

    // --- Opening and closing

    void Open(BaseUI& ui);
    /// Nothing happens without an object, or for one that is no view.
    void Open(engine::SceneObject* go);
    void Open(engine::Transform* trans);
    void Close(BaseUI& ui);
    void Close(engine::SceneObject* go);
    void Close(engine::Transform* trans);

    // --- Views by path. The first request loads the view; until it is there, further ones do nothing.

    /// A path leads to the platform's own version (see Protocol::UIManager::GetAssetsPath) unless it is
    /// absolute. The callback gets the view once it is open, or learns that it never will be.
    void OpenPanel(const std::string& path, const ViewCallback& callback = {}, bool absolutePath = false);
    void OpenWindow(const std::string& path, const ViewCallback& callback = {}, bool absolutePath = false);
    /// Opens what the path has; else the object takes the path.
    void OpenPanel(const std::string& path, engine::SceneObject& go);
    /// None while it loads.
    engine::Maybe<BaseUI> GetPanel(const std::string& path) const { return m_panels.Find(path); }
    engine::Maybe<BaseUI> GetWindow(const std::string& path) const { return m_windows.Find(path); }
    /// One of them is about to open.
    bool IsLoading() const { return m_panels.IsLoading() || m_windows.IsLoading(); }
    /// One that still loads never opens.
    void ClosePanelAndDestroy(const std::string& path);
    void CloseWindowAndDestroy(const std::string& path);
    /// Those whose objects have one of the names; all without names, also those that still load.
    void CloseAllPanelDestroy(const Names& names);
    void CloseAllWindowDestroy(const Names& names);

    // --- Many at once

    void CloseAllUI();
    /// Hiding also closes the windows by path, except these; showing doesn't bring them back.
    void HideOrShowAllUI(bool bhide, const Names& names = {});
    /// `name` is the path of the view whose layer stays.
    void HideOrShowOtherLayerExceptThisUI(bool ishide, const std::string& name);
    size_t GetUIWindowCount() const { return _windowManager.WindowCount(); }
    size_t GetUIPanelCount() { return _panelManager.PanelCount(); }
    size_t GetUISuspensionCount() const { return _suspensionManager.Count(); }
    template <typename T>
    bool HasShowingWindow() const {
        return _windowManager.HasShowing<T>();
    }

    // --- In a headset

    /// Metres from the head to the UI, and from where the UI should be to where it is before it follows.
    static constexpr float UI_FAR = 3, DISTANCE = 2;
    void StartMoveUI() { isMove = true; }
    /// Where it would be by now, it stays.
    void StopMoveUI();
    /// Seconds from one look at the head to the next.
    void ChangeUiFollowTime(float itime) { uiFollowTime = itime; }
    /// Where the head is; the rig's own unless somebody else knows better.
    engine::Delegate<engine::Transform*()> GetHmdTrans;

    // --- For those who listen

    engine::Event<BaseUI&> OnOpenUI, OnCloseUI;
    /// With the point that the UI was placed at.
    engine::Event<engine::Vector3> OnOpenVrUI;
    /// Nothing here raises it.
    engine::Event<> OnCloseAllPanel;
    static inline engine::Event<> OnWiondowClick, OnBlankClick;
    /// The end of every way up: answers false.
    bool OnUIEventListener(const std::string& EventType, engine::SceneObject& go) override;

    // --- Parts

    /// The manager of the names above heads; none before the root was created.
    engine::Maybe<HeadTopManager> HeadTop() const;
    Protocol::IBraceletUI* braceletUI() const { return _braceletUI; }
    /// Outlives its place here, or takes itself back.
    void SetBraceletUI(Protocol::IBraceletUI* value) { _braceletUI = value; }
    engine::Maybe<engine::ui::Canvas> mCanvas() const;
    /// Half of the root's width.
    static inline float canvasW = 0;

    void OnCreated() override;
    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(UIManager, (VR::Singleton2<UIManager>), (), (),
                         (panelTrans, windowTrans, tipsTrans, suspensionTrans, bgTrans, interactiveTrans,
                          headPrefab, uiFollowTime))

private:
    /// Views by path.
    class Cache {
    public:
        engine::Maybe<BaseUI> Find(const std::string& path) const;
        std::vector<std::string> Paths() const;
        bool IsLoading() const;

        struct Entry {
            engine::Ref<BaseUI> view;
            /// Not 0 while it loads: tells a request from one that came after the path was forgotten.
            uint32_t request = 0;
        };
        std::map<std::string, Entry> entries;
    };

    void OpenByPath(Cache& cache, const std::string& path, const ViewCallback& callback, bool absolutePath);
    void CloseAndDestroy(Cache& cache, const std::string& path);
    void CloseAllDestroy(Cache& cache, const Names& names);
    engine::SceneObject* LayerOf(const std::string& path) const;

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
    uint32_t m_requests = 0;

    float uiFollowTime = 1, passTime = 0;
    bool isMove = true;
    Protocol::VRUILocationType m_VRUILocationType = Protocol::VRUILocationType::Location2Dof;
    engine::Ref<engine::Transform> hmdTrans;
};

}  // namespace Telvo::Zuzi::QEL::UI

namespace Telvo::Zuzi::QEL::UI::Protocol {

/// The UI root for those who know views only.
class UIManager {
public:
    static void Open(engine::SceneObject* go);
    static void Open(BaseUI& ui);
    static void Close(engine::SceneObject* go);
    static void Close(BaseUI& ui);

    /// From a view's path to its catalog key on this platform; empty on one without views.
    static std::string GetAssetsPath(const std::string& name);
};

}  // namespace Telvo::Zuzi::QEL::UI::Protocol
