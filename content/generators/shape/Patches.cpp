#include "content/generators/shape/Patches.h"

#include <algorithm>
#include <cmath>
#include <set>

namespace content {

namespace {

/// Returns the weight that a vertex with this colour has in the average of several vertices. Covered
/// vertices, whose alpha is low, get a small weight, so that their colour doesn't show.
float VisibilityWeight(Colour colour) { return std::clamp((colour.a - 0.18f) * 3, 0.02f, 1.0f); }

/// Two colours form a visible edge if their squared distance, Difference(), is larger than this.
constexpr float OtherHue = 0.05f;
float Difference(Colour a, Colour b) { return Vector3{a.r - b.r, a.g - b.g, a.b - b.b}.SquaredLength(); }

/// The average position, normal and colour of one or more vertices. `area`: the visible area around these
/// vertices, which is their weight in further averages.
struct AverageVertex {
    Vector3 position, normal;
    Colour colour{0, 0, 0, 0};
    float area = 0;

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
    float DistanceTo(const AverageVertex& o, float width) const {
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

    float DistanceTo(const Spot& spot, float width) const {
        return spot.average.DistanceTo(average, width) + (spot.limb == limb ? 0.0f : 100.0f);
    }
};

/// Divides the vertices of a surface into patches.
class Divider {
public:
    Divider(const Surface& surface, const PatchHints& hints, size_t patches) {
        const std::vector<float> areas = MeasureVisibleAreas(surface);
        m_width = std::sqrt(m_area / static_cast<float>(patches));
        CreateSpots(surface, hints, areas);
        CreatePatches(patches);
        RefinePatches();
    }

    uint32_t PatchOf(size_t vertex) const { return m_patchOf[m_spotOf[vertex]]; }
    const std::vector<Patch>& Patches() const { return m_patches; }

private:
    /// Returns the visible area around each vertex, and adds all of them to `m_area`.
    std::vector<float> MeasureVisibleAreas(const Surface& surface) {
        std::vector<float> areas(surface.VertexCount(), 1e-9f);
        for (size_t t = 0; t < surface.triangles.size(); t += 3) {
            const uint32_t* corners = &surface.triangles[t];
            const Vector3 a = surface.positions[corners[0]];
            // Each corner gets a third of the triangle's area.
            const float third =
                Cross(surface.positions[corners[1]] - a, surface.positions[corners[2]] - a).Length() / 6;
            for (size_t k = 0; k < 3; ++k) {
                const float visible = third * VisibilityWeight(surface.colours[corners[k]]);
                areas[corners[k]] += visible;
                m_area += visible;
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
            if (isNew) m_spots.push_back({{}, hints.limbs[i], 0});

            Spot& spot = m_spots[entry->second];
            const Colour colour = surface.colours[i];
            // Spots where different colours meet get more detail.
            const bool isEdge = !isNew && Difference(spot.average.colour, colour) > OtherHue;
            spot.average.Mix({surface.positions[i], surface.normals[i], colour, areas[i]});
            spot.fineness = std::max(spot.fineness,
                                     hints.fineness[i] * VisibilityWeight(colour) * (isEdge ? 1.6f : 1.0f));
        }
    }

    /// Creates the patches one by one, each around the spot (vertex position) that is farthest from all
    /// earlier patches.
    void CreatePatches(size_t patches) {
        m_patchOf.resize(m_spots.size());
        // For each spot, the distance to the nearest patch. Finer spots count as farther away, so more
        // patches are created among them.
        std::vector<float> distances(m_spots.size(), 1e9f);
        size_t farthest = 0;
        while (m_patches.size() < std::min(patches, m_spots.size())) {
            const auto number = static_cast<uint32_t>(m_patches.size());
            m_patches.push_back({m_spots[farthest].average, m_spots[farthest].limb});
            for (size_t i = 0; i < m_spots.size(); ++i) {
                const float fineness = m_spots[i].fineness;
                const float distance = m_patches.back().DistanceTo(m_spots[i], m_width) * fineness * fineness;
                if (distance >= distances[i]) continue;
                distances[i] = distance;
                m_patchOf[i] = number;
            }
            farthest = static_cast<size_t>(std::ranges::max_element(distances) - distances.begin());
        }
    }

    /// Makes the patches more even: moves each one to the average of its spots and assigns the spots again,
    /// several times.
    void RefinePatches() {
        constexpr int Rounds = 4;
        for (int round = 1; round <= Rounds; ++round) {
            for (Patch& patch : m_patches) patch.average = {};
            for (size_t i = 0; i < m_spots.size(); ++i)
                m_patches[m_patchOf[i]].average.Mix(m_spots[i].average);
            // In the end, the averages must be those of the patches' own spots.
            const bool isLast = round == Rounds;
            if (!isLast) AssignSpots();
        }
    }

    /// Assigns each spot to the nearest patch.
    void AssignSpots() {
        for (size_t i = 0; i < m_spots.size(); ++i) {
            float nearest = 1e9f;
            for (uint32_t p = 0; p < m_patches.size(); ++p) {
                const float distance = m_patches[p].DistanceTo(m_spots[i], m_width);
                if (distance >= nearest) continue;
                nearest = distance;
                m_patchOf[i] = p;
            }
        }
    }

    /// `m_area`: visible area of the surface. `m_width`: average width of a patch, in metres.
    float m_area = 0, m_width = 0;
    std::vector<Spot> m_spots;
    std::vector<Patch> m_patches;
    /// `m_spotOf`: for each vertex, the index of its spot in `m_spots`. `m_patchOf`: for each spot, the index
    /// of its patch in `m_patches`.
    std::vector<uint32_t> m_spotOf, m_patchOf;
};

/// Chooses the vertices of the simplified surface and their colours. Each patch gets one vertex with the
/// average colour. If `sharp` is true, a patch that contains an edge between colours gets a vertex for each
/// colour.
class PatchColours {
public:
    PatchColours(const Surface& surface, const Divider& divider, bool sharp)
        : m_surface(surface), m_divider(divider), m_tints(divider.Patches().size()) {
        if (sharp) FindTints();

        uint32_t count = 0;
        for (size_t patch = 0; patch < m_tints.size(); ++patch) {
            m_first.push_back(count);
            if (m_tints[patch].empty())
                m_tints[patch].push_back({divider.Patches()[patch].average.colour, 1});
            count += static_cast<uint32_t>(m_tints[patch].size());
        }
    }

