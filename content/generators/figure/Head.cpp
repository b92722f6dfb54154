#include "content/generators/figure/Head.h"

#include <algorithm>
#include <cmath>

#include "content/generators/shape/Cut.h"
#include "content/generators/shape/Polygonise.h"
#include "content/generators/shape/Simplify.h"
#include "content/generators/shape/Sweep.h"

namespace content {

namespace {

/// Returns the point on the face that is visible at (x, y) from the front.
Vector3 PointOnFace(const Field& field, float x, float y) {
    // Start in front of the nose, and approach the skin in steps. Each is a little shorter than the distance
    // from `field`, which may be slightly too large.
    Vector3 position{x, y, 0.16f};
    for (int step = 0; step < 40; ++step) position.z -= field(position) * 0.9f;
    return position;
}

/// Returns the point on the closed eyelid in the direction (`aside`, `up`) from the centre of the eyeball.
/// The angles are those of EyeAngles.
Vector3 PointOnLid(const HeadShape& shape, const Field& field, float aside, float up) {
    // Start in front of the lid, and approach it in steps, as in PointOnFace().
    float distance = shape.eyeRadius + 0.015f;
    for (int step = 0; step < 30; ++step)
        distance -= field(FromEyeAngles(shape, {aside, up, distance})) * 0.8f;
    return FromEyeAngles(shape, {aside, up, distance});
}

/// Returns a negative value inside the opening between the eyelids, 0 at its edge, and a positive value
/// outside. Works for both eyes. The edge is the same as that of UpperLid() and LowerLid().
float EyeHole(const HeadShape& shape, Vector3 position) {
    const EyeAngles at = ToEyeAngles(shape, position);
    const bool isBesideEye = position.z < shape.eye.z || std::fabs(at.aside) > 1.2f;
    if (isBesideEye) return 1;

    const float betweenCorners = shape.eyeSlant * at.aside;  // height of the line from corner to corner
    const float height = at.up > betweenCorners ? shape.eyeUp : shape.eyeDown;
    const float width = at.aside > 0 ? shape.eyeOuter : shape.eyeInner;
    return std::pow(std::fabs(at.aside) / width, 2.0f) +
           std::pow(std::fabs(at.up - betweenCorners) / height, 1 / 0.75f) - 1;
}

/// Half the height, in metres, of a temporary gap between the lips, in the middle of the mouth. The mouth is
/// cut open and then closed again, so that triangles have edges along the line between the lips.
constexpr float HalfLipGap = 0.0026f;

/// Reach of the skin's ambient occlusion, in metres: parts of the skin that are closer together than this
/// darken each other.
constexpr float SkinShadeReach = 0.022f;

/// Returns a negative value inside the temporary gap between the lips.
float MouthHole(const HeadShape& shape, Vector3 position) {
    const bool isBehindMouth = position.z < 0.05f;
    if (isBehindMouth) return 1;

    const float across = position.x / shape.mouthWidth;
    const float up = (position.y - MouthLine(shape, position.x)) / HalfLipGap;
    return across * across + std::pow(std::fabs(up), 1.5f) - 1;
}

/// Returns 1 in the middle of an ear, falling to 0 around it.
float EarNearness(Vector3 position) {
    return Falloff(Distance(MirrorToRight(position), {0.098f, -0.010f, -0.012f}), 0.038f);
}

/// Returns how long the edges of triangles may be at a position, in metres: short where the face moves.
float LongestEdge(const HeadShape& shape, Vector3 position) {
    // Mouth and lips are wide, so distances to the side count less.
    const float lips = Distance({position.x * 0.4f, position.y, position.z}, {0, -shape.mouth, 0.080f});
    if (lips < 0.011f) return 0.0032f;

    // How far away eyelids, mouth and nose are, without a unit. Below 0.2, edges must be short; above 2, the
    // limit is that of the area around.
    constexpr float Far = 9;
    const EyeAngles eye = ToEyeAngles(shape, position);
    const bool isOnLids = std::fabs(eye.distance - shape.eyeRadius) < 0.012f && position.z > 0.05f;
    const float lids = isOnLids ? std::max(std::fabs(EyeHole(shape, position)), 0.0f) : Far;
    const float mouth =
        Distance({position.x * 0.6f, position.y, position.z}, {0, -shape.mouth, 0.080f}) / 0.03f;
    const float nose = Distance(position, {0, -shape.noseLength, 0.09f}) / 0.03f;
    const float nearestFeature = std::min({lids, mouth, nose});

    const bool isOnThroat = position.y < -0.045f && position.y > -0.135f;
    const bool isOnFace = position.z > 0.01f && position.y < 0.05f;
    float limitAround = 0.040f;
    if (EarNearness(position) > 0)
        limitAround = 0.009f;
    else if (isOnThroat || isOnFace)
        limitAround = 0.016f;
    constexpr float Short = 0.0046f;
    return Short + (limitAround - Short) * SmoothStep(0.2f, 2.0f, nearestFeature);
}

/// Returns the skin of the whole head as one surface, without colours.
Surface Skin(const HeadShape& shape, const Field& field) {
    Surface skin = Polygonise(field, {{-0.112f, -0.18f, -0.135f}, {0.112f, 0.135f, 0.125f}}, 0.0030f);
    Simplify(skin, {.triangles = 1800,
                    .longestEdge = [&](Vector3 p) { return LongestEdge(shape, p); },
                    .importance = [](Vector3 p) { return 1 + 12 * EarNearness(p); }});
    Relax(field, skin, 2);
    return skin;
}

/// Returns the open border whose centre is nearest to a position.
std::vector<uint32_t> BorderAround(const Surface& surface, Vector3 position) {
    std::vector<uint32_t> nearest;
    float nearestDistance = 1e9f;
    for (const auto& border : Borders(surface)) {
        Vector3 sum;
        for (const uint32_t vertex : border) sum += surface.positions[vertex];
        const Vector3 centre = sum / static_cast<float>(border.size());
        const float distance = Distance(centre, position);
        if (distance < nearestDistance) {
            nearestDistance = distance;
            nearest = border;
        }
    }
    return nearest;
}

/// Extends the edges of the eyelids inwards to the eyeballs, so that no gap shows between lid and eye.
void TurnLidsIn(const HeadShape& shape, Surface& face) {
    for (const float side : {1.0f, -1.0f}) {
        const Vector3 middle{shape.eye.x * side, shape.eye.y, shape.eye.z};
        const auto edge = BorderAround(face, middle + Vector3{0, 0, shape.eyeRadius});
        ExtendBorder(face, edge, [&](Vector3 p) {
            // End slightly below the surface of the eyeball.
            return middle + (p - middle).Normalised() * (shape.eyeRadius - 0.0002f);
        });
    }
}

/// Closes the temporary gap between the lips that MouthHole() describes.
void CloseLips(const HeadShape& shape, const Field& field, Surface& face) {
    const auto edge = BorderAround(face, {0, -shape.mouth, 0.082f});
    // For vertices of `edge`, 1 above the mouth line and -1 below it. For all others, 0.
    std::vector<float> sideOf(face.VertexCount(), 0);
    for (const uint32_t vertex : edge) {
        const Vector3 p = face.positions[vertex];
        sideOf[vertex] = p.y > MouthLine(shape, p.x) ? 1.0f : -1.0f;
    }

    // Move the skin around the gap towards the mouth line: next to the gap by half its height, further away
    // less.
    for (size_t i = 0; i < face.VertexCount(); ++i) {
        Vector3& p = face.positions[i];
        const float aboveLine = p.y - MouthLine(shape, p.x);
        const bool isFarFromMouth = p.z < 0.05f || std::fabs(aboveLine) > 0.012f;
        const bool isOnEdge = sideOf[i] != 0;
        if (isFarFromMouth || isOnEdge) continue;

        // Half the height of the gap at this place, which results from the formula in MouthHole().
        const float across = p.x / shape.mouthWidth;
        const float halfGap = HalfLipGap * std::pow(std::max(1 - across * across, 0.0f), 1 / 1.5f);
        p.y -= std::copysign(halfGap * (1 - SmoothStep(0, 0.012f, std::fabs(aboveLine))), aboveLine);
    }

    // Lay the edges of both lips onto the mouth line. SnapTo() and Relax() may move them away again, so
    // repeat this after each of them. A tiny distance remains, by which AddMouth() tells the lips apart.
    const auto joinEdges = [&] {
        for (const uint32_t vertex : edge) {
            Vector3& p = face.positions[vertex];
            p = PointOnFace(field, p.x, MouthLine(shape, p.x) + sideOf[vertex] * 0.00006f);
        }
    };
    const auto mouthNearness = [&](Vector3 p) {
        return Falloff(p.y + shape.mouth, 0.015f) * SmoothStep(0.06f, 0.07f, p.z);
    };
    joinEdges();
    SnapTo(field, face, 0.004f);
    for (int round = 0; round < 4; ++round) {
        joinEdges();
        Relax(field, face, 1, mouthNearness);
    }
    joinEdges();
}

/// Adds the hollow of the mouth. Returns its first ring of vertices, right behind the lips.
std::vector<uint32_t> AddMouth(const HeadShape& shape, Surface& face) {
    auto edge = BorderAround(face, {0, -shape.mouth, 0.082f});
    // Extends the mouth by a ring of vertices: `depth` metres further back, `widthScale` times as wide, and
    // up to `halfHeight` metres above and below the line between the lips.
    const auto addRing = [&](float depth, float widthScale, float halfHeight) {
        edge = ExtendBorder(face, edge, [=, &shape](Vector3 p) {
            const float side = p.y > MouthLine(shape, p.x) ? 1.0f : -1.0f;
            const float across = p.x / shape.mouthWidth;
            const float arch = std::pow(std::max(1 - across * across, 0.0f), 0.3f);
            // Leave each vertex on its side of the line between the lips. When the mouth opens, vertices
            // above the line stay with the upper lip, and vertices below it with the lower lip.
            return Vector3{p.x * widthScale, MouthLine(shape, p.x * widthScale) + side * halfHeight * arch,
                           p.z - depth};
        });
    };

    // Not 0: the next ring has to find out which vertices are above the line.
    constexpr float NearlyClosed = 0.00002f;
    addRing(0.0030f, 1.0f, NearlyClosed);
    const std::vector<uint32_t> behindLips = edge;
    addRing(0.0060f, 1.0f, 0.0070f);
    addRing(0.0250f, 0.9f, 0.0090f);
    FillHole(face, edge);
    return behindLips;
}

/// Returns the colour of the skin: redder on cheeks, nose and ears, and darker in the fold of the upper
/// eyelid.
Colour SkinColour(const HeadShape& shape, Vector3 p) {
    const Colour blush{0.810f, 0.480f, 0.405f, 1};
    const Vector3 onRight = MirrorToRight(p);
    const float cheek = Falloff(Distance(onRight, {0.047f, -0.034f, 0.066f}), 0.030f) * shape.blush;
    const float nose = Falloff(Distance(onRight, {0, -shape.noseLength, 0.1f}), 0.016f) * 0.25f;
    const float ear = Falloff(Distance(onRight, {0.098f, -0.010f, -0.01f}), 0.035f) * 0.5f;
    const Colour colour = Lerp(SkinTone, blush, std::max({cheek, nose, ear}));

    // The fold runs a little above the edge of the lid, and fades out towards the sides of the eye.
    const EyeAngles eye = ToEyeAngles(shape, p);
    const float aboveLid = eye.up - UpperLid(shape, eye.aside);
    const float fold = Falloff(aboveLid - 0.10f, 0.26f) * SmoothStep(1.25f, 0.6f, std::fabs(eye.aside)) *
                       SmoothStep(0.050f, 0.060f, p.z);
    return Lerp(colour, Colour{0.600f, 0.395f, 0.330f, 1}, 0.55f * fold);
}

/// Returns a negative value on the lips, and 0 at their outline.
float LipOutline(const HeadShape& shape, Vector3 p) {
    const bool isBehindMouth = p.z < 0.05f;
    if (isBehindMouth) return 1;
    const float across = p.x / (shape.mouthWidth * 1.03f);
    const float up = p.y - MouthLine(shape, p.x);
    const float dip = 1 - 0.16f * Falloff(p.x, 0.005f);  // in the middle of the upper lip
    const bool isUpperLip = up > 0;
    const float height = isUpperLip ? shape.lips * 1.35f * dip : shape.lips * 1.65f;
    return across * across + std::pow(std::fabs(up) / height, 1.6f) - 1;
}

/// Returns the colour of surfaces that are turned inwards: the rims of the eyelids and the mouth.
Colour InnerColour(const HeadShape& shape, Vector3 p) {
    const bool isInMouth = p.y < -0.03f;
    if (isInMouth) return {0.42f, 0.13f, 0.13f, 1};

    // The rim of the upper lid is dark where it has lashes: everywhere but near the nose.
    const EyeAngles at = ToEyeAngles(shape, p);
    const Colour rim{0.74f, 0.51f, 0.44f, 1}, lashRoots{0.22f, 0.12f, 0.10f, 1};
    const bool isUpperLid = at.up > shape.eyeSlant * at.aside;
    return isUpperLid ? Lerp(rim, lashRoots, SmoothStep(-0.55f, -0.1f, at.aside)) : rim;
}

/// Sets the normals and colours of a face. The first `skinVertices` vertices are skin and keep their normals.
/// The others are in the mouth and at the rims of the eyelids; their normals are calculated from the
/// triangles.
void PaintFace(const HeadShape& shape, const Field& field, Surface& face, size_t skinVertices,
               const std::vector<uint32_t>& behindLips) {
    const std::vector<Vector3> skinNormals(face.normals.begin(),
                                           face.normals.begin() + static_cast<long>(skinVertices));
    face.ComputeNormals();
    std::copy(skinNormals.begin(), skinNormals.end(), face.normals.begin());

    face.colours.resize(face.VertexCount());
    for (size_t i = 0; i < face.VertexCount(); ++i) {
        const bool isSkin = i < skinVertices;
        face.colours[i] =
            isSkin ? SkinColour(shape, face.positions[i]) : InnerColour(shape, face.positions[i]);
    }

    // Set the ambient occlusion, which is the alpha of the colours. The eyelids' rims get more light than the
    // mouth.
    ShadeFolds(face, field, SkinShadeReach);
    for (size_t i = skinVertices; i < face.VertexCount(); ++i) {
        const bool isEyelid = face.positions[i].y > -0.03f;
        face.colours[i].a = isEyelid ? 0.7f : 0.15f;
    }

    // Colour the vertices right behind the lips like shaded lips, because they may show while the mouth is
    // closed.
    for (const uint32_t vertex : behindLips) face.colours[vertex] = {0.40f, 0.17f, 0.16f, 0.6f};
}

/// Cuts the lips out of a painted face, so that their colour ends at a sharp line. Returns them.
Surface CutLips(const HeadShape& shape, Surface& face) {
    auto [lips, rest] = Cut(std::move(face), [&](Vector3 p) { return LipOutline(shape, p); });
    face = std::move(rest);

    const Colour lipColour = Lerp(SkinTone, Colour{0.740f, 0.415f, 0.370f, 1}, shape.red);
    const Colour mouthLineColour =
        Lerp(Colour{0.600f, 0.385f, 0.320f, 1}, Colour{0.520f, 0.235f, 0.210f, 1}, shape.red);
    for (size_t i = 0; i < lips.VertexCount(); ++i) {
        // The part that was cut out also contains the inside of the mouth. It is darker than skin, and keeps
        // its colour.
        const bool isSkin = lips.colours[i].g > 0.5f;
        if (!isSkin) continue;

        const Vector3 p = lips.positions[i];
        const float strength = 0.5f + 0.5f * SmoothStep(0, -0.5f, LipOutline(shape, p));
        const Colour lip = Lerp(lips.colours[i], lipColour, strength);
        lips.colours[i] = Lerp(lip, mouthLineColour, Falloff(p.y - MouthLine(shape, p.x), 0.0036f));
    }
    return lips;
}

/// Sizes of pupil and iris, as angles from the axis of the eyeball in radians. `IrisEdge`: where the dark
/// edge of the iris begins.
constexpr float Pupil = 0.19f, Iris = 0.50f, IrisEdge = 0.455f;

/// Returns the colour of the eyeball, which consists of the pupil and the white: the iris is a separate mesh.
/// `angle`: from the axis of the eyeball, in radians. `direction`: from its centre.
Colour EyeballColour(float angle, Vector3 direction) {
    // For the outermost vertices of the pupil, AddCap() passes an angle slightly beyond the pupil.
    const bool isPupil = angle < Pupil + 0.01f;
    if (isPupil) return {0.05f, 0.035f, 0.04f, 1};

    // The upper lid casts a shadow on the white.
    return Lerp(Colour{0.97f, 0.96f, 0.95f, 1}, Colour{0.66f, 0.64f, 0.70f, 1},
                SmoothStep(0.15f, 0.55f, direction.y));
}

/// Returns the brightness of the iris: dark at the top and along its edge, as if light fell through it from
/// above. The parameters are those of EyeballColour().
Colour IrisColour(float angle, Vector3 direction) {
    const float light = angle < IrisEdge ? Lerp(0.34f, 1.0f, SmoothStep(-0.30f, 0.25f, -direction.y)) : 0.24f;
    return {light, light, light, 1};
}

/// Adds a curved disc that lies on the eyeball, centred on `axis`. It has a ring of vertices at each of
/// `angles`, which are measured from the axis in radians. The same angle twice makes a sharp edge between two
/// colours.
void AddCap(Surface& surface, Vector3 middle, float radius, Vector3 axis, const std::vector<float>& angles,
            const std::function<Colour(float, Vector3)>& colour) {
    constexpr int Sides = 16;
    const Quaternion toAxis = Quaternion::FromTo({0, 0, 1}, axis.Normalised());
    Surface cap;
    for (size_t ring = 0; ring < angles.size(); ++ring) {
        const float angle = angles[ring];
        // At a sharp edge between two colours, the first of the two rings gets the colour inside the edge,
        // and the second one the colour outside.
        const bool isBeforeEdge = ring + 1 < angles.size() && angles[ring + 1] == angle;
        const float colourAngle = isBeforeEdge ? angle - 0.001f : angle + 0.001f;
        for (int k = 0; k < Sides; ++k) {
            const float turn = 6.2831853f * k / Sides;
            const Vector3 direction = toAxis * Vector3{std::cos(turn) * std::sin(angle),
                                                       std::sin(turn) * std::sin(angle), std::cos(angle)};
            cap.Add(middle + direction * radius);
            cap.normals.push_back(direction);
            cap.colours.push_back(colour(colourAngle, direction));
        }

        // Connect the ring with the one before it, unless both are in the same place.
        const bool isAfterEdge = ring > 0 && angles[ring] == angles[ring - 1];
        if (ring == 0 || isAfterEdge) continue;
        const auto inner = static_cast<uint32_t>((ring - 1) * Sides), outer = inner + Sides;
        for (uint32_t k = 0; k < Sides; ++k) {
            const uint32_t next = (k + 1) % Sides;
            cap.AddQuad(inner + k, outer + k, outer + next, inner + next);
        }
    }
    surface.Append(cap);
}

/// Adds both eyeballs with their pupils, and the irises.
void AddEyes(const HeadShape& shape, Head& head) {
    constexpr Vector3 Ahead{0, 0, 1};
    constexpr float WhiteEnd = 1;  // radians from the axis; the lids hide the rest of the eyeball
    for (const float side : {1.0f, -1.0f}) {
        const Vector3 middle{shape.eye.x * side, shape.eye.y, shape.eye.z};
        AddCap(head.eyes, middle, shape.eyeRadius, Ahead, {0, Pupil}, EyeballColour);
        AddCap(head.eyes, middle, shape.eyeRadius, Ahead, {Iris, WhiteEnd}, EyeballColour);
        // The same angle twice gives the dark edge of the iris a sharp border.
        AddCap(head.irises, middle, shape.eyeRadius, Ahead, {Pupil, IrisEdge, IrisEdge, Iris}, IrisColour);

        // Two white spots, slightly in front of the eyeball, look like reflections of light.
        const auto white = [](float, Vector3) { return Colour::White(); };
        const float raised = shape.eyeRadius + 0.0004f;
        AddCap(head.eyes, middle, raised, {0.20f, 0.24f, 1}, {0, 0.105f}, white);
        AddCap(head.eyes, middle, raised, {-0.20f, -0.20f, 1}, {0, 0.05f}, white);
    }
}

/// Makes the upper lashes: a thin, dark bar along the edge of each upper eyelid.
Surface Lashes(const HeadShape& shape, const Field& field) {
    std::vector<CrossSection> sections;
    constexpr int Count = 11;
    const float from = -shape.eyeInner * 0.62f, to = shape.eyeOuter * 1.12f;
    for (int i = 0; i <= Count; ++i) {
        const float t = static_cast<float>(i) / Count;  // from the inner to the outer corner of the eye
        const float aside = from + (to - from) * t;
        const float lid = UpperLid(shape, std::min(aside, shape.eyeOuter));
        // The lashes reach a little beyond the outer corner of the eye, and point up there.
        const float beyond = std::max(aside - shape.eyeOuter, 0.0f);
        const Vector3 edge = PointOnLid(shape, field, aside, lid - 0.012f + beyond * 0.9f);
        const Vector3 out = (edge - shape.eye).Normalised();
        // The lashes are longest in the outer half of the eye, and get shorter towards both ends.
        const float size = shape.lashes * SmoothStep(-0.06f, 0.55f, t) * (1 - SmoothStep(0.82f, 1.02f, t));
        const Vector3 up{0, 1, 0};
        const Vector3 halfThickness = up * (0.0016f * size);
        const Vector3 halfLength = (out + up * 0.35f) * (0.0026f * size);
        sections.push_back({edge, halfThickness, halfLength});
    }
    Surface lashes = Sweep(sections, 4);
    lashes.Append(Surface(lashes).Mirrored());
    constexpr float Occlusion = 0.15f;  // hardly any ambient light, so that the lashes stay dark
    return lashes.Paint(Colour{0.10f, 0.06f, 0.06f, Occlusion});
}

/// Makes both eyebrows. They are white, so that their material can give them any colour.
Surface Brows(const HeadShape& shape, const Field& field) {
    // The line of the right brow, from the nose outwards. It lies on the skin.
    const float height = 0.0335f + shape.brow * -0.5f;  // lower if the brow stands out
    std::vector<Vector3> path;
    for (const auto& [x, y] : {std::pair{0.0150f, 0.0f},
                               {0.0260f, 0.0040f},
                               {0.0400f, 0.0058f},
                               {0.0520f, 0.0030f},
                               {0.0610f, -0.0035f}}) {
        path.push_back(PointOnFace(field, x, height + y));
    }
    // Make the line smooth. Its new points may lie off the skin, so move them onto it.
    path = CurveThrough(path, 1);
    for (Vector3& position : path) position = PointOnFace(field, position.x, position.y);

    // The brow gets thinner towards its outer end.
    const float thickness = shape.brow > 0 ? 1.25f : 1.0f;
    const auto halfSize = [=](float t) {
        const float taper = SmoothStep(-0.05f, 0.26f, t) * (1 - 0.85f * SmoothStep(0.35f, 1.05f, t));
        return Vector2{0.0032f * thickness * taper, 0.0007f * thickness};
    };
    Surface brows = Sweep(SectionsAlong(path, halfSize, [&](Vector3 p) { return NormalAt(field, p); }), 6);

    // Blend the normals of the brows with those of the face, so that the brows are lit like flat hair, not
    // like a round bar.
    for (size_t i = 0; i < brows.VertexCount(); ++i)
        brows.normals[i] = Unit(Lerp(NormalAt(field, brows.positions[i]), brows.normals[i], 0.25f));
    brows.Append(Surface(brows).Mirrored());
    return brows.Paint(Colour::White());
}

/// Makes both rows of teeth, each as a curved bar.
Surface Teeth(const HeadShape& shape) {
    Surface teeth;
    for (const bool isUpperRow : {true, false}) {
        std::vector<CrossSection> sections;
        for (int i = -3; i <= 3; ++i) {
            const float across = i / 3.0f;  // from the left end of the row (-1) to the right one (1)
            const float x = across * shape.mouthWidth * 0.80f;
            const float aboveTeethLine = isUpperRow ? 0.0072f : -0.0041f;
            const Vector3 position{x, TeethLine(shape, x) + aboveTeethLine,
                                   0.0715f - 0.0115f * across * across};
            constexpr Vector3 HalfHeight{0, 0.0036f, 0}, HalfThickness{0, 0, 0.0014f};
            sections.push_back({position, HalfHeight, HalfThickness});
        }
        teeth.Append(Sweep(sections, 6));
    }
    return teeth.Paint(Colour{0.96f, 0.94f, 0.90f, 1});
}

}  // namespace

/// Makes all meshes of a head, in head space.
Head MakeHead(const HeadShape& shape) {
    const Field field = HeadField(shape);
    Head head;
    Surface skin = Skin(shape, field);

    // Separate face and skull behind the cheeks and under the chin, where no expression moves the skin.
    // Cut() returns first the part where the function is negative.
    auto [front, back] = Cut(std::move(skin), [](Vector3 p) { return FaceEdge(p) - p.z; });
    head.skull = std::move(back);

    // Open eyes and mouth, and move the vertices back onto the solid `field`. The lips are then closed again,
    // but are separate.
    front = Cut(std::move(front), [&](Vector3 p) { return EyeHole(shape, p); }).second;
    front = Cut(std::move(front), [&](Vector3 p) { return MouthHole(shape, p); }).second;
    SnapTo(field, front, 0.002f);
    CloseLips(shape, field, front);
    head.face = std::move(front);

    // Vertices that are added from now on aren't skin.
    const size_t skinVertices = head.face.VertexCount();
    TurnLidsIn(shape, head.face);
    const std::vector<uint32_t> behindLips = AddMouth(shape, head.face);
    PaintFace(shape, field, head.face, skinVertices, behindLips);
    head.lips = CutLips(shape, head.face);

    // Snap the skull to the solid, as the face above. Then close the gap that this leaves between them.
    SnapTo(field, head.skull, 0.002f);
    SnapBorders(head.skull, head.face, 0.003f);
    head.skull.Paint([&](Vector3 p, Vector3) { return SkinColour(shape, p); });
    ShadeFolds(head.skull, field, SkinShadeReach);

    AddEyes(shape, head);
    head.lashes = Lashes(shape, field);
    head.brows = Brows(shape, field);
    head.teeth = Teeth(shape);
    return head;
}

}  // namespace content
