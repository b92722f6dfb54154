#pragma once

#include "session/SpacePanel.h"

namespace Hotfix {

/// Adds an Usher to every space with seats. In such a space, also shows buttons with which the user can clap,
/// leave, and choose what the screen shows.
class Theatre : public engine::Component {
public:
    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(Theatre, (engine::Component), (), (), ())

private:
    SpacePanel m_bar;
};

}  // namespace Hotfix
