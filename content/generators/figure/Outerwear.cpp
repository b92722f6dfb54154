#include "content/generators/figure/Outerwear.h"

#include <cmath>

#include "content/generators/figure/Tops.h"

namespace content {

namespace {

float InFront(Vector3 p) { return -p.z; }
float Behind(Vector3 p) { return p.z; }

}  // namespace

std::vector<Garment> Coat(const Model& m) {
    const Build& b = m.build;
    const float waist = b.spine + 0.015f, hem = b.knee.y + 0.095f, size = b.male ? 1.13f : 1.0f;
    const TopCut cut{.thick = 0.018f,
                     .hem = waist - 0.012f,
                     .waist = 0.014f,
                     .sleeve = 0.99f,
                     .sleeveWidth = 0.018f,
                     .neck = 0.012f,
                     .collar = 0.010f};
    const Field top = Top(m, cut);
    const Field bell = [=](Vector3 p) {
        const float t = engine::Clamp01((waist - p.y) / (waist - hem));
        const float radius = size * (0.122f + 0.052f * (1 - (1 - t) * (1 - t)) +
                                     0.006f * t * std::cos(7 * std::atan2(p.x, p.z)));
        return (std::hypot(p.x, (p.z + 0.006f) * 1.12f) - radius) * 0.8f;
    };
    const Field skirt = Join(0.02f, {bell, Grow(m.body.torso, 0.014f), Grow(m.body.legs, 0.016f)});

    // One side lies over the other. The opening at the neck shows what is worn below.
    const float deep = b.neck - 0.185f;
    const auto overlap = [=](Vector3 p) { return 0.052f - 0.35f * std::max(p.y - deep, 0.0f) - p.x; };
    const auto opening = [=](Vector3 p) {
        return std::max(std::fabs(p.x) - 0.34f * (p.y - deep), 0.01f - p.z);
    };
    std::vector<Area> front{{Cuffs(b, OnArm(b, 0.86f)), "", Deep}}, below;
    AddBand(front, overlap, 0.0035f, InFront, Seam);
    front.push_back({opening, "", {0.48f, 0.48f, 0.50f, 1}});
    AddBand(below, overlap, 0.0035f, InFront, Seam);

    std::vector<Garment> result;
    result.push_back({.field = Folded(b, top, 0.7f),
                      .box = Around(b, cut.hem - 0.03f, -0.05f, b.Wrist().x + 0.08f),
                      .keep = KeepTop(m, cut),
                      .hem = 0.028f,
                      .triangles = 560,
                      .material = "Top",
                      .areas = front,
                      .pattern = Pattern::Top});
    result.push_back({.field = skirt,
                      .box = {{-0.30f, hem - 0.03f, -0.27f}, {0.30f, waist + 0.03f, 0.27f}},
                      .keep = [=](Vector3 p) { return std::max(hem - p.y, p.y - waist - 0.005f); },
                      .hem = 0.030f,
                      .lined = true,
                      .triangles = 360,
                      .material = "Top",
                      .areas = below,
                      .hold = Garment::Hold::Skirt});
    result.push_back(
        {.field = Grow(Join(0.01f, {top, skirt}), 0.005f),
         .box = {{-0.22f, waist - 0.05f, -0.20f}, {0.22f, waist + 0.05f, 0.20f}},
         .keep = [=, &m](Vector3 p) { return std::max(p.y - waist - 0.017f, 0.055f - m.body.arms(p)); },
         .also = [=](Vector3 p) { return waist - 0.017f - p.y; },
         .hem = 0.008f,
         .cell = 0.006f,
         .triangles = 130,
         .material = "Top",
         .shade = {0.70f, 0.70f, 0.70f, 1}});
    // Wide at the shoulders; they end where the coat closes.
    Garment lapels =
        Patch(top, 0.007f, {{-0.13f, deep - 0.03f, 0.0f}, {0.13f, b.neck, 0.20f}}, [=](Vector3 p) {
            const float x = std::fabs(p.x), up = p.y - deep;
            return std::max(x - 0.012f - 0.62f * up, up - 0.135f + 0.35f * x);
        });
    lapels.edge = [](Vector3) { return 0.035f; };
    lapels.also = [=](Vector3 p) { return 0.34f * (p.y - deep) - 0.002f - std::fabs(p.x); };
    result.push_back(std::move(lapels));
    result.push_back(Buttons(top,
                             {{-0.034f, waist + 0.050f},
                              {0.034f, waist + 0.050f},
                              {-0.034f, waist + 0.105f},
                              {0.034f, waist + 0.105f}},
                             {{-0.06f, waist + 0.02f, 0.03f}, {0.06f, waist + 0.14f, 0.20f}}, 0.0095f));
    const float y = b.neck, w = b.male ? 1.15f : 1.0f;
    result.push_back({.field = Symmetric(Strand({{{0.056f * w, y - 0.044f, 0.066f * w}, 0.012f},
                                                 {{0.078f * w, y + 0.002f, 0.016f}, 0.018f},
                                                 {{0.062f * w, y + 0.022f, -0.052f * w}, 0.021f},
                                                 {{0, y + 0.026f, -0.078f * w}, 0.021f}}),
                                         0.004f),
                      .box = {{-0.15f, y - 0.12f, -0.16f}, {0.15f, y + 0.08f, 0.14f}},
                      .cell = 0.005f,
                      .triangles = 170,
                      .material = "Top",
                      .shade = {0.90f, 0.90f, 0.90f, 1}});
    return result;
}

Garment Neckline(const Model& m) {
    const Build& b = m.build;
    // The head's own neck takes over above.
    const float neck = b.head.neck * b.headScale;
    const Field throat =
        Limb({0, b.neck - 0.04f, -0.020f}, {0, b.neck + 0.030f, -0.016f}, neck * 1.08f, neck * 0.86f);
    return {.field = Join(0.03f, {m.body.torso, throat}),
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
    const Build& b = m.build;
    const float size = b.male ? 1.14f : 1.0f, middle = b.chest + 0.030f * size;
    const auto brick = [](Vector3 centre, Vector3 half, float round) {
        return Field([=](Vector3 p) {
            const Vector3 q{std::fabs(p.x - centre.x) - half.x + round,
                            std::fabs(p.y - centre.y) - half.y + round,
                            std::fabs(p.z - centre.z) - half.z + round};
            const Vector3 out{std::max(q.x, 0.0f), std::max(q.y, 0.0f), std::max(q.z, 0.0f)};
            return out.Length() + std::min(std::max({q.x, q.y, q.z}), 0.0f) - round;
        });
    };
    const Vector3 at{0, middle, -0.168f * size};
    const Field bag = brick(at, Vector3{0.118f, 0.160f, 0.062f} * size, 0.045f * size);
    const Field pocket = brick(at + Vector3{0, -0.066f, -0.058f} * size,
                               Vector3{0.086f, 0.064f, 0.030f} * size, 0.022f * size);
    const Field handle = Strand({{at + Vector3{-0.028f, 0.150f, 0.030f} * size, 0.0075f},
                                 {at + Vector3{-0.020f, 0.182f, 0.030f} * size, 0.0075f},
                                 {at + Vector3{0.020f, 0.182f, 0.030f} * size, 0.0075f},
                                 {at + Vector3{0.028f, 0.150f, 0.030f} * size, 0.0075f}});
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
                       .hold = Garment::Hold::Chest};
    };
    std::vector<Area> zip, lid;
    AddBand(
        zip, [=](Vector3 p) { return p.y - at.y - (0.078f - 2.0f * p.x * p.x) * size; }, 0.005f, Behind,
        Seam);
    AddBand(
        lid, [=](Vector3 p) { return p.y - at.y + 0.032f * size; }, 0.004f, Behind, Seam);
    std::vector<Garment> result{piece(bag, 260, 1, zip), piece(pocket, 130, 0.90f, lid),
                                piece(handle, 60, 0.62f, {})};

