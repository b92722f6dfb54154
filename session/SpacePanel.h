#pragma once

#include <functional>
#include <string>

#include "client/core/CoreEvent.h"
#include "client/entrance/guide/GuideMessages.h"
#include "client/entrance/loading/SceneLoadingManager.h"
#include "client/framework/App.h"
#include "client/ui/UIManager.h"
#include "engine/ui/RectangleTransform.h"

namespace Hotfix {

namespace Message = Telvo::Zuzi::QEL::MetaCore::Message;

/// Horizontal middle of the buttons at the top right of the screen, in canvas units relative to the screen's
/// right edge.
constexpr float CornerMiddleX = -250;

/// In a headset, moves `corner`, the object with the buttons at the top right of the screen, to the middle
/// below the windows. There, the buttons stay visible whatever is open. Without a headset, does nothing.
inline void CentreInHeadset(engine::SceneObject& corner) {
    if (!Telvo::APPFramework::Utility::App::IsVR()) return;
    engine::RectangleTransform& rectangle = *engine::RectangleTransform::Of(corner);
    rectangle.SetAnchors({0.5f, 0}, {0.5f, 0});
    // The buttons are placed relative to the screen's right edge. Shift them so that their middle is at the
    // new anchors.
    rectangle.SetAnchoredPosition({-CornerMiddleX, 0});
}

/// In a headset, hides `button` while a window is open, because the button's view would open behind that
/// window. Not needed without a headset, because windows then cover the button.
inline engine::Task<> HideBehindWindows(engine::Ref<engine::SceneObject> button) {
    using namespace Telvo::Zuzi::QEL::UI;
    while (button && Telvo::APPFramework::Utility::App::IsVR()) {
        button->SetActive(!UIManager::Instance()->HasShowingWindow<BaseUI>());
        co_await engine::NextFrame();
    }
}

/// A panel that is visible while the user is in a space, except while the guide for new users needs the
/// screen. The panel is created behind the first loading screen, and appears together with the space.
class SpacePanel {
public:
    /// Sets up the panel. Call this once. `owner`: the component that has this object as a member. `path`:
    /// path of the panel's view. `onLoaded`: called with the panel when it has loaded. `isForSpace`: returns
    /// whether the current space has this panel; if null, every space has it.
    void Init(engine::Component& owner, std::string path, std::function<void(engine::SceneObject&)> onLoaded,
              std::function<bool()> isForSpace = nullptr) {
        m_owner = &owner;
        m_path = std::move(path);
        m_onLoaded = std::move(onLoaded);
        m_isForSpace = std::move(isForSpace);

        const auto onCoreEvent = [this](const std::shared_ptr<Message::CoreEvent>& event) {
            // Load the panel while the loading screen still covers the space.
            const bool entersSpace = event->type == Message::CoreEventType::EnterSpace;
            if (entersSpace && !m_panel && IsForCurrentSpace()) Load();
        };
        const auto onLoadingScreenClosed = [this](bool hasArrived) {
            m_hasArrived = hasArrived;
            Update();
        };
        const auto onShowMainUI = [this](bool shown) {
            m_isMainUIShown = shown;
            Update();
        };
        engine::MessageBus& bus = engine::MessageBus::Get();
        bus.Subscribe(Message::Type::CoreEvent, {&owner, onCoreEvent}, engine::Immediately);
        bus.Subscribe(Telvo::Zuzi::QEL::Loading::LoadingMessages::OnLoadingPanelEnd,
                      {&owner, onLoadingScreenClosed}, engine::Immediately);
        bus.Subscribe(Telvo::Zuzi::QEL::BeginnerGuide::GuideMessages::BeginnerGuideShowMainUI,
                      {&owner, onShowMainUI}, engine::Immediately);
    }
    /// Hides the panel until the user has arrived in a space again.
    void Hide() {
        m_hasArrived = false;
        Update();
    }

    /// In a headset, moves the UI in front of the user. Call this when the user has turned or moved. Does
    /// nothing while a window or another panel is open, because the user may be stepping up to it.
    void MoveToUser() {
        const auto views = Telvo::Zuzi::QEL::UI::UIManager::Instance();
        if (!m_panel || !m_panel->Active()) return;
        const bool isOtherViewOpen = views->GetUIWindowCount() + views->GetUIPanelCount() > 0;
        // Opening the panel again places the UI in front of the user.
        if (!isOtherViewOpen) views->Open(m_panel.Get());
    }

    /// Returns the panel's object; null until it has loaded.
    engine::Maybe<engine::SceneObject> Object() const { return m_panel.Get(); }

private:
    bool IsForCurrentSpace() const { return !m_isForSpace || m_isForSpace(); }
    /// Opens or closes the panel, as it should be now. Loads it first if necessary.
    void Update() {
        const auto views = Telvo::Zuzi::QEL::UI::UIManager::Instance();
        const bool isShown = m_hasArrived && m_isMainUIShown && IsForCurrentSpace();
        if (!m_panel) {
            if (isShown) Load();
        } else if (isShown) {
            views->Open(m_panel.Get());
        } else {
            views->Close(m_panel.Get());
        }
    }
    /// Loads the panel. The view opens by itself when it has loaded.
    void Load() {
        const auto onViewLoaded = [this](engine::Maybe<Telvo::Zuzi::QEL::UI::BaseUI> panel) {
            if (!panel) return;
            m_panel = &panel->Owner();
            m_onLoaded(panel->Owner());
            // The view has opened by itself. Close it again if the user hasn't arrived yet.
            Update();
        };
        Telvo::Zuzi::QEL::UI::UIManager::Instance()->OpenPanel(m_path, {m_owner.Get(), onViewLoaded});
    }

    engine::Ref<engine::Component> m_owner;
    std::string m_path;
    std::function<void(engine::SceneObject&)> m_onLoaded;
    std::function<bool()> m_isForSpace;
    engine::Ref<engine::SceneObject> m_panel;
    /// Whether the user is in a space, and no longer sees the loading screen.
    bool m_hasArrived = false;
    /// False while the guide for new users needs the screen.
    bool m_isMainUIShown = true;
};

}  // namespace Hotfix
