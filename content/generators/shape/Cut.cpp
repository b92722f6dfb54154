#include "content/generators/shape/Cut.h"

#include <algorithm>
#include <map>

namespace content {

namespace {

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
        const bool same = (side(Lerp(surface.positions[a], surface.positions[b], middle)) < 0) == isBelow;
        (same ? low : high) = middle;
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
/// line where `side` is 0; `sides` has the value of `side` for each vertex. Doesn't move vertices on open
/// borders, because other surfaces adjoin them.
void SnapToCut(Surface& surface, const std::function<float(Vector3)>& side, std::vector<float>& sides) {
    std::vector<Vector3> target = surface.positions;
    constexpr float Reach = 0.3f;
    std::vector<float> nearest(sides.size(), Reach);
    for (const auto& border : Borders(surface)) {
        for (const uint32_t vertex : border) nearest[vertex] = 0;
    }
    for (size_t corner = 0; corner < surface.triangles.size(); ++corner) {
        const size_t next = corner % 3 == 2 ? corner - 2 : corner + 1;
        for (const auto& [a, b] : {std::pair{surface.triangles[corner], surface.triangles[next]},
                                   std::pair{surface.triangles[next], surface.triangles[corner]}}) {
            if ((sides[a] < 0) == (sides[b] < 0)) continue;
            const float t = Crossing(surface, side, a, b);
            if (t >= nearest[a]) continue;
            nearest[a] = t;
            target[a] = Lerp(surface.positions[a], surface.positions[b], t);
        }
    }
    for (size_t i = 0; i < sides.size(); ++i) {
        if (nearest[i] == 0 || nearest[i] >= Reach) continue;
        surface.positions[i] = target[i];
        sides[i] = 0;
    }
}

}  // namespace

std::pair<Surface, Surface> Cut(Surface surface, const std::function<float(Vector3)>& side) {
    std::vector<float> sides;
    for (const Vector3 position : surface.positions) sides.push_back(side(position));
    SnapToCut(surface, side, sides);

    std::map<std::pair<uint32_t, uint32_t>, uint32_t> crossings;
    const auto crossing = [&](uint32_t a, uint32_t b) {
        const auto key = std::minmax(a, b);
        const auto [place, isNew] = crossings.try_emplace({key.first, key.second}, 0);
        if (isNew) {
            place->second = AddVertexBetween(surface, key.first, key.second,
                                             Crossing(surface, side, key.first, key.second));
        }
        return place->second;
    };

    std::vector<uint32_t> below, above;
    for (size_t t = 0; t < surface.triangles.size(); t += 3) {
        // Split the triangle at the cut into two polygons: `outline[0]` where `side` is negative,
        // `outline[1]` where it's positive. Vertices on the cut belong to both.
        std::vector<uint32_t> outline[2];
        for (int i = 0; i < 3; ++i) {
            const uint32_t here = surface.triangles[t + i], next = surface.triangles[t + (i + 1) % 3];
            if (sides[here] <= 0) outline[0].push_back(here);
            if (sides[here] >= 0) outline[1].push_back(here);
            if (sides[here] * sides[next] < 0) {
                const uint32_t between = crossing(here, next);
                outline[0].push_back(between);
                outline[1].push_back(between);
            }
        }
        const bool onLine = sides[surface.triangles[t]] == 0 && sides[surface.triangles[t + 1]] == 0 &&
                            sides[surface.triangles[t + 2]] == 0;
        for (int i = 0; i < (onLine ? 1 : 2); ++i) {
            std::vector<uint32_t>& out = i == 0 ? below : above;
            for (size_t k = 2; k < outline[i].size(); ++k) {
                out.insert(out.end(), {outline[i][0], outline[i][k - 1], outline[i][k]});
            }
        }
    }
    return {surface.ExtractTriangles(below), surface.ExtractTriangles(above)};
}

std::vector<std::vector<uint32_t>> Borders(const Surface& surface) {
    std::map<std::pair<uint32_t, uint32_t>, int> uses;
    for (size_t corner = 0; corner < surface.triangles.size(); ++corner) {
        const size_t next = corner % 3 == 2 ? corner - 2 : corner + 1;
        ++uses[{surface.triangles[corner], surface.triangles[next]}];
    }
    std::map<uint32_t, uint32_t> follower;
    for (const auto& [edge, count] : uses) {
        if (!uses.contains({edge.second, edge.first})) follower[edge.first] = edge.second;
    }
    std::vector<std::vector<uint32_t>> loops;
    while (!follower.empty()) {
        std::vector<uint32_t> loop;
        auto place = follower.begin();
        while (place != follower.end()) {
            loop.push_back(place->first);
            const uint32_t next = place->second;
            follower.erase(place);
            place = follower.find(next);
        }
        loops.push_back(std::move(loop));
    }
    return loops;
}

void SnapBorders(Surface& surface, const Surface& to, float reach) {
    std::vector<uint32_t> edge;
    for (const auto& border : Borders(to)) edge.insert(edge.end(), border.begin(), border.end());
    for (const auto& border : Borders(surface)) {
        for (const uint32_t vertex : border) {
            Vector3& position = surface.positions[vertex];
            const auto twin = std::min_element(edge.begin(), edge.end(), [&](uint32_t a, uint32_t b) {
                return Distance(to.positions[a], position) < Distance(to.positions[b], position);
            });
            if (twin == edge.end() || Distance(to.positions[*twin], position) > reach) continue;
            position = to.positions[*twin];
            surface.normals[vertex] = to.normals[*twin];
        }
    }
}

std::vector<uint32_t> ExtendBorder(Surface& surface, const std::vector<uint32_t>& border,
                                   const std::function<Vector3(Vector3)>& to) {
    std::vector<uint32_t> result;
    for (const uint32_t vertex : border) result.push_back(surface.Add(to(surface.positions[vertex])));
    for (size_t i = 0; i < border.size(); ++i) {
        const size_t next = (i + 1) % border.size();
        surface.AddQuad(border[next], border[i], result[i], result[next]);
    }
    return result;
}

void AddHems(Surface& surface, float depth) {
    for (const auto& border : Borders(surface)) {
        const size_t count = border.size();
        const auto first = static_cast<uint32_t>(surface.VertexCount());
        for (const float turned : {0.0f, 1.0f}) {
            for (size_t i = 0; i < count; ++i) {
                const uint32_t from = border[i];
                const Vector3 position = surface.positions[from];
                const Vector3 along = surface.positions[border[(i + 1) % count]] -
                                      surface.positions[border[(i + count - 1) % count]];
                surface.positions.push_back(position - surface.normals[from] * (depth * turned));
                surface.normals.push_back(Unit(Cross(along, surface.normals[from])));
                const Colour colour = surface.colours[from] * (turned ? 0.72f : 0.90f);
                surface.colours.push_back(
                    {colour.r, colour.g, colour.b, surface.colours[from].a * (turned ? 0.45f : 0.9f)});
                if (!surface.weights.empty()) surface.weights.push_back(BoneWeights(surface.weights[from]));
            }
        }
        for (uint32_t i = 0; i < count; ++i) {
            const auto next = static_cast<uint32_t>((i + 1) % count);
            const auto inner = static_cast<uint32_t>(first + count);
            surface.AddQuad(first + next, first + i, inner + i, inner + next);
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