    const TopCut cut{.thick = 0.021f, .waist = 0.018f, .sleeveWidth = 0.015f, .neck = 0.010f};
    const float low = b.chest + 0.010f, shoulder = b.male ? 0.110f : 0.094f;
    const auto strap = [&](float shade, std::function<float(Vector3)> keep,
                           std::function<float(Vector3)> also) {
        result.push_back({.field = Grow(Top(m, cut), 0.006f),
                          .box = {{-0.21f, low - 0.05f, -0.17f}, {0.21f, b.neck + 0.05f, 0.19f}},
                          .keep = std::move(keep),
                          .also = std::move(also),
                          .hem = 0.010f,
                          .cell = 0.006f,
                          .triangles = 300,
                          .edge = [](Vector3) { return 0.036f; },
                          .material = "Top",
                          .shade = Colour{0.72f, 0.72f, 0.72f, 1} * shade,
                          .slot = Slot::Back});
    };
    strap(
        1, [=](Vector3 p) { return std::max(std::fabs(p.x) - shoulder - 0.0155f, low - p.y); },
        [=](Vector3 p) { return shoulder - 0.0155f - std::fabs(p.x); });
    // Below the arm it runs back to the bag.
    const auto back = [=](Vector3 p) { return p.y - low - 0.012f + 0.25f * (p.z - 0.06f); };
    strap(
        0.9f,
        [=, &m](Vector3 p) {
            return std::max(
                {back(p) - 0.008f, shoulder - std::fabs(p.x), -0.12f - p.z, 0.060f - m.body.arms(p)});
        },
        [=](Vector3 p) { return -0.008f - back(p); });
    return result;
}

}  // namespace content
