#include "content/generators/shape/Patches.h"

#include <algorithm>
#include <cmath>
#include <set>

namespace content {

namespace {

/// Returns the weight that a vertex with this colour has in the average of several vertices. Covered
/// vertices, whose alpha is near its lowest value, 0.18, get a small weight, so that their colour doesn't
/// show.
float VisibilityWeight(Colour colour) { return std::clamp((colour.a - 0.18f) * 3, 0.02f, 1.0f); }

/// Two colours form a visible edge if their squared distance, Difference(), is larger than this.
constexpr float VisibleDifference = 0.05f;
float Difference(Colour a, Colour b) { return Vector3{a.r - b.r, a.g - b.g, a.b - b.b}.SquaredLength(); }

/// The average position, normal and colour of one or more vertices. `area`: the visible area around these
/// vertices, which is their weight in further averages.
struct AverageVertex {
    Vector3 position, normal;
    Colour colour{0, 0, 0, 0};
    float area = 0;

    /// Adds other vertices to the average, weighted by the visible area around them.
    void Mix(const AverageVertex& other) {
        area += other.area;
        const float share = other.area / area;
        position = Lerp(position, other.position, share);
        normal = Lerp(normal, other.normal, share);
        colour = Lerp(colour, other.colour, share);
    }
    /// Returns the squared distance in metres, plus a penalty for different normals and colours. The penalty
    /// grows with `width`, the width of a patch, so that the two sides of something thin belong to different
    /// patches.
    float SquaredDistanceTo(const AverageVertex& o, float width) const {
        return (position - o.position).SquaredLength() +
               width * width * (0.36f * (normal - o.normal).SquaredLength() + Difference(colour, o.colour));
    }
};

/// All vertices at the same position, whether or not their triangles are connected.
struct Spot {
    AverageVertex average;
    int limb;
    float fineness;
};

/// A group of nearby spots (vertex positions) on the same limb. The simplified surface has one vertex for it,
/// or one for each of its colours.
struct Patch {
    AverageVertex average;
    int limb;

    /// Spots on other limbs count as 10 metres away, so that they join other patches.
    float SquaredDistanceTo(const Spot& spot, float width) const {
        return spot.average.SquaredDistanceTo(average, width) + (spot.limb == limb ? 0.0f : 100.0f);
    }
};

/// Divides the vertices of a surface into patches.
class Divider {
public:
    Divider(const Surface& surface, const PatchHints& hints, size_t patchCount) {
        const std::vector<float> areas = MeasureVisibleAreas(surface);  // also sets `m_visibleArea`
        m_averageWidth = std::sqrt(m_visibleArea / static_cast<float>(patchCount));
        CreateSpots(surface, hints, areas);
        CreatePatches(patchCount);
        RefinePatches();
    }

    uint32_t PatchOf(size_t vertex) const { return m_patchOf[m_spotOf[vertex]]; }
    const std::vector<Patch>& Patches() const { return m_patches; }

private:
    /// Returns the visible area around each vertex, and adds all of them to `m_visibleArea`.
    std::vector<float> MeasureVisibleAreas(const Surface& surface) {
        // No area is 0, because AverageVertex::Mix() divides by them.
        std::vector<float> areas(surface.VertexCount(), 1e-9f);
        for (size_t t = 0; t < surface.triangles.size(); t += 3) {
            const uint32_t* corners = &surface.triangles[t];
            const Vector3 a = surface.positions[corners[0]];
            // Each corner gets a third of the triangle's area, which is half the cross product.
            const float third =
                Cross(surface.positions[corners[1]] - a, surface.positions[corners[2]] - a).Length() / 6;
            for (size_t k = 0; k < 3; ++k) {
                const float visible = third * VisibilityWeight(surface.colours[corners[k]]);
                areas[corners[k]] += visible;
                m_visibleArea += visible;
            }
        }
        return areas;
    }

    /// Merges vertices at the same position (to 0.1 mm) into spots.
    void CreateSpots(const Surface& surface, const PatchHints& hints, const std::vector<float>& areas) {
        std::map<std::array<long, 3>, uint32_t> spotAt;
        for (size_t i = 0; i < surface.VertexCount(); ++i) {
            const Vector3 p = surface.positions[i] * 1e4f;
            const auto [entry, isNew] =
                spotAt.try_emplace({std::lround(p.x), std::lround(p.y), std::lround(p.z)},
                                   static_cast<uint32_t>(m_spots.size()));
            m_spotOf.push_back(entry->second);
            if (isNew) m_spots.push_back({.average = {}, .limb = hints.limbs[i], .fineness = 0});

            Spot& spot = m_spots[entry->second];
            const Colour colour = surface.colours[i];
            // Spots where different colours meet get more detail.
            const bool isColourEdge = !isNew && Difference(spot.average.colour, colour) > VisibleDifference;
            spot.average.Mix({surface.positions[i], surface.normals[i], colour, areas[i]});
            spot.fineness = std::max(
                spot.fineness, hints.fineness[i] * VisibilityWeight(colour) * (isColourEdge ? 1.6f : 1.0f));
        }
    }

