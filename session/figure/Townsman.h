#pragma once

#include "session/figure/Figure.h"

namespace Hotfix {

/// A resident of the town whom no user plays. Shows the resident's name, which the server sends, above the
/// head. A child object has the Figure.
class Townsman : public engine::Component {
public:
    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(Townsman, (engine::Component), (), (), ())

private:
    void ShowName(uint64_t id);
};

}  // namespace Hotfix
