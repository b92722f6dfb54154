#include "content/generators/figure/Headwear.h"

#include <cmath>

#include "content/generators/figure/Locks.h"
#include "content/generators/shape/Cut.h"
#include "content/generators/shape/Noise.h"
#include "content/generators/shape/Simplify.h"
#include "content/generators/shape/Solids.h"

namespace content {

namespace {

constexpr Box AroundHead{{-0.20f, -0.10f, -0.20f}, {0.20f, 0.25f, 0.24f}};

/// Where hats end: lower at the back than on the forehead.
float Edge(Vector3 p) { return 0.034f + 0.30f * p.z; }

/// Felt or wool in the head's own space.
Surface Felt(const Field& field, size_t triangles, float shade,
             const std::function<float(Vector3)>& keep = {}, float hem = 0.014f) {
    constexpr float Cell = 0.005f;
    Surface surface = Polygonise(field, AroundHead, Cell);
    Simplify(surface, {.triangles = triangles});
    SnapTo(field, surface, Cell);
    if (keep) surface = Cut(std::move(surface), keep).first;
    surface.Paint({shade, shade, shade, 1});
    Shade(surface, field, 0.02f);
    if (keep && hem > 0) AddHems(surface, hem);
    return surface;
}

/// With a thick band and a bobble.
Surface Beanie() {
    const auto ribs = [](float deep) {
        return [=](Vector3 p) { return deep * std::sin(std::atan2(p.x, p.z + 0.015f) * 30); };
    };
    const Field wool = Join(0.03f, {Scalp(0.021f), Egg({0, 0.112f, -0.030f}, {0.074f, 0.060f, 0.078f})});
    Surface hat =
        Felt(Emboss(wool, ribs(0.0009f)), 1100, 1, [](Vector3 p) { return Edge(p) + 0.010f - p.y; });
    // In two cuts: it is narrower than some triangles.
    Surface band = Felt(
        Emboss(Scalp(0.028f), ribs(0.0016f)), 1300, 0.90f, [](Vector3 p) { return Edge(p) - p.y; }, 0);
    band = Cut(std::move(band), [](Vector3 p) { return p.y - Edge(p) - 0.042f; }).first;
    AddHems(band, 0.012f);
    hat.Append(band);
    const Field bobble =
        Emboss(Ball({0, 0.186f, -0.030f}, 0.029f), [](Vector3 p) { return 0.0045f * Noise(p * 130); });
    return hat.Append(Felt(bobble, 360, 1.15f));
}

/// Round, with a brim that hangs a little.
Surface BucketHat() {
    const Field high = Join(0.02f, {Scalp(0.024f), Egg({0, 0.100f, -0.014f}, {0.088f, 0.056f, 0.094f})});
    const Field crown = Overlap(0.016f, high, Below({0, 0.143f, 0}, {0, 1, 0.06f}));
    Surface hat = Felt(crown, 700, 1, [](Vector3 p) { return Edge(p) + 0.004f - p.y; });
    Surface brim = Lathe({{0.094f, 0.020f},
                          {0.118f, -0.006f},
                          {0.140f, -0.040f},
                          {0.144f, -0.037f},
                          {0.122f, 0.002f},
                          {0.100f, 0.034f}},
                         40);
    for (Vector3& p : brim.positions) {
        p.z = p.z * 1.10f - 0.010f;
        p.y += Edge({0, 0, p.z * 0.8f});
    }
    return hat.Append(brim.Paint({0.92f, 0.92f, 0.92f, 1}));
}

/// With a peak above the eyes.
Surface Cap() {
    const Field crown = Emboss(Scalp(0.022f), [](Vector3 p) {
        // Six pieces of cloth, sewn together at the top.
        const float turn = std::atan2(p.x, p.z + 0.015f) * 3;
        return -0.0022f * Bump(std::sin(turn), 0.16f) * Step(0.05f, 0.07f, p.y);
    });
    Surface hat = Felt(crown, 1300, 1, [](Vector3 p) { return Edge(p) + 0.004f - p.y; });
    const Field peak = [](Vector3 p) {
        const float height = 0.072f - 0.32f * (p.z - 0.08f) - 5.2f * p.x * p.x;
        const float outline = (std::hypot(p.x / 0.086f, (p.z - 0.078f) / 0.098f) - 1) * 0.08f;
        return std::max({std::fabs(p.y - height) * 0.85f - 0.0042f, outline, 0.060f - p.z}) * 0.9f;
    };
    hat.Append(Felt(peak, 420, 0.84f));
    return hat.Append(Felt(Egg({0, 0.138f, -0.016f}, {0.010f, 0.008f, 0.010f}), 60, 0.84f));
}

/// Round frames without glass; the sides run to the ears.
Surface Glasses(const HeadShape& head) {
    constexpr int Corners = 28;
    constexpr float Wire = 0.0024f, Round = 0.0315f;
    const float front = head.eye.z + head.eyeRadius + 0.017f;
    Surface frame;
    for (const float side : {-1.0f, 1.0f}) {
        const auto place = [&](float turn, float size) {
            const float x = head.eye.x + 0.002f + std::cos(turn) * size;
            // Bent around the face.
            return Vector3{side * x, -0.002f + std::sin(turn) * size, front - 2.6f * x * x};
        };
        std::vector<Vector3> ring;
        for (int i = 0; i <= Corners; ++i)
            ring.push_back(place(360 * engine::DegreesToRadians * i / Corners, Round));
        frame.Append(Rod(ring, Wire, 6));
        const Vector3 hinge = place(0.25f, Round);
        frame.Append(Rod({hinge,
                          hinge + Vector3{side * 0.006f, 0.001f, -0.008f},
                          {side * 0.092f, 0.006f, 0.020f},
                          {side * 0.093f, 0.004f, -0.012f},
                          {side * 0.090f, -0.016f, -0.028f}},
                         Wire * 0.9f, 6));
    }
    const float inner = head.eye.x + 0.002f - Round;
    frame.Append(
        Rod({{-inner, 0.006f, front}, {0, 0.010f, front + 0.001f}, {inner, 0.006f, front}}, Wire, 6));
    return frame;
}

/// Without what a hat covers, and pressed down where it sits.
Surface BelowHat(const Model& model, const Surface& hair) {
    const Build& build = model.build;
    const auto toHead = [&](Vector3 p) { return (p - build.headMiddle) / build.headScale; };
    Surface below = Cut(hair, [&](Vector3 p) {
                        const Vector3 inHead = toHead(p);
                        return inHead.y - Edge(inHead) - 0.014f;
                    }).first;
    const Field skull = Scalp(0.014f);
    for (Vector3& place : below.positions) {
        const Vector3 inHead = toHead(place);
        const float out = skull(inHead), pressed = Step(-0.024f, 0.002f, inHead.y - Edge(inHead));
        if (out > 0 && pressed > 0) place = build.InHead(inHead - Slope(skull, inHead) * (out * pressed));
    }
    return below;
}

}  // namespace

std::vector<Headwear> MakeHeadwear(const Model& model, const Surface& hair) {
    const Build& build = model.build;
    const int head = model.skeleton.Find("head");
    const auto fitted = [&](Slot slot, Surface surface) {
        surface.coordinates.clear();
        surface.Transform(Matrix::Place(build.headMiddle, {}, Vector3::One() * build.headScale));
        BindTo(surface, head);
        return Piece{slot, "Top", std::move(surface)};
    };
    const Surface below = BelowHat(model, hair);
    std::vector<Headwear> result;
    const auto add = [&](const char* name, Surface hat) {
        result.push_back({name, {fitted(Slot::Hair, std::move(hat)), {Slot::Hair, "Hair", below}}});
    };
    add("beanie", Beanie());
    add("bucket_hat", BucketHat());
    add("cap", Cap());
    result.push_back({"round_glasses", {fitted(Slot::Eyes, Glasses(build.head))}});
    return result;
}

}  // namespace content