    /// Creates the patches one by one, each around the spot (vertex position) that is farthest from all
    /// earlier patches.
    void CreatePatches(size_t patchCount) {
        m_patchOf.resize(m_spots.size());
        // For each spot, the squared distance to the nearest patch. Finer spots count as farther away, so
        // more patches are created among them.
        std::vector<float> squaredDistances(m_spots.size(), 1e9f);
        size_t farthest = 0;
        while (m_patches.size() < std::min(patchCount, m_spots.size())) {
            const auto number = static_cast<uint32_t>(m_patches.size());
            m_patches.push_back({m_spots[farthest].average, m_spots[farthest].limb});
            for (size_t i = 0; i < m_spots.size(); ++i) {
                const float fineness = m_spots[i].fineness;
                const float squaredDistance =
                    m_patches.back().SquaredDistanceTo(m_spots[i], m_averageWidth) * fineness * fineness;
                if (squaredDistance >= squaredDistances[i]) continue;
                squaredDistances[i] = squaredDistance;
                m_patchOf[i] = number;
            }
            farthest =
                static_cast<size_t>(std::ranges::max_element(squaredDistances) - squaredDistances.begin());
        }
    }

    /// Makes the patches more even, in several rounds: moves each patch to the average of its spots, and then
    /// assigns each spot to the nearest patch.
    void RefinePatches() {
        constexpr int Rounds = 4;
        for (int round = 1; round <= Rounds; ++round) {
            for (Patch& patch : m_patches) patch.average = {};
            for (size_t i = 0; i < m_spots.size(); ++i)
                m_patches[m_patchOf[i]].average.Mix(m_spots[i].average);
            // The last round only updates the averages, so that they belong to the final spots.
            const bool isLast = round == Rounds;
            if (!isLast) AssignSpots();
        }
    }

    /// Assigns each spot to the nearest patch.
    void AssignSpots() {
        for (size_t i = 0; i < m_spots.size(); ++i) {
            float smallest = 1e9f;
            for (uint32_t patch = 0; patch < m_patches.size(); ++patch) {
                const float squaredDistance = m_patches[patch].SquaredDistanceTo(m_spots[i], m_averageWidth);
                if (squaredDistance >= smallest) continue;
                smallest = squaredDistance;
                m_patchOf[i] = patch;
            }
        }
    }

    /// `m_visibleArea`: visible area of the surface. `m_averageWidth`: of a patch, in metres.
    float m_visibleArea = 0, m_averageWidth = 0;
    std::vector<Spot> m_spots;
    std::vector<Patch> m_patches;
    /// `m_spotOf`: for each vertex, the index of its spot in `m_spots`. `m_patchOf`: for each spot, the index
    /// of its patch in `m_patches`.
    std::vector<uint32_t> m_spotOf, m_patchOf;
};

/// Chooses the vertices of the simplified surface and their colours. Each patch gets one vertex with the
/// average colour. If `sharpColours` is true, a patch that contains an edge between colours gets a vertex for
/// each colour.
class PatchColours {
public:
    PatchColours(const Surface& surface, const Divider& divider, bool sharpColours)
        : m_surface(surface), m_divider(divider), m_tints(divider.Patches().size()) {
        if (sharpColours) FindTints();

        // Number the vertices of the simplified surface: one for each tint of each patch.
        uint32_t vertexCount = 0;
        for (size_t patch = 0; patch < m_tints.size(); ++patch) {
            m_firstVertex.push_back(vertexCount);
            if (m_tints[patch].empty())
                m_tints[patch].push_back({divider.Patches()[patch].average.colour, /*vertices=*/1});
            vertexCount += static_cast<uint32_t>(m_tints[patch].size());
        }
    }

    /// Returns the index of the simplified surface's vertex that replaces `vertex` of the original surface:
    /// the one of its patch with the most similar colour.
    uint32_t VertexFor(uint32_t vertex) const {
        const uint32_t patch = m_divider.PatchOf(vertex);
        const auto nearest = std::ranges::min_element(m_tints[patch], {}, [&](const Tint& tint) {
            return Difference(tint.colour, m_surface.colours[vertex]);
        });
        return m_firstVertex[patch] + static_cast<uint32_t>(nearest - m_tints[patch].begin());
    }
    std::vector<Colour> ColoursOf(size_t patch) const {
        std::vector<Colour> colours;
        for (const Tint& tint : m_tints[patch]) colours.push_back(tint.colour);
        return colours;
    }

private:
    /// The average of similar colours in a patch. `vertices`: number of vertices with these colours.
    struct Tint {
        Colour colour;
        float vertices;
    };

