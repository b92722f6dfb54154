#include "content/generators/figure/Tops.h"

#include <algorithm>
#include <cmath>

#include "content/generators/shape/Noise.h"

namespace content {

void AddBand(std::vector<Area>& areas, const std::function<float(Vector3)>& side, float wide,
             const std::function<float(Vector3)>& within, const Area& look) {
    // A narrow band may lie between the vertices, and an area without any vertex in it gets lost. So add two
    // larger areas: one in the band's colour, which begins at the band's first edge, and over it one of plain
    // cloth, which begins at the second edge.
    areas.push_back({[=](Vector3 p) { return std::max(side(p), within(p)); }, look.material, look.shade});
    areas.push_back({[=](Vector3 p) { return std::max(side(p) + wide, within(p)); }, ""});
}

Box TopBox(const BodyMeasures& b, float low, float high, float wide) {
    return {{-wide, low, -0.24f}, {wide, b.headMiddle.y + high, 0.24f}};
}

Field AddFolds(const BodyMeasures& b, Field field, float strength) {
    const Vector3 elbow = b.Elbow(), arm = b.ArmDirection();
    return Emboss(std::move(field), [=](Vector3 p) {
        const Vector3 q{std::fabs(p.x), p.y, p.z};
        const float along = Dot(q - elbow, arm);  // metres from the elbow to the hand
        const float atElbow =
            Falloff(along, 0.085f) * SmoothStep(0.17f, 0.22f, q.x + (b.shoulder.y - q.y) * 0.1f);
        const float rings = std::sin(along * 115 + 70 * q.z) * atElbow;
        const float waves = Noise({q.x * 16 + q.y * 7, q.y * 9, q.z * 16 + 3});
        return strength * (0.0042f * rings + 0.0040f * waves * (1 - atElbow));
    });
}

Field GatherCloth(const BodyMeasures& b, Field field, float hem, float cuff, float band) {
    const Vector3 end = PointOnArm(b, cuff), arm = b.ArmDirection();
    return Emboss(std::move(field), [=](Vector3 p) {
        const Vector3 q{std::fabs(p.x), p.y, p.z};
        const bool isSleeve = q.x > 0.20f;
        // Make the sleeves tight at the cuffs. Let the cloth bulge right above cuffs and hem.
        if (isSleeve) {
            const float fromCuff = Dot(end - q, arm);
            return -0.0060f * SmoothStep(band + 0.010f, band - 0.004f, fromCuff) +
                   0.0050f * Falloff(fromCuff - band - 0.026f, 0.034f);
        }
        const float fromHem = p.y - hem;
        return 0.0090f * Falloff(fromHem - band - 0.024f, 0.040f);
    });
}

Vector3 PointOnArm(const BodyMeasures& b, float t) {
    const float elbow = b.upperArm / (b.upperArm + b.lowerArm);
    if (t < elbow) return Lerp(b.shoulder, b.Elbow(), t / elbow);
    return Lerp(b.Elbow(), b.Wrist(), (t - elbow) / (1 - elbow));
}

namespace {

Field Sleeves(const Model& m, const TopCut& cut) {
    const BodyMeasures& b = m.measures;
    const float wide = b.male ? 1.16f : 1.0f, extra = cut.sleeveWidth;
    return Symmetric(SmoothTube({{b.shoulder + Vector3{-0.016f, b.male ? -0.017f : -0.004f, 0},
                                  0.038f * wide + extra * 0.8f},
                                 {PointOnArm(b, 0.25f), 0.040f * wide + extra * 1.1f},
                                 {b.Elbow(), 0.034f * wide + extra * 1.2f},
                                 {PointOnArm(b, 0.80f), 0.031f * wide + extra * 1.2f},
                                 {b.Wrist() + b.ArmDirection() * 0.03f, 0.024f * wide + extra * 0.8f}}),
                     0);
}

}  // namespace

Field TopField(const Model& m, const TopCut& cut) {
    const BodyMeasures& b = m.measures;
    const float middle = (b.hips + b.chest) * 0.5f;
    const Vector3 drape = b.male ? Vector3{0.140f, 0.24f, 0.096f} : Vector3{0.104f, 0.18f, 0.080f};
    const Field loose = Ellipsoid({0, middle, -0.002f}, drape + Vector3{cut.waist, 0, cut.waist});
    const Field trunk =
        SmoothUnion(0.05f, {Grow(m.body.torso, cut.thick), loose, Grow(m.body.legs, cut.thick + 0.007f)});
    const Field collar =
        Capsule({0, b.neck - 0.06f, -0.018f}, {0, b.neck + 0.05f, -0.008f}, 0.056f, 0.044f + cut.thick);
    return SmoothUnion(0.045f, {trunk, Sleeves(m, cut), collar});
}

std::function<float(Vector3)> TopRegion(const Model& m, const TopCut& cut) {
    const BodyMeasures& b = m.measures;
    const Vector3 end = PointOnArm(b, cut.sleeve), arm = b.ArmDirection();
    const float neck = b.head.neck * b.headScale + cut.neck;
    const bool hasCollar = cut.collar > 0;

    // Each of the values below is positive where cloth is cut off.
    return [=](Vector3 p) {
        const Vector3 q{std::fabs(p.x), p.y, p.z};
        // Cut off each sleeve at a plane across the arm. This plane also goes through the hips, so only cut
        // beyond the shoulder.
        const float sleeve = std::min(Dot(q - end, arm), q.x - b.shoulder.x - 0.035f);
        const float hem = std::min(cut.hem - p.y, 0.24f - q.x);  // doesn't cut sleeves, which hang lower

        const float fromNeck = std::hypot(p.x, p.z + 0.012f);
        const float inside = std::min(neck - fromNeck, p.y - b.neck + 0.09f);  // where the neck is
        float top;
        if (hasCollar) {
            top = std::min(p.y - b.neck - cut.collar + 0.30f * (p.z + 0.02f), 0.080f - fromNeck);
        } else {
            // Make an open neckline lower in front than at the back, and keep the shoulders covered.
            const float front = (p.z + 0.012f) / std::max(fromNeck, 0.01f);
            top = std::min(neck + 0.019f + (front > 0 ? 0.018f : -0.010f) * front * front - fromNeck,
                           p.y - b.neck + 0.12f);
        }
        return std::max({hem, sleeve, inside, top});
    };
}

std::function<float(Vector3)> CuffRegion(const BodyMeasures& b, Vector3 from) {
    const Vector3 arm = b.ArmDirection();
    return [=](Vector3 p) {
        const Vector3 q{std::fabs(p.x), p.y, p.z};
        return std::max(Dot(from - q, arm), 0.19f - q.x);
    };
}

Garment ClothPatch(const Field& under, float thick, Box box, std::function<float(Vector3)> outline) {
    return {.field = Grow(under, thick),
            .box = box,
            .keep = std::move(outline),
            .hem = thick + 0.003f,
            .cell = 0.005f,
            .triangles = 110,
            .material = "Top"};
}

Vector3 PointOnFront(const Field& cloth, Vector2 at) {
    // Start in front of the figure, and approach the cloth in steps.
    Vector3 position{at.x, at.y, 0.25f};
    for (int i = 0; i < 60; ++i) position.z -= cloth(position) * 0.8f;
    return position;
}

Garment Buttons(const Field& cloth, const std::vector<Vector2>& places, Box box, float radius) {
    std::vector<Field> buttons;
    for (const Vector2 at : places)
        buttons.push_back(Ellipsoid(PointOnFront(cloth, at), {radius, radius, 0.0055f}));
    const size_t triangles = 22 * places.size();
    return {.field =
                [buttons = std::move(buttons)](Vector3 p) {
                    float nearest = 1;
                    for (const Field& button : buttons) nearest = std::min(nearest, button(p));
                    return nearest;
                },
            .box = box,
            .cell = 0.0035f,
            .triangles = triangles,
            .material = "Top",
            .shade = {0.42f, 0.40f, 0.38f, 1}};
}

Garment Collar(const Model& m, const TopCut& cut, const Field& top) {
    const BodyMeasures& b = m.measures;
    const float inner = b.head.neck * b.headScale + cut.neck;
    return {.field = Grow(top, 0.0075f),
            .box = {{-0.14f, b.neck - 0.12f, -0.13f}, {0.14f, b.neck + 0.08f, 0.14f}},
            .keep =
                [=, open = TopRegion(m, cut)](Vector3 p) {
                    // The collar is widest at its two points in front, and open between them.
                    const float x = std::fabs(p.x), turn = std::atan2(x, p.z + 0.012f);
                    const float reach =
                        std::max(inner + 0.034f, 0.090f) + 0.022f * Falloff(turn - 0.42f, 0.42f);
                    const float opening =
                        p.z > 0 ? 0.70f * std::max(b.neck - 0.004f - p.y, 0.0f) - 0.001f - x : -1.0f;
                    // Let the collar stand 12 mm higher around the neck than the cloth to which it is sewn.
                    return std::max({open(p) - 0.012f, p.y - b.neck - 0.030f,
                                     std::hypot(p.x, p.z + 0.012f) - reach, opening});
                },
            .hem = 0.011f,
            .cell = 0.006f,
            .triangles = 150,
            .longestEdge = [](Vector3) { return 0.030f; },
            .material = "Top",
            .shade = {0.92f, 0.92f, 0.92f, 1}};
}

}  // namespace content
