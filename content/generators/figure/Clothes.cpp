#include "content/generators/figure/Clothes.h"

#include <cmath>

#include "content/generators/figure/Outerwear.h"
#include "content/generators/figure/Tops.h"
#include "content/generators/shape/Noise.h"

namespace content {

namespace {

/// Returns the distance from (x, y) to a rectangle around the origin, negative inside. `round`: radius of its
/// corners.
float RectangleDistance(float x, float y, float halfWidth, float halfHeight, float round) {
    const float dx = std::fabs(x) - halfWidth + round, dy = std::fabs(y) - halfHeight + round;
    return std::hypot(std::max(dx, 0.0f), std::max(dy, 0.0f)) + std::min(std::max(dx, dy), 0.0f) - round;
}

/// Returns arms and hands as one solid. Bare arms and hands are both made from it, so that no seam shows at
/// the wrist.
Field ArmsAndHands(const Model& m) {
    return SmoothUnion(0.020f, {Symmetric(HandField(m.measures), 0), m.body.arms});
}

Garment Hands(const Model& m) {
    const BodyMeasures& b = m.measures;
    const Vector3 tip = FromHand(b, {0.17f, 0, 0});

    // Make the wrist thinner towards the arm, so that it ends hidden inside the arm or sleeve.
    const Field hands = Emboss(ArmsAndHands(m), [=](Vector3 p) {
        const Vector3 onRight{std::fabs(p.x), p.y, p.z};
        const float aboveWrist = Dot(b.Wrist() - onRight, b.ArmDirection());
        return -0.003f * SmoothStep(0.004f, 0.034f, aboveWrist);
    });
    return {.field = hands,
            .box = {{-tip.x - 0.05f, tip.y - 0.03f, -0.10f}, {tip.x + 0.05f, b.Wrist().y + 0.045f, 0.14f}},
            .cell = 0.0034f,
            .triangles = 680,
            .material = "Skin",
            .shade = SkinTone,
            .pattern = Pattern::Hands,
            .binding = Garment::Binding::Hand};
}

/// Makes a pullover with a knitted band, `band` metres wide, at hem and cuffs.
Garment KnittedTop(const Model& m, const TopCut& cut, float band) {
    const BodyMeasures& b = m.measures;
    const Vector3 cuff = PointOnArm(b, cut.sleeve) - b.ArmDirection() * band;
    const Field cloth = AddFolds(b, TopField(m, cut), 1.0f);
    const bool isBandTight = band > 0.02f;  // narrower bands are plain hems
    return {.field = isBandTight ? GatherCloth(b, cloth, cut.hem, cut.sleeve, band) : cloth,
            .box = TopBox(b, cut.hem - 0.03f, -0.05f, b.Wrist().x + 0.08f),
            .keep = TopRegion(m, cut),
            .hem = 0.026f,
            .triangles = 800,
            .material = "Top",
            .areas = {{[=](Vector3 p) { return std::max(p.y - cut.hem - band, std::fabs(p.x) - 0.24f); }, "",
                       BandShade},
                      {CuffRegion(b, cuff), "", BandShade}},
            .pattern = Pattern::Top};
}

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

/// Returns the shape of skirts at waist and hips, where tops cover them. It lies close to the body, so that
/// every top fits over it.
Field SkirtWaist(const Model& m) {
    return SmoothUnion(0.03f, {Grow(m.body.torso, 0.004f), Grow(m.body.legs, 0.005f)});
}

/// Returns the height to which tops reach down.
float HemOfTops(const BodyMeasures& b) { return b.hips - 0.005f; }

/// Makes a skirt that falls in soft pleats from the hips to the height `hem`. `wide` is its radius there,
/// `pleats` the number of pleats.
Garment Skirt(const Model& m, float hem, float wide, float pleats) {
    const BodyMeasures& b = m.measures;
    const float waist = b.spine + 0.010f, start = HemOfTops(b) - 0.008f;
    const Field bell = [=](Vector3 p) {
        const float t = engine::Clamp01((start - p.y) / (start - hem));  // 0 at the hips, 1 at the hem
        const float turn = std::atan2(p.x, p.z);
        // The skirt widens quickly below the hips. The pleats get deeper towards the hem.
        const float radius = 0.128f + (wide - 0.128f) * (1 - (1 - t) * (1 - t) * (1 - 0.5f * t)) +
                             0.012f * t * std::cos(pleats * turn);
        return std::max((std::hypot(p.x, (p.z + 0.006f) * 1.18f) - radius) * 0.75f, p.y - start + 0.012f);
    };
    return {.field = SmoothUnion(0.025f, {bell, SkirtWaist(m)}),
            .box = {{-0.30f, hem - 0.03f, -0.27f}, {0.30f, waist + 0.02f, 0.27f}},
            .keep = [=](Vector3 p) { return std::max(hem - p.y, p.y - waist); },
            .hem = 0.030f,
            .triangles = 420,
            .material = "Bottom",
            .pattern = Pattern::Whole,
            .slot = Slot::Hips,
            .binding = Garment::Binding::Skirt};
}

/// Makes the hood of the hoodie `top`. It lies on the back, its rim around the neck.
Garment Hood(const BodyMeasures& b, const Field& top) {
    const float y = b.neck, w = b.male ? 1.15f : 1.0f;
    const Field rim = Symmetric(SmoothTube({{PointOnFront(top, {0, y - 0.064f}), 0.013f},
                                            {PointOnFront(top, {0.045f * w, y - 0.032f}), 0.017f},
                                            {{0.076f * w, y + 0.004f, 0.006f}, 0.021f},
                                            {{0.062f * w, y + 0.016f, -0.058f * w}, 0.026f},
                                            {{0, y + 0.012f, -0.085f * w}, 0.030f}}),
                                0.004f);

    // The rest of the hood is wide at the shoulders and narrows to a soft tip. It has a fold where it bends.
    const Quaternion leaning = Quaternion::Euler({-12, 0, 0});
    const Field sack =
        SmoothUnion(0.060f, {Ellipsoid({0, y - 0.038f, -0.092f * w}, {0.112f * w, 0.064f, 0.044f}, leaning),
                             Ellipsoid({0, y - 0.096f, -0.098f * w}, {0.078f * w, 0.072f, 0.034f}, leaning)});
    const Field hood = Emboss(SmoothUnion(0.050f, {rim, sack}), [=](Vector3 p) {
        const float bend = p.y - y + 0.030f + 3.0f * p.x * p.x;
        return p.z < -0.02f ? -0.0060f * Falloff(bend, 0.022f) : 0.0f;
    });

    // A seam runs down the middle of the back.
    std::vector<Area> seam;
    AddBand(
        seam, [](Vector3 p) { return p.x - 0.0018f; }, 0.0036f, [](Vector3 p) { return p.z + 0.05f; },
        {{}, "", {0.76f, 0.76f, 0.76f, 1}});
    return {.field = hood,
            .box = {{-0.15f, y - 0.21f, -0.20f}, {0.15f, y + 0.07f, 0.14f}},
            .cell = 0.005f,
            .triangles = 440,
            .material = "Top",
            .shade = {0.94f, 0.94f, 0.94f, 1},
            .areas = std::move(seam)};
}

/// Makes the pocket on the front of the solid `cloth`. It narrows towards its upper edge.
Garment BellyPocket(const BodyMeasures& b, const Field& cloth) {
    const float middle = b.hips + 0.103f;
    const Box box{{-0.12f, middle - 0.09f, 0.02f}, {0.12f, middle + 0.09f, 0.20f}};
    Garment pocket = ClothPatch(cloth, 0.006f, box, [=](Vector3 p) {
        const float halfWidth = 0.086f - 0.35f * std::max(p.y - middle, 0.0f);
        return RectangleDistance(p.x, p.y - middle, halfWidth, 0.055f, 0.012f);
    });
    pocket.shade = {0.92f, 0.92f, 0.92f, 1};
    return pocket;
}

std::vector<Garment> Hoodie(const Model& m) {
    const BodyMeasures& b = m.measures;
    const TopCut cut{.thick = 0.015f,
                     .hem = HemOfTops(b),
                     .waist = 0.018f,
                     .sleeve = 0.97f,
                     .sleeveWidth = 0.015f,
                     .neck = 0.010f};
    const Garment pullover = KnittedTop(m, cut, 0.045f);
    return {pullover, Hood(b, TopField(m, cut)), BellyPocket(b, pullover.field)};
}

/// Returns the darker band along an open neckline.
Area NeckBand(const Model& m, const TopCut& cut) {
    return {[=, keep = TopRegion(m, cut), low = m.measures.neck - 0.13f](Vector3 p) {
                return std::max({-0.012f - keep(p), low - p.y, std::fabs(p.x) - 0.13f});
            },
            "", BandShade};
}

/// Returns a function for Garment::longestEdge. It keeps the triangles small around the lowest point of the
/// neckline, because the edge of the cloth and the edges between colours are curved there.
std::function<float(Vector3)> NecklineEdgeLength(const BodyMeasures& b) {
    const Vector3 lowest{0, b.neck - 0.080f, 0.090f};
    return [=](Vector3 p) { return Distance(p, lowest) < 0.055f ? 0.018f : 0.100f; };
}

std::vector<Garment> TeeShirt(const Model& m) {
    const BodyMeasures& b = m.measures;
    const TopCut cut{.thick = 0.012f,
                     .hem = HemOfTops(b) + 0.012f,
                     .waist = 0.010f,
                     .sleeve = 0.36f,
                     .sleeveWidth = 0.013f,
                     .neck = 0.010f};
    std::vector<Garment> result;
    result.push_back({.field = AddFolds(b, TopField(m, cut), 0.8f),
                      .box = TopBox(b, cut.hem - 0.03f, -0.05f, b.Elbow().x + 0.08f),
                      .keep = TopRegion(m, cut),
                      .triangles = 480,
                      .longestEdge = NecklineEdgeLength(b),
                      .material = "Top",
                      .areas = {NeckBand(m, cut)},
                      .pattern = Pattern::Top});

    // The bare arms, which begin inside the sleeves.
    const Vector3 start = PointOnArm(b, 0.28f);
    result.push_back({.field = ArmsAndHands(m),
                      .box = {{-b.Wrist().x - 0.05f, b.Wrist().y - 0.04f, -0.08f},
                              {b.Wrist().x + 0.05f, b.shoulder.y, 0.09f}},
                      .keep =
                          [=](Vector3 p) {
                              const Vector3 q{std::fabs(p.x), p.y, p.z};
                              return std::max(Dot(start - q, b.ArmDirection()),
                                              Dot(q - b.Wrist(), b.ArmDirection()));
                          },
                      .hem = 0,
                      .triangles = 230,
                      .longestEdge = [](Vector3) { return 0.050f; },
                      .material = "Skin",
                      .shade = SkinTone,
                      .pattern = Pattern::Top});
    return result;
}

std::vector<Garment> Sweater(const Model& m) {
    const BodyMeasures& b = m.measures;
    const TopCut cut{.thick = 0.013f,
                     .hem = HemOfTops(b) + 0.010f,
                     .waist = 0.012f,
                     .sleeve = 0.98f,
                     .sleeveWidth = 0.011f,
                     .neck = 0.004f,
                     .collar = 0.042f};
    return {KnittedTop(m, cut, 0.035f)};
}

/// Returns a function that is negative on sleeves.
std::function<float(Vector3)> SleeveRegion(const BodyMeasures& b) {
    const float armhole = b.shoulder.x - 0.010f;
    return [=](Vector3 p) { return armhole - std::fabs(p.x) - (p.y - b.shoulder.y) * 0.15f; };
}

/// Makes a knitted vest without sleeves over a white shirt.
std::vector<Garment> Vest(const Model& m) {
    const BodyMeasures& b = m.measures;
    const TopCut cut{.thick = 0.013f,
                     .hem = HemOfTops(b) + 0.010f,
                     .waist = 0.010f,
                     .sleeve = 0.97f,
                     .sleeveWidth = 0.010f,
                     .neck = 0.006f,
                     .collar = 0.012f};
    Garment vest = KnittedTop(m, cut, 0.030f);

    // The white shirt shows at the sleeves, and in the vest's opening at the neck. Keep the triangles small
    // around this opening.
    const float deep = b.neck - 0.135f;  // height of the opening's lowest point
    const Colour white{0.97f, 0.96f, 0.94f, 1};
    vest.areas.push_back({SleeveRegion(b), "Trim", white});
    vest.areas.push_back(
        {[=](Vector3 p) { return std::max(std::fabs(p.x) - 0.44f * (p.y - deep), -p.z); }, "Trim", white});
    vest.longestEdge = [=](Vector3 p) {
        const bool isBehindOrAside = p.z < 0 || std::fabs(p.x) > 0.10f;
        if (isBehindOrAside) return 0.085f;
        const bool isAtOpening = std::fabs(p.x) < 0.06f && p.y > deep - 0.03f;
        return isAtOpening ? 0.026f : 0.05f;
    };

    std::vector<Garment> result{vest};
    result.push_back(Collar(m, cut, TopField(m, cut)));
    result.back().material = "Trim";
    return result;
}

/// Makes a shirt with long sleeves and stripes around the chest.
std::vector<Garment> Stripes(const Model& m) {
    const BodyMeasures& b = m.measures;
    const TopCut cut{.thick = 0.012f,
                     .hem = HemOfTops(b) + 0.012f,
                     .waist = 0.010f,
                     .sleeve = 0.95f,
                     .sleeveWidth = 0.011f,
                     .neck = 0.010f};
    Garment shirt = KnittedTop(m, cut, 0.010f);
    shirt.areas = {NeckBand(m, cut)};
    shirt.longestEdge = NecklineEdgeLength(b);
    const auto sleeve = SleeveRegion(b);
    for (const float up : {0.110f, 0.045f, -0.020f})
        AddBand(
            shirt.areas, [=](Vector3 p) { return p.y - b.chest - up; }, 0.032f,
            [=](Vector3 p) { return -sleeve(p); }, {{}, "Trim", {0.95f, 0.94f, 0.91f, 1}});
    return {shirt};
}

/// Makes a buttoned shirt with a collar.
std::vector<Garment> Shirt(const Model& m) {
    const BodyMeasures& b = m.measures;
    const TopCut cut{.thick = 0.012f,
                     .hem = HemOfTops(b) + 0.008f,
                     .waist = 0.012f,
                     .sleeve = 0.97f,
                     .sleeveWidth = 0.010f,
                     .neck = 0.006f,
                     .collar = 0.012f};
    const Field top = TopField(m, cut);
    Garment shirt = KnittedTop(m, cut, 0.010f);

    // The cuffs, and the strip of cloth with the buttons, are a little darker.
    shirt.areas = {{CuffRegion(b, PointOnArm(b, 0.84f)), "", {0.90f, 0.90f, 0.90f, 1}}};
    AddBand(
        shirt.areas, [](Vector3 p) { return p.x - 0.014f; }, 0.028f,
        [](Vector3 p) { return std::max(-p.z, std::fabs(p.x) - 0.10f); }, {{}, "", {0.88f, 0.88f, 0.88f, 1}});
    std::vector<Garment> result{shirt};
    result.push_back(Collar(m, cut, top));

    std::vector<Vector2> places;
    for (int i = 0; i < 4; ++i)
        places.push_back({0, Lerp(cut.hem + 0.05f, b.neck - 0.10f, static_cast<float>(i) / 3)});
    result.push_back(
        Buttons(top, places, {{-0.03f, cut.hem, 0.02f}, {0.03f, b.neck - 0.05f, 0.22f}}, 0.0062f));
    result.back().shade = {0.60f, 0.58f, 0.55f, 1};
    return result;
}

/// Makes an open jacket over a shirt. If `brightSleeves` is true, the jacket's sleeves have a colour of their
/// own.
std::vector<Garment> Jacket(const Model& m, bool brightSleeves) {
    const BodyMeasures& b = m.measures;
    const TopCut inner{.thick = 0.011f, .hem = HemOfTops(b) + 0.025f, .sleeve = 0.3f, .neck = 0.007f};
    const TopCut outer{.thick = 0.020f,
                       .hem = HemOfTops(b) + 0.006f,
                       .waist = 0.020f,
                       .sleeve = 0.97f,
                       .sleeveWidth = 0.014f,
                       .neck = 0.012f,
                       .collar = 0.012f};
    const auto keepInner = TopRegion(m, inner), keepOuter = TopRegion(m, outer);
    const float chest = b.chest;

    // Returns the distance to the edge of the opening in front, negative inside the opening. It is widest at
    // the neck and narrowest below the chest.
    const auto fromOpening = [=](Vector3 p) {
        const float half = 0.030f + 0.045f * SmoothStep(chest - 0.05f, b.neck, p.y) +
                           0.020f * SmoothStep(chest - 0.10f, b.hips - 0.05f, p.y);
        return p.z > -0.01f ? std::fabs(p.x) - half : 0.3f;
    };

    // The shirt, of which only the front shows.
    std::vector<Garment> result;
    result.push_back({.field = TopField(m, inner),
                      .box = TopBox(b, inner.hem - 0.02f, -0.05f, 0.14f),
                      .keep =
                          [=](Vector3 p) {
                              return std::max({keepInner(p), std::fabs(p.x) - 0.100f, 0.002f - p.z});
                          },
                      .hem = 0,
                      .triangles = 170,
                      .longestEdge = [](Vector3) { return 0.05f; },
                      .material = "Shirt",
                      .shade = {0.97f, 0.96f, 0.93f, 1}});

    // The jacket, with bands along the opening and at the cuffs.
    const Vector3 cuff = PointOnArm(b, 0.90f);
    result.push_back(
        {.field = AddFolds(b, TopField(m, outer), 0.9f),
         .box = TopBox(b, outer.hem - 0.03f, -0.05f, b.Wrist().x + 0.08f),
         .keep = [=](Vector3 p) { return std::max(keepOuter(p), -fromOpening(p)); },
         .hem = 0.026f,
         .triangles = 500,
         .longestEdge = [](Vector3 p) { return std::fabs(p.x) < 0.10f && p.z > 0 ? 0.042f : 0.085f; },
         .material = "Top",
         .areas = {{[=](Vector3 p) {
                        return fromOpening(p) - 0.010f -
                               0.024f * SmoothStep(chest + 0.02f, b.neck - 0.03f, p.y);
                    },
                    "", BandShade},
                   {CuffRegion(b, cuff), "", BandShade}},
         .pattern = Pattern::Top});

    if (brightSleeves) {
        const auto sleeve = SleeveRegion(b), cuffs = CuffRegion(b, cuff);
        result.back().areas.push_back(
            {[=](Vector3 p) { return std::max(sleeve(p), -cuffs(p)); }, "Trim", {0.93f, 0.90f, 0.83f, 1}});
    }
    return result;
}

/// Makes the two back pockets of trousers, each `aside` metres from the middle. `high` is the height of their
/// upper edge.
Garment SeatPockets(const Field& cloth, float high, float aside) {
    Garment pockets = ClothPatch(
        cloth, 0.0035f, {{-0.16f, high - 0.12f, -0.18f}, {0.16f, high + 0.03f, -0.02f}}, [=](Vector3 p) {
            const float x = std::fabs(p.x) - aside, y = p.y - high + 0.040f;
            return std::max(RectangleDistance(x, y, 0.033f, 0.040f, 0.006f),
                            std::fabs(x) * 0.5f - y - 0.044f);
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
        return Lerp(-0.030f, 0.005f, SmoothStep(crotch + 0.020f, crotch - 0.025f, p.y)) +
               0.006f * SmoothStep(crotch, crotch - 0.160f, p.y) - std::fabs(p.x);
    });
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
        const float knee = Falloff(p.y - b.knee.y, 0.09f), ankle = Falloff(p.y - end - 0.06f, 0.10f);
        const float slant = p.y * 95 + 45 * p.z + 20 * std::fabs(p.x);
        // Fade out the folds under tops and turn-ups. Otherwise, the trousers would poke through them.
        return (0.0034f * std::sin(slant) * std::max(knee * 0.7f, ankle) + 0.0025f * Noise(p * 14)) *
               SmoothStep(end + 0.035f, end + 0.060f, p.y) * SmoothStep(covered, covered - 0.04f, p.y);
    });

