#pragma once

#include "session/SpacePanel.h"

namespace Hotfix {

/// Sends an Usher wherever a space has seats for its guests, and gives those who sit there buttons: to clap,
/// to leave, and to choose what the screen shows.
class Theatre : public engine::Component {
public:
    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(Theatre, (engine::Component), (), (), ())

private:
    SpacePanel m_bar;
};

}  // namespace Hotfix
