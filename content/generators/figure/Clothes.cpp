#include "content/generators/figure/Clothes.h"

#include <cmath>

#include "content/generators/figure/Bottoms.h"
#include "content/generators/figure/Outerwear.h"
#include "content/generators/figure/Tops.h"

namespace content {

namespace {

/// Returns arms and hands as one solid. Bare arms and hands are both made from it, so that no seam shows at
/// the wrist.
Field ArmsAndHands(const Model& m) {
    return SmoothUnion(0.020f, {Symmetric(HandField(m.measures), 0), m.body.arms});
}

/// Makes the skin of both hands.
Garment Hands(const Model& m) {
    const BodyMeasures& b = m.measures;
    const Vector3 fingertip = FromHand(b, {0.17f, 0, 0});

    // Make the wrist thinner towards the arm, so that it ends hidden inside the arm or sleeve.
    const Field hands = Emboss(ArmsAndHands(m), [=](Vector3 p) {
        const float aboveWrist = Dot(b.Wrist() - MirrorToRight(p), b.ArmDirection());
        return -0.003f * SmoothStep(0.004f, 0.034f, aboveWrist);
    });
    return {.field = hands,
            .box = {{-fingertip.x - 0.05f, fingertip.y - 0.03f, -0.10f},
                    {fingertip.x + 0.05f, b.Wrist().y + 0.045f, 0.14f}},
            .cell = 0.0034f,
            .triangles = 680,
            .material = "Skin",
            .shade = SkinTone,
            .pattern = Pattern::Hands,
            .binding = Garment::Binding::Hand};
}

/// Makes a top with darker bands, `band` metres wide, at hem and cuffs. Bands of more than 2 cm are knitted
/// and hold the cloth together, narrower ones are plain hems.
Garment TopWithBands(const Model& m, const TopCut& cut, float band) {
    const BodyMeasures& b = m.measures;
    const Vector3 cuffStart = PointOnArm(b, cut.sleeve) - b.ArmDirection() * band;
    // Leave out the sleeves, which hang down beside this band.
    const auto hemBand = [=](Vector3 p) { return std::max(p.y - cut.hem - band, std::fabs(p.x) - 0.24f); };
    const Field cloth = AddFolds(b, TopField(m, cut), 1.0f);
    const bool isKnitted = band > 0.02f;
    return {.field = isKnitted ? GatherCloth(b, cloth, cut.hem, cut.sleeve, band) : cloth,
            .box = TopBox(b, cut.hem - 0.03f, -0.05f, b.Wrist().x + 0.08f),
            .keep = TopRegion(m, cut),
            .hem = 0.026f,
            .triangles = 800,
            .material = "Top",
            .areas = {{.inside = hemBand, .shade = BandShade},
                      {.inside = CuffRegion(b, cuffStart), .shade = BandShade}},
            .pattern = Pattern::Top};
}

/// Makes the hood of the hoodie `top`. It lies on the back, its rim around the neck.
Garment Hood(const BodyMeasures& b, const Field& top) {
    const float neck = b.neck;
    const float scale = b.male ? 1.15f : 1.0f;  // width, compared with a woman's hood
    const Field rim = Symmetric(SmoothTube({{PointOnFront(top, {0, neck - 0.064f}), 0.013f},
                                            {PointOnFront(top, {0.045f * scale, neck - 0.032f}), 0.017f},
                                            {{0.076f * scale, neck + 0.004f, 0.006f}, 0.021f},
                                            {{0.062f * scale, neck + 0.016f, -0.058f * scale}, 0.026f},
                                            {{0, neck + 0.012f, -0.085f * scale}, 0.030f}}),
                                0.004f);

    // The rest of the hood is wide at the shoulders and narrows to a soft tip. It has a fold where it bends.
    const Quaternion leaning = Quaternion::Euler({-12, 0, 0});
    const Field sack = SmoothUnion(
        0.060f, {Ellipsoid({0, neck - 0.038f, -0.092f * scale}, {0.112f * scale, 0.064f, 0.044f}, leaning),
                 Ellipsoid({0, neck - 0.096f, -0.098f * scale}, {0.078f * scale, 0.072f, 0.034f}, leaning)});
    const Field hood = Emboss(SmoothUnion(0.050f, {rim, sack}), [=](Vector3 p) {
        const float aboveFold = p.y - neck + 0.030f + 3.0f * p.x * p.x;  // metres
        const bool isAtBack = p.z < -0.02f;
        return isAtBack ? -0.0060f * Falloff(aboveFold, 0.022f) : 0.0f;
    });

    // A seam runs down the middle of the back.
    const auto fromRightEdge = [](Vector3 p) { return p.x - 0.0018f; };
    const auto onBack = [](Vector3 p) { return p.z + 0.05f; };
    std::vector<Area> seam;
    AddBand(seam, fromRightEdge, /*width=*/0.0036f, onBack, {.shade = {0.76f, 0.76f, 0.76f, 1}});
    return {.field = hood,
            .box = {{-0.15f, neck - 0.21f, -0.20f}, {0.15f, neck + 0.07f, 0.14f}},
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

/// Makes a pullover with hood and pocket.
std::vector<Garment> Hoodie(const Model& m) {
    const BodyMeasures& b = m.measures;
    const TopCut cut{.thick = 0.015f,
                     .hem = HemOfTops(b),
                     .waist = 0.018f,
                     .sleeve = 0.97f,
                     .sleeveWidth = 0.015f,
                     .neck = 0.010f};
    const Garment pullover = TopWithBands(m, cut, /*band=*/0.045f);
    return {pullover, Hood(b, TopField(m, cut)), BellyPocket(b, pullover.field)};
}

/// Returns the darker band, 12 mm wide, along an open neckline.
Area NeckBand(const Model& m, const TopCut& cut) {
    const auto band = [keep = TopRegion(m, cut), low = m.measures.neck - 0.13f](Vector3 p) {
        // `keep` is 0 at all edges of the cloth. The other two values leave out hem and cuffs.
        return std::max({-0.012f - keep(p), low - p.y, std::fabs(p.x) - 0.13f});
    };
    return {.inside = band, .shade = BandShade};
}

/// Returns a function for Garment::longestEdge. It keeps the triangles small around the lowest point of the
/// neckline, because the edge of the cloth and the edges between colours are curved there.
std::function<float(Vector3)> NecklineEdgeLength(const BodyMeasures& b) {
    const Vector3 lowest{0, b.neck - 0.080f, 0.090f};
    return [=](Vector3 p) { return Distance(p, lowest) < 0.055f ? 0.018f : 0.100f; };
}

/// Makes a shirt with short sleeves, and the bare arms below them.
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

    // The bare arms, from a point inside the sleeves to the wrists. The hands have a mesh of their own.
    const Vector3 start = PointOnArm(b, 0.28f);
    result.push_back({.field = ArmsAndHands(m),
                      .box = {{-b.Wrist().x - 0.05f, b.Wrist().y - 0.04f, -0.08f},
                              {b.Wrist().x + 0.05f, b.shoulder.y, 0.09f}},
                      .keep =
                          [=](Vector3 p) {
                              const Vector3 onRight = MirrorToRight(p);
                              return std::max(Dot(start - onRight, b.ArmDirection()),
                                              Dot(onRight - b.Wrist(), b.ArmDirection()));
                          },
                      .hem = 0,
                      .triangles = 230,
                      .longestEdge = [](Vector3) { return 0.050f; },
                      .material = "Skin",
                      .shade = SkinTone,
                      .pattern = Pattern::Top});
    return result;
}

/// Makes a knitted pullover with a high collar.
std::vector<Garment> Sweater(const Model& m) {
    const BodyMeasures& b = m.measures;
    const TopCut cut{.thick = 0.013f,
                     .hem = HemOfTops(b) + 0.010f,
                     .waist = 0.012f,
                     .sleeve = 0.98f,
                     .sleeveWidth = 0.011f,
                     .neck = 0.004f,
                     .collar = 0.042f};
    return {TopWithBands(m, cut, /*band=*/0.035f)};
}

/// Returns a function that is negative on sleeves.
std::function<float(Vector3)> SleeveRegion(const BodyMeasures& b) {
    const float armhole = b.shoulder.x - 0.010f;
    return [=](Vector3 p) { return armhole - std::fabs(p.x) - (p.y - b.shoulder.y) * 0.15f; };
}

/// Makes a knitted vest over a white shirt with long sleeves.
std::vector<Garment> Vest(const Model& m) {
    const BodyMeasures& b = m.measures;
    const TopCut cut{.thick = 0.013f,
                     .hem = HemOfTops(b) + 0.010f,
                     .waist = 0.010f,
                     .sleeve = 0.97f,
                     .sleeveWidth = 0.010f,
                     .neck = 0.006f,
                     .collar = 0.012f};
    Garment vest = TopWithBands(m, cut, /*band=*/0.030f);

    // The white areas are the shirt: its sleeves, and what shows in the vest's opening at the neck.
    const float lowestPoint = b.neck - 0.135f;  // height of the opening's lower end
    const auto opening = [=](Vector3 p) {
        const float halfWidth = 0.44f * (p.y - lowestPoint);
        return std::max(std::fabs(p.x) - halfWidth, -p.z);
    };
    const Colour white{0.97f, 0.96f, 0.94f, 1};
    vest.areas.push_back({SleeveRegion(b), "Trim", white});
    vest.areas.push_back({opening, "Trim", white});

    // With large triangles, the pointed lower end of the opening would get lost.
    vest.longestEdge = [=](Vector3 p) {
        const bool isBehindOrAside = p.z < 0 || std::fabs(p.x) > 0.10f;
        if (isBehindOrAside) return 0.085f;
        const bool isAtOpening = std::fabs(p.x) < 0.06f && p.y > lowestPoint - 0.03f;
        return isAtOpening ? 0.026f : 0.05f;
    };

    Garment collar = Collar(m, cut, TopField(m, cut));
    collar.material = "Trim";
    return {vest, collar};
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
    Garment shirt = TopWithBands(m, cut, /*band=*/0.010f);
    shirt.areas = {NeckBand(m, cut)};
    shirt.longestEdge = NecklineEdgeLength(b);

    const auto outsideSleeves = [sleeves = SleeveRegion(b)](Vector3 p) { return -sleeves(p); };
    for (const float top : {0.110f, 0.045f, -0.020f}) {
        const auto fromUpperEdge = [=](Vector3 p) { return p.y - b.chest - top; };
        AddBand(shirt.areas, fromUpperEdge, /*width=*/0.032f, outsideSleeves,
                {.material = "Trim", .shade = {0.95f, 0.94f, 0.91f, 1}});
    }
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
    Garment shirt = TopWithBands(m, cut, /*band=*/0.010f);

    // The cuffs, and the strip of cloth with the buttons, are a little darker.
    const auto fromRightEdge = [](Vector3 p) { return p.x - 0.014f; };
    const auto inFront = [](Vector3 p) { return std::max(-p.z, std::fabs(p.x) - 0.10f); };
    shirt.areas = {{.inside = CuffRegion(b, PointOnArm(b, 0.84f)), .shade = {0.90f, 0.90f, 0.90f, 1}}};
    AddBand(shirt.areas, fromRightEdge, /*width=*/0.028f, inFront, {.shade = {0.88f, 0.88f, 0.88f, 1}});
    std::vector<Garment> result{shirt};
    result.push_back(Collar(m, cut, top));

    // Four buttons, evenly spaced from hem to neck.
    std::vector<Vector2> places;
    for (int i = 0; i < 4; ++i)
        places.push_back({0, Lerp(cut.hem + 0.05f, b.neck - 0.10f, static_cast<float>(i) / 3)});
    result.push_back(Buttons(top, places, {{-0.03f, cut.hem, 0.02f}, {0.03f, b.neck - 0.05f, 0.22f}},
                             /*radius=*/0.0062f));
    result.back().shade = {0.60f, 0.58f, 0.55f, 1};
    return result;
}

/// Makes the shirt under a jacket, of which only the front shows.
Garment ShirtFront(const Model& m) {
    const BodyMeasures& b = m.measures;
    const TopCut cut{.thick = 0.011f, .hem = HemOfTops(b) + 0.025f, .sleeve = 0.3f, .neck = 0.007f};
    const auto keepTop = TopRegion(m, cut);
    return {.field = TopField(m, cut),
            .box = TopBox(b, cut.hem - 0.02f, -0.05f, 0.14f),
            .keep =
                [=](Vector3 p) {
                    // A strip in front, 20 cm wide.
                    return std::max({keepTop(p), std::fabs(p.x) - 0.100f, 0.002f - p.z});
                },
            .hem = 0,
            .triangles = 170,
            .longestEdge = [](Vector3) { return 0.05f; },
            .material = "Shirt",
            .shade = {0.97f, 0.96f, 0.93f, 1}};
}

/// Makes an open jacket over a shirt. If `brightSleeves` is true, the jacket's sleeves are nearly white.
std::vector<Garment> Jacket(const Model& m, bool brightSleeves) {
    const BodyMeasures& b = m.measures;
    const TopCut cut{.thick = 0.020f,
                     .hem = HemOfTops(b) + 0.006f,
                     .waist = 0.020f,
                     .sleeve = 0.97f,
                     .sleeveWidth = 0.014f,
                     .neck = 0.012f,
                     .collar = 0.012f};
    const auto keepTop = TopRegion(m, cut);
    const float chest = b.chest;

    // Returns the distance to the edge of the opening in front, negative inside the opening. From its
    // narrowest place below the chest, the opening gets wider up to the neck and down to the hem.
    const auto fromOpening = [=](Vector3 p) {
        const float halfWidth = 0.030f + 0.045f * SmoothStep(chest - 0.05f, b.neck, p.y) +
                                0.020f * SmoothStep(chest - 0.10f, b.hips - 0.05f, p.y);
        return p.z > -0.01f ? std::fabs(p.x) - halfWidth : 0.3f;  // the back is far from the opening
    };

    // The jacket has darker bands at the cuffs and along the opening, where they get wider towards the neck.
    const auto openingBand = [=](Vector3 p) {
        return fromOpening(p) - 0.010f - 0.024f * SmoothStep(chest + 0.02f, b.neck - 0.03f, p.y);
    };
    std::vector<Garment> result{ShirtFront(m)};
    const Vector3 cuffStart = PointOnArm(b, 0.90f);
    result.push_back(
        {.field = AddFolds(b, TopField(m, cut), 0.9f),
         .box = TopBox(b, cut.hem - 0.03f, -0.05f, b.Wrist().x + 0.08f),
         .keep = [=](Vector3 p) { return std::max(keepTop(p), -fromOpening(p)); },
         .hem = 0.026f,
         .triangles = 500,
         .longestEdge = [](Vector3 p) { return std::fabs(p.x) < 0.10f && p.z > 0 ? 0.042f : 0.085f; },
         .material = "Top",
         .areas = {{.inside = openingBand, .shade = BandShade},
                   {.inside = CuffRegion(b, cuffStart), .shade = BandShade}},
         .pattern = Pattern::Top});

    if (brightSleeves) {
        const auto sleeves = SleeveRegion(b), cuffs = CuffRegion(b, cuffStart);
        const auto sleevesWithoutCuffs = [=](Vector3 p) { return std::max(sleeves(p), -cuffs(p)); };
        Garment& jacket = result.back();
        jacket.areas.push_back({sleevesWithoutCuffs, "Trim", {0.93f, 0.90f, 0.83f, 1}});
    }
    return result;
}

}  // namespace

/// Returns all clothes for a body, and two parts of its skin: "hands", and "neckline" for open collars.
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
        {"trousers", Trousers(m, /*width=*/m.measures.male ? 0.008f : 0.003f, /*turnUps=*/false)},
        {"jeans", Trousers(m, /*width=*/0.011f, /*turnUps=*/true)},
        {"joggers", Joggers(m)},
        {"shorts", Shorts(m)},
        {"sneakers", Sneakers(m)},
        {"boots", Boots(m)}};

    if (!m.measures.male) {
        const float knee = m.measures.knee.y;
        const Garment bareLegs = BareLegs(m, m.measures.leg.y - 0.11f);
        const auto addSkirt = [&](const char* name, Garment skirt) {
            skirt.lined = true;
            result.push_back({name, {std::move(skirt), bareLegs}});
        };
        addSkirt("skirt", Skirt(m, knee + 0.050f, /*hemRadius=*/0.190f, /*pleats=*/11));
        addSkirt("short_skirt", Skirt(m, knee + 0.150f, /*hemRadius=*/0.180f, /*pleats=*/16));
    }
    return result;
}

}  // namespace content
