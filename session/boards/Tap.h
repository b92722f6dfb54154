#pragma once

#include "engine/base/Event.h"
#include "engine/scene/SceneObject.h"

namespace Hotfix {

/// Hears taps on its object's collider. A finger that has moved on before it let go turns the view instead.
class Tap : public engine::Component {
public:
    engine::Event<> onTap;

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(Tap, (engine::Component), (onTap), (), ())

private:
    engine::Task<> AwaitRelease();
};

}  // namespace Hotfix
