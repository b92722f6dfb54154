#include "content/generators/figure/Tops.h"

#include <algorithm>
#include <cmath>

#include "content/generators/shape/Noise.h"

namespace content {

/// Adds a coloured band, such as a seam, to the areas of a garment. `fromEdge`: distance from the band's
/// first edge, negative on the band. The band shows only where `within` is negative.
void AddBand(std::vector<Area>& areas, const std::function<float(Vector3)>& fromEdge, float width,
             const std::function<float(Vector3)>& within, const Area& look) {
    // A narrow band may lie between the vertices, and an area without any vertex in it gets lost. So add two
    // larger areas: one in the band's colour, which begins at the band's first edge, and over it one of plain
    // cloth, which begins at the second edge.
    areas.push_back({[=](Vector3 p) { return std::max(fromEdge(p), within(p)); }, look.material, look.shade});
    constexpr const char* PlainCloth = "";  // the garment's own material
    areas.push_back({[=](Vector3 p) { return std::max(fromEdge(p) + width, within(p)); }, PlainCloth});
}

/// Returns the height to which tops reach down.
float HemOfTops(const BodyMeasures& b) { return b.hips - 0.005f; }

Box TopBox(const BodyMeasures& b, float low, float high, float wide) {
    return {{-wide, low, -0.24f}, {wide, b.headMiddle.y + high, 0.24f}};
}

/// Adds folds to a top: rings around the elbows, and soft, slanting waves everywhere else.
Field AddFolds(const BodyMeasures& b, Field field, float strength) {
    const Vector3 elbow = b.Elbow(), arm = b.ArmDirection();
    return Emboss(std::move(field), [=](Vector3 p) {
        const Vector3 onRight = MirrorToRight(p);
        const float fromElbow = Dot(onRight - elbow, arm);  // in metres, positive towards the hand
        // 1 at the elbow, 0 far from it. The second factor is 0 on the trunk, which is beside the elbow.
        const float atElbow = Falloff(fromElbow, 0.085f) *
                              SmoothStep(0.17f, 0.22f, onRight.x + (b.shoulder.y - onRight.y) * 0.1f);
        const float rings = std::sin(fromElbow * 115 + 70 * onRight.z) * atElbow;
        const float waves = Noise({onRight.x * 16 + onRight.y * 7, onRight.y * 9, onRight.z * 16 + 3});
        return strength * (0.0042f * rings + 0.0040f * waves * (1 - atElbow));
    });
}

/// Shapes a top as if knitted bands held it together at hem and cuffs. `hem`: height of the hem. `cuff`:
/// position of the cuffs on the arms, from 0 (shoulder) to 1 (wrist).
Field GatherCloth(const BodyMeasures& b, Field field, float hem, float cuff, float bandWidth) {
    const Vector3 sleeveEnd = PointOnArm(b, cuff), arm = b.ArmDirection();
    return Emboss(std::move(field), [=](Vector3 p) {
        const Vector3 onRight = MirrorToRight(p);
        const bool isSleeve = onRight.x > 0.20f;
        // Make the sleeves tight at the cuffs. Let the cloth bulge right above cuffs and hem.
        if (isSleeve) {
            const float fromEnd = Dot(sleeveEnd - onRight, arm);
            const float tightening = -0.0060f * SmoothStep(bandWidth + 0.010f, bandWidth - 0.004f, fromEnd);
            const float bulge = 0.0050f * Falloff(fromEnd - bandWidth - 0.026f, 0.034f);
            return tightening + bulge;
        }
        const float fromHem = p.y - hem;
        return 0.0090f * Falloff(fromHem - bandWidth - 0.024f, 0.040f);
    });
}

/// Returns a position on the right arm: `t` is 0 at the shoulder and 1 at the wrist.
Vector3 PointOnArm(const BodyMeasures& b, float t) {
    const float elbow = b.upperArm / (b.upperArm + b.lowerArm);
    if (t < elbow) return Lerp(b.shoulder, b.Elbow(), t / elbow);
    return Lerp(b.Elbow(), b.Wrist(), (t - elbow) / (1 - elbow));
}

namespace {

/// Returns the solids of both sleeves, from inside the shoulders to a little beyond the wrists.
Field Sleeves(const Model& m, const TopCut& cut) {
    const BodyMeasures& b = m.measures;
    const float armScale = b.male ? 1.16f : 1.0f, room = cut.sleeveWidth;
    // The positions and radii along the right sleeve.
    return Symmetric(SmoothTube({{b.shoulder + Vector3{-0.016f, b.male ? -0.017f : -0.004f, 0},
                                  0.038f * armScale + room * 0.8f},
                                 {PointOnArm(b, 0.25f), 0.040f * armScale + room * 1.1f},
                                 {b.Elbow(), 0.034f * armScale + room * 1.2f},
                                 {PointOnArm(b, 0.80f), 0.031f * armScale + room * 1.2f},
                                 {b.Wrist() + b.ArmDirection() * 0.03f, 0.024f * armScale + room * 0.8f}}),
                     /*softness=*/0);
}

}  // namespace

/// Returns the solid of a top, which continues below the hem and beyond the cuffs. TopRegion() cuts it off.
Field TopField(const Model& m, const TopCut& cut) {
    const BodyMeasures& b = m.measures;
    // Let the cloth hang down straight from the chest, instead of following the waist.
    const float waistHeight = (b.hips + b.chest) * 0.5f;
    const Vector3 radii = b.male ? Vector3{0.140f, 0.24f, 0.096f} : Vector3{0.104f, 0.18f, 0.080f};
    const Field loose = Ellipsoid({0, waistHeight, -0.002f}, radii + Vector3{cut.waist, 0, cut.waist});
    const Field trunk =
        SmoothUnion(0.05f, {Grow(m.body.torso, cut.thick), loose, Grow(m.body.legs, cut.thick + 0.007f)});
    const Field collar =
        Capsule({0, b.neck - 0.06f, -0.018f}, {0, b.neck + 0.05f, -0.008f}, 0.056f, 0.044f + cut.thick);
    return SmoothUnion(0.045f, {trunk, Sleeves(m, cut), collar});
}

/// Returns a function for Garment::keep, which cuts a top off at its hem, cuffs and neckline.
std::function<float(Vector3)> TopRegion(const Model& m, const TopCut& cut) {
    const BodyMeasures& b = m.measures;
    const Vector3 sleeveEnd = PointOnArm(b, cut.sleeve), arm = b.ArmDirection();
    const float neckRadius = b.head.neck * b.headScale + cut.neck;
    const bool hasCollar = cut.collar > 0;

    // Each of the values below is positive where cloth is cut off.
    return [=](Vector3 p) {
        const Vector3 onRight = MirrorToRight(p);
        // Cut off each sleeve at a plane across the arm. This plane also goes through the hips, so only cut
        // beyond the shoulder.
        const float sleeve = std::min(Dot(onRight - sleeveEnd, arm), onRight.x - b.shoulder.x - 0.035f);
        // Don't cut the sleeves at the hem, since they hang lower.
        const float hem = std::min(cut.hem - p.y, 0.24f - onRight.x);

        const float fromNeck = DistanceFromNeck(p);
        const float holeForNeck = std::min(neckRadius - fromNeck, p.y - b.neck + 0.09f);
        float neckline;
        if (hasCollar) {
            neckline = std::min(p.y - b.neck - cut.collar + 0.30f * (p.z + 0.02f), 0.080f - fromNeck);
        } else {
            // Make an open neckline lower in front than at the back, and keep the shoulders covered.
            const float front = (p.z + 0.012f) / std::max(fromNeck, 0.01f);  // 1 in front, -1 at the back
            neckline =
                std::min(neckRadius + 0.019f + (front > 0 ? 0.018f : -0.010f) * front * front - fromNeck,
                         p.y - b.neck + 0.12f);
        }
        return std::max({hem, sleeve, holeForNeck, neckline});
    };
}

/// Returns a function that is negative on both sleeves between `from`, a position on the right arm, and the
/// hands.
std::function<float(Vector3)> CuffRegion(const BodyMeasures& b, Vector3 from) {
    const Vector3 arm = b.ArmDirection();
    return [=](Vector3 p) {
        const Vector3 onRight = MirrorToRight(p);
        // The second value is positive on the trunk, to leave it out.
        return std::max(Dot(from - onRight, arm), 0.19f - onRight.x);
    };
}

/// Makes a flat piece of cloth that lies on the solid `under` where `outline` is negative.
Garment ClothPatch(const Field& under, float thick, Box box, std::function<float(Vector3)> outline) {
    return {.field = Grow(under, thick),
            .box = box,
            .keep = std::move(outline),
            .hem = thick + 0.003f,  // reaches down to `under`
            .cell = 0.005f,
            .triangles = 110,
            .material = "Top"};
}

/// Returns the point on the front of the solid `cloth` that has the x and y of `at`.
Vector3 PointOnFront(const Field& cloth, Vector2 at) {
    // Start in front of the figure, and approach the cloth in steps. They are shorter than the distance that
    // `cloth` returns, because it may be slightly too large.
    Vector3 position{at.x, at.y, 0.25f};
    for (int i = 0; i < 60; ++i) position.z -= cloth(position) * 0.8f;
    return position;
}

/// Makes buttons on the front of the solid `cloth`. `places`: x and y of each button.
Garment Buttons(const Field& cloth, const std::vector<Vector2>& places, Box box, float radius) {
    std::vector<Field> buttons;
    for (const Vector2 at : places)
        buttons.push_back(Ellipsoid(PointOnFront(cloth, at), {radius, radius, 0.0055f}));
    constexpr size_t TrianglesPerButton = 22;
    const size_t triangles = TrianglesPerButton * places.size();
    return {.field =
                [buttons = std::move(buttons)](Vector3 p) {
                    float distance = 1;  // to the nearest button
                    for (const Field& button : buttons) distance = std::min(distance, button(p));
                    return distance;
                },
            .box = box,
            .cell = 0.0035f,
            .triangles = triangles,
            .material = "Top",
            .shade = {0.42f, 0.40f, 0.38f, 1}};
}

/// Makes the collar of a shirt. It lies on the shoulders of `top`.
Garment Collar(const Model& m, const TopCut& cut, const Field& top) {
    const BodyMeasures& b = m.measures;
    const float neckRadius = b.head.neck * b.headScale + cut.neck;
    return {.field = Grow(top, 0.0075f),
            .box = {{-0.14f, b.neck - 0.12f, -0.13f}, {0.14f, b.neck + 0.08f, 0.14f}},
            .keep =
                [=, topRegion = TopRegion(m, cut)](Vector3 p) {
                    // The collar is widest at its two points in front, and has a gap between them.
                    const float x = std::fabs(p.x), angleFromFront = std::atan2(x, p.z + 0.012f);
                    const float widest = std::max(neckRadius + 0.034f, 0.090f) +
                                         0.022f * Falloff(angleFromFront - 0.42f, 0.42f);
                    const float gap =
                        p.z > 0 ? 0.70f * std::max(b.neck - 0.004f - p.y, 0.0f) - 0.001f - x : -1.0f;
                    // Cut the cloth off where one of these values is positive. The collar stands 12 mm higher
                    // around the neck than the top to which it is sewn.
                    return std::max(
                        {topRegion(p) - 0.012f, p.y - b.neck - 0.030f, DistanceFromNeck(p) - widest, gap});
                },
            .hem = 0.011f,
            .cell = 0.006f,
            .triangles = 150,
            .longestEdge = [](Vector3) { return 0.030f; },
            .material = "Top",
            .shade = {0.92f, 0.92f, 0.92f, 1}};
}

}  // namespace content