    std::vector<Garment> result;
    result.push_back({.field = folded,
                      .box = {{-0.20f, end - 0.03f, -0.18f}, {0.20f, waist + 0.02f, 0.18f}},
                      .keep = [=](Vector3 p) { return std::max(end - p.y, p.y - waist); },
                      .hem = 0.030f,  // deep enough to close the gap around the ankle
                      .triangles = 720,
                      .material = "Bottom",
                      .pattern = Pattern::Bottom});
    if (turnUps) {
        result.push_back(SeatPockets(folded, covered - 0.030f, 0.066f * LegScale(b)));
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

std::vector<Garment> Sneakers(const Model& m) {
    const BodyMeasures& b = m.measures;
    const Vector3 a = b.ankle;
    const float tip = a.z + b.foot, w = b.male ? 1.12f : 1.0f;

    // Returns a point on the foot: `along` is 0 at the heel and 1 at the tip of the shoe, `x` is measured
    // from the middle of the foot, and `y` from the ground.
    const auto onFoot = [=](float along, float x, float y) {
        return Vector3{a.x + x + along * 0.010f, y, a.z - 0.045f + (b.foot + 0.045f) * along};
    };

    // The sole is a flat slice of the footprint: heel, a narrow middle, the ball of the foot, the toes.
    const Field outline = SmoothTube({{onFoot(0.02f, 0, 0), 0.030f * w},
                                      {onFoot(0.35f, 0.001f, 0), 0.030f * w},
                                      {onFoot(0.68f, 0.003f, 0), 0.040f * w},
                                      {onFoot(0.84f, -0.001f, 0), 0.034f * w}});
    const Field print = [=](Vector3 p) { return outline({p.x, 0, p.z}); };
    const Field sole = Symmetric(
        SmoothIntersection(0.018f, Grow(print, 0.0085f),
                           [=](Vector3 p) {
                               return std::fabs(p.y - 0.013f - 0.006f * SmoothStep(tip - 0.05f, tip, p.z)) -
                                      0.014f;
                           }),
        0);

    // The upper part of the shoe is open at the ankle.
    const Field upper =
        Symmetric(SmoothUnion(0.03f, {SmoothTube({{onFoot(0.06f, 0, 0.040f), 0.031f * w},
                                                  {onFoot(0.40f, 0, 0.046f), 0.032f * w},
                                                  {onFoot(0.66f, 0.002f, 0.032f), 0.034f * w},
                                                  {onFoot(0.86f, -0.001f, 0.027f), 0.030f * w}}),
                                      Capsule(onFoot(0.10f, 0, 0.050f), a + Vector3{0, 0.014f, 0.002f},
                                              0.032f * w, 0.037f * w)}),
                  0);
    const Field closed = SmoothIntersection(0.004f, upper, HalfSpace({0, 0.012f, 0}, {0, -1, 0}));
    const Field shoe =
        SmoothIntersection(0.008f, closed, HalfSpace(a + Vector3{0, 0.012f, 0}, {0, 1, 0.18f}));

    // The tongue lies on the instep, and ends a little above the shoe.
    const Field tongueEnd = HalfSpace(a + Vector3{0, 0.018f, 0}, {0, 1, 0.18f});
    const Field tongue =
        Symmetric(SmoothIntersection(
                      0.004f, Grow(upper, 0.0055f),
                      [=](Vector3 p) {
                          return std::max({RectangleDistance(p.x - a.x - 0.005f, p.z - a.z - b.foot * 0.40f,
                                                             0.015f, 0.042f, 0.010f),
                                           0.03f - p.y, tongueEnd(p)});
                      }),
                  0);

    const auto piece = [&](const Field& field, size_t triangles, const char* material, float shade) {
        return Garment{.field = field,
                       .box = {{-a.x - 0.07f, -0.012f, a.z - 0.10f}, {a.x + 0.07f, a.y + 0.06f, tip + 0.03f}},
                       .cell = 0.005f,
                       .triangles = triangles,
                       .material = material,
                       .shade = {shade, shade, shade * 0.97f, 1},
                       .pattern = Pattern::Shoes,
                       .binding = Garment::Binding::Foot};
    };
    return {piece(shoe, 320, "Shoes", 1), piece(sole, 200, "Trim", 0.96f), piece(tongue, 130, "Trim", 0.93f)};
}

/// Makes shorts that end just above the knee, with bare legs below.
std::vector<Garment> Shorts(const Model& m) {
    const float end = m.measures.knee.y + 0.055f;
    std::vector<Garment> result = Trousers(m, 0.016f, /*turnUps=*/false);
    Garment& cloth = result.front();
    cloth.keep = [=, whole = cloth.keep](Vector3 p) { return std::max(whole(p), end - p.y); };
    cloth.hem = 0.020f;
    cloth.triangles = 420;
    result.push_back(BareLegs(m, end + 0.030f));
    return result;
}

/// Makes joggers: trousers with a knitted band around the ankles.
std::vector<Garment> Joggers(const Model& m) {
    const float band = m.measures.ankle.y + 0.030f;
    std::vector<Garment> result = Trousers(m, 0.010f, /*turnUps=*/false);
    result.front().areas = {{[=](Vector3 p) { return p.y - band; }, "", BandShade}};
    return result;
}

/// Makes boots that reach over the ankle.
std::vector<Garment> Boots(const Model& m) {
    const BodyMeasures& b = m.measures;
    // Take sneakers without the tongue, and make their white sole dark.
    std::vector<Garment> result = Sneakers(m);
    result.pop_back();
    Garment& sole = result.back();
    sole.material = "Shoes";
    sole.shade = {0.55f, 0.53f, 0.50f, 1};

    // Add the shaft around the ankle.
    const float low = b.ankle.y - 0.012f, high = b.ankle.y + 0.075f;
    result.push_back({.field = Grow(m.body.legs, 0.0075f),
                      .box = {{-0.20f, low - 0.03f, -0.12f}, {0.20f, high + 0.03f, 0.10f}},
                      .keep = [=](Vector3 p) { return std::max(p.y - high, low - p.y); },
                      .hem = 0.010f,
                      .cell = 0.007f,
                      .triangles = 220,
                      .longestEdge = [](Vector3) { return 0.030f; },  // longer edges would cut into the leg
                      .material = "Shoes",
                      .pattern = Pattern::Shoes});
    return result;
}

}  // namespace

std::vector<ClothingItem> Wardrobe(const Model& m) {
    std::vector<ClothingItem> result{
        {"hands", {Hands(m)}},
        {"neckline", {NecklineSkin(m)}},
        {"hoodie", Hoodie(m)},
        {"sweater", Sweater(m)},
        {"tee", TeeShirt(m)},
        {"shirt", Shirt(m)},
        {"vest", Vest(m)},
        {"stripes", Stripes(m)},
        {"jacket", Jacket(m, /*brightSleeves=*/false)},
        {"varsity", Jacket(m, /*brightSleeves=*/true)},
        {"coat", Coat(m)},
        {"backpack", Backpack(m)},
        {"trousers", Trousers(m, m.measures.male ? 0.008f : 0.003f, /*turnUps=*/false)},
        {"jeans", Trousers(m, 0.011f, /*turnUps=*/true)},
        {"joggers", Joggers(m)},
        {"shorts", Shorts(m)},
        {"sneakers", Sneakers(m)},
        {"boots", Boots(m)}};

    if (!m.measures.male) {
        const float knee = m.measures.knee.y;
        const Garment legs = BareLegs(m, m.measures.leg.y - 0.11f);
        const auto addSkirt = [&](const char* name, Garment skirt) {
            skirt.lined = true;
            result.push_back({name, {std::move(skirt), legs}});
        };
        addSkirt("skirt", Skirt(m, knee + 0.050f, 0.190f, 11));
        addSkirt("short_skirt", Skirt(m, knee + 0.150f, 0.180f, 16));
    }
    return result;
}

}  // namespace content
