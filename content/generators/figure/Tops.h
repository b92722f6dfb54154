#pragma once

#include "content/generators/figure/Garment.h"

namespace content {

// Building blocks for clothes with sleeves.

/// Vertex colour of knitted bands, such as cuffs: it makes them a little darker than the rest of the garment.
inline constexpr Colour BandShade{0.80f, 0.80f, 0.80f, 1};

/// The `look` of seams, for AddBand(): a dark line in the garment's own material.
inline const Area Seam{{}, "", {0.50f, 0.50f, 0.50f, 1}};

/// Adds a coloured band, such as a seam, to the areas of a garment. `fromEdge` returns the distance from the
/// band's first edge, negative on the band. `width` is in metres. The band shows only where `within` is
/// negative, too.
void AddBand(std::vector<Area>& areas, const std::function<float(Vector3)>& fromEdge, float width,
             const std::function<float(Vector3)>& within, const Area& look);

/// The cut of a top, such as a shirt. All values except `sleeve` are in metres.
struct TopCut {
    float thick = 0.010f;  // distance from the skin to the outside of the cloth
    float hem = 0;         // height of the lower edge
    float waist = 0;       // additional room at the waist
    float sleeve = 1;      // length of the sleeves: 1 ends at the wrist, 0.3 is short
    float sleeveWidth = 0.010f;
    float neck = 0.006f;  // room around the neck
    float collar = 0;     // height above the collarbones; 0 for an open neckline
};

/// Returns the height to which tops reach down.
float HemOfTops(const BodyMeasures& b);
/// Returns a box around a top, such as a shirt. `low`: height of its lower side; `high`: height of its upper
/// side, relative to the middle of the head; `wide`: half of its width.
Box TopBox(const BodyMeasures& b, float low, float high, float wide);
/// Returns a position on the arm: `t` is 0 at the shoulder, 0.52 at the elbow and 1 at the wrist.
Vector3 PointOnArm(const BodyMeasures& b, float t);
/// Returns the solid of a top, such as a shirt. It continues below the hem and beyond the cuffs; cut it off
/// with TopRegion().
Field TopField(const Model& m, const TopCut& cut);
/// Returns a function for Garment::keep, which cuts a top off at its hem, cuffs and neckline.
std::function<float(Vector3)> TopRegion(const Model& m, const TopCut& cut);
/// Returns a function that is negative on both sleeves between `from`, a position on the right arm, and the
/// hands.
std::function<float(Vector3)> CuffRegion(const BodyMeasures& b, Vector3 from);
/// Adds folds to a top: rings around the elbows, and soft, slanting waves everywhere else.
Field AddFolds(const BodyMeasures& b, Field field, float strength);
/// Shapes a top as if knitted bands held it together at hem and cuffs. `hem`: height of the hem. `cuff`:
/// position of the cuffs on the arms, like `t` in PointOnArm().
Field GatherCloth(const BodyMeasures& b, Field field, float hem, float cuff, float bandWidth);
/// Makes a flat piece of cloth, `thick` metres thick, that lies on the solid `under` where `outline` is
/// negative.
Garment ClothPatch(const Field& under, float thick, Box box, std::function<float(Vector3)> outline);
/// Returns the point on the front of the solid `cloth` that has the x and y of `at`.
Vector3 PointOnFront(const Field& cloth, Vector2 at);
/// Makes buttons on the front of the solid `cloth`. `places`: x and y of each button.
Garment Buttons(const Field& cloth, const std::vector<Vector2>& places, Box box, float radius);
/// Makes the collar of a shirt. It lies on the shoulders of `top`.
Garment Collar(const Model& m, const TopCut& cut, const Field& top);

}  // namespace content
