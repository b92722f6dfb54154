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

/// A panel at the side of the screen. Only one side panel can be open: it closes when another one opens, and
/// when the user goes to another space.
///
/// The panels that are built from content/parts/SidePanel.json have this component. In a headset, the menu's
/// list and the guide for new users have it, too: the user can't see two views side by side there.
class SidePanel : public engine::Component {
public:
    /// Raised when a side panel has opened.
    static inline engine::Event<> onOpened;
    /// Called by Close() to close the panel. If it's empty, Close() clicks the button "Close" instead.
    engine::Delegate<void()> customClose;
    /// Offset that is added to the panel's position in a headset. It moves the panel nearer to the middle,
    /// and above the keyboard.
    engine::Vector2 inHeadset;

    /// Returns the open side panel, or null.
    static engine::Maybe<SidePanel> FindOpen() {
        return s_last && s_last->ActiveAndEnabled() ? s_last.Get() : nullptr;
    }

    /// Moves the panel to the left side of the screen to make room for the menu's list, or back to the right
    /// side. Not for headsets.
    void PlaceOnLeft(bool left) {
        constexpr float Margin = 32;
        engine::RectangleTransform& rectangle = *engine::RectangleTransform::Of(Owner());
        const float screenWidth = engine::RectangleTransform::Of(*Owner().Parent())->Rect().width;
        // The position of the panel's right edge, relative to the screen's right edge.
        const float x = left ? Margin + rectangle.Rect().width - screenWidth : -Margin;
        // The menu's list calls this function in each frame, so only set a position that is new.
        const engine::Vector2 position = rectangle.AnchoredPosition();
        if (position.x != x) rectangle.SetAnchoredPosition({x, position.y});
    }

    /// Returns the id of the space where the user is; 0 if they aren't in a space.
    static uint64_t CurrentSpaceId() {
        const auto& space = MetaCore::NetworkManager::Instance()->CurrentSpace;
        return space ? space->Id : 0;
    }
    /// Returns whether the user has gone to another space since the panel was opened. After a lost
    /// connection, the user comes back to the same space, and the panel stays open.
    bool HasSpaceChanged() const { return m_space != CurrentSpaceId(); }

    /// Closes the panel, as a click on its close button would. Does nothing if it isn't open.
    void Close() {
        if (!ActiveAndEnabled()) return;
        if (customClose)
            customClose();
        else
            Owner().Find("Close")->GetComponent<engine::ui::Button>()->onClick.Raise();
    }

    void OnCreated() override {
        // In a headset, move the panel nearer to the middle.
        if (Telvo::APPFramework::Utility::App::IsVR()) {
            engine::RectangleTransform& rectangle = *engine::RectangleTransform::Of(Owner());
            rectangle.SetAnchoredPosition(rectangle.AnchoredPosition() + inHeadset);
        }
        // Close the panel when the user goes to another space, but not when they come back after a lost
        // connection.
        const auto onCoreEvent = [this](const std::shared_ptr<MetaCore::Message::CoreEvent>& event) {
            const bool entersSpace =
                event->type == MetaCore::Message::CoreEventType::EnterWorldSpaceSuccessed;
            if (entersSpace && HasSpaceChanged()) Close();
        };
        engine::MessageBus::Get().Subscribe(MetaCore::Message::Type::InternalCoreEvent, {this, onCoreEvent},
                                            engine::Immediately);
    }
    void OnEnabled() override {
        m_space = CurrentSpaceId();
        // Only one side panel can be open, so close the last one.
        const engine::Ref<SidePanel> lastPanel = std::exchange(s_last, this);
        onOpened.Raise();
        if (lastPanel && lastPanel != this) lastPanel->Close();
    }

    BOOST_DESCRIBE_CLASS(SidePanel, (engine::Component), (inHeadset), (), ())

private:
    /// The side panel that was opened last. It may be closed by now.
    static inline engine::Ref<SidePanel> s_last;
    /// Id of the space where the panel was opened.
    uint64_t m_space = 0;
};

}  // namespace Hotfix
