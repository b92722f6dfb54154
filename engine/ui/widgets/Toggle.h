#pragma once

#include "engine/ui/widgets/Selectable.h"

namespace engine::ui {

class ToggleGroup;

/// A switch that is on or off.
class Toggle : public Selectable, public ClickHandler {
public:
    /// Raised after the state has changed, by the user or by code.
    Event<bool> onValueChanged;

    bool IsOn() const { return isOn; }
    void SetIsOn(bool on) { Set(on, /*notify=*/true); }
    /// Like SetIsOn(), but doesn't raise onValueChanged, neither here nor for the other toggles of the group.
    /// Can also turn this toggle off if the group doesn't allow all toggles to be off.
    void SetIsOnWithoutNotify(bool on) { Set(on, /*notify=*/false); }
    ToggleGroup* Group() const { return group.Get(); }
    void SetGroup(ToggleGroup* value);

    void OnPointerClick(PointerData& data) override;

    BOOST_DESCRIBE_CLASS(Toggle, (Selectable), (onValueChanged, SetIsOn), (), (isOn, mark, group))

protected:
    void OnJoin() override;
    void OnLeave() override;

private:
    friend class ToggleGroup;

    void Set(bool on, bool notify);
    void TurnOffOthers(bool notify);
    void Flip();
    void UpdateMark();

    bool isOn = false;
    /// The object to show while the toggle is on.
    Ref<SceneObject> mark;
    Ref<ToggleGroup> group;
};

/// Keeps at most one of its toggles on.
class ToggleGroup : public Component {
public:
    /// Whether a click on the toggle that is on turns it off. Otherwise, it stays on until another one is
    /// turned on.
    bool allowSwitchOff = false;

    BOOST_DESCRIBE_CLASS(ToggleGroup, (Component), (allowSwitchOff), (), ())

private:
    friend class Toggle;
    std::vector<Ref<Toggle>> m_toggles;
};

}  // namespace engine::ui
