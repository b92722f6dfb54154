#pragma once

#include "engine/base/Event.h"
#include "engine/scene/Tween.h"
#include "engine/ui/events/Handlers.h"
#include "engine/ui/widgets/Image.h"

namespace engine::ui {

enum class SelectionState { Normal = 0, Highlighted = 1, Pressed = 2, Selected = 3, Disabled = 4 };

/// Colours that a control's graphic is multiplied by, one for each state.
struct StateColours {
    ThemeColour normal, highlighted{{0.93f, 0.94f, 0.96f, 1}}, pressed{{0.84f, 0.86f, 0.9f, 1}}, selected;
    ThemeColour disabled{{1, 1, 1, 0.4f}};
    /// Duration of the change from one colour to the next, in seconds.
    float fade = 0.1f;
};
BOOST_DESCRIBE_STRUCT(StateColours, (), (normal, highlighted, pressed, selected, disabled, fade))

/// The sprite that a control shows in each state. Null means the control's normal sprite.
struct StateSprites {
    Asset<Sprite> highlighted, pressed, selected, disabled;
};
BOOST_DESCRIBE_STRUCT(StateSprites, (), (highlighted, pressed, selected, disabled))

/// Base class of all controls. It shows whether a pointer is over the control, whether it's pressed, and
/// whether it's disabled.
///
/// A press also selects the control, so that it receives keys.
class Selectable : public Component,
                   public EnterHandler,
                   public ExitHandler,
                   public DownHandler,
                   public UpHandler,
                   public SelectHandler,
                   public DeselectHandler {
public:
    /// Whether the control reacts to the user. If not, it looks disabled. Don't confuse this with Enabled(),
    /// which turns the component off completely.
    bool Interactable() const { return interactable; }
    void SetInteractable(bool value);
    /// Returns whether this control and all canvas groups above it are interactable.
    bool IsInteractable() const;

    /// The graphic whose colour and sprite show the control's state. By default, the one on the same object.
    Graphic* Target() const;
    void SetTarget(Graphic* graphic) { target = graphic; }
    StateColours colours;
    StateSprites sprites;

    SelectionState State() const { return m_state; }
    void Select();
    /// Updates State(), and shows it if it has changed. Call this when something that the state depends on
    /// has changed, such as the result of IsInteractable(). With `instant`, shows the state in any case, and
    /// the colour doesn't fade.
    void RefreshState(bool instant = false);

    void OnPointerEnter(PointerData& data) override;
    void OnPointerExit(PointerData& data) override;
    void OnPointerDown(PointerData& data) override;
    void OnPointerUp(PointerData& data) override;
    void OnSelect(EventData& data) override;
    void OnDeselect(EventData& data) override;

    BOOST_DESCRIBE_CLASS(Selectable, (Component), (colours, sprites), (interactable, target), ())

protected:
    void OnJoin() override;
    void OnLeave() override;
    /// Shows `state` by changing the colour and the sprite of Target(). With `instant`, the colour doesn't
    /// fade. Called when the state changes, and when the control is enabled.
    virtual void OnStateChanged(SelectionState state, bool instant);
    virtual SelectionState ComputeState() const;

    bool interactable = true;
    Ref<Graphic> target;

private:
    SelectionState m_state = SelectionState::Normal;
    /// Number of pointers that are over the control, and of those that press it.
    int m_hoveringPointers = 0, m_pressingPointers = 0;
    bool m_selected = false;
    TweenHandle m_fade;
};

class Button : public Selectable, public ClickHandler {
public:
    Event<> onClick;

    /// Does the same as a click: raises onClick if the button is interactable. To call the handlers in any
    /// case, raise onClick yourself.
    void Press();

    void OnPointerClick(PointerData& data) override;

    BOOST_DESCRIBE_CLASS(Button, (Selectable), (onClick, Press), (), ())
};

/// Raises events when its object is pressed, released or clicked. Unlike a control, it can't be selected and
/// shows no states. To replace all listeners of one of these events, assign a new event to it.
class PressTrigger : public Component, public DownHandler, public UpHandler, public ClickHandler {
public:
    Event<PointerData&> onDown, onUp, onClick;

    void OnPointerDown(PointerData& data) override { onDown.Raise(data); }
    void OnPointerUp(PointerData& data) override { onUp.Raise(data); }
    void OnPointerClick(PointerData& data) override { onClick.Raise(data); }

    BOOST_DESCRIBE_CLASS(PressTrigger, (Component), (onDown, onUp, onClick), (), ())
};

}  // namespace engine::ui
