#include "content/generators/figure/Bottoms.h"

#include <cmath>

#include "content/generators/figure/Tops.h"
#include "content/generators/shape/Noise.h"

namespace content {

namespace {

/// Returns the shape of skirts at waist and hips, where tops cover them. It lies close to the body, so that
/// every top fits over it.
Field SkirtWaist(const Model& m) {
    return SmoothUnion(0.03f, {Grow(m.body.torso, 0.004f), Grow(m.body.legs, 0.005f)});
}

/// Makes the two back pockets of trousers, each `aside` metres from the middle. `top` is the height of their
/// upper edge.
Garment SeatPockets(const Field& cloth, float top, float aside) {
    const Box box{{-0.16f, top - 0.12f, -0.18f}, {0.16f, top + 0.03f, -0.02f}};
    Garment pockets = ClothPatch(cloth, 0.0035f, box, [=](Vector3 p) {
        // Position relative to the middle of a pocket.
        const float x = std::fabs(p.x) - aside, y = p.y - top + 0.040f;
        const float belowPoint = std::fabs(x) * 0.5f - y - 0.044f;  // the lower edge runs to a point
        return std::max(RectangleDistance(x, y, 0.033f, 0.040f, 0.006f), belowPoint);
    });
    pockets.material = "Bottom";
    pockets.shade = {1.10f, 1.10f, 1.10f, 1};
    pockets.slot = Slot::Hips;
    return pockets;
}

/// Returns how thick legs are compared with a woman's.
float LegScale(const BodyMeasures& b) { return b.male ? 1.08f : 1.0f; }

/// Returns the legs of trousers. `width` is the additional room around the legs, in metres.
Field TrouserLegs(const BodyMeasures& b, float width) {
    const float leg = LegScale(b);
    const Field pair =
        Symmetric(SmoothTube({{b.leg + Vector3{0.002f, -0.03f, 0.003f}, 0.084f * leg},
                              {Lerp(b.leg, b.knee, 0.5f), 0.066f * leg + width},
                              {b.knee, 0.052f * leg + width},
                              {Lerp(b.knee, b.ankle, 0.45f) + Vector3{0, 0, -0.006f}, 0.049f * leg + width},
                              {b.ankle + Vector3{0, -0.05f, 0.003f}, 0.048f * leg + width}}),
                  0.002f);

    // Keep the trouser legs apart right below the crotch. Otherwise, wide legs would merge into one.
    const float crotch = b.leg.y - 0.078f;
    return SmoothIntersection(0.012f, pair, [=](Vector3 p) {
        // Half the width of the gap between the legs. Above the crotch, it is negative: there is no gap.
        const float halfGap = Lerp(-0.030f, 0.005f, SmoothStep(crotch + 0.020f, crotch - 0.025f, p.y)) +
                              0.006f * SmoothStep(crotch, crotch - 0.160f, p.y);
        return halfGap - std::fabs(p.x);
    });
}

/// Returns how wide shoes are compared with a woman's.
float ShoeScale(const BodyMeasures& b) { return b.male ? 1.12f : 1.0f; }

/// Returns a point on the right foot: `along` is 0 at the heel and 1 at the tip of the shoe, `x` is measured
/// from the middle of the foot, and `y` from the ground.
Vector3 PointOnFoot(const BodyMeasures& b, float along, float x, float y) {
    return {b.ankle.x + x + along * 0.010f, y, b.ankle.z - 0.045f + (b.foot + 0.045f) * along};
}

/// Returns the soles of both shoes: flat slices of the footprint, whose tips bend up a little.
Field Soles(const BodyMeasures& b) {
    const float tip = b.ankle.z + b.foot, scale = ShoeScale(b);
    // Heel, the narrow middle, the ball of the foot, the toes.
    const Field outline = SmoothTube({{PointOnFoot(b, 0.02f, 0, 0), 0.030f * scale},
                                      {PointOnFoot(b, 0.35f, 0.001f, 0), 0.030f * scale},
                                      {PointOnFoot(b, 0.68f, 0.003f, 0), 0.040f * scale},
                                      {PointOnFoot(b, 0.84f, -0.001f, 0), 0.034f * scale}});
    const Field footprint = [=](Vector3 p) { return outline({p.x, 0, p.z}); };
    // From the ground up to 27 mm, and 6 mm higher at the tip.
    const Field slice = [=](Vector3 p) {
        return std::fabs(p.y - 0.013f - 0.006f * SmoothStep(tip - 0.05f, tip, p.z)) - 0.014f;
    };
    return Symmetric(SmoothIntersection(0.018f, Grow(footprint, 0.0085f), slice), /*softness=*/0);
}

/// Returns the solid of both shoes above their soles, up to the ankles.
Field ShoeUppers(const BodyMeasures& b) {
    const float scale = ShoeScale(b);
    // Heel, instep, the ball of the foot, the toes.
    const Field foot = SmoothTube({{PointOnFoot(b, 0.06f, 0, 0.040f), 0.031f * scale},
                                   {PointOnFoot(b, 0.40f, 0, 0.046f), 0.032f * scale},
                                   {PointOnFoot(b, 0.66f, 0.002f, 0.032f), 0.034f * scale},
                                   {PointOnFoot(b, 0.86f, -0.001f, 0.027f), 0.030f * scale}});
    const Field ankle = Capsule(PointOnFoot(b, 0.10f, 0, 0.050f), b.ankle + Vector3{0, 0.014f, 0.002f},
                                0.032f * scale, 0.037f * scale);
    return Symmetric(SmoothUnion(0.03f, {foot, ankle}), /*softness=*/0);
}

/// Returns the tongues of both shoes. They lie on the instep, and end a little above the shoe.
Field ShoeTongues(const BodyMeasures& b, const Field& uppers) {
    const Vector3 ankle = b.ankle;
    const Field belowEnd = HalfSpace(ankle + Vector3{0, 0.018f, 0}, {0, 1, 0.18f});
    const Field outline = [=, foot = b.foot](Vector3 p) {
        // Position relative to the middle of the tongue, seen from above.
        const float x = p.x - ankle.x - 0.005f, z = p.z - ankle.z - foot * 0.40f;
        const float aboveSole = 0.03f - p.y;  // negative there
        return std::max({RectangleDistance(x, z, 0.015f, 0.042f, 0.010f), aboveSole, belowEnd(p)});
    };
    return Symmetric(SmoothIntersection(0.004f, Grow(uppers, 0.0055f), outline), /*softness=*/0);
}

}  // namespace

/// Makes the bare legs below the height `from`.
Garment BareLegs(const Model& m, float from) {
    return {.field = m.body.legs,
            .box = {{-0.20f, 0.01f, -0.12f}, {0.20f, from + 0.03f, 0.12f}},
            .keep = [=](Vector3 p) { return p.y - from; },
            .hem = 0,
            .triangles = 300,
            .longestEdge = [](Vector3) { return 0.055f; },
            .material = "Skin",
            .shade = SkinTone,
            .pattern = Pattern::Bottom};
}

/// Makes a skirt that falls in soft pleats from the hips to the height `hem`. `hemRadius` is its radius
/// there, `pleats` the number of pleats.
Garment Skirt(const Model& m, float hem, float hemRadius, float pleats) {
    const BodyMeasures& b = m.measures;
    const float waist = b.spine + 0.010f, hips = HemOfTops(b) - 0.008f;  // heights
    // The part below the hips.
    const Field bell = [=](Vector3 p) {
        constexpr float HipRadius = 0.128f;
        const float t = engine::Clamp01((hips - p.y) / (hips - hem));  // 0 at the hips, 1 at the hem
        const float angle = std::atan2(p.x, p.z);                      // around the body
        // The skirt widens quickly below the hips. The pleats get deeper towards the hem.
        const float radius = HipRadius + (hemRadius - HipRadius) * (1 - (1 - t) * (1 - t) * (1 - 0.5f * t)) +
                             0.012f * t * std::cos(pleats * angle);
        const float outside = std::hypot(p.x, (p.z + 0.006f) * 1.18f) - radius;
        // `outside` is measured horizontally, but the slanting cloth is closer.
        return std::max(outside * 0.75f, p.y - hips + 0.012f);
    };
    return {.field = SmoothUnion(0.025f, {bell, SkirtWaist(m)}),
            .box = {{-0.30f, hem - 0.03f, -0.27f}, {0.30f, waist + 0.02f, 0.27f}},
            .keep = KeepBetween(hem, waist),
            .hem = 0.030f,
            .triangles = 420,
            .material = "Bottom",
            .pattern = Pattern::Whole,
            .slot = Slot::Hips,
            .binding = Garment::Binding::Skirt};
}

/// Makes trousers. `width` is the additional room around the legs, in metres. `turnUps` adds turn-ups and
/// back pockets, as jeans have them.
std::vector<Garment> Trousers(const Model& m, float width, bool turnUps) {
    const BodyMeasures& b = m.measures;
    const float end = b.ankle.y + (turnUps ? 0.022f : 0.004f);
    const float waist = b.spine + (b.male ? -0.010f : 0.020f);
    const float covered = HemOfTops(b);  // tops cover the trousers above this height
    const Field legs = TrouserLegs(b, width);
    const Field smooth = SmoothUnion(0.03f, {Grow(m.body.torso, 0.004f), legs});
    const Field folded = Emboss(smooth, [=](Vector3 p) {
        // The folds are deepest around knees and ankles.
        const float atKnee = Falloff(p.y - b.knee.y, 0.09f), atAnkle = Falloff(p.y - end - 0.06f, 0.10f);
        const float slantingFolds = std::sin(p.y * 95 + 45 * p.z + 20 * std::fabs(p.x));  // from -1 to 1
        // Fade out the folds under tops and turn-ups. Otherwise, the trousers would poke through them.
        return (0.0034f * slantingFolds * std::max(atKnee * 0.7f, atAnkle) + 0.0025f * Noise(p * 14)) *
               SmoothStep(end + 0.035f, end + 0.060f, p.y) * SmoothStep(covered, covered - 0.04f, p.y);
    });

    std::vector<Garment> result;
    result.push_back({.field = folded,
                      .box = {{-0.20f, end - 0.03f, -0.18f}, {0.20f, waist + 0.02f, 0.18f}},
                      .keep = KeepBetween(end, waist),
                      .hem = 0.030f,  // deep enough to close the gap around the ankle
                      .triangles = 720,
                      .material = "Bottom",
                      .pattern = Pattern::Bottom});
    if (turnUps) {
        result.push_back(SeatPockets(folded, covered - 0.030f, 0.066f * LegScale(b)));
        // The turn-ups, 44 mm high.
        result.push_back({.field = Grow(legs, 0.005f),
                          .box = {{-0.20f, end - 0.03f, -0.12f}, {0.20f, end + 0.07f, 0.10f}},
                          .keep = [=](Vector3 p) { return std::fabs(p.y - end - 0.018f) - 0.022f; },
                          .cell = 0.006f,
                          .triangles = 150,
                          .longestEdge = [](Vector3) { return 0.042f; },
                          .material = "Bottom",
                          .shade = {1.25f, 1.25f, 1.25f, 1},
                          .pattern = Pattern::Bottom});
    }
    return result;
}

/// Makes shoes with white soles and tongues.
std::vector<Garment> Sneakers(const Model& m) {
    const BodyMeasures& b = m.measures;
    const Vector3 ankle = b.ankle;
    const float tip = ankle.z + b.foot;
    const Box bothShoes{{-ankle.x - 0.07f, -0.012f, ankle.z - 0.10f},
                        {ankle.x + 0.07f, ankle.y + 0.06f, tip + 0.03f}};
    // Makes a part of both shoes, such as their soles.
    const auto makePart = [&](const Field& field, size_t triangles, const char* material, float brightness) {
        return Garment{.field = field,
                       .box = bothShoes,
                       .cell = 0.005f,
                       .triangles = triangles,
                       .material = material,
                       .shade = {brightness, brightness, brightness * 0.97f, 1},  // slightly yellow
                       .pattern = Pattern::Shoes,
                       .binding = Garment::Binding::Foot};
    };

    // Cut the uppers off at the sole, and at the ankle, where the leg goes in.
    const Field uppers = ShoeUppers(b);
    const Field aboveSoles = SmoothIntersection(0.004f, uppers, HalfSpace({0, 0.012f, 0}, {0, -1, 0}));
    const Field shoes =
        SmoothIntersection(0.008f, aboveSoles, HalfSpace(ankle + Vector3{0, 0.012f, 0}, {0, 1, 0.18f}));
    return {makePart(shoes, 320, "Shoes", 1), makePart(Soles(b), 200, "Trim", 0.96f),
            makePart(ShoeTongues(b, uppers), 130, "Trim", 0.93f)};
}

/// Makes shorts that end just above the knee, with bare legs below.
std::vector<Garment> Shorts(const Model& m) {
    const float end = m.measures.knee.y + 0.055f;
    std::vector<Garment> result = Trousers(m, /*width=*/0.016f, /*turnUps=*/false);
    Garment& cloth = result.front();
    // Cut the trousers off above the knee.
    cloth.keep = [=, keepTrousers = cloth.keep](Vector3 p) { return std::max(keepTrousers(p), end - p.y); };
    cloth.hem = 0.020f;
    cloth.triangles = 420;
    result.push_back(BareLegs(m, end + 0.030f));  // they begin inside the shorts
    return result;
}

/// Makes joggers: trousers with a knitted band around the ankles.
std::vector<Garment> Joggers(const Model& m) {
    const float bandTop = m.measures.ankle.y + 0.030f;
    std::vector<Garment> result = Trousers(m, /*width=*/0.010f, /*turnUps=*/false);
    Garment& cloth = result.front();
    cloth.areas = {{.inside = [=](Vector3 p) { return p.y - bandTop; }, .shade = BandShade}};
    return result;
}

/// Makes boots that reach over the ankle.
std::vector<Garment> Boots(const Model& m) {
    const BodyMeasures& b = m.measures;
    // Take sneakers without the tongue, which comes last, and make their white sole dark.
    std::vector<Garment> result = Sneakers(m);
    result.pop_back();
    Garment& sole = result.back();
    sole.material = "Shoes";
    sole.shade = {0.55f, 0.53f, 0.50f, 1};

    // Add the shaft around the ankle.
    const float low = b.ankle.y - 0.012f, high = b.ankle.y + 0.075f;
    result.push_back({.field = Grow(m.body.legs, 0.0075f),
                      .box = {{-0.20f, low - 0.03f, -0.12f}, {0.20f, high + 0.03f, 0.10f}},
                      .keep = KeepBetween(low, high),
                      .hem = 0.010f,
                      .cell = 0.007f,
                      .triangles = 220,
                      .longestEdge = [](Vector3) { return 0.030f; },  // longer edges would cut into the leg
                      .material = "Shoes",
                      .pattern = Pattern::Shoes});
    return result;
}

}  // namespace content
