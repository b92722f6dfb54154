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

/// Returns a function for the parameter `keep` of Felt(): only what is more than `margin` metres above the
/// edge of hats is left.
std::function<float(Vector3)> KeepAboveEdge(float margin) {
    return [=](Vector3 p) { return HatEdgeHeight(p) + margin - p.y; };
}

/// Returns a piece of felt or wool with the shape of the solid `field`, in head space. Keeps only the part
/// where `keep` is negative, or everything if `keep` is null. `shade`: brightness; `hem`: depth of the hem.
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
    Surface hat = Felt(wool, /*triangles=*/380, /*shade=*/1, KeepAboveEdge(0.026f));

    // Cut the band's two edges one after the other. A single cut would miss the band wherever it lies between
    // the vertices of a triangle.
    Surface band = Felt(Scalp(0.022f), /*triangles=*/560, /*shade=*/0.90f, KeepAboveEdge(0), /*hem=*/0);
    band = Cut(std::move(band), [](Vector3 p) { return p.y - HatEdgeHeight(p) - 0.042f; }).first;
    AddHems(band, 0.012f);
    hat.Append(band);
    const Field bobble =
        Emboss(Ball({0, 0.178f, -0.036f}, 0.027f), [](Vector3 p) { return 0.0045f * Noise(p * 130); });
    return hat.Append(Felt(bobble, /*triangles=*/220, /*shade=*/1.15f));
}

/// Makes a round hat with a brim that hangs down a little.
Surface BucketHat() {
    // A dome that is cut off flat at the top.
    const Field dome =
        SmoothUnion(0.02f, {Scalp(0.018f), Ellipsoid({0, 0.094f, -0.016f}, {0.083f, 0.056f, 0.090f})});
    const Field crown = SmoothIntersection(0.016f, dome, HalfSpace({0, 0.137f, 0}, {0, 1, 0.06f}));
    Surface hat = Felt(crown, /*triangles=*/420, /*shade=*/1, KeepAboveEdge(0.004f));
    // The brim's outline: radius and height of its corners.
    Surface brim = Lathe({{0.089f, 0.020f},
                          {0.114f, -0.002f},
                          {0.138f, -0.028f},
                          {0.142f, -0.025f},
                          {0.118f, 0.006f},
                          {0.095f, 0.034f}},
                         /*sides=*/32);
    // Make the brim oval like the head, and let it follow the hat's edge.
    for (Vector3& p : brim.positions) {
        p.z = p.z * 1.10f - 0.012f;
        p.y += HatEdgeHeight({0, 0, p.z * 0.8f});
    }
    return hat.Append(brim.Paint({0.92f, 0.92f, 0.92f, 1}));
}