    /// Finds the different colours of each patch. Ignores vertices that are much more covered than others of
    /// their patch, since their colour doesn't show.
    void FindTints() {
        // For each patch, the weight of its most visible vertex.
        std::vector<float> greatestWeight(m_tints.size());
        for (size_t i = 0; i < m_surface.VertexCount(); ++i) {
            float& weight = greatestWeight[m_divider.PatchOf(i)];
            weight = std::max(weight, VisibilityWeight(m_surface.colours[i]));
        }

        for (size_t i = 0; i < m_surface.VertexCount(); ++i) {
            const Colour colour = m_surface.colours[i];
            const bool isCovered = VisibilityWeight(colour) < 0.7f * greatestWeight[m_divider.PatchOf(i)];
            if (isCovered) continue;

            std::vector<Tint>& tints = m_tints[m_divider.PatchOf(i)];
            const auto similar = std::ranges::find_if(
                tints, [&](const Tint& tint) { return Difference(tint.colour, colour) < VisibleDifference; });
            if (similar == tints.end()) {
                tints.push_back({colour, /*vertices=*/1});
            } else {
                ++similar->vertices;
                similar->colour = Lerp(similar->colour, colour, 1 / similar->vertices);
            }
        }
    }

    const Surface& m_surface;
    const Divider& m_divider;
    /// For each patch, the colours of its vertices in the simplified surface.
    std::vector<std::vector<Tint>> m_tints;
    /// For each patch, the index of its first vertex in the simplified surface.
    std::vector<uint32_t> m_firstVertex;
};

/// Returns the vertices of the simplified surface, which has no triangles yet.
Surface MakePatchVertices(const Surface& surface, const Divider& divider, const PatchColours& patchColours) {
    // For each patch, the sum of its vertices' weights for each bone.
    std::vector<std::map<uint16_t, float>> boneWeights(divider.Patches().size());
    for (size_t i = 0; i < surface.VertexCount(); ++i) {
        const BoneWeights& vertex = surface.weights[i];
        for (size_t k = 0; k < vertex.bones.size(); ++k) {
            if (vertex.weights[k] > 0) boneWeights[divider.PatchOf(i)][vertex.bones[k]] += vertex.weights[k];
        }
    }

    Surface result;
    constexpr size_t BonesPerVertex = 2;
    for (size_t i = 0; i < boneWeights.size(); ++i) {
        const AverageVertex& average = divider.Patches()[i].average;
        for (const Colour colour : patchColours.ColoursOf(i)) {
            result.positions.push_back(average.position);
            result.normals.push_back(Unit(average.normal));
            result.colours.push_back(colour);
            result.weights.push_back(boneWeights[i].empty()
                                         ? BoneWeights{}
                                         : BoneWeights::Strongest(boneWeights[i], BonesPerVertex));
        }
    }
    return result;
}

/// Returns the triangles of the simplified surface, as three vertex indices each.
///
/// A triangle of the original surface whose corners are in three different patches becomes a triangle between
/// these patches. If there are several such triangles for the same three patches, only one is made, with the
/// colours of the most visible one.
std::vector<uint32_t> ConnectPatches(const Surface& surface, const Divider& divider,
                                     const PatchColours& patchColours) {
    // A triangle between three patches. `firstCorner`: its place in `newCorners`. `visibility`: how visible
    // the original triangle is from which it has its colours.
    struct NewTriangle {
        size_t firstCorner;
        float visibility;
    };
    std::map<std::array<uint32_t, 3>, NewTriangle> triangleBetween;
    std::vector<uint32_t> newCorners;
    for (size_t t = 0; t < surface.triangles.size(); t += 3) {
        const uint32_t* oldCorners = &surface.triangles[t];
        std::array<uint32_t, 3> patches;
        for (size_t k = 0; k < 3; ++k) patches[k] = divider.PatchOf(oldCorners[k]);
        // Begin with the lowest patch, so that the same triangle always has the same key.
        std::ranges::rotate(patches, std::ranges::min_element(patches));
        const auto [a, b, c] = patches;
        const bool hasCollapsed = a == b || b == c || c == a;
        if (hasCollapsed) continue;

        const float visibility = surface.colours[oldCorners[0]].a + surface.colours[oldCorners[1]].a +
                                 surface.colours[oldCorners[2]].a;
        const auto [entry, isNew] =
            triangleBetween.try_emplace(patches, NewTriangle{newCorners.size(), visibility});
        NewTriangle& triangle = entry->second;
        if (isNew)
            newCorners.resize(newCorners.size() + 3);
        else if (triangle.visibility >= visibility)
            continue;
        triangle.visibility = visibility;
        for (size_t k = 0; k < 3; ++k)
            newCorners[triangle.firstCorner + k] = patchColours.VertexFor(oldCorners[k]);
    }
    return newCorners;
}

}  // namespace

// Returns a simplified surface for viewing from afar: divides the vertices into `patches` groups, and
// replaces each group by one vertex.
Surface SimplifyByPatches(const Surface& surface, size_t patches, const PatchHints& hints) {
    const Divider divider(surface, hints, patches);
    const PatchColours patchColours(surface, divider, hints.sharpColours);
    const Surface vertices = MakePatchVertices(surface, divider, patchColours);
    return vertices.ExtractTriangles(ConnectPatches(surface, divider, patchColours));
}

}  // namespace content
