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
using RoundedPosition = std::tuple<int, int, int>;
RoundedPosition RoundPosition(Vector3 position) {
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

// Returns at most `maxCount` bones, those with the largest weights. Scales their weights to sum to 1.
BoneWeights BoneWeights::Strongest(const std::map<uint16_t, float>& weights, size_t maxCount) {
    // Sort by the negative weights, so that the strongest bones come first.
    std::vector<std::pair<float, uint16_t>> strongest;
    for (const auto& [bone, weight] : weights) strongest.emplace_back(-weight, bone);
    std::sort(strongest.begin(), strongest.end());
    strongest.resize(std::min(strongest.size(), maxCount));

    float total = 0;
    for (const auto& [negativeWeight, bone] : strongest) total -= negativeWeight;
    BoneWeights result;
    result.weights = {};  // by default, the first one is 1
    for (size_t i = 0; i < strongest.size(); ++i) {
        result.bones[i] = strongest[i].second;
        result.weights[i] = -strongest[i].first / total;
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

// Adds the vertices and triangles of `other`, which must have the same lists of vertex data.
Surface& Surface::Append(const Surface& other) {
    const auto firstNewVertex = static_cast<uint32_t>(positions.size());
    AppendList(positions, other.positions);
    AppendList(normals, other.normals);
    AppendList(colours, other.colours);
    AppendList(coordinates, other.coordinates);
    AppendList(weights, other.weights);
    for (uint32_t index : other.triangles) triangles.push_back(firstNewVertex + index);
    return *this;
}

Surface& Surface::Paint(Colour colour) {
    colours.assign(positions.size(), colour);
    return *this;
}

Surface& Surface::Paint(const std::function<Colour(Vector3 position, Vector3 normal)>& colour) {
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
    // The transposed inverse keeps normals perpendicular to the surface, even if the scale is uneven. `m` is
    // stored column by column, so the products below transpose it.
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
    // Mirroring turns the triangles' fronts into backs. Swap two corners to turn them again.
    for (size_t t = 0; t < triangles.size(); t += 3)
        std::swap(result.triangles[t + 1], result.triangles[t + 2]);
    return result;
}

// Returns a surface with these triangles and only the vertices that they use. `corners`: three vertex indices
// for each triangle.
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

// Calculates smooth normals. Edges stay sharp where triangles meet at more than `creaseDegrees`: the vertices
// there are duplicated.
Surface& Surface::ComputeNormals(float creaseDegrees) {
    const std::vector<Vector3> faceNormals = FaceNormals(*this);
    // For each vertex, the corners of triangles there, as indices in `triangles`.
    std::vector<std::vector<uint32_t>> cornersAt(positions.size());
    for (uint32_t corner = 0; corner < triangles.size(); ++corner)
        cornersAt[triangles[corner]].push_back(corner);

    // Returns the normal at a corner: the average over all triangles at this vertex that aren't behind a
    // crease.
    const float creaseCosine = std::cos(creaseDegrees * engine::DegreesToRadians);
    const bool hasCreases = creaseDegrees < 180;
    const auto normalAt = [&](uint32_t vertex, uint32_t corner) {
        const Vector3 ownNormal = faceNormals[corner / 3];
        Vector3 sum;
        for (const uint32_t other : cornersAt[vertex]) {
            const Vector3 otherNormal = faceNormals[other / 3];
            // Each triangle counts by its angle here, so that it doesn't matter how a flat area is divided.
            if (!hasCreases || Dot(ownNormal, otherNormal) >= creaseCosine)
                sum += otherNormal * CornerAngle(*this, other);
        }
        return sum.Normalised();
    };

    Surface result;
    result.triangles.resize(triangles.size());
    for (uint32_t vertex = 0; vertex < positions.size(); ++vertex) {
        // The copies of this vertex, by their normals, rounded to 0.002. Corners with the same normal share a
        // copy.
        std::map<std::tuple<int, int, int>, uint32_t> copies;
        for (const uint32_t corner : cornersAt[vertex]) {
            const Vector3 normal = normalAt(vertex, corner);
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

// Returns a smooth normal for each vertex. Vertices at the same position get the same normal, even if no
// triangle connects them.
std::vector<Vector3> Surface::SmoothNormals() const {
    const std::vector<Vector3> faceNormals = FaceNormals(*this);
    // For each position, the sum of the adjacent triangles' normals. A triangle counts by its angle there.
    std::map<RoundedPosition, Vector3> sums;
    for (size_t corner = 0; corner < triangles.size(); ++corner) {
        sums[RoundPosition(positions[triangles[corner]])] +=
            faceNormals[corner / 3] * CornerAngle(*this, corner);
    }
    std::vector<Vector3> normals;
    for (const Vector3& position : positions) normals.push_back(Unit(sums[RoundPosition(position)]));
    return normals;
}

// Merges vertices at the same position, and drops the triangles that collapse. Keeps no other vertex data.
Surface& Surface::Weld() {
    Surface result;
    std::map<RoundedPosition, uint32_t> vertexAt;
    std::vector<uint32_t> newIndices(positions.size());
    for (size_t i = 0; i < positions.size(); ++i) {
        const auto [vertex, isNew] =
            vertexAt.try_emplace(RoundPosition(positions[i]), static_cast<uint32_t>(result.positions.size()));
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
