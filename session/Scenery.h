#pragma once

#include "engine/scene/Answer.h"
#include "engine/scene/SceneObject.h"

namespace Hotfix {

/// What stands in a space beside its scene: lets its pieces come in two levels, the nearer first.
class Scenery : public engine::Component {
public:
    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(Scenery, (engine::Component), (), (), ())

private:
    engine::Task<> ShowPieces();

    engine::TaskHandle m_pieces;
    /// The pieces of the level that was started last are there.
    engine::Answer<> m_loaded;
};

}  // namespace Hotfix
