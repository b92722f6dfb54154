#pragma once

#include "engine/base/Event.h"
#include "engine/scene/Tween.h"
#include "engine/ui/events/Handlers.h"
#include "engine/ui/widgets/Image.h"

namespace engine::ui {

enum class SelectionState { Normal = 0, Highlighted = 1, Pressed = 2, Selected = 3, Disabled = 4 };

/// Multiplies the colour of a control's graphic while a state holds.
struct StateColours {
    Paint normal, highlighted{{0.93f, 0.94f, 0.96f, 1}}, pressed{{0.84f, 0.86f, 0.9f, 1}}, selected;
    Paint disabled{{1, 1, 1, 0.4f}};
    /// Seconds from one to the next.
    float fade = 0.1f;
};
BOOST_DESCRIBE_STRUCT(StateColours, (), (normal, highlighted, pressed, selected, disabled, fade))

/// Takes the place of a control's sprite while a state holds; none leaves it as it is.
struct StateSprites {
    Asset<Sprite> highlighted, pressed, selected, disabled;
};
BOOST_DESCRIBE_STRUCT(StateSprites, (), (highlighted, pressed, selected, disabled))

/// The base of everything that can be pressed: it shows whether a pointer is over it, holds it, or may not.
///
/// A press selects it, so that keys go there.
class Selectable : public Component,
                   public EnterHandler,
                   public ExitHandler,
                   public DownHandler,
                   public UpHandler,
                   public SelectHandler,
                   public DeselectHandler {
public:
    /// Whether it acts. Apart from Enabled(), which takes it out of the frame altogether.
    bool Interactable() const { return interactable; }
    void SetInteractable(bool value);
    /// Also asks the canvas groups above.
    bool IsInteractable() const;

    /// What shows the states; none means the graphic beside it.
    Graphic* Target() const;
    void SetTarget(Graphic* graphic) { target = graphic; }
    StateColours colours;
    StateSprites sprites;

    SelectionState State() const { return m_state; }
    void Select();
    /// Shows the state that holds now, after a change from outside.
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
    /// Shows a state. Runs when it changes and when the control is enabled.
    virtual void OnStateChanged(SelectionState state, bool instant);
    virtual SelectionState CurrentState() const;

    bool interactable = true;
    Ref<Graphic> target;

private:
    SelectionState m_state = SelectionState::Normal;
    /// How many pointers are over it, and how many hold it.
    int m_inside = 0, m_held = 0;
    bool m_selected = false;
    TweenHandle m_fade;
};

class Button : public Selectable, public ClickHandler {
public:
    Event<> onClick;

    /// As a click does, unless it may not act. Raise onClick to reach the handlers in any case.
    void Press();

    void OnPointerClick(PointerData& data) override;

    BOOST_DESCRIBE_CLASS(Button, (Selectable), (onClick, Press), (), ())
};

/// Tells whoever listens of presses on its object, without being a control. Assign an event to replace all
/// listeners.
class PressTrigger : public Component, public DownHandler, public UpHandler, public ClickHandler {
public:
    Event<PointerData&> onDown, onUp, onClick;

    void OnPointerDown(PointerData& data) override { onDown.Raise(data); }
    void OnPointerUp(PointerData& data) override { onUp.Raise(data); }
    void OnPointerClick(PointerData& data) override { onClick.Raise(data); }

    BOOST_DESCRIBE_CLASS(PressTrigger, (Component), (onDown, onUp, onClick), (), ())
};

}  // namespace engine::ui
