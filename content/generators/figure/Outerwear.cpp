#include "content/generators/figure/Outerwear.h"

#include <cmath>

#include "content/generators/figure/Tops.h"

namespace content {

namespace {

/// Values for the parameter `within` of AddBand(): the front and the back of the body.
float FrontRegion(Vector3 p) { return -p.z; }
float BackRegion(Vector3 p) { return p.z; }

/// Returns a negative value if `p` is in the opening of a coat at the neck. `deep`: height of the opening's
/// lowest point.
float CoatOpening(Vector3 p, float deep) {
    return std::max(std::fabs(p.x) - 0.34f * (p.y - deep), 0.01f - p.z);
}

/// Adds the lapels of a coat, and above them the collar around the neck.
void AddLapels(std::vector<Garment>& coat, const Model& m, const TopCut& cut, const Field& cloth,
               float deep) {
    const BodyMeasures& b = m.measures;
    const auto besideOpening = [=](Vector3 p) { return -0.002f - CoatOpening(p, deep); };

    // The lapels are widest at the chest. They reach up to the collar, and down to where the coat closes.
    Garment lapels =
        ClothPatch(cloth, 0.010f, {{-0.15f, deep - 0.03f, 0.0f}, {0.15f, b.neck, 0.20f}}, [=](Vector3 p) {
            const float x = std::fabs(p.x), up = p.y - deep;
            return std::max(x - 0.012f - 0.66f * up, 0.4f * (up - 0.108f) + 0.9f * (x - 0.087f));
        });
    lapels.secondKeep = besideOpening;
    lapels.triangles = 200;
    lapels.longestEdge = [](Vector3) { return 0.028f; };
    lapels.shade = {0.93f, 0.93f, 0.93f, 1};
    coat.push_back(std::move(lapels));

    Garment collar = Collar(m, cut, cloth);
    const float inner = b.head.neck * b.headScale + cut.neck;
    collar.field = Grow(cloth, 0.011f);
    collar.hem = 0.015f;
    collar.keep = [=, open = TopRegion(m, cut)](Vector3 p) {
        const float turn = std::atan2(std::fabs(p.x), p.z + 0.012f);  // 0 in front
        const float reach = inner + 0.036f + 0.016f * Falloff(turn - 0.9f, 0.5f);
        return std::max(open(p), std::hypot(p.x, p.z + 0.012f) - reach);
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
    const Vector3 at{0, middle, -0.168f * size};
    const Field bag = RoundedBox(at, Vector3{0.118f, 0.160f, 0.062f} * size, 0.045f * size);
    const Field pocket = RoundedBox(at + Vector3{0, -0.066f, -0.058f} * size,
                                    Vector3{0.086f, 0.064f, 0.030f} * size, 0.022f * size);
    const Field handle = SmoothTube({{at + Vector3{-0.028f, 0.150f, 0.030f} * size, 0.0075f},
                                     {at + Vector3{-0.020f, 0.182f, 0.030f} * size, 0.0075f},
                                     {at + Vector3{0.020f, 0.182f, 0.030f} * size, 0.0075f},
                                     {at + Vector3{0.028f, 0.150f, 0.030f} * size, 0.0075f}});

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
                       .material = "Top",
                       .shade = {shade, shade, shade, 1},
                       .areas = std::move(areas),
                       .slot = Slot::Back,
                       .binding = Garment::Binding::Chest};
    };
    return {piece(bag, 260, 1, zip), piece(pocket, 130, 0.90f, lid), piece(handle, 60, 0.62f, {})};
}

}  // namespace

std::vector<Garment> Coat(const Model& m) {
    const BodyMeasures& b = m.measures;
    const float waist = b.spine + 0.015f, hem = b.knee.y + 0.095f, size = b.male ? 1.13f : 1.0f;
    const TopCut cut{.thick = 0.018f,
                     .hem = waist - 0.012f,
                     .waist = 0.014f,
                     .sleeve = 0.99f,
                     .sleeveWidth = 0.018f,
                     .neck = 0.012f,
                     .collar = 0.010f};
    const Field top = TopField(m, cut);
    const Field bell = [=](Vector3 p) {
        const float t = engine::Clamp01((waist - p.y) / (waist - hem));  // 0 at the waist, 1 at the hem
        const float radius = size * (0.122f + 0.057f * (1 - (1 - t) * (1 - t)) +
                                     0.006f * t * std::cos(7 * std::atan2(p.x, p.z)));
        return (std::hypot(p.x, (p.z + 0.006f) * 1.12f) - radius) * 0.8f;
    };
    const Field skirt = SmoothUnion(0.02f, {bell, Grow(m.body.torso, 0.016f), Grow(m.body.legs, 0.019f)});

    // One side of the coat overlaps the other. At the neck, the coat is open and shows the top that is worn
    // under it.
    const float deep = b.neck - 0.185f;
    const auto overlap = [=](Vector3 p) { return 0.052f - 0.35f * std::max(p.y - deep, 0.0f) - p.x; };
    const auto opening = [=](Vector3 p) { return CoatOpening(p, deep); };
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
                                  p.z > 0 && std::fabs(p.x) < 0.12f && p.y > deep - 0.05f;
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

    // The belt.
    result.push_back(
        {.field = Grow(SmoothUnion(0.01f, {top, skirt}), 0.005f),
         .box = {{-0.22f, waist - 0.05f, -0.20f}, {0.22f, waist + 0.05f, 0.20f}},
         .keep = [=, &m](Vector3 p) { return std::max(p.y - waist - 0.017f, 0.055f - m.body.arms(p)); },
         .secondKeep = [=](Vector3 p) { return waist - 0.017f - p.y; },
         .hem = 0.008f,
         .cell = 0.006f,
         .triangles = 130,
         .material = "Top",
         .shade = {0.70f, 0.70f, 0.70f, 1}});

    AddLapels(result, m, cut, cloth, deep);
    result.push_back(Buttons(top,
                             {{-0.034f, waist + 0.050f},
                              {0.034f, waist + 0.050f},
                              {-0.034f, waist + 0.105f},
                              {0.034f, waist + 0.105f}},
                             {{-0.06f, waist + 0.02f, 0.03f}, {0.06f, waist + 0.14f, 0.20f}}, 0.0095f));
    return result;
}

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

std::vector<Garment> Backpack(const Model& m) {
    const BodyMeasures& b = m.measures;
    const float size = b.male ? 1.14f : 1.0f, middle = b.chest + 0.030f * size;
    std::vector<Garment> result = Bag(middle, size);

    // Cut the straps out of a solid that is a little larger than every top.
    const TopCut cut{.thick = 0.021f, .waist = 0.018f, .sleeveWidth = 0.015f, .neck = 0.010f};
    const float low = b.chest + 0.010f, shoulder = b.male ? 0.110f : 0.094f;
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
    addStraps(
        1, [=](Vector3 p) { return std::max(std::fabs(p.x) - shoulder - 0.0155f, low - p.y); },
        [=](Vector3 p) { return shoulder - 0.0155f - std::fabs(p.x); });

    // Add the part of the straps that runs below the arms, back to the bag.
    const auto aboveStrap = [=](Vector3 p) { return p.y - low - 0.012f + 0.25f * (p.z - 0.06f); };
    addStraps(
        0.9f,
        [=, &m](Vector3 p) {
            return std::max(
                {aboveStrap(p) - 0.008f, shoulder - std::fabs(p.x), -0.12f - p.z, 0.060f - m.body.arms(p)});
        },
        [=](Vector3 p) { return -0.008f - aboveStrap(p); });
    return result;
}

}  // namespace content
