#pragma once

#include "outside/logic/hotfix/SpacePanel.h"

namespace Hotfix {

/// Opens the house wherever a space has seats for its guests, with a button to clap. See House.
class Theatre : public engine::Component {
public:
    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(Theatre, (engine::Component), (), (), ())

private:
    SpacePanel m_bar;
};

}  // namespace Hotfix
