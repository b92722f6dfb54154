#include "content/generators/figure/Locks.h"

#include <algorithm>
#include <cmath>

#include "content/generators/shape/Cut.h"
#include "content/generators/shape/Noise.h"
#include "content/generators/shape/Polygonise.h"
#include "content/generators/shape/Simplify.h"
#include "content/generators/shape/Sweep.h"

namespace content {

namespace {

/// The centre of the hair, from which a Bearing points, in head space.
constexpr Vector3 HairCentre{0, 0.020f, -0.012f};

/// Number of strips of triangles side by side in a lock.
constexpr uint32_t LockStrips = 2;

/// Converts the angles of a Bearing to a vector of length 1.
Vector3 Direction(Bearing bearing) {
    const float round = bearing.round * engine::DegreesToRadians, up = bearing.up * engine::DegreesToRadians;
    return {std::sin(round) * std::cos(up), std::sin(up), std::cos(round) * std::cos(up)};
}

/// Returns the point on the surface of the hair that lies in a direction from its centre.
Vector3 PointOnVolume(const Field& volume, Vector3 direction) {
    // Start outside of the hair, and approach it in steps. They are shorter than the distance that `volume`
    // returns, because it may be slightly too large.
    float distance = 0.45f;
    for (int step = 0; step < 48; ++step) distance -= volume(HairCentre + direction * distance) * 0.8f;
    return HairCentre + direction * distance;
}

/// Returns the colour of a lock from its root (`along` is 0) to its tip (1). The root is dark, the tip a
/// little lighter. Between them is a band of light where the hair bends over the skull.
Colour HairShade(float along, float shade) {
    const float value =
        (0.70f + 0.18f * SmoothStep(0.10f, 0.35f, along) + 0.12f * Falloff(along - 0.38f, 0.22f)) * shade;
    return {value, value, value, 1};
}

/// Returns the line along which a lock runs, from its root to the place where its fine tip begins.
std::vector<Vector3> LockPath(const Field& volume, const HairLock& lock, uint32_t number) {
    const float ownHeight = 0.0014f * static_cast<float>(number % 3);  // neighbours have different ones
    const Vector3 from = Direction(lock.from), to = Direction(lock.to);
    // In radians. It must not be 0, because `direction` below is divided by its sine.
    const float angle = std::max(engine::Angle(from, to) * engine::DegreesToRadians, 0.01f);
    const Vector3 aside = Cross(from, to).Normalised() * std::tan(lock.bend * engine::DegreesToRadians);
    constexpr float StepsPerRadian = 9;
    const int steps = std::clamp(static_cast<int>(std::lround(angle * StepsPerRadian)), 2, 20);
    std::vector<Vector3> path;
    for (int i = 0; i <= steps; ++i) {
        // Follow the shortest way over the head, but swing out sideways in the middle, by HairLock::bend.
        const float t = static_cast<float>(i) / static_cast<float>(steps);
        const Vector3 direction =
            (from * std::sin((1 - t) * angle) + to * std::sin(t * angle)) / std::sin(angle);
        const Vector3 position =
            PointOnVolume(volume, (direction + aside * std::sin(3.1416f * t)).Normalised());

        // Sink the root of the lock into the hair, to hide it among the other locks. Lift its tip.
        const float height = Lerp(-0.006f, ownHeight, SmoothStep(0, 0.25f, t)) + lock.tipLift * t * t * t;
        path.push_back(position + NormalAt(volume, position) * height);
    }
    return path;
}

/// Sinks the edges of a lock into `volume`, the solid of the whole hair, so that nobody can look under the
/// lock. In `coordinates`, x runs across the lock and y along it.
void SinkEdges(Surface& surface, const Field& volume, const HairLock& lock) {
    for (size_t i = 0; i < surface.VertexCount(); ++i) {
        const Vector2 at = surface.coordinates[i];
        const bool isBetweenEdges = at.x > 0 && at.x < 1;
        if (isBetweenEdges) continue;

        Vector3& position = surface.positions[i];
        const float height = lock.tipLift * at.y * at.y * at.y;
        // `volume` returns the current height. Edges that are low enough already stay where they are.
        position += NormalAt(volume, position) * std::min(height - 0.0015f - volume(position), 0.0f);
    }
}

/// Adds the fine tip to a lock that runs along `path`. `side` points across the lock's end, `shade` is its
/// brightness. The tip narrows in a curve, like a leaf, and leans a little to one side. `number`, the index
/// of the lock, makes the tips differ.
void AddTip(Surface& surface, const Field& volume, const HairLock& lock, uint32_t number,
            const std::vector<Vector3>& path, Vector3 side, float shade) {
    const Vector3 along = Unit(path.back() - path[path.size() - 2]);
    const Vector3 up = NormalAt(volume, path.back());
    const Vector3 lean = Unit(side) * (0.30f * (Random(number * 5) - 0.5f));
    const float tipLength = lock.ends * (0.65f + 0.55f * Random(number * 7));

    // Adds a vertex near the surface of the hair, with the same normal as the vertex `like`.
    const auto addVertex = [&](Vector3 position, uint32_t like) {
        position += up * std::max(0.0015f - volume(position) + lock.tipLift, -0.004f);
        surface.normals.push_back(Vector3(surface.normals[like]));  // a copy: the list may reallocate
        surface.colours.push_back(HairShade(/*along=*/1, shade * 0.96f));
        return surface.Add(position);
    };

    // Continue from the last row of vertices, first with a narrower row, then with the point of the tip.
    const auto lastRow = static_cast<uint32_t>(surface.VertexCount() - LockStrips - 1);
    const auto narrowerRow = static_cast<uint32_t>(surface.VertexCount());
    const uint32_t middleVertex = lastRow + LockStrips / 2;
    const Vector3 middle = surface.positions[middleVertex];
    for (uint32_t i = 0; i <= LockStrips; ++i) {
        const Vector3 inner = Lerp(middle, surface.positions[lastRow + i], 0.74f);
        addVertex(inner + (along + lean * 0.5f) * (tipLength * 0.58f), lastRow + i);
    }
    const uint32_t point = addVertex(middle + (along + lean) * tipLength, middleVertex);
    for (uint32_t i = 0; i < LockStrips; ++i) {
        surface.AddQuad(lastRow + i, lastRow + i + 1, narrowerRow + i + 1, narrowerRow + i);
        surface.AddTriangle(narrowerRow + i, narrowerRow + i + 1, point);
    }
}

/// Returns the mesh of a lock. `number` is its index in the hair: it makes the locks differ from each other.
Surface MakeLock(const Field& volume, const HairLock& lock, uint32_t number) {
    const std::vector<Vector3> path = LockPath(volume, lock, number);
    // Returns half the width and half the height of the lock at `t`, from 0 (its root) to 1.
    const auto halfSize = [&](float t) {
        // Make all locks wider than HairLock::width, so that neighbours overlap. Otherwise, the cap (the
        // layer below the locks) would show between them as dark spots.
        constexpr float Wider = 1.28f;
        const float taper = (lock.root + (1 - lock.root) * SmoothStep(0, 0.30f, t)) * (1 - 0.35f * t * t);
        return Vector2{lock.width * Wider * taper + 0.0004f,
                       lock.thick * taper * (1 - 0.6f * t * t) + 0.0002f};
    };
    const std::vector<CrossSection> sections =
        SectionsAlong(path, halfSize, [&](Vector3 p) { return NormalAt(volume, p); });
    Surface surface = SweepUpperHalf(sections, LockStrips);
    SinkEdges(surface, volume, lock);

    // Paint the lock darker towards its edges.
    const float shade = 0.90f + 0.10f * Random(number);
    for (const Vector2& at : surface.coordinates) {
        const float edge = std::fabs(at.x * 2 - 1);
        surface.colours.push_back(
            HairShade(at.y, shade * (1 - 0.16f * edge * edge * SmoothStep(0.10f, 0.45f, at.y))));
    }
    surface.coordinates.clear();  // AddTip() adds vertices without coordinates

    AddTip(surface, volume, lock, number, path, sections.back().side, shade);

    // Blend the lock's normals with those of the whole hair, so that single locks don't stand out in the
    // light.
    for (size_t i = 0; i < surface.VertexCount(); ++i) {
        surface.normals[i] =
            (surface.normals[i] * 0.55f + NormalAt(volume, surface.positions[i]) * 0.75f).Normalised();
    }
    return surface;
}

/// Returns the height at which the cap (the layer below the locks) ends. `low` is that of HairCap(). The edge
/// of short hair is lowest in the middle of the neck and has round corners.
float CapEdgeHeight(Vector3 p, float low, bool isShort) {
    const float drop = isShort ? 0.023f : 0.0f;
    return low - drop * SmoothStep(0.060f, 0.026f, std::fabs(p.x));
}

/// Returns the solid of the cap (the layer below the locks). `volume`: solid of the whole hair. `face`: space
/// that stays free. `low`: height at which the cap ends. `hangs`: whether hair hangs down beside the face.
/// `skin`: solid of the head, given only for short hair.
Field CapSolid(const Field& volume, const Field& face, float low, bool hangs, const Field& skin) {
    const Field thinnest = Scalp(0.0012f), thickest = Grow(volume, -0.0010f);
    const Field forehead = ForeheadLayer(0.0023f);
    const bool isShort = skin != nullptr;
    // Short hair also forms a thin layer on the skin of the nape. Far from there, the result needn't be
    // exact, so don't call `skin`.
    const Field nape = [=](Vector3 p) {
        const float fromNape = std::max(p.z + 0.036f, p.y);
        return fromNape > 0.02f ? fromNape : std::max(fromNape, skin(p) - 0.0018f);
    };

    // The cap gets thinner towards its edges: at the forehead and, if the hair is short, at the nape.
    const Field thinned = [=](Vector3 p) {
        const float fromEdge = hangs ? std::max(face(p), 0.5f * (0.02f - p.y))
                                     : std::min(face(p), 0.5f * (p.y - CapEdgeHeight(p, low, isShort)));
        const float layer =
            std::max(Lerp(thinnest(p), thickest(p), SmoothStep(0, 0.030f, fromEdge)), thickest(p));
        return std::min({layer, forehead(p), isShort ? nape(p) : layer});
    };

    // Make the lower edge of the hair slightly uneven, so that it looks natural.
    const Field aboveEdge = [=](Vector3 p) {
        return 0.6f * (CapEdgeHeight(p, low, isShort) + 0.003f * Noise({p.x * 55, 0, p.z * 55}) - p.y);
    };

    // Carve the opening for the face into the solid, but make it 1 cm too small at the hairline. HairCap()
    // cuts off the rest later and leaves a sharp edge. Hair that hangs down beside the face is only carved,
    // so its edge is thick.
    const Field window = [=](Vector3 p) {
        const float tooSmallBy = 0.010f * (hangs ? SmoothStep(0, 0.030f, p.y) : 1.0f);
        return face(p) + tooSmallBy;
    };
    return SmoothDifference(0.003f, SmoothIntersection(0.003f, thinned, aboveEdge), window);
}

}  // namespace

/// Returns the skull without ears and neck, `thickness` metres larger.
Field Scalp(float thickness) {
    return Ellipsoid({0, 0.034f, -0.020f}, Vector3{0.0860f, 0.0900f, 0.0980f} + Vector3::One() * thickness);
}

/// Returns a layer of hair over forehead and temples, `thickness` metres above the skin.
Field ForeheadLayer(float thickness) {
    return [=, skin = HeadField({})](Vector3 p) {
        // Limit this layer of hair to forehead and temples. It must not reach the ears or the back of the
        // head.
        const float below = std::clamp(0.020f + 0.8f * p.z, 0.028f, 0.048f) - p.y;
        const float behind = -0.010f - p.z;
        const float outside = 0.5f * (std::max(below, 0.0f) + std::max(behind, 0.0f));
        // Outside of this area, let the layer sink below the skin. Far outside, the result needn't be exact,
        // so don't call `skin`.
        return outside > 0.02f ? outside : skin(p) - thickness + outside;
    };
}

/// Returns the space that hair leaves free for the face. `hairline`: height of its upper edge. `width`: about
/// half the width of this space.
Field FaceWindow(float hairline, float width) {
    // Join three ellipsoids, so that the opening for the face is wide at the temples. A single ellipsoid
    // would make the hairline pointed in the middle of the forehead.
    constexpr float Aside = 0.022f;
    return SmoothUnion(0.02f,
                       {Ellipsoid({Aside, hairline - 0.115f, 0.085f}, {width - 0.018f, 0.115f, 0.090f}),
                        Ellipsoid({-Aside, hairline - 0.115f, 0.085f}, {width - 0.018f, 0.115f, 0.090f}),
                        Ellipsoid({0, hairline - 0.190f, 0.080f}, {width * 0.95f, 0.120f, 0.085f})});
}

Surface MakeLocks(const Field& volume, const std::vector<HairLock>& locks) {
    Surface result;
    for (size_t i = 0; i < locks.size(); ++i)
        result.Append(MakeLock(volume, locks[i], static_cast<uint32_t>(i)));
    return result;
}

/// Returns the cap: a layer of hair below the locks, which closes the gaps between them. `low`: height at
/// which it ends. `skin`: only given for short hair, which gets thinner down the neck.
Surface HairCap(const Field& volume, const Field& face, float low, size_t triangles, const Field& skin) {
    const bool isShort = skin != nullptr;
    const bool hangs = low < -0.06f;  // down beside the face
    const Field cap = CapSolid(volume, face, low, hangs, skin);
    Surface surface = Polygonise(cap, {{-0.17f, -0.34f, -0.20f}, {0.17f, 0.22f, 0.15f}}, 0.006f);

    // Give the cap triangles as small as those of the locks above it. Larger triangles would poke through the
    // locks.
    Simplify(surface, {.triangles = 2 * triangles});
    SnapTo(cap, surface, 0.005f);

    // Cut off what covers the face. Hair that hangs down beside it stays whole below the eyes.
    const auto outsideFace = [=](Vector3 p) { return std::max(face(p), hangs ? -p.y : -1.0f); };
    surface = Cut(std::move(surface), outsideFace).second;

    // Give the cap the normals of the whole hair: where the cap shows between locks, it should look like
    // their roots. On the neck, the cap keeps its own normals.
    for (size_t i = 0; i < surface.VertexCount(); ++i) {
        const Vector3 p = surface.positions[i];
        const float onNeck = isShort ? SmoothStep(-0.020f, -0.050f, p.y) : 0;
        surface.normals[i] = Unit(Lerp(NormalAt(volume, p), surface.normals[i], onNeck));
    }

    // Make the cap lighter at the back, where short locks blend into it. Make it lighter still towards its
    // lower edge, where the hair is shorter and more skin shines through.
    return surface.Paint([=](Vector3 p, Vector3) {
        const float atBack = isShort ? SmoothStep(0.02f, -0.03f, p.z) : 0;
        const float atLowerEdge = SmoothStep(0.050f, 0, p.y - CapEdgeHeight(p, low, isShort));
        const float value = 0.70f + (0.13f + 0.09f * atLowerEdge) * atBack + 0.03f * Noise(p * 90);
        constexpr float AmbientLight = 0.88f;  // the locks above take away the rest
        return Colour{value, value, value, AmbientLight};
    });
}

}  // namespace content
