#pragma once

#include "engine/scene/SceneObject.h"

namespace Telvo::APPFramework::InputSDK {

class Hand;

/// Keeps hands from touching its object and what is below it.
class IgnoreHovering : public engine::Component {
public:
    /// None means every hand.
    engine::Ref<Hand> onlyIgnoreHand;
    bool Ignore = true;

    BOOST_DESCRIBE_CLASS(IgnoreHovering, (engine::Component), (onlyIgnoreHand, Ignore), (), ())
};

}  // namespace Telvo::APPFramework::InputSDK
