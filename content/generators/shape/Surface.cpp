#include "content/generators/shape/Surface.h"

#include <algorithm>
#include <cmath>
#include <tuple>

namespace content {

namespace {

template <typename T>
void AppendList(std::vector<T>& to, const std::vector<T>& from) {
    to.insert(to.end(), from.begin(), from.end());
}

std::vector<Vector3> FaceNormals(const Surface& surface) {
    std::vector<Vector3> result(surface.TriangleCount());
    for (size_t t = 0; t < result.size(); ++t) {
        const uint32_t* corner = &surface.triangles[t * 3];
        const Vector3 a = surface.positions[corner[0]];
        result[t] = Unit(Cross(surface.positions[corner[1]] - a, surface.positions[corner[2]] - a));
    }
    return result;
}

/// A position rounded to 0.01 mm: equal for vertices at the same place.
using Cell = std::tuple<int, int, int>;
Cell CellOf(Vector3 position) {
    const auto number = [](float value) { return static_cast<int>(std::lround(value * 1e5f)); };
    return {number(position.x), number(position.y), number(position.z)};
}

/// Returns the angle of a triangle at one of its corners. `corner`: index in `surface.triangles`.
float CornerAngle(const Surface& surface, size_t corner) {
    const size_t first = corner / 3 * 3;
    const Vector3 here = surface.positions[surface.triangles[corner]];
    const Vector3 next = surface.positions[surface.triangles[first + (corner + 1) % 3]];
    const Vector3 last = surface.positions[surface.triangles[first + (corner + 2) % 3]];
    return engine::Angle(next - here, last - here);
}

}  // namespace

BoneWeights BoneWeights::Strongest(const std::map<uint16_t, float>& weights, size_t most) {
    // Negative weights, so that the strongest bones come first.
    std::vector<std::pair<float, uint16_t>> order;
    for (const auto& [bone, weight] : weights) order.emplace_back(-weight, bone);
    std::sort(order.begin(), order.end());
    order.resize(std::min(order.size(), most));

    float total = 0;
    for (const auto& [negativeWeight, bone] : order) total -= negativeWeight;
    BoneWeights result;
    result.weights = {};
    for (size_t i = 0; i < order.size(); ++i) {
        result.bones[i] = order[i].second;
        result.weights[i] = -order[i].first / total;
    }
    return result;
}

uint32_t Surface::Add(Vector3 position) {
    positions.push_back(position);
    return static_cast<uint32_t>(positions.size() - 1);
}

void Surface::AddQuad(uint32_t a, uint32_t b, uint32_t c, uint32_t d) {
    AddTriangle(a, b, c);
    AddTriangle(a, c, d);
}

Surface& Surface::Append(const Surface& other) {
    const auto base = static_cast<uint32_t>(positions.size());
    AppendList(positions, other.positions);
    AppendList(normals, other.normals);
    AppendList(colours, other.colours);
    AppendList(coordinates, other.coordinates);
    AppendList(weights, other.weights);
    for (uint32_t index : other.triangles) triangles.push_back(base + index);
    return *this;
}

Surface& Surface::Paint(Colour colour) {
    colours.assign(positions.size(), colour);
    return *this;
}

Surface& Surface::Paint(const std::function<Colour(Vector3, Vector3)>& colour) {
    colours.resize(positions.size());
    for (size_t i = 0; i < positions.size(); ++i) {
        colours[i] = colour(positions[i], normals.empty() ? Vector3{} : normals[i]);
    }
    return *this;
}

Surface& Surface::Move(Vector3 by) {
    for (Vector3& position : positions) position += by;
    return *this;
}

Surface& Surface::Transform(const Matrix& matrix) {
    for (Vector3& position : positions) position = matrix.TransformPoint(position);
    if (normals.empty()) return *this;
    // The transposed inverse keeps normals perpendicular to the surface, even if the scale is uneven.
    const Matrix inverse = matrix.Inverse();
    const float* m = inverse.m;
    for (Vector3& n : normals) {
        n = Vector3{m[0] * n.x + m[1] * n.y + m[2] * n.z, m[4] * n.x + m[5] * n.y + m[6] * n.z,
                    m[8] * n.x + m[9] * n.y + m[10] * n.z}
                .Normalised();
    }
    return *this;
}

Surface& Surface::Flip() {
    for (size_t t = 0; t < triangles.size(); t += 3) std::swap(triangles[t + 1], triangles[t + 2]);
    for (Vector3& normal : normals) normal = -normal;
    return *this;
}

Surface Surface::Mirrored() const {
    Surface result = *this;
    for (Vector3& position : result.positions) position.x = -position.x;
    for (Vector3& normal : result.normals) normal.x = -normal.x;
    for (size_t t = 0; t < triangles.size(); t += 3)
        std::swap(result.triangles[t + 1], result.triangles[t + 2]);
    return result;
}

Surface Surface::ExtractTriangles(const std::vector<uint32_t>& corners) const {
    Surface result;
    // The index in `result` of each vertex, or UINT32_MAX if it hasn't been copied yet.
    std::vector<uint32_t> newIndices(positions.size(), UINT32_MAX);
    for (const uint32_t index : corners) {
        const bool isNew = newIndices[index] == UINT32_MAX;
        if (isNew) {
            newIndices[index] = result.Add(positions[index]);
            if (!normals.empty()) result.normals.push_back(normals[index]);
            if (!colours.empty()) result.colours.push_back(colours[index]);
            if (!coordinates.empty()) result.coordinates.push_back(coordinates[index]);
            if (!weights.empty()) result.weights.push_back(weights[index]);
        }
        result.triangles.push_back(newIndices[index]);
    }
    return result;
}

Surface& Surface::ComputeNormals(float creaseDegrees) {
    const std::vector<Vector3> faces = FaceNormals(*this);
    std::vector<std::vector<uint32_t>> cornersAt(positions.size());
    for (uint32_t corner = 0; corner < triangles.size(); ++corner)
        cornersAt[triangles[corner]].push_back(corner);

    Surface result;
    result.triangles.resize(triangles.size());
    const float limit = std::cos(creaseDegrees * engine::DegreesToRadians);
    const bool hasCreases = creaseDegrees < 180;
    for (uint32_t vertex = 0; vertex < positions.size(); ++vertex) {
        // The copies of this vertex, by their rounded normals. Corners with the same normal share a copy.
        std::map<std::tuple<int, int, int>, uint32_t> copies;
        for (const uint32_t corner : cornersAt[vertex]) {
            // The normal is the average over all triangles here that aren't behind a crease.
            const Vector3 own = faces[corner / 3];
            Vector3 sum;
            for (const uint32_t other : cornersAt[vertex]) {
                const Vector3 face = faces[other / 3];
                if (!hasCreases || Dot(own, face) >= limit) sum += face * CornerAngle(*this, other);
            }
            const Vector3 normal = sum.Normalised();
            const auto key = std::make_tuple(static_cast<int>(std::lround(normal.x * 500)),
                                             static_cast<int>(std::lround(normal.y * 500)),
                                             static_cast<int>(std::lround(normal.z * 500)));
            const auto [copy, isNew] =
                copies.try_emplace(key, static_cast<uint32_t>(result.positions.size()));
            if (isNew) {
                result.positions.push_back(positions[vertex]);
                result.normals.push_back(normal);
                if (!colours.empty()) result.colours.push_back(colours[vertex]);
                if (!coordinates.empty()) result.coordinates.push_back(coordinates[vertex]);
                if (!weights.empty()) result.weights.push_back(weights[vertex]);
            }
            result.triangles[corner] = copy->second;
        }
    }
    return *this = std::move(result);
}

std::vector<Vector3> Surface::SmoothNormals() const {
    const std::vector<Vector3> faces = FaceNormals(*this);
    // For each position, the sum of the adjacent triangles' normals. A triangle counts by its angle there.
    std::map<Cell, Vector3> sums;
    for (size_t corner = 0; corner < triangles.size(); ++corner) {
        sums[CellOf(positions[triangles[corner]])] += faces[corner / 3] * CornerAngle(*this, corner);
    }
    std::vector<Vector3> normals;
    for (const Vector3& position : positions) normals.push_back(Unit(sums[CellOf(position)]));
    return normals;
}

Surface& Surface::Weld() {
    Surface result;
    std::map<Cell, uint32_t> vertexAt;
    std::vector<uint32_t> newIndices(positions.size());
    for (size_t i = 0; i < positions.size(); ++i) {
        const auto [vertex, isNew] =
            vertexAt.try_emplace(CellOf(positions[i]), static_cast<uint32_t>(result.positions.size()));
        if (isNew) result.positions.push_back(positions[i]);
        newIndices[i] = vertex->second;
    }

    for (size_t t = 0; t < triangles.size(); t += 3) {
        const uint32_t a = newIndices[triangles[t]], b = newIndices[triangles[t + 1]],
                       c = newIndices[triangles[t + 2]];
        const bool hasCollapsed = a == b || b == c || c == a;
        if (!hasCollapsed) result.AddTriangle(a, b, c);
    }
    return *this = std::move(result);
}

}  // namespace content
