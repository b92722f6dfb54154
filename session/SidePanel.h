#pragma once

#include <utility>

#include "engine/ui/RectangleTransform.h"
#include "engine/ui/widgets/Selectable.h"

namespace Hotfix {

/// The card of a view at the user's side: one is open at a time, and whichever opens closes the one before.
///
/// The content part "SidePanel" has it. With a headset on nobody sees two views beside each other, so the
/// menu's list and the guide are side panels there, too.
class SidePanel : public engine::Component {
public:
    /// One has opened.
    static inline engine::Event<> onOpened;
    /// Closes it; without one its button "Close" does.
    engine::Delegate<void()> close;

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

    void OnEnabled() override {
        const engine::Ref<SidePanel> before = std::exchange(s_last, this);
        onOpened.Raise();
        if (!before || before == this || !before->ActiveAndEnabled()) return;
        if (before->close) return before->close();
        before->Owner().Find("Close")->GetComponent<engine::ui::Button>()->onClick.Raise();
    }

    BOOST_DESCRIBE_CLASS(SidePanel, (engine::Component), (), (), ())

private:
    static inline engine::Ref<SidePanel> s_last;
};

}  // namespace Hotfix
