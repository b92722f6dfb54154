#pragma once

#include "engine/scene/Transform.h"

namespace engine {

/// Lists the transforms that have moved. Physics and drawing need these lists, since both keep copies of
/// positions.
///
/// Physics and drawing each register the transforms that they need, and clear their own list after processing
/// it. A transform that moves several times is usually listed only once. It's listed again if its world
/// matrix was read in between.
class MoveTracker {
public:
    static void TrackForPhysics(Transform& transform) { transform.m_physicsListens = true; }
    static std::vector<Ref<Transform>>& MovedForPhysics();

    /// Registers the transform for drawing: `number` is added to MovedForDrawing() whenever the transform
    /// moves, and when it is destroyed. The number 0 ends the registration.
    static void TrackForDrawing(Transform& transform, uint32_t number) { transform.m_drawingNumber = number; }
    static uint32_t DrawingNumber(const Transform& transform) { return transform.m_drawingNumber; }
    static std::vector<uint32_t>& MovedForDrawing();
    /// Adds the transform's number to MovedForDrawing(). Called when the transform has moved or is destroyed,
    /// and when something else has changed that drawing needs, such as the layer.
    static void MarkForDrawing(const Transform& transform) {
        if (transform.m_drawingNumber != 0) MovedForDrawing().push_back(transform.m_drawingNumber);
    }
};

}  // namespace engine
