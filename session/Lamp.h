#pragma once

#include "engine/scene/SceneObject.h"

namespace Hotfix {

/// A street lamp that a tap switches on and off.
class Lamp : public engine::Component {
public:
    /// All street lamps of the loaded scenes.
    static void WireUp();

    bool IsOn() const { return m_isOn; }
    void Switch();

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(Lamp, (engine::Component), (), (), ())

private:
    bool m_isOn = true;
};

}  // namespace Hotfix
