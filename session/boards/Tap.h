#pragma once

#include "engine/base/Event.h"
#include "engine/scene/SceneObject.h"

namespace Hotfix {

/// Raises onTap when the user taps the object's collider. If the finger moves before it's lifted, it turns
/// the view instead.
class Tap : public engine::Component {
public:
    engine::Event<> onTap;

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(Tap, (engine::Component), (onTap), (), ())

private:
    engine::Task<> AwaitRelease();
};

}  // namespace Hotfix
