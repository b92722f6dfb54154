#pragma once

#include "content/generators/figure/Garment.h"

namespace content {

// What everything with sleeves is made from.

/// Knitted bands and seams: the same cloth, a little darker.
inline constexpr Colour Deep{0.80f, 0.80f, 0.80f, 1};

/// Where things are sewn together.
inline const Area Seam{{}, "", {0.50f, 0.50f, 0.50f, 1}};

/// A line or a stripe `wide` metres broad along the border where `side` turns below zero, as far as `within`
/// is.
void AddBand(std::vector<Area>& areas, const std::function<float(Vector3)>& side, float wide,
             const std::function<float(Vector3)>& within, const Area& look);

struct TopCut {
    float thick = 0.010f;
    float hem = 0;     // height of its lower edge
    float waist = 0;   // how much it fills the waist
    float sleeve = 1;  // 1 ends at the wrist, 0.3 is a short one
    float sleeveWidth = 0.010f;
    float neck = 0.006f;  // room around the neck
    float collar = 0;     // how far its upper edge lies above the collarbones
};

/// What a top may fill.
Box Around(const Build& b, float low, float high, float wide);
/// A place on the arm: 0 the shoulder, 0.52 the elbow, 1 the wrist.
Vector3 OnArm(const Build& b, float t);
/// Goes on below the hem and beyond the cuffs; KeepTop() ends it there.
Field Top(const Model& m, const TopCut& cut);
std::function<float(Vector3)> KeepTop(const Model& m, const TopCut& cut);
/// Below zero on the sleeves from a place on the arm on.
std::function<float(Vector3)> Cuffs(const Build& b, Vector3 from);
/// Cloth gathers at the elbows and lies in soft, slanting waves elsewhere.
Field Folded(const Build& b, Field field, float strength);
/// Held together by knitted bands of this width at hem and cuffs.
Field Gathered(const Build& b, Field field, float hem, float cuff, float band);
/// A flat piece on top of a garment where the outline is below zero.
Garment Patch(const Field& under, float thick, Box box, std::function<float(Vector3)> outline);
/// Where a solid's front lies.
Vector3 OnFront(const Field& cloth, Vector2 at);
/// Sewn onto the front of a solid.
Garment Buttons(const Field& cloth, const std::vector<Vector2>& places, Box box, float radius);
/// Of a shirt: lies on its shoulders.
Garment Collar(const Model& m, const TopCut& cut, const Field& top);

}  // namespace content
