#include "content/generators/shape/Cut.h"

#include <algorithm>
#include <map>
#include <set>

namespace content {

namespace {

/// Returns the bone weights of a vertex between two others. `t` is 0 at `a` and 1 at `b`.
BoneWeights Blend(const BoneWeights& a, const BoneWeights& b, float t) {
    std::map<uint16_t, float> sum;
    for (int i = 0; i < 4; ++i) {
        sum[a.bones[i]] += a.weights[i] * (1 - t);
        sum[b.bones[i]] += b.weights[i] * t;
    }
    return BoneWeights::Strongest(sum);
}

/// Returns the position on the edge from `a` (0) to `b` (1) where `side` changes its sign. Searches by
/// bisection, because `side` may be curved or jump between the vertices.
float Crossing(const Surface& surface, const std::function<float(Vector3)>& side, uint32_t a, uint32_t b) {
    const bool isBelow = side(surface.positions[a]) < 0;
    float low = 0, high = 1;
    for (int i = 0; i < 12; ++i) {
        const float middle = (low + high) / 2;
        const Vector3 position = Lerp(surface.positions[a], surface.positions[b], middle);
        const bool isOnSideOfA = (side(position) < 0) == isBelow;
        if (isOnSideOfA)
            low = middle;
        else
            high = middle;
    }
    return (low + high) / 2;
}

/// Adds a vertex between `a` and `b` and interpolates all its data. `t` is 0 at `a` and 1 at `b`.
uint32_t AddVertexBetween(Surface& surface, uint32_t a, uint32_t b, float t) {
    surface.positions.push_back(Lerp(surface.positions[a], surface.positions[b], t));
    if (!surface.normals.empty()) {
        surface.normals.push_back(Lerp(surface.normals[a], surface.normals[b], t).Normalised());
    }
    if (!surface.colours.empty()) surface.colours.push_back(Lerp(surface.colours[a], surface.colours[b], t));
    if (!surface.coordinates.empty()) {
        surface.coordinates.push_back(surface.coordinates[a] * (1 - t) + surface.coordinates[b] * t);
    }
    if (!surface.weights.empty()) surface.weights.push_back(Blend(surface.weights[a], surface.weights[b], t));
    return static_cast<uint32_t>(surface.positions.size() - 1);
}

/// Moves vertices that are close to the cut onto it, so that cutting leaves no thin triangles. The cut is the
/// line where `side` is 0. `sides` has the value of `side` for each vertex, and gets 0 for those that move.
void SnapToCut(Surface& surface, const std::function<float(Vector3)>& side, std::vector<float>& sides) {
    // A vertex moves if the cut crosses one of its edges within this part of the edge's length.
    constexpr float Reach = 0.3f;
    // For each vertex, the nearest crossing on its edges: its position, and how far along the edge it is,
    // from 0 (at the vertex) to `Reach`.
    std::vector<Vector3> target = surface.positions;
    std::vector<float> nearest(sides.size(), Reach);
    // Vertices on open borders must stay, because other surfaces adjoin them. With 0, they get no target: no
    // crossing is nearer.
    for (const auto& border : Borders(surface)) {
        for (const uint32_t vertex : border) nearest[vertex] = 0;
    }

    for (size_t corner = 0; corner < surface.triangles.size(); ++corner) {
        const size_t next = corner % 3 == 2 ? corner - 2 : corner + 1;
        const uint32_t here = surface.triangles[corner], there = surface.triangles[next];
        // Check the edge from both ends.
        for (const auto& [vertex, other] : {std::pair{here, there}, std::pair{there, here}}) {
            const bool isCrossed = (sides[vertex] < 0) != (sides[other] < 0);
            if (!isCrossed) continue;
            const float along = Crossing(surface, side, vertex, other);
            if (along >= nearest[vertex]) continue;
            nearest[vertex] = along;
            target[vertex] = Lerp(surface.positions[vertex], surface.positions[other], along);
        }
    }

    for (size_t i = 0; i < sides.size(); ++i) {
        const bool hasTarget = nearest[i] != 0 && nearest[i] < Reach;
        if (!hasTarget) continue;
        surface.positions[i] = target[i];
        sides[i] = 0;
    }
}

/// Adds the triangles of a convex polygon to `triangles`. `outline`: the polygon's vertices, which may be
/// fewer than three.
void AddPolygon(std::vector<uint32_t>& triangles, const std::vector<uint32_t>& outline) {
    for (size_t i = 2; i < outline.size(); ++i)
        triangles.insert(triangles.end(), {outline[0], outline[i - 1], outline[i]});
}

}  // namespace

// Cuts the surface along the line where `side` changes its sign. Returns first the part where `side` is
// negative, then the rest.
std::pair<Surface, Surface> Cut(Surface surface, const std::function<float(Vector3)>& side) {
    std::vector<float> sides;
    for (const Vector3 position : surface.positions) sides.push_back(side(position));
    SnapToCut(surface, side, sides);

    // The vertices that were added where the cut crosses an edge, by the two ends of the edge.
    std::map<std::pair<uint32_t, uint32_t>, uint32_t> crossings;
    const auto vertexOnEdge = [&](uint32_t a, uint32_t b) {
        // The triangles on both sides of the edge use the same vertex, so the order of the ends doesn't
        // count.
        const uint32_t from = std::min(a, b), to = std::max(a, b);
        const auto [entry, isNew] = crossings.try_emplace({from, to}, 0);
        if (isNew) entry->second = AddVertexBetween(surface, from, to, Crossing(surface, side, from, to));
        return entry->second;
    };

    std::vector<uint32_t> below, above;
    for (size_t t = 0; t < surface.triangles.size(); t += 3) {
        // Split the triangle at the cut into two polygons: one where `side` is negative, one where it's
        // positive. Vertices on the cut belong to both.
        std::vector<uint32_t> outlineBelow, outlineAbove;
        for (int i = 0; i < 3; ++i) {
            const uint32_t here = surface.triangles[t + i], next = surface.triangles[t + (i + 1) % 3];
            if (sides[here] <= 0) outlineBelow.push_back(here);
            if (sides[here] >= 0) outlineAbove.push_back(here);
            const bool isCrossed = sides[here] * sides[next] < 0;
            if (isCrossed) {
                const uint32_t between = vertexOnEdge(here, next);
                outlineBelow.push_back(between);
                outlineAbove.push_back(between);
            }
        }

        AddPolygon(below, outlineBelow);
        // A triangle that lies on the cut with all its vertices would be in both parts. Add it only once.
        const bool isOnCut = sides[surface.triangles[t]] == 0 && sides[surface.triangles[t + 1]] == 0 &&
                             sides[surface.triangles[t + 2]] == 0;
        if (!isOnCut) AddPolygon(above, outlineAbove);
    }
    return {surface.ExtractTriangles(below), surface.ExtractTriangles(above)};
}

// Returns each open border as a loop of vertex indices.
std::vector<std::vector<uint32_t>> Borders(const Surface& surface) {
    // The triangles' edges, as pairs of vertex indices in clockwise direction.
    std::set<std::pair<uint32_t, uint32_t>> edges;
    for (size_t corner = 0; corner < surface.triangles.size(); ++corner) {
        const size_t next = corner % 3 == 2 ? corner - 2 : corner + 1;
        edges.emplace(surface.triangles[corner], surface.triangles[next]);
    }

    // Two triangles that share an edge run along it in opposite directions. So an edge without its opposite
    // is on a border.
    std::map<uint32_t, uint32_t> nextOnBorder;
    for (const auto& [from, to] : edges) {
        if (!edges.contains({to, from})) nextOnBorder[from] = to;
    }

    std::vector<std::vector<uint32_t>> loops;
    while (!nextOnBorder.empty()) {
        // Follow the border from any of its vertices until it returns there.
        std::vector<uint32_t> loop;
        auto edge = nextOnBorder.begin();
        while (edge != nextOnBorder.end()) {
            loop.push_back(edge->first);
            const uint32_t next = edge->second;
            nextOnBorder.erase(edge);
            edge = nextOnBorder.find(next);
        }
        loops.push_back(std::move(loop));
    }
    return loops;
}

// Closes the gaps between two surfaces: moves the vertices on the borders of `surface` to the nearest border
// vertices of `to`, if they are within `reach` metres.
void SnapBorders(Surface& surface, const Surface& to, float reach) {
    std::vector<uint32_t> targets;
    for (const auto& border : Borders(to)) targets.insert(targets.end(), border.begin(), border.end());
    for (const auto& border : Borders(surface)) {
        for (const uint32_t vertex : border) {
            Vector3& position = surface.positions[vertex];
            const auto nearest =
                std::min_element(targets.begin(), targets.end(), [&](uint32_t a, uint32_t b) {
                    return Distance(to.positions[a], position) < Distance(to.positions[b], position);
                });
            if (nearest == targets.end() || Distance(to.positions[*nearest], position) > reach) continue;
            position = to.positions[*nearest];
            surface.normals[vertex] = to.normals[*nearest];
        }
    }
}

// Adds a strip of triangles along a border. `newPosition` returns, for each vertex on the border, where the
// strip ends. Returns the vertices there, which are the new border.
std::vector<uint32_t> ExtendBorder(Surface& surface, const std::vector<uint32_t>& border,
                                   const std::function<Vector3(Vector3)>& newPosition) {
    std::vector<uint32_t> newBorder;
    for (const uint32_t vertex : border)
        newBorder.push_back(surface.Add(newPosition(surface.positions[vertex])));
    for (size_t i = 0; i < border.size(); ++i) {
        const size_t next = (i + 1) % border.size();
        surface.AddQuad(border[next], border[i], newBorder[i], newBorder[next]);
    }
    return newBorder;
}

// Adds a darker strip along each border, turned inwards, which makes the surface look as thick as cloth.
void AddHems(Surface& surface, float depth) {
    for (const auto& border : Borders(surface)) {
        const size_t count = border.size();
        const auto outer = static_cast<uint32_t>(surface.VertexCount());
        const auto inner = static_cast<uint32_t>(outer + count);

        // The vertices of the hem: first its outer edge, which is on the border, then its inner edge, which
        // gets less light.
        for (const bool isInner : {false, true}) {
            const float distanceInwards = isInner ? depth : 0;
            for (size_t i = 0; i < count; ++i) {
                const uint32_t from = border[i];
                const Vector3 position = surface.positions[from];
                const Vector3 along = surface.positions[border[(i + 1) % count]] -
                                      surface.positions[border[(i + count - 1) % count]];
                surface.positions.push_back(position - surface.normals[from] * distanceInwards);
                surface.normals.push_back(Unit(Cross(along, surface.normals[from])));
                const Colour colour = surface.colours[from] * (isInner ? 0.72f : 0.90f);
                const float openness = surface.colours[from].a * (isInner ? 0.45f : 0.9f);
                surface.colours.push_back({colour.r, colour.g, colour.b, openness});
                if (!surface.weights.empty()) surface.weights.push_back(BoneWeights(surface.weights[from]));
            }
        }
        for (uint32_t i = 0; i < count; ++i) {
            const auto next = static_cast<uint32_t>((i + 1) % count);
            surface.AddQuad(outer + next, outer + i, inner + i, inner + next);
        }
    }
}

void FillHole(Surface& surface, const std::vector<uint32_t>& border) {
    Vector3 sum;
    for (const uint32_t vertex : border) sum += surface.positions[vertex];
    const uint32_t middle = surface.Add(sum / static_cast<float>(border.size()));
    for (size_t i = 0; i < border.size(); ++i)
        surface.AddTriangle(border[(i + 1) % border.size()], border[i], middle);
}

}  // namespace content
