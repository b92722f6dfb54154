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

/// Returns the height at which hats end: lower at the back of the head than on the forehead.
float HatEdgeHeight(Vector3 p) { return 0.034f + 0.30f * p.z; }

/// Returns a piece of felt or wool with the shape of the solid `field`, in head space. Keeps only the part
/// where `keep` is negative, or everything if `keep` is null.
Surface Felt(const Field& field, size_t triangles, float shade,
             const std::function<float(Vector3)>& keep = {}, float hem = 0.014f) {
    constexpr float Cell = 0.005f;
    Surface surface = Polygonise(field, AroundHead, Cell);
    Simplify(surface, {.triangles = triangles});
    SnapTo(field, surface, Cell);
    if (keep) surface = Cut(std::move(surface), keep).first;
    surface.Paint({shade, shade, shade, 1});
    ShadeFolds(surface, field, 0.02f);
    if (keep && hem > 0) AddHems(surface, hem);
    return surface;
}

/// Makes a woollen hat with a thick band and a bobble.
Surface Beanie() {
    const Field wool =
        SmoothUnion(0.03f, {Scalp(0.016f), Ellipsoid({0, 0.108f, -0.034f}, {0.070f, 0.056f, 0.074f})});
    Surface hat = Felt(wool, 380, 1, [](Vector3 p) { return HatEdgeHeight(p) + 0.026f - p.y; });

    // Cut the band's two edges one after the other. A single cut would miss the band wherever it lies between
    // the vertices of a triangle.
    Surface band = Felt(
        Scalp(0.022f), 560, 0.90f, [](Vector3 p) { return HatEdgeHeight(p) - p.y; }, /*hem=*/0);
    band = Cut(std::move(band), [](Vector3 p) { return p.y - HatEdgeHeight(p) - 0.042f; }).first;
    AddHems(band, 0.012f);
    hat.Append(band);
    const Field bobble =
        Emboss(Ball({0, 0.178f, -0.036f}, 0.027f), [](Vector3 p) { return 0.0045f * Noise(p * 130); });
    return hat.Append(Felt(bobble, 220, 1.15f));
}

/// Makes a round hat with a brim that hangs down a little.
Surface BucketHat() {
    const Field high =
        SmoothUnion(0.02f, {Scalp(0.018f), Ellipsoid({0, 0.094f, -0.016f}, {0.083f, 0.056f, 0.090f})});
    const Field crown = SmoothIntersection(0.016f, high, HalfSpace({0, 0.137f, 0}, {0, 1, 0.06f}));
    Surface hat = Felt(crown, 420, 1, [](Vector3 p) { return HatEdgeHeight(p) + 0.004f - p.y; });
    Surface brim = Lathe({{0.089f, 0.020f},
                          {0.114f, -0.002f},
                          {0.138f, -0.028f},
                          {0.142f, -0.025f},
                          {0.118f, 0.006f},
                          {0.095f, 0.034f}},
                         32);
    // Make the brim oval like the head, and let it follow the hat's edge.
    for (Vector3& p : brim.positions) {
        p.z = p.z * 1.10f - 0.012f;
        p.y += HatEdgeHeight({0, 0, p.z * 0.8f});
    }
    return hat.Append(brim.Paint({0.92f, 0.92f, 0.92f, 1}));
}

/// Makes the peak of a cap, which bends down at its sides.
Surface Peak() {
    constexpr int Across = 12, Deep = 4;
    constexpr float Half = 60 * engine::DegreesToRadians;  // angle from the middle of the peak to its ends
    Surface peak;
    for (const float thick : {0.0025f, -0.0025f}) {
        const auto firstVertex = static_cast<uint32_t>(peak.VertexCount());
        for (int i = 0; i <= Across; ++i) {
            // Each row of vertices runs forward, from the edge of the cap to the rim of the peak.
            const float side = static_cast<float>(i) / Across * 2 - 1, turn = side * Half;
            const Vector3 inner{0.100f * std::sin(turn), 0, -0.020f + 0.111f * std::cos(turn)};
            const Vector3 outer{0.092f * std::sin(side * 1.45f), 0, 0.052f + 0.116f * std::cos(side * 1.30f)};
            for (int k = 0; k <= Deep; ++k) {
                Vector3 p = Lerp(inner, outer, static_cast<float>(k) / Deep);
                p.y = HatEdgeHeight(inner) + 0.010f - 0.26f * (p.z - inner.z) -
                      1.6f * (p.x * p.x - inner.x * inner.x) + thick;
                peak.Add(p);

                // Connect the vertex with the one before it and with the row before.
                if (i == 0 || k == 0) continue;
                const uint32_t here = firstVertex + static_cast<uint32_t>(i * (Deep + 1) + k);
                const uint32_t before = here - Deep - 1;
                const bool isUpperSide = thick > 0;
                if (isUpperSide)
                    peak.AddQuad(before - 1, before, here, here - 1);
                else
                    peak.AddQuad(here - 1, here, before, before - 1);
            }
        }
    }

    // The rim connects the upper and the lower side. `below`: distance in the list from a vertex of the upper
    // side to the one below it.
    const auto below = static_cast<uint32_t>(peak.VertexCount() / 2);
    for (uint32_t i = 0; i < Across; ++i) {
        const uint32_t here = i * (Deep + 1) + Deep, next = here + Deep + 1;
        peak.AddQuad(here, here + below, next + below, next);
    }
    return peak.ComputeNormals(60).Paint({0.84f, 0.84f, 0.84f, 1});
}

