#pragma once

#include "content/generators/figure/HeadShape.h"

namespace content {

/// A direction from the middle of the hair in degrees: `round` from the nose towards x > 0, `up` from the
/// horizon.
struct Bearing {
    float round, up;
};

/// A strand as a shape: it follows the volume of the hair from one bearing to another and frays into fine
/// ends.
struct Lock {
    Bearing from, to;
    float width = 0.012f;  // half of it, in metres
    float lift = 0;        // how far its tip stands off the volume
    float bow = 0;         // degrees by which its middle swings sideways
    float thick = 0.0050f;
    float root = 0.45f;   // how wide it begins
    float ends = 0.030f;  // how long its fine ends are
};

/// The skull without ears and neck, `thickness` metres larger: what hair lies on.
Field Scalp(float thickness);
/// Forehead and temples, which stand out from the skull: at the hairline, skin would come through.
Field OverBrow(float thickness);
/// What a face keeps free of hair: everything in front of the ears and below the hairline.
Field FaceWindow(float hairline, float width);

/// All locks, each lying a little higher or lower than its neighbours; open towards the head.
Surface MakeLocks(const Field& volume, const std::vector<Lock>& locks);
/// What closes the gaps between the locks: the volume itself, a little smaller, without the face. It ends
/// `low` metres above the origin and lies close to the skin at its edges.
///
/// With the skin of a head it runs out on the neck, as short hair does: without, it ends like a bowl.
Surface HairCap(const Field& volume, const Field& face, float low, size_t triangles, const Field& skin = {});

}  // namespace content
