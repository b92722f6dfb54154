#pragma once

#include "engine/scene/SceneObject.h"

namespace Hotfix {

/// A street lamp that a tap switches on and off.
class Lamp : public engine::Component {
public:
    /// Adds this component to all street lamps in the loaded scenes. Lamps without a collider can't be
    /// tapped.
    static void AddToStreetLamps();

    bool IsOn() const { return m_isOn; }
    void Toggle();

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(Lamp, (engine::Component), (), (), ())

private:
    bool m_isOn = true;
};

}  // namespace Hotfix
