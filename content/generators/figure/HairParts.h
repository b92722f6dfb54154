#pragma once

#include <vector>

#include "content/generators/figure/Locks.h"
#include "content/generators/shape/Noise.h"
#include "content/generators/shape/Polygonise.h"

namespace content {

/// Returns a number between -`by` and `by`, always the same one for the same `number`. It makes hair look
/// less regular.
inline float Jitter(int number, float by) {
    return (Random(static_cast<uint32_t>(number) + 900) * 2 - 1) * by;
}

/// Locks that hang side by side down the sides and the back of the head. All angles are in degrees.
struct HangingLocks {
    int count;
    float fromNose;            // angle from the nose to the first lock on each side
    float tipAngle;            // angle of the tips above the horizontal
    float width, tipLift;      // as in HairLock
    float tipLength = 0.024f;  // HairLock::ends
};
/// Adds hanging locks. Each begins on the far side of the crown, so that together they cover it.
void AddHangingLocks(std::vector<HairLock>& locks, const HangingLocks& row);

/// The HairLock::tipLift of short hair. It is negative, so that the tips of the locks end below the hair
/// around them. Otherwise, the tips would form a visible row of points.
constexpr float Sunk = -0.006f;

/// A row of locks over the forehead. All angles are in degrees.
struct Fringe {
    int count;
    float halfAngle;  // angle from the nose to the last lock on each side
    float tipAngle;   // angle of the middle tip above the horizontal; the outermost ones are 8 degrees lower
    float width;      // as in HairLock
};
void AddFringe(std::vector<HairLock>& locks, const Fringe& fringe);

/// Locks that are combed from the hairline to a knot, such as a bun or the beginning of a ponytail.
struct CombedLocks {
    int count;
    Bearing knot;
    float spread;      // degrees around the knot over which the tips are spread
    float width;       // as in HairLock
    int onlySide = 0;  // -1 for the left half of the head only, 1 for the right half, 0 for both
};
void AddCombedLocks(std::vector<HairLock>& locks, const CombedLocks& combed);

/// The cap: a layer of hair below the locks, which closes the gaps between them.
struct CapShape {
    Field faceOpening;  // the space that the cap leaves free for the face
    float lowerEdge;    // height of the lower edge, in metres and in head space
    size_t triangles;
    float belowLocks = 0;   // metres by which the cap is lowered, except at the crown
    Field fadeToSkin = {};  // for hair that ends at the nape: the skin, towards which the cap gets thinner
};

/// CapShape::belowLocks for hair that is combed back. If the cap weren't lower than the locks, patches of it
/// would show.
constexpr float BelowCombedLocks = 0.003f;

/// Returns the complete hair: the locks, which lie on the solid `hairVolume`, and the cap below them.
Surface MakeHair(const Field& hairVolume, const std::vector<HairLock>& locks, const CapShape& cap);

/// Returns the mesh of a solid piece of hair, such as a bun or a ponytail. `box`: a space around it.
Surface SolidHair(const Field& shape, Box box, size_t triangles);

}  // namespace content
