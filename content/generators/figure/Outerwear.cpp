#include "content/generators/figure/Outerwear.h"

#include <cmath>

#include "content/generators/figure/Tops.h"

namespace content {

namespace {

/// Values for the parameter `within` of AddBand(): the front and the back of the body.
float FrontRegion(Vector3 p) { return -p.z; }
float BackRegion(Vector3 p) { return p.z; }

/// Returns a negative value if `p` is in the opening of a coat at the neck. `openingBottom`: height of the
/// opening's lowest point.
float CoatOpening(Vector3 p, float openingBottom) {
    return std::max(std::fabs(p.x) - 0.34f * (p.y - openingBottom), 0.01f - p.z);
}

/// Returns the solid of a coat below the height `waist`. It widens down to the height `hem`, and continues
/// below: Coat() cuts it off there.
Field CoatSkirt(const Model& m, float waist, float hem) {
    const float size = m.measures.male ? 1.13f : 1.0f;
    const Field bell = [=](Vector3 p) {
        const float t = engine::Clamp01((waist - p.y) / (waist - hem));  // 0 at the waist, 1 at the hem
        const float widening = 0.057f * (1 - (1 - t) * (1 - t));
        const float folds = 0.006f * t * std::cos(7 * std::atan2(p.x, p.z));
        const float radius = size * (0.122f + widening + folds);
        // This value would grow faster than the distance from the cloth, so make it smaller.
        return (std::hypot(p.x, (p.z + 0.006f) * 1.12f) - radius) * 0.8f;
    };
    return SmoothUnion(0.02f, {bell, Grow(m.body.torso, 0.016f), Grow(m.body.legs, 0.019f)});
}

/// Makes the belt of the solid `coat`. `waist`: height of its middle.
Garment Belt(const Model& m, const Field& coat, float waist) {
    constexpr float HalfWidth = 0.017f;
    return {.field = Grow(coat, 0.005f),
            .box = {{-0.22f, waist - 0.05f, -0.20f}, {0.22f, waist + 0.05f, 0.20f}},
            // Cut the belt at its upper edge, and leave out the arms, which hang beside it.
            .keep = [=, &m](Vector3 p) { return std::max(p.y - waist - HalfWidth, 0.055f - m.body.arms(p)); },
            .secondKeep = [=](Vector3 p) { return waist - HalfWidth - p.y; },  // its lower edge
            .hem = 0.008f,
            .cell = 0.006f,
            .triangles = 130,
            .material = "Top",
            .shade = {0.70f, 0.70f, 0.70f, 1}};
}

/// Adds the lapels of a coat, and above them the collar around the neck. `cloth`: solid of the coat's upper
/// part. `openingBottom`: height at which the coat closes.
void AddLapels(std::vector<Garment>& coat, const Model& m, const TopCut& cut, const Field& cloth,
               float openingBottom) {
    const BodyMeasures& b = m.measures;
    const auto besideOpening = [=](Vector3 p) { return -0.002f - CoatOpening(p, openingBottom); };

    // The lapels are widest at the chest. They reach up to the collar, and down to where the coat closes.
    Garment lapels = ClothPatch(
        cloth, 0.010f, {{-0.15f, openingBottom - 0.03f, 0.0f}, {0.15f, b.neck, 0.20f}}, [=](Vector3 p) {
            const float x = std::fabs(p.x), up = p.y - openingBottom;
            return std::max(x - 0.012f - 0.66f * up, 0.4f * (up - 0.108f) + 0.9f * (x - 0.087f));
        });
    lapels.secondKeep = besideOpening;
    lapels.triangles = 200;
    lapels.longestEdge = [](Vector3) { return 0.028f; };
    lapels.shade = {0.93f, 0.93f, 0.93f, 1};
    coat.push_back(std::move(lapels));

    // The collar is like a shirt's, but thicker, and it ends where the opening begins.
    Garment collar = Collar(m, cut, cloth);
    const float neckRadius = b.head.neck * b.headScale + cut.neck;
    collar.field = Grow(cloth, 0.011f);
    collar.hem = 0.015f;
    collar.keep = [=, topRegion = TopRegion(m, cut)](Vector3 p) {
        const float angleFromFront = std::atan2(std::fabs(p.x), p.z + 0.012f);
        const float widest = neckRadius + 0.036f + 0.016f * Falloff(angleFromFront - 0.9f, 0.5f);
        return std::max(topRegion(p), DistanceFromNeck(p) - widest);
    };
    collar.secondKeep = besideOpening;
    coat.push_back(std::move(collar));
}

/// Returns a box with rounded edges. `half`: half its size. `round`: radius of its edges.
Field RoundedBox(Vector3 centre, Vector3 half, float round) {
    return [=](Vector3 p) {
        const Vector3 q{std::fabs(p.x - centre.x) - half.x + round,
                        std::fabs(p.y - centre.y) - half.y + round,
                        std::fabs(p.z - centre.z) - half.z + round};
        const Vector3 out{std::max(q.x, 0.0f), std::max(q.y, 0.0f), std::max(q.z, 0.0f)};
        return out.Length() + std::min(std::max({q.x, q.y, q.z}), 0.0f) - round;
    };
}

/// Makes the bag of a backpack with pocket and handle. `middle`: height of its centre; `size`: its scale.
std::vector<Garment> Bag(float middle, float size) {
    const Vector3 at{0, middle, -0.168f * size};  // centre of the bag
    const Field bag = RoundedBox(at, Vector3{0.118f, 0.160f, 0.062f} * size, 0.045f * size);
    const Field pocket = RoundedBox(at + Vector3{0, -0.066f, -0.058f} * size,
                                    Vector3{0.086f, 0.064f, 0.030f} * size, 0.022f * size);
    const Field handle = SmoothTube({{at + Vector3{-0.028f, 0.150f, 0.030f} * size, 0.0075f},
                                     {at + Vector3{-0.020f, 0.182f, 0.030f} * size, 0.0075f},
                                     {at + Vector3{0.020f, 0.182f, 0.030f} * size, 0.0075f},
                                     {at + Vector3{0.028f, 0.150f, 0.030f} * size, 0.0075f}});

    // Paint a curved zip on the bag, and the edge of a lid on the pocket.
    std::vector<Area> zip, lid;
    AddBand(
        zip, [=](Vector3 p) { return p.y - at.y - (0.078f - 2.0f * p.x * p.x) * size; }, 0.005f, BackRegion,
        Seam);
    AddBand(
        lid, [=](Vector3 p) { return p.y - at.y + 0.032f * size; }, 0.004f, BackRegion, Seam);

    const Box room{at - Vector3{0.16f, 0.20f, 0.13f} * size, at + Vector3{0.16f, 0.21f, 0.10f} * size};
    const auto piece = [&](const Field& field, size_t triangles, float shade, std::vector<Area> areas) {
        return Garment{.field = field,
                       .box = room,
                       .cell = 0.006f,
                       .triangles = triangles,
                       .material = "Top",  // the backpack's own material
                       .shade = {shade, shade, shade, 1},
                       .areas = std::move(areas),
                       .slot = Slot::Back,
                       .binding = Garment::Binding::Chest};
    };
    return {piece(bag, 260, 1, zip), piece(pocket, 130, 0.90f, lid), piece(handle, 60, 0.62f, {})};
}

}  // namespace

/// Makes a long coat with a belt. It is wide enough for everything that is worn under it.
std::vector<Garment> Coat(const Model& m) {
    const BodyMeasures& b = m.measures;
    const float waist = b.spine + 0.015f, hem = b.knee.y + 0.095f;
    const TopCut cut{.thick = 0.018f,
                     .hem = waist - 0.012f,
                     .waist = 0.014f,
                     .sleeve = 0.99f,
                     .sleeveWidth = 0.018f,
                     .neck = 0.012f,
                     .collar = 0.010f};
    const Field top = TopField(m, cut), skirt = CoatSkirt(m, waist, hem);

    // Paint a seam where one side of the coat overlaps the other. In the opening at the neck, paint the shirt
    // that is worn under the coat.
    const float openingBottom = b.neck - 0.185f;
    const auto overlap = [=](Vector3 p) {
        return 0.052f - 0.35f * std::max(p.y - openingBottom, 0.0f) - p.x;
    };
    const auto opening = [=](Vector3 p) { return CoatOpening(p, openingBottom); };
    std::vector<Area> upperAreas{{CuffRegion(b, PointOnArm(b, 0.86f)), "", BandShade}};
    std::vector<Area> lowerAreas;
    AddBand(upperAreas, overlap, 0.0035f, FrontRegion, Seam);
    upperAreas.push_back({opening, "Shirt", {0.90f, 0.89f, 0.87f, 1}});
    AddBand(lowerAreas, overlap, 0.0035f, FrontRegion, Seam);

    // The upper part of the coat.
    std::vector<Garment> result;
    const Field cloth = AddFolds(b, top, 0.7f);
    result.push_back({.field = cloth,
                      .box = TopBox(b, b.Wrist().y - 0.05f, -0.05f, b.Wrist().x + 0.08f),
                      .keep = TopRegion(m, cut),
                      .hem = 0.028f,
                      .triangles = 600,
                      .longestEdge =
                          [=](Vector3 p) {
                              const bool isUnderLapel =
                                  p.z > 0 && std::fabs(p.x) < 0.12f && p.y > openingBottom - 0.05f;
                              return isUnderLapel ? 0.030f : 0.100f;  // longer edges would poke through it
                          },
                      .material = "Top",
                      .areas = upperAreas,
                      .pattern = Pattern::Top});

    // The part below the waist.
    result.push_back({.field = skirt,
                      .box = {{-0.30f, hem - 0.03f, -0.27f}, {0.30f, waist + 0.03f, 0.27f}},
                      .keep = [=](Vector3 p) { return std::max(hem - p.y, p.y - waist - 0.005f); },
                      .hem = 0.030f,
                      .lined = true,
                      .triangles = 360,
                      .material = "Top",
                      .areas = lowerAreas,
                      .binding = Garment::Binding::Skirt});

    result.push_back(Belt(m, SmoothUnion(0.01f, {top, skirt}), waist));
    AddLapels(result, m, cut, cloth, openingBottom);
    result.push_back(Buttons(top,
                             {{-0.034f, waist + 0.050f},
                              {0.034f, waist + 0.050f},
                              {-0.034f, waist + 0.105f},
                              {0.034f, waist + 0.105f}},
                             {{-0.06f, waist + 0.02f, 0.03f}, {0.06f, waist + 0.14f, 0.20f}}, 0.0095f));
    return result;
}

/// Makes the skin between neck and shoulders, which shows in wide collars.
Garment NecklineSkin(const Model& m) {
    const BodyMeasures& b = m.measures;
    // Add the lower part of the neck. Its upper part belongs to the mesh of the head.
    const float neck = b.head.neck * b.headScale;
    const Field throat =
        Capsule({0, b.neck - 0.04f, -0.020f}, {0, b.neck + 0.030f, -0.016f}, neck * 1.08f, neck * 0.86f);
    return {.field = SmoothUnion(0.03f, {m.body.torso, throat}),
            .box = {{-0.17f, b.neck - 0.20f, -0.14f}, {0.17f, b.neck + 0.06f, 0.14f}},
            .keep =
                [=](Vector3 p) {
                    // Keep an oval area around the neck, down to the chest.
                    return std::max({std::hypot(p.x * 0.85f, p.z + 0.012f) - 0.112f, b.neck - 0.16f - p.y,
                                     p.y - b.neck - 0.02f});
                },
            .hem = 0,
            .cell = 0.006f,
            .triangles = 300,
            .material = "Face",
            .shade = SkinTone,
            .slot = Slot::Head};
}

/// Makes a backpack. Its straps fit over every top.
std::vector<Garment> Backpack(const Model& m) {
    const BodyMeasures& b = m.measures;
    const float size = b.male ? 1.14f : 1.0f, middle = b.chest + 0.030f * size;
    std::vector<Garment> result = Bag(middle, size);

    // Cut the straps out of a solid that is a little larger than every top. `keep` ends at one edge of a
    // strap, `secondKeep` at the other.
    const TopCut cut{.thick = 0.021f, .waist = 0.018f, .sleeveWidth = 0.015f, .neck = 0.010f};
    const float low = b.chest + 0.010f;                  // height at which the straps turn backwards
    const float strapMiddle = b.male ? 0.110f : 0.094f;  // distance from the middle of the body
    constexpr float HalfWidth = 0.0155f;
    const auto addStraps = [&](float shade, std::function<float(Vector3)> keep,
                               std::function<float(Vector3)> secondKeep) {
        result.push_back({.field = Grow(TopField(m, cut), 0.006f),
                          .box = {{-0.21f, low - 0.05f, -0.17f}, {0.21f, b.neck + 0.05f, 0.19f}},
                          .keep = std::move(keep),
                          .secondKeep = std::move(secondKeep),
                          .hem = 0.010f,
                          .cell = 0.006f,
                          .triangles = 300,
                          .longestEdge = [](Vector3) { return 0.036f; },
                          .material = "Top",
                          .shade = Colour{0.72f, 0.72f, 0.72f, 1} * shade,
                          .slot = Slot::Back});
    };
    // Add the part that runs over the shoulders.
    addStraps(
        /*shade=*/1, [=](Vector3 p) { return std::max(std::fabs(p.x) - strapMiddle - HalfWidth, low - p.y); },
        [=](Vector3 p) { return strapMiddle - HalfWidth - std::fabs(p.x); });

    // Add the part that runs below the arms, back to the bag.
    const auto heightOverStrap = [=](Vector3 p) { return p.y - low - 0.012f + 0.25f * (p.z - 0.06f); };
    addStraps(
        /*shade=*/0.9f,
        [=, &m](Vector3 p) {
            return std::max({heightOverStrap(p) - 0.008f, strapMiddle - std::fabs(p.x), -0.12f - p.z,
                             0.060f - m.body.arms(p)});
        },
        [=](Vector3 p) { return -0.008f - heightOverStrap(p); });
    return result;
}

}  // namespace content
