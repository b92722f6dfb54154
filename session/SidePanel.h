#pragma once

#include <utility>

#include "client/core/CoreEvent.h"
#include "client/core/session/NetworkManager.h"
#include "client/framework/App.h"
#include "engine/scene/MessageBus.h"
#include "engine/ui/RectangleTransform.h"
#include "engine/ui/widgets/Selectable.h"

namespace Hotfix {

namespace MetaCore = Telvo::Zuzi::QEL::MetaCore;

/// The card of a view at the user's side: one is open at a time, and whichever opens closes the one before.
/// So does the way to another space.
///
/// The content part "SidePanel" has it. With a headset on nobody sees two views beside each other, so the
/// menu's list and the guide are side panels there, too.
class SidePanel : public engine::Component {
public:
    /// One has opened.
    static inline engine::Event<> onOpened;
    /// Closes it; without one its button "Close" does.
    engine::Delegate<void()> close;
    /// By how much it hangs elsewhere with a headset on: nearer to the middle, and above the keyboard.
    engine::Vector2 inHeadset;

    /// The open one.
    static engine::Maybe<SidePanel> Find() {
        return s_last && s_last->ActiveAndEnabled() ? s_last.Get() : nullptr;
    }

    /// On a screen it makes room for the menu, and comes back.
    void StandLeft(bool left) {
        constexpr float Margin = 32;
        engine::RectangleTransform& place = *engine::RectangleTransform::Of(Owner());
        const float screen = engine::RectangleTransform::Of(*Owner().Parent())->Rect().width;
        const float x = left ? Margin + place.Rect().width - screen : -Margin;
        if (place.AnchoredPosition().x != x) place.SetAnchoredPosition({x, place.AnchoredPosition().y});
    }

    /// The space in which the user is.
    static uint64_t Here() {
        const auto& space = MetaCore::NetworkManager::Instance()->CurrentSpace;
        return space ? space->Id : 0;
    }
    /// The user has gone to another space. A lost line leads back to where they were, and they go on there.
    bool IsLeftBehind() const { return m_space != Here(); }

    void Close() {
        if (!ActiveAndEnabled()) return;
        if (close) return close();
        Owner().Find("Close")->GetComponent<engine::ui::Button>()->onClick.Raise();
    }

    void OnCreated() override {
        if (Telvo::APPFramework::Utility::App::IsVR()) {
            engine::RectangleTransform& place = *engine::RectangleTransform::Of(Owner());
            place.SetAnchoredPosition(place.AnchoredPosition() + inHeadset);
        }
        const auto moved = [this](const std::shared_ptr<MetaCore::Message::CoreEvent>& event) {
            if (event->type == MetaCore::Message::CoreEventType::EnterWorldSpaceSuccessed && IsLeftBehind())
                Close();
        };
        engine::MessageBus::Get().Subscribe(MetaCore::Message::Type::InternalCoreEvent, {this, moved}, true);
    }
    void OnEnabled() override {
        m_space = Here();
        const engine::Ref<SidePanel> before = std::exchange(s_last, this);
        onOpened.Raise();
        if (before && before != this) before->Close();
    }

    BOOST_DESCRIBE_CLASS(SidePanel, (engine::Component), (inHeadset), (), ())

private:
    static inline engine::Ref<SidePanel> s_last;
    /// Where it was opened.
    uint64_t m_space = 0;
};

}  // namespace Hotfix
