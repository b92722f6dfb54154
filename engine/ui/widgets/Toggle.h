#pragma once

#include "engine/ui/widgets/Selectable.h"

namespace engine::ui {

class ToggleGroup;

/// A switch that is on or off.
class Toggle : public Selectable, public ClickHandler {
public:
    /// After the state changed, whoever changed it.
    Event<bool> onValueChanged;

    bool IsOn() const { return isOn; }
    void SetIsOn(bool on) { Set(on, true); }
    /// Tells neither the listeners nor those of others in the group.
    void SetIsOnWithoutNotify(bool on) { Set(on, false); }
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
    void Flip();
    void ShowMark();

    bool isOn = false;
    /// Shown while it is on.
    Ref<SceneObject> mark;
    Ref<ToggleGroup> group;
};

/// Keeps at most one of its toggles on.
class ToggleGroup : public Component {
public:
    /// A click on the one that is on turns it off.
    bool allowSwitchOff = false;

    BOOST_DESCRIBE_CLASS(ToggleGroup, (Component), (allowSwitchOff), (), ())

private:
    friend class Toggle;
    std::vector<Ref<Toggle>> m_toggles;
};

}  // namespace engine::ui