/// Makes a cap with a peak.
Surface Cap() {
    const Field crown = Emboss(Scalp(0.017f), [](Vector3 p) {
        // Add the seams between the cap's six pieces of cloth, which meet at the top.
        const float turn = std::atan2(p.x, p.z + 0.015f) * 3;
        return -0.0016f * Falloff(std::sin(turn), 0.20f) * SmoothStep(0.05f, 0.07f, p.y);
    });
    Surface hat = Felt(crown, 520, 1, [](Vector3 p) { return HatEdgeHeight(p) + 0.004f - p.y; });
    hat.Append(Peak());
    return hat.Append(Felt(Ellipsoid({0, 0.142f, -0.020f}, {0.010f, 0.006f, 0.010f}), 40, 0.84f));
}

/// Makes a flat, soft hat that is tilted to one side.
Surface Beret() {
    const Quaternion tilt = Quaternion::Euler({-6, 0, -11});
    const Field disc = Ellipsoid({0.010f, 0.090f, -0.030f}, {0.124f, 0.046f, 0.126f}, tilt);
    const Field wool =
        Emboss(SmoothUnion(0.02f, {disc, Scalp(0.0155f)}), [](Vector3 p) { return 0.002f * Noise(p * 26); });
    Surface hat = Felt(wool, 680, 1, [](Vector3 p) { return HatEdgeHeight(p) + 0.006f - p.y; });
    return hat.Append(
        Felt(Capsule({0.020f, 0.132f, -0.030f}, {0.024f, 0.148f, -0.032f}, 0.004f, 0.003f), 40, 0.85f));
}

/// Makes round glasses without lenses. Their arms end where the ears begin.
Surface Glasses(const HeadShape& head) {
    constexpr int Corners = 16;
    constexpr float Wire = 0.0026f, Round = 0.0275f;
    const float front = head.eye.z + head.eyeRadius + 0.017f;
    Surface frame;
    for (const float side : {-1.0f, 1.0f}) {
        // Returns a point on a circle around the eye. `turn`: its angle above the direction to the ear.
        const auto aroundEye = [&](float turn, float size) {
            const float x = head.eye.x + 0.002f + std::cos(turn) * size;
            // The frame is bent around the face.
            return Vector3{side * x, -0.002f + std::sin(turn) * size, front - 2.6f * x * x};
        };
        std::vector<Vector3> ring;
        for (int i = 0; i <= Corners; ++i)
            ring.push_back(aroundEye(360 * engine::DegreesToRadians * i / Corners, Round));
        frame.Append(Rod(ring, Wire, 4));

        const Vector3 hinge = aroundEye(0.25f, Round);
        frame.Append(Rod({hinge,
                          hinge + Vector3{side * 0.006f, 0.001f, -0.008f},
                          {side * 0.092f, 0.006f, 0.020f},
                          {side * 0.078f, 0.004f, -0.014f}},
                         Wire * 0.9f, 4));
    }

    // The bridge between the two rings.
    const float inner = head.eye.x + 0.002f - Round;
    frame.Append(
        Rod({{-inner, 0.006f, front}, {0, 0.010f, front + 0.001f}, {inner, 0.006f, front}}, Wire, 4));
    return frame;
}

}  // namespace

std::pair<Surface, Surface> SplitAtHat(const Model& model, const Surface& hair) {
    constexpr float Most = 0.0075f;     // thickness of hair that fits under all hats
    constexpr float Pressed = -0.030f;  // hair is pressed flat above this height, relative to the hat's edge
    const BodyMeasures& bodyMeasures = model.measures;
    const auto toHead = [&](Vector3 p) { return (p - bodyMeasures.headMiddle) / bodyMeasures.headScale; };
    const auto heightOverEdge = [&](Vector3 p) {
        const Vector3 inHead = toHead(p);
        return inHead.y - HatEdgeHeight(inHead);
    };
    auto [upper, lower] = Cut(hair, [&](Vector3 p) { return Pressed - heightOverEdge(p); });

    // The lower part also gets a copy of the hair around the hat's edge, pressed flat. It reaches up under
    // the upper part or the hat.
    Surface aroundEdge = Cut(upper, [&](Vector3 p) { return heightOverEdge(p) - 0.014f; }).first;
    const Field skull = Scalp(0.004f);
    for (Vector3& position : aroundEdge.positions) {
        const Vector3 inHead = toHead(position);
        // Press the hair until it is thinner than `Most`. Its layers keep their order: what was further out
        // stays further out.
        const float out = skull(inHead);
        const float pressedOut = Most * (1 - std::exp(-out / Most));
        const float strength = SmoothStep(Pressed, -0.002f, heightOverEdge(position));
        if (out > 0 && strength > 0) {
            const Vector3 inwards = NormalAt(skull, inHead) * ((out - pressedOut) * strength);
            position = bodyMeasures.FromHead(inHead - inwards);
        }
    }
    lower.Append(aroundEdge);
    return {std::move(upper), std::move(lower)};
}

std::vector<Headwear> MakeHeadwear(const Model& model) {
    const BodyMeasures& bodyMeasures = model.measures;
    const int head = model.skeleton.Find("head01");
    const auto fitted = [&](Slot slot, Surface surface) {
        surface.coordinates.clear();
        surface.Transform(
            Matrix::Compose(bodyMeasures.headMiddle, {}, Vector3::One() * bodyMeasures.headScale));
        BindTo(surface, head);
        return std::vector<Piece>{{slot, "Top", std::move(surface)}};
    };
    return {{"beanie", fitted(Slot::Hair, Beanie())},
            {"bucket_hat", fitted(Slot::Hair, BucketHat())},
            {"cap", fitted(Slot::Hair, Cap())},
            {"beret", fitted(Slot::Hair, Beret())},
            {"round_glasses", fitted(Slot::Eyes, Glasses(bodyMeasures.head))}};
}

}  // namespace content
