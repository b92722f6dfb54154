#pragma once

#include <cstdint>

#include "engine/scene/MessageBus.h"
#include "engine/scene/SceneObject.h"

namespace Hotfix {

/// A sign that takes the user to another space when they tap it.
class SpaceSign : public engine::Component {
public:
    /// Posted when the user wants to go to another space. The payload is the id of that space.
    static constexpr engine::Topic<uint64_t> Chosen{"space_chosen"};

    /// The server's id of the space to which the sign leads.
    uint64_t space = 0;

    /// Asks the server to let the user into the sign's space. If the server refuses, shows a toast.
    void EnterSpace();

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(SpaceSign, (engine::Component), (space), (), ())
};

}  // namespace Hotfix
