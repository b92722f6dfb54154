#include "content/generators/shape/Patches.h"

#include <algorithm>
#include <cmath>
#include <set>

namespace content {

namespace {

/// What lies below something else must not shine through.
float Openness(Colour colour) { return std::clamp((colour.a - 0.18f) * 3, 0.02f, 1.0f); }

/// Of two hues, squared. Beyond the limit there is an edge between them.
constexpr float OtherHue = 0.05f;
float Difference(Colour a, Colour b) { return Vector3{a.r - b.r, a.g - b.g, a.b - b.b}.SquaredLength(); }

/// What vertices and patches look like. `counts` is the area that shows.
struct Look {
    Vector3 place, normal;
    Colour colour{0, 0, 0, 0};
    float counts = 0;

    void Mix(const Look& other) {
        counts += other.counts;
        const float share = other.counts / counts;
        place = Lerp(place, other.place, share);
        normal = Lerp(normal, other.normal, share);
        colour = Lerp(colour, other.colour, share);
    }
    /// Squared, and in metres for surfaces whose patches are so wide. Opposite sides of something thin are as
    /// far apart as neighbours.
    float DistanceTo(const Look& o, float width) const {
        return (place - o.place).SquaredLength() +
               width * width * (0.36f * (normal - o.normal).SquaredLength() + Difference(colour, o.colour));
    }
};

/// Vertices that stand at the same place, whatever was sewn together there.
struct Spot {
    Look look;
    int limb;
    float fineness;
};

/// Patches hold spots of one limb only.
struct Patch {
    Look look;
    int limb;

    float DistanceTo(const Spot& spot, float width) const {
        return spot.look.DistanceTo(look, width) + (spot.limb == limb ? 0.0f : 100.0f);
    }
};

class Divider {
public:
    Divider(const Surface& surface, const PatchHints& hints, size_t patches) {
        const std::vector<float> areas = AreasThatShow(surface);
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
            const bool isEdge = !isNew && Difference(spot.look.colour, colour) > OtherHue;
            spot.look.Mix({surface.positions[i], surface.normals[i], colour, areas[i]});
            spot.fineness =
                std::max(spot.fineness, hints.fineness[i] * Openness(colour) * (isEdge ? 1.6f : 1.0f));
        }
        m_patchOf.resize(m_spots.size());
        Spread(patches);
        for (int round = 0; round < 4; ++round) {
            for (Patch& patch : m_patches) patch.look = {};
            for (size_t i = 0; i < m_spots.size(); ++i) m_patches[m_patchOf[i]].look.Mix(m_spots[i].look);
            if (round < 3) Assign();
        }
    }

    uint32_t PatchOf(size_t vertex) const { return m_patchOf[m_spotOf[vertex]]; }
    const std::vector<Patch>& Patches() const { return m_patches; }

private:
    std::vector<float> AreasThatShow(const Surface& surface) {
        std::vector<float> areas(surface.VertexCount(), 1e-9f);
        for (size_t t = 0; t < surface.triangles.size(); t += 3) {
            const uint32_t* corners = &surface.triangles[t];
            const Vector3 a = surface.positions[corners[0]];
            const float third =
                Cross(surface.positions[corners[1]] - a, surface.positions[corners[2]] - a).Length() / 6;
            for (size_t k = 0; k < 3; ++k) {
                const float shown = third * Openness(surface.colours[corners[k]]);
                areas[corners[k]] += shown;
                m_area += shown;
            }
        }
        return areas;
    }

    /// Each begins where the others are farthest away.
    void Spread(size_t patches) {
        std::vector<float> distances(m_spots.size(), 1e9f);
        size_t next = 0;
        while (m_patches.size() < std::min(patches, m_spots.size())) {
            const auto number = static_cast<uint32_t>(m_patches.size());
            m_patches.push_back({m_spots[next].look, m_spots[next].limb});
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

    void Assign() {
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
    /// By vertex, and by spot.
    std::vector<uint32_t> m_spotOf, m_patchOf;
};

/// A patch on an edge between colours has a vertex for each.
class Painter {
public:
    Painter(const Surface& surface, const Divider& divider, bool sharp)
        : m_surface(surface), m_divider(divider), m_tints(divider.Patches().size()) {
        std::vector<float> openness(m_tints.size());
        for (size_t i = 0; i < surface.VertexCount(); ++i) {
            float& highest = openness[divider.PatchOf(i)];
            highest = std::max(highest, Openness(surface.colours[i]));
        }
        for (size_t i = 0; sharp && i < surface.VertexCount(); ++i) {
            const Colour colour = surface.colours[i];
            if (Openness(colour) < 0.7f * openness[divider.PatchOf(i)]) continue;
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
            if (m_tints[patch].empty()) m_tints[patch].push_back({divider.Patches()[patch].look.colour, 1});
            m_count += static_cast<uint32_t>(m_tints[patch].size());
        }
    }

    /// What takes this vertex's place.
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

Surface MakePatches(const Surface& surface, size_t patches, const PatchHints& hints) {
    const Divider divider(surface, hints, patches);
    const Painter painter(surface, divider, hints.sharpColours);
    std::vector<std::map<uint16_t, float>> bones(divider.Patches().size());
    for (size_t i = 0; i < surface.VertexCount(); ++i) {
        const BoneWeights& bound = surface.weights[i];
        for (size_t k = 0; k < bound.bones.size(); ++k) {
            if (bound.weights[k] > 0) bones[divider.PatchOf(i)][bound.bones[k]] += bound.weights[k];
        }
    }
    Surface result;
    for (size_t i = 0; i < bones.size(); ++i) {
        const Look& look = divider.Patches()[i].look;
        for (const Colour colour : painter.ColoursOf(i)) {
            result.positions.push_back(look.place);
            result.normals.push_back(Unit(look.normal));
            result.colours.push_back(colour);
            result.weights.push_back(bones[i].empty() ? BoneWeights{} : BoneWeights::Strongest(bones[i], 2));
        }
    }
    // Where three patches meet there is a triangle. Of several pieces of the old surface that bring the same,
    // the uppermost counts.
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
        for (size_t k = 0; k < 3; ++k) corners[junction->second.place + k] = painter.VertexFor(old[k]);
    }
    return result.Part(corners);
}

}  // namespace content
