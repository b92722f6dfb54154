#pragma once

#include "engine/base/Event.h"
#include "engine/scene/SceneObject.h"
#include "engine/ui/events/Handlers.h"

namespace Telvo::Zuzi::QEL::UI::Protocol {

/// The layer of the UI in which a view is shown. UIManager has a container for each layer.
enum class UIMode : int32_t {
    Interactive = -2,
    Background = -1,
    Panel = 0,
    Window = 1,
    /// Toasts.
    Tips = 2,
    /// Floating views.
    Suspension = 3
};
BOOST_DESCRIBE_ENUM(UIMode, Interactive, Background, Panel, Window, Tips, Suspension)

/// How the UI stays in front of the user in a headset. Location2Dof: always at eye height. Location3Dof: also
/// when the user looks up or down. Location6Dof: not at all, the UI stays where it is.
BOOST_DEFINE_ENUM_CLASS(VRUILocationType, Location2Dof, Location3Dof, Location6Dof)

/// Settings that decide how a window covers or hides other windows.
struct WindowConf {
    /// Windows with a higher layer are drawn over those with a lower one.
    int32_t layer = 0;
    /// When a window opens, it hides the window below it if its own `attack` is greater than the `defend` of
    /// that window.
    int32_t attack = 1, defend = 0;
    /// Set to true when the window opens, and to false when HideWindow() closes it or another window hides
    /// it. Stays false when a hidden window reappears.
    bool show = false;

    bool Show() const { return show; }
    void SetShow(bool value) { show = value; }
};
BOOST_DESCRIBE_STRUCT(WindowConf, (), (layer, attack, defend, show))

/// Makes its object a view that UIManager can open and close. Every window, panel, toast and floating view
/// has this component on its root object.
class BaseUI : public engine::Component, public engine::ui::EnterHandler, public engine::ui::ExitHandler {
public:
    /// For scripts. The client itself doesn't read this.
    bool playerCanMove = true;
    /// Whether there's a backdrop behind the view while it's the top window. Has no effect in a headset.
    bool hasModel = true;
    UIMode uiMode = UIMode::Panel;
    /// Raised by OutSideClick().
    engine::Event<> onOutsideClick;
    /// How the UI stays in front of the user in a headset. Whichever BaseUI was opened last decides this for
    /// the whole UI.
    VRUILocationType VRUiLocationType = VRUILocationType::Location2Dof;
    /// Whether this panel opens in the wrist menu instead of the panel layer.
    bool isSocketPanel = false;
    WindowConf windowConf;
    bool isPointerInside = false;

    void OnPointerEnter(engine::ui::PointerData& data) override;
    void OnPointerExit(engine::ui::PointerData& data) override;
    /// Despite its name, called when the user presses a controller's select button while a pointer is over
    /// the view.
    virtual void OutSideClick() { onOutsideClick.Raise(); }
    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(BaseUI, (engine::Component),
                         (playerCanMove, hasModel, uiMode, onOutsideClick, VRUiLocationType, isSocketPanel,
                          windowConf),
                         (), ())

protected:
    void OnLeave() override {
        isPointerInside = false;
        m_pointers = 0;
    }

private:
    /// Number of pointers that are over the view.
    int m_pointers = 0;
};

}  // namespace Telvo::Zuzi::QEL::UI::Protocol
