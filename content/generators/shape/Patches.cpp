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

/// The average place, normal and colour of one or more vertices. `counts`: the visible area around these
/// vertices, which is their weight in further averages.
struct AverageVertex {
    Vector3 position, normal;
    Colour colour{0, 0, 0, 0};
    float counts = 0;

    void Mix(const AverageVertex& other) {
        counts += other.counts;
        const float share = other.counts / counts;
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

class Divider {
public:
    Divider(const Surface& surface, const PatchHints& hints, size_t patches) {
        const std::vector<float> areas = VisibleAreas(surface);
        m_width = std::sqrt(m_area / static_cast<float>(patches));
        std::map<std::array<long, 3>, uint32_t> places;
        for (size_t i = 0; i < surface.VertexCount(); ++i) {
            const Vector3 p = surface.positions[i] * 1e4f;
            const auto [known, isNew] =
                places.try_emplace({std::lround(p.x), std::lround(p.y), std::lround(p.z)},
                                   static_cast<uint32_t>(m_spots.size()));
            m_spotOf.push_back(known->second);
            if (isNew) m_spots.push_back({{}, hints.limbs[i], 0});
            Spot& spot = m_spots[known->second];
            const Colour colour = surface.colours[i];
            const bool isEdge = !isNew && Difference(spot.average.colour, colour) > OtherHue;
            spot.average.Mix({surface.positions[i], surface.normals[i], colour, areas[i]});
            spot.fineness = std::max(spot.fineness,
                                     hints.fineness[i] * VisibilityWeight(colour) * (isEdge ? 1.6f : 1.0f));
        }
        m_patchOf.resize(m_spots.size());
        CreatePatches(patches);
        for (int round = 0; round < 4; ++round) {
            for (Patch& patch : m_patches) patch.average = {};
            for (size_t i = 0; i < m_spots.size(); ++i)
                m_patches[m_patchOf[i]].average.Mix(m_spots[i].average);
            if (round < 3) AssignSpots();
        }
    }

    uint32_t PatchOf(size_t vertex) const { return m_patchOf[m_spotOf[vertex]]; }
    const std::vector<Patch>& Patches() const { return m_patches; }

private:
    std::vector<float> VisibleAreas(const Surface& surface) {
        std::vector<float> areas(surface.VertexCount(), 1e-9f);
        for (size_t t = 0; t < surface.triangles.size(); t += 3) {
            const uint32_t* corners = &surface.triangles[t];
            const Vector3 a = surface.positions[corners[0]];
            const float third =
                Cross(surface.positions[corners[1]] - a, surface.positions[corners[2]] - a).Length() / 6;
            for (size_t k = 0; k < 3; ++k) {
                const float shown = third * VisibilityWeight(surface.colours[corners[k]]);
                areas[corners[k]] += shown;
                m_area += shown;
            }
        }
        return areas;
    }

    /// Creates the patches one by one, each around the spot (vertex position) that is farthest from all
    /// earlier patches.
    void CreatePatches(size_t patches) {
        std::vector<float> distances(m_spots.size(), 1e9f);
        size_t next = 0;
        while (m_patches.size() < std::min(patches, m_spots.size())) {
            const auto number = static_cast<uint32_t>(m_patches.size());
            m_patches.push_back({m_spots[next].average, m_spots[next].limb});
            for (size_t i = 0; i < m_spots.size(); ++i) {
                const float fineness = m_spots[i].fineness;
                const float distance = m_patches.back().DistanceTo(m_spots[i], m_width) * fineness * fineness;
                if (distance >= distances[i]) continue;
                distances[i] = distance;
                m_patchOf[i] = number;
            }
            next = static_cast<size_t>(std::ranges::max_element(distances) - distances.begin());
        }
    }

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
        std::vector<float> openness(m_tints.size());
        for (size_t i = 0; i < surface.VertexCount(); ++i) {
            float& highest = openness[divider.PatchOf(i)];
            highest = std::max(highest, VisibilityWeight(surface.colours[i]));
        }
        for (size_t i = 0; sharp && i < surface.VertexCount(); ++i) {
            const Colour colour = surface.colours[i];
            if (VisibilityWeight(colour) < 0.7f * openness[divider.PatchOf(i)]) continue;
            std::vector<Tint>& tints = m_tints[divider.PatchOf(i)];
            const auto known = std::ranges::find_if(
                tints, [&](const Tint& tint) { return Difference(tint.colour, colour) < OtherHue; });
            if (known == tints.end()) {
                tints.push_back({colour, 1});
            } else {
                known->colour = Lerp(known->colour, colour, 1 / ++known->counts);
            }
        }
        for (size_t patch = 0; patch < m_tints.size(); ++patch) {
            m_first.push_back(m_count);
            if (m_tints[patch].empty())
                m_tints[patch].push_back({divider.Patches()[patch].average.colour, 1});
            m_count += static_cast<uint32_t>(m_tints[patch].size());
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
    struct Tint {
        Colour colour;
        float counts;
    };

    const Surface& m_surface;
    const Divider& m_divider;
    std::vector<std::vector<Tint>> m_tints;
    std::vector<uint32_t> m_first;
    uint32_t m_count = 0;
};

}  // namespace

Surface SimplifyByPatches(const Surface& surface, size_t patches, const PatchHints& hints) {
    const Divider divider(surface, hints, patches);
    const PatchColours patchColours(surface, divider, hints.sharpColours);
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
    // A triangle of the original surface whose corners are in three different patches becomes a triangle
    // between these patches. If there are several such triangles for the same three patches, only one is
    // made, with the colours of the most visible one.
    struct Junction {
        size_t place;
        float openness;
    };
    std::map<std::array<uint32_t, 3>, Junction> known;
    std::vector<uint32_t> corners;
    for (size_t t = 0; t < surface.triangles.size(); t += 3) {
        const uint32_t* old = &surface.triangles[t];
        std::array<uint32_t, 3> triangle;
        for (size_t k = 0; k < 3; ++k) triangle[k] = divider.PatchOf(old[k]);
        std::ranges::rotate(triangle, std::ranges::min_element(triangle));
        const auto [a, b, c] = triangle;
        if (a == b || b == c || c == a) continue;
        const float openness =
            surface.colours[old[0]].a + surface.colours[old[1]].a + surface.colours[old[2]].a;
        const auto [junction, isNew] = known.try_emplace(triangle, Junction{corners.size(), openness});
        if (isNew)
            corners.resize(corners.size() + 3);
        else if (junction->second.openness >= openness)
            continue;
        junction->second.openness = openness;
        for (size_t k = 0; k < 3; ++k) corners[junction->second.place + k] = patchColours.VertexFor(old[k]);
    }
    return result.ExtractTriangles(corners);
}

}  // namespace content
