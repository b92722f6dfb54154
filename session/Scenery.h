#pragma once

#include "engine/scene/AwaitableCallback.h"
#include "engine/scene/SceneObject.h"

namespace Hotfix {

/// Loads the pieces of a space: objects that aren't part of its scene, and are only loaded while the user is
/// near them. Loads the pieces of level 0 first, then those of level 1.
class Scenery : public engine::Component {
public:
    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(Scenery, (engine::Component), (), (), ())

private:
    engine::Task<> LoadPieces();

    engine::TaskHandle m_pieces;
    /// Called when all pieces near the user have loaded, up to the level that was started last.
    engine::AwaitableCallback<> m_onPiecesLoaded;
};

}  // namespace Hotfix
