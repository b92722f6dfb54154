#pragma once

#include "engine/scene/Transform.h"

namespace engine {

/// Which transforms have moved, for physics and drawing, which keep a picture of their own of where things
/// stand.
///
/// Each says whose moves it wants to hear of, and empties its list once it has caught up. A move stands there
/// once until the transform's matrix is read again.
class Moves {
public:
    static void TellPhysics(Transform& transform) { transform.m_physicsListens = true; }
    static std::vector<Ref<Transform>>& ForPhysics();

    /// Drawing knows a transform by a number, also when it ends. 0 tells nothing.
    static void TellDrawing(Transform& transform, uint32_t number) { transform.m_drawingNumber = number; }
    static uint32_t DrawingNumber(const Transform& transform) { return transform.m_drawingNumber; }
    static std::vector<uint32_t>& ForDrawing();
    /// It has moved or ended, or something else that drawing looks at is another one.
    static void NoteForDrawing(const Transform& transform) {
        if (transform.m_drawingNumber != 0) ForDrawing().push_back(transform.m_drawingNumber);
    }
};

}  // namespace engine
