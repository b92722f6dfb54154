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
constexpr float CornerMiddle = -250;

/// In a headset, moves `corner`, the object with the buttons at the top right of the screen, to the middle
/// below the windows. There, the buttons stay visible whatever is open. Without a headset, does nothing.
inline void CentreInHeadset(engine::SceneObject& corner) {
    if (!Telvo::APPFramework::Utility::App::IsVR()) return;
    engine::RectangleTransform& place = *engine::RectangleTransform::Of(corner);
    place.SetAnchors({0.5f, 0}, {0.5f, 0});
    place.SetAnchoredPosition({-CornerMiddle, 0});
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
    /// path of the panel's view. `wire`: called with the panel when it has loaded. `belongs`: returns whether
    /// the current space has this panel; if null, every space has it.
    void Init(engine::Component& owner, std::string path, std::function<void(engine::SceneObject&)> wire,
              std::function<bool()> belongs = nullptr) {
        m_owner = &owner;
        m_path = std::move(path);
        m_wire = std::move(wire);
        m_belongs = std::move(belongs);
        const auto follow = [this, &owner](engine::Topic<bool> topic, bool& condition) {
            const auto change = [this, &condition](bool holds) {
                condition = holds;
                Update();
            };
            engine::MessageBus::Get().Subscribe(topic, {&owner, change}, true);
        };
        const auto prepare = [this](const std::shared_ptr<Message::CoreEvent>& event) {
            if (event->type == Message::CoreEventType::EnterSpace && !m_panel && IsAvailable()) Make();
        };
        engine::MessageBus::Get().Subscribe(Message::Type::CoreEvent, {&owner, prepare}, true);
        follow(Telvo::Zuzi::QEL::Loading::LoadingMessages::OnLoadingPanelEnd, m_hasArrived);
        follow(Telvo::Zuzi::QEL::BeginnerGuide::GuideMessages::BeginnerGuideShowMainUI, m_wanted);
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
        if (m_panel && m_panel->Active() && views->GetUIWindowCount() + views->GetUIPanelCount() == 0)
            views->Open(m_panel.Get());
    }

    /// Returns the panel's object; null until it has loaded.
    engine::Maybe<engine::SceneObject> Object() const { return m_panel.Get(); }

private:
    bool IsAvailable() const { return !m_belongs || m_belongs(); }
    void Update() {
        const auto views = Telvo::Zuzi::QEL::UI::UIManager::Instance();
        const bool shown = m_hasArrived && m_wanted && IsAvailable();
        if (m_panel) return shown ? views->Open(m_panel.Get()) : views->Close(m_panel.Get());
        if (shown) Make();
    }
    void Make() {
        const auto take = [this](engine::Maybe<Telvo::Zuzi::QEL::UI::BaseUI> panel) {
            if (!panel) return;
            m_panel = &panel->Owner();
            m_wire(panel->Owner());
            Update();
        };
        Telvo::Zuzi::QEL::UI::UIManager::Instance()->OpenPanel(m_path, {m_owner.Get(), take});
    }

    engine::Ref<engine::Component> m_owner;
    std::string m_path;
    std::function<void(engine::SceneObject&)> m_wire;
    std::function<bool()> m_belongs;
    engine::Ref<engine::SceneObject> m_panel;
    bool m_hasArrived = false, m_wanted = true;
};

}  // namespace Hotfix
