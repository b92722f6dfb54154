#pragma once

#include "session/figure/Figure.h"

namespace Hotfix {

/// Somebody of the town whom no user plays. The name that the world has for him stands above his figure,
/// which is below his object.
class Townsman : public engine::Component {
public:
    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(Townsman, (engine::Component), (), (), ())

private:
    void Introduce(uint64_t id);
};

}  // namespace Hotfix
