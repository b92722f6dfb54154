#include "content/generators/figure/Clothes.h"

#include <cmath>

#include "content/generators/figure/Outerwear.h"
#include "content/generators/figure/Tops.h"
#include "content/generators/shape/Noise.h"

namespace content {

namespace {

float Rectangle(float x, float y, float halfWidth, float halfHeight, float round) {
    const float dx = std::fabs(x) - halfWidth + round, dy = std::fabs(y) - halfHeight + round;
    return std::hypot(std::max(dx, 0.0f), std::max(dy, 0.0f)) + std::min(std::max(dx, dy), 0.0f) - round;
}

Garment Hands(const Model& m) {
    const Build& b = m.build;
    const Field hand = Symmetric(HandField(b), 0);
    const Vector3 tip = InHand(b, {0.17f, 0, 0});
    return {.field = hand,
            .box = {{-tip.x - 0.05f, tip.y - 0.03f, -0.10f}, {tip.x + 0.05f, b.Wrist().y + 0.045f, 0.14f}},
            .cell = 0.0034f,
            .triangles = 1050,
            .material = "Skin",
            .shade = SkinTone,
            .pattern = Pattern::Hands,
            .bones = HandBones,
            .softness = 0.009f};
}

/// A pullover with a band of `band` metres at hem and cuffs.
Garment Knitted(const Model& m, const TopCut& cut, float band) {
    const Build& b = m.build;
    const Vector3 cuff = OnArm(b, cut.sleeve) - b.ArmDirection() * band;
    return {.field = Folded(b, Top(m, cut), 1.0f),
            .box = Around(b, cut.hem - 0.03f, -0.05f, b.Wrist().x + 0.08f),
            .keep = KeepTop(m, cut),
            .hem = 0.020f,
            .triangles = 1500,
            .material = "Top",
            .areas = {{[=, &m](Vector3 p) { return std::max(p.y - cut.hem - band, 0.07f - m.body.arms(p)); },
                       "", Deep},
                      {Cuffs(b, cuff), "", Deep}},
            .pattern = Pattern::Top,
            .bones = TopBones};
}

Garment BareLegs(const Model& m, float top) {
    return {.field = m.body.legs,
            .box = {{-0.20f, 0.01f, -0.12f}, {0.20f, top + 0.03f, 0.12f}},
            .keep = [=](Vector3 p) { return p.y - top; },
            .hem = 0,
            .triangles = 500,
            .material = "Skin",
            .shade = SkinTone,
            .pattern = Pattern::Bottom,
            .bones = BottomBones,
            .softness = 0.04f};
}

/// A bell of cloth from the waist to `hem`, in soft pleats.
Garment Skirt(const Model& m, float hem, float wide, float pleats) {
    const Build& b = m.build;
    const float waist = b.spine - 0.004f;
    const Field bell = [=](Vector3 p) {
        const float t = engine::Clamp01((waist - p.y) / (waist - hem + 0.03f));
        const float turn = std::atan2(p.x, p.z);
        const float radius = 0.101f + (wide - 0.101f) * (1 - (1 - t) * (1 - t) * (1 - 0.35f * t)) +
                             0.016f * t * std::cos(pleats * turn);
        return (std::hypot(p.x, (p.z + 0.004f) * 1.20f) - radius) * 0.75f;
    };
    return {.field = bell,
            .box = {{-0.30f, hem - 0.03f, -0.27f}, {0.30f, waist + 0.02f, 0.27f}},
            .keep = [=](Vector3 p) { return std::max(hem - p.y, p.y - waist); },
            .hem = 0.030f,
            .triangles = 1100,
            .material = "Bottom",
            .pattern = Pattern::Whole,
            .slot = Slot::Hips,
            .bones = BottomBones,
            .softness = 0.085f};
}

/// `raised` says how much higher than on the hips it ends, to leave room for a skirt.
std::vector<Garment> Hoodie(const Model& m, float raised) {
    const Build& b = m.build;
    const TopCut cut{.thick = 0.015f,
                     .hem = b.hips - 0.035f + raised,
                     .waist = 0.018f,
                     .sleeve = 0.97f,
                     .sleeveWidth = 0.015f,
                     .neck = 0.010f};
    const Field top = Top(m, cut);
    std::vector<Garment> result{Knitted(m, cut, 0.045f)};
    // The hood lies on the back, its rim around the neck.
    const float y = b.neck, w = b.male ? 1.15f : 1.0f;
    const Field rim = Symmetric(Strand({{{0, y - 0.064f, 0.072f * w}, 0.013f},
                                        {{0.045f * w, y - 0.032f, 0.058f * w}, 0.017f},
                                        {{0.076f * w, y + 0.004f, 0.006f}, 0.021f},
                                        {{0.062f * w, y + 0.016f, -0.058f * w}, 0.026f},
                                        {{0, y + 0.012f, -0.085f * w}, 0.030f}}),
                                0.004f);
    const Field sack =
        Egg({0, y - 0.066f, -0.092f * w}, {0.112f * w, 0.105f, 0.042f}, Quaternion::Euler({-12, 0, 0}));
    result.push_back({.field = Join(0.050f, {rim, sack}),
                      .box = {{-0.15f, y - 0.21f, -0.20f}, {0.15f, y + 0.07f, 0.12f}},
                      .cell = 0.005f,
                      .triangles = 480,
                      .material = "Top",
                      .shade = {0.94f, 0.94f, 0.94f, 1},
                      .bones = TorsoBones});
    const float middle = b.hips + 0.082f + raised;
    result.push_back(
        Patch(top, 0.006f, {{-0.12f, middle - 0.09f, 0.02f}, {0.12f, middle + 0.09f, 0.20f}}, [=](Vector3 p) {
            return Rectangle(p.x, p.y - middle, 0.086f - 0.35f * std::max(p.y - middle, 0.0f), 0.058f,
                             0.012f);
        }));
    return result;
}

/// `wider` at the waist than usual, to hold what is worn below.
std::vector<Garment> TeeShirt(const Model& m, float wider) {
    const Build& b = m.build;
    const TopCut cut{.thick = 0.009f,
                     .hem = b.male ? b.hips - 0.020f : b.spine - 0.025f,
                     .waist = 0.008f + wider,
                     .sleeve = 0.36f,
                     .sleeveWidth = 0.013f,
                     .neck = 0.010f};
    const float collar = b.head.neck * b.headScale + 0.024f;
    std::vector<Garment> result;
    result.push_back({.field = Folded(b, Top(m, cut), 0.8f),
                      .box = Around(b, cut.hem - 0.03f, -0.05f, b.Elbow().x + 0.08f),
                      .keep = KeepTop(m, cut),
                      .triangles = 1300,
                      .material = "Top",
                      .areas = {{[=](Vector3 p) {
                                     return std::max(std::hypot(p.x, p.z + 0.012f) - collar,
                                                     b.neck - 0.09f - p.y);
                                 },
                                 "", Deep}},
                      .pattern = Pattern::Top,
                      .bones = TopBones});
    const Vector3 start = OnArm(b, 0.28f);
    result.push_back({.field = m.body.arms,
                      .box = {{-b.Wrist().x - 0.05f, b.Wrist().y - 0.04f, -0.08f},
                              {b.Wrist().x + 0.05f, b.shoulder.y, 0.09f}},
                      .keep =
                          [=](Vector3 p) {
                              return Dot(start - Vector3{std::fabs(p.x), p.y, p.z}, b.ArmDirection());
                          },
                      .hem = 0,
                      .triangles = 420,
                      .material = "Skin",
                      .shade = SkinTone,
                      .pattern = Pattern::Top,
                      .bones = TopBones});
    return result;
}

std::vector<Garment> Sweater(const Model& m, float wider) {
    const Build& b = m.build;
    const TopCut cut{.thick = 0.012f,
                     .hem = b.male ? b.hips - 0.015f : b.spine - 0.020f,
                     .waist = 0.010f + wider,
                     .sleeve = 0.98f,
                     .sleeveWidth = 0.011f,
                     .neck = 0.004f,
                     .collar = 0.042f};
    return {Knitted(m, cut, 0.035f)};
}

/// Open in front, over a shirt.
std::vector<Garment> Jacket(const Model& m, float raised) {
    const Build& b = m.build;
    const TopCut inner{
        .thick = 0.007f, .hem = b.hips - 0.005f + raised, .sleeve = 0.3f, .neck = 0.007f, .collar = 0.004f};
    const TopCut outer{.thick = 0.020f,
                       .hem = b.hips - 0.045f + raised,
                       .waist = 0.020f,
                       .sleeve = 0.97f,
                       .sleeveWidth = 0.014f,
                       .neck = 0.012f,
                       .collar = 0.012f};
    const auto keepInner = KeepTop(m, inner), keepOuter = KeepTop(m, outer);
    const float chest = b.chest;
    // How far a place lies from the opening: wide at the neck, closing towards the hem.
    const auto fromOpening = [=](Vector3 p) {
        const float half = 0.030f + 0.045f * Step(chest - 0.05f, b.neck, p.y) +
                           0.020f * Step(chest - 0.10f, b.hips - 0.05f, p.y);
        return p.z > -0.01f ? std::fabs(p.x) - half : 0.3f;
    };
    const Vector3 cuff = OnArm(b, 0.90f);
    std::vector<Garment> result;
    result.push_back({.field = Top(m, inner),
                      .box = Around(b, inner.hem - 0.02f, -0.05f, 0.14f),
                      .keep =
                          [=](Vector3 p) {
                              return std::max({keepInner(p), std::fabs(p.x) - 0.088f, 0.015f - p.z});
                          },
                      .hem = 0,
                      .triangles = 320,
                      .material = "Trim",
                      .shade = {0.97f, 0.96f, 0.93f, 1},
                      .bones = TorsoBones});
    result.push_back({.field = Folded(b, Top(m, outer), 0.9f),
                      .box = Around(b, outer.hem - 0.03f, -0.05f, b.Wrist().x + 0.08f),
                      .keep = [=](Vector3 p) { return std::max(keepOuter(p), -fromOpening(p)); },
                      .hem = 0.010f,
                      .triangles = 1600,
                      .material = "Top",
                      .areas = {{[=](Vector3 p) {
                                     return fromOpening(p) - 0.010f -
                                            0.024f * Step(chest + 0.02f, b.neck - 0.03f, p.y);
                                 },
                                 "", Deep},
                                {Cuffs(b, cuff), "", Deep}},
                      .pattern = Pattern::Top,
                      .bones = TopBones});
    return result;
}

std::vector<Garment> Trousers(const Model& m, float width, bool turnUps) {
    const Build& b = m.build;
    const float leg = b.male ? 1.08f : 1.0f;
    const float end = b.ankle.y + (turnUps ? 0.022f : -0.016f), waist = b.spine + (b.male ? -0.010f : 0.020f);
    const Field legs =
        Symmetric(Strand({{b.leg + Vector3{0.002f, -0.02f, 0.002f}, 0.076f * leg + width * 0.8f},
                          {Lerp(b.leg, b.knee, 0.5f), 0.066f * leg + width},
                          {b.knee, 0.052f * leg + width},
                          {Lerp(b.knee, b.ankle, 0.45f) + Vector3{0, 0, -0.006f}, 0.049f * leg + width},
                          {b.ankle + Vector3{0, -0.05f, 0}, 0.040f * leg + width}}),
                  0.002f);
    const Field whole = Join(0.03f, {Grow(m.body.torso, 0.003f + width * 0.2f), legs});
    const Field folded = Emboss(whole, [=](Vector3 p) {
        const float knee = Bump(p.y - b.knee.y, 0.09f), ankle = Bump(p.y - end - 0.05f, 0.09f);
        const float slant = p.y * 130 + 30 * p.z + 12 * std::fabs(p.x);
        return 0.0022f * std::sin(slant) * std::max(knee * 0.8f, ankle) + 0.0025f * Noise(p * 14);
    });
    std::vector<Garment> result;
    result.push_back({.field = folded,
                      .box = {{-0.20f, end - 0.03f, -0.18f}, {0.20f, waist + 0.02f, 0.18f}},
                      .keep = [=](Vector3 p) { return std::max(end - p.y, p.y - waist); },
                      .triangles = 1150,
                      .material = "Bottom",
                      .pattern = Pattern::Bottom,
                      .bones = BottomBones,
                      .softness = 0.05f});
    if (turnUps) {
        result.push_back({.field = Grow(legs, 0.005f),
                          .box = {{-0.20f, end - 0.03f, -0.12f}, {0.20f, end + 0.07f, 0.10f}},
                          .keep = [=](Vector3 p) { return std::fabs(p.y - end - 0.018f) - 0.022f; },
                          .cell = 0.006f,
                          .triangles = 200,
                          .material = "Bottom",
                          .shade = {1.25f, 1.25f, 1.25f, 1},
                          .pattern = Pattern::Bottom,
                          .bones = BottomBones});
    }
    return result;
}

std::vector<Garment> Sneakers(const Model& m) {
    const Build& b = m.build;
    const Vector3 a = b.ankle;
    const float tip = a.z + b.foot, w = b.male ? 1.12f : 1.0f;
    const auto onFoot = [=](float along, float x, float y) {
        return Vector3{a.x + x + along * 0.010f, y, a.z - 0.045f + (b.foot + 0.045f) * along};
    };
    // Seen from above: heel, a narrow middle, the ball of the foot, the toes.
    const Field outline = Strand({{onFoot(0.02f, 0, 0), 0.030f * w},
                                  {onFoot(0.35f, 0.001f, 0), 0.030f * w},
                                  {onFoot(0.68f, 0.003f, 0), 0.040f * w},
                                  {onFoot(0.84f, -0.001f, 0), 0.034f * w}});
    const Field print = [=](Vector3 p) { return outline({p.x, 0, p.z}); };
    const Field sole =
        Symmetric(Overlap(0.010f, Grow(print, 0.004f),
                          [=](Vector3 p) {
                              return std::fabs(p.y - 0.013f - 0.010f * Step(tip - 0.05f, tip, p.z)) - 0.014f;
                          }),
                  0);
    const Field upper = Symmetric(
        Join(0.03f, {Strand({{onFoot(0.06f, 0, 0.040f), 0.031f * w},
                             {onFoot(0.40f, 0, 0.046f), 0.032f * w},
                             {onFoot(0.66f, 0.002f, 0.032f), 0.034f * w},
                             {onFoot(0.86f, -0.001f, 0.026f), 0.030f * w}}),
                     Limb(onFoot(0.10f, 0, 0.050f), a + Vector3{0, 0.014f, 0.002f}, 0.032f * w, 0.037f * w)}),
        0);
    const Field closed = Overlap(0.004f, upper, Below({0, 0.012f, 0}, {0, -1, 0}));
    const Field shoe = Overlap(0.008f, closed, Below(a + Vector3{0, 0.012f, 0}, {0, 1, 0.18f}));
    const Field tongue = Symmetric(
        Overlap(0.004f, Grow(upper, 0.0035f),
                [=](Vector3 p) {
                    return std::max(
                        Rectangle(p.x - a.x - 0.005f, p.z - a.z - b.foot * 0.40f, 0.013f, 0.042f, 0.010f),
                        0.03f - p.y);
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
                       .bones = FootBones,
                       .softness = 0.025f};
    };
    return {piece(shoe, 480, "Shoes", 1), piece(sole, 260, "Trim", 0.96f), piece(tongue, 150, "Trim", 0.93f)};
}

std::vector<Wear> AllClothes(const Model& m, float raised, float wider) {
    std::vector<Wear> result{{"hands", {Hands(m)}},
                             {"hoodie", Hoodie(m, raised)},
                             {"sweater", Sweater(m, wider)},
                             {"tee", TeeShirt(m, wider)},
                             {"jacket", Jacket(m, raised)},
                             {"trousers", Trousers(m, m.build.male ? 0.008f : 0.003f, false)},
                             {"jeans", Trousers(m, 0.011f, true)},
                             {"sneakers", Sneakers(m)}};
    if (!m.build.male) {
        const float knee = m.build.knee.y;
        result.push_back({"skirt", {Skirt(m, knee + 0.050f, 0.210f, 11), BareLegs(m, knee + 0.14f)}});
        result.push_back({"short_skirt", {Skirt(m, knee + 0.150f, 0.185f, 16), BareLegs(m, knee + 0.24f)}});
    }
    return result;
}

}  // namespace

std::vector<Wear> Wardrobe(const Model& m) { return AllClothes(m, 0, 0); }

std::vector<Wear> MixedWardrobe(const Model& m) {
    // Women may wear a skirt below any of it.
    std::vector<Wear> result = m.build.male ? AllClothes(m, 0, 0) : AllClothes(m, 0.105f, 0.008f);
    for (Wear& wear : result) {
        if (wear.name.ends_with("skirt")) wear.garments.front().lined = true;
    }
    result.push_back({"coat", Coat(m)});
    result.push_back({"backpack", Backpack(m)});
    result.push_back({"neckline", {Neckline(m)}});
    return result;
}

}  // namespace content
