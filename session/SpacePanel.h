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

/// Of the buttons in a screen's top right corner, from its edge.
constexpr float CornerMiddle = -250;

/// For what holds these buttons. With a headset on they come below the windows, in the middle, where one has
/// them in view whatever is open.
inline void PlaceCorner(engine::SceneObject& corner) {
    if (!Telvo::APPFramework::Utility::App::IsVR()) return;
    engine::RectangleTransform& place = *engine::RectangleTransform::Of(corner);
    place.SetAnchors({0.5f, 0}, {0.5f, 0});
    place.SetAnchoredPosition({-CornerMiddle, 0});
}

/// For one of these buttons whose view opens behind windows. They cover it on a screen; with a headset on
/// they don't, and it's gone as long as one is open.
inline engine::Task<> GiveWayToWindows(engine::Ref<engine::SceneObject> button) {
    using namespace Telvo::Zuzi::QEL::UI;
    while (button && Telvo::APPFramework::Utility::App::IsVR()) {
        button->SetActive(!UIManager::Instance()->HasShowingWindow<BaseUI>());
        co_await engine::NextFrame();
    }
}

/// A panel that the user has for as long as they stand in a space, except while the guide needs the screen.
/// It is made behind the first loading screen, and comes with the space.
class SpacePanel {
public:
    /// The owner holds this object. `path` is the panel's asset, and `wire` gets the panel once it's there.
    /// `belongs` answers whether the present space has it; without one all have.
    void Begin(engine::Component& owner, std::string path, std::function<void(engine::SceneObject&)> wire,
               std::function<bool()> belongs = nullptr) {
        m_owner = &owner;
        m_path = std::move(path);
        m_wire = std::move(wire);
        m_belongs = std::move(belongs);
        const auto follow = [this, &owner](engine::Topic<bool> topic, bool& condition) {
            const auto change = [this, &condition](bool holds) {
                condition = holds;
                Place();
            };
            engine::MessageBus::Get().Subscribe(topic, {&owner, change}, true);
        };
        const auto prepare = [this](const std::shared_ptr<Message::CoreEvent>& event) {
            if (event->type == Message::CoreEventType::EnterSpace && !m_panel && Belongs()) Make();
        };
        engine::MessageBus::Get().Subscribe(Message::Type::CoreEvent, {&owner, prepare}, true);
        follow(Telvo::Zuzi::QEL::Loading::LoadingMessages::OnLoadingPanelEnd, m_stands);
        follow(Telvo::Zuzi::QEL::BeginnerGuide::GuideMessages::BeginnerGuideShowMainUI, m_wanted);
    }
    /// Until the user stands in a space again.
    void Leave() {
        m_stands = false;
        Place();
    }

    /// For a headset's user who has turned or gone elsewhere: the UI comes before them, as it does for the
    /// first view that opens. A window keeps it where it is.
    void ComeAlong() {
        const auto views = Telvo::Zuzi::QEL::UI::UIManager::Instance();
        if (m_panel && m_panel->Active() && views->GetUIWindowCount() + views->GetUIPanelCount() == 0)
            views->Open(m_panel.Get());
    }

    /// None before it was loaded.
    engine::Maybe<engine::SceneObject> Object() const { return m_panel.Get(); }

private:
    bool Belongs() const { return !m_belongs || m_belongs(); }
    void Place() {
        const auto views = Telvo::Zuzi::QEL::UI::UIManager::Instance();
        const bool shown = m_stands && m_wanted && Belongs();
        if (m_panel) return shown ? views->Open(m_panel.Get()) : views->Close(m_panel.Get());
        if (shown) Make();
    }
    void Make() {
        const auto take = [this](engine::Maybe<Telvo::Zuzi::QEL::UI::BaseUI> panel) {
            if (!panel) return;
            m_panel = &panel->Owner();
            m_wire(panel->Owner());
            Place();
        };
        Telvo::Zuzi::QEL::UI::UIManager::Instance()->OpenPanel(m_path, {m_owner.Get(), take});
    }

    engine::Ref<engine::Component> m_owner;
    std::string m_path;
    std::function<void(engine::SceneObject&)> m_wire;
    std::function<bool()> m_belongs;
    engine::Ref<engine::SceneObject> m_panel;
    bool m_stands = false, m_wanted = true;
};

}  // namespace Hotfix