/// Makes the peak of a cap, which bends down at its sides.
Surface Peak() {
    constexpr int Across = 12, Deep = 4;  // number of quads from side to side, and from the cap to the rim
    constexpr float HalfAngle = 60 * engine::DegreesToRadians;  // from the middle of the peak to its ends
    Surface peak;
    for (const float aboveMiddle : {0.0025f, -0.0025f}) {
        const auto firstVertex = static_cast<uint32_t>(peak.VertexCount());
        for (int i = 0; i <= Across; ++i) {
            // Each row of vertices runs forward, from the edge of the cap to the rim of the peak.
            const float side = static_cast<float>(i) / Across * 2 - 1, turn = side * HalfAngle;
            const Vector3 inner{0.100f * std::sin(turn), 0, -0.020f + 0.111f * std::cos(turn)};
            const Vector3 outer{0.092f * std::sin(side * 1.45f), 0, 0.052f + 0.116f * std::cos(side * 1.30f)};
            for (int k = 0; k <= Deep; ++k) {
                Vector3 p = Lerp(inner, outer, static_cast<float>(k) / Deep);
                const float forwardSlope = 0.26f * (p.z - inner.z);
                const float bendAtSides = 1.6f * (p.x * p.x - inner.x * inner.x);
                p.y = HatEdgeHeight(inner) + 0.010f - forwardSlope - bendAtSides + aboveMiddle;
                peak.Add(p);

                // Connect the vertex with the one before it and with the row before.
                if (i == 0 || k == 0) continue;
                const uint32_t here = firstVertex + static_cast<uint32_t>(i * (Deep + 1) + k);
                const uint32_t before = here - Deep - 1;
                const bool isUpperSide = aboveMiddle > 0;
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
    return peak.ComputeNormals(/*creaseDegrees=*/60).Paint({0.84f, 0.84f, 0.84f, 1});
}

/// Makes a cap with a peak.
Surface Cap() {
    const Field crown = Emboss(Scalp(0.017f), [](Vector3 p) {
        // Add the seams between the cap's six pieces of cloth, which meet at the top.
        const float turn = std::atan2(p.x, p.z + 0.015f) * 3;
        return -0.0016f * Falloff(std::sin(turn), 0.20f) * SmoothStep(0.05f, 0.07f, p.y);
    });
    Surface hat = Felt(crown, /*triangles=*/520, /*shade=*/1, KeepAboveEdge(0.004f));
    hat.Append(Peak());
    const Field button = Ellipsoid({0, 0.142f, -0.020f}, {0.010f, 0.006f, 0.010f});
    return hat.Append(Felt(button, /*triangles=*/40, /*shade=*/0.84f));
}

/// Makes a flat, soft hat that is tilted to one side.
Surface Beret() {
    const Quaternion tilt = Quaternion::Euler({-6, 0, -11});
    const Field disc = Ellipsoid({0.010f, 0.090f, -0.030f}, {0.124f, 0.046f, 0.126f}, tilt);
    const Field wool =
        Emboss(SmoothUnion(0.02f, {disc, Scalp(0.0155f)}), [](Vector3 p) { return 0.002f * Noise(p * 26); });
    Surface hat = Felt(wool, /*triangles=*/680, /*shade=*/1, KeepAboveEdge(0.006f));
    const Field stalk = Capsule({0.020f, 0.132f, -0.030f}, {0.024f, 0.148f, -0.032f}, 0.004f, 0.003f);
    return hat.Append(Felt(stalk, /*triangles=*/40, /*shade=*/0.85f));
}

/// Makes round glasses without lenses. Their arms end where the ears begin.
Surface Glasses(const HeadShape& head) {
    constexpr int Corners = 16;  // of each ring
    constexpr float WireRadius = 0.0026f, RingRadius = 0.0275f;
    const float ringMiddle = head.eye.x + 0.002f;
    const float front = head.eye.z + head.eyeRadius + 0.017f;
    Surface frame;
    for (const float side : {-1.0f, 1.0f}) {
        // Returns a point on the ring around the eye. `turn`: its angle above the direction to the ear.
        const auto pointOnRing = [&](float turn) {
            const float x = ringMiddle + std::cos(turn) * RingRadius;
            // The frame is bent around the face.
            return Vector3{side * x, -0.002f + std::sin(turn) * RingRadius, front - 2.6f * x * x};
        };
        std::vector<Vector3> ring;
        for (int i = 0; i <= Corners; ++i)
            ring.push_back(pointOnRing(360 * engine::DegreesToRadians * i / Corners));
        frame.Append(Rod(ring, WireRadius, /*sides=*/4));

        // The arm runs from the hinge outwards and then back to the ear.
        const Vector3 hinge = pointOnRing(0.25f);
        frame.Append(Rod({hinge,
                          hinge + Vector3{side * 0.006f, 0.001f, -0.008f},
                          {side * 0.092f, 0.006f, 0.020f},
                          {side * 0.078f, 0.004f, -0.014f}},
                         WireRadius * 0.9f, /*sides=*/4));
    }

    // The bridge between the two rings.
    const float inner = ringMiddle - RingRadius;
    frame.Append(Rod({{-inner, 0.006f, front}, {0, 0.010f, front + 0.001f}, {inner, 0.006f, front}},
                     WireRadius, /*sides=*/4));
    return frame;
}

}  // namespace

/// Splits hair into an upper part, which a hat replaces, and a lower part, which stays visible below the hat.
std::pair<Surface, Surface> SplitAtHat(const Model& model, const Surface& hair) {
    constexpr float ThicknessUnderHats = 0.0075f;  // hair up to this thickness fits under all hats
    constexpr float SplitHeight = -0.030f;         // relative to the hat's edge
    const BodyMeasures& bodyMeasures = model.measures;
    const auto toHead = [&](Vector3 p) { return (p - bodyMeasures.headMiddle) / bodyMeasures.headScale; };
    const auto heightOverEdge = [&](Vector3 p) {
        const Vector3 inHead = toHead(p);
        return inHead.y - HatEdgeHeight(inHead);
    };
    auto [upper, lower] = Cut(hair, [&](Vector3 p) { return SplitHeight - heightOverEdge(p); });

    // The lower part also gets a copy of the hair around the hat's edge, pressed flat. It reaches up under
    // the upper part or the hat.
    Surface aroundEdge = Cut(upper, [&](Vector3 p) { return heightOverEdge(p) - 0.014f; }).first;
    const Field skull = Scalp(0.004f);
    for (Vector3& position : aroundEdge.positions) {
        const Vector3 inHead = toHead(position);
        // Press the hair until it is thinner than `ThicknessUnderHats`. Its layers keep their order: what was
        // further out stays further out.
        const float fromSkull = skull(inHead);
        const float pressed = ThicknessUnderHats * (1 - std::exp(-fromSkull / ThicknessUnderHats));
        const float strength = SmoothStep(SplitHeight, -0.002f, heightOverEdge(position));
        if (fromSkull > 0 && strength > 0) {
            const Vector3 excess = NormalAt(skull, inHead) * ((fromSkull - pressed) * strength);
            position = bodyMeasures.FromHead(inHead - excess);
        }
    }
    lower.Append(aroundEdge);
    return {std::move(upper), std::move(lower)};
}

/// Makes all hats and glasses for a body. Hats take the slot of the upper hair, which they replace.
std::vector<Headwear> MakeHeadwear(const Model& model) {
    const BodyMeasures& bodyMeasures = model.measures;
    const int wholeHead = model.skeleton.Find("head01");
    // Moves a surface from head space onto the head, and lets the head's bone move it.
    const auto placeOnHead = [&](Slot slot, Surface surface) {
        surface.coordinates.clear();  // headwear has no texture
        surface.Transform(
            Matrix::Compose(bodyMeasures.headMiddle, {}, Vector3::One() * bodyMeasures.headScale));
        BindTo(surface, wholeHead);
        constexpr const char* OwnMaterial = "Top";
        return std::vector<Piece>{{slot, OwnMaterial, std::move(surface)}};
    };
    return {{"beanie", placeOnHead(Slot::Hair, Beanie())},
            {"bucket_hat", placeOnHead(Slot::Hair, BucketHat())},
            {"cap", placeOnHead(Slot::Hair, Cap())},
            {"beret", placeOnHead(Slot::Hair, Beret())},
            {"round_glasses", placeOnHead(Slot::Eyes, Glasses(bodyMeasures.head))}};
}

}  // namespace content
