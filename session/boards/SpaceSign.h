#pragma once

#include <cstdint>

#include "engine/scene/MessageBus.h"
#include "engine/scene/SceneObject.h"

namespace Hotfix {

/// Takes the user to another space when it is tapped.
class SpaceSign : public engine::Component {
public:
    /// The user has asked to go to that space.
    static constexpr engine::Topic<uint64_t> Chosen{"space_chosen"};

    /// As the world knows the space.
    uint64_t space = 0;

    void Go();

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(SpaceSign, (engine::Component), (space), (), ())
};

}  // namespace Hotfix
