#pragma once

#include "engine/scene/SceneObject.h"

namespace Telvo::APPFramework::InputSDK {

class Hand;

/// Prevents hands from touching its object and the objects below it.
class IgnoreHovering : public engine::Component {
public:
    /// The hand that can't touch the objects; null means all hands.
    engine::Ref<Hand> onlyIgnoreHand;
    bool Ignore = true;

    BOOST_DESCRIBE_CLASS(IgnoreHovering, (engine::Component), (onlyIgnoreHand, Ignore), (), ())
};

}  // namespace Telvo::APPFramework::InputSDK