    /// Returns the index of the simplified surface's vertex that replaces `vertex` of the original surface.
    uint32_t VertexFor(uint32_t vertex) const {
        const uint32_t patch = m_divider.PatchOf(vertex);
        const auto nearest = std::ranges::min_element(m_tints[patch], {}, [&](const Tint& tint) {
            return Difference(tint.colour, m_surface.colours[vertex]);
        });
        return m_first[patch] + static_cast<uint32_t>(nearest - m_tints[patch].begin());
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
        std::vector<float> highest(m_tints.size());
        for (size_t i = 0; i < m_surface.VertexCount(); ++i) {
            float& visibility = highest[m_divider.PatchOf(i)];
            visibility = std::max(visibility, VisibilityWeight(m_surface.colours[i]));
        }

        for (size_t i = 0; i < m_surface.VertexCount(); ++i) {
            const Colour colour = m_surface.colours[i];
            const bool isCovered = VisibilityWeight(colour) < 0.7f * highest[m_divider.PatchOf(i)];
            if (isCovered) continue;

            std::vector<Tint>& tints = m_tints[m_divider.PatchOf(i)];
            const auto similar = std::ranges::find_if(
                tints, [&](const Tint& tint) { return Difference(tint.colour, colour) < OtherHue; });
            if (similar == tints.end()) {
                tints.push_back({colour, 1});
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
    std::vector<uint32_t> m_first;
};

/// Returns the vertices of the simplified surface, which has no triangles yet.
Surface MakePatchVertices(const Surface& surface, const Divider& divider, const PatchColours& patchColours) {
    // For each patch, the sum of its vertices' weights for each bone.
    std::vector<std::map<uint16_t, float>> bones(divider.Patches().size());
    for (size_t i = 0; i < surface.VertexCount(); ++i) {
        const BoneWeights& bound = surface.weights[i];
        for (size_t k = 0; k < bound.bones.size(); ++k) {
            if (bound.weights[k] > 0) bones[divider.PatchOf(i)][bound.bones[k]] += bound.weights[k];
        }
    }

    Surface result;
    for (size_t i = 0; i < bones.size(); ++i) {
        const AverageVertex& average = divider.Patches()[i].average;
        for (const Colour colour : patchColours.ColoursOf(i)) {
            result.positions.push_back(average.position);
            result.normals.push_back(Unit(average.normal));
            result.colours.push_back(colour);
            result.weights.push_back(bones[i].empty() ? BoneWeights{} : BoneWeights::Strongest(bones[i], 2));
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
    // A triangle that has been made. `firstCorner`: its place in `corners`. `openness`: how visible the
    // original triangle is from which it has its colours.
    struct Made {
        size_t firstCorner;
        float openness;
    };
    std::map<std::array<uint32_t, 3>, Made> madeBetween;
    std::vector<uint32_t> corners;
    for (size_t t = 0; t < surface.triangles.size(); t += 3) {
        const uint32_t* old = &surface.triangles[t];
        std::array<uint32_t, 3> patches;
        for (size_t k = 0; k < 3; ++k) patches[k] = divider.PatchOf(old[k]);
        // Begin with the lowest patch, so that the same triangle always has the same key.
        std::ranges::rotate(patches, std::ranges::min_element(patches));
        const auto [a, b, c] = patches;
        if (a == b || b == c || c == a) continue;

        const float openness =
            surface.colours[old[0]].a + surface.colours[old[1]].a + surface.colours[old[2]].a;
        const auto [entry, isNew] = madeBetween.try_emplace(patches, Made{corners.size(), openness});
        Made& made = entry->second;
        if (isNew)
            corners.resize(corners.size() + 3);
        else if (made.openness >= openness)
            continue;
        made.openness = openness;
        for (size_t k = 0; k < 3; ++k) corners[made.firstCorner + k] = patchColours.VertexFor(old[k]);
    }
    return corners;
}

}  // namespace

Surface SimplifyByPatches(const Surface& surface, size_t patches, const PatchHints& hints) {
    const Divider divider(surface, hints, patches);
    const PatchColours patchColours(surface, divider, hints.sharpColours);
    const Surface vertices = MakePatchVertices(surface, divider, patchColours);
    return vertices.ExtractTriangles(ConnectPatches(surface, divider, patchColours));
}

}  // namespace content
