#pragma once

#include "content/generators/figure/HeadShape.h"

namespace content {

/// A direction from the centre of the hair, in degrees. `up` is its angle above the horizontal. `round` is 0
/// at the nose and 90 at the right ear (x > 0).
struct Bearing {
    float round, up;
};

/// A lock of hair. It lies on a solid with the shape of the whole hair, runs from the direction `from` to the
/// direction `to`, and ends in a fine tip.
struct HairLock {
    Bearing from, to;
    float width = 0.012f;  // half the width, in metres
    float tipLift = 0;     // height of the tip above that solid, in metres
    float bend = 0;        // degrees by which the middle swings sideways
    float thick = 0.0050f;
    float root = 0.45f;   // width at the root, as a share of `width`
    float ends = 0.030f;  // length of the fine tip, in metres
};

/// Returns the skull without ears and neck, `thickness` metres larger: the basic shape on which hair lies.
Field Scalp(float thickness);
/// Returns a layer over forehead and temples, `thickness` metres above the skin. Join it to the solid of the
/// hair: forehead and temples stand out from Scalp(), so their skin would poke through the hair at the
/// hairline.
Field ForeheadLayer(float thickness);
/// Returns the space that hair leaves free for the face: everything in front of the ears and below the height
/// `hairline`. `width` is about half the width of this space.
Field FaceWindow(float hairline, float width);

/// Returns the mesh of all locks, which lie on the surface of `volume`. Each lock is a little higher or lower
/// than its neighbours, and has no triangles on the side towards the head.
Surface MakeLocks(const Field& volume, const std::vector<HairLock>& locks);
/// Returns the cap: a layer of hair below the locks, which closes the gaps between them. It has the shape of
/// `volume`, but is a little smaller and leaves `face` free. It ends at the height `low` and lies close to
/// the skin at its edges.
///
/// If `skin` is given, the cap gets thinner down the neck, as short hair does. Otherwise, it ends in a
/// straight line, as if it was cut around a bowl.
Surface HairCap(const Field& volume, const Field& face, float low, size_t triangles, const Field& skin = {});

}  // namespace content
