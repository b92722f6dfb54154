#pragma once

#include "engine/base/Event.h"
#include "engine/scene/SceneObject.h"
#include "engine/ui/events/Handlers.h"

namespace Telvo::Zuzi::QEL::UI::Protocol {

/// The layer of the UI root that a view belongs to.
enum class UIMode : int32_t {
    Interactive = -2,
    Background = -1,
    Panel = 0,
    Window = 1,
    Tips = 2,
    Suspension = 3
};
BOOST_DESCRIBE_ENUM(UIMode, Interactive, Background, Panel, Window, Tips, Suspension)

/// How the UI follows the headset: at eye height, where the head looks, or not at all.
BOOST_DEFINE_ENUM_CLASS(VRUILocationType, Location2Dof, Location3Dof, Location6Dof)

/// How a window stands among others.
struct WindowConf {
    /// Higher ones draw above lower ones.
    int32_t layer = 0;
    /// A window hides the one below it when its attack is greater than that one's defend.
    int32_t attack = 1, defend = 0;
    /// The window stack shows it.
    bool show = false;

    bool Show() const { return show; }
    void SetShow(bool value) { show = value; }
};
BOOST_DESCRIBE_STRUCT(WindowConf, (), (layer, attack, defend, show))

/// Every window, panel, toast and floating view has one on its root; UIManager opens and closes by it.
class BaseUI : public engine::Component, public engine::ui::EnterHandler, public engine::ui::ExitHandler {
public:
    bool playerCanMove = true;
    /// On phones and desktops a backdrop lies behind it while it's the top window.
    bool hasModel = true;
    UIMode uiMode = UIMode::Panel;
    engine::Event<> onOutsideClick;
    /// Counts for the whole UI while this is the view opened last.
    VRUILocationType VRUiLocationType = VRUILocationType::Location2Dof;
    /// Belongs to the wrist menu.
    bool isSocketPanel = false;
    WindowConf windowConf;
    bool isPointerInside = false;

    void OnPointerEnter(engine::ui::PointerData& data) override;
    void OnPointerExit(engine::ui::PointerData& data) override;
    /// A controller's select button went down while it pointed here.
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
    int m_pointers = 0;
};

}  // namespace Telvo::Zuzi::QEL::UI::Protocol
